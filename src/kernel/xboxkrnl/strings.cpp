/*
 * Implements the guest's string and memory routines on shared helpers. A string record counts its
 * length and capacity in bytes, so the same record serves both character widths, and the helpers
 * take the character type or the size of the zero as a parameter. Initialize points a record to
 * existing text, Append and Copy write into a buffer that the caller provides, and Convert can
 * allocate one, which Free later returns through the pool. Comparison and the case routines share
 * Upcase, which uses arithmetic for low characters and the host's locale tables for the rest.
 */
#include <locale.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <wctype.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <string_view>

#include "kernel/xboxkrnl/guest_types.h"
#include "kernel/xboxkrnl/pool.h"

// Counted strings, conversions between 8-bit and wide text, and plain memory. The 8-bit text of the
// console holds the first 256 wide characters.

namespace qel::kernel::xboxkrnl {
namespace {

using WideChar = be_u16;

std::size_t Length(const char* text) { return std::strlen(text); }
// Counts characters, not bytes, and leaves out the terminating zero; callers multiply by the
// character size.
std::size_t Length(const WideChar* text) {
  std::size_t length = 0;
  while (text[length] != 0) ++length;
  return length;
}

// The first 256 characters have their other case 32 places away.
constexpr u8 Downcase(u8 c) {
  // 0xC4 becomes 0xE4. 0xD7 and 0xF7 are the multiplication and division signs, which also lie 32
  // apart but are no letters.
  const bool upper = (c >= 'A' && c <= 'Z') || (c >= 0xC0 && c <= 0xDE && c != 0xD7);
  return upper ? c + 32 : c;
}
constexpr u8 Upcase(u8 c) {
  // 0xFF stays as it is, since its capital is 0x178 and does not fit into 8 bits. The 16-bit
  // overload below does convert it.
  const bool lower = (c >= 'a' && c <= 'z') || (c >= 0xE0 && c <= 0xFE && c != 0xF7);
  return lower ? c - 32 : c;
}

// The others have it in the host's tables, which are the same for all users. Those tables also lead
// from some letters to ASCII, such as from the Turkish dotless i to "I", but not back again: these
// keep their case, as on the console.
constexpr u16 kFirstInTables = 0xFF;  // y with a diaeresis
u16 ConvertCase(u16 c, wint_t (*convert)(wint_t, locale_t)) {
  // Created on the first call and kept for the life of the process. If the host lacks this locale,
  // characters that come here keep their case.
  static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  const wint_t converted = unicode ? convert(c, unicode) : c;
  // A result below 0xFF means that the tables led down into the first characters, so the original
  // is kept: 0x131 would become 0x49 and stays 0x131. 0xFF itself is allowed, because 0x178 has it
  // as its small letter.
  return converted < kFirstInTables ? c : static_cast<u16>(converted);
}
u16 Downcase(u16 c) {
  // The cast picks the 8-bit overload; without it the function would call itself.
  return c < kFirstInTables ? Downcase(static_cast<u8>(c)) : ConvertCase(c, towlower_l);
}
u16 Upcase(u16 c) {
  return c < kFirstInTables ? Upcase(static_cast<u8>(c)) : ConvertCase(c, towupper_l);
}

// The step through u8 prevents sign extension where char is signed: 0xE9 gives 0x00E9, not 0xFFE9.
constexpr u16 Widen(char c) { return static_cast<u8>(c); }
constexpr u16 Widen(WideChar c) { return c; }
constexpr char Narrow(u16 c) { return c < 0x100 ? static_cast<char>(c) : '?'; }

// Points the string to a text that stays where it is.
template <typename Char>
void Initialize(MappedPtr<X_ANSI_STRING> string, MappedPtr<const Char> text) {
  // Leaves room in the 16-bit fields for the terminating zero: at most 0xFFFD bytes of 8-bit text
  // or 0xFFFC of wide text, so that the maximum length is never above 0xFFFE. Longer text is cut.
  constexpr std::size_t kLongest = 0xFFFE - sizeof(Char);
  *string = {};
  // A null text leaves the string empty, with no buffer.
  if (!text) return;
  const auto size = std::min(Length(text.host_address()) * sizeof(Char), kLongest);
  *string = {static_cast<u16>(size), static_cast<u16>(size + sizeof(Char)), text.guest_address()};
}

void Free(MappedPtr<X_ANSI_STRING> string) {
  // The buffer may come from Convert, which allocates directly from the system heap. The pool
  // finds no page of its own at that address and passes it on.
  GetPool().Free(string->buffer);
  *string = {};
}

// Appends bytes, and a terminating zero of `zero_size` bytes when it fits.
X_STATUS Append(X_ANSI_STRING& string, const void* data, std::size_t size, std::size_t zero_size) {
  // The inner minimum keeps the subtraction from wrapping when a guest's length exceeds its
  // maximum: 12 of 10 gives room 0.
  const std::size_t room = string.maximum_length - std::min(string.length, string.maximum_length);
  // Appends everything or nothing; text that is too long leaves the string untouched.
  if (size > room) return status::kBufferTooSmall;
  // Returns before the buffer is touched, so an empty append also writes no zero.
  if (size == 0) return status::kSuccess;
  char* const end = FromGuest<char>(string.buffer) + string.length;
  // The source may overlap the destination, as when a string is appended to itself.
  std::memmove(end, data, size);
  // The zero is optional and not part of the length. With a maximum of 10 and a length of 6, 4
  // more bytes fit but the zero is left out.
  if (size + zero_size <= room) std::memset(end + size, 0, zero_size);
  string.length += static_cast<u16>(size);
  return status::kSuccess;
}

template <typename Char>
void Copy(X_ANSI_STRING& dest, const X_ANSI_STRING* source) {
  // An empty destination makes Append write from the start of the buffer. It also is the result
  // for a null source.
  dest.length = 0;
  if (!source) return;
  // Cut to the destination's whole capacity, which is the room that Append finds, so Append cannot
  // fail and its status is not needed.
  const u16 size = std::min<u16>(source->length, dest.maximum_length);
  Append(dest, FromGuest<const void>(source->buffer), size, sizeof(Char));
}

template <typename Char>
i32 Compare(const X_ANSI_STRING& a, const X_ANSI_STRING& b, bool ignore_case) {
  const auto* const a_text = FromGuest<const Char>(a.buffer);
  const auto* const b_text = FromGuest<const Char>(b.buffer);
  const std::size_t a_length = a.length / sizeof(Char);
  const std::size_t b_length = b.length / sizeof(Char);
  for (std::size_t i = 0; i < std::min(a_length, b_length); ++i) {
    u16 a_char = Widen(a_text[i]);
    u16 b_char = Widen(b_text[i]);
    // Equal characters need no conversion. Others are compared as capitals, which also affects the
    // order: "a" comes after "_" by case (0x61 and 0x5F) but before it without case (0x41 and
    // 0x5F).
    if (ignore_case && a_char != b_char) {
      a_char = Upcase(a_char);
      b_char = Upcase(b_char);
    }
    // Both values are promoted to int, so the difference is signed and cannot overflow.
    if (a_char != b_char) return a_char - b_char;
  }
  // When one string begins with the other, the shorter one comes first: "ab" against "abcd" gives
  // -2.
  return static_cast<i32>(a_length) - static_cast<i32>(b_length);
}

// Converts a string's characters into another one, with a terminating zero. With `allocate` the
// destination gets a buffer of its own.
template <typename DestChar, typename SourceChar, typename ConvertChar>
X_STATUS Convert(X_ANSI_STRING& dest, const X_ANSI_STRING& source, bool allocate,
                 ConvertChar convert) {
  const std::size_t length = source.length / sizeof(SourceChar);
  const std::size_t size = (length + 1) * sizeof(DestChar);
  // The size with its zero must fit the 16-bit maximum length: 32,766 characters make 65,534 wide
  // bytes and pass, one more makes 65,536 and fails. Checked before the allocation, so there is
  // nothing to free.
  if (size > std::numeric_limits<u16>::max()) return status::kInvalidParameter2;
  if (allocate) {
    const u32 buffer = GuestMemory().SystemHeapAlloc(static_cast<u32>(size));
    if (!buffer) return status::kNoMemory;
    // Replaces whatever the record held without freeing an earlier buffer. The maximum equals the
    // size, so the next check passes.
    dest = {0, static_cast<u16>(size), buffer};
  }
  // Unlike in Append, the zero has to fit: three characters need 8 bytes as wide text. If they do
  // not, nothing is written.
  if (size > dest.maximum_length) return status::kBufferOverflow;
  auto* const out = FromGuest<DestChar>(dest.buffer);
  std::transform(FromGuest<const SourceChar>(source.buffer),
                 FromGuest<const SourceChar>(source.buffer) + length, out, convert);
  out[length] = 0;
  dest.length = static_cast<u16>(size - sizeof(DestChar));
  return status::kSuccess;
}

}  // namespace

void RtlInitAnsiString_entry(MappedPtr<X_ANSI_STRING> string, MappedPtr<const char> text) {
  Initialize(string, text);
}
QEL_EXPORT(RtlInitAnsiString)

void RtlInitUnicodeString_entry(MappedPtr<X_UNICODE_STRING> string,
                                MappedPtr<const WideChar> text) {
  Initialize(string, text);
}
QEL_EXPORT(RtlInitUnicodeString)

void RtlFreeAnsiString_entry(MappedPtr<X_ANSI_STRING> string) { Free(string); }
QEL_EXPORT(RtlFreeAnsiString)

void RtlFreeUnicodeString_entry(MappedPtr<X_UNICODE_STRING> string) { Free(string); }
QEL_EXPORT(RtlFreeUnicodeString)

void RtlCopyString_entry(MappedPtr<X_ANSI_STRING> dest, MappedPtr<X_ANSI_STRING> source) {
  Copy<char>(*dest, source.host_address());
}
QEL_EXPORT(RtlCopyString)

void RtlCopyUnicodeString_entry(MappedPtr<X_UNICODE_STRING> dest,
                                MappedPtr<X_UNICODE_STRING> source) {
  Copy<WideChar>(*dest, source.host_address());
}
QEL_EXPORT(RtlCopyUnicodeString)

X_STATUS RtlAppendStringToString_entry(MappedPtr<X_ANSI_STRING> dest,
                                       MappedPtr<X_ANSI_STRING> source) {
  // Fails when the whole source does not fit, whereas RtlCopyString cuts it.
  return Append(*dest, FromGuest<const void>(source->buffer), source->length, sizeof(char));
}
QEL_EXPORT(RtlAppendStringToString)

X_STATUS RtlAppendUnicodeStringToString_entry(MappedPtr<X_UNICODE_STRING> dest,
                                              MappedPtr<X_UNICODE_STRING> source) {
  return Append(*dest, FromGuest<const void>(source->buffer), source->length, sizeof(WideChar));
}
QEL_EXPORT(RtlAppendUnicodeStringToString)

X_STATUS RtlAppendUnicodeToString_entry(MappedPtr<X_UNICODE_STRING> dest,
                                        MappedPtr<const WideChar> text) {
  // A null text counts as empty, and Append then returns success without using the pointer.
  const std::size_t size = text ? Length(text.host_address()) * sizeof(WideChar) : 0;
  return Append(*dest, text.host_address(), size, sizeof(WideChar));
}
QEL_EXPORT(RtlAppendUnicodeToString)

i32 RtlCompareString_entry(MappedPtr<X_ANSI_STRING> a, MappedPtr<X_ANSI_STRING> b,
                           u32 ignore_case) {
  return Compare<char>(*a, *b, ignore_case != 0);
}
QEL_EXPORT(RtlCompareString)

i32 RtlCompareUnicodeString_entry(MappedPtr<X_UNICODE_STRING> a, MappedPtr<X_UNICODE_STRING> b,
                                  u32 ignore_case) {
  return Compare<WideChar>(*a, *b, ignore_case != 0);
}
QEL_EXPORT(RtlCompareUnicodeString)

X_STATUS RtlAnsiStringToUnicodeString_entry(MappedPtr<X_UNICODE_STRING> dest,
                                            MappedPtr<X_ANSI_STRING> source, u32 allocate) {
  // Widen is overloaded, so its bare name could not be deduced as the template's argument; the
  // lambda picks one.
  return Convert<WideChar, char>(*dest, *source, allocate != 0, [](char c) { return Widen(c); });
}
QEL_EXPORT(RtlAnsiStringToUnicodeString)

X_STATUS RtlUnicodeStringToAnsiString_entry(MappedPtr<X_ANSI_STRING> dest,
                                            MappedPtr<X_UNICODE_STRING> source, u32 allocate) {
  return Convert<char, WideChar>(*dest, *source, allocate != 0,
                                 [](WideChar c) { return Narrow(c); });
}
QEL_EXPORT(RtlUnicodeStringToAnsiString)

// A string with a buffer of its own.
u32 RtlCreateUnicodeString_entry(MappedPtr<X_UNICODE_STRING> dest, MappedPtr<const WideChar> text) {
  X_UNICODE_STRING source;
  // The record is a local on the host and has no guest address, hence the 0; Initialize and
  // Convert reach it only through the host. A null text becomes an empty string that still gets a
  // buffer, with just the zero in it.
  Initialize<WideChar>({&source, 0}, text);
  return Convert<WideChar, WideChar>(*dest, source, true, [](WideChar c) { return c; }) ==
         status::kSuccess;
}
QEL_EXPORT(RtlCreateUnicodeString)

// Sizes count bytes. What does not fit is left out, and nothing terminates the result.

X_STATUS RtlMultiByteToUnicodeN_entry(MappedPtr<WideChar> dest, u32 dest_size,
                                      MappedPtr<be_u32> written_size, MappedPtr<const char> source,
                                      u32 source_size) {
  // A destination of 5 bytes takes 2 characters, so 4 bytes are written and the last one is left
  // alone.
  const u32 length = std::min<u32>(source_size, dest_size / sizeof(WideChar));
  std::transform(source.host_address(), source.host_address() + length, dest.host_address(),
                 [](char c) { return Widen(c); });
  StoreResult(written_size, length * u32{sizeof(WideChar)});
  return status::kSuccess;
}
QEL_EXPORT(RtlMultiByteToUnicodeN)

X_STATUS RtlUnicodeToMultiByteN_entry(MappedPtr<char> dest, u32 dest_size,
                                      MappedPtr<be_u32> written_size,
                                      MappedPtr<const WideChar> source, u32 source_size) {
  // An odd last byte of the source is ignored: 7 bytes hold 3 characters, and each gives one byte.
  const u32 length = std::min<u32>(source_size / sizeof(WideChar), dest_size);
  std::transform(source.host_address(), source.host_address() + length, dest.host_address(),
                 [](WideChar c) { return Narrow(c); });
  StoreResult(written_size, length);
  return status::kSuccess;
}
QEL_EXPORT(RtlUnicodeToMultiByteN)

X_STATUS RtlMultiByteToUnicodeSize_entry(MappedPtr<be_u32> size_out, MappedPtr<const char> source,
                                         u32 source_size) {
  *size_out = source_size * u32{sizeof(WideChar)};
  return status::kSuccess;
}
QEL_EXPORT(RtlMultiByteToUnicodeSize)

X_STATUS RtlUnicodeToMultiByteSize_entry(MappedPtr<be_u32> size_out,
                                         MappedPtr<const WideChar> source, u32 source_size) {
  *size_out = source_size / u32{sizeof(WideChar)};
  return status::kSuccess;
}
QEL_EXPORT(RtlUnicodeToMultiByteSize)

u32 RtlUpperChar_entry(u8 c) { return Upcase(c); }
QEL_EXPORT(RtlUpperChar)

u32 RtlLowerChar_entry(u8 c) { return Downcase(c); }
QEL_EXPORT(RtlLowerChar)

u32 RtlUpcaseUnicodeChar_entry(u16 c) { return Upcase(c); }
QEL_EXPORT(RtlUpcaseUnicodeChar)

u32 RtlDowncaseUnicodeChar_entry(u16 c) { return Downcase(c); }
QEL_EXPORT(RtlDowncaseUnicodeChar)

// Both return the number of equal bytes before the first difference.

u32 RtlCompareMemory_entry(MappedPtr<const u8> a, MappedPtr<const u8> b, u32 size) {
  const u8* const begin = a.host_address();
  // When all bytes are equal, the mismatch is at the end and the result is `size`. "abcd" against
  // "abXd" gives 2.
  return static_cast<u32>(std::mismatch(begin, begin + size, b.host_address()).first - begin);
}
QEL_EXPORT(RtlCompareMemory)

u32 RtlCompareMemoryUlong_entry(MappedPtr<const be_u32> data, u32 size, u32 pattern) {
  const be_u32* const begin = data.host_address();
  // Only whole words are compared: a size of 10 covers two words, so the result is at most 8.
  const be_u32* const end = begin + size / sizeof(u32);
  const auto differs = [pattern](u32 value) { return value != pattern; };
  // Turns the index of the first differing word back into bytes: if the second word differs, the
  // result is 4.
  return static_cast<u32>((std::find_if(begin, end, differs) - begin) * sizeof(u32));
}
QEL_EXPORT(RtlCompareMemoryUlong)

void RtlFillMemoryUlong_entry(MappedPtr<be_u32> data, u32 size, u32 pattern) {
  // A rest of less than four bytes at the end is not filled.
  std::fill_n(data.host_address(), size / sizeof(u32), pattern);
}
QEL_EXPORT(RtlFillMemoryUlong)

}  // namespace qel::kernel::xboxkrnl
