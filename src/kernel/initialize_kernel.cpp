/*
 * Equips a kernel state with its built-in apps and modules. The four apps that answer system
 * messages go to the app manager, which must already exist, and then the xboxkrnl, xam and xbdm
 * modules are loaded. Registering the apps first means that they are in place before any module
 * loads.
 */
#include <qel/kernel/initialize_kernel.h>
#include <qel/system/kernel_state.h>

#include "kernel/xam/apps/xam_app.h"
#include "kernel/xam/apps/xgi_app.h"
#include "kernel/xam/apps/xlivebase_app.h"
#include "kernel/xam/apps/xmp_app.h"
#include "kernel/xam/module.h"
#include "kernel/xbdm/module.h"
#include "kernel/xboxkrnl/module.h"

namespace qel::kernel {

void InitializeKernel(Runtime*, system::KernelState* kernel_state) {
  system::xam::AppManager& apps = *kernel_state->app_manager();
  // Ownership of each app passes to the manager.
  apps.RegisterApp(std::make_unique<xam::apps::XmpApp>(kernel_state));
  apps.RegisterApp(std::make_unique<xam::apps::XgiApp>(kernel_state));
  apps.RegisterApp(std::make_unique<xam::apps::XLiveBaseApp>(kernel_state));
  apps.RegisterApp(std::make_unique<xam::apps::XamApp>(kernel_state));

  using system::make_object;
  kernel_state->LoadKernelModule(make_object<xboxkrnl::XboxkrnlModule>(kernel_state));
  kernel_state->LoadKernelModule(make_object<xam::XamModule>(kernel_state));
  kernel_state->LoadKernelModule(make_object<xbdm::XbdmModule>(kernel_state));
}

}  // namespace qel::kernel
