#pragma once

#include <qel/platform/dynamic_library.h>
#include <qel/system/guest_records.h>
#include <qel/system/object_table.h>
#include <qel/system/xobject.h>
#include <qel/types.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

struct PPCContext;
namespace qel {
class Runtime;
}
namespace qel::filesystem {
class VirtualFileSystem;
}
namespace qel::runtime {
class FunctionDispatcher;
}
namespace qel::thread {
struct Fiber;
}

namespace qel::system {

class AchievementManager;
class KernelModule;
class UserModule;
class XEvent;
class XHostThread;
class XModule;
class XNotifyListener;
class XThread;
struct AchievementInfo;
namespace util {
class NativeList;
class XdbfGameData;
}  // namespace util
namespace xam {
class AppManager;
class ContentManager;
class UserProfile;
}  // namespace xam

// A guest callback for the termination of the title.
struct TerminateNotification {
  u32 guest_routine;
  u32 priority;
};

// One guest fiber; the registry's key is its context's guest address.
struct FiberInfo {
  thread::Fiber* host_fiber;  // null when there is none, or when its thread has ended
  u32 id;
  u32 context_address;
  u32 stack_base;
  u32 stack_limit;
  bool is_thread_fiber;
};

// The IRQL to restore after impersonating a DPC.
struct DPCImpersonationScope {
  u8 previous_irql;
};

// The emulated kernel: one per process, created by the runtime's set-up and reached through
// `kernel_state()`. The global critical region guards its registries; it is never held while
// a file is read or written, or while guest code or another library runs.
class KernelState {
 public:
  struct RecompiledModuleInfo {
    std::string pe_name;
    std::string guest_path;  // normalised
    std::string shared_lib_name;
  };

  explicit KernelState(Runtime* emulator);
  ~KernelState();
  KernelState(const KernelState&) = delete;
  KernelState& operator=(const KernelState&) = delete;

  static KernelState* shared();

  Runtime* emulator() const { return emulator_; }
  memory::Memory* memory() const { return memory_; }
  runtime::FunctionDispatcher* function_dispatcher() const { return dispatcher_; }
  filesystem::VirtualFileSystem* file_system() const { return file_system_; }
  util::ObjectTable* object_table() { return &object_table_; }
  util::NativeList* dpc_list() const { return dpc_list_.get(); }
  xam::AppManager* app_manager() const { return app_manager_.get(); }
  xam::ContentManager* content_manager() const { return content_manager_.get(); }
  xam::UserProfile* user_profile() const { return user_profile_.get(); }
  AchievementManager* achievements() const { return achievements_.get(); }
  bool is_terminating_title() const { return terminating_title_.load(std::memory_order_acquire); }
  // True once the title's threads are about to be terminated for good.
  bool is_shutting_down() const { return shutting_down_.load(std::memory_order_acquire); }

  // Guest addresses of the X_KERNEL_GLOBALS and of the process records in it.
  u32 GetKernelGuestGlobals() const { return guest_globals_; }
  u32 process_info_block_address() const { return guest_globals_; }
  u32 GetTitleProcess() const;
  u32 GetSystemProcess() const;
  u32 process_type() const;
  void set_process_type(u32 type);

  // Modules.
  bool RegisterUserModule(object_ref<UserModule> module);
  bool UnregisterUserModule(UserModule* module);
  bool IsKernelModule(std::string_view name) const;
  object_ref<KernelModule> GetKernelModule(std::string_view name) const;
  object_ref<XModule> GetModule(std::string_view name, bool user_only = false);
  object_ref<UserModule> GetExecutableModule() const;
  void SetExecutableModule(object_ref<UserModule> module);
  void LoadKernelModule(object_ref<KernelModule> module);
  object_ref<UserModule> LoadUserModule(std::string_view path, bool run_entry_point = true);
  void UnloadUserModule(const object_ref<UserModule>& module, bool run_entry_point = true);
  // Registers the host library that holds a guest library's recompiled functions.
  void RegisterRecompiledModule(const char* pe_name, const char* guest_path,
                                const char* shared_lib_name);
  std::optional<RecompiledModuleInfo> FindRecompiledModule(std::string_view guest_path) const;

  object_ref<XThread> PrepareModuleLaunch(object_ref<UserModule> module);
  object_ref<XThread> LaunchModule(object_ref<UserModule> module);

  // Threads. A thread is registered while it has an open handle, and executing while it has a host
  // thread.
  void RegisterThread(XThread* thread);
  void UnregisterThread(XThread* thread);
  object_ref<XThread> GetThreadByID(u32 thread_id);
  void OnThreadExecute(XThread* thread);
  void OnThreadExit(XThread* thread);
  // Asks the title's guest threads to exit at their next wait; a thread that never waits keeps
  // running after the timeout. Called on a guest thread, this first gives the others a moment to
  // finish their saves; then it terminates all of them, the caller included, and does not return.
  void TerminateTitle();
  // Gives the guest threads a moment to finish their saves, then terminates every one, even one
  // that never waits, and returns when all have exited. The host calls this before destroying
  // anything that guest code uses.
  void EndGuestThreads();

  // TLS slots. AllocateTLS returns 0xFFFFFFFF when none is free.
  [[nodiscard]] u32 AllocateTLS(PPCContext* context);
  void FreeTLS(PPCContext* context, u32 slot);

  // Fibers. A pointer stays valid until that fiber is unregistered.
  FiberInfo* LookupFiber(u32 fiber_address);
  void RegisterFiber(u32 fiber_address, const FiberInfo& info);
  void UnregisterFiber(u32 fiber_address);
  // Call before destroying a host fiber: the guest fibers that ran on it can no longer be resumed.
  void ForgetHostFiber(const thread::Fiber* host_fiber);
  const char* GetOrCreateFiberName(u32 fiber_id, const char* label);

  // Title data and achievements.
  u32 title_id() const;
  util::XdbfGameData title_xdbf() const;
  util::XdbfGameData module_xdbf(object_ref<UserModule> module) const;
  void SetLoadedAchievements(std::vector<AchievementInfo> achievements);
  u64 RegisterAchievementUnlockCallback(std::function<void(const AchievementInfo&)> callback);
  void UnlockAchievement(u32 id);
  bool IsAchievementUnlocked(u32 id) const;
  u64 GetAchievementUnlockTime(u32 id) const;
  std::vector<AchievementInfo> loaded_achievements() const;

  // Notifications. A listener unregisters when its last handle closes.
  void RegisterNotifyListener(XNotifyListener* listener);
  void UnregisterNotifyListener(XNotifyListener* listener);
  void BroadcastNotification(u32 id, u32 data);
  void RegisterTitleTerminateNotification(u32 routine, u32 priority);
  void RemoveTitleTerminateNotification(u32 routine);

  // Completion of a guest's XAM_OVERLAPPED record, at once or later on the dispatch thread.
  using Completion = std::function<u32(u32& extended_error, u32& length)>;
  using Callback = std::function<void()>;
  void CompleteOverlapped(u32 overlapped, u32 result);
  void CompleteOverlappedEx(u32 overlapped, u32 result, u32 extended_error, u32 length);
  void CompleteOverlappedImmediate(u32 overlapped, u32 result);
  void CompleteOverlappedImmediateEx(u32 overlapped, u32 result, u32 extended_error, u32 length);
  void CompleteOverlappedDeferred(Callback completion, u32 overlapped, u32 result,
                                  Callback pre = {}, Callback post = {});
  void CompleteOverlappedDeferredEx(Callback completion, u32 overlapped, u32 result,
                                    u32 extended_error, u32 length, Callback pre = {},
                                    Callback post = {});
  void CompleteOverlappedDeferred(std::function<u32()> completion, u32 overlapped,
                                  Callback pre = {}, Callback post = {});
  void CompleteOverlappedDeferredEx(Completion completion, u32 overlapped, Callback pre = {},
                                    Callback post = {});
  // An event that is set once the runtime has finished with the record of a deferred call. Null if
  // it has, or if the call is none of the runtime's.
  object_ref<XEvent> FindDeferredCall(u32 overlapped);

  DPCImpersonationScope BeginDPCImpersonation();
  void EndDPCImpersonation(const DPCImpersonationScope& scope);

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

 private:
  struct ModuleLibrary {
    const UserModule* module;
    platform::DynamicLibrary library;
  };
  struct DeferredCall {
    u32 overlapped;
    object_ref<XEvent> is_finished;
  };

  X_KERNEL_GLOBALS* guest_globals() const;
  void InitializeGuestGlobals();
  void InitializeProcess(u32 address, u8 type, u8 a, u8 b, u8 c);
  void SetProcessTLSVars(X_KPROCESS* process, u32 slot_count, u32 raw_data_address);
  void DescribeTitleProcess();
  void PublishExecutableModule();
  void DestroyFibers();
  void LoadAchievementsData();
  void SaveObjects(stream::ByteStream* stream, bool threads);

  void StartDispatchThread();
  void StopDispatchThread();
  int RunDispatchThread();
  // The oldest one.
  void FinishDeferredCall();

  std::vector<object_ref<XThread>> GetExecutingGuestThreads();
  void AwaitSaves();
  void TerminateGuestThreads();
  void SignalAllWaitableObjects();
  void WaitForThreadsToExit(const std::vector<object_ref<XThread>>& threads, u32 timeout_ms);

  std::string ResolveModulePath(std::string_view path) const;
  object_ref<UserModule> FindUserModule(std::string_view path) const;
  object_ref<UserModule> LoadNewUserModule(const std::string& path,
                                           const std::optional<RecompiledModuleInfo>& info);
  bool BindRecompiledModule(const RecompiledModuleInfo& info, const UserModule& module);
  bool RunLibraryEntryPoint(const UserModule& module, bool attach);

  Runtime* const emulator_;
  memory::Memory* const memory_;
  runtime::FunctionDispatcher* const dispatcher_;
  filesystem::VirtualFileSystem* const file_system_;
  std::unique_ptr<xam::AppManager> app_manager_;
  std::unique_ptr<xam::ContentManager> content_manager_;
  std::unique_ptr<xam::UserProfile> user_profile_;
  std::unique_ptr<AchievementManager> achievements_;
  std::unique_ptr<util::NativeList> dpc_list_;
  u32 guest_globals_ = 0;

  // Everything below is guarded by the global critical region unless noted otherwise.
  util::ObjectTable object_table_;
  std::unordered_map<u32, XThread*> threads_by_id_;
  std::unordered_set<XThread*> executing_threads_;  // their host threads hold references
  std::vector<object_ref<XNotifyListener>> notify_listeners_;
  bool startup_notified_ = false;
  std::vector<TerminateNotification> terminate_notifications_;
  std::unordered_map<u32, FiberInfo> fibers_;

  object_ref<UserModule> executable_module_;              // set before the title's threads start
  std::vector<object_ref<KernelModule>> kernel_modules_;  // fixed once the runtime is set up
  std::vector<object_ref<UserModule>> user_modules_;
  std::unordered_set<std::string> loading_modules_;
  std::vector<RecompiledModuleInfo> recompiled_modules_;
  std::unordered_map<std::string, ModuleLibrary> module_libraries_;  // by guest path
  // Libraries of modules that were unloaded: threads may still return through their code.
  std::vector<platform::DynamicLibrary> retired_module_libraries_;

  std::atomic<bool> terminating_title_{false};
  std::atomic<bool> shutting_down_{false};
  std::atomic<bool> title_ends_threads_{false};  // one of the title's threads ends the others
  std::atomic<bool> dispatch_running_{false};
  object_ref<XHostThread> dispatch_thread_;
  std::condition_variable_any dispatch_wake_;
  std::list<std::function<void()>> dispatch_queue_;
  std::vector<DeferredCall> deferred_calls_;  // in the order of their completion

  std::mutex fiber_names_mutex_;
  std::unordered_map<u32, std::string> fiber_names_;  // guarded by fiber_names_mutex_
};

KernelState* kernel_state();

}  // namespace qel::system
