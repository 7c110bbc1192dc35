/*
 * Defines the settings of the render target code with their defaults and categories; the cache
 * reads the first two through their accessors when it measures a draw's surfaces.
 */
#include "graphics/pipeline/render_target/flags.h"

// Matters only to draws with two or more surfaces.
QEL_DEFINE_FLAG(bool, mrt_edram_used_range_clamp_to_min, true, "GPU",
                "Clamp MRT EDRAM used range to minimum");
// The cache consults this on the interlock path alone; host render targets permit the shader run
// regardless.
QEL_DEFINE_FLAG(bool, execute_unclipped_draw_vs_on_cpu_for_psi_render_backend, true, "GPU",
                "Execute unclipped draw VS on CPU for PSI render backend");
QEL_DEFINE_FLAG(bool, snorm16_render_target_full_range, true, "GPU",
                "Use full range for SNORM16 render targets");
QEL_DEFINE_FLAG(bool, direct_host_resolve, true, "GPU",
                "Resolve from host render targets directly to shared memory when possible");
QEL_DEFINE_FLAG(std::string, render_target_path_d3d12, "", "GPU/D3D12",
                "D3D12 render target implementation path")
    .lifecycle(qel::cvar::Lifecycle::InitOnly);
QEL_DEFINE_FLAG(bool, native_stencil_value_output, true, "GPU",
                "Enable native stencil value output");
QEL_DEFINE_FLAG(bool, native_stencil_value_output_d3d12_intel, false, "GPU/D3D12",
                "Native stencil value output for Intel D3D12");
