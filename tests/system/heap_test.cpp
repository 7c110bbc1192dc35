/*
 * Checks how the heaps of guest memory hand out, commit, protect and release pages. A fixture maps
 * fresh memory for each case and picks two heaps by address, one with pages of 4 KB and one with
 * pages of 64 KB. Reserving claims address space and committing makes it usable; the queries then
 * show what state, region and access the pages have. The last cases cover filled memory and host
 * pages larger than the guest's.
 */
#include <qel/cvar.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>

namespace {

using namespace qel::memory;

constexpr u32 kReserve = kMemoryAllocationReserve;
constexpr u32 kCommit = kMemoryAllocationCommit;
constexpr u32 kRead = kMemoryProtectRead;
constexpr u32 kReadWrite = kMemoryProtectRead | kMemoryProtectWrite;

struct Fixture {
  explicit Fixture(u32 host_page_size = 0x1000) : memory(host_page_size) {
    REQUIRE(memory.Initialize());
  }

  // Folds the two results into one: 0 means failure.
  u32 Alloc(BaseHeap& heap, u32 size, u32 alignment, bool top_down) {
    u32 address;
    return heap.Alloc(size, alignment, kReserve | kCommit, kReadWrite, top_down, &address) ? address
                                                                                           : 0;
  }

  Memory memory;
  BaseHeap& small_pages = *memory.LookupHeap(0x00000000);
  BaseHeap& large_pages = *memory.LookupHeap(0x40000000);
};

TEST_CASE_METHOD(Fixture, "an allocation takes the first range that fits") {
  // The lowest 64 KB are not handed out, and a single byte takes a whole page.
  CHECK(Alloc(small_pages, 1, 0, false) == 0x00010000);
  // A size of 0 takes a page as well, here the last one below the system's part.
  CHECK(Alloc(small_pages, 0, 0, true) == 0x2FFFF000);
  CHECK(Alloc(large_pages, 1, 0, false) == 0x40000000);
  CHECK(Alloc(large_pages, 1, 0, false) == 0x40010000);

  // Catch2 runs the case from its start for each section, so both begin with just the four
  // allocations above.
  SECTION("aligned, so a gap that is too small stays free") {
    REQUIRE(small_pages.AllocFixed(0x14000, 0x1000, 0, kReserve, 0));
    // The gap from 0x11000 to 0x13FFF has three pages and no aligned start, so the search goes on
    // to 0x20000. The next call, without alignment, fills the gap exactly.
    CHECK(Alloc(small_pages, 0x4000, 0x10000, false) == 0x20000);
    CHECK(Alloc(small_pages, 0x3000, 0, false) == 0x11000);
    CHECK(Alloc(small_pages, 0x2000, 0x10000, true) == 0x2FFF0000);
    // 0x2FFF0000 was taken by the call before, so the next lower multiple of 0x10000 is used.
    CHECK(Alloc(small_pages, 0xE000, 0x10000, true) == 0x2FFE0000);
  }
  SECTION("from the system's part only when asked to") {
    u32 address;
    REQUIRE(small_pages.AllocSystemHeap(0x1000, 0, kReserve, 0, false, &address));
    CHECK(address == 0x30000000);
    // From 0x11000 this would end at 0x30000000 and need the page at 0x2FFFF000, which is taken.
    // One page less fits exactly.
    CHECK(Alloc(small_pages, 0x2FFEF000, 0, false) == 0);
    CHECK(Alloc(small_pages, 0x2FFEE000, 0, false) == 0x11000);
  }
}

TEST_CASE_METHOD(Fixture, "a range's limits hold") {
  struct Case {
    u32 low;
    // The last address that may be used, not the one behind it: 0x100000 to 0x101FFF holds 0x2000
    // bytes, and 0x101FFE is one too few.
    u32 high;
    u32 size;
    bool top_down;
    u32 expected;
  };
  // A low limit inside a page is rounded up, as 0x100001 to 0x101000. Limits beyond the heap are
  // cut to it, so the last case gets the heap's last page. The size 0xFFFFFFFF would wrap to 0 if
  // it were rounded up to pages in 32 bits.
  const Case cases[] = {
      {0x100000, 0x101FFF, 0x2000, true, 0x100000},
      {0x100000, 0x101FFF, 0x2000, false, 0x100000},
      {0x100000, 0x101FFE, 0x2000, true, 0},
      {0x100001, 0x101FFF, 0x1000, false, 0x101000},
      {0x100000, 0x100800, 0x1000, false, 0},
      {0x101000, 0x100000, 0x1000, false, 0},
      {0x100000, 0x1FFFFF, 0xFFFFFFFF, false, 0},
      {0x50000000, 0x60000000, 0x1000, false, 0},
      {0x3FFFF000, 0xFFFFFFFF, 0x1000, true, 0x3FFFF000},
  };
  for (const Case& c : cases) {
    CAPTURE(c.low, c.high, c.size, c.top_down);
    u32 address;
    const bool done =
        small_pages.AllocRange(c.low, c.high, c.size, 0, kReserve, 0, c.top_down, &address);
    CHECK(done == (c.expected != 0));
    // A failure must also set the address to 0.
    CHECK(address == c.expected);
    // Gives the range back, since the cases use the same addresses.
    if (done) small_pages.Release(address);
  }
}

TEST_CASE_METHOD(Fixture, "a fixed allocation reserves free pages and commits over reserved ones") {
  const auto state = [this](u32 address) {
    HeapAllocationInfo info;
    REQUIRE(small_pages.QueryRegionInfo(address, &info));
    return info;
  };
  REQUIRE(small_pages.AllocFixed(0x100000, 0x4000, 0, kReserve, kReadWrite));
  // The first of the two pages is reserved already, so nothing is reserved.
  CHECK_FALSE(small_pages.AllocFixed(0x103000, 0x2000, 0, kReserve, kReadWrite));
  // A fixed address must lie on a page boundary.
  CHECK_FALSE(small_pages.AllocFixed(0x100800, 0x1000, 0, kReserve | kCommit, kReadWrite));
  CHECK_FALSE(small_pages.AllocFixed(0x3FFFF000, 0x2000, 0, kReserve | kCommit, kReadWrite));

  // Committing without reserving leaves the page in its old region, so the base stays 0x100000.
  // The region's size counts neighbors in the same state, here this page alone.
  REQUIRE(small_pages.AllocFixed(0x101000, 0x1000, 0, kCommit, kRead));
  CHECK(state(0x101000).state == (kReserve | kCommit));
  CHECK(state(0x101000).allocation_base == 0x100000);
  CHECK(state(0x101000).region_size == 0x1000);

  // An alignment that the address does not have counts as none.
  REQUIRE(small_pages.AllocFixed(0x102000, 0x1000, 0x10000, kReserve | kCommit, kReadWrite));
  CHECK(state(0x102000).allocation_base == 0x102000);

  // Releasing the old region spares what was taken over.
  u32 size;
  REQUIRE(small_pages.Release(0x100000, &size));
  // The size is that of the old region, including the page that it lost.
  CHECK(size == 0x4000);
  CHECK(state(0x102000).state == (kReserve | kCommit));
  CHECK(state(0x103000).state == 0);
  // Free pages form a region, too. This one reaches to the heap's end.
  CHECK(state(0x103000).region_size == 0x40000000 - 0x103000);

  // Committing free pages reserves them as well.
  REQUIRE(small_pages.AllocFixed(0x110000, 0x1000, 0, kCommit, kReadWrite));
  CHECK(state(0x110000).allocation_base == 0x110000);
}

TEST_CASE_METHOD(Fixture, "only a region's first address releases it") {
  const u32 free_pages = small_pages.unreserved_page_count();
  const u32 address = Alloc(small_pages, 0x3000, 0, false);
  // 0x3000 bytes are three pages of 4 KB.
  CHECK(small_pages.unreserved_page_count() == free_pages - 3);
  CHECK_FALSE(small_pages.Release(address + 0x1000));
  CHECK_FALSE(small_pages.Release(0));
  CHECK_FALSE(small_pages.Release(0x50000000));
  CHECK_FALSE(large_pages.Release(0x40000000));

  // A decommitted page stays reserved, so it still counts as part of the region when that is
  // released.
  CHECK(small_pages.Decommit(address + 0x1000, 0x1000));
  HeapAllocationInfo info;
  REQUIRE(small_pages.QueryRegionInfo(address + 0x1000, &info));
  CHECK(info.state == kReserve);
  // The middle page is not committed, which makes the change fail for the whole range.
  CHECK_FALSE(small_pages.Protect(address, 0x3000, kRead));

  u32 size = 0;
  CHECK(small_pages.Release(address, &size));
  CHECK(size == 0x3000);
  CHECK(small_pages.unreserved_page_count() == free_pages);
}

TEST_CASE_METHOD(Fixture, "protection changes within one region") {
  const u32 first = Alloc(small_pages, 0x3000, 0, false);
  const u32 second = Alloc(small_pages, 0x1000, 0, false);
  REQUIRE(second == first + 0x3000);
  u32 old_protect = 0;
  // A size of 1 is rounded up to the page.
  CHECK(small_pages.Protect(first + 0x1000, 1, kRead | kMemoryProtectNoCache, &old_protect));
  CHECK(old_protect == kReadWrite);
  CHECK(small_pages.Protect(first + 0x1000, 1, kRead, &old_protect));
  // The old protection comes back without the no-cache flag that was given.
  CHECK(old_protect == kRead);
  // The fourth page is next to the region but belongs to another one.
  CHECK_FALSE(small_pages.Protect(first, 0x4000, kRead));
  CHECK_FALSE(small_pages.Protect(first, 0, kRead));
  CHECK_FALSE(small_pages.Protect(0x3FFFF000, 0x2000, kRead));

  HeapAllocationInfo info;
  REQUIRE(small_pages.QueryRegionInfo(first, &info));
  // Counts pages of equal protection from here on, and the second page is now read-only. The
  // allocation's size still covers all three.
  CHECK(info.region_size == 0x1000);
  CHECK(info.allocation_size == 0x3000);
  CHECK(small_pages.QueryRangeAccess(first, first + 0xFFF) == PageAccess::kReadWrite);
  // The end is inclusive, so this range touches one byte of the read-only page, and the weakest
  // access of all pages counts.
  CHECK(small_pages.QueryRangeAccess(first, first + 0x1000) == PageAccess::kReadOnly);
  CHECK(small_pages.QueryRangeAccess(first, second + 0x1000) == PageAccess::kNoAccess);
  // Starts one byte below this heap.
  CHECK(large_pages.QueryRangeAccess(0x3FFFFFFF, 0x40000000) == PageAccess::kNoAccess);
}

TEST_CASE_METHOD(Fixture, "new memory is scribbled on when asked") {
  qel::cvar::SetFlagByName("scribble_heap", "true");
  const u32 address = Alloc(small_pages, 0x2000, 0, false);
  BaseHeap& window = *memory.LookupHeap(0xE0000000);
  const u32 physical = Alloc(window, 0x1000, 0, false);
  // The flag is global and would affect later cases, so it is off again before the checks.
  qel::cvar::SetFlagByName("scribble_heap", "false");
  const auto is_scribbled = [this](u32 start, u32 size) {
    const u8* const bytes = memory.TranslateVirtual(start);
    return std::all_of(bytes, bytes + size, [](u8 byte) { return byte == 0xCD; });
  };
  CHECK(is_scribbled(address, 0x2000));
  CHECK(is_scribbled(physical, 0x1000));
}

// As on a host whose pages hold four of the guest's.
struct SharedPages : Fixture {
  SharedPages() : Fixture(0x4000) {}

  PageAccess HostAccess(u32 address) {
    PageAccess access;
    // Asks the host about its own page, not the heap about the guest's.
    QueryProtect(memory.TranslateVirtual(address), &access);
    return access;
  }
};

TEST_CASE_METHOD(SharedPages, "a shared host page allows what any guest page on it does") {
  REQUIRE(small_pages.AllocFixed(0x100000, 0x8000, 0, kReserve, 0));
  CHECK(HostAccess(0x100000) == PageAccess::kNoAccess);
  REQUIRE(small_pages.AllocFixed(0x101000, 0x1000, 0, kCommit, kRead));
  // The host page from 0x100000 to 0x103FFF becomes readable for the one guest page that is
  // committed on it. The next host page is untouched.
  CHECK(HostAccess(0x100000) == PageAccess::kReadOnly);
  CHECK(HostAccess(0x104000) == PageAccess::kNoAccess);
  REQUIRE(small_pages.AllocFixed(0x102000, 0x3000, 0, kCommit, kReadWrite));
  CHECK(HostAccess(0x103000) == PageAccess::kReadWrite);
  // The commit ended at 0x104FFF, but 0x107000 is on the same host page and so gets the same
  // access.
  CHECK(HostAccess(0x107000) == PageAccess::kReadWrite);
  REQUIRE(small_pages.Decommit(0x102000, 0x3000));
  // The page at 0x101000 is still committed for reading, so the host page falls back to that. The
  // second one has no committed page left.
  CHECK(HostAccess(0x103000) == PageAccess::kReadOnly);
  CHECK(HostAccess(0x104000) == PageAccess::kNoAccess);
}

}  // namespace
