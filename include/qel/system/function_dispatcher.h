#pragma once

#include <qel/ppc/context.h>
#include <qel/types.h>

#include <cstddef>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace qel::memory {
class Memory;
}  // namespace qel::memory

namespace qel::runtime {

class ExportResolver;
class ThreadState;

// Receives a module's functions, one call each, from its generated registration code.
class IModuleRegistrar {
 public:
  virtual bool SetFunction(u32 guest_address, PPCFunc* function) = 0;

 protected:
  ~IModuleRegistrar() = default;
};

// Maps callable guest addresses to host functions, and calls guest functions from the host.
//
// Each module has a dispatch table in guest memory after its image, with one slot for every
// instruction address of its code. Generated code reads the tables without a lock: its own module's
// directly, and those of the others through ResolveIndirectFunction. The code's addresses are
// followed by reserved ones, the thunks, through which guest code calls host functions that are
// resolved at run time, and functions of other modules.
//
// mutex_ guards everything here. It is recursive because a module registers its functions while it
// is held, and it is never held while guest code runs.
class FunctionDispatcher final : public IModuleRegistrar {
 public:
  // Generated code depends on this size.
  static constexpr u32 kThunkReserveSize = 0x10000;
  // What calls of an address without a function return.
  static constexpr u64 kNotExecuted = 0xDEADBABE;

  // The memory is initialised already.
  FunctionDispatcher(memory::Memory* memory, ExportResolver* export_resolver);
  ~FunctionDispatcher();
  FunctionDispatcher(const FunctionDispatcher&) = delete;
  FunctionDispatcher& operator=(const FunctionDispatcher&) = delete;

  // The instance for indirect calls of generated code: the latest one, or null.
  static FunctionDispatcher* instance() { return instance_; }

  memory::Memory* memory() const { return memory_; }
  ExportResolver* export_resolver() const { return export_resolver_; }

  // Makes room for a module's functions. One module, the executable, is the entry point.
  [[nodiscard]] bool InitializeFunctionTable(u32 code_base, u32 code_size, u32 image_base,
                                             u32 image_size, bool is_entrypoint);

  // An address inside a module's image but outside its code is callable too, though only through
  // GetFunction.
  bool SetFunction(u32 guest_address, PPCFunc* function) override;
  PPCFunc* GetFunction(u32 guest_address);

  // Names the guest function that the calling thread is in, for messages about what it did wrong.
  static std::string NameRunningFunction();

  // For the message about a call of an address without a function: what the user can do.
  std::string AdviseOnMissingFunction(u32 guest_address);
  // What to add to that if guest code has jumped there.
  std::string AdviseOnMissingCase(u32 guest_address);

  // Gives the function a guest address of its own in the module that holds `caller_address`, or in
  // the executable for 0. Returns 0 when there is none left. The address lives as long as the
  // module.
  [[nodiscard]] u32 AllocateThunk(PPCFunc* function, u32 caller_address);

  // The thunk through which the module that holds `caller_address` calls another module's function.
  // It follows the function when that module is unloaded and loaded again. Returns 0 when there is
  // none left.
  [[nodiscard]] u32 GetThunkOf(u32 function_address, u32 caller_address);

  // The code base of the module whose code or thunks include the address, or 0.
  u32 FindCallerModuleBase(u32 guest_address);

  // Runs a module's registration code and remembers what it set under the name, replacing an
  // earlier batch.
  void RegisterModule(const std::string& module_name, u32 code_base,
                      const std::function<void(IModuleRegistrar*)>& register_functions);

  // Removes the module's functions, thunks and table. Returns the range of its allocated thunks as
  // first and end; caches of thunk addresses must be invalidated.
  std::optional<std::pair<u32, u32>> UnregisterModule(const std::string& module_name);

  // Calls a guest function on the given thread state and returns r3.
  u64 Execute(ThreadState* state, u32 guest_address, const u64* args, std::size_t arg_count);

  // The same as an interruption of guest code on that state, whose registers are restored.
  u64 ExecuteTrap(ThreadState* state, u32 guest_address, const u64* args, std::size_t arg_count);

  // The same for device interrupts: no other interrupt runs meanwhile, nor anything else under the
  // global critical region, except while the function waits for a spin lock. Takes up to five
  // arguments.
  u64 ExecuteInterrupt(ThreadState* state, u32 guest_address, const u64* args,
                       std::size_t arg_count);

 private:
  struct ModuleTableInfo {
    u32 code_base;
    u32 code_size;
    u32 image_base;
    u32 image_size;
    u32 next_thunk;
    u32 thunk_end;
    // Those for functions of other modules, by the function's address.
    std::unordered_map<u32, u32> thunks{};
  };

  struct ModuleRegistration {
    u32 code_base;
    std::vector<u32> addresses;
  };

  // These expect mutex_ to be held.
  ModuleTableInfo* FindModuleByAddress(u32 guest_address);
  // The labels of the running function's switch that leads to this one, as the recompiler's
  // configuration takes them, or nothing.
  std::string ListSwitchLabels(u32 label);
  ModuleTableInfo* FindThunkModule(u32 caller_address);
  bool IsThunk(u32 guest_address) const;
  bool LiesInImage(u32 guest_address) const;
  void ForgetFunction(u32 guest_address);
  // After modules have come or gone: binds the thunks to what is at their functions' addresses now.
  void UpdateThunks();

  PPCFunc* FindForExecute(u32 guest_address);

  // The guest function that the calling thread is in, or 0 in host code.
  static u32 FindRunningFunction();

  static FunctionDispatcher* instance_;

  memory::Memory* const memory_;
  ExportResolver* const export_resolver_;

  std::unordered_map<u32, PPCFunc*> functions_;
  std::vector<ModuleTableInfo> module_tables_;
  u32 entrypoint_code_base_ = 0;
  // Records the addresses that the current registration sets; null between registrations.
  std::vector<u32>* recorded_addresses_ = nullptr;
  std::unordered_map<std::string, ModuleRegistration> registrations_;
  std::recursive_mutex mutex_;
};

// Reports an indirect call to an address without a function and ends the process.
void InvalidFunctionTrap(PPCContext& ctx, u8* base);

PPCFunc* ResolveIndirectFunction(u32 guest_address);

}  // namespace qel::runtime
