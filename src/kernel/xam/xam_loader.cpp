#include <qel/ppc/export.h>
#include <qel/system/kernel_state.h>

namespace qel::kernel::xam {

void XamLoaderTerminateTitle_entry() { system::kernel_state()->TerminateTitle(); }
QEL_EXPORT(XamLoaderTerminateTitle)

}  // namespace qel::kernel::xam
