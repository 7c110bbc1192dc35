/*
 * Replaces the global operator new and delete with malloc and free that count calls per thread; a
 * block freed on another thread counts as that thread's deallocation.
 */
#include "heap_operations.h"

#include <cstdlib>
#include <new>

namespace {

thread_local qel::test::HeapOperations operations;

}  // namespace

qel::test::HeapOperations qel::test::CountHeapOperations() { return operations; }

void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  ++operations.allocations;
  // malloc(0) may return null, which callers would take for failure.
  return std::malloc(size ? size : 1);
}
void* operator new(std::size_t size) {
  if (void* block = operator new(size, std::nothrow)) return block;
  throw std::bad_alloc();
}
void operator delete(void* block) noexcept {
  ++operations.deallocations;
  std::free(block);
}
void operator delete(void* block, std::size_t) noexcept { operator delete(block); }
void operator delete(void* block, const std::nothrow_t&) noexcept { operator delete(block); }
