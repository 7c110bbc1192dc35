// Linked into every qel_gpu_test program: selects lavapipe and strict validation before any test
// runs.

#include <qel/platform/env.h>

namespace {

// Values from outside win, so that the tests can be run by hand on another driver or with other
// switches.
void SetDefault(const char* name, const char* value) {
  if (!qel::platform::env::get(name)) (void)qel::platform::env::set(name, value);
}

[[gnu::constructor]] void SetGpuEnvironment() {
  SetDefault("VK_DRIVER_FILES", LAVAPIPE_MANIFEST);
  SetDefault("QEL_D3D12_TEST", "validate");
  SetDefault("LSAN_OPTIONS", LEAK_OPTIONS);
}

}  // namespace

// This process has read its environment already.
extern "C" const char* __lsan_default_options() { return LEAK_OPTIONS; }
