/*
 * Defines the plug-in's shared configuration variables with their defaults, help texts and limits,
 * and turns the text of `readback_resolve` into an enum. Other code reads the values through the
 * FLAGS_ accessors, some at each use and some only once at start, which decides whether a later
 * change is noticed.
 */
#include "graphics/flags.h"

// Rendering and shaders

QEL_DEFINE_FLAG(bool, gpu_allow_invalid_fetch_constants, false, "GPU",
                "Allow invalid fetch constants");
QEL_DEFINE_FLAG(bool, native_2x_msaa, true, "GPU", "Enable native 2x MSAA");
QEL_DEFINE_FLAG(bool, depth_float24_round, false, "GPU", "Round float24 depth values");
QEL_DEFINE_FLAG(bool, depth_float24_convert_in_pixel_shader, false, "GPU",
                "Convert float24 depth in pixel shader");
QEL_DEFINE_FLAG(bool, depth_transfer_not_equal_test, true, "GPU",
                "Use not-equal test for depth transfer");
// Costs 64 bits per pixel, twice as much as a format with 8 bits per channel.
QEL_DEFINE_FLAG(bool, gamma_render_target_as_unorm16, true, "GPU",
                "Use R16G16B16A16_UNORM for gamma render targets (more accurate than sRGB)");
QEL_DEFINE_FLAG(std::string, dump_shaders, "", "GPU", "Path to dump shaders to");
// An interpolated alpha can differ by a tiny amount from pixel to pixel, so an exact comparison
// may pass for one and fail for its neighbour.
QEL_DEFINE_FLAG(
    bool, use_fuzzy_alpha_epsilon, false, "GPU",
    "Use approximate compare for alpha test values to prevent flickering on NVIDIA graphics cards");
// IsGpuDebugMarkersEnabled reads this on its first call and keeps the answer, so it must be set
// before then.
QEL_DEFINE_FLAG(bool, gpu_debug_markers, false, "GPU",
                "Insert debug markers into GPU command streams for tools like PIX and RenderDoc. "
                "Automatically enabled when RenderDoc is detected.");

// Graphics system

QEL_DEFINE_FLAG(double, gpu_vblank_hz, 0, "GPU",
                "Guest vblank timer rate in Hz, independent of the reported video mode (0 = the "
                "video mode's refresh rate). orrun-recomp: fine frame pacing")
    .range(0, 2000);
// SetupGuestGpu reads this once and passes it to the command processor, hence the restart.
QEL_DEFINE_FLAG(std::string, swap_post_effect, "none", "GPU",
                "Swap post effect: none, fxaa, fxaa_extreme")
    .allowed({"none", "fxaa", "fxaa_extreme"})
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);
// When false, InitializeShaderStorage returns before it reaches the command processor.
QEL_DEFINE_FLAG(bool, store_shaders, true, "GPU",
                "Store shaders persistently and load them when loading games to avoid runtime "
                "spikes and freezes when playing the game not for the first time.");

// Command processor

QEL_DEFINE_FLAG(bool, vsync, true, "GPU", "Enable vertical sync");
QEL_DEFINE_FLAG(bool, clear_memory_page_state, true, "GPU",
                "Refresh page-valid state from GPU-written memory at frame end. Disable for minor "
                "CPU overhead reduction, but may break memory coherency.");
QEL_DEFINE_FLAG(bool, occlusion_query_enable, true, "GPU", "Enable host occlusion query handling");
// Leaving this unset is not quite the same as choosing "none": a back end that asks for readback
// by default then gets the fast mode. A new value here also needs a branch in
// GetReadbackResolveMode, or it would be treated like "none".
QEL_DEFINE_FLAG(std::string, readback_resolve, "none", "GPU",
                "Controls CPU readback of render-to-texture resolve results.\n"
                " none: Disable readback (default)\n"
                " fast: Read previous frame (delayed, copy every frame)\n"
                " some: Read previous frame (delayed, copy on cache miss)\n"
                " full: Immediate sync readback (accurate but stalls)")
    .allowed({"none", "fast", "some", "full"});
// Matters only where a guest pixel covers several host pixels. In a 3x3 block the centre is pixel
// (1, 1), counting from 0.
QEL_DEFINE_FLAG(bool, readback_resolve_half_pixel_offset, false, "GPU",
                "When draw resolution scaling is active, sample from the center of each scaled "
                "block during resolve readback downscale");
QEL_DEFINE_FLAG(bool, readback_memexport, true, "GPU",
                "Enable CPU readback of shader memexport writes for guest memory coherency (can "
                "reduce correctness issues, but may add GPU/CPU sync cost)");
QEL_DEFINE_FLAG(bool, readback_memexport_fast, true, "GPU",
                "Use fast double-buffered memexport readback when possible, with automatic "
                "fallback to full synchronous readback");
// The range starts at 1, so a faked count cannot tell the guest that everything was hidden.
QEL_DEFINE_FLAG(int32_t, query_occlusion_fake_sample_count, 1000, "GPU",
                "Fake sample count for occlusion queries")
    .range(1, 100000);
QEL_DEFINE_FLAG(
    bool, async_shader_compilation, true, "GPU",
    "Create pipelines in background threads while the frame is being recorded, which reduces "
    "stutter.");
// This and the next variable are two phases of one wait. By default, a value that arrives after 1
// ms has cost 500 microseconds of polling and then about ten sleeps of 50.
QEL_DEFINE_FLAG(int32_t, gpu_wait_reg_mem_spin_us, 500, "GPU",
                "How long a WAIT_REG_MEM packet polls without sleeping, microseconds, as the GPU "
                "does (a title's CPU usually writes the awaited value within a few)");
QEL_DEFINE_FLAG(int32_t, gpu_wait_reg_mem_sleep_us, 50, "GPU",
                "How long a WAIT_REG_MEM packet sleeps between polls after that, microseconds (0 = "
                "yield; -1 = the packet's own interval in milliseconds, as before)");
// On by default, yet without effect until `gpu_skip_draws` is set as well.
QEL_DEFINE_FLAG(bool, gpu_skip_draws_memory_waits, true, "GPU",
                "With gpu_skip_draws, a WAIT_REG_MEM on memory passes at once: the title's D3D "
                "parks the GPU on its swap word until the last frame was scanned out, which only "
                "starves the command ring when the host renderer presents");
QEL_DEFINE_FLAG(
    int32_t, gpu_cp_stats_seconds, 5, "GPU",
    "Log the command processor's packet, wait and stall counts this often (seconds; 0 = never)");
// Fences, write-backs and interrupts must go on because the guest waits for them and could
// otherwise hang.
QEL_DEFINE_FLAG(bool, gpu_skip_draws, false, "GPU",
                "Skip all host GPU work for draws, resolves, shader loads and swaps, for a host "
                "renderer that draws the guest's frames itself; fences, register and memory "
                "write-backs and interrupts still run");

namespace qel::graphics {

ReadbackResolveMode GetReadbackResolveMode(bool backend_default) {
  // Works on one copy, so all the comparisons see the same text.
  const std::string mode = cvar::CopyString(FLAGS_readback_resolve_storage_);
  if (mode == "fast") return ReadbackResolveMode::kFast;
  if (mode == "some") return ReadbackResolveMode::kSome;
  if (mode == "full") return ReadbackResolveMode::kFull;
  // An explicit "none" equals the default, so only the source tells the two apart.
  const bool use_backend =
      backend_default && cvar::GetFlagSource("readback_resolve") == cvar::Source::Default;
  // With a back end that asks for readback, an untouched flag gives kFast, while "none" set by the
  // user gives kDisabled.
  return use_backend ? ReadbackResolveMode::kFast : ReadbackResolveMode::kDisabled;
}

}  // namespace qel::graphics
