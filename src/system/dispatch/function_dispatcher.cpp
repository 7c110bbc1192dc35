/*
 * Maps guest code addresses to host functions, for calls within and between recompiled modules. A
 * module first gets its table from InitializeFunctionTable, then RegisterModule runs a callback
 * whose SetFunction calls are recorded, so that UnregisterModule can take them back. Functions
 * live in functions_ and, for addresses in a module's code or thunk range, also in guest memory's
 * table, which ResolveIndirectFunction tries first. Thunks are extra guest addresses after a
 * module's code that lead to functions, possibly of other modules. One mutex guards this state;
 * methods call each other while holding it, so it has to be recursive.
 */
#include <fmt/ranges.h>
#include <qel/logging.h>
#include <qel/platform/exception_handler.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/mmio_handler.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>
#include <qel/thread/host_code.h>
#include <unwind.h>

#include <algorithm>

#include "system/dispatch/switch_labels.h"

namespace qel::runtime {
namespace {

// Half-open, and wide enough for a range that ends with the address space.
struct Range {
  u64 begin;
  u64 end;

  bool Contains(u64 address) const { return address >= begin && address < end; }
  bool Overlaps(const Range& other) const { return begin < other.end && other.begin < end; }
};

// The table has eight bytes for every instruction of the code and of the thunk reserve.
Range ImageWithTable(u32 image_base, u32 image_size, u32 code_size) {
  // An instruction is four bytes, so eight table bytes for each make two per code byte: 0x1000
  // bytes of code need 0x2000 of table. The sum is widened first so that it can't wrap at 32 bits.
  const u64 table_size = (u64{code_size} + FunctionDispatcher::kThunkReserveSize) * 2;
  return {image_base, u64{image_base} + image_size + table_size};
}

Range CodeWithThunks(u32 code_base, u32 code_size) {
  return {code_base, u64{code_base} + code_size + FunctionDispatcher::kThunkReserveSize};
}

// An export sees a null guest pointer as a null host pointer, which is outside guest memory.
bool DescribeNullAccess(arch::Exception* exception, void*) {
  // Covers more than address 0, because reading a field through a null pointer faults at the
  // field's offset, such as 0x20.
  constexpr u64 kNullRegionSize = 0x10000;
  ThreadState* const state = ThreadState::Get();
  if (state && exception->code() == arch::Exception::Code::kAccessViolation &&
      exception->fault_address() < kNullRegionSize) {
    exception->set_description(
        fmt::format("Null pointer access in a call from guest thread {}, link register 0x{:08X}",
                    state->thread_id(), static_cast<u32>(state->context()->lr)));
  }
  return false;
}

}  // namespace

FunctionDispatcher* FunctionDispatcher::instance_ = nullptr;

FunctionDispatcher::FunctionDispatcher(memory::Memory* memory, ExportResolver* export_resolver)
    : memory_(memory), export_resolver_(export_resolver) {
  instance_ = this;
  if (auto* handler = MMIOHandler::global_handler()) handler->set_code_namer(NameRunningFunction);
  arch::ExceptionHandler::Install(DescribeNullAccess, this);
}

FunctionDispatcher::~FunctionDispatcher() {
  arch::ExceptionHandler::Uninstall(DescribeNullAccess, this);
  if (auto* handler = MMIOHandler::global_handler()) handler->set_code_namer(nullptr);
  // A dispatcher constructed later has replaced instance_, and must not lose it when an earlier
  // one goes.
  if (instance_ == this) instance_ = nullptr;
}

bool FunctionDispatcher::InitializeFunctionTable(u32 code_base, u32 code_size, u32 image_base,
                                                 u32 image_size, bool is_entrypoint) {
  const std::lock_guard lock(mutex_);
  if (is_entrypoint && entrypoint_code_base_) {
    QEL_LOG_ERROR(log::core, "InitializeFunctionTable: entrypoint already registered at {:08X}",
                  entrypoint_code_base_);
    return false;
  }

  // Image and code are compared separately with those of each known module, including the table
  // behind the image and the thunk reserve behind the code. FindModuleByAddress relies on the code
  // ranges being disjoint.
  const Range image = ImageWithTable(image_base, image_size, code_size);
  const Range code = CodeWithThunks(code_base, code_size);
  for (const ModuleTableInfo& other : module_tables_) {
    const Range other_image = ImageWithTable(other.image_base, other.image_size, other.code_size);
    if (image.Overlaps(other_image)) {
      QEL_LOG_ERROR(log::core,
                    "Module image range [{:08X}, {:08X}) overlaps existing [{:08X}, {:08X})",
                    image.begin, image.end, other_image.begin, other_image.end);
      return false;
    }
    const Range other_code = CodeWithThunks(other.code_base, other.code_size);
    if (code.Overlaps(other_code)) {
      QEL_LOG_ERROR(log::core,
                    "Module code range [{:08X}, {:08X}) overlaps existing [{:08X}, {:08X})",
                    code.begin, code.end, other_code.begin, other_code.end);
      return false;
    }
  }

  // Comes before the module is recorded, so a failure leaves no entry in module_tables_ without a
  // table in guest memory.
  if (!memory_->InitializeFunctionTable(code_base, code_size, image_base, image_size)) {
    QEL_LOG_ERROR(log::core, "Failed to initialize guest memory function table");
    return false;
  }
  const u32 code_end = code_base + code_size;
  // Thunks start right behind the code. For code at 0x82000000 of size 0x1000, the first is at
  // 0x82001000 and the next at 0x82001004.
  module_tables_.push_back(
      {code_base, code_size, image_base, image_size, code_end, code_end + kThunkReserveSize});
  if (is_entrypoint) entrypoint_code_base_ = code_base;
  QEL_LOG_INFO(log::core,
               "Function table initialized for module: code={:08X}-{:08X}, image={:08X}-{:08X}",
               code_base, code_end, image_base, image_base + image_size);
  return true;
}

bool FunctionDispatcher::SetFunction(u32 guest_address, PPCFunc* function) {
  const std::lock_guard lock(mutex_);
  // Addresses in the code or thunk range go into guest memory's table as well. Those elsewhere in
  // the image are kept in functions_ alone, where only GetFunction finds them.
  if (FindModuleByAddress(guest_address)) {
    if (!memory_->SetFunction(guest_address, function)) {
      QEL_LOG_ERROR(log::core,
                    "SetFunction: dispatcher / Memory module-table state out of sync at {:08X}",
                    guest_address);
      return false;
    }
  } else if (!LiesInImage(guest_address)) {
    QEL_LOG_ERROR(log::core, "SetFunction: address {:08X} outside all registered module ranges",
                  guest_address);
    return false;
  }
  functions_[guest_address] = function;
  // Set only while RegisterModule runs its callback. Thunks allocated during that time are
  // recorded too.
  if (recorded_addresses_) recorded_addresses_->push_back(guest_address);
  return true;
}

PPCFunc* FunctionDispatcher::GetFunction(u32 guest_address) {
  const std::lock_guard lock(mutex_);
  const auto found = functions_.find(guest_address);
  return found == functions_.end() ? nullptr : found->second;
}

// Returns 0 on failure. Each call uses up a new slot, even for a function that already has a
// thunk; GetThunkOf is the one that reuses them.
u32 FunctionDispatcher::AllocateThunk(PPCFunc* function, u32 caller_address) {
  const std::lock_guard lock(mutex_);
  ModuleTableInfo* module = FindThunkModule(caller_address);
  if (!module) return 0;
  if (module->next_thunk >= module->thunk_end) {
    QEL_LOG_ERROR(log::core, "Thunk address space exhausted for module at {:08X}",
                  module->code_base);
    return 0;
  }
  if (!SetFunction(module->next_thunk, function)) return 0;
  const u32 thunk = module->next_thunk;
  // Advanced only after SetFunction has succeeded, so a failed call leaves the slot free.
  module->next_thunk += 4;
  return thunk;
}

// Gives each calling module one thunk per function address. The pair is remembered in the module,
// which lets UpdateThunks redirect the thunk when the function is replaced. A function that isn't
// registered now yields 0, even if it had a thunk before.
u32 FunctionDispatcher::GetThunkOf(u32 function_address, u32 caller_address) {
  const std::lock_guard lock(mutex_);
  PPCFunc* const function = GetFunction(function_address);
  ModuleTableInfo* const module = FindThunkModule(caller_address);
  if (!function || !module) return 0;
  if (const auto known = module->thunks.find(function_address); known != module->thunks.end()) {
    return known->second;
  }
  const u32 thunk = AllocateThunk(function, caller_address);
  if (thunk) module->thunks.emplace(function_address, thunk);
  return thunk;
}

// Brings the thunks from GetThunkOf in line with functions_ after a module has come or gone. The
// caller must hold the lock, since module_tables_ is walked here.
void FunctionDispatcher::UpdateThunks() {
  for (const ModuleTableInfo& module : module_tables_) {
    for (const auto& [function_address, thunk] : module.thunks) {
      if (PPCFunc* const function = GetFunction(function_address)) {
        SetFunction(thunk, function);
      } else {
        // The thunk is emptied but stays in module.thunks, so guest code that holds its address
        // works again once the function is registered anew.
        ForgetFunction(thunk);
      }
    }
  }
}

// A caller address of 0 stands for the entrypoint module. The result points into module_tables_,
// so it is for use under the lock only.
FunctionDispatcher::ModuleTableInfo* FunctionDispatcher::FindThunkModule(u32 caller_address) {
  if (caller_address) {
    ModuleTableInfo* module = FindModuleByAddress(caller_address);
    if (!module) {
      QEL_LOG_ERROR(log::core, "AllocateThunk: caller_address {:08X} not in any registered module",
                    caller_address);
    }
    return module;
  }
  if (!entrypoint_code_base_) {
    QEL_LOG_ERROR(log::core, "AllocateThunk: caller_address=0 but no entrypoint registered");
    return nullptr;
  }
  return FindModuleByAddress(entrypoint_code_base_);
}

u32 FunctionDispatcher::FindCallerModuleBase(u32 guest_address) {
  const std::lock_guard lock(mutex_);
  const ModuleTableInfo* module = FindModuleByAddress(guest_address);
  return module ? module->code_base : 0;
}

// Replaces any earlier batch of the same name, records what the callback registers, and then
// updates the thunks. The registration is stored only if the callback returns normally; an
// exception undoes its functions and is passed on.
void FunctionDispatcher::RegisterModule(
    const std::string& module_name, u32 code_base,
    const std::function<void(IModuleRegistrar*)>& register_functions) {
  const std::lock_guard lock(mutex_);
  if (recorded_addresses_) {
    QEL_FATAL("RegisterModule called while already recording (re-entrancy)");
  }
  if (const auto earlier = registrations_.find(module_name); earlier != registrations_.end()) {
    QEL_LOG_WARN(log::core, "RegisterModule: '{}' is already registered; cleaning up prior batch",
                 module_name);
    // With the same code base, the function table must survive for the new batch, so only the
    // functions go. With another base, the old module is removed completely, table included.
    if (earlier->second.code_base == code_base) {
      // The table and the thunks are the new batch's as well.
      for (u32 address : earlier->second.addresses) ForgetFunction(address);
      registrations_.erase(earlier);
    } else {
      UnregisterModule(module_name);
    }
  }
  QEL_LOG_INFO(log::core, "Registering module: {} (code_base={:08X})", module_name, code_base);

  ModuleRegistration registration{code_base, {}};
  // Points into a local variable, so it must be cleared on both ways out. It is also cleared
  // before UpdateThunks, whose SetFunction calls would otherwise be recorded as part of this
  // batch.
  recorded_addresses_ = &registration.addresses;
  try {
    register_functions(this);
  } catch (...) {
    recorded_addresses_ = nullptr;
    // Nobody could take them back later, and their code may be unloaded now.
    for (u32 address : registration.addresses) ForgetFunction(address);
    UpdateThunks();
    throw;
  }
  recorded_addresses_ = nullptr;
  UpdateThunks();
  QEL_LOG_INFO(log::core, "Module '{}' registered {} functions", module_name,
               registration.addresses.size());
  registrations_.emplace(module_name, std::move(registration));
}

// Returns the half-open range of thunk addresses that the module had handed out, or nothing if the
// name or its table is unknown. With code at 0x82000000 of size 0x1000 and three thunks, that is
// 0x82001000 and 0x8200100C.
std::optional<std::pair<u32, u32>> FunctionDispatcher::UnregisterModule(
    const std::string& module_name) {
  const std::lock_guard lock(mutex_);
  const auto registration = registrations_.find(module_name);
  if (registration == registrations_.end()) {
    QEL_LOG_WARN(log::core, "UnregisterModule: module '{}' not found", module_name);
    return std::nullopt;
  }
  // These are references into the registration, which is why it is erased only after their last
  // use.
  const auto& [code_base, addresses] = registration->second;
  QEL_LOG_INFO(log::core, "Unregistering module: {} ({} functions)", module_name, addresses.size());
  for (u32 address : addresses) ForgetFunction(address);

  std::optional<std::pair<u32, u32>> thunks;
  const auto module = std::ranges::find(module_tables_, code_base, &ModuleTableInfo::code_base);
  if (module != module_tables_.end()) {
    thunks.emplace(module->code_base + module->code_size, module->next_thunk);
    // Thunks can be allocated long after registration, so the recorded addresses don't cover them.
    // This has to happen before the function table is destroyed, as ForgetFunction writes to it.
    for (u32 thunk = thunks->first; thunk < thunks->second; thunk += 4) ForgetFunction(thunk);
    if (entrypoint_code_base_ == code_base) entrypoint_code_base_ = 0;
    memory_->DestroyFunctionTable(code_base);
    module_tables_.erase(module);
  }
  registrations_.erase(registration);
  // Other modules may have thunks to functions that are gone now. Those functions are out of
  // functions_ by this point, so their thunks are emptied.
  UpdateThunks();
  return thunks;
}

FunctionDispatcher::ModuleTableInfo* FunctionDispatcher::FindModuleByAddress(u32 guest_address) {
  const auto found = std::ranges::find_if(module_tables_, [&](const ModuleTableInfo& module) {
    return CodeWithThunks(module.code_base, module.code_size).Contains(guest_address);
  });
  return found == module_tables_.end() ? nullptr : &*found;
}

// Counts only slots already handed out, not the rest of the reserve, which FindModuleByAddress
// does include. The caller must hold the lock.
bool FunctionDispatcher::IsThunk(u32 guest_address) const {
  return std::ranges::any_of(module_tables_, [&](const ModuleTableInfo& module) {
    return Range{module.code_base + module.code_size, module.next_thunk}.Contains(guest_address);
  });
}

bool FunctionDispatcher::LiesInImage(u32 guest_address) const {
  return std::ranges::any_of(module_tables_, [&](const ModuleTableInfo& module) {
    return Range{module.image_base, u64{module.image_base} + module.image_size}.Contains(
        guest_address);
  });
}

void FunctionDispatcher::ForgetFunction(u32 guest_address) {
  functions_.erase(guest_address);
  // The result is ignored, because an address outside the code and thunk ranges was only ever in
  // functions_.
  memory_->SetFunction(guest_address, nullptr);
}

// Walks the host stack from the innermost frame outwards and stops at the first frame whose
// function is registered, returning its guest address, or 0 if there is none. Every frame is
// compared with the whole map, so this is for diagnostics rather than for frequent calls.
u32 FunctionDispatcher::FindRunningFunction() {
  const auto visit_frame = [](_Unwind_Context* frame, void* result) {
    PPCFunc* const code = reinterpret_cast<PPCFunc*>(_Unwind_GetRegionStart(frame));
    u32& found = *static_cast<u32*>(result);
    // No generated file has the thunks through which other modules call the function.
    for (const auto& [address, function] : instance_->functions_) {
      // One host function can be registered at several addresses. If a thunk at 0x83001000 is seen
      // first, the function's own address 0x82000100 replaces it; in the other order the thunk is
      // passed over.
      if (function == code && (!found || instance_->IsThunk(found))) found = address;
    }
    // Any code other than _URC_NO_REASON ends the backtrace.
    return found ? _URC_END_OF_STACK : _URC_NO_REASON;
  };
  const std::lock_guard lock(instance_->mutex_);
  u32 guest_address = 0;
  _Unwind_Backtrace(visit_frame, &guest_address);
  return guest_address;
}

std::string FunctionDispatcher::NameRunningFunction() {
  const u32 guest_address = FindRunningFunction();
  return guest_address ? fmt::format("guest function 0x{:08X}", guest_address) : "host code";
}

// Suggests label lists for the switch that a missing address may belong to, as text to append to a
// message. It is empty when the running function isn't known or the label lies outside it. The
// caller must hold the lock.
std::string FunctionDispatcher::ListSwitchLabels(u32 label) {
  const u32 function = FindRunningFunction();
  const ModuleTableInfo* module = FindModuleByAddress(function);
  if (!module) return "";
  const GuestRange image = {module->image_base, module->image_base + module->image_size};
  GuestRange extent = {function, std::min(image.end, module->code_base + module->code_size)};
  for (const auto& [address, code] : functions_) {
    // A function's size isn't recorded, so it is taken to reach to the next registered address, or
    // to the end of the code or image. For 0x82000100 with a neighbour at 0x82000180, the extent
    // ends at 0x82000180.
    if (address > function) extent.end = std::min(extent.end, address);
  }
  if (!image.Contains(function) || !extent.Contains(label)) return "";
  // A game can make pages of its image unreadable.
  const memory::PageAccess access =
      memory_->LookupHeap(image.begin)->QueryRangeAccess(image.begin, image.end - 1);
  if (access == memory::PageAccess::kNoAccess) return "";

  const std::span words(memory_->TranslateVirtual<const be_u32*>(image.begin),
                        module->image_size / sizeof(u32));
  std::string text;
  for (const std::vector<u32>& labels : FindSwitchLabels(words, image.begin, extent, label)) {
    // The format supplies the first 0x and the separator the others, which gives [0x82000110,
    // 0x82000120]. Further candidates follow after " or ".
    text += fmt::format("{}[0x{:08X}]", text.empty() ? ", with labels = " : " or ",
                        fmt::join(labels, ", 0x"));
  }
  return text;
}

std::string FunctionDispatcher::AdviseOnMissingFunction(u32 guest_address) {
  const std::lock_guard lock(mutex_);
  return LiesInImage(guest_address)
             ? "If the game has code there, add it to [functions] in the recompiler's configuration"
             : "No recompiled module is there. If the game has loaded a library there, add it with "
               "'qelvane init module'";
}

std::string FunctionDispatcher::AdviseOnMissingCase(u32 guest_address) {
  const std::lock_guard lock(mutex_);
  if (!LiesInImage(guest_address)) return "";
  // Continues the sentence from AdviseOnMissingFunction for an address in the image, so the two
  // must be printed in that order.
  return ", or to [[switch_tables]] if it is a case of a switch" + ListSwitchLabels(guest_address);
}

// Has the signature of a guest function so that it can stand in for one. The address it reports is
// whatever the context holds in last_indirect_target.
void InvalidFunctionTrap(PPCContext& ctx, u8*) {
  QEL_FATAL("Call to invalid or unregistered function at guest address 0x{:08X}",
            ctx.last_indirect_target);
}

// Never returns null, so the caller can call the result without a check.
PPCFunc* ResolveIndirectFunction(u32 guest_address) {
  FunctionDispatcher* dispatcher = FunctionDispatcher::instance();
  if (!dispatcher) return InvalidFunctionTrap;
  // Modules call each other often, so this comes before anything that locks.
  if (PPCFunc* function = dispatcher->memory()->GetFunction(guest_address)) return function;
  // A thread that was stopped in here would keep the dispatcher's lock.
  const thread::HostCodeScope host_code;
  // Catches functions in the image but outside the code range, which guest memory's table doesn't
  // hold.
  if (PPCFunc* function = dispatcher->GetFunction(guest_address)) return function;
  // The trap comes too late for this: a function that jumps to it has left the host's stack.
  QEL_LOG_CRITICAL(log::core,
                   "No function is known at 0x{:08X}, which {} called or jumped to. {}{}",
                   guest_address, FunctionDispatcher::NameRunningFunction(),
                   dispatcher->AdviseOnMissingFunction(guest_address),
                   dispatcher->AdviseOnMissingCase(guest_address));
  return InvalidFunctionTrap;
}

}  // namespace qel::runtime
