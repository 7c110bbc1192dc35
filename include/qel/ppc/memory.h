#pragma once

#include <qel/memory/layout.h>
#include <qel/types.h>

namespace qel::memory {
namespace detail {

constexpr u32 PhysicalHostOffset(u32 address) {
  return address >= kOffsetWindowBase ? kOffsetWindowHostOffset : 0;
}

}  // namespace detail

// The host pointer for a guest address, given the memory base that every guest function receives.
template <typename Pointer>
Pointer GuestPtr(u8* base, u32 address) {
  return reinterpret_cast<Pointer>(base + address + detail::PhysicalHostOffset(address));
}

}  // namespace qel::memory
