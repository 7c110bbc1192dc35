/*
 * Defines the settings for texture cache memory, texture sampling and resolution scaling. Each
 * numeric flag has a range that bounds it, and those marked RequiresRestart are not meant to
 * change while the program runs.
 */
#include "graphics/pipeline/texture/flags.h"

using qel::cvar::Lifecycle;

QEL_DEFINE_FLAG(i32, texture_cache_memory_limit_render_to_texture, 24, "GPU",
                "Texture cache memory limit for render-to-texture (MB)")
    .range(1, 256)
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(i32, texture_cache_memory_limit_soft, 384, "GPU",
                "Soft texture cache memory limit (MB)")
    .range(64, 4096)
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(i32, texture_cache_memory_limit_hard, 768, "GPU",
                "Hard texture cache memory limit (MB)")
    .range(128, 8192)
    .lifecycle(Lifecycle::RequiresRestart);
// Counted in seconds, whereas the three limits above are in megabytes, and not tied to a restart
// as they are.
QEL_DEFINE_FLAG(i32, texture_cache_memory_limit_soft_lifetime, 30, "GPU",
                "Soft texture cache memory limit lifetime (seconds)")
    .range(1, 3600);

QEL_DEFINE_FLAG(bool, gpu_3d_to_2d_texture, true, "GPU",
                "Sample problematic 3D textures through 2D-compatible wrappers");
// From 1 up, a value n stands for a factor of 2^(n-1), so the default of 3 forces 4x; 0 and -1 are
// the special cases.
QEL_DEFINE_FLAG(i32, anisotropic_override, 3, "GPU",
                "Forces anisotropic filtering for eligible textures.\n"
                "Higher values keep textures sharper at oblique angles, but increase texture "
                "sampling cost.\n"
                " -1 = No override\n"
                "  0 = Disable anisotropic filtering\n"
                "  1 = Force 1x anisotropic filtering\n"
                "  2 = Force 2x anisotropic filtering\n"
                "  3 = Force 4x anisotropic filtering\n"
                "  4 = Force 8x anisotropic filtering\n"
                "  5 = Force 16x anisotropic filtering")
    .range(-1, 5);

QEL_DEFINE_FLAG(i32, draw_resolution_scale_x, 1, "GPU", "Draw resolution scale X (1 = no scaling)")
    .range(1, 8)
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(i32, draw_resolution_scale_y, 1, "GPU", "Draw resolution scale Y (1 = no scaling)")
    .range(1, 8)
    .lifecycle(Lifecycle::RequiresRestart);
// Its default of 1 equals that of the two per-axis flags, so all three start out unscaled.
QEL_DEFINE_FLAG(i32, resolution_scale, 1, "GPU",
                "Draw resolution scale for both X and Y axes (same as setting "
                "draw_resolution_scale_x and draw_resolution_scale_y)")
    .range(1, 8)
    .lifecycle(Lifecycle::RequiresRestart);
// Read by ScaledResolvePages::Unmark: when false, the block search there is widened to whole words
// of the bit vector.
QEL_DEFINE_FLAG(bool, pre_mask_resolve_l2_block, true, "GPU",
                "Pre-mask scaled resolve L2 blocks to the write range before iterating");
