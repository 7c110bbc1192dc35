#pragma once

#include <qel/cvar.h>
#include <qel/types.h>

// Limits of the recompiler that hold for every module, so they are configuration variables and not
// part of RecompilerConfig. They cannot change once the program has started its work.
QEL_DECLARE_FLAG(u32, max_file_size_bytes);
QEL_DECLARE_FLAG(u32, max_discovery_iterations);
QEL_DECLARE_FLAG(u32, max_vtable_iterations);
QEL_DECLARE_FLAG(u32, max_resolve_iterations);
QEL_DECLARE_FLAG(u32, max_eh_states);
QEL_DECLARE_FLAG(u32, max_eh_try_blocks);
QEL_DECLARE_FLAG(u32, max_eh_ip_map_entries);
QEL_DECLARE_FLAG(u32, max_seh_scope_entries);
QEL_DECLARE_FLAG(u32, backward_scan_limit);
QEL_DECLARE_FLAG(u32, max_jump_table_entries);

// These two are read and have no effect.
QEL_DECLARE_FLAG(u32, progress_log_frequency);
QEL_DECLARE_FLAG(u32, max_blocks_per_function);
