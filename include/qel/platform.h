#pragma once

// Generated code tests these macros with #if, so each is always defined as 0 or 1.
#define QEL_PLATFORM_WIN32 0
#define QEL_PLATFORM_MAC 0
#define QEL_PLATFORM_LINUX 1
#define QEL_ARCH_ARM64 0
