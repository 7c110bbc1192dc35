#pragma once

#include <qel/types.h>

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The bit fields of registers and fetch constants by name. They are read off the plug-in's own
// structs, so a field that is added there can be used in scenes at once.
namespace qel::gpureplay {

struct Field {
  // The value of the enumerator `kName` or `k_Name`, which may be written with or without the
  // prefix.
  std::optional<u32> FindEnumerator(std::string_view text) const;
  // False when the value fits the field neither as a signed nor as an unsigned number.
  bool Store(std::span<u32> words, i64 value) const;

  std::string_view name;
  u32 first_bit = 0;
  u32 width = 0;
  std::span<const std::string_view> enumerators;  // by value; empty where a value has no name
};

using Layout = std::span<const Field>;

// Empty for a register without fields.
Layout GetRegisterLayout(u32 index);
Layout GetTextureFetchLayout();
Layout GetVertexFetchLayout();
Layout GetHeaderLayout();

const Field* FindField(Layout layout, std::string_view name);

}  // namespace qel::gpureplay
