/*
 * Creates Direct3D 12 providers with different adapters, drivers and settings, and checks what
 * they log. A creation that should succeed with a known device runs in this process under a
 * captured log. One that may end the process runs in a child through CreateInChild, and the parent
 * looks at its signal and output. Layer switches and environment variables are set before the
 * provider or the child is created.
 */
#include <qel/cvar.h>

#include "captured_log.h"
#include "death.h"
#include "gpu_device.h"

namespace qel::ui::d3d12 {
namespace {

// Creates a provider in a child process, whose log is returned with its standard error.
test::Death CreateInChild(const char* variable, const char* value) {
  return test::RunToDeath([&] {
    ::dup2(STDERR_FILENO, STDOUT_FILENO);
    // What console logging writes to standard output now arrives in standard error, which the
    // parent reads.
    InitLogging({.console = true});
    // If the variable cannot be set, no provider is created, and the texts that the tests look for
    // are missing.
    if (cvar::SetFlagByName(variable, value)) D3D12Provider::Create();
    // Reached only if Create returns. The messages must be written out before the child ends.
    FlushLogging();
  });
}

TEST_CASE("the provider logs its adapter and features") {
  CHECK(D3D12Provider::IsD3D12APIAvailable());
  // The switches and the log capture both have to exist before the device, whose creation they
  // affect and record.
  const test::LayerSwitches switches("deny_unaligned_blocks,no_sparse_buffers");
  const test::CapturedLog log;
  test::GpuDevice gpu;
  const std::vector<std::string> messages = log.Messages();
  // Two messages at least, so that the front and the back checked below are different ones.
  REQUIRE(messages.size() >= 2);
  CHECK(messages.front().starts_with("DXGI adapter: llvmpipe"));
  CHECK(messages.back() ==
        "Direct3D 12 device and OS features:\n* Max GPU virtual address bits per resource: 31\n"
        "* Non-zeroed heap creation: yes\n* Pixel-shader-specified stencil reference: yes\n"
        "* Programmable sample positions: tier 0\n* Rasterizer-ordered views: yes\n* Resource "
        "binding: tier 3\n"
        "* Tiled resources: tier 1\n* Unaligned block-compressed textures: no");

  // BC1 stores blocks of 4 by 4 texels, so a width of 6 ends inside a block. The device must
  // refuse it, in agreement with the last feature line.
  const D3D12_RESOURCE_DESC unaligned = util::Texture2DDesc(DXGI_FORMAT_BC1_UNORM, 6, 4);
  ComPtr<ID3D12Resource> texture;
  CHECK(FAILED(gpu.device()->CreateCommittedResource(
      &util::kHeapPropertiesDefault, D3D12_HEAP_FLAG_NONE, &unaligned, D3D12_RESOURCE_STATE_COMMON,
      nullptr, IID_PPV_ARGS(&texture))));
}

TEST_CASE("d3d12_adapter counts unfit adapters, and a failure ends the process") {
  // The adapters are the unfit one, lavapipe as the default, and lavapipe flagged as software.
  const test::LayerSwitches switches("unfit_adapter");
  // Index 0 is the unfit adapter, which must be counted but not accepted. 1 and 2 are the usable
  // ones, and 5 is past the end. The negative values name no index and must still find an adapter.
  for (const auto& [adapter, is_found] : {std::pair("-1", true),
                                          {"-2", true},
                                          {"0", false},
                                          {"1", true},
                                          {"2", true},
                                          {"5", false}}) {
    const test::Death death = CreateInChild("d3d12_adapter", adapter);
    CAPTURE(adapter, death.errors);
    // A signal of 0 means that the child ended normally. The messages are checked for presence and
    // absence, so a success must not log the failure texts, nor a failure the driver warning.
    CHECK((death.signal == 0) == is_found);
    CHECK(death.errors.contains("is a software Vulkan driver") == is_found);
    CHECK(death.errors.contains("Failed to get an adapter supporting Direct3D 12") == !is_found);
    CHECK(death.errors.contains("Unable to initialize Direct3D 12 graphics subsystem.") ==
          !is_found);
  }
}

TEST_CASE("without a Vulkan driver the log says so, and the fatal text gives no other advice") {
  // value() throws if the variable is not set, before anything has been changed.
  const std::string drivers = platform::env::get("VK_DRIVER_FILES").value();
  REQUIRE(platform::env::set("VK_DRIVER_FILES", "/nonexistent.json"));
  const test::Death death = CreateInChild("d3d12_adapter", "-1");
  // Restored before the first check, because later tests in this process need the driver again.
  REQUIRE(platform::env::set("VK_DRIVER_FILES", drivers));
  CHECK(death.signal != 0);
  CHECK(death.errors.contains("no compatible driver is installed"));
  CHECK(death.errors.contains("\"Requirements\" in README.md"));
  // Talk of feature levels would send a user without a driver looking in the wrong place.
  CHECK_FALSE(death.errors.contains("feature level"));
}

TEST_CASE("realtime queue priority falls back with a warning") {
  const test::Death death = CreateInChild("d3d12_queue_priority", "2");
  // A priority that is not granted must not be fatal; the child has to end normally with just a
  // warning.
  CHECK(death.signal == 0);
  CHECK(death.errors.contains("falling back to high priority"));
}

}  // namespace
}  // namespace qel::ui::d3d12
