#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <array>
#include <atomic>

#include "graphics/register_file.h"
#include "graphics/shared_memory.h"

namespace qel::graphics::d3d12 {

// Requests a draw's vertex buffers from the shared memory, which takes the global lock, only when
// their fetch constants name another range or some guest memory has been invalidated since.
class VertexBufferResidency {
 public:
  using FetchMask = std::array<u32, xenos::kVertexFetchConstantCount / 32>;

  VertexBufferResidency(const RegisterFile& regs, SharedMemory& shared_memory);
  ~VertexBufferResidency();
  VertexBufferResidency(const VertexBufferResidency&) = delete;
  VertexBufferResidency& operator=(const VertexBufferResidency&) = delete;

  // For invalidations that fire no watch.
  void Reset() { resident_ = {}; }

  // False, with the reason logged, for an invalid fetch constant or a failed request.
  bool RequestForVertexShader(const FetchMask& used_fetch_constants);
  // Skips what cannot be requested. Pixel shaders branch around fetches from buffers that a draw
  // does not have.
  void RequestForPixelShader(const FetchMask& used_fetch_constants);

 private:
  void ForgetInvalidated();
  bool RequestBuffer(u32 index, const xenos::pl_gpu_vertex_fetch_t& fetch);

  const RegisterFile& regs_;
  SharedMemory& shared_memory_;
  std::atomic<bool> memory_invalidated_{false};  // set by any thread
  const SharedMemory::GlobalWatchHandle watch_;

  struct Range {
    u32 address_words = 0;
    u32 size_words = 0;

    bool operator==(const Range&) const = default;
  };
  // An empty range needs no request, so it also serves as "none".
  std::array<Range, xenos::kVertexFetchConstantCount> resident_{};
};

}  // namespace qel::graphics::d3d12
