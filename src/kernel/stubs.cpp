#include <qel/ppc/export.h>

// A weak stub for every function in the export tables, so that every import of a game links. An
// implementation of the same name overrides it.

#define QEL_EXPORT_ROW(ordinal, kind, name, state) QEL_WEAK_STUB_##kind(name)
#define QEL_WEAK_STUB_Variable(name)
#define QEL_WEAK_STUB_Function(name)                \
  extern "C" [[gnu::weak]] QEL_FUNC(__imp__##name); \
  QEL_EXPORT_STUB(name)

#include "kernel/xam/exports.inc"
#include "kernel/xbdm/exports.inc"
#include "kernel/xboxkrnl/exports.inc"
