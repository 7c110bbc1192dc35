/*
 * Hands out memory from a list of equal chunks by advancing an offset. Chunks up to `active_` are
 * in use; later ones are left from before a Reset and are used again.
 */
#include <qel/assert.h>
#include <qel/bits.h>
#include <qel/memory/arena.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace qel::memory {
namespace {

constexpr std::size_t kAlignment = 16;
// A new chunk is started when less than this would remain, so that a caller may write slightly past
// its allocation.
constexpr std::size_t kSlack = 4096;

}  // namespace

// With chunks of 65536 bytes and an offset of 61008, 400 bytes still fit, since 61008 + 400 + 4096
// is 65504. For 500 bytes the next chunk is taken.
void* Arena::Alloc(std::size_t size, std::size_t align) {
  QEL_ASSERT(align > 0 && qel::is_pow2(align) && align <= 16,
             "align needs to be a power of 2 and not greater than Chunk alignment");
  const std::size_t offset = chunks_.empty() ? 0 : round_up(chunks_[active_].offset, align);
  const std::size_t padding = chunks_.empty() ? 0 : offset - chunks_[active_].offset;
  QEL_ASSERT(size + padding < chunk_size_, "need to support larger chunks");
  if (chunks_.empty()) {
    AddChunk();
  } else if (offset + size + kSlack > chunk_size_) {
    if (++active_ == chunks_.size()) AddChunk();
    // A chunk used before a Reset still has its old offset.
    chunks_[active_].offset = 0;
  }
  Chunk& chunk = chunks_[active_];
  const std::size_t start = round_up(chunk.offset, align);
  chunk.offset = start + size;
  return chunk.buffer.get() + start;
}

void Arena::Reset() {
  active_ = 0;
  if (!chunks_.empty()) chunks_[0].offset = 0;
}

// Takes back the last bytes of the active chunk, so `size` must not exceed its offset.
void Arena::Rewind(std::size_t size) { chunks_[active_].offset -= size; }

void Arena::DebugFill() {
  for (const Chunk& chunk : chunks_) std::memset(chunk.buffer.get(), 0xCD, chunk_size_);
}

// The caller frees the block. At least one byte is requested, because malloc may return null for
// zero.
void* Arena::CloneContents() const {
  const std::size_t size = UsedSize();
  void* block = std::malloc(std::max<std::size_t>(size, 1));
  CloneContents(block, size);
  return block;
}

// Packs the used parts without gaps: offsets of 100 and 50 give 150 bytes. Pointers inside the
// data still lead to the arena.
void Arena::CloneContents(void* dest, std::size_t dest_length) const {
  QEL_ASSERT(dest_length >= UsedSize(), "destination buffer is too small");
  auto* to = static_cast<u8*>(dest);
  for (std::size_t i = 0; i < chunks_.size() && i <= active_; ++i) {
    std::memcpy(to, chunks_[i].buffer.get(), chunks_[i].offset);
    to += chunks_[i].offset;
  }
}

void Arena::AddChunk() {
  // aligned_alloc expects a size that is a multiple of the alignment.
  void* buffer = std::aligned_alloc(kAlignment, round_up(chunk_size_, kAlignment));
  QEL_ASSERT(buffer != nullptr, "out of memory");
  chunks_.emplace_back().buffer.reset(static_cast<u8*>(buffer));
}

std::size_t Arena::UsedSize() const {
  std::size_t size = 0;
  for (std::size_t i = 0; i < chunks_.size() && i <= active_; ++i) size += chunks_[i].offset;
  return size;
}

}  // namespace qel::memory
