#include <qel/filesystem/device.h>
#include <qel/filesystem/file.h>

namespace qel::filesystem {

// A device that is not mounted has no shared owner: its creator must keep it as long as the file.
File::File(u32 desired_access, Entry* entry)
    : desired_access_(desired_access),
      entry_(entry),
      device_(entry->device()->weak_from_this().lock()) {
  ++entry_->open_files_;
}

File::~File() { --entry_->open_files_; }

}  // namespace qel::filesystem
