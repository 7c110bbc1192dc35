#pragma once

#include <qel/types.h>

#include "kernel/xboxkrnl/guest_types.h"

namespace qel::filesystem {
class Entry;
}

namespace qel::kernel::xboxkrnl {

// Reports the result of a file operation to the guest, which may be polling the block. The block
// may be null.
void StoreStatus(X_IO_STATUS_BLOCK* block, X_STATUS status, u32 information);

// Marks the entry for deletion when its last file is closed. Fails for an entry that cannot be
// deleted, such as a folder that is not empty.
X_STATUS MarkForDeletion(filesystem::Entry* entry);

}  // namespace qel::kernel::xboxkrnl
