#pragma once

namespace qel {
class Runtime;
}
namespace qel::system {
class KernelState;
}

namespace qel::kernel {

// Brings the console's own modules into a new kernel, so that images can import from them. Normally
// RuntimeConfig::kernel_hook.
void InitializeKernel(Runtime* runtime, system::KernelState* kernel_state);

}  // namespace qel::kernel
