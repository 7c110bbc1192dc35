#pragma once

// Generated code asks for these by name, with #if, so each is always 0 or 1.
#define QEL_PLATFORM_WIN32 0
#define QEL_PLATFORM_MAC 0
#define QEL_PLATFORM_LINUX 1
#define QEL_ARCH_ARM64 0
