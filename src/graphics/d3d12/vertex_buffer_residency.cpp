/*
 * Makes sure that the guest memory behind a draw's vertex buffers is present in the shared memory,
 * remembering the last range requested for each fetch constant. A global watch raises one flag on
 * invalidation, and the next request then forgets every remembered range before it walks the mask
 * of used constants. Vertex shaders stop at the first problem, while pixel shaders carry on.
 */
#include "graphics/d3d12/vertex_buffer_residency.h"

#include <qel/logging.h>

#include <bit>

#include "graphics/flags.h"

namespace qel::graphics::d3d12 {
namespace {

bool IsUsable(const xenos::pl_gpu_vertex_fetch_t& fetch) {
  return fetch.type == xenos::FetchConstantType::kVertex ||
         (fetch.type == xenos::FetchConstantType::kInvalidVertex &&
          FLAGS_gpu_allow_invalid_fetch_constants_storage_());
}

void LogUnusable(u32 index, const xenos::pl_gpu_vertex_fetch_t& fetch) {
  if (fetch.type == xenos::FetchConstantType::kInvalidVertex) {
    QEL_LOG_WARN(log::gpu,
                 "Vertex fetch constant {} ({:08X} {:08X}) has \"invalid\" type! This is "
                 "incorrect behavior, but you can try bypassing this by launching Pellandra with "
                 "--gpu_allow_invalid_fetch_constants=true.",
                 index, fetch.dwords[0], fetch.dwords[1]);
  } else {
    QEL_LOG_WARN(log::gpu, "Vertex fetch constant {} ({:08X} {:08X}) is completely invalid!", index,
                 fetch.dwords[0], fetch.dwords[1]);
  }
}

// Until `visit` returns false, which is then the result.
bool ForEachUsed(const VertexBufferResidency::FetchMask& used_fetch_constants, auto&& visit) {
  for (u32 word = 0; word < used_fetch_constants.size(); ++word) {
    // Each step clears the lowest set bit, so bits 1 and 3 of word 1 visit constants 33 and 35.
    for (u32 bits = used_fetch_constants[word]; bits; bits &= bits - 1) {
      if (!visit(32 * word + std::countr_zero(bits))) return false;
    }
  }
  return true;
}

// Only sets the atomic flag, because the remembered ranges have no lock and the callback can come
// from another thread.
void SetFlag(const SharedMemory::GlobalLock&, void* flag, u32, u32, bool) {
  *static_cast<std::atomic<bool>*>(flag) = true;
}

}  // namespace

// The watch keeps a pointer to the flag, so the object cannot be copied and must unregister before
// it goes. The flag is declared before the watch, so it is initialised before a callback can set
// it.
VertexBufferResidency::VertexBufferResidency(const RegisterFile& regs, SharedMemory& shared_memory)
    : regs_(regs),
      shared_memory_(shared_memory),
      watch_(shared_memory.RegisterGlobalWatch(SetFlag, &memory_invalidated_)) {}

VertexBufferResidency::~VertexBufferResidency() { shared_memory_.UnregisterGlobalWatch(watch_); }

// The plain load comes first so that a draw without invalidations avoids the atomic write.
void VertexBufferResidency::ForgetInvalidated() {
  // The flag is cleared before the requests, so a write during them is seen by the next draw.
  if (memory_invalidated_ && memory_invalidated_.exchange(false)) Reset();
}

// Buffers requested before a failure stay remembered, so another attempt skips them unless memory
// was invalidated.
bool VertexBufferResidency::RequestForVertexShader(const FetchMask& used_fetch_constants) {
  ForgetInvalidated();
  return ForEachUsed(used_fetch_constants, [&](u32 index) {
    const xenos::pl_gpu_vertex_fetch_t fetch = regs_.GetVertexFetch(index);
    if (!IsUsable(fetch)) {
      LogUnusable(index, fetch);
      return false;
    }
    if (RequestBuffer(index, fetch)) return true;
    QEL_LOG_ERROR(log::gpu,
                  "Failed to request vertex buffer at 0x{:08X} (size {}) in the shared memory",
                  fetch.address * 4, fetch.size * 4);
    return false;
  });
}

void VertexBufferResidency::RequestForPixelShader(const FetchMask& used_fetch_constants) {
  ForgetInvalidated();
  ForEachUsed(used_fetch_constants, [&](u32 index) {
    const xenos::pl_gpu_vertex_fetch_t fetch = regs_.GetVertexFetch(index);
    if (IsUsable(fetch)) RequestBuffer(index, fetch);
    return true;
  });
}

bool VertexBufferResidency::RequestBuffer(u32 index, const xenos::pl_gpu_vertex_fetch_t& fetch) {
  const Range range{fetch.address, fetch.size};
  // The comparison is per fetch constant: the same range under another index is requested again.
  if (range == resident_[index]) return true;
  if (!shared_memory_.RequestRange(range.address_words * 4, range.size_words * 4)) return false;
  // Recorded only after success, so a failed range is tried again by the next draw.
  resident_[index] = range;
  return true;
}

}  // namespace qel::graphics::d3d12
