#pragma once

#include <qel/types.h>

namespace qel::test {

struct HeapOperations {
  u64 allocations = 0;
  u64 deallocations = 0;

  bool operator==(const HeapOperations&) const = default;
};

// Those of the calling thread so far. A test program that uses this lists heap_operations.cpp among
// its sources, which replaces operator new and delete.
HeapOperations CountHeapOperations();

}  // namespace qel::test
