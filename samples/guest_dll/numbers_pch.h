#pragma once

// What generated sources of a module include first, as far as this one needs it.

#define QEL_IMAGE_BASE 0x84000000ull
#define QEL_IMAGE_SIZE 0x30000ull
#define QEL_CODE_BASE 0x84010000ull
#define QEL_CODE_SIZE 0x84ull
#define QEL_THUNK_RESERVE_SIZE 0x10000ull
#define QELCRT_HEAP 0

#include <recompiled.h>
