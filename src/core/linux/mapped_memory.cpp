/*
 * Maps files into memory in two ways: as one view over part of an existing file, and as a writer
 * that hands out memory from a series of mapped files of equal size. The single mapping keeps its
 * descriptor, because Remap and the final cut of the file need it, while the writer closes each
 * descriptor once the chunk is mapped. All views are shared, so stores reach the file by
 * themselves and the flush calls wait until they are written. The writer's calls take a lock; the
 * single mapping has none.
 */
#include <fcntl.h>
#include <qel/bits.h>
#include <qel/logging.h>
#include <qel/memory/mapped_memory.h>
#include <qel/memory/pages.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

namespace qel::memory {
namespace {

void FlushRange(u8* begin, u8* end) {
  // msync accepts only a start on a page boundary, so the start is rounded down and the length
  // grows to match: with 4096-byte pages, 0x12345 becomes 0x12000.
  const auto start = reinterpret_cast<std::uintptr_t>(begin) & ~(page_size() - 1);
  ::msync(reinterpret_cast<void*>(start), reinterpret_cast<std::uintptr_t>(end) - start, MS_SYNC);
}

// A mapping that owns its view and the file below it.
class FileMapping final : public MappedMemory {
 public:
  FileMapping(int descriptor, Mode mode)
      : MappedMemory(nullptr, 0), descriptor_(descriptor), mode_(mode) {}
  ~FileMapping() override { Close(); }

  // The host would map what the file does not hold, and raise a signal when it is touched.
  bool Map(u64 offset, std::size_t length, bool may_grow) {
    struct stat status;
    if (::fstat(descriptor_, &status) != 0) return false;
    u64 file_size = status.st_size;
    // The offset is compared first, so that the subtraction cannot wrap.
    if (offset > file_size || length > file_size - offset) {
      file_size = offset + length;
      // A sum below the offset has wrapped around and must not become the file size.
      if (!may_grow || file_size < offset || ::ftruncate(descriptor_, file_size) != 0) return false;
    }
    // mmap takes offsets in whole pages. With a granularity of 4096, offset 5000 and length 100
    // give a start of 4096 and a size of 1004. Length 0 maps up to the end of the file.
    const u64 start = offset / allocation_granularity() * allocation_granularity();
    const u64 size = (length ? offset + length : file_size) - start;
    if (size == 0) return false;
    const int protection = mode_ == Mode::kRead ? PROT_READ : PROT_READ | PROT_WRITE;
    void* view = ::mmap(nullptr, size, protection, MAP_SHARED, descriptor_, start);
    if (view == MAP_FAILED) return false;
    data_ = static_cast<u8*>(view);
    size_ = size;
    return true;
  }

  // Zero keeps the file size. The view goes before the cut, so that it never reaches past the new
  // end, and the descriptor becomes -1, so that the destructor may follow an explicit call.
  void Close(u64 truncate_size = 0) override {
    Unmap();
    if (descriptor_ < 0) return;
    if (truncate_size != 0 && ::ftruncate(descriptor_, truncate_size) != 0) {
      QEL_LOG_WARN(log::core, "A mapped file could not be cut to {} bytes", truncate_size);
    }
    ::close(descriptor_);
    descriptor_ = -1;
  }

  void Flush() override {
    if (data_) FlushRange(data_, data_ + size_);
  }

  bool Remap(u64 offset, std::size_t length) override {
    // The old view is gone even if the new one fails. data_ is then null, but the descriptor stays
    // open for another try.
    Unmap();
    return Map(offset, length, false);
  }

 private:
  void Unmap() {
    if (data_) ::munmap(data_, size_);
    data_ = nullptr;
    size_ = 0;
  }

  int descriptor_;
  const Mode mode_;
};

class ChunkedWriter final : public ChunkedMappedMemoryWriter {
 public:
  ChunkedWriter(const std::filesystem::path& path, std::size_t chunk_size, bool low_address_space)
      : path_(path), chunk_size_(chunk_size), low_address_space_(low_address_space) {}

  ~ChunkedWriter() override {
    for (const Chunk& chunk : chunks_) ::munmap(chunk.data, chunk_size_);
  }

  u8* Allocate(std::size_t length) override {
    std::lock_guard lock(mutex_);
    // offset never exceeds chunk_size_, so the difference cannot wrap. With chunks of 4096 bytes
    // and 4000 in use, a request for 200 starts a new chunk and the last 96 bytes stay unused.
    const bool fits = !chunks_.empty() && length <= chunk_size_ - chunks_.back().offset;
    if (!fits && (!AddChunk() || length > chunk_size_)) return nullptr;
    Chunk& chunk = chunks_.back();
    u8* memory = chunk.data + chunk.offset;
    chunk.offset += length;
    return memory;
  }

  void Flush() override {
    std::lock_guard lock(mutex_);
    for (const Chunk& chunk : chunks_) FlushRange(chunk.data, chunk.data + chunk.offset);
  }

  // Writes what was handed out since the previous call. The caller must have filled that memory by
  // then, as later changes to it are left to Flush.
  void FlushNew() override {
    std::lock_guard lock(mutex_);
    for (Chunk& chunk : chunks_) {
      if (chunk.flushed == chunk.offset) continue;
      FlushRange(chunk.data + chunk.flushed, chunk.data + chunk.offset);
      chunk.flushed = chunk.offset;
    }
  }

 private:
  struct Chunk {
    u8* data;
    std::size_t offset = 0;
    std::size_t flushed = 0;
  };

  bool AddChunk() {
    std::filesystem::path file = path_;
    // The number takes the place of an existing extension: log.bin leads to log.0, then log.1.
    file.replace_extension("." + std::to_string(chunks_.size()));
    const int descriptor = ::open(file.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (descriptor < 0) return false;
    void* view = MAP_FAILED;
    // A new file is empty, and touching a mapped page beyond its end raises a signal.
    if (::ftruncate(descriptor, chunk_size_) == 0) {
      // The address is a wish: where it is taken the host looks further below 2 GB.
      void* address = low_address_space_ ? reinterpret_cast<void*>(0x10000000) : nullptr;
      const int low = low_address_space_ ? MAP_32BIT : 0;
      view = ::mmap(address, chunk_size_, PROT_READ | PROT_WRITE, MAP_SHARED | low, descriptor, 0);
      if (view == MAP_FAILED) QEL_LOG_ERROR(log::core, "Unable to find space for mapping");
    }
    ::close(descriptor);
    if (view == MAP_FAILED) return false;
    chunks_.push_back({static_cast<u8*>(view)});
    return true;
  }

  const std::filesystem::path path_;
  const std::size_t chunk_size_;
  const bool low_address_space_;
  std::mutex mutex_;  // Guards the chunks.
  std::vector<Chunk> chunks_;
};

}  // namespace

std::unique_ptr<MappedMemory> MappedMemory::Open(const std::filesystem::path& path, Mode mode,
                                                 std::size_t offset, std::size_t length) {
  const int access = mode == Mode::kRead ? O_RDONLY : O_RDWR;
  const int descriptor = ::open(path.c_str(), access | O_NONBLOCK | O_CLOEXEC);
  if (descriptor < 0) return nullptr;
  auto mapping = std::make_unique<FileMapping>(descriptor, mode);
  if (!mapping->Map(offset, length, mode == Mode::kReadWrite)) return nullptr;
  return mapping;
}

std::unique_ptr<ChunkedMappedMemoryWriter> ChunkedMappedMemoryWriter::Open(
    const std::filesystem::path& path, std::size_t chunk_size, bool low_address_space) {
  // A size of 0 becomes one allocation unit. The first file is created by the first Allocate, so a
  // bad path shows there and not here.
  const std::size_t size = round_up(std::max<std::size_t>(chunk_size, 1), allocation_granularity());
  return std::make_unique<ChunkedWriter>(path, size, low_address_space);
}

}  // namespace qel::memory
