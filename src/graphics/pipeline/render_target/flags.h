/*
 * Makes the options readable wherever this header is included; it holds declarations only, so a
 * change of default or description does not belong here.
 */
#pragma once

#include <qel/cvar.h>

#include <string>

// The configuration variables of the EDRAM emulation.
QEL_DECLARE_FLAG(bool, mrt_edram_used_range_clamp_to_min);
QEL_DECLARE_FLAG(bool, execute_unclipped_draw_vs_on_cpu_for_psi_render_backend);
QEL_DECLARE_FLAG(bool, snorm16_render_target_full_range);
QEL_DECLARE_FLAG(bool, direct_host_resolve);
QEL_DECLARE_FLAG(std::string, render_target_path_d3d12);
QEL_DECLARE_FLAG(bool, native_stencil_value_output);
QEL_DECLARE_FLAG(bool, native_stencil_value_output_d3d12_intel);
