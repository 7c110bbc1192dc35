/*
 * Checks when the cache of converted indices may reuse a result. Hits looks a range up and notices
 * a miss by the conversion callback being run. A miss normally stores its result, so a second call
 * shows whether the first one was kept.
 */
#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

constexpr std::pair<u32, u32> kNoLimit = {0, 0xFFFFFFFF};

struct CacheFixture : RecordingFixture {
  // Whether the 16-bit indices were cached; they are afterwards.
  bool Hits(u32 address, u32 count, std::function<void()> during_conversion = [] {}) {
    bool hit = true;
    cache.FindOrConvert({.address = address, .count = count}, [&] {
      hit = false;
      during_conversion();
      return std::optional(HostIndices{});
    });
    return hit;
  }

  ConversionCache cache{memory()};
};

TEST_CASE_METHOD(CacheFixture, "an invalidation removes exactly the entries that it overlaps") {
  // The entry's 16 indices of 2 bytes cover 0x7FFF0 up to, but not including, 0x80010. The first
  // two ranges touch it from either side without overlap. An inexact range grows to its block of
  // 0x40000 bytes, so 0x92345 reaches the entry from 0x80000.
  const struct {
    u32 start, length;
    bool exact;
    std::pair<u32, u32> unwatched;
  } cases[] = {
      {0x7FF00, 0xF0, true, kNoLimit},         {0x80010, 4, true, kNoLimit},
      {0x7FFF8, 1, true, {0x7FFF8, 1}},        {0x8000F, 4, true, {0x8000F, 4}},
      {0x92345, 4, false, {0x80000, 0x40000}}, {0xC0000, 4, false, kNoLimit},
      {0, 0xFFFFFFFF, true, {0, 0x20000000}},
  };
  for (const auto& [start, length, exact, unwatched] : cases) {
    INFO(std::hex << start);
    // It crosses from one bucket into the next.
    Hits(0x7FFF0, 16);
    CHECK(cache.Invalidate(start, length, exact) == unwatched);
    CHECK(Hits(0x7FFF0, 16) == (unwatched == kNoLimit));
  }
}

TEST_CASE_METHOD(CacheFixture, "a conversion that the guest overtakes is not stored") {
  // The write changes the source while it is being converted, so the second call converts again
  // and the third finds an entry.
  Hits(0x1000, 8, [&] { Write32(0x1004, 1); });
  CHECK_FALSE(Hits(0x1000, 8));
  CHECK(Hits(0x1000, 8));
}

TEST_CASE_METHOD(CacheFixture, "small draws can be kept out of the cache") {
  SetVariable("primitive_processor_cache_min_indices", "100");
  for (const u32 count : {99, 100}) {
    Hits(0x1000, count);
    CHECK(Hits(0x1000, count) == (count == 100));
  }
}

}  // namespace
}  // namespace qel::graphics::test
