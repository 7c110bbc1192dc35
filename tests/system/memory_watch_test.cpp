/*
 * Tests the watches on physical memory, which report a guest's first write to a page through a
 * callback. The fixture registers one callback that notes each report in writes and can answer
 * with a larger range to give up. Most tests allocate in the 0xE0000000 window, watch part of it,
 * write through Byte and compare the reports. Later ones add other windows, several threads, and a
 * host that runs short of mappings. A write to memory that the guest may not write ends the
 * program with a message.
 */
#include <qel/system/mmio_handler.h>
#include <qel/system/xmemory.h>
#include <qel/thread/mutex.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <fstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "death.h"

namespace {

using namespace qel::memory;
using qel::thread::global_critical_region;

constexpr u32 kReserveCommit = kMemoryAllocationReserve | kMemoryAllocationCommit;
constexpr u32 kRead = kMemoryProtectRead;
constexpr u32 kReadWrite = kMemoryProtectRead | kMemoryProtectWrite;

struct Write {
  u32 start;
  u32 length;
  bool exact;
  bool operator==(const Write&) const = default;
};

struct Fixture {
  Fixture() {
    REQUIRE(memory.Initialize());
    // The callback gets this fixture's address as its context, so the fixture has to stay where it
    // is while registered.
    handle = memory.RegisterPhysicalMemoryInvalidationCallback(
        [](void* context, u32 start, u32 length, bool exact) {
          auto* const self = static_cast<Fixture*>(context);
          self->writes.push_back({start, length, exact});
          return self->unneeded.second ? self->unneeded : std::pair(start, length);
        },
        this);
  }

  // New memory is itself reported as written, so the reports are cleared here to let each test
  // start from none.
  u32 Alloc(u32 size, u32 protect = kReadWrite) {
    u32 address;
    REQUIRE(window.Alloc(size, 0, kReserveCommit, protect, false, &address));
    writes.clear();
    return address;
  }
  // Takes a guest address but watches physical memory, for writes only and without asking for
  // providers of data.
  void Watch(u32 address, u32 length) {
    memory.EnablePhysicalMemoryAccessCallbacks(memory.GetPhysicalAddress(address), length, true,
                                               false);
  }
  // The access is volatile so that the compiler keeps every read and write, including those whose
  // value nobody uses.
  volatile u8& Byte(u32 address) { return *memory.TranslateVirtual<volatile u8*>(address); }

  Memory memory;
  BaseHeap& window = *memory.LookupHeap(0xE0000000);
  void* handle;
  std::vector<Write> writes;
  // What the callback answers; the written range while the length is 0.
  std::pair<u32, u32> unneeded;
};

// Uses up the mappings of a process on a host with the usual limit.
class MappingExhaustion {
 public:
  // Making every second page readable splits the region, and each such page costs about two more
  // mappings. The 65,536 pages would need about 131,000, so the host refuses on the way and the
  // loop stops with none to spare.
  MappingExhaustion() {
    for (u8* page = memory_; page < memory_ + kSize; page += 0x2000) {
      if (mprotect(page, 0x1000, PROT_READ) != 0) break;
    }
  }
  // Giving the whole region one protection again merges the pieces, which frees their mappings.
  ~MappingExhaustion() {
    // AddressSanitizer needs mappings of its own for the release.
    mprotect(memory_, kSize, PROT_NONE);
    munmap(memory_, kSize);
  }

 private:
  static constexpr std::size_t kSize = 0x20000000;
  u8* const memory_ = static_cast<u8*>(
      mmap(nullptr, kSize, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0));
};

// The host lists one mapping per line.
std::size_t CountHostMappings() {
  std::ifstream maps("/proc/self/maps");
  return std::count(std::istreambuf_iterator(maps), {}, '\n');
}

TEST_CASE_METHOD(Fixture, "the first write to a watched page calls back") {
  const u32 address = Alloc(0x4000);
  const u32 physical = memory.GetPhysicalAddress(address);
  // Only the second and third of the four pages are watched, so the writes to the first and last
  // must go unnoticed.
  Watch(address + 0x1000, 0x2000);
  CHECK(Byte(address + 0x1000) == 0);
  Byte(address) = 1;
  Byte(address + 0x3000) = 1;
  CHECK(writes.empty());

  Byte(address + 0x1234) = 42;
  CHECK(Byte(address + 0x1234) == 42);
  Byte(address + 0x1235) = 43;
  // The report covers the page and not the byte: a write at 0x1234 gives start 0x1000 and length
  // 0x1000. The second write to that page finds the watch gone.
  CHECK(writes == std::vector<Write>{{physical + 0x1000, 0x1000, false}});

  SECTION("and leaves the other pages watched") {
    Byte(address + 0x2000) = 1;
    CHECK(writes.size() == 2);
  }
  SECTION("for as long as the callback is registered") {
    memory.UnregisterPhysicalMemoryInvalidationCallback(handle);
    Byte(address + 0x2000) = 1;
    CHECK(writes.size() == 1);
  }
}

TEST_CASE_METHOD(Fixture, "a callback may give up more of the 4 MB around a write") {
  const u32 address = Alloc(0xC00000);
  // Finds the first 4 MB boundary of physical memory in the range. The 0x1000 accounts for the
  // shift of this window: from 0xE0010000 the result is 0xE03FF000, which is physical 0x400000.
  const u32 block = (address + 0x1000 + 0x3FFFFF) / 0x400000 * 0x400000 - 0x1000;
  Watch(address, 0xC00000);
  // The callback offers all 512 MB, but only the 4 MB block around the write may lose its watches.
  // Both ends of the block are then quiet, while its two neighbours still report.
  unneeded = {0, 0x20000000};
  Byte(block + 0x200000) = 1;
  Byte(block) = 1;
  Byte(block + 0x3FFFFF) = 1;
  CHECK(writes.size() == 1);
  Byte(block - 1) = 1;
  Byte(block + 0x400000) = 1;
  CHECK(writes.size() == 3);
}

TEST_CASE_METHOD(Fixture, "read-only memory is watched from when the guest may write it") {
  const u32 address = Alloc(0x2000, kRead);
  Watch(address, 0x2000);
  // Nothing is watched yet, because a write could not get through to read-only memory anyway.
  CHECK_FALSE(memory.TriggerPhysicalMemoryCallbacks(global_critical_region::Acquire(), address,
                                                    0x2000, true, true));
  // The watch asked for earlier takes effect now, without a report for the change of protection
  // itself.
  REQUIRE(window.Protect(address, 0x2000, kReadWrite));
  CHECK(writes.empty());
  Byte(address + 0x1000) = 1;
  CHECK(writes == std::vector<Write>{{memory.GetPhysicalAddress(address) + 0x1000, 0x1000, false}});
}

TEST_CASE_METHOD(Fixture, "asking for providers of data watches nothing") {
  const u32 address = Alloc(0x1000);
  memory.EnablePhysicalMemoryAccessCallbacks(memory.GetPhysicalAddress(address), 0x1000, false,
                                             true);
  Byte(address) = 1;
  CHECK(writes.empty());
}

TEST_CASE_METHOD(Fixture, "a write round the windows is reported by hand") {
  const u32 address = Alloc(0x3000);
  const u32 physical = memory.GetPhysicalAddress(address);
  const auto trigger = [&](u32 start, u32 length, bool is_write) {
    return memory.TriggerPhysicalMemoryCallbacks(global_critical_region::Acquire(), start, length,
                                                 is_write, true);
  };
  Watch(address, 0x3000);
  // Neither a read nor an address outside the physical windows may report anything.
  CHECK_FALSE(trigger(address, 0x1000, false));
  CHECK_FALSE(trigger(0x10000, 0x1000, true));
  CHECK(writes.empty());
  // The range from 0x800 to 0x17FF touches two pages, so both are reported whole, as 0x2000 bytes.
  // That uses up their watches, and the repeated call and the later write find nothing.
  CHECK(trigger(address + 0x800, 0x1000, true));
  CHECK_FALSE(trigger(address + 0x800, 0x1000, true));
  CHECK(writes == std::vector<Write>{{physical, 0x2000, true}});
  Byte(address + 0x1FFF) = 1;
  CHECK(writes.size() == 1);
}

TEST_CASE_METHOD(Fixture, "new memory counts as written") {
  u32 address;
  REQUIRE(window.Alloc(0x3000, 0, kReserveCommit, kReadWrite, false, &address));
  CHECK(writes == std::vector<Write>{{memory.GetPhysicalAddress(address), 0x3000, true}});
}

TEST_CASE_METHOD(Fixture, "whatever opens a watched page reports it") {
  const u32 address = Alloc(0x1000);
  const Write write{memory.GetPhysicalAddress(address), 0x1000, true};
  Watch(address, 0x1000);
  SECTION("new protection") { REQUIRE(window.Protect(address, 0x1000, kReadWrite)); }
  SECTION("a second commit") {
    REQUIRE(window.AllocFixed(address, 0x1000, 0, kMemoryAllocationCommit, kReadWrite));
  }
  SECTION("decommitting") { REQUIRE(window.Decommit(address, 0x1000)); }
  SECTION("releasing") {
    u32 size = 0;
    REQUIRE(window.Release(address, &size));
    CHECK(size == 0x1000);
  }
  CHECK(writes == std::vector{write});
  // However the page was opened, its watch has been used up, so this write must not be reported
  // again.
  Byte(address) = 1;
  CHECK(writes.size() == 1);
}

TEST_CASE_METHOD(Fixture, "the windows never hand out the same physical page") {
  const u32 address = Alloc(0x1000);
  const u32 physical = memory.GetPhysicalAddress(address);
  BaseHeap& other = *memory.LookupHeap(0xA0000000);
  // Rounds down to the 64 KB page of the other window that contains the allocated 4 KB page.
  const u32 same = 0xA0000000 + physical / 0x10000 * 0x10000;
  CHECK_FALSE(other.AllocFixed(same, 0x10000, 0, kMemoryAllocationReserve, kReadWrite));

  u32 lowest;
  REQUIRE(other.AllocRange(0xA0000000, 0xBFFFFFFF, 0x10000, 0, kReserveCommit, kReadWrite, false,
                           &lowest));
  // The first 16 MB of physical memory are already taken through the window at 0xC0000000, so the
  // lowest free address here is 16 MB up.
  CHECK(lowest == 0xA1000000);
  CHECK_FALSE(
      other.AllocRange(0, 0x9FFFFFFF, 0x10000, 0, kReserveCommit, kReadWrite, false, &lowest));
  u32 highest;
  REQUIRE(other.Alloc(0x10000, 0x100000, kReserveCommit, kReadWrite, false, &highest));
  // This is the last 1 MB boundary below the region reserved at 0xBFCB0000. The alignment must not
  // enlarge the allocation, which stays at 64 KB.
  CHECK(highest == 0xBFC00000);
  HeapAllocationInfo info;
  REQUIRE(other.QueryRegionInfo(highest, &info));
  CHECK(info.allocation_size == 0x10000);
}

TEST_CASE_METHOD(Fixture, "a thread may take what another one is just releasing") {
  std::atomic<u32> failures = 0;
  std::vector<std::jthread> threads;
  for (u32 i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (u32 round = 0; round < 10000; ++round) {
        // Rounds alternate between merely reserving and also committing, so that releases of both
        // kinds meet allocations by other threads.
        const u32 type = round % 2 ? kReserveCommit : kMemoryAllocationReserve;
        u32 address;
        failures +=
            !window.Alloc(0x3000, 0, type, kReadWrite, false, &address) || !window.Release(address);
      }
    });
  }
  // Clearing the vector joins the threads, so the count is final when it is read.
  threads.clear();
  CHECK(failures == 0);
}

TEST_CASE_METHOD(Fixture, "a page is watched in every window that shows it") {
  const u32 address = Alloc(0x10000);
  const u32 physical = memory.GetPhysicalAddress(address);
  const u32 other = 0xA0000000 + physical;
  // The other window has pages of 64 KB, so the allocation has to start on such a boundary to be
  // shown there by a single page.
  REQUIRE(other % 0x10000 == 0);
  REQUIRE(memory.LookupHeap(other)->AllocFixed(other, 0x10000, 0, kReserveCommit, kReadWrite));
  // Allocating in the second window has been reported as a write too.
  writes.clear();
  Watch(address, 0x1000);
  Byte(other) = 1;
  Byte(address + 1) = 2;
  // Each window has its own protection, so the first write through each one faults and reports the
  // same physical page.
  CHECK(writes == std::vector<Write>(2, {physical, 0x1000, false}));
  CHECK(Byte(address) == 1);
}

TEST_CASE_METHOD(Fixture, "threads that write to one watched page all get through") {
  const u32 address = Alloc(0x1000);
  std::atomic<bool> done = false;
  u32 counts[4] = {};
  std::vector<std::jthread> threads;
  for (u32 i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      // Each thread has its own word in the shared page, so a wrong total can only come from a
      // lost or repeated write.
      volatile u32* const word = memory.TranslateVirtual<volatile u32*>(address + 4 * i);
      for (; !done; ++counts[i]) *word = *word + 1;
    });
  }
  const auto count_writes = [this] {
    // The callback appends to writes on the writing threads, so the size may be read only under
    // the global lock.
    const auto global_lock = global_critical_region::Acquire();
    return writes.size();
  };
  while (count_writes() < 200) Watch(address, 0x1000);
  done = true;
  threads.clear();
  // The counts are plain integers and may be read only now that the threads are joined. The new
  // memory started at zero, so each word must equal its thread's count.
  for (u32 i = 0; i < 4; ++i) CHECK(*memory.TranslateVirtual<u32*>(address + 4 * i) == counts[i]);
}

TEST_CASE_METHOD(Fixture, "a protection left over from another window is mended") {
  BaseHeap& other = *memory.LookupHeap(0xA0000000);
  u32 old_address;
  REQUIRE(other.Alloc(0x10000, 0, kReserveCommit, kRead, false, &old_address));
  REQUIRE(other.Release(old_address));
  const u32 address = Alloc(0x10000);
  REQUIRE(memory.GetPhysicalAddress(address) == memory.GetPhysicalAddress(old_address));
  // The old window was released while its page was read-only. A write through it must still get
  // through and show up in the window that owns the memory now.
  Byte(old_address) = 7;
  CHECK(Byte(address) == 7);
}

// A host lets a process have some 65,000 mappings, and each of these watches would need two.
TEST_CASE_METHOD(Fixture, "watches of many single pages leave most of the host's mappings free") {
  // Twice this number is 80,000, well above the limit.
  constexpr u32 kCount = 40000;
  const u32 address = Alloc(kCount * 0x2000);
  const u32 physical = memory.GetPhysicalAddress(address);
  SECTION("while watching") {
    for (u32 i = 0; i < kCount; ++i) Watch(address + i * 0x2000, 0x1000);
  }
  // One watch over everything is a single range at first. The writes to every second page are what
  // could split it up.
  SECTION("while lifting watches") { Watch(address, kCount * 0x2000); }
  CHECK(writes.empty());
  CHECK(CountHostMappings() < 30000);
  for (u32 i = 0; i < kCount; ++i) Byte(address + i * 0x2000) = 1;
  CHECK(CountHostMappings() < 30000);

  // A report may span several pages, so it is counted for each of them. Every page written must
  // have been reported once, and the pages between not at all.
  std::vector<u32> reports(kCount * 2);
  for (const Write& write : writes) {
    for (u32 page = 0; page < write.length / 0x1000; ++page) {
      ++reports[(write.start - physical) / 0x1000 + page];
    }
  }
  u32 wrong = 0;
  for (u32 i = 0; i < kCount; ++i) wrong += reports[i * 2] != 1 || reports[i * 2 + 1] != 0;
  CHECK(wrong == 0);
}

TEST_CASE_METHOD(Fixture, "no write is missed when the host refuses to watch a page") {
  const u32 address = Alloc(0x10000);
  const u32 physical = memory.GetPhysicalAddress(address);
  // Room is set aside now because the vector must not need new memory while the mappings are used
  // up.
  writes.reserve(100);
  const auto is_reported = [&](u32 offset) {
    // One unsigned comparison checks both ends: for an offset before the start of the report the
    // difference wraps round to a huge number and fails.
    return std::ranges::any_of(
        writes, [&](const Write& write) { return physical + offset - write.start < write.length; });
  };
  SECTION("while watching") {
    {
      // The mappings run out only while the watch is set and are free again before the write. The
      // page must have been reported either at once or by that write.
      const MappingExhaustion exhaustion;
      Watch(address + 0x4000, 0x1000);
    }
    Byte(address + 0x4000) = 1;
  }
  SECTION("while lifting a watch") {
    Watch(address, 0x10000);
    // Here they stay used up during the writes, when lifting a watch in the middle of the range
    // would have to split it.
    const MappingExhaustion exhaustion;
    Byte(address + 0x4000) = 1;
    Byte(address + 0x8000) = 1;
    CHECK(is_reported(0x8000));
  }
  CHECK(is_reported(0x4000));
}

TEST_CASE_METHOD(Fixture, "a wild pointer ends the program with its address") {
  memory.mmio_handler()->set_code_namer([] { return std::string("sub_82001230"); });
  struct Case {
    u32 address;
    const char* message;
  };
  // These are the region without access at address 0, an address nobody allocated, and a read-only
  // page. The last one's address is not known beforehand, so only the start of the message is
  // compared.
  const Case cases[] = {
      {0x00000010, "Invalid write to guest address 0x00000010 by sub_82001230"},
      {0x3DEADBEE, "Invalid write to guest address 0x3DEADBEE by sub_82001230"},
      {Alloc(0x1000, kRead), "Invalid write to guest address 0x"},
  };
  for (const Case& c : cases) {
    const qel::test::Death death = qel::test::RunToDeath([&] { Byte(c.address) = 1; });
    CHECK(death.signal == SIGABRT);
    CAPTURE(death.errors);
    CHECK(death.errors.contains(c.message));
  }
}

}  // namespace
