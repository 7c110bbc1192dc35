/*
 * Gives guest code the addresses of exports that the host implements. An ordinal is looked up in
 * the export table under the module's name: a variable yields its stored address, and a function
 * yields a guest thunk that leads to a host function. Thunks are cached for each calling module
 * and ordinal, and the mutex guards that cache. InvalidateThunkCacheInRange forgets thunks by
 * address, after which the next lookup allocates new ones.
 */
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/string/utf8.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/kernel_module.h>
#include <qel/system/kernel_state.h>

#include <utility>

namespace qel::system {

KernelModule::KernelModule(KernelState* kernel_state, std::string_view path)
    : XModule(kernel_state, ModuleType::kKernelModule),
      export_resolver_(kernel_state->function_dispatcher()->export_resolver()),
      path_(path),
      name_(string::utf8_find_base_name_from_path(path, '\\')) {
  set_host_object(true);
}

u32 KernelModule::GetProcAddressByOrdinal(u16 ordinal, u32 caller_address) {
  const runtime::Export* exported = export_resolver_->GetExportByOrdinal(name_, ordinal);
  if (!exported) {
    QEL_LOG_DEBUG(log::sys, "GetProcAddressByOrdinal: ordinal {:04X} not found in {}", ordinal,
                  name_);
    return 0;
  }
  if (exported->type == runtime::Export::Type::kVariable) {
    QEL_LOG_DEBUG(log::sys, "GetProcAddressByOrdinal: {} ({:04X}) -> variable at {:08X}",
                  exported->name, ordinal, exported->value);
    return static_cast<u32>(exported->value);
  }
  return GetThunk(*exported, caller_address);
}

// Each calling module gets a thunk in its own thunk range, because its generated code checks only
// that range before it calls the dispatcher.
u32 KernelModule::GetThunk(const runtime::Export& function, u32 caller_address) {
  runtime::FunctionDispatcher* dispatcher = kernel_state()->function_dispatcher();
  // The ordinal takes the low 16 bits and the caller's base the bits above. Base 0x82000000 and
  // ordinal 0x1B give 0x82000000001B.
  const u64 key =
      u64{dispatcher->FindCallerModuleBase(caller_address)} << 16 | u64{function.ordinal};
  // Held from the lookup to the insertion, so that two threads that ask for the same function
  // cannot both allocate a thunk.
  const std::lock_guard lock(thunks_mutex_);
  if (const auto known = thunks_.find(key); known != thunks_.end()) {
    QEL_LOG_DEBUG(log::sys, "GetProcAddressByOrdinal: {} ({:04X}) in {} -> cached thunk {:08X}",
                  function.name, function.ordinal, name_, known->second);
    return known->second;
  }
  const std::string wrapper = std::string("__imp__") + function.name;
  QEL_LOG_DEBUG(log::sys, "GetProcAddressByOrdinal: searching registry for '{}'", wrapper);
  // Host functions are found by the export's name with the prefix __imp__, not by ordinal.
  PPCFunc* host_function = ppc::FindPPCFuncByName(wrapper.c_str());
  const u32 thunk = host_function ? dispatcher->AllocateThunk(host_function, caller_address) : 0;
  // Failures are not cached, so a later call searches again and repeats the warning.
  if (thunk) {
    thunks_.emplace(key, thunk);
    QEL_LOG_DEBUG(log::sys, "GetProcAddressByOrdinal: {} ({:04X}) in {} -> thunk at {:08X}",
                  function.name, function.ordinal, name_, thunk);
  } else {
    QEL_LOG_WARN(log::sys,
                 "GetProcAddressByOrdinal: function {} ({:04X}) in {} - no native implementation",
                 function.name, function.ordinal, name_);
  }
  return thunk;
}

u32 KernelModule::GetProcAddressByName(std::string_view) {
  QEL_LOG_ERROR(log::sys, "KernelModule::GetProcAddressByName not implemented");
  return 0;
}

// The end is exclusive: a thunk at start is forgotten, one at end is kept.
void KernelModule::InvalidateThunkCacheInRange(u32 start, u32 end) {
  const std::lock_guard lock(thunks_mutex_);
  std::erase_if(thunks_,
                [=](const auto& entry) { return entry.second >= start && entry.second < end; });
}

}  // namespace qel::system
