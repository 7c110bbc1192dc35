/*
 * Manages one memory range as a chain of fragments, with the instance at its start. o1heapInit
 * makes the rest one free fragment; allocation takes a fragment from a bin and splits off what it
 * doesn't need, and release merges it with free neighbours and puts it back. Reallocation combines
 * these steps to keep the block in place where it can. Sizes aren't stored but follow from the
 * links, so a fragment has to leave its bin before its links change. Callers have to serialize all
 * calls that change the instance.
 */
#include "kernel/crt/o1heap.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <cstring>

namespace qel::kernel::crt {

// Fragments follow one another without gaps, so that a fragment's size is the distance to the next.
// Between two calls no free fragment has a free neighbour, and each is in the bin of its size; used
// ones are in none.
struct O1HeapFragment {
  // Null for the last fragment, whose size then runs to arena_end.
  O1HeapFragment* next;
  // The previous fragment; the lowest bit is set while this fragment is in use.
  std::uintptr_t prev_and_used;
  // Free fragments only. In used ones the block starts here.
  O1HeapFragment* next_free;
  // Null for the head of a bin, by which RemoveFromBin knows that the bin itself must be updated.
  O1HeapFragment* prev_free;
};

namespace {

using Fragment = O1HeapFragment;

constexpr std::size_t kAlignment = 16;
constexpr std::size_t kHeaderSize = offsetof(Fragment, next_free);
constexpr std::size_t kMinFragmentSize = sizeof(Fragment);
// Keeps bit_ceil within 64 bits for each admitted request. The highest bin is then 58, so the
// shifts of the mask stay in range as well.
constexpr std::size_t kMaxCapacity = std::size_t{1} << 63;
constexpr std::uintptr_t kUsed = 1;

Fragment* FragmentOf(const void* pointer) {
  return reinterpret_cast<Fragment*>(reinterpret_cast<std::uintptr_t>(pointer) - kHeaderSize);
}
u8* BlockOf(Fragment* fragment) { return reinterpret_cast<u8*>(fragment) + kHeaderSize; }

bool IsUsed(const Fragment* fragment) { return fragment->prev_and_used & kUsed; }
bool IsFree(const Fragment* fragment) { return fragment && !IsUsed(fragment); }
// The used flag shares the word with the address, whose lowest bit is free because fragments are
// aligned to 16 bytes.
Fragment* Previous(const Fragment* fragment) {
  return reinterpret_cast<Fragment*>(fragment->prev_and_used & ~kUsed);
}

std::size_t SizeOf(const O1HeapInstance* instance, const Fragment* fragment) {
  const u8* end =
      fragment->next ? reinterpret_cast<const u8*>(fragment->next) : instance->arena_end;
  return end - reinterpret_cast<const u8*>(fragment);
}

// `left` becomes the neighbour of `right`, which may be null.
void Link(Fragment* left, Fragment* right) {
  left->next = right;
  if (!right) return;
  // Whoever has the right one's block may be asking whether it is in use.
  std::atomic_ref(right->prev_and_used)
      .store(reinterpret_cast<std::uintptr_t>(left) | (right->prev_and_used & kUsed),
             std::memory_order_relaxed);
}

// The base-2 logarithm of the size in units of 32 bytes, rounded down: 128 gives bin 2, and 768
// gives bin 4, which holds 512 to 1023.
int BinOf(std::size_t fragment_size) {
  return std::bit_width(fragment_size / kMinFragmentSize) - 1;
}

void InsertIntoBin(O1HeapInstance* instance, Fragment* fragment, std::size_t size) {
  const int bin = BinOf(size);
  Fragment*& head = instance->bins[bin];
  fragment->next_free = head;
  fragment->prev_free = nullptr;
  if (head) head->prev_free = fragment;
  head = fragment;
  instance->nonempty_bin_mask |= u64{1} << bin;
}

// `size` must be the one with which the fragment was inserted, since it selects the bin. It
// matters only for the head; others are unlinked through their neighbours.
void RemoveFromBin(O1HeapInstance* instance, Fragment* fragment, std::size_t size) {
  Fragment* const next = fragment->next_free;
  if (next) next->prev_free = fragment->prev_free;
  if (fragment->prev_free) {
    fragment->prev_free->next_free = next;
    return;
  }
  const int bin = BinOf(size);
  instance->bins[bin] = next;
  if (!next) instance->nonempty_bin_mask &= ~(u64{1} << bin);
}

// Marks a fragment of `size` bytes, between used neighbours, as used. What exceeds `used_size` is
// split off and freed.
void UseFragment(O1HeapInstance* instance, Fragment* fragment, std::size_t size,
                 std::size_t used_size) {
  fragment->prev_and_used |= kUsed;
  if (size == used_size) return;
  auto* const rest = reinterpret_cast<Fragment*>(reinterpret_cast<u8*>(fragment) + used_size);
  Fragment* const next = fragment->next;
  // Must precede Link, which keeps the used flag it finds. These bytes were part of a block or
  // free memory and could hold anything.
  rest->prev_and_used = 0;
  Link(fragment, rest);
  Link(rest, next);
  // All sizes are multiples of 32, so the rest always has room for its links. From 1024 bytes with
  // 256 used, 768 go to bin 4.
  InsertIntoBin(instance, rest, size - used_size);
}

// False for a request that no state of the instance could serve.
bool AdmitRequest(O1HeapInstance* instance, std::size_t amount) {
  HeapDiagnostics& diagnostics = instance->diagnostics;
  // Recorded before the check, so that the peak includes requests that are refused.
  diagnostics.request_peak = std::max<u64>(diagnostics.request_peak, amount);
  return amount <= diagnostics.capacity - kHeaderSize;
}

void CountUsed(O1HeapInstance* instance, std::size_t added, std::size_t removed) {
  HeapDiagnostics& diagnostics = instance->diagnostics;
  // When a block shrinks, the difference wraps around, and the unsigned addition wraps it back:
  // from 256 to 64, `allocated` falls by 192.
  diagnostics.allocated += added - removed;
  diagnostics.allocated_peak = std::max(diagnostics.allocated_peak, diagnostics.allocated);
}

}  // namespace

O1HeapInstance* o1heapInit(void* base, std::size_t size) {
  if (!base || reinterpret_cast<std::uintptr_t>(base) % kAlignment != 0 ||
      size < sizeof(O1HeapInstance) + kMinFragmentSize) {
    return nullptr;
  }
  // Rounded down to whole units of 32 bytes. A range of 4 MiB leaves 4193728 bytes after the
  // instance, which form one fragment in bin 16.
  const std::size_t capacity =
      std::min(size - sizeof(O1HeapInstance), kMaxCapacity) / kMinFragmentSize * kMinFragmentSize;
  auto* const instance = static_cast<O1HeapInstance*>(base);
  auto* const first = reinterpret_cast<Fragment*>(instance + 1);
  *instance = {.arena_end = reinterpret_cast<u8*>(first) + capacity,
               .diagnostics = {.capacity = capacity}};
  *first = {};
  InsertIntoBin(instance, first, capacity);
  return instance;
}

std::size_t o1heapFragmentSizeFor(std::size_t amount) {
  return std::bit_ceil(amount + kHeaderSize);
}

std::size_t o1heapArenaSize(std::size_t amount) {
  return sizeof(O1HeapInstance) + o1heapFragmentSizeFor(amount);
}

void* o1heapAllocate(O1HeapInstance* instance, std::size_t amount) {
  if (amount == 0) return nullptr;
  u64 bins = 0;
  std::size_t used_size = 0;
  if (AdmitRequest(instance, amount)) {
    used_size = o1heapFragmentSizeFor(amount);
    // A request of 100 bytes needs a fragment of 128, so bins below 2 are masked out. Anything in
    // bin 2 or above is large enough, and countr_zero then picks the lowest bin that isn't empty.
    bins = instance->nonempty_bin_mask & ~u64{0} << BinOf(used_size);
  }
  if (bins == 0) {
    ++instance->diagnostics.oom_count;
    return nullptr;
  }
  Fragment* const fragment = instance->bins[std::countr_zero(bins)];
  const std::size_t size = SizeOf(instance, fragment);
  RemoveFromBin(instance, fragment, size);
  UseFragment(instance, fragment, size, used_size);
  CountUsed(instance, used_size, 0);
  return BlockOf(fragment);
}

void o1heapRelease(O1HeapInstance* instance, void* pointer) {
  if (!pointer) return;
  Fragment* fragment = FragmentOf(pointer);
  std::size_t size = SizeOf(instance, fragment);
  // Subtracted before the merges, which add free bytes to `size` that were never counted as
  // allocated.
  instance->diagnostics.allocated -= size;
  // Cleared before the merges, so that o1heapIsLive turns false for this address even if the
  // fragment becomes part of the previous one.
  fragment->prev_and_used &= ~kUsed;
  if (Fragment* const next = fragment->next; IsFree(next)) {
    const std::size_t next_size = SizeOf(instance, next);
    RemoveFromBin(instance, next, next_size);
    Link(fragment, next->next);
    size += next_size;
  }
  // One step in each direction is enough, because a free neighbour never has a free neighbour of
  // its own beyond it.
  if (Fragment* const previous = Previous(fragment); IsFree(previous)) {
    const std::size_t previous_size = SizeOf(instance, previous);
    RemoveFromBin(instance, previous, previous_size);
    Link(previous, fragment->next);
    fragment = previous;
    size += previous_size;
  }
  InsertIntoBin(instance, fragment, size);
}

// Tries the cheapest way first: the same fragment, then the free space after it, then also the
// space before it, and finally a new fragment. Without `may_move` only the first two are open.
// Shrinking always succeeds in place.
void* o1heapReallocate(O1HeapInstance* instance, void* pointer, std::size_t amount, bool may_move) {
  if (!pointer) return o1heapAllocate(instance, amount);
  if (amount == 0) {
    o1heapRelease(instance, pointer);
    return nullptr;
  }
  if (!AdmitRequest(instance, amount)) {
    ++instance->diagnostics.oom_count;
    return nullptr;
  }
  Fragment* const fragment = FragmentOf(pointer);
  const std::size_t old_size = SizeOf(instance, fragment);
  const std::size_t new_size = o1heapFragmentSizeFor(amount);
  if (new_size == old_size) return pointer;

  // What the fragment would have with its free neighbours. It moves only when it must.
  Fragment* const next = IsFree(fragment->next) ? fragment->next : nullptr;
  const std::size_t next_size = next ? SizeOf(instance, next) : 0;
  Fragment* start = fragment;
  std::size_t room = old_size + next_size;
  if (room < new_size) {
    if (!may_move) return nullptr;
    Fragment* const previous = Previous(fragment);
    const std::size_t previous_size = IsFree(previous) ? SizeOf(instance, previous) : 0;
    room += previous_size;
    if (room < new_size) {
      void* const moved = o1heapAllocate(instance, amount);
      if (!moved) return nullptr;
      // This path is reached only when growing, so the old contents fit into the new block.
      // Allocating before releasing leaves the old block intact on failure.
      std::memcpy(moved, pointer, old_size - kHeaderSize);
      o1heapRelease(instance, pointer);
      return moved;
    }
    // `previous` can't be null here, since only its size can have made the room sufficient.
    RemoveFromBin(instance, previous, previous_size);
    start = previous;
  }
  if (next) RemoveFromBin(instance, next, next_size);
  // Read before the bytes move down, as they may overwrite the fragment's own header. With 64 free
  // bytes before a fragment of 256, the copy runs across it.
  Fragment* const end = next ? next->next : fragment->next;
  if (start != fragment) {
    fragment->prev_and_used = 0;  // So that the block's old address is not taken for a live one.
    std::memmove(BlockOf(start), pointer, old_size - kHeaderSize);
  }
  Link(start, end);
  // The surplus is split off at the end together with the free space of `next`, so it gets no free
  // neighbour. With 128 free bytes before, 128 used and 64 after, a new size of 256 leaves 64.
  UseFragment(instance, start, room, new_size);
  CountUsed(instance, new_size, old_size);
  return BlockOf(start);
}

// Needs no lock for a block the caller owns: work on other blocks may change this fragment's link
// to the previous one, but not `next`, from which the size is computed.
std::size_t o1heapFragmentSizeOf(const O1HeapInstance* instance, const void* pointer) {
  return SizeOf(instance, FragmentOf(pointer));
}

bool o1heapIsLive(const void* pointer) {
  // Another thread may be storing a new previous address in this word, but Link carries the flag
  // over, so either value gives the same answer.
  return std::atomic_ref(FragmentOf(pointer)->prev_and_used).load(std::memory_order_relaxed) &
         kUsed;
}

HeapDiagnostics o1heapReadDiagnostics(const O1HeapInstance* instance) {
  return instance->diagnostics;
}

// Checks only the bins' heads and the counters, without walking the fragments, so its cost doesn't
// grow with the heap.
bool o1heapCheckInvariants(const O1HeapInstance* instance) {
  for (int bin = 0; bin < 64; ++bin) {
    const bool marked = instance->nonempty_bin_mask >> bin & 1;
    if (marked != (instance->bins[bin] != nullptr)) return false;
  }
  const HeapDiagnostics& numbers = instance->diagnostics;
  for (const u64 size : {numbers.capacity, numbers.allocated, numbers.allocated_peak}) {
    if (size % kMinFragmentSize != 0) return false;
  }
  if (numbers.capacity < kMinFragmentSize || numbers.capacity > kMaxCapacity ||
      numbers.allocated > numbers.allocated_peak || numbers.allocated_peak > numbers.capacity) {
    return false;
  }
  if (numbers.request_peak == 0) return numbers.allocated_peak == 0 && numbers.oom_count == 0;
  // Every request was either served or counted as out of memory.
  return numbers.allocated_peak >= numbers.request_peak + kHeaderSize || numbers.oom_count > 0;
}

// Rounded down to a power of two because used fragments have such sizes. With a capacity of
// 4193728 the largest is 2097152, which leaves 2097136 bytes for the block.
std::size_t o1heapLargestAllocation(const O1HeapInstance* instance) {
  return std::bit_floor(instance->diagnostics.capacity) - kHeaderSize;
}

}  // namespace qel::kernel::crt
