/*
 * Checks which texture fetch constants yield a key, which of them yield equal keys, and how a
 * guest swizzle combines with that of the host format. The cases start from the valid fetch of
 * test::TextureFetch and change only what they are about, so a differing key has one cause.
 */
#include "graphics/pipeline/texture/key.h"

#include <catch2/catch_test_macros.hpp>
#include <string>

#include "captured_log.h"
#include "graphics/pipeline/texture/texture_fetch.h"

namespace {

using namespace qel;
using namespace qel::graphics;
using Fetch = xenos::pl_gpu_texture_fetch_t;

TEST_CASE("a fetch constant that is no usable texture has an empty key") {
  // Overwrites the whole size dword, since a 1D texture keeps its width minus one there.
  const auto line = [](Fetch& fetch, u32 width) {
    fetch.dimension = xenos::DataDimension::k1D;
    fetch.dwords[2] = width - 1;
  };
  // An empty message means that the fetch is rejected silently. 8193 is one past the widest line;
  // that case also clears tiling, which TextureFetch sets, so that only the width is at fault. At
  // 8192 the width passes and the tiling is what remains.
  const struct {
    std::function<void(Fetch&)> spoil;
    std::string message;
  } cases[] = {
      {[](Fetch& f) { f.base_page = 0; }, ""},
      {[](Fetch& f) { f.type = xenos::FetchConstantType::kInvalidTexture; }, "\"invalid\" type"},
      {[](Fetch& f) { f.type = xenos::FetchConstantType::kVertex; }, "(80800003 00001006 "},
      {[&](Fetch& f) { line(f, 8193), f.tiled = false; }, "too wide (8193)"},
      {[&](Fetch& f) { line(f, 8192); }, "tiling enabled"},
  };
  for (const auto& [spoil, message] : cases) {
    CAPTURE(message);
    Fetch fetch = test::TextureFetch(0x1000, 64, 64);
    spoil(fetch);
    const test::CapturedLog log;
    CHECK(GetTextureKey(fetch) == TextureKey());
    // The bool compares as 0 or 1, so a second message fails too.
    REQUIRE(log.Messages().size() == !message.empty());
    if (!message.empty()) CHECK(log.Messages()[0].contains(message));
  }
}

TEST_CASE("formats with the same bits share a key, other byte orders do not") {
  const auto key = [](u32 format, xenos::Endian endianness = xenos::Endian::kNone) {
    Fetch fetch = test::TextureFetch(0x1000, 64, 64);
    fetch.format = xenos::TextureFormat{format};
    fetch.endianness = endianness;
    return GetTextureKey(fetch);
  };
  const std::pair<u32, u32> aliases[] = {{27, 30}, {28, 31}, {29, 32}, {50, 6},  {51, 18}, {52, 19},
                                         {53, 20}, {54, 7},  {55, 16}, {56, 17}, {62, 6}};
  for (const auto& [alias, format] : aliases) {
    CAPTURE(alias);
    CHECK(key(alias) == key(format));
  }
  CHECK(key(6, xenos::Endian::k8in32) != key(6));
}

TEST_CASE("a guest swizzle is routed through the format's") {
  using xenos::MakeSwizzle;
  // Guest components 2 and 0 pick entries 2 and 0 of the format's swizzle, giving 1 and 0. The
  // constants 6 and 7 pick no entry and come out as 4 and 5.
  CHECK(ComposeHostSwizzle(MakeSwizzle(2, 0, 6, 7), MakeSwizzle(0, 2, 1, 1)) ==
        MakeSwizzle(1, 0, 4, 5));
}

}  // namespace
