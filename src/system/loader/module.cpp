/*
 * Looks up a module's sections and symbols, compares the module with a recompiled program, and
 * reads symbols from a text map such as nm prints. The lookups go through the list in order and
 * return a pointer to the first match, or null. ParseNmMap passes over lines that do not parse or
 * that the options exclude, and reports an error when no symbol is left.
 */
#include <qel/image_info.h>
#include <qel/system/module.h>

#include <algorithm>
#include <charconv>
#include <fstream>
#include <iterator>
#include <optional>

namespace qel::runtime {
namespace {

// The first element for which the condition holds, or null.
template <typename T, typename Condition>
const T* FindFirst(std::span<const T> elements, Condition condition) {
  const auto found = std::ranges::find_if(elements, condition);
  return found == elements.end() ? nullptr : &*found;
}

template <typename T>
bool Holds(const T& range, u32 address) {
  // The subtraction cannot wrap after the first comparison, and it also works for a range that
  // reaches the end of the address space, where address plus size would wrap to 0. A range of size
  // 0 holds no address.
  return address >= range.address && address - range.address < range.size;
}

// In nm's output a capital letter marks a global symbol and a small one a local symbol, which
// makes no difference here. Other letters, such as W for weak symbols, become kOther.
BinarySymbol::Type SymbolType(char letter) {
  switch (letter) {
    case 'T':
    case 't':
      return BinarySymbol::Type::kCode;
    case 'B':
    case 'D':
    case 'R':
    case 'b':
    case 'd':
    case 'r':
      return BinarySymbol::Type::kData;
    case 'U':
      return BinarySymbol::Type::kUndefined;
    default:
      return BinarySymbol::Type::kOther;
  }
}

// Cuts the leading spaces off.
std::string_view SkipSpaces(std::string_view text) {
  // For text that is empty or all spaces the search gives npos, which min turns into the text's
  // length, so the result is empty.
  return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

// The line "82000000 T main" gives address 0x82000000, kind T and name main. The name is all that
// follows the kind, so it may contain spaces.
std::optional<BinarySymbol> ParseNmLine(std::string_view line) {
  const std::string_view address_text = line.substr(0, line.find(' '));
  u32 address;
  const auto [end, error] = std::from_chars(address_text.begin(), address_text.end(), address, 16);
  // A line that starts with a space, as nm prints undefined symbols, has empty address text and is
  // passed over here. So is an address that does not fit in 32 bits.
  if (error != std::errc()) return std::nullopt;
  const std::string_view rest = SkipSpaces(line.substr(address_text.size()));
  if (rest.empty()) return std::nullopt;
  const std::string_view name = SkipSpaces(rest.substr(1));
  if (name.empty()) return std::nullopt;
  return BinarySymbol{std::string(name), address, 0, SymbolType(rest.front())};
}

}  // namespace

bool Module::IsSourceOf(const PPCImageInfo& program) const {
  const u32 hash = layout_hash();
  // A hash of 0 on either side means that it is not known. Then base address and size alone
  // decide.
  const bool can_compare = program.layout_hash != 0 && hash != 0;
  return program.image_base == base_address() && program.image_size == image_size() &&
         (!can_compare || program.layout_hash == hash);
}

const BinarySection* Module::FindSectionByName(std::string_view name) const {
  return FindFirst(binary_sections(), [&](const auto& section) { return section.name == name; });
}

const BinarySection* Module::FindSectionByAddress(u32 address) const {
  return FindFirst(binary_sections(), [&](const auto& section) { return Holds(section, address); });
}

const BinarySymbol* Module::FindSymbolByName(std::string_view name) const {
  return FindFirst(binary_symbols(), [&](const auto& symbol) { return symbol.name == name; });
}

const BinarySymbol* Module::FindSymbolByAddress(u32 address) const {
  return FindFirst(binary_symbols(), [&](const auto& symbol) { return symbol.address == address; });
}

// Needs symbols with a size. One of size 0 is not found here even at its own address, but
// FindSymbolByAddress finds it, because that compares only the start.
const BinarySymbol* Module::FindSymbolContainingAddress(u32 address) const {
  return FindFirst(binary_symbols(), [&](const auto& symbol) { return Holds(symbol, address); });
}

std::expected<std::vector<BinarySymbol>, MapParseError> ParseNmMap(
    const std::filesystem::path& path, const MapParseOptions& options) {
  if (!std::filesystem::exists(path)) return std::unexpected(MapParseError::kFileNotFound);
  std::ifstream file(path, std::ios::binary);
  if (!file) return std::unexpected(MapParseError::kCannotOpen);

  std::vector<BinarySymbol> symbols;
  for (std::string line; std::getline(file, line);) {
    // The file is opened in binary mode, so lines that end in CR LF still carry the CR, which
    // would become part of the name.
    if (line.ends_with('\r')) line.pop_back();
    std::optional<BinarySymbol> symbol = ParseNmLine(line);
    if (!symbol || !symbol->name.starts_with(options.name_prefix)) continue;
    if (options.code_only && symbol->type != BinarySymbol::Type::kCode) continue;
    symbol->address += options.address_offset;
    symbols.push_back(*std::move(symbol));
  }
  if (symbols.empty()) return std::unexpected(MapParseError::kNoSymbols);
  return symbols;
}

}  // namespace qel::runtime
