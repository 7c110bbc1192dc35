/*
 * Checks how settings are read from JSON, how they are written, and which frame rate is picked for
 * a display. Reading is tested with tables of fragments that are set into a small file, writing by
 * comparing the whole text.
 */
#include "settings.h"

#include <catch2/catch_test_macros.hpp>

#include "fixtures.h"

namespace orrun::test {
namespace {

TEST_CASE("a settings file is sanitized, and an invalid one is ignored as a whole") {
  // Each text also sets fullscreen to false, while its default is true. An expected false thus
  // shows that the file was used and just its unsuitable values dropped, as for 75 or "4K"; an
  // empty Settings shows that all of it was ignored. The number 4294967326 is 2^32 + 30 and would
  // pass for 30 if cut to 32 bits.
  const struct {
    const char* fields;
    Settings expected;
  } cases[] = {
      {R"("fps": 0, "resolution": "4k")", {.fps = 0, .fullscreen = false, .resolution = "4k"}},
      {R"("fps": 75, "resolution": "4K")", {.fullscreen = false}},
      {R"("fps": null, "repo_root": "/r")", {.fullscreen = false, .repo_root = "/r"}},
      {R"("unknown": {"fullscreen": 1})", {.fullscreen = false}},
      {R"("fps": 30, "fps": 30)", {}},
      {R"("fps": -30)", {}},
      {R"("fps": 30.0)", {}},
      {R"("fps": 4294967326)", {}},
      {R"("resolution": null)", {}},
      {R"("msvc_license": 1)", {}},
      {R"("fps": 30} {)", {}},
  };
  const TempDir dir;
  for (const auto& [fields, expected] : cases) {
    INFO(fields);
    const std::string text = fmt::format(R"( {{"fullscreen": false, {}}} )", fields);
    CHECK(load_settings(dir.Write("settings.json", text)) == expected);
  }
  CHECK(load_settings(dir.Write("settings.json", "")) == Settings());
}

TEST_CASE("the settings file has a fixed layout") {
  const TempDir dir;
  // The folder "new" does not exist yet, so storing has to create it.
  store_settings(dir.path() / "new/settings.json", {});
  CHECK(ReadAll(dir.path() / "new/settings.json") == R"({
  "fps": null,
  "native_primary": true,
  "fullscreen": true,
  "resolution": "",
  "msvc_license": false,
  "repo_root": null
})");
}

TEST_CASE("the automatic frame rate is the highest that the display can show") {
  // A display may fall one hertz short of a rate: 143 still gives 144, but 142 gives 120. Below
  // the lowest rate the result stays 30, except that 0 gives 60.
  const std::pair<unsigned, unsigned> cases[] = {{165, 144}, {143, 144}, {142, 120}, {119, 120},
                                                 {75, 60},   {59, 60},   {24, 30},   {0, 60}};
  for (const auto& [hertz, fps] : cases) CHECK(automatic_fps(hertz) == fps);
}

}  // namespace
}  // namespace orrun::test
