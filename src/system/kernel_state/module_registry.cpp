/*
 * Loads, finds and unloads guest modules and ties each to the host library with its recompiled
 * code. Loading resolves the path, looks for the module under that path and by its host file,
 * reads it, binds its library, registers it and may run its entry point. Unloading goes the other
 * way. The lists are shared between threads and changed under the global critical region, which is
 * released while files are read, libraries are loaded and guest code runs; entries made beforehand
 * reserve the path meanwhile.
 */
#include <qel/filesystem/entry.h>
#include <qel/filesystem/vfs.h>
#include <qel/image_info.h>
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/string/utf8.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/kernel_module.h>
#include <qel/system/kernel_state.h>
#include <qel/system/user_module.h>
#include <qel/system/xex_module.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <filesystem>
#include <optional>
#include <vector>

// The module registry of the kernel state. It matches guest libraries with the host libraries that
// contain their recompiled functions.

namespace qel::system {
namespace {

using thread::global_critical_region;

using RegisterFunctions = void(runtime::IModuleRegistrar* registrar);
using GetImageInfo = const PPCImageInfo*();

// The image description of the host library, or null if the library does not belong to the module.
const PPCImageInfo* FindMatchingImage(const platform::DynamicLibrary& library,
                                      const KernelState::RecompiledModuleInfo& info,
                                      const runtime::Module& image) {
  // Both symbols are checked here, so LoadFunctions can fetch QelModule_Register later without a
  // check of its own.
  for (const char* name : {"QelModule_Register", "QelModule_GetImageInfo"}) {
    if (library.GetRawSymbol(name)) continue;
    QEL_LOG_ERROR(log::sys, "{} not found in '{}'", name, info.shared_lib_name);
    return nullptr;
  }
  const PPCImageInfo* host = library.GetSymbol<GetImageInfo*>("QelModule_GetImageInfo")();
  if (!host) {
    QEL_LOG_ERROR(log::sys, "QelModule_GetImageInfo returned null for '{}'", info.shared_lib_name);
    return nullptr;
  }
  // The function table is laid out from the library's addresses, so base and size must both equal
  // those of the loaded image.
  if (host->image_base != image.base_address() || host->image_size != image.image_size()) {
    QEL_LOG_ERROR(log::sys,
                  "Recompiled module '{}' layout does not match loaded XEX (DLL "
                  "image={:08X}-{:08X}, XEX image={:08X}-{:08X})",
                  info.pe_name, host->image_base, host->image_base + host->image_size,
                  image.base_address(), image.base_address() + image.image_size());
    return nullptr;
  }
  if (!image.IsSourceOf(*host)) {
    QEL_LOG_ERROR(log::sys,
                  "'{}' was built from another version of '{}'. Run \"qelvane codegen\" in the "
                  "game's project and build it again",
                  info.shared_lib_name, info.pe_name);
    return nullptr;
  }
  return host;
}

// Fills the dispatcher with the library's functions.
bool LoadFunctions(runtime::FunctionDispatcher* dispatcher, platform::DynamicLibrary& library,
                   const KernelState::RecompiledModuleInfo& info, const runtime::Module& image) {
  if (!library.Load(info.shared_lib_name)) {
    QEL_LOG_ERROR(log::sys, "Failed to load shared library for module '{}'", info.pe_name);
    return false;
  }
  const PPCImageInfo* host = FindMatchingImage(library, info, image);
  if (!host) return false;
  // The table for the module's range has to exist before RegisterModule fills it.
  if (!dispatcher->InitializeFunctionTable(host->code_base, host->code_size, host->image_base,
                                           host->image_size, false)) {
    QEL_LOG_ERROR(log::sys, "InitializeFunctionTable failed for module '{}'", info.pe_name);
    return false;
  }
  // The guest path is also the key in module_libraries_, and UnloadUserModule passes that key to
  // UnregisterModule. The two must stay the same.
  dispatcher->RegisterModule(info.guest_path, host->code_base,
                             library.GetSymbol<RegisterFunctions*>("QelModule_Register"));
  return true;
}

// Identifies the host file behind a guest path, so that one file reached by two paths can be
// recognized.
std::optional<UserModule::HostFile> FindHostFile(filesystem::VirtualFileSystem& file_system,
                                                 std::string_view path) {
  std::filesystem::path host_path;
  {
    // The entry is used only under the lock. Its host path is copied out, and the file itself is
    // looked at after the lock is released.
    const auto lock = global_critical_region::Acquire();
    if (const filesystem::Entry* entry = file_system.ResolvePath(path)) {
      host_path = entry->host_path();
    }
  }
  return UserModule::HostFile::At(host_path);
}

// The module of that file, under whatever path it was loaded.
object_ref<UserModule> FindModuleOf(const std::vector<object_ref<UserModule>>& modules,
                                    const std::optional<UserModule::HostFile>& file) {
  // Two empty optionals compare equal, so an unknown file must not reach the search, where it
  // could match a module that has no host file either.
  if (!file) return nullptr;
  const auto found = std::ranges::find(
      modules, file, [](const auto& module) -> const auto& { return module->host_file(); });
  return found == modules.end() ? nullptr : *found;
}

}  // namespace

bool KernelState::IsKernelModule(std::string_view name) const {
  return GetKernelModule(name).get() != nullptr;
}

object_ref<KernelModule> KernelState::GetKernelModule(std::string_view name) const {
  // No kernel module answers to an empty name. In GetModule an empty name means the executable.
  if (name.empty()) return nullptr;
  const auto found = std::ranges::find_if(
      kernel_modules_,
      [&](const object_ref<KernelModule>& module) { return module->Matches(name); });
  return found == kernel_modules_.end() ? nullptr : *found;
}

void KernelState::LoadKernelModule(object_ref<KernelModule> module) {
  const auto lock = global_critical_region::Acquire();
  kernel_modules_.push_back(std::move(module));
}

// Looks among the kernel modules first unless user_only is set, then at the executable, then at
// the user modules by name, and last by host file. It loads nothing, and null means not found.
object_ref<XModule> KernelState::GetModule(std::string_view name, bool user_only) {
  if (name.empty()) return GetExecutableModule();
  // Titles use it to detect whether they run on a PC.
  if (string::utf8_equal_case(name, "kernel32.dll")) return nullptr;
  if (!user_only) {
    if (object_ref<KernelModule> module = GetKernelModule(name)) return module;
  }
  const bool is_path = name.find_first_of(":\\/") != name.npos;
  auto lock = global_critical_region::Acquire();
  // Only a path is resolved. A bare name is matched as it stands, and so is a path that leads
  // nowhere.
  const filesystem::Entry* entry = is_path ? file_system_->ResolvePath(name) : nullptr;
  const std::string path(entry ? entry->absolute_path() : name);
  if (executable_module_ && executable_module_->Matches(path)) return executable_module_;
  const auto found = std::ranges::find_if(
      user_modules_, [&](const object_ref<UserModule>& module) { return module->Matches(path); });
  if (found != user_modules_.end()) return *found;
  // The search by host file needs a path, so a bare name ends here.
  if (!is_path) return nullptr;
  // FindHostFile takes the lock itself and means to look at the host file without it.
  lock.unlock();
  const auto host_file = FindHostFile(*file_system_, name);
  lock.lock();
  // Other threads may have changed the list while the lock was free. This search runs on the list
  // as it is now.
  return FindModuleOf(user_modules_, host_file);
}

// Compares the full path exactly and takes no lock. The callers here hold the region, and must
// keep it for as long as they act on the result.
object_ref<UserModule> KernelState::FindUserModule(std::string_view path) const {
  const auto found = std::ranges::find(
      user_modules_, path, [](const auto& module) -> std::string_view { return module->path(); });
  return found == user_modules_.end() ? nullptr : *found;
}

// The check and the insertion share one lock, so a path is registered at most once. False means
// that the path was taken and the list is unchanged.
bool KernelState::RegisterUserModule(object_ref<UserModule> module) {
  const auto lock = global_critical_region::Acquire();
  if (FindUserModule(module->path())) return false;
  user_modules_.push_back(std::move(module));
  return true;
}

// Goes by the module's path. The reference keeps the module alive while it is erased from the
// list.
bool KernelState::UnregisterUserModule(UserModule* module) {
  const auto lock = global_critical_region::Acquire();
  const object_ref<UserModule> registered = FindUserModule(module->path());
  if (registered) std::erase(user_modules_, registered);
  return registered.get() != nullptr;
}

// Stores a description that LoadUserModule looks up later; no library is loaded yet. The guest
// path is normalized here because FindRecompiledModule compares normalized paths. For a duplicate
// path the first registration stays.
void KernelState::RegisterRecompiledModule(const char* pe_name, const char* guest_path,
                                           const char* shared_lib_name) {
  // Building a std::string from a null pointer is undefined, so null becomes an empty text. An
  // empty library name later makes LoadNewUserModule skip the binding.
  const auto text = [](const char* value) { return std::string(value ? value : ""); };
  RecompiledModuleInfo info = {text(pe_name), NormalizeGuestPath(text(guest_path)),
                               text(shared_lib_name)};
  const auto lock = global_critical_region::Acquire();
  const auto known =
      std::ranges::find(recompiled_modules_, info.guest_path, &RecompiledModuleInfo::guest_path);
  if (known != recompiled_modules_.end()) {
    QEL_LOG_ERROR(log::sys,
                  "RegisterRecompiledModule: duplicate guest_path '{}' (existing pe='{}', new "
                  "pe='{}')",
                  info.guest_path, known->pe_name, info.pe_name);
    return;
  }
  QEL_LOG_DEBUG(log::sys, "Registered recompiled module: pe='{}' guest='{}' lib='{}'", info.pe_name,
                info.guest_path, info.shared_lib_name);
  recompiled_modules_.push_back(std::move(info));
}

// Recompiled modules are registered under a path relative to the device's root, so the look-up uses
// that path whatever device or link `guest_path` names.
std::optional<KernelState::RecompiledModuleInfo> KernelState::FindRecompiledModule(
    std::string_view guest_path) const {
  const auto lock = global_critical_region::Acquire();
  const filesystem::Entry* entry = file_system_->ResolvePath(guest_path);
  const std::string path = NormalizeGuestPath(entry ? entry->path() : guest_path);
  const auto found =
      std::ranges::find(recompiled_modules_, path, &RecompiledModuleInfo::guest_path);
  if (found == recompiled_modules_.end()) return std::nullopt;
  // Returned as a copy, so the caller can use it after the lock is released and the list has
  // changed.
  return *found;
}

// The full path of the module to load. A bare name means a library in the executable's folder.
std::string KernelState::ResolveModulePath(std::string_view path) const {
  std::string full_path(path);
  // Only a backslash makes it a path here. With an executable in "\Device\Disc\game", the name
  // "lib.xex" leads to that folder. Before an executable is set, the name is used as given.
  if (path.find('\\') == path.npos && executable_module_) {
    const std::string folder = string::utf8_find_base_path(executable_module_->path(), '\\');
    full_path = string::utf8_join_paths(folder, path, '\\');
  }
  const auto lock = global_critical_region::Acquire();
  const filesystem::Entry* entry = file_system_->ResolvePath(full_path);
  // The absolute path of the entry makes different links to one file yield the same text. A path
  // that cannot be resolved is returned without an error.
  return entry ? entry->absolute_path() : full_path;
}

// Returns the module if it is already loaded, without running its entry point again. Null means
// that loading failed, that another thread is loading the same path, or that the entry point
// refused.
object_ref<UserModule> KernelState::LoadUserModule(std::string_view path, bool run_entry_point) {
  const std::string module_path = ResolveModulePath(path);
  const auto host_file = FindHostFile(*file_system_, module_path);
  {
    const auto lock = global_critical_region::Acquire();
    if (object_ref<UserModule> loaded = FindUserModule(module_path)) return loaded;
    // Catches a file that was loaded under a different path.
    if (object_ref<UserModule> loaded = FindModuleOf(user_modules_, host_file)) return loaded;
    // The look-ups and this insertion share one lock, so two threads cannot both start on the same
    // path. The second one does not wait and gets null.
    if (!loading_modules_.insert(module_path).second) {
      QEL_LOG_WARN(log::sys, "LoadUserModule: '{}' already being loaded by another thread",
                   module_path);
      return nullptr;
    }
  }
  // Before the file is read: the title may close the package meanwhile, and then the path leads
  // nowhere.
  const auto recompiled = FindRecompiledModule(module_path);
  object_ref<UserModule> module = LoadNewUserModule(module_path, recompiled);
  {
    const auto lock = global_critical_region::Acquire();
    // Erased after success and failure alike, so a failed load can be tried again. A loaded module
    // is already registered by now, which leaves no gap in which another thread finds neither
    // entry.
    loading_modules_.erase(module_path);
  }
  if (!module || !run_entry_point) return module;
  if (!recompiled) {
    QEL_LOG_WARN(log::sys,
                 "'{}' was not recompiled. If the game calls it, add it with 'qelvane init module'",
                 module_path);
  }
  // Runs without the lock, since guest code may take long or load modules itself.
  if (RunLibraryEntryPoint(*module, true)) return module;
  QEL_LOG_ERROR(log::sys, "DllMain(DLL_PROCESS_ATTACH) returned FALSE for '{}'; rolling back load",
                module->name());
  // The library refused to attach, so it is not told to detach.
  UnloadUserModule(module, false);
  return nullptr;
}

// Reads the module, binds its library if one is registered, and registers the module last, so that
// others cannot find it before its functions are in place. On failure the handle is released and
// nothing stays registered.
object_ref<UserModule> KernelState::LoadNewUserModule(
    const std::string& path, const std::optional<RecompiledModuleInfo>& info) {
  auto module = make_object<UserModule>(this);
  bool loaded = !status::Failed(module->LoadFromFile(path));
  if (loaded && info && !info->shared_lib_name.empty()) {
    loaded = BindRecompiledModule(*info, *module);
  }
  if (!loaded) {
    module->ReleaseHandle();
    return nullptr;
  }
  RegisterUserModule(module);
  return module;
}

// Works in two locked steps with the slow loading between them. The first reserves the guest path
// with an empty entry, and the second fills that entry or removes it.
bool KernelState::BindRecompiledModule(const RecompiledModuleInfo& info, const UserModule& module) {
  {
    const auto lock = global_critical_region::Acquire();
    // Fails when the path is loaded or is being loaded, so the function table is not set up twice
    // for it.
    if (!module_libraries_.try_emplace(info.guest_path).second) {
      QEL_LOG_ERROR(log::sys, "Recompiled module '{}' already loaded; refusing duplicate load",
                    info.guest_path);
      return false;
    }
  }
  platform::DynamicLibrary library;
  const bool bound = LoadFunctions(dispatcher_, library, info, *module.module());
  const auto lock = global_critical_region::Acquire();
  if (bound) {
    // The module's address is kept so that UnloadUserModule can find the entry without a path.
    module_libraries_[info.guest_path] = {&module, std::move(library)};
  } else {
    // Frees the path again, so that a later attempt is not refused as a duplicate.
    module_libraries_.erase(info.guest_path);
  }
  return bound;
}

// Tells a library that it was loaded or will be unloaded. False when it refuses.
bool KernelState::RunLibraryEntryPoint(const UserModule& module, bool attach) {
  // A module without an entry point has nothing to refuse, so it counts as accepted. The same goes
  // for a call from outside a guest thread, where there is no context to run it in.
  if (!module.is_dll_module() || !module.entry_point()) return true;
  const XThread* thread = XThread::GetCurrentThread();
  if (!thread) {
    QEL_LOG_WARN(log::sys, "DllMain({}) skipped for '{}': not on a guest thread",
                 attach ? "DLL_PROCESS_ATTACH" : "DLL_PROCESS_DETACH", module.name());
    return true;
  }
  // The arguments of DllMain: handle, reason and reserved. `attach` converts to 1 or 0, the values
  // of DLL_PROCESS_ATTACH and DLL_PROCESS_DETACH.
  const u64 arguments[] = {module.hmodule_ptr(), attach, 0};
  // The guest returns a 32-bit BOOL, so the upper half of the result is ignored: 0x100000000
  // counts as FALSE.
  return static_cast<u32>(dispatcher_->Execute(thread->thread_state(), module.entry_point(),
                                               arguments, std::size(arguments))) != 0;
}

// Undoes a load. The caller's reference keeps the module alive throughout, even when the list held
// the last other one.
void KernelState::UnloadUserModule(const object_ref<UserModule>& module, bool run_entry_point) {
  // Runs before the lock is taken and while the module's functions are still registered. A refusal
  // to detach is ignored.
  if (run_entry_point) RunLibraryEntryPoint(*module, false);
  // UnregisterUserModule enters the region again while it is held here, which relies on it being
  // recursive.
  const auto lock = global_critical_region::Acquire();
  // Not by the module's path, which leads nowhere once the title has closed the package around it.
  const auto library = std::ranges::find_if(
      module_libraries_, [&](const auto& loaded) { return loaded.second.module == module.get(); });
  if (library != module_libraries_.end()) {
    // Gives the range of the module's thunks, if it had one. The kernel modules must drop the
    // thunks they cached there, as the range no longer belongs to the module.
    if (const auto thunks = dispatcher_->UnregisterModule(library->first)) {
      for (const object_ref<KernelModule>& kernel_module : kernel_modules_) {
        kernel_module->InvalidateThunkCacheInRange(thunks->first, thunks->second);
      }
    }
    // The library is kept and not closed, so host code that is still running in it or points into
    // it stays mapped. It has to be moved out before the entry is erased.
    retired_module_libraries_.push_back(std::move(library->second.library));
    module_libraries_.erase(library);
  }
  // The handle is released only if the module was registered, so unloading it a second time logs
  // an error and does not release it twice.
  if (UnregisterUserModule(module.get())) {
    module->ReleaseHandle();
  } else {
    QEL_LOG_ERROR(log::sys, "UnloadUserModule: module '{}' not found in user_modules_",
                  module->path());
  }
}

}  // namespace qel::system
