#pragma once

#include <qel/graphics/xenos.h>
#include <qel/logging.h>
#include <qel/system/xmemory.h>

namespace qel::graphics {

// The host view of `count` objects at a guest physical address. Null, with an error that names
// `what`, when they would reach past the end of guest memory.
template <typename T>
T* TranslatePhysicalRange(const memory::Memory& memory, u32 address, u64 count, const char* what) {
  address &= xenos::kPhysicalAddressMask;
  const u64 length = count * sizeof(T);
  if (length > xenos::kPhysicalMemorySize - address) [[unlikely]] {
    QEL_LOG_ERROR(log::gpu, "{} at {:08X} ({} bytes) reaches past the end of guest memory", what,
                  address, length);
    return nullptr;
  }
  return memory.TranslatePhysical<T*>(address);
}

}  // namespace qel::graphics
