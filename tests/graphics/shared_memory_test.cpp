/*
 * Tests how a GPU copy of guest memory is kept current. The copy is tracked in pages of 4 KiB: a
 * request uploads the stale ones, and writes by the CPU, the GPU or a packet change what counts as
 * valid. The usual cycle is to request memory, write to it, and request it again to see what is
 * uploaded. Other tests cover watches that fire on writes, exports back to guest memory, and pages
 * in use by a submission.
 */
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include "death.h"
#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

constexpr u32 kPage = 0x1000;

struct SharedMemoryFixture : RecordingFixture {
  using Lock = SharedMemory::GlobalLock;

  // The (first page, count) ranges that the request uploads.
  Ranges Request(const Ranges& ranges) {
    // A refused request ends the test here. Taking the record empties it, so the result holds just
    // the uploads since it was last taken, while byte_uploads goes on growing.
    REQUIRE(shared.RequestRanges(ranges.data(), ranges.size()));
    return std::exchange(shared.uploads, {});
  }

  // Adapts a std::function to the plain callback and context pointer that a watch takes. The
  // pointer is the address of the stored function, which therefore must not move.
  void* Watch(u32 start, u32 length, std::function<void(bool by_gpu)> callback) {
    return shared.WatchMemoryRange(
        start, length,
        [](const Lock&, void*, void* function, u64, bool by_gpu) {
          (*static_cast<std::function<void(bool)>*>(function))(by_gpu);
        },
        nullptr, &callbacks.emplace_back(std::move(callback)), 0);
  }

  // A deque, since adding at its end does not move the elements that watches point to. Declared
  // before shared, so it is destroyed after it.
  std::deque<std::function<void(bool)>> callbacks;
  RecordingSharedMemory shared{memory()};
};

TEST_CASE_METHOD(SharedMemoryFixture, "requests are merged and upload each stale page once") {
  CHECK(Request({{0x1000, 0x1000}, {0x20000000, 0}, {0, 0x1000}}) == Ranges{{0, 2}});
  CHECK(Request({{0x3010, 4}, {0x3020, 0x1000}, {0x3030, 4}}) == Ranges{{3, 2}});
  // Bytes 0x800 to 0x827FF touch pages 0 to 130. Pages 0, 1, 3 and 4 are already valid, which
  // leaves page 2 and the 126 pages from 5 on.
  CHECK(Request({{0x800, 130 * kPage}}) == Ranges{{2, 1}, {5, 126}});
  CHECK(Request({{0x1FFFF000, 0x1000}, {0, 131 * kPage}}) == Ranges{{0x1FFFF, 1}});
  CHECK_FALSE(shared.RequestRange(0x1FFFF000, 0x2000));
  // In 32 bits this sum wraps to 0x1000, so a check of the end alone would accept it.
  CHECK_FALSE(shared.RequestRange(0xFFFFF000, 0x2000));
}

TEST_CASE_METHOD(
    SharedMemoryFixture,
    "of a valid page, only what a packet wrote is uploaded, and only if it is requested") {
  Request({{0, 2 * kPage}});
  u32 fired = 0;
  Watch(0x100, 0x100, [&](bool) { ++fired; });
  shared.RangeWrittenByPacket(0x200, 4);
  CHECK(fired == 0);
  shared.RangeWrittenByPacket(0x1FC, 4);
  CHECK(fired == 1);
  // This write is split at the page border into two pieces of 8 bytes. The next one falls in a
  // page that was not requested and adds no piece.
  shared.RangeWrittenByPacket(kPage - 8, 0x10);
  shared.RangeWrittenByPacket(2 * kPage, 4);

  CHECK(Request({{0, 0x1FC}, {0x204, 0x100}}).empty());
  CHECK(shared.byte_uploads.empty());
  // Bytes 0x1FF and 0x200 touch the merged piece 0x1FC to 0x203, and byte 0x1007 the piece from
  // 0x1000. A piece is uploaded whole, while 0xFF8 to 0xFFF stays pending.
  CHECK(Request({{0x1FF, 2}, {kPage + 7, 1}}).empty());
  CHECK(shared.byte_uploads == Ranges{{0x1FC, 8}, {kPage, 8}});
  // The rest belongs to pages that are uploaded whole.
  Write32(0, 1);
  CHECK(Request({{0, 3 * kPage}}) == Ranges{{0, 3}});
  CHECK(Request({{0, 3 * kPage}}).empty());
  CHECK(shared.byte_uploads.size() == 2);
}

TEST_CASE_METHOD(SharedMemoryFixture, "a request for valid pages makes no system call") {
  Request({{0, 256 * kPage}});
  const auto death = qel::test::RunToDeath([&] {
    // From here on, any call but read, write and exit kills the process.
    if (prctl(PR_SET_SECCOMP, SECCOMP_MODE_STRICT) != 0) return;
    if (shared.RequestRange(0x800, 200 * kPage)) (void)!write(STDERR_FILENO, "valid", 5);
    // A raw call, since the usual exit functions end in exit_group, which strict mode forbids.
    syscall(SYS_exit, 0);
  });
  CHECK(death.errors == "valid");
}

TEST_CASE_METHOD(SharedMemoryFixture,
                 "a CPU write invalidates its block, short of what the GPU wrote") {
  const Ranges all = {{0, 256 * kPage}};
  Request(all);
  Write32(70 * kPage, 1);
  CHECK(Request(all) == Ranges{{64, 64}});

  shared.RangeWrittenByGpu(66 * kPage + 8, 4);
  shared.RangeWrittenByGpu(100 * kPage, 2 * kPage);
  Write32(70 * kPage, 2);
  // A GPU write of 4 bytes claims the whole of page 66, so of the block from 64 to 127 only the
  // pages between it and page 100 are stale: 67 to 99, which are 33.
  CHECK(Request(all) == Ranges{{67, 33}});
  // The pages beyond are still watched.
  Write32(127 * kPage, 3);
  CHECK(Request(all) == Ranges{{102, 26}});

  // Clearing the cache spares pages 66, 100 and 101, which the GPU wrote. The explicit
  // invalidations after it do not spare them.
  shared.ClearCache();
  CHECK(Request(all) == Ranges{{0, 66}, {67, 33}, {102, 154}});
  shared.OnPhysicalMemoryInvalidated(100 * kPage, 1, true);
  CHECK(Request(all) == Ranges{{100, 1}});
  shared.InvalidateAllPages();
  CHECK(Request(all) == Ranges{{0, 256}});
}

TEST_CASE_METHOD(SharedMemoryFixture,
                 "a submission can have used the pages that were valid since it began") {
  const auto pages_in_use = [&](u32 end) {
    std::vector<u32> pages;
    for (u32 page = 0; (page = shared.FindPageInUse(page, end, true)) < end; ++page)
      pages.push_back(page);
    return pages;
  };
  Request({{0, 3 * kPage}});
  shared.OnPhysicalMemoryInvalidated(0, 1, true);
  shared.BeginSubmission();
  CHECK(pages_in_use(8) == std::vector<u32>{1, 2});
  shared.OnPhysicalMemoryInvalidated(kPage, 1, true);
  Request({{5 * kPage, 1}});
  // Invalidation does not take back a use: pages 1 and 2 were valid when the submission began and
  // page 5 became valid during it, so they stay listed.
  shared.InvalidateAllPages();
  CHECK(pages_in_use(8) == std::vector<u32>{1, 2, 5});
  // The GPU has written there, although the page cannot count as valid.
  REQUIRE(memory().LookupHeap(0xA2000000)->Protect(0xA2000000, 0x10000, 0));
  shared.RangeWrittenByGpu(0x02000000, kPage);
  CHECK(shared.FindPageInUse(0x2000, 0x2001, true) == 0x2000);
  shared.BeginSubmission();
  CHECK(pages_in_use(0x20000).empty());
}

TEST_CASE_METHOD(SharedMemoryFixture,
                 "what the CPU writes during an export is newer, and reaches the GPU after it") {
  constexpr u32 kAddress = 0x3000000;
  const Ranges pages = {{kAddress, 2 * kPage}};
  const auto export_memory = [&](u32 start, u32 length) {
    shared.BeginExport(start, length);
    REQUIRE(shared.RequestRange(start, length));
    shared.RangeWrittenByGpu(start, length);
    shared.uploads.clear();
  };
  const auto deliver = [&](u32 start, u32 length, u8 value) {
    shared.EndExport(start, length, std::vector(length, value).data());
  };
  Write32(kAddress, 1);
  export_memory(kAddress, 2 * kPage);
  export_memory(kAddress + 8, 6);
  CHECK_FALSE(shared.HasOverwrittenExports());
  // The write before the exports is older and will be replaced. Those at +4 and +8 come during
  // them and must survive; the one two pages on lies outside both.
  Write32(kAddress + 4, 4);
  Write32(kAddress + 8, 8);
  Write32(kAddress + 2 * kPage, 1);
  CHECK(shared.HasOverwrittenExports());
  // Nothing is uploaded while an export of the page is pending, as that would replace the newer
  // GPU data.
  CHECK(Request(pages).empty());

  deliver(kAddress, 2 * kPage, 0x11);
  CHECK(Request(pages).empty());
  deliver(kAddress + 8, 6, 0x22);
  // An export fills just the bytes that the CPU has not written since it began. Of the six bytes
  // at +8, four are the CPU's, so 0x22 reaches only +12 and +13, which are the high half of the
  // last word.
  const u32 expected[] = {0x11111111, 4, 8, 0x22221111};
  for (u32 i = 0; i < std::size(expected); ++i) CHECK(Read32(kAddress + 4 * i) == expected[i]);
  CHECK(Read32(kAddress + kPage) == 0x11111111);
  CHECK_FALSE(shared.HasOverwrittenExports());
  CHECK(Request(pages) == Ranges{{kAddress / kPage, 1}});
  export_memory(kAddress, 4);
  shared.EndExport(kAddress, 4, nullptr);
  CHECK(Read32(kAddress) == 0x11111111);

  // Writes are forgotten in two steps: they outlast the first call and are gone after the second.
  // The second range checked here has one page from the GPU and one from the CPU, but none from
  // both.
  shared.ForgetOldCpuWrites();
  CHECK(shared.IsWrittenByBoth(kAddress, 4));
  CHECK_FALSE(shared.IsWrittenByBoth(kAddress + kPage, 2 * kPage));
  shared.ForgetOldCpuWrites();
  CHECK_FALSE(shared.IsWrittenByBoth(kAddress, 4));
}

TEST_CASE_METHOD(SharedMemoryFixture, "an export does not reach memory that the guest has freed") {
  constexpr u32 kAddress = 0xA2000000;
  const Ranges page = {{0x02000000, kPage}};
  memory::BaseHeap& heap = *memory().LookupHeap(kAddress);
  const auto allocate = [&] {
    REQUIRE(heap.AllocFixed(kAddress, 0x10000, 0,
                            memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit,
                            memory::kMemoryProtectRead | memory::kMemoryProtectWrite));
  };
  allocate();
  Write32(0x02000000, 0);
  shared.BeginExport(0x02000000, kPage);
  Request(page);
  shared.RangeWrittenByGpu(0x02000000, kPage);
  // Freeing the memory cancels the export, even though the same address is allocated again before
  // the data arrives.
  REQUIRE(heap.Release(kAddress));
  allocate();
  Write32(0x02000000, 0);
  CHECK(Request(page) == Ranges{{0x2000, 1}});
  shared.EndExport(0x02000000, kPage, std::vector<u8>(kPage, 0x11).data());
  CHECK(Read32(0x02000000) == 0);
}

TEST_CASE_METHOD(SharedMemoryFixture,
                 "what the GPU writes to unmapped memory does not count as valid") {
  REQUIRE(memory().LookupHeap(0xA2000000)->Protect(0xA2000000, 0x10000, 0));
  shared.RangeWrittenByGpu(0x02000000 - kPage, 2 * kPage);
  CHECK(Request({{0x02000000 - kPage, 2 * kPage}}) == Ranges{{0x2000, 1}});
}

TEST_CASE_METHOD(
    SharedMemoryFixture,
    "memory that was uploaded while the guest could not write it follows later writes") {
  constexpr u32 kAddress = 0xA2000000;
  constexpr u32 kReserveCommit = memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit;
  constexpr u32 kReadWrite = memory::kMemoryProtectRead | memory::kMemoryProtectWrite;
  const Ranges uploaded = {{0x02000000, kPage}};
  memory::BaseHeap& heap = *memory().LookupHeap(kAddress);
  REQUIRE(heap.AllocFixed(kAddress, 0x10000, 0, kReserveCommit, kReadWrite));
  // Catch2 runs the test case once for each section. The page is uploaded while no guest write
  // could happen, then made writable in a different way each time, and the write at the end must
  // still be noticed.
  SECTION("because it was free") {
    REQUIRE(heap.Release(kAddress));
    Request(uploaded);
    u32 address;
    REQUIRE(heap.AllocRange(kAddress, kAddress + 0xFFFF, 0x10000, 0, kReserveCommit, kReadWrite,
                            false, &address));
  }
  SECTION("because it was free, and is taken at a fixed address") {
    REQUIRE(heap.Release(kAddress));
    Request(uploaded);
    REQUIRE(heap.AllocFixed(kAddress, 0x10000, 0, kReserveCommit, kReadWrite));
  }
  SECTION("because it was read-only") {
    REQUIRE(heap.Protect(kAddress, 0x10000, memory::kMemoryProtectRead));
    Request(uploaded);
    const Ranges resolved = {{0x02004000, kPage}};
    shared.RangeWrittenByGpu(0x02004000, kPage);
    REQUIRE(heap.Protect(kAddress, 0x10000, kReadWrite));
    CHECK(Request(resolved).empty());
  }
  Write32(0x02000000, 1);
  CHECK(Request(uploaded) == Ranges{{0x2000, 1}});
}

TEST_CASE_METHOD(SharedMemoryFixture,
                 "what the GPU wrote survives more uploads than the host can watch one by one") {
  const Ranges resolved = {{0x1000 * kPage, 16 * kPage}};
  shared.RangeWrittenByGpu(0x1000 * kPage, 16 * kPage);
  CHECK(Request(resolved).empty());
  // Every other page is requested, so that neighbours cannot form one run: (0x15000 - 0x1010) / 2
  // = 40952 separate pages.
  for (u32 page = 0x1010; page < 0x15000; page += 2) shared.RequestRange(page * kPage, 4);
  shared.uploads.clear();
  CHECK(Request(resolved).empty());
}

TEST_CASE_METHOD(SharedMemoryFixture, "sparse memory is allocated once, in runs") {
  shared.InitializeSparseHostGpuMemory(22);
  // Blocks are 2^22 bytes, or 4 MiB. The first range crosses from block 15 into 16; the second
  // spans blocks 14 to 17, of which just 14 and 17 are new.
  Request({{0x03FF0000, 0x20000}});
  Request({{0x03800000, 0x1000000}});
  CHECK(shared.allocations == Ranges{{15, 2}, {14, 1}, {17, 1}});
}

TEST_CASE_METHOD(SharedMemoryFixture, "a range watch fires once, and a global one every time") {
  std::vector<bool> fired;
  Ranges spans;
  const auto record = [&](bool by_gpu) { fired.push_back(by_gpu); };
  void* const global = shared.RegisterGlobalWatch(
      [](const Lock&, void* spans, u32 first, u32 last, bool) {
        static_cast<Ranges*>(spans)->emplace_back(first, last);
      },
      &spans);
  CHECK_FALSE(Watch(0x20000000, 4, record));
  Watch(0x3FF000, 2 * kPage, record);
  Watch(0x500000, 4, record);
  shared.UnwatchMemoryRange(Watch(0x3FF000, 4, record));

  // The watch ends with byte 0x400FFF, so this write misses it by one and the next hits its last
  // byte. The third covers it again but finds it spent.
  shared.RangeWrittenByGpu(0x401000, 4);
  CHECK(fired.empty());
  shared.RangeWrittenByGpu(0x400FFF, 1);
  shared.RangeWrittenByGpu(0x3FF000, 2 * kPage);
  shared.UnregisterGlobalWatch(global);
  Request({{0x500000, 4}});
  Write32(0x500000, 1);
  CHECK(fired == std::vector{true, false});
  CHECK(spans == Ranges{{0x401000, 0x401FFF}, {0x400000, 0x400FFF}, {0x3FF000, 0x400FFF}});
}

TEST_CASE_METHOD(SharedMemoryFixture, "a watch callback may remove, add and fire watches") {
  std::string fired;
  void* next;
  void* self;
  // The newest watch of a bucket fires first.
  Watch(0, 4, [&](bool) { fired += 'c'; });
  Watch(0, 2 * kPage, [&](bool) { fired += 'b'; });
  next = Watch(0, 4, [&](bool) { fired += '!'; });
  self = Watch(0, 4, [&](bool) {
    fired += 'a';
    shared.UnwatchMemoryRange(next);
    shared.UnwatchMemoryRange(self);
    // The nested write fires b before the outer pass goes on to c. The watch added after it is
    // left out of that pass, so d appears only when the cache is cleared.
    shared.RangeWrittenByGpu(kPage, 4);
    Watch(0, 4, [&](bool) { fired += 'd'; });
  });
  shared.RangeWrittenByGpu(0, 4);
  CHECK(fired == "abc");
  shared.ClearCache();
  CHECK(fired == "abcd");
}

}  // namespace
}  // namespace qel::graphics::test
