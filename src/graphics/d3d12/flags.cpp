/*
 * Defines the flags that flags.h declares, each with its type, default, category and help text.
 * Chained calls add a lifecycle or a permitted range, and a definition without them keeps the
 * defaults of the flag library.
 */
#include "graphics/d3d12/flags.h"

using qel::cvar::Lifecycle;

QEL_DEFINE_FLAG(bool, gpu_skip_redundant_constant_writes, true, "GPU",
                "Ignore float/bool/loop shader constant writes that don't change the value, so "
                "unchanged constants aren't uploaded and rebound again (orrun-recomp)");
QEL_DEFINE_FLAG(bool, d3d12_index_buffer_whole_shared_memory, true, "GPU",
                "Index guest index buffers through one view of all of shared memory and a start "
                "index, instead of a new index buffer view per draw (orrun-recomp)");
QEL_DEFINE_FLAG(bool, d3d12_async_submission, true, "GPU",
                "Replay and submit finished command lists on a worker thread (orrun-recomp)")
    .lifecycle(Lifecycle::InitOnly);
// The default is a preference and not a guarantee, as bindless resources are used only where they
// are available.
QEL_DEFINE_FLAG(bool, d3d12_bindless, true, "GPU/D3D12", "Use bindless resources where available")
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(bool, d3d12_readback_memexport, false, "GPU/D3D12",
                "Read data written by memory export in shaders on the CPU");
QEL_DEFINE_FLAG(bool, d3d12_readback_resolve, false, "GPU/D3D12",
                "Read render-to-texture results on the CPU");
QEL_DEFINE_FLAG(bool, d3d12_submit_on_primary_buffer_end, true, "GPU/D3D12",
                "Submit command list when PM4 primary buffer ends");
// IsLogging in draw_drop_log.cpp tests this before anything else, so the draw diagnostics do no
// further work while it is off.
QEL_DEFINE_FLAG(bool, gpu_log_draw_drops, false, "GPU/D3D12",
                "Debug: log draws IssueDraw drops (and why) and draws binding k_8 textures");

QEL_DEFINE_FLAG(bool, d3d12_dxbc_disasm, false, "GPU/D3D12", "Dump DXBC disassembly");
QEL_DEFINE_FLAG(bool, d3d12_dxbc_disasm_dxilconv, false, "GPU/D3D12",
                "Dump DXIL conversion disassembly")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);
// The range starts at -1 to admit the value for automatic choice, which is also the default. Code
// that reads the flag has to handle -1 before using it as a count.
QEL_DEFINE_FLAG(int32_t, d3d12_pipeline_creation_threads, -1, "GPU/D3D12",
                "Number of pipeline creation threads (-1 for auto)")
    .range(-1, 32)
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(bool, d3d12_tessellation_wireframe, false, "GPU/D3D12",
                "Render tessellation as wireframe");
