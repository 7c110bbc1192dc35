#pragma once

#include <qel/kernel/crt_heap.h>
#include <qel/types.h>

#include <cstddef>

// An allocator for one memory range, with constant-time operations. The size of a used fragment is
// a power of two. Free fragments are kept in bins, one for each power of two. A request is served
// from the lowest bin in which every fragment is large enough, so there is no search. A freed
// fragment is merged with its free neighbours at once.
//
// All of its data is stored in the memory that it manages. It has no lock, and expects valid
// pointers to its own live blocks.
namespace qel::kernel::crt {

struct O1HeapFragment;

// Lies at the beginning of the memory.
struct alignas(16) O1HeapInstance {
  // Lists of free fragments. Bin i holds sizes from 32 << i up to twice as much.
  O1HeapFragment* bins[64];
  u64 nonempty_bin_mask;
  u8* arena_end;
  HeapDiagnostics diagnostics;
};
static_assert(sizeof(O1HeapInstance) == 576);

// Returns null when there is too little memory, or when it is not aligned to 16 bytes.
O1HeapInstance* o1heapInit(void* base, std::size_t size);

// The memory that an instance needs to serve one request of that size.
std::size_t o1heapArenaSize(std::size_t amount);
// The size of the fragment that serves a request.
std::size_t o1heapFragmentSizeFor(std::size_t amount);

// Blocks are aligned to 16 bytes. Returns null when no memory is left, or for an empty request.
void* o1heapAllocate(O1HeapInstance* instance, std::size_t amount);
void o1heapRelease(O1HeapInstance* instance, void* pointer);
// The block may move, in either direction, if `may_move`. A failure leaves it unchanged.
void* o1heapReallocate(O1HeapInstance* instance, void* pointer, std::size_t amount,
                       bool may_move = true);

// Both may be called for a caller's own block while other threads use the instance.

std::size_t o1heapFragmentSizeOf(const O1HeapInstance* instance, const void* pointer);
// Whether the block is live. It is also true for some released blocks whose memory has been reused.
bool o1heapIsLive(const void* pointer);

HeapDiagnostics o1heapReadDiagnostics(const O1HeapInstance* instance);
// Whether the instance's own numbers are possible.
bool o1heapCheckInvariants(const O1HeapInstance* instance);
// No greater request can ever be served.
std::size_t o1heapLargestAllocation(const O1HeapInstance* instance);

}  // namespace qel::kernel::crt
