#include "codegen/config/limits.h"

#define DEFINE_LIMIT(name, default_value, min, max, description)    \
  QEL_DEFINE_FLAG(u32, name, default_value, "Codegen", description) \
      .lifecycle(::qel::cvar::Lifecycle::InitOnly)                  \
      .range(min, max)

DEFINE_LIMIT(
    max_file_size_bytes, 1048576, 65536, 67108864,
    "Target source file size in bytes; sets how many recomp files a project is split into, "
    "chosen once and then persisted");
DEFINE_LIMIT(progress_log_frequency, 100, 1, 100000, "Log progress every N functions");
DEFINE_LIMIT(max_discovery_iterations, 1000, 1, 100000,
             "Max iterations for function discovery convergence");
DEFINE_LIMIT(max_vtable_iterations, 100, 1, 100000, "Max iterations for vtable discovery");
DEFINE_LIMIT(max_resolve_iterations, 100, 1, 100000, "Max iterations for call target resolution");
DEFINE_LIMIT(max_eh_states, 100, 1, 100000, "Max C++ EH states before rejecting handler");
DEFINE_LIMIT(max_eh_try_blocks, 50, 1, 100000, "Max try blocks before rejecting handler");
DEFINE_LIMIT(max_eh_ip_map_entries, 200, 1, 100000, "Max IP-to-state map entries");
DEFINE_LIMIT(max_seh_scope_entries, 100, 1, 100000, "Max SEH scope table entries");
DEFINE_LIMIT(backward_scan_limit, 64, 1, 10000,
             "Max instructions to scan backward for jump table patterns");
DEFINE_LIMIT(max_jump_table_entries, 512, 1, 100000, "Max entries per detected jump table");
DEFINE_LIMIT(max_blocks_per_function, 10000, 1, 1000000, "Safety limit on blocks per function");
