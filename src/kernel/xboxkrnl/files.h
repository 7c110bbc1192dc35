#pragma once

#include <qel/types.h>

#include "kernel/xboxkrnl/guest_types.h"

namespace qel::filesystem {
class Entry;
}

namespace qel::kernel::xboxkrnl {

// Tells the guest, which may be watching the block, how a call on a file went. The block may be
// null.
void StoreStatus(X_IO_STATUS_BLOCK* block, X_STATUS status, u32 information);

// Has the entry deleted when the last file of it is closed. Only what may be deleted: no folder
// that still holds something.
X_STATUS MarkForDeletion(filesystem::Entry* entry);

}  // namespace qel::kernel::xboxkrnl
