/*
 * Checks the kernel's virtual, physical and pool memory by calling its exports on guest threads
 * and comparing statuses, page states and bytes. The fixture wraps the virtual memory calls. Their
 * address and size words are both input and output, so after each call they hold the range that
 * was really used, and the cases read it from there. Pages are filled with 0xAA before they are
 * freed or recommitted, so that stale content would be seen. The cases depend on 4 KB pages, which
 * the expected sizes and page counts reflect.
 */
#include <atomic>
#include <set>
#include <thread>
#include <vector>

#include "death.h"
#include "kernel/export_fixture.h"

namespace {

using namespace qel;
using test::ExportFixture;

// kCommit, kReserve and kFree also serve as the states that a query reports. The two page size
// flags are combined with the protection of a physical allocation, not with an allocation type.
enum : u32 {
  kCommit = 0x1000,
  kReserve = 0x2000,
  kDecommit = 0x4000,
  kRelease = 0x8000,
  kFree = 0x10000,
  kLargePages = 0x20000000,
  k16MbPages = 0x80000000,
  kReadOnly = 2,
  kReadWrite = 4,
};

struct Fixture : ExportFixture {
  // The kernel fills this in guest memory, so the order and the big-endian width of the seven
  // words have to stay as they are.
  struct Information {
    be_u32 base_address;
    be_u32 allocation_base;
    be_u32 allocation_protect;
    be_u32 region_size;
    be_u32 state;
    be_u32 protect;
    be_u32 type;
  };

  // Overwrites `base` and `size` with the request, and the call then replaces them with the
  // rounded range. Copy them before the next Allocate or Free if they are still needed.
  X_STATUS Allocate(u32 address, u32 bytes, u32 type, u32 protect = kReadWrite) {
    *base = address;
    *size = bytes;
    return X_STATUS(Call("NtAllocateVirtualMemory", base, size, type, protect, 0));
  }
  X_STATUS Free(u32 address, u32 bytes, u32 type) {
    *base = address;
    *size = bytes;
    return X_STATUS(Call("NtFreeVirtualMemory", base, size, type, 0));
  }
  // The result refers to the one shared record, so the next query changes it. Cases use this to
  // read further fields through `information` without asking again.
  const Information& Query(u32 address) {
    REQUIRE(Call("NtQueryVirtualMemory", address, information, 0) == 0);
    return *information;
  }

  const MappedPtr<be_u32> base = New<be_u32>();
  const MappedPtr<be_u32> size = New<be_u32>();
  const MappedPtr<Information> information = New<Information>();
};

TEST_CASE_METHOD(Fixture, "virtual memory is reserved, committed, protected and given back") {
  OnThread([&] {
    CHECK(Allocate(0, 0x12345, kReserve) == 0);
    const u32 address = *base;
    // An address of 0 lets the kernel choose, on a 64 KB boundary, while the size is rounded to 4
    // KB pages: 0x12345 becomes 0x13000.
    CHECK(address % 0x10000 == 0);
    CHECK(*size == 0x13000);
    CHECK(Query(address + 5).state == kReserve);
    CHECK(information->region_size == 0x13000);

    CHECK(Allocate(address + 0x1800, 0x1000, kCommit) == 0);
    // The range from 0x1800 to 0x27FF touches two pages, so the start moves down to 0x1000 and the
    // size grows to 0x2000.
    CHECK((*base == address + 0x1000 && *size == 0x2000));
    CHECK(Query(address + 0x2FFF).state == kCommit);
    // The region is counted from the queried page, so the last committed page gives 0x1000, while
    // the allocation base is still that of the whole reservation.
    CHECK((information->allocation_base == address && information->region_size == 0x1000));
    CHECK(Query(address + 0x3000).state == kReserve);

    const auto old_protect = New<be_u32>();
    // `base` and `size` still hold the two committed pages from the call above.
    CHECK(Call("NtProtectVirtualMemory", base, size, kReadOnly, old_protect, 0) == 0);
    CHECK(*old_protect == kReadWrite);
    CHECK(Query(address + 0x1000).protect == kReadOnly);
    CHECK(Call("MmQueryAddressProtect", address + 0x1000) == kReadOnly);
    CHECK(Call("MmIsAddressValid", address + 0x1000) == 1);
    // The first page is reserved but not committed, so it does not count as valid.
    CHECK(Call("MmIsAddressValid", address) == 0);

    // Size 0 releases the whole allocation, and the full 0x13000 is reported back.
    CHECK(Free(address, 0, kRelease) == 0);
    CHECK(*size == 0x13000);
    CHECK(Query(address).state == kFree);
  });
}

TEST_CASE_METHOD(Fixture, "pages come cleared, and keep their content when committed again") {
  OnThread([&] {
    REQUIRE(Allocate(0, 0x3000, kReserve | kCommit) == 0);
    const u32 address = *base;
    u8* const bytes = memory.TranslateVirtual(address);
    std::memset(bytes, 0xAA, 0x3000);
    CHECK(Free(address + 0x1000, 0x1000, kDecommit) == 0);
    // Commits all three pages again although just the middle one was given up. That one comes
    // cleared, even though it is read-only now, and its neighbours keep their 0xAA.
    CHECK(Allocate(address, 0x3000, kCommit, kReadOnly) == 0);
    CHECK((bytes[0xFFF] == 0xAA && bytes[0x1000] == 0 && bytes[0x1FFF] == 0));
    CHECK(bytes[0x2000] == 0xAA);
    CHECK(Free(address, 0, kRelease) == 0);
    // Takes the same address again after a full release. Now the outer pages must be cleared as
    // well.
    REQUIRE(Allocate(address, 0x3000, kReserve | kCommit) == 0);
    CHECK((bytes[0] == 0 && bytes[0x2FFF] == 0));
  });
}

TEST_CASE_METHOD(Fixture,
                 "two threads that commit a page at the same moment both keep their data") {
  constexpr u32 kPages = 1000;
  constexpr u32 kPageSize = 0x1000;
  OnThread([&] { REQUIRE(Allocate(0, kPages * kPageSize, kReserve) == 0); });
  const u32 start = *base;
  PPCFunc* const allocate = ppc::FindPPCFuncByName("__imp__NtAllocateVirtualMemory");
  // One counter per page makes both threads meet before each commit, so that the two calls really
  // compete for the same page.
  std::vector<std::atomic<int>> arrived(kPages);
  const auto commit = [&](u32 word) {
    // Each thread needs its own argument words, since the fixture's pair would be overwritten by
    // the other.
    const auto address = New<be_u32>();
    const auto bytes = New<be_u32>(kPageSize);
    for (u32 page = 0; page < kPages; ++page) {
      *address = start + page * kPageSize;
      for (++arrived[page]; arrived[page] < 2;) std::this_thread::yield();
      Call(allocate, address, bytes, kCommit, kReadWrite, 0);
      // The threads write different words of the page. If the other's commit cleared the page
      // after this write, the 1 would be lost and the final sum would be below 2000.
      memory.TranslateVirtual<be_u32*>(*address)[word] = 1;
    }
  };
  const auto other = system::make_object<system::XHostThread>(kernel, 0, 0, [&] {
    commit(1);
    return 0;
  });
  REQUIRE(other->Create() == 0);
  OnThread([&] { commit(0); });
  other->Wait();
  u32 kept = 0;
  for (u32 page = 0; page < kPages; ++page) {
    const auto* const words = memory.TranslateVirtual<be_u32*>(start + page * kPageSize);
    kept += words[0] + words[1];
  }
  CHECK(kept == 2 * kPages);
}

TEST_CASE_METHOD(Fixture, "impossible requests for virtual memory are refused") {
  OnThread([&] {
    REQUIRE(Allocate(0, 0x20000, kReserve | kCommit) == 0);
    const u32 used = *base;
    // Protection 6 combines two exclusive values, kReadOnly and kReadWrite. The address used +
    // 0x10000 lies in the second half of the block taken above, so it conflicts. The request at
    // 0x3FFF0000 would end at 0x40010000 and so reach across 0x40000000.
    const struct {
      u32 address;
      u32 size;
      u32 type;
      u32 protect;
      X_STATUS status;
    } allocations[] = {
        {0, 0, kReserve, kReadWrite, status::kInvalidParameter},
        {0, 0x1000, kRelease, kReadWrite, status::kInvalidParameter},
        {0, 0x1000, kReserve, 6, status::kInvalidPageProtection},
        {0, 0xFFFFFFFF, kReserve, kReadWrite, status::kNoMemory},
        {used + 0x10000, 0x1000, kReserve | kCommit, kReadWrite, status::kConflictingAddresses},
        {0x3FFF0000, 0x20000, kReserve, kReadWrite, status::kInvalidParameter},
        {0x7F000000, 0x1000, kReserve, kReadWrite, status::kInvalidParameter},
        {0xA0000000, 0x1000, kReserve, kReadWrite, status::kInvalidParameter},
    };
    for (const auto& [address, bytes, type, protect, status] : allocations) {
      CAPTURE(address, bytes, type, protect);
      CHECK(Allocate(address, bytes, type, protect) == status);
    }
    // A release needs the base address and size 0, and a decommit may not pass the end of the
    // block: 0x30000 is more than the 0x20000 allocated.
    CHECK(Free(used + 0x1000, 0, kRelease) == status::kFreeNotAtBase);
    CHECK(Free(used, 0x1000, kRelease) == status::kUnableToFreeMemory);
    CHECK(Free(used, 0x30000, kDecommit) == status::kUnableToFreeMemory);
    CHECK(Free(used, 0, kCommit) == status::kInvalidParameter);
    // Succeeds because the refused calls before it have left the block whole. The second release
    // then finds nothing.
    CHECK(Free(used, 0, kRelease) == 0);
    CHECK(Free(used, 0, kRelease) == status::kMemoryNotAllocated);
    CHECK(Call("NtQueryVirtualMemory", 0x7F000000, information, 0) == status::kInvalidParameter);
  });
}

TEST_CASE_METHOD(Fixture, "physical memory lies where and as the title wants it") {
  OnThread([&] {
    const auto allocate = [&](u32 bytes, u32 protect, u32 low, u32 high, u32 alignment) {
      return u32(Call("MmAllocatePhysicalMemoryEx", 0, bytes, protect, low, high, alignment));
    };
    const u32 small = allocate(0x5000, kReadWrite, 0, 0xFFFFFFFF, 0x4000);
    CHECK(small >= 0xE0000000);
    const u32 physical = u32(Call("MmGetPhysicalAddress", small));
    // Addresses from 0xE0000000 are shifted by one page against physical memory: 0xE0000000 itself
    // stands for 0x1000.
    CHECK(physical == small - 0xE0000000 + 0x1000);
    CHECK(Call("MmQueryAllocationSize", small) == 0x5000);

    // The limits are physical addresses: 0x4000000 to 0x4FFFFFF shows up from 0xA4000000. One byte
    // takes a whole large page of 0x10000.
    const u32 large = allocate(1, kReadWrite | kLargePages, 0x4000000, 0x4FFFFFF, 0);
    CHECK((large >= 0xA4000000 && large < 0xA5000000));
    CHECK(Call("MmQueryAllocationSize", large) == 0x10000);
    memory.Fill(large, 0x10000, 0xAA);
    Call("MmFreePhysicalMemory", 0, large);
    // Asking for the same range returns the same page, so the 0xAA written before would show if it
    // were not cleared.
    CHECK(allocate(1, kReadWrite | kLargePages, 0x4000000, 0x4FFFFFF, 0) == large);
    CHECK(*memory.TranslateVirtual(large + 0xFFFF) == 0);

    CHECK(allocate(0x1000, kReadWrite | k16MbPages, 0, 0xFFFFFFFF, 0) >= 0xC0000000);
    // Failure is reported as address 0: for no bytes, for no protection, and for 0x2000 bytes
    // between limits that enclose just 0x1000.
    CHECK(allocate(0, kReadWrite, 0, 0xFFFFFFFF, 0) == 0);
    CHECK(allocate(0x1000, 0, 0, 0xFFFFFFFF, 0) == 0);
    CHECK(allocate(0x2000, kReadWrite, 0x5000000, 0x5000FFF, 0) == 0);
    CHECK(Call("MmGetPhysicalAddress", 0x40000000) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "memory statistics count what is taken") {
  OnThread([&] {
    const auto statistics = NewArray<be_u32>(26);
    // Refused because the first word does not hold the record's size yet: 26 words of 4 bytes,
    // 104.
    CHECK(Call("MmQueryStatistics", statistics) == status::kBufferTooSmall);
    const auto available = [&] {
      *statistics = 104;
      CHECK(Call("MmQueryStatistics", statistics) == 0);
      return u32{statistics.host_address()[3]};
    };
    const u32 before = available();
    // The total in pages: 0x20000 pages of 4 KB are 512 MB.
    CHECK(statistics.host_address()[1] == 0x20000);
    REQUIRE(Allocate(0, 0x100000, kReserve | kCommit) == 0);
    // 0x100000 bytes are 0x100 pages of 4 KB.
    CHECK(available() == before - 0x100);
  });
}

TEST_CASE_METHOD(Fixture, "read-only physical memory is cleared and cannot be written") {
  OnThread([&] {
    const u32 address = u32(Call("MmAllocatePhysicalMemory", 0, 0x1000, kReadOnly));
    // Volatile, so that the compiler keeps both the read and the write whose failure is expected.
    volatile u8* const byte = memory.TranslateVirtual(address);
    CHECK(*byte == 0);
    CHECK(test::RunToDeath([&] { *byte = 1; }).errors.contains("Invalid write to guest address"));
  });
}

TEST_CASE_METHOD(Fixture, "small pool blocks share pages, which are released with the last one") {
  OnThread([&] {
    const auto free_pages = [&] { return memory.LookupHeap(0)->unreserved_page_count(); };
    const auto string = New<std::array<be_u32, 2>>();
    const u32 before = free_pages();
    std::set<u32> blocks;
    for (int i = 0; i < 1024; ++i) blocks.insert(u32(Call("ExAllocatePool", 16)));
    CHECK(blocks.size() == 1024);
    // 1024 blocks of 16 bytes fill exactly four 4 KB pages, which leaves no room in them for block
    // headers.
    CHECK(before - free_pages() == 4);

    const u32 reused = *blocks.begin();
    memory.Fill(reused, 16, 0xAA);
    Call("ExFreePool", reused);
    // Nine bytes take a 16 byte block, so the freed one is used again. Its last byte must be 0
    // too: the whole block is cleared, not just the nine bytes asked for.
    CHECK(Call("ExAllocatePool", 9) == reused);
    CHECK(*memory.TranslateVirtual(reused + 15) == 0);

    // Freeing a string's buffer must not release the page that it shares.
    (*string)[1] = reused;
    Call("RtlFreeAnsiString", string);
    REQUIRE(before - free_pages() == 4);
    // Takes the block back, so that it is allocated when the loop below frees each address in
    // `blocks` once.
    CHECK(Call("ExAllocatePool", 16) == reused);

    // Sizes just past the smallest block and on both sides of half a page, so that different block
    // sizes are freed together.
    for (const u32 size : {17, 2048, 2049}) blocks.insert(u32(Call("ExAllocatePool", size)));
    for (const u32 block : blocks) Call("ExFreePool", block);
    CHECK(free_pages() == before);
  });
}

}  // namespace
