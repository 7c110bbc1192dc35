// Runs the input as a command buffer on the recording back end. It is also the start and the end of
// guest memory, so that packets find indices, shaders and other buffers near both.

#include <qel/log_config.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/xmemory.h>

#include "graphics/recording_gpu.h"

using namespace qel;
using namespace qel::graphics;

namespace {

GraphicsSystem& StartGpu() {
  InitLogging({.level = spdlog::level::off});
  static Runtime* const runtime = new Runtime({}, {}, {}, {}, {});
  if (status::Failed(runtime->Setup({std::make_unique<test::RecordingGraphicsSystem>()})))
    std::abort();
  return static_cast<GraphicsSystem&>(*runtime->graphics_system());
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
  static GraphicsSystem& gpu = StartGpu();
  const u32 word_count = size / sizeof(u32);
  if (word_count == 0) return 0;
  const u32 length = word_count * sizeof(u32);
  const u32 last_copy = xenos::kPhysicalMemorySize - length;
  for (const u32 address : {0u, last_copy})
    std::memcpy(gpu.memory()->TranslatePhysical(address), data, length);
  *gpu.register_file() = {};
  test::RecordingCommandProcessor(&gpu).ExecuteWithoutWaiting(last_copy, word_count);
  return 0;
}
