/*
 * Lets other sources read the flags without knowing their defaults or limits. The name and type of
 * each declaration must match its definition in flags.cpp, so a flag has to be changed in both
 * places.
 */
#pragma once

#include <qel/cvar.h>

// The configuration variables of the Direct3D 12 command processor and its pipeline cache.
QEL_DECLARE_FLAG(bool, gpu_skip_redundant_constant_writes);
QEL_DECLARE_FLAG(bool, d3d12_index_buffer_whole_shared_memory);
QEL_DECLARE_FLAG(bool, d3d12_async_submission);
QEL_DECLARE_FLAG(bool, d3d12_bindless);
QEL_DECLARE_FLAG(bool, d3d12_readback_memexport);
QEL_DECLARE_FLAG(bool, d3d12_readback_resolve);
QEL_DECLARE_FLAG(bool, d3d12_submit_on_primary_buffer_end);
QEL_DECLARE_FLAG(bool, gpu_log_draw_drops);

QEL_DECLARE_FLAG(bool, d3d12_dxbc_disasm);
QEL_DECLARE_FLAG(bool, d3d12_dxbc_disasm_dxilconv);
QEL_DECLARE_FLAG(int32_t, d3d12_pipeline_creation_threads);
QEL_DECLARE_FLAG(bool, d3d12_tessellation_wireframe);
