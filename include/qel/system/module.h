#pragma once

#include <qel/types.h>

#include <expected>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qel {
struct PPCImageInfo;
}  // namespace qel

namespace qel::runtime {

class FunctionDispatcher;

struct BinarySection {
  std::string name;
  u32 address;
  u32 size;
  const u8* data;  // belongs to the module
  bool executable;
};

struct BinarySymbol {
  enum class Type : u32 { kCode, kData, kUndefined, kOther };

  std::string name;
  u32 address;
  u32 size;
  Type type;
};

// A loaded guest image, as its loader presents it to the runtime and to the recompiler. What a kind
// of image does not have reads as 0 or empty.
class Module {
 public:
  explicit Module(FunctionDispatcher* dispatcher) : dispatcher_(dispatcher) {}
  virtual ~Module() = default;
  Module(const Module&) = delete;
  Module& operator=(const Module&) = delete;

  virtual const std::string& name() const = 0;
  virtual bool is_executable() const = 0;
  virtual bool ContainsAddress(u32 /*address*/) { return true; }

  virtual u32 base_address() const { return 0; }
  virtual u32 image_size() const { return 0; }
  virtual u32 entry_point() const { return 0; }
  virtual u32 export_table_address() const { return 0; }
  // Where the functions and data are that others can ask for.
  virtual std::vector<u32> exported_addresses() const { return {}; }
  virtual u32 exception_directory_rva() const { return 0; }
  virtual u32 exception_directory_size() const { return 0; }
  virtual u32 exception_directory_address() const { return 0; }
  // A hash of where the functions are, or 0 if that is unknown. Versions of a program differ in it,
  // but files with other headers or another compression do not.
  virtual u32 layout_hash() const { return 0; }
  // Whether this is the version of the image that the program was recompiled from.
  bool IsSourceOf(const PPCImageInfo& program) const;

  virtual std::span<const BinarySection> binary_sections() const { return sections_; }
  virtual const BinarySection* FindSectionByName(std::string_view name) const;
  virtual const BinarySection* FindSectionByAddress(u32 address) const;

  virtual std::span<const BinarySymbol> binary_symbols() const { return symbols_; }
  virtual const BinarySymbol* FindSymbolByName(std::string_view name) const;
  // The symbol that begins at the address, and the one that contains it.
  virtual const BinarySymbol* FindSymbolByAddress(u32 address) const;
  virtual const BinarySymbol* FindSymbolContainingAddress(u32 address) const;

 protected:
  FunctionDispatcher* const dispatcher_;  // null in tools
  std::vector<BinarySection> sections_;
  std::vector<BinarySymbol> symbols_;
};

struct MapParseOptions {
  u32 address_offset = 0;  // added to every address
  bool code_only = false;
  std::string name_prefix;
};

enum class MapParseError { kFileNotFound = 0, kCannotOpen = 1, kNoSymbols = 3 };

// Reads the symbols of a listing as `nm` prints it: address, type letter, name.
std::expected<std::vector<BinarySymbol>, MapParseError> ParseNmMap(
    const std::filesystem::path& path, const MapParseOptions& options);

}  // namespace qel::runtime
