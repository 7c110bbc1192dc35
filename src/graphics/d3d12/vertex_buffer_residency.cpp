#include "graphics/d3d12/vertex_buffer_residency.h"

#include <qel/logging.h>

#include <bit>

#include "graphics/flags.h"

namespace qel::graphics::d3d12 {
namespace {

bool CheckFetchType(u32 index, const xenos::pl_gpu_vertex_fetch_t& fetch) {
  switch (fetch.type) {
    case xenos::FetchConstantType::kVertex:
      return true;
    case xenos::FetchConstantType::kInvalidVertex:
      if (FLAGS_gpu_allow_invalid_fetch_constants_storage_()) return true;
      QEL_LOG_WARN(log::gpu,
                   "Vertex fetch constant {} ({:08X} {:08X}) has \"invalid\" type! This is "
                   "incorrect behavior, but you can try bypassing this by launching Pellandra with "
                   "--gpu_allow_invalid_fetch_constants=true.",
                   index, fetch.dwords[0], fetch.dwords[1]);
      return false;
    default:
      QEL_LOG_WARN(log::gpu, "Vertex fetch constant {} ({:08X} {:08X}) is completely invalid!",
                   index, fetch.dwords[0], fetch.dwords[1]);
      return false;
  }
}

void SetFlag(const SharedMemory::GlobalLock&, void* flag, u32, u32, bool) {
  *static_cast<std::atomic<bool>*>(flag) = true;
}

}  // namespace

VertexBufferResidency::VertexBufferResidency(const RegisterFile& regs, SharedMemory& shared_memory)
    : regs_(regs),
      shared_memory_(shared_memory),
      watch_(shared_memory.RegisterGlobalWatch(SetFlag, &memory_invalidated_)) {}

VertexBufferResidency::~VertexBufferResidency() { shared_memory_.UnregisterGlobalWatch(watch_); }

bool VertexBufferResidency::Request(const FetchMask& used_fetch_constants) {
  // The flag is cleared before the requests, so a write during them is seen by the next draw.
  if (memory_invalidated_ && memory_invalidated_.exchange(false)) Reset();
  for (u32 word = 0; word < used_fetch_constants.size(); ++word) {
    for (u32 bits = used_fetch_constants[word]; bits; bits &= bits - 1) {
      if (!RequestBuffer(32 * word + std::countr_zero(bits))) return false;
    }
  }
  return true;
}

bool VertexBufferResidency::RequestBuffer(u32 index) {
  const xenos::pl_gpu_vertex_fetch_t fetch = regs_.GetVertexFetch(index);
  if (!CheckFetchType(index, fetch)) return false;
  const Range range{fetch.address, fetch.size};
  if (range == resident_[index]) return true;
  const u32 address = range.address_words * 4;
  const u32 size = range.size_words * 4;
  if (!shared_memory_.RequestRange(address, size)) {
    QEL_LOG_ERROR(log::gpu,
                  "Failed to request vertex buffer at 0x{:08X} (size {}) in the shared memory",
                  address, size);
    return false;
  }
  resident_[index] = range;
  return true;
}

}  // namespace qel::graphics::d3d12
