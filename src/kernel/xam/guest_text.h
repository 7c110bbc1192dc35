#pragma once

#include <qel/memory/byte_order.h>
#include <qel/ppc/export.h>
#include <qel/string/utf8.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "kernel/guest_access.h"

// Zero-terminated text in guest memory. Wide text is big-endian UTF-16.
namespace qel::kernel::xam {

// Address 0 is the empty text.
inline std::u16string ReadWideText(u32 address) {
  return address ? memory::load_and_swap<std::u16string>(FromGuest<u8>(address)) : u"";
}

inline std::string ReadWideTextAsUtf8(u32 address) {
  return string::to_utf8(ReadWideText(address));
}

// Both truncate the text so that its terminator fits in `capacity` characters, and write nothing to
// a null or empty buffer.
inline void WriteWideText(be_u16* buffer, u32 capacity, std::u16string_view text) {
  if (!buffer || capacity == 0) return;
  const std::size_t length = std::min<std::size_t>(text.size(), capacity - 1);
  memory::copy_and_swap_16_unaligned(buffer, text.data(), length);
  buffer[length] = 0;
}

inline void WriteText(char* buffer, u32 capacity, std::string_view text) {
  if (buffer && capacity != 0) buffer[text.copy(buffer, capacity - 1)] = '\0';
}

// Like WriteWideText, but fills the rest of the buffer with zeros.
inline void WritePaddedWideText(MappedPtr<be_u16> buffer, u32 capacity, std::u16string_view text) {
  buffer.Zero(capacity * sizeof(be_u16));
  WriteWideText(buffer.host_address(), capacity, text);
}

}  // namespace qel::kernel::xam
