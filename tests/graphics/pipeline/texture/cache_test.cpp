/*
 * Drives the generic TextureCache with a fake host and fake shared memory, and compares the events
 * that come out: loads of base, mips or both, and destroyed textures. A test writes fetch
 * constants through Draw, which requests the textures and returns the events since the last call.
 * Guest writes, failing uploads, limited host memory and submission numbers are then played in to
 * see what is loaded again, refused or evicted. CacheFixture owns the parts and resets the flags
 * afterwards.
 */
#include "graphics/pipeline/texture/cache.h"

#include <fmt/format.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <functional>
#include <string>

#include "graphics/pipeline/texture/flags.h"
#include "graphics/pipeline/texture/texture_fetch.h"

namespace {

using namespace qel;
using namespace qel::graphics;
using Fetch = xenos::pl_gpu_texture_fetch_t;
using Events = std::vector<std::string>;
using test::TextureFetch;

class FakeSharedMemory : public SharedMemory {
 public:
  explicit FakeSharedMemory(memory::Memory& memory) : SharedMemory(memory) { InitializeTracking(); }

  void GuestWrites(u32 address) { OnPhysicalMemoryInvalidated(address, 4, true); }

  std::optional<u32> failing_page;

 private:
  // Only a range that starts at failing_page fails, so other requests still succeed.
  bool UploadRanges(const std::vector<std::pair<u32, u32>>& ranges) override {
    return std::ranges::none_of(ranges, [&](auto range) { return range.first == failing_page; });
  }
  bool UploadBytes(u32 start, u32 length) override { return true; }
};

// Says what the generic cache asks of the host. Each texture takes 50 MB.
class FakeCache : public TextureCache {
 public:
  FakeCache(RegisterFile& registers, SharedMemory& memory, u32 scale)
      : TextureCache(registers, memory, scale, scale), registers_(registers) {}
  // This has to happen here and not in the base destructor: each FakeTexture notes its end in
  // events_, which would be gone by then.
  ~FakeCache() override { DestroyAllTextures(); }

  Events Draw(const std::vector<Fetch>& fetches) {
    for (u32 i = 0; i < fetches.size(); ++i) {
      for (u32 word = 0; word < 6; ++word) {
        registers_[reg::kSHADER_CONSTANT_FETCH_00_0 + 6 * i + word] = fetches[i].dwords[word];
      }
      // The registers are filled directly, so the cache has to be told that the constant changed.
      MarkFetchConstantWritten(i);
    }
    // One bit per fetch constant: two fetches give 0b11.
    RequestTextures((1 << fetches.size()) - 1);
    return TakeEvents();
  }
  Events TakeEvents() { return std::exchange(events_, {}); }

  // Runs during each upload, after its event was noted, and decides whether the load succeeded. A
  // failed load therefore still shows in the events.
  std::function<bool()> on_upload = [] { return true; };
  u32 max_size = 256;
  u64 capacity = UINT64_MAX;

 private:
  struct FakeTexture : Texture {
    FakeTexture(FakeCache& cache, TextureKey key)
        : Texture(cache, key, 50 << 20, true), cache(cache) {}
    ~FakeTexture() override { cache.Note("destroy", key()); }
    FakeCache& cache;
  };

  // The address is in hexadecimal without a prefix. The suffixes tell apart textures that share an
  // address but have different keys.
  void Note(std::string_view what, const TextureKey& key) {
    events_.push_back(fmt::format("{} {:X}{}{}", what, key.base_address(),
                                  key.signed_separate ? " signed" : "",
                                  key.scaled_resolve ? " scaled" : ""));
  }

  bool EnsureScaledResolveMemoryCommitted(u32, u32, u32) override { return true; }
  bool HasSeparateSignedData(TextureKey key) const override {
    return key.format == xenos::TextureFormat::k_10_11_11;
  }
  bool SupportsScaledLoad(TextureKey) const override { return true; }
  u32 GetFormatHostSwizzle(TextureKey) const override { return xenos::kSwizzleRGBA; }
  u32 GetMaxWidthHeightForDimension(xenos::DataDimension) const override { return max_size; }
  u32 GetMaxDepthOrArraySizeForDimension(xenos::DataDimension) const override { return 256; }
  std::unique_ptr<Texture> CreateHostTexture(TextureKey key) override {
    constexpr u64 kSize = 50 << 20;
    // Evicts until another 50 MB fit under the capacity, and gives up once nothing more may go.
    while (host_memory_usage() + kSize > capacity) {
      if (!MakeRoom(kSize, /*spares_recent=*/true)) return nullptr;
    }
    return std::make_unique<FakeTexture>(*this, key);
  }
  bool UploadTextureLevels(Texture& texture, bool base, bool mips) override {
    Note(base && mips ? "all" : base ? "base" : "mips", texture.key());
    return on_upload();
  }

  RegisterFile& registers_;
  Events events_;
};

struct CacheFixture {
  explicit CacheFixture(u32 scale = 1) {
    // Shared memory needs initialized guest memory, and the cache needs both. The members are
    // declared in the same order, so the cache is destroyed first.
    REQUIRE(memory.Initialize());
    shared.emplace(memory);
    cache.emplace(*registers, *shared, scale);
  }
  ~CacheFixture() { cvar::ResetAllToDefaults(); }

  memory::Memory memory;
  std::unique_ptr<RegisterFile> registers = std::make_unique<RegisterFile>();
  std::optional<FakeSharedMemory> shared;
  std::optional<FakeCache> cache;
};

// The mip address is stored as a 4 KB page number, so its low 12 bits are lost.
Fetch WithMips(Fetch fetch, u32 address) {
  fetch.mip_page = address >> 12;
  fetch.mip_max_level = 3;
  return fetch;
}

// 64 * 64 texels of 4 bytes take 0x4000 bytes. 0x13FFC is the last word of the base level and
// 0x14000 the first byte behind it, which must not cause a load. Two equal fetches share one
// texture.
TEST_CASE_METHOD(CacheFixture, "only the part of a texture that the guest wrote is loaded again") {
  const Fetch fetch = WithMips(TextureFetch(0x10000, 64, 64), 0x80000);
  CHECK(cache->Draw({fetch, fetch}) == Events{"all 10000"});
  CHECK(cache->Draw({fetch}).empty());
  shared->GuestWrites(0x13FFC);
  CHECK(cache->Draw({fetch}) == Events{"base 10000"});
  shared->GuestWrites(0x80000);
  CHECK(cache->Draw({fetch}) == Events{"mips 10000"});
  shared->GuestWrites(0x14000);
  CHECK(cache->Draw({fetch}).empty());
}

TEST_CASE_METHOD(CacheFixture, "a load that fails, or that a guest write overtakes, is repeated") {
  const bool succeeds = GENERATE(false, true);
  const Fetch fetch = TextureFetch(0x10000, 64, 64);
  cache->on_upload = [&] {
    // The guest writes while the upload runs, so even a successful load is already out of date.
    if (succeeds) shared->GuestWrites(0x10000);
    return succeeds;
  };
  CHECK(cache->Draw({fetch}) == Events{"base 10000"});
  cache->on_upload = [] { return true; };
  CHECK(cache->Draw({fetch}) == Events{"base 10000"});
  CHECK(cache->Draw({fetch}).empty());
}

TEST_CASE_METHOD(CacheFixture, "a range that cannot be uploaded does not hold up other textures") {
  // Page 0x80 holds the first texture, at 0x80000. It never gets as far as a host upload, hence no
  // event for it.
  shared->failing_page = 0x80;
  CHECK(cache->Draw({TextureFetch(0x80000, 64, 64), TextureFetch(0x10000, 64, 64)}) ==
        Events{"base 10000"});
}

// Physical memory ends at 0x20000000. A base or mips at 0x1FFFF000 would run past it, while
// 0x1FFFC000 plus 0x4000 ends exactly there. The events of the draw are discarded; clearing the
// cache then reveals which textures had been made.
TEST_CASE_METHOD(CacheFixture, "no host texture is made for data outside physical memory") {
  // The size of this one in bytes wraps to 0 in 32 bits.
  Fetch huge = TextureFetch(0x10000, 8192, 8192);
  huge.format = xenos::TextureFormat::k_32_32_32_32_FLOAT;
  huge.stacked = true;
  huge.size_2d.stack_depth = 63;
  // With the default limit of 256 the huge texture would be refused for its width, before its size
  // in bytes mattered.
  cache->max_size = 8192;
  cache->Draw({TextureFetch(0x1FFFF000, 64, 64),
               WithMips(TextureFetch(0x10000, 64, 64), 0x1FFFF000), huge,
               TextureFetch(0x1FFFC000, 64, 64)});
  cache->ClearCache();
  CHECK(cache->TakeEvents() == Events{"destroy 1FFFC000"});
}

TEST_CASE_METHOD(CacheFixture, "separate signed data is loaded when a component needs it") {
  Fetch fetch = TextureFetch(0x10000, 64, 64);
  fetch.format = xenos::TextureFormat::k_10_11_11;
  fetch.sign_x = fetch.sign_y = fetch.sign_z = fetch.sign_w = xenos::TextureSign::kSigned;
  CHECK(cache->Draw({fetch}) == Events{"base 10000 signed"});
  fetch.sign_y = xenos::TextureSign::kGamma;
  // Gamma is not signed, so y needs the unsigned data. The signed data for the other components is
  // already loaded and causes no event.
  CHECK(cache->Draw({fetch}) == Events{"base 10000"});
}

// 512 texels exceed the limit of 256. Without mips there is nothing to fall back on; with them,
// the first mip is 256 wide and its address takes the place of the base.
TEST_CASE_METHOD(CacheFixture, "a texture that is too large is replaced by its first mip") {
  const Fetch fetch = TextureFetch(0x10000, 512, 32);
  CHECK(cache->Draw({fetch}).empty());
  CHECK(cache->Draw({WithMips(fetch, 0x80000)}) == Events{"base 80000"});
}

// The limits are in megabytes. Three textures make 150, above the hard limit of 128, so the oldest
// goes as soon as its submission is complete. The remaining 100 are still above the soft limit of
// 64, and a lifetime of 0 then lets the next one go.
TEST_CASE_METHOD(CacheFixture, "the oldest textures are evicted once the GPU is done with them") {
  FLAGS_texture_cache_memory_limit_soft_storage_() = 64;
  FLAGS_texture_cache_memory_limit_hard_storage_() = 128;
  for (const u32 submission : {1, 2, 3}) {
    cache->BeginSubmission(submission);
    cache->Draw({TextureFetch(submission << 16, 32, 32)});
  }
  cache->CompletedSubmissionUpdated(0);
  CHECK(cache->TakeEvents().empty());
  cache->CompletedSubmissionUpdated(3);
  CHECK(cache->TakeEvents() == Events{"destroy 10000"});

  // Between the limits, only what has outlived its lifetime goes.
  FLAGS_texture_cache_memory_limit_soft_lifetime_storage_() = 0;
  cache->CompletedSubmissionUpdated(3);
  CHECK(cache->TakeEvents() == Events{"destroy 20000"});
}

TEST_CASE_METHOD(CacheFixture, "without room, a texture replaces one that recent frames left out") {
  // Room for two textures of 50 MB.
  cache->capacity = 100 << 20;
  u32 submission = 0;
  const auto draw_frame = [&](const std::vector<u32>& addresses, u32 completed) {
    cache->CompletedSubmissionUpdated(completed);
    cache->BeginSubmission(++submission);
    cache->BeginFrame();
    std::vector<Fetch> fetches;
    for (const u32 address : addresses) fetches.push_back(TextureFetch(address, 32, 32));
    return cache->Draw(fetches);
  };
  draw_frame({0x10000, 0x20000}, 0);
  // Both textures were used in the previous frame, so they are spared and the new one gets no
  // memory.
  CHECK(draw_frame({0x30000}, 1).empty());
  CHECK(draw_frame({0x30000}, 0).empty());  // the GPU is late
  // The oldest one is bound by now, though this draw has not used it yet.
  CHECK(draw_frame({0x10000, 0x30000}, 3) == Events{"destroy 20000", "base 30000"});
}

TEST_CASE("a texture is scaled while any of its pages holds a resolve result") {
  // Built by hand because TEST_CASE_METHOD would use the default scale of 1.
  CacheFixture fixture(2);
  FLAGS_pre_mask_resolve_l2_block_storage_() = GENERATE(false, true);
  FakeCache& cache = *fixture.cache;
  const Fetch fetch = TextureFetch(0x1E000, 64, 64);
  // The texture covers pages 0x1E to 0x21 and the resolve pages 0x1F and 0x20, which lie in
  // different groups of 32 pages.
  cache.MarkRangeAsResolved(0x1F000, 0x2000);
  CHECK(cache.Draw({fetch}) == Events{"base 1E000 scaled"});
  // Scaled by 2, this one would be 512 wide, more than the host limit of 256, so it stays
  // unscaled.
  CHECK(cache.Draw({TextureFetch(0x1F000, 256, 32)}) == Events{"base 1F000"});
  fixture.shared->GuestWrites(0x1F000);
  // Page 0x20 still holds a resolve result, so the reload is scaled too.
  CHECK(cache.Draw({fetch}) == Events{"base 1E000 scaled"});
  fixture.shared->GuestWrites(0x20000);
  CHECK(cache.Draw({fetch}) == Events{"base 1E000"});
}

// x takes the common 2. The 8 for y is clamped to 7, and the false return reports that the
// configured value was not used as given. The fixture is there to reset the flags.
TEST_CASE_METHOD(CacheFixture, "a scale for one axis overrides the common one") {
  u32 x, y;
  REQUIRE(cvar::SetFlagByName("resolution_scale", "2"));
  REQUIRE(cvar::SetFlagByName("draw_resolution_scale_y", "8"));
  CHECK_FALSE(TextureCache::GetConfigDrawResolutionScale(x, y));
  CHECK(std::pair(x, y) == std::pair(2u, 7u));
}

}  // namespace
