#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/kernel_module.h>
#include <qel/system/thread_state.h>
#include <qel/system/user_module.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>

#include "kernel/xboxkrnl/guest_types.h"

// Modules, whose handles are the addresses of their loader records, and the termination of the
// title.

namespace qel::kernel::xboxkrnl {
namespace {

using runtime::xex2_header_keys;
using system::object_ref;
using system::UserModule;
using system::XModule;

// 0 means the executable.
object_ref<XModule> FindModule(u32 handle) {
  system::KernelState* const kernel = system::kernel_state();
  if (handle == 0) return kernel->GetExecutableModule();
  return XModule::GetFromHModule(kernel, handle);
}

}  // namespace

X_STATUS XexGetModuleHandle_entry(MappedPtr<const char> name, MappedPtr<be_u32> handle_out) {
  const auto module = system::kernel_state()->GetModule(name.value());
  *handle_out = module ? module->hmodule_ptr() : 0;
  return module ? status::kSuccess : status::kDllNotFound;
}
QEL_EXPORT(XexGetModuleHandle)

// A library stays until it was unloaded as often as loaded.
X_STATUS XexLoadImage_entry(MappedPtr<const char> name, u32 flags, u32 minimum_version,
                            MappedPtr<be_u32> handle_out) {
  system::KernelState* const kernel = system::kernel_state();
  object_ref<XModule> module = kernel->GetKernelModule(name.value());
  if (!module) module = kernel->LoadUserModule(name.value());
  StoreResult(handle_out, module ? module->hmodule_ptr() : 0);
  if (!module) return status::kDllNotFound;
  const auto lock = thread::global_critical_region::Acquire();
  ++module->loader_record()->load_count;
  return status::kSuccess;
}
QEL_EXPORT(XexLoadImage)

X_STATUS XexUnloadImage_entry(u32 handle) {
  system::KernelState* const kernel = system::kernel_state();
  object_ref<XModule> module = XModule::GetFromHModule(kernel, handle);
  if (!module) return status::kInvalidHandle;
  {
    const auto lock = thread::global_critical_region::Acquire();
    be_u16& load_count = module->loader_record()->load_count;
    // The console's own modules and the executable always stay.
    if (load_count == 0 || --load_count != 0 ||
        module->module_type() != XModule::ModuleType::kUserModule) {
      return status::kSuccess;
    }
  }
  kernel->UnloadUserModule(object_ref<UserModule>(static_cast<UserModule*>(module.release())));
  return status::kSuccess;
}
QEL_EXPORT(XexUnloadImage)

void XexUnloadImageAndExitThread_entry(u32 handle, i32 exit_code) {
  XexUnloadImage_entry(handle);
  system::XThread::GetCurrentThread()->Exit(exit_code);
}
QEL_EXPORT(XexUnloadImageAndExitThread)

// `ordinal` may also be the address of a name.
X_STATUS XexGetProcedureAddress_entry(u32 handle, u32 ordinal, MappedPtr<be_u32> address_out) {
  const auto module = FindModule(handle);
  if (!module) return status::kInvalidHandle;
  // Code that was recompiled with `skip_lr` leaves no return address. Its module is then unknown,
  // and gets a thunk of the executable, which every module can call.
  const u32 caller = system::kernel_state()->function_dispatcher()->FindCallerModuleBase(
      static_cast<u32>(runtime::current_ppc_context()->lr));
  const u32 address = ordinal > 0xFFFF
                          ? module->GetProcAddressByName(FromGuest<const char>(ordinal))
                          : module->GetProcAddressByOrdinal(static_cast<u16>(ordinal), caller);
  *address_out = address;
  return address ? status::kSuccess : status::kEntryPointNotFound;
}
QEL_EXPORT(XexGetProcedureAddress)

X_STATUS XexGetModuleSection_entry(u32 handle, MappedPtr<const char> name,
                                   MappedPtr<be_u32> address_out, MappedPtr<be_u32> size_out) {
  const auto module = FindModule(handle);
  if (!module) return status::kInvalidHandle;
  u32 address;
  u32 size;
  const X_STATUS result = module->GetSection(name.value(), &address, &size);
  if (result != status::kSuccess) return result;
  StoreResult(address_out, address);
  StoreResult(size_out, size);
  return status::kSuccess;
}
QEL_EXPORT(XexGetModuleSection)

// Whether the title's image has that bit among its system flags.
u32 XexCheckExecutablePrivilege_entry(u32 privilege) {
  const auto module = system::kernel_state()->GetExecutableModule();
  u32 flags = 0;
  if (module) module->GetOptHeader(xex2_header_keys::kSystemFlags, &flags);
  return privilege < 32 ? flags >> privilege & 1 : 0;
}
QEL_EXPORT(XexCheckExecutablePrivilege)

// A record of an image's header, or its value; 0 when there is none.
u32 RtlImageXexHeaderField_entry(MappedPtr<const runtime::xex2_header> header,
                                 xex2_header_keys key) {
  u32 field = 0;
  if (header) UserModule::GetOptHeader(&GuestMemory(), header.host_address(), key, &field);
  return field;
}
QEL_EXPORT(RtlImageXexHeaderField)

struct X_TERMINATE_REGISTRATION {
  be_u32 routine;
  be_u32 priority;
};

void ExRegisterTitleTerminateNotification_entry(MappedPtr<X_TERMINATE_REGISTRATION> registration,
                                                u32 add) {
  system::KernelState* const kernel = system::kernel_state();
  if (add) {
    kernel->RegisterTitleTerminateNotification(registration->routine, registration->priority);
  } else {
    kernel->RemoveTitleTerminateNotification(registration->routine);
  }
}
QEL_EXPORT(ExRegisterTitleTerminateNotification)

}  // namespace qel::kernel::xboxkrnl
