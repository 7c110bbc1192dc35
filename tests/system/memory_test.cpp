/*
 * Checks the guest's address space: its initial layout, the translation between guest, host and
 * physical addresses, the system heap, searching, statistics, and saving and restoring. Most tests
 * get a fresh Memory from the fixture. Only one can be initialized at a time, so the save test
 * destroys its first before it makes the second. Several expected numbers build on the regions
 * listed in the layout test.
 */
#include <qel/stream/byte_stream.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <vector>

namespace {

using namespace qel::memory;

constexpr u32 kReserveCommit = kMemoryAllocationReserve | kMemoryAllocationCommit;
constexpr u32 kReadWrite = kMemoryProtectRead | kMemoryProtectWrite;

struct Fixture {
  Fixture() { REQUIRE(memory.Initialize()); }
  Memory memory;
};

TEST_CASE_METHOD(Fixture, "a game finds the console's memory laid out") {
  struct Case {
    u32 address;
    u32 size;
    u32 state;
    u32 protect;
  };
  // The first 64 KB are committed without any access, so that a null pointer faults. The region at
  // 0xBFCB0000 is reserved but not committed.
  const Case cases[] = {
      {0x00000000, 0x00010000, kReserveCommit, 0},
      {0x80000000, 0x00040000, kReserveCommit, kReadWrite},
      {0xBFCB0000, 0x00340000, kMemoryAllocationReserve, 0},
      {0xC0000000, 0x01000000, kReserveCommit, kReadWrite},
  };
  for (const Case& c : cases) {
    CAPTURE(c.address);
    HeapAllocationInfo info;
    REQUIRE(memory.LookupHeap(c.address)->QueryRegionInfo(c.address, &info));
    CHECK(info.allocation_base == c.address);
    CHECK(info.allocation_size == c.size);
    CHECK(info.state == c.state);
    CHECK(info.protect == c.protect);
  }
  CHECK(std::memcmp(memory.TranslateVirtual(0x8000001C), "\x2A\x6E\x3F\x38", 4) == 0);
  CHECK(memory.physical_membase() == memory.virtual_membase() + 0x100000000);
  // A base on a 4 GB boundary leaves the low 32 bits of a host address free for the guest address.
  CHECK(reinterpret_cast<u64>(memory.virtual_membase()) % 0x100000000 == 0);

  Memory second;
  CHECK_FALSE(second.Initialize());
}

TEST_CASE_METHOD(Fixture, "addresses translate through the heap that holds them") {
  struct Case {
    u32 address;
    u32 heap;
    u32 physical;
  };
  // 0xFFFFFFFF stands for no physical address. The window at 0xE0000000 starts one 4 KB page into
  // physical memory: 0xFFCFFFFF lies 0x1FCFFFFF above its base, and 0x1000 more gives 0x1FD00FFF.
  const Case cases[] = {
      {0x00001000, 0x00000000, 0xFFFFFFFF}, {0x7EFFFFFF, 0x40000000, 0xFFFFFFFF},
      {0x80000000, 0x80000000, 0xFFFFFFFF}, {0x9FFFFFFF, 0x90000000, 0xFFFFFFFF},
      {0xA0001000, 0xA0000000, 0x00001000}, {0xC0000000, 0xC0000000, 0x00000000},
      {0xE0000000, 0xE0000000, 0x00001000}, {0xFFCFFFFF, 0xE0000000, 0x1FD00FFF},
  };
  for (const Case& c : cases) {
    CAPTURE(c.address);
    CHECK(memory.LookupHeap(c.address)->heap_base() == c.heap);
    CHECK(memory.GetPhysicalAddress(c.address) == c.physical);
    CHECK(memory.HostToGuestVirtual(memory.TranslateVirtual(c.address)) == c.address);
  }
  CHECK(memory.LookupHeap(0x7F000000) == nullptr);
  CHECK(memory.LookupHeap(0x7FFFFFFF) == nullptr);
  CHECK(memory.LookupHeap(0xFFD00000) == nullptr);

  // The first heap whose pages are large enough is chosen, so one byte over 64 KB moves a physical
  // request to the heap with 16 MB pages.
  CHECK(memory.LookupHeapByType(true, 0x1000)->heap_base() == 0xE0000000);
  CHECK(memory.LookupHeapByType(true, 0x10000)->heap_base() == 0xA0000000);
  CHECK(memory.LookupHeapByType(true, 0x10001)->heap_base() == 0xC0000000);
  CHECK(memory.LookupHeapByType(false, 0x1000)->heap_base() == 0x00000000);
  CHECK(memory.LookupHeapByType(false, 0x1001)->heap_base() == 0x40000000);
}

TEST_CASE_METHOD(Fixture, "the windows show the same bytes") {
  memory.Fill(0x80000000, 1, 0x12);
  CHECK(*memory.TranslateVirtual(0x90000000) == 0x12);
  memory.Fill(0xA0001000, 1, 0x34);
  CHECK(*memory.TranslateVirtual(0xC0001000) == 0x34);
  // The 0xE0000000 window is shifted by a page, so its first byte is the one at physical 0x1000.
  CHECK(*memory.TranslateVirtual(0xE0000000) == 0x34);
  CHECK(*memory.TranslatePhysical(0x00001000) == 0x34);
  // The upper address bits are ignored, so the address 0xC0001000 also means physical 0x1000.
  CHECK(*memory.TranslatePhysical(0xC0001000) == 0x34);
}

TEST_CASE_METHOD(Fixture, "the system heap hands out zeroed memory out of the game's way") {
  for (const u32 flags : {kSystemHeapVirtual, kSystemHeapPhysical}) {
    const u32 address = memory.SystemHeapAlloc(40, 32, flags);
    CHECK((flags == kSystemHeapPhysical ? address >= 0xE0000000 : address >> 28 == 3));
    memory.Fill(address, 40, 0xFF);
    u32 size = 0;
    memory.SystemHeapFree(address, &size);
    // The 40 bytes took up a whole 4 KB page, and that is the size reported.
    CHECK(size == 0x1000);
    // Getting the same address again matters: its bytes were just filled with 0xFF, so the zeros
    // must come from the new allocation.
    REQUIRE(memory.SystemHeapAlloc(40, 32, flags) == address);
    const u8* const bytes = memory.TranslateVirtual(address);
    CHECK(std::all_of(bytes, bytes + 40, [](u8 byte) { return byte == 0; }));
  }
  memory.SystemHeapFree(0);
  CHECK(memory.SystemHeapAlloc(0x20000000) == 0);
}

TEST_CASE_METHOD(Fixture, "aligned words are found in their order") {
  const u32 address = memory.SystemHeapAlloc(64);
  const u32 words[] = {1, 2, 3, 1, 2, 4};
  std::memcpy(memory.TranslateVirtual(address), words, sizeof(words));
  const u32 wanted[] = {1, 2, 4};
  // The words 1, 2 at the start are followed by 3, so the search has to go on to the full match at
  // the fourth word, 12 bytes in.
  CHECK(memory.SearchAligned(address, address + 64, wanted, 3) == address + 12);
  CHECK(memory.SearchAligned(address, address + 64, wanted, 1) == address);
  // The range ends before the second 1, so the match that begins there must not be found.
  CHECK(memory.SearchAligned(address, address + 12, wanted, 3) == 0);
  CHECK(memory.SearchAligned(address, address, wanted, 1) == 0);
  CHECK(memory.SearchAligned(address, address + 64, wanted, 0) == 0);
}

TEST_CASE_METHOD(Fixture, "statistics add up over heaps") {
  const BaseHeap* const heaps[] = {memory.LookupHeap(0xA0000000), memory.LookupHeap(0xC0000000)};
  // The byte count starts at 1 to show that the call adds to its arguments and does not overwrite
  // them.
  u32 unreserved = 0, reserved = 0, used = 0, bytes = 1;
  memory.GetHeapsPageStatsSummary(heaps, 2, unreserved, reserved, used, bytes);
  // The heap with 64 KB pages has 0x34 of them reserved at 0xBFCB0000, the one with 16 MB pages a
  // single one. Of 512 MB that leaves 0x2000 - 0x34 and 32 - 1 pages free.
  CHECK(reserved == 0x34 + 1);
  CHECK(unreserved == 0x2000 - 0x34 + 32 - 1);
  // Used pages count in units of 4 KB whatever the heap: 0x340000 bytes are 0x340 and 16 MB are
  // 0x1000.
  CHECK(used == 0x340 + 0x1000);
  CHECK(bytes == 0x340000 + 0x1000000 + 1);
}

TEST_CASE("saved memory comes back with its pages and protections") {
  std::vector<u8> state(64 << 20);
  u32 address;
  {
    Memory memory;
    REQUIRE(memory.Initialize());
    BaseHeap& heap = *memory.LookupHeap(0);
    REQUIRE(heap.Alloc(0x3000, 0, kReserveCommit, kReadWrite, false, &address));
    memory.Fill(address, 0x3000, 0x5A);
    // The three pages end up read-only, without access and writable. The middle one's contents
    // must be saved although nobody may read it.
    REQUIRE(heap.Protect(address, 0x1000, kMemoryProtectRead));
    REQUIRE(heap.Protect(address + 0x1000, 0x1000, 0));
    memory.Fill(0xC0000000, 0x1000, 0xA5);
    qel::stream::ByteStream stream(state.data(), state.size());
    REQUIRE(memory.Save(&stream));
  }
  Memory memory;
  REQUIRE(memory.Initialize());
  qel::stream::ByteStream stream(state.data(), state.size());
  REQUIRE(memory.Restore(&stream));

  BaseHeap& heap = *memory.LookupHeap(0);
  // The 0x10 pages are the 64 KB at address 0, which every new Memory reserves.
  CHECK(heap.reserved_page_count() == 0x10 + 3);
  const u32 expected[] = {kMemoryProtectRead, 0, kReadWrite};
  for (u32 page = 0; page < 3; ++page) {
    u32 protect;
    REQUIRE(heap.QueryProtect(address + page * 0x1000, &protect));
    CHECK(protect == expected[page]);
    PageAccess access;
    u8* const bytes = memory.TranslateVirtual(address + page * 0x1000);
    // The heap's own record and the host's real protection are checked separately, since a restore
    // has to set both.
    REQUIRE(QueryProtect(bytes, &access));
    CHECK(access == ToPageAccess(expected[page]));
    // The middle page has no access, so reading it would fault without this.
    REQUIRE(Protect(bytes, 0x1000, PageAccess::kReadOnly));
    CHECK(std::all_of(bytes, bytes + 0x1000, [](u8 byte) { return byte == 0x5A; }));
  }
  CHECK(*memory.TranslateVirtual(0xC0000FFF) == 0xA5);
}

}  // namespace
