#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/system/kernel_state.h>

namespace qel::kernel::xboxkrnl {

// Restarts the console or switches it off, which ends the title in any case.
void HalReturnToFirmware_entry(u32 routine) {
  QEL_LOG_INFO(log::krnl, "The title leaves for the console's firmware ({})", routine);
  system::kernel_state()->TerminateTitle();
}
QEL_EXPORT(HalReturnToFirmware)

// A digital cable for sound and picture.
u32 HalGetCurrentAVPack_entry() { return 6; }
QEL_EXPORT(HalGetCurrentAVPack)

}  // namespace qel::kernel::xboxkrnl
