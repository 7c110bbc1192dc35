#pragma once

#include <qel/types.h>

#include <cstddef>
#include <filesystem>
#include <memory>

namespace qel::memory {

// A view of a host file's bytes. The base class does not own the bytes; `Open` returns a view that
// owns its mapping. There is no lock: a view must not be read while it is remapped or closed.
class MappedMemory {
 public:
  enum class Mode { kRead, kReadWrite };

  // Maps `length` bytes from `offset` on, or the rest of the file when `length` is 0. The view
  // begins at the allocation unit that contains `offset`, so `data` is up to one unit before it and
  // `size` counts from there. A file opened for writing is extended to the end of the range;
  // otherwise a range past the end fails, as an empty one does.
  [[nodiscard]] static std::unique_ptr<MappedMemory> Open(const std::filesystem::path& path,
                                                          Mode mode, std::size_t offset = 0,
                                                          std::size_t length = 0);

  MappedMemory(u8* data, u64 size) : data_(data), size_(size) {}
  virtual ~MappedMemory() = default;
  MappedMemory(const MappedMemory&) = delete;
  MappedMemory& operator=(const MappedMemory&) = delete;

  u8* data() const { return data_; }
  u64 size() const { return size_; }

  // A window on part of this view, which must outlive it.
  std::unique_ptr<MappedMemory> Slice(u64 offset, u64 length) const {
    return std::make_unique<MappedMemory>(data_ + offset, length);
  }

  // Gives the mapping back. A file for writing is cut to `truncate_size` unless that is 0.
  virtual void Close(u64 /*truncate_size*/ = 0) {}
  virtual void Flush() {}
  // Moves the view to another range that the file holds already. After a failure `data` is null.
  virtual bool Remap(u64 /*offset*/, std::size_t /*length*/) { return false; }

 protected:
  u8* data_;
  u64 size_;
};

// Allocates memory that is saved to files: "base.0", "base.1" and so on, one for each chunk. The
// memory stays valid until the writer is destroyed; the files remain. All operations are locked.
class ChunkedMappedMemoryWriter {
 public:
  // The chunk size is rounded up to whole allocation units. With `low_address_space` all chunks are
  // below 4 GB.
  [[nodiscard]] static std::unique_ptr<ChunkedMappedMemoryWriter> Open(
      const std::filesystem::path& path, std::size_t chunk_size, bool low_address_space = false);
  virtual ~ChunkedMappedMemoryWriter() = default;

  // Null when the length exceeds a chunk or the host refuses the next file.
  virtual u8* Allocate(std::size_t length) = 0;
  // Writes all allocated memory to the files, or only the allocations since the last `FlushNew`.
  virtual void Flush() = 0;
  virtual void FlushNew() = 0;
};

}  // namespace qel::memory
