#include <cstring>

#include "kernel/crt/export.h"

// The memory routines of the game's C library, as the host's own. A null pointer ends none of them.

namespace qel::kernel::crt {
namespace {

constexpr u32 kInvalidArgument = 22;

// Games copy overlapping blocks with either routine, and the host moves as fast as it copies.
u32 memmove_entry(MappedPtr<u8> dest, const u8* source, u32 count) {
  if (dest && source) std::memmove(dest.host_address(), source, count);
  return dest;
}

u32 memset_entry(MappedPtr<u8> dest, i32 value, u32 count) {
  if (dest) std::memset(dest.host_address(), value, count);
  return dest;
}

u32 memchr_entry(MappedPtr<u8> buffer, i32 value, u32 count) {
  const void* const found = buffer ? std::memchr(buffer.host_address(), value, count) : nullptr;
  if (!found) return 0;
  return buffer + static_cast<u32>(static_cast<const u8*>(found) - buffer.host_address());
}

u32 memmove_s_entry(MappedPtr<u8> dest, u32 dest_size, const u8* source, u32 count) {
  if (!dest || !source || dest_size < count) return kInvalidArgument;
  memmove_entry(dest, source, count);
  return 0;
}

constexpr auto& memcpy_entry = memmove_entry;
constexpr auto& memcpy_s_entry = memmove_s_entry;
constexpr auto& memset_vmx_entry = memset_entry;
constexpr auto& XMemCpy_entry = memmove_entry;
constexpr auto& XMemSet_entry = memset_entry;
constexpr auto& XMemSet128_entry = memset_entry;

}  // namespace

QELCRT_EXPORT(memchr)
QELCRT_EXPORT(memcpy)
QELCRT_EXPORT(memcpy_s)
QELCRT_EXPORT(memmove)
QELCRT_EXPORT(memmove_s)
QELCRT_EXPORT(memset)
QELCRT_EXPORT(memset_vmx)
QELCRT_EXPORT(XMemCpy)
QELCRT_EXPORT(XMemSet)
QELCRT_EXPORT(XMemSet128)

}  // namespace qel::kernel::crt
