#include <qel/ppc/export.h>

// An entry point for every function of the tables, so that whatever a game imports links. Each
// gives way to an implementation of the same name.

#define QEL_EXPORT_ROW(ordinal, kind, name, state) QEL_WEAK_STUB_##kind(name)
#define QEL_WEAK_STUB_Variable(name)
#define QEL_WEAK_STUB_Function(name)                \
  extern "C" [[gnu::weak]] QEL_FUNC(__imp__##name); \
  QEL_EXPORT_STUB(name)

#include "kernel/xam/exports.inc"
#include "kernel/xbdm/exports.inc"
#include "kernel/xboxkrnl/exports.inc"
