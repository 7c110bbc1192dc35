#pragma once

#include <qel/types.h>

#include <cstddef>
#include <cstdlib>
#include <memory>
#include <vector>

namespace qel::memory {

// Memory that is handed out by moving an offset and given back all at once. It comes in chunks of
// one size, which are kept for reuse; a single request must be smaller than a chunk.
class Arena {
 public:
  explicit Arena(std::size_t chunk_size) : chunk_size_(chunk_size) {}

  // `align` is a power of two up to 16.
  [[nodiscard]] void* Alloc(std::size_t size, std::size_t align);
  // Takes everything back; the memory is handed out anew.
  void Reset();
  // Takes back the last `size` bytes of the current chunk.
  void Rewind(std::size_t size);
  // Makes the use of memory that was taken back, or never written, stand out.
  void DebugFill();

  // The used bytes of all chunks in order: in a block that the caller frees, or in `dest`.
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
  std::size_t active_ = 0;  // Chunks behind this one are free.
};

}  // namespace qel::memory
