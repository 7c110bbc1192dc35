#pragma once

#include <qel/ppc/export.h>

// Defines qelcrt_<name>, which recompiled code calls in place of the game's own routine of that
// name when the recompiler was told to. It calls <name>_entry as QEL_EXPORT does.
#define QELCRT_EXPORT(name)                                    \
  QEL_EXTERN(qelcrt_##name) {                                  \
    const ::qel::thread::HostCodeScope host_code;              \
    QEL_PROFILE_ZONE("qelcrt_" #name);                         \
    ::qel::ppc::HostToGuestFunction<&name##_entry>(ctx, base); \
  }
