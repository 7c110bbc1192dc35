#define VMA_IMPLEMENTATION
#include "d3d12_vulkan/memory_allocator.h"
