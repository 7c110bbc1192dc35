/*
 * Implements the string routines on host pointers and returns guest addresses or numbers to the
 * game. Source turns each input argument into a readable host pointer, so that most routines need
 * no null check for it, and AddressOf turns a place found in the text back into a guest address.
 * Destinations are checked by each routine itself. The routines share no state; only strtok keeps
 * a position between calls, one per thread.
 */
#include <algorithm>
#include <cstring>

#include "kernel/crt/export.h"

// The string routines of the game's C library. Wide characters are the guest's: 16 bits, with the
// high byte first.

namespace qel::kernel::crt {
namespace {

constexpr u32 kInvalidArgument = 22;
constexpr u32 kResultTooLarge = 34;

// An input string. A null pointer means an empty one.
template <typename Unit>
class Source {
 public:
  Source(const PPCContext& ctx, u8* base, u64 index)
      : address_(ppc::ArgTranslator::GetValue<u32>(ctx, base, index)),
        start_(address_ ? memory::GuestPtr<const Unit*>(base, address_) : &kEmpty) {}

  explicit operator bool() const { return address_ != 0; }
  // For a null argument only the element at index 0 may be read, so routines must stop at the
  // terminator.
  operator const Unit*() const { return start_; }

  // The guest address of a place in the text; 0 for none.
  u32 AddressOf(const Unit* place) const {
    // The offset is counted in bytes: index 3 of a wide text is 6 bytes on. A null text gives 0
    // even when its substitute's terminator was found.
    return place && address_ ? address_ + static_cast<u32>((place - start_) * sizeof(Unit)) : 0;
  }

 private:
  static constexpr Unit kEmpty = {};

  const u32 address_;
  const Unit* const start_;
};

using Text = Source<char>;
using WideText = Source<be_u16>;

// Goes through u8, so that bytes from 0x80 on rank above ASCII instead of becoming negative.
i32 LowerAscii(char c) { return static_cast<u8>(c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c); }

i32 strncmp_entry(Text a, Text b, u32 count) { return std::strncmp(a, b, count); }

i32 _stricmp_entry(Text a, Text b) {
  for (u32 i = 0;; ++i) {
    const i32 difference = LowerAscii(a[i]) - LowerAscii(b[i]);
    // Testing `a` alone is enough, because without a difference `b` ends here too.
    if (difference != 0 || a[i] == 0) return difference;
  }
}
constexpr auto& lstrcmpiA_entry = _stricmp_entry;

u32 lstrlenA_entry(Text text) { return static_cast<u32>(std::strlen(text)); }

// Searching for 0 finds the terminator and returns its address.
u32 strchr_entry(Text text, i32 c) { return text.AddressOf(std::strchr(text, c)); }
u32 strrchr_entry(Text text, i32 c) { return text.AddressOf(std::strrchr(text, c)); }
u32 strstr_entry(Text text, Text part) { return text.AddressOf(std::strstr(text, part)); }

u32 strncpy_entry(MappedPtr<char> dest, Text source, u32 count) {
  if (dest) std::strncpy(dest.host_address(), source, count);
  return dest;
}

u32 lstrcpyA_entry(MappedPtr<char> dest, Text source) {
  if (dest) std::memmove(dest.host_address(), source, std::strlen(source) + 1);
  return dest;
}

// `size` includes the terminator: with 4, "hello" becomes "hel". A size of 0 or less leaves the
// destination untouched.
u32 lstrcpynA_entry(MappedPtr<char> dest, Text source, i32 size) {
  if (!dest || size <= 0) return dest;
  const std::size_t length = strnlen(source, size - 1);
  std::memmove(dest.host_address(), source, length);
  dest.host_address()[length] = 0;
  return dest;
}

u32 lstrcatA_entry(MappedPtr<char> dest, Text source) {
  if (dest) std::strcat(dest.host_address(), source);
  return dest;
}

u32 strcpy_s_entry(MappedPtr<char> dest, u32 dest_size, Text source) {
  if (!dest || dest_size == 0) return kInvalidArgument;
  const std::size_t length = strnlen(source, dest_size);
  // A length equal to dest_size means that no terminator was found within it. With a size of 4,
  // "abc" fits, while "abcd" leaves an empty string and returns kResultTooLarge.
  const bool fits = source && length < dest_size;
  if (fits) std::memmove(dest.host_address(), source, length);
  dest.host_address()[fits ? length : 0] = 0;
  if (!source) return kInvalidArgument;
  return fits ? 0 : kResultTooLarge;
}

u32 strtok_entry(MappedPtr<char> text, Text delimiters) {
  // The position at which the thread's next call continues.
  constinit static thread_local MappedPtr<char> rest;
  if (!text) text = rest;
  if (!text) return 0;
  char* const start = text.host_address();
  char* const token = start + std::strspn(start, delimiters);
  char* end = token + std::strcspn(token, delimiters);
  // Steps over the delimiter only if there was one. At the end of the text `rest` stays on the
  // terminator, so the next call finds an empty token and returns 0. For ",a,b" split at commas,
  // the first call returns offset 1 and continues at offset 3.
  if (*end) *end++ = 0;
  rest = {end, text + static_cast<u32>(end - start)};
  return end == token ? 0 : text + static_cast<u32>(token - start);
}

u32 wcslen_entry(WideText text) {
  u32 length = 0;
  while (text[length] != 0) ++length;
  return length;
}

// The difference of the first characters that differ. Not a signed result: it does not fill the
// whole register.
u32 Compare(const be_u16* a, const be_u16* b, u32 count) {
  for (u32 i = 0; i < count; ++i) {
    if (a[i] != b[i] || a[i] == 0) return a[i] - b[i];
  }
  return 0;
}

u32 wcscmp_entry(WideText a, WideText b) { return Compare(a, b, 0xFFFFFFFF); }
u32 wcsncmp_entry(WideText a, WideText b, i32 count) {
  // A negative count compares nothing, and so reports equality.
  return Compare(a, b, static_cast<u32>(std::max(count, 0)));
}
// Unlike wcscmp, which takes null for an empty text, this returns an error code for it.
u32 wcscoll_entry(WideText a, WideText b) { return a && b ? wcscmp_entry(a, b) : kInvalidArgument; }

u32 wcschr_entry(WideText text, u16 c) {
  const be_u16* place = text;
  while (*place != c && *place != 0) ++place;
  // Tells the two ends of the loop apart. If `c` is 0, the terminator is itself the match.
  return *place == c ? text.AddressOf(place) : 0;
}

u32 wcsrchr_entry(WideText text, u16 c) {
  // Starts at the terminator, so that 0 can be found. The loop stops at the first character
  // without testing it for a match; the return does that.
  const be_u16* place = text + wcslen_entry(text);
  while (*place != c && place != text) --place;
  return *place == c ? text.AddressOf(place) : 0;
}

u32 wcsstr_entry(WideText text, WideText part) {
  const u32 length = wcslen_entry(part);
  for (const be_u16* place = text;; ++place) {
    // Comes before the test for the end, so that an empty part matches even an empty text. Near
    // the end the text's terminator differs from the part's character, which stops Compare from
    // reading on.
    if (Compare(place, part, length) == 0) return text.AddressOf(place);
    if (*place == 0) return 0;
  }
}

u32 wcscpy_entry(MappedPtr<be_u16> dest, WideText source) {
  if (dest) {
    std::memmove(dest.host_address(), source, (wcslen_entry(source) + 1) * sizeof(be_u16));
  }
  return dest;
}

u32 wcsncpy_entry(MappedPtr<be_u16> dest, WideText source, u32 count) {
  if (!dest) return 0;
  bool ended = false;
  for (u32 i = 0; i < count; ++i) {
    // After the terminator the source is no longer read and zeros fill the rest: "ab" with a count
    // of 5 gets three. With a count of 2 no terminator is written.
    dest.host_address()[i] = ended ? u16{0} : u16{source[i]};
    ended |= dest.host_address()[i] == 0;
  }
  return dest;
}

u32 wcsncpy_s_entry(MappedPtr<be_u16> dest, u32 dest_count, WideText source, u32 count) {
  if (!dest || !source || dest_count == 0) return kInvalidArgument;
  u32 length = 0;
  while (length < count && length + 1 < dest_count && source[length] != 0) {
    dest.host_address()[length] = source[length];
    ++length;
  }
  dest.host_address()[length] = 0;
  // Stopping at `count` is no error, only a lack of room is. With room for 4, "hello" becomes
  // "hel" either way: a count of 3 returns 0, a count of 5 kResultTooLarge.
  return length < count && source[length] != 0 ? kResultTooLarge : 0;
}

}  // namespace

QELCRT_EXPORT(strncmp)
QELCRT_EXPORT(strncpy)
QELCRT_EXPORT(strchr)
QELCRT_EXPORT(strstr)
QELCRT_EXPORT(strrchr)
QELCRT_EXPORT(strtok)
QELCRT_EXPORT(_stricmp)
QELCRT_EXPORT(strcpy_s)
QELCRT_EXPORT(lstrlenA)
QELCRT_EXPORT(lstrcpyA)
QELCRT_EXPORT(lstrcpynA)
QELCRT_EXPORT(lstrcatA)
QELCRT_EXPORT(lstrcmpiA)
QELCRT_EXPORT(wcslen)
QELCRT_EXPORT(wcscmp)
QELCRT_EXPORT(wcsncmp)
QELCRT_EXPORT(wcscoll)
QELCRT_EXPORT(wcschr)
QELCRT_EXPORT(wcsrchr)
QELCRT_EXPORT(wcscpy)
QELCRT_EXPORT(wcsncpy)
QELCRT_EXPORT(wcsncpy_s)
QELCRT_EXPORT(wcsstr)

}  // namespace qel::kernel::crt
