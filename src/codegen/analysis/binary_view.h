#pragma once

#include <qel/types.h>

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qel::runtime {
class Module;
}

namespace qel::codegen {

struct Section {
  std::string name;
  u32 address = 0;
  std::vector<u8> data;  // Big-endian, as in guest memory.
  bool executable = false;

  u32 size() const { return static_cast<u32>(data.size()); }
  bool contains(u32 guest_address) const { return guest_address - address < data.size(); }
};

struct ImportSymbol {
  u32 address = 0;   // Of the import's thunk.
  std::string name;  // "library@ordinal".
};

// The recompiler's own copy of a loaded module, which stays as it is while the runtime's memory
// changes.
class BinaryView {
 public:
  static BinaryView fromModule(const runtime::Module& module);

  BinaryView() = default;
  BinaryView(BinaryView&&) = default;
  BinaryView& operator=(BinaryView&&) = default;

  // The byte at a guest address, or null. The bytes after it are readable up to the end of its
  // section.
  const u8* translate(u32 address) const;
  // `count` bytes at a guest address, or null unless one section holds them all.
  const u8* readBytes(u32 address, std::size_t count) const;
  std::optional<u32> readWord(u32 address) const;
  bool isExecutable(u32 address) const;
  const Section* findSectionContaining(u32 address) const;
  const Section* findSectionByName(std::string_view name) const;

  std::vector<Section> sections;
  std::vector<ImportSymbol> imports;
  std::vector<u32> exports;  // Addresses of functions and data.
  u32 base_address = 0;
  u32 image_size = 0;
  u32 entry_point = 0;
  u32 exception_directory_address = 0;
  u32 exception_directory_size = 0;
  u32 export_table_address = 0;
  u32 layout_hash = 0;

 private:
  void copyImports(const runtime::Module& module);
  void copySections(const runtime::Module& module);
};

}  // namespace qel::codegen
