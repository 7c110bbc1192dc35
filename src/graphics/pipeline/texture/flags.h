/*
 * Declares the texture cache, sampling and resolution scale flags for the sources that read them;
 * defaults, ranges and lifecycles belong to the definitions, not to these declarations.
 */
#pragma once

#include <qel/cvar.h>
#include <qel/types.h>

QEL_DECLARE_FLAG(i32, texture_cache_memory_limit_render_to_texture);
QEL_DECLARE_FLAG(i32, texture_cache_memory_limit_soft);
QEL_DECLARE_FLAG(i32, texture_cache_memory_limit_hard);
QEL_DECLARE_FLAG(i32, texture_cache_memory_limit_soft_lifetime);
QEL_DECLARE_FLAG(bool, gpu_3d_to_2d_texture);
QEL_DECLARE_FLAG(i32, anisotropic_override);
QEL_DECLARE_FLAG(i32, draw_resolution_scale_x);
QEL_DECLARE_FLAG(i32, draw_resolution_scale_y);
QEL_DECLARE_FLAG(i32, resolution_scale);
QEL_DECLARE_FLAG(bool, pre_mask_resolve_l2_block);
