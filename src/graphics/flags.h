#pragma once

#include <qel/cvar.h>
#include <qel/types.h>

#include <string>

// The configuration variables that several parts of the plug-in read.

// Rendering and shaders
QEL_DECLARE_FLAG(bool, gpu_allow_invalid_fetch_constants);
QEL_DECLARE_FLAG(bool, native_2x_msaa);
QEL_DECLARE_FLAG(bool, depth_float24_round);
QEL_DECLARE_FLAG(bool, depth_float24_convert_in_pixel_shader);
QEL_DECLARE_FLAG(bool, depth_transfer_not_equal_test);
QEL_DECLARE_FLAG(bool, gamma_render_target_as_unorm16);
QEL_DECLARE_FLAG(std::string, dump_shaders);
QEL_DECLARE_FLAG(bool, use_fuzzy_alpha_epsilon);
QEL_DECLARE_FLAG(bool, gpu_debug_markers);

// Graphics system
QEL_DECLARE_FLAG(double, gpu_vblank_hz);
QEL_DECLARE_FLAG(std::string, swap_post_effect);
QEL_DECLARE_FLAG(bool, store_shaders);

// Command processor
QEL_DECLARE_FLAG(bool, vsync);
QEL_DECLARE_FLAG(bool, clear_memory_page_state);
QEL_DECLARE_FLAG(bool, occlusion_query_enable);
QEL_DECLARE_FLAG(std::string, readback_resolve);
QEL_DECLARE_FLAG(bool, readback_resolve_half_pixel_offset);
QEL_DECLARE_FLAG(bool, readback_memexport);
QEL_DECLARE_FLAG(bool, readback_memexport_fast);
QEL_DECLARE_FLAG(int32_t, query_occlusion_fake_sample_count);
QEL_DECLARE_FLAG(bool, async_shader_compilation);
QEL_DECLARE_FLAG(int32_t, gpu_wait_reg_mem_spin_us);
QEL_DECLARE_FLAG(int32_t, gpu_wait_reg_mem_sleep_us);
QEL_DECLARE_FLAG(bool, gpu_skip_draws_memory_waits);
QEL_DECLARE_FLAG(int32_t, gpu_cp_stats_seconds);
QEL_DECLARE_FLAG(bool, gpu_skip_draws);

namespace qel::graphics {

// True when `gpu_debug_markers` is set or RenderDoc is attached. Decided once for the process.
bool IsGpuDebugMarkersEnabled();

enum class ReadbackResolveMode : u32 { kDisabled, kFast, kSome, kFull };

// The back end's own setting selects kFast as long as nobody has set `readback_resolve`.
ReadbackResolveMode GetReadbackResolveMode(bool backend_default);

}  // namespace qel::graphics
