#include <sys/resource.h>

#include <cstdlib>

#include "gpu_device.h"

#if !__has_feature(address_sanitizer)  // which has a heap of its own

namespace {

using namespace qel;

// Allocates, writes and frees the blocks. Returns how many pages the system had to supply.
long CountPageFaults(std::size_t block_size, std::size_t count) {
  const auto faults = [] {
    rusage usage;
    getrusage(RUSAGE_THREAD, &usage);
    return usage.ru_minflt;
  };
  const long before = faults();
  std::vector<void*> blocks(count);
  for (void*& block : blocks) block = std::memset(std::malloc(block_size), 1, block_size);
  for (void* const block : blocks) std::free(block);
  return faults() - before;
}

TEST_CASE("beside a software driver, the heap keeps the memory that a render pass has freed") {
  const test::GpuDevice gpu;
  for (const auto& [block_size, count] : {std::pair(65536, 200), {8 << 20, 1}}) {
    CAPTURE(block_size);
    CountPageFaults(block_size, count);
    CHECK(CountPageFaults(block_size, count) < 100);
  }
}

}  // namespace

#endif
