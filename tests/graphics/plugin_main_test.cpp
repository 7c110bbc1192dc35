/*
 * Loads the GPU plug-in as a host would and checks its boundary: the exported symbols, the
 * requests it accepts, and the variables it registers while loaded. The last test plays a scene
 * through it and looks at the resulting pixels. Whether a library stays loaded is state of the
 * whole process, so the tests can affect each other.
 */
#include <qel/cvar.h>
#include <qel/platform/dynamic_library.h>

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"
#include "gpureplay/replay.h"
#include "temp_dir.h"

namespace qel::graphics {
namespace {

using system::GpuCreateInfo;
using Create = system::IGraphicsSystem*(int, const GpuCreateInfo*);

TEST_CASE("the plug-in makes a graphics system only for a request that fits") {
  platform::DynamicLibrary plugin;
  REQUIRE(plugin.Load("qelgpu-xenos"));
  CHECK(plugin.GetSymbol<int (*)()>("qel_gpu_abi_version")() == 1);
  // Drivers of machines with two GPUs look for these two exported names; 1 asks for the faster
  // GPU.
  CHECK(*plugin.GetSymbol<const u32*>("NvOptimusEnablement") == 1);
  CHECK(*plugin.GetSymbol<const u32*>("AmdPowerXpressRequestHighPerformance") == 1);
  // This is the mangled name of a function behind the vsync variable, which has to stay out of the
  // exports.
  CHECK_FALSE(plugin.GetRawSymbol("_Z20FLAGS_vsync_storage_v"));

  // The first number in GpuCreateInfo is its size: 16 is enough, 24 is accepted from a larger
  // struct, and 15 is too small. ABI 2 comes with a null info to show that the version is judged
  // first.
  const struct {
    int abi;
    std::optional<GpuCreateInfo> info;
    std::string_view refusal;
  } cases[] = {
      {1, GpuCreateInfo{}},
      {1, GpuCreateInfo{24, "any"}},
      {1, GpuCreateInfo{16, "d3d12"}},
      {2, std::nullopt, "qelgpu-xenos: host requested ABI 2, plugin is ABI 1"},
      {1, std::nullopt, "qelgpu-xenos: invalid GpuCreateInfo"},
      {1, GpuCreateInfo{15}, "qelgpu-xenos: invalid GpuCreateInfo"},
      {1, GpuCreateInfo{16, "D3D12"},
       "qelgpu-xenos: requested backend 'D3D12' is not compiled into this plugin"},
      {1, GpuCreateInfo{16, ""},
       "qelgpu-xenos: requested backend '' is not compiled into this plugin"},
  };
  for (const auto& [abi, info, refusal] : cases) {
    const test::CapturedLog log;
    // Destroyed at the end of each round, while the library that holds its code is still loaded.
    const std::unique_ptr<system::IGraphicsSystem> gpu(
        plugin.GetSymbol<Create*>("qel_gpu_create")(abi, info ? &*info : nullptr));
    CHECK((gpu != nullptr) == refusal.empty());
    if (!gpu) CHECK(log.Messages() == std::vector{std::string(refusal)});
  }
}

// LoadGpuPlugin never unloads, so this needs a process in which it has not run.
TEST_CASE("the plug-in's variables come and go with it, and keep their limits") {
  if (cvar::GetFlagInfo("vsync")) SKIP("the plug-in is loaded for good");
  const size_t own_variables = cvar::ListFlags().size();
  const test::TempDir folder;
  // 2500 is out of range, so that variable must keep its default, while the 7 must arrive.
  folder.Write("game.toml", "gpu_vblank_hz = 2500\nquery_occlusion_fake_sample_count = 7\n");
  const char* arguments[] = {"test"};
  cvar::Init(1, const_cast<char**>(arguments));
  // The second round shows that unloading leaves nothing behind that would stop the variables from
  // registering again.
  for (int load = 0; load < 2; ++load) {
    // Read before the plug-in is loaded, so the values have to wait for variables that do not
    // exist yet.
    cvar::LoadConfig(folder.path() / "game.toml");
    platform::DynamicLibrary plugin;
    REQUIRE(plugin.Load("qelgpu-xenos"));
    CHECK(cvar::GetFlagByName("query_occlusion_fake_sample_count") == "7");
    CHECK_FALSE(cvar::HasNonDefaultValue("gpu_vblank_hz"));
    plugin.Close();
    CHECK(cvar::ListFlags().size() == own_variables);
  }
  cvar::testing::ResetAllForTesting();
}

TEST_CASE("a scene played on the loaded plug-in reaches the presenter") {
  gpureplay::Replay replay;
  // There is no image to capture before a scene has run.
  CHECK_THROWS(replay.Capture());
  replay.RunFile("triangle.scene");
  const gpureplay::Image image = replay.Capture();
  CHECK(image.Pixel(0, 0) == 0x000040);
  // The samples lie just inside the corners, where interpolation has already mixed in a little of
  // the other colors; hence the tolerance.
  CHECK(gpureplay::IsNear(image.Pixel(32, 1), 0xFF0000, 8));
  CHECK(gpureplay::IsNear(image.Pixel(62, 63), 0x00FF00, 8));
  CHECK(gpureplay::IsNear(image.Pixel(1, 63), 0x0000FF, 8));
  CHECK(replay.Errors().empty());
}

}  // namespace
}  // namespace qel::graphics
