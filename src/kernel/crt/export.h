#pragma once

#include <qel/ppc/export.h>

// Defines qelcrt_<name>. Recompiled code calls it instead of the game's own routine when the
// recompiler's configuration replaces that routine. It calls <name>_entry as QEL_EXPORT does.
#define QELCRT_EXPORT(name)                                    \
  QEL_EXTERN(qelcrt_##name) {                                  \
    const ::qel::thread::HostCodeScope host_code;              \
    QEL_PROFILE_ZONE("qelcrt_" #name);                         \
    ::qel::ppc::HostToGuestFunction<&name##_entry>(ctx, base); \
  }
