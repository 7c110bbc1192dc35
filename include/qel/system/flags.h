#pragma once

#include <qel/cvar.h>
#include <qel/types.h>

// The settings of the emulated console that several modules read.

QEL_DECLARE_FLAG(u32, user_country);
QEL_DECLARE_FLAG(u32, user_language);
