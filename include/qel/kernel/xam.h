#pragma once

#include <qel/types.h>

// Functions of the system library for host code.
namespace qel::kernel::xam {

// Returns the handle of a new listener. `mask` has one bit for each area of notifications.
u32 plXamNotifyCreateListener(u64 mask, u32 is_system, u32 max_version);

u32 plXGetGameRegion();
// The user's language, or English if `user_language` is none of the console's.
u32 plXGetLanguage();

// Whether a thread is waiting for a system dialog to close.
bool plXamIsUIActive();

// Closes every system dialog with its default or cancelled answer, which releases the threads that
// wait for them. UI thread only. New ones can appear until its loop has quit.
void CloseDialogsFromUIThread();

}  // namespace qel::kernel::xam
