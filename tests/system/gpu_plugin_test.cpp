/*
 * Loads the plug-in by name, with and without a back end, and gets null for a back end or plug-in
 * that does not exist.
 */
#include <qel/system/graphics_system.h>

#include <catch2/catch_test_macros.hpp>

namespace {

using qel::system::LoadGpuPlugin;

TEST_CASE("a GPU plug-in is found beside the program, and no other one is used") {
  const auto graphics_system = LoadGpuPlugin("fake");
  REQUIRE(graphics_system);
  CHECK(graphics_system->HasPresenter());
  CHECK(LoadGpuPlugin("fake", "nothing"));
  CHECK_FALSE(LoadGpuPlugin("fake", "something"));
  CHECK_FALSE(LoadGpuPlugin("missing"));
}

}  // namespace
