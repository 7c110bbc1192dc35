#include <qel/cvar.h>

#include "captured_log.h"
#include "death.h"
#include "gpu_device.h"

namespace qel::test {
namespace {

// The layer passes this on, and Vulkan forbids it.
void CopyOntoItself(GpuDevice& gpu) {
  ID3D12Resource* buffer = gpu.CreateBuffer(16);
  gpu.list()->CopyBufferRegion(buffer, 0, buffer, 4, 8);
}

TEST_CASE("a validation message ends a test") {
  const Death death = RunToDeath([] {
    GpuDevice gpu;
    CopyOntoItself(gpu);
  });
  CHECK(death.signal == SIGABRT);
  CHECK(death.errors.contains("VUID-vkCmdCopyBuffer"));
}

TEST_CASE("d3d12_debug logs validation messages, and d3d12_break_on_error traps at them") {
  const auto run = [](const char* break_on_error) {
    return RunToDeath([&] {
      ::signal(SIGTRAP, SIG_DFL);
      if (!platform::env::unset("QEL_D3D12_TEST") || !cvar::SetFlagByName("d3d12_debug", "true") ||
          !cvar::SetFlagByName("d3d12_break_on_error", break_on_error)) {
        return;
      }
      GpuDevice gpu;
      const CapturedLog log;
      CopyOntoItself(gpu);
      for (const std::string& message : log.Messages()) ::fputs(message.c_str(), stderr);
    });
  };
  const Death logged = run("false");
  CHECK(logged.signal == 0);
  CHECK(logged.errors.contains("VUID-vkCmdCopyBuffer"));
  CHECK(run("true").signal == SIGTRAP);
}

}  // namespace
}  // namespace qel::test
