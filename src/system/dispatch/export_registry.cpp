/*
 * Holds a list of named host functions, searched linearly by name, and logs calls to stubs.
 */
#include <qel/logging.h>
#include <qel/ppc/export.h>

#include <algorithm>

namespace qel::ppc {

std::vector<std::pair<const char*, PPCFunc*>>& GetPPCFuncRegistry() {
  // Constructed on first use, so static initialisers elsewhere can add entries in any order.
  static std::vector<std::pair<const char*, PPCFunc*>> registry;
  return registry;
}

PPCFunc* FindPPCFuncByName(const char* name) {
  for (const auto& [known_name, function] : GetPPCFuncRegistry()) {
    if (std::strcmp(known_name, name) == 0) return function;
  }
  return nullptr;
}

namespace detail {

void LogStub(const char* name) { QEL_LOG_WARN(log::krnl, "{} STUB", name); }

void LogStub(const char* name, u32 result) {
  QEL_LOG_WARN(log::krnl, "{} STUB - returning {:#x}", name, result);
}

}  // namespace detail
}  // namespace qel::ppc
