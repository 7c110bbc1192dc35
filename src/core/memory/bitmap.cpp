/*
 * Hands out indices from a bitmap in which a set bit means free, without locks.
 */
#include <qel/bits.h>
#include <qel/memory/bitmap.h>

#include <atomic>

namespace qel::bit {
namespace {

// Index 0 is the highest bit, to match lzcnt: index 65 is bit 62 of the second word.
constexpr u64 Mask(std::size_t index) { return u64{1} << (63 - index % 64); }

}  // namespace

std::size_t BitMap::Acquire() {
  for (std::size_t i = 0; i < words_.size(); ++i) {
    std::atomic_ref<u64> word(words_[i]);
    u64 free = word.load(std::memory_order_relaxed);
    while (free != 0) {
      const u8 first = lzcnt(free);
      // On failure `free` receives the current word, so the search goes on with fresh bits.
      if (word.compare_exchange_weak(free, free & ~Mask(first), std::memory_order_acquire)) {
        return i * 64 + first;
      }
    }
  }
  return kNone;
}

void BitMap::Release(std::size_t index) {
  std::atomic_ref<u64>(words_[index / 64]).fetch_or(Mask(index), std::memory_order_release);
}

}  // namespace qel::bit
