#pragma once

#include <qel/kernel/crt_heap.h>
#include <qel/types.h>

#include <cstddef>

// An allocator for one stretch of memory whose operations take the same time whatever it holds.
// Used fragments are as large as a power of two. Free ones wait in bins, one for each power of two;
// a request is served from the lowest bin in which every fragment is large enough, so nothing is
// searched. A fragment that becomes free merges with its free neighbours at once.
//
// All of its data lies in the memory that it manages. It has no lock, and it trusts pointers to be
// live ones of its own.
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

// Null when there is too little memory, or when it does not begin at a multiple of 16.
O1HeapInstance* o1heapInit(void* base, std::size_t size);

// How much memory a new instance needs to serve one request.
std::size_t o1heapArenaSize(std::size_t amount);
// The size of the fragment that serves a request.
std::size_t o1heapFragmentSizeFor(std::size_t amount);

// Blocks lie at multiples of 16. Null when there is no room, or nothing was asked for.
void* o1heapAllocate(O1HeapInstance* instance, std::size_t amount);
void o1heapRelease(O1HeapInstance* instance, void* pointer);
// The block may move, in either direction. After a failure it is as it was.
void* o1heapReallocate(O1HeapInstance* instance, void* pointer, std::size_t amount);

// These two may be asked about a caller's own block while others use the instance.

std::size_t o1heapFragmentSizeOf(const O1HeapInstance* instance, const void* pointer);
// Whether the block has not been released; true for some blocks that have, when their memory is in
// use again.
bool o1heapIsLive(const void* pointer);

HeapDiagnostics o1heapReadDiagnostics(const O1HeapInstance* instance);
// Whether the instance's own numbers are possible.
bool o1heapCheckInvariants(const O1HeapInstance* instance);
// No greater request can ever be served.
std::size_t o1heapLargestAllocation(const O1HeapInstance* instance);

}  // namespace qel::kernel::crt
