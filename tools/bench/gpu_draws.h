#pragma once

#include <qel/types.h>

namespace qel::bench {

// Nanoseconds that plain Vulkan takes to record a draw with two changed uniform buffers.
double MeasurePlainVulkanDraw(u32 vendor_id);

}  // namespace qel::bench
