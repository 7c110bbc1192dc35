#pragma once

#include <qel/system/kernel_state.h>
#include <qel/system/object_table.h>
#include <qel/system/xmemory.h>
#include <qel/types.h>

// Access to guest memory and kernel objects, for the exports of all modules.
namespace qel::kernel {

inline memory::Memory& GuestMemory() { return *system::kernel_state()->memory(); }

// Null for address 0.
template <typename T>
T* FromGuest(u32 address) {
  return address ? GuestMemory().TranslateVirtual<T*>(address) : nullptr;
}

template <typename T>
system::object_ref<T> LookupObject(u32 handle) {
  return system::kernel_state()->object_table()->LookupObject<T>(handle);
}

// Writes an optional output argument.
template <typename T, typename Pointer>
void StoreResult(const Pointer& out, T value) {
  if (out) *out = value;
}

}  // namespace qel::kernel
