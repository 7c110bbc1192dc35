#pragma once

#include <qel/types.h>

#include <cstddef>
#include <cstdlib>
#include <memory>
#include <vector>

namespace qel::memory {

// A bump allocator whose memory is released all at once. It consists of chunks of one size, which
// are kept for reuse; a single request must be smaller than a chunk.
class Arena {
 public:
  explicit Arena(std::size_t chunk_size) : chunk_size_(chunk_size) {}

  // `align` is a power of two up to 16.
  [[nodiscard]] void* Alloc(std::size_t size, std::size_t align);
  // Releases all allocations; their memory is reused.
  void Reset();
  // Takes back the last `size` bytes of the current chunk.
  void Rewind(std::size_t size);
  // Fills all memory with a pattern that makes the use of released or uninitialised memory visible.
  void DebugFill();

  // Copies the used bytes of all chunks in order: to a new block that the caller frees, or to
  // `dest`.
  void* CloneContents() const;
  void CloneContents(void* dest, std::size_t dest_length) const;

 private:
  struct Free {
    void operator()(u8* buffer) const { std::free(buffer); }
  };
  struct Chunk {
    std::unique_ptr<u8, Free> buffer;
    std::size_t offset = 0;
  };

  void AddChunk();
  std::size_t UsedSize() const;

  const std::size_t chunk_size_;
  std::vector<Chunk> chunks_;
  std::size_t active_ = 0;  // The chunks after this one are free.
};

}  // namespace qel::memory
