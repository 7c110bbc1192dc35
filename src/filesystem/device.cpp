/*
 * Forwards path lookups and dumps to the tree under root_entry_, which the derived device must
 * have built before either is called.
 */
#include <qel/filesystem/device.h>
#include <qel/thread/mutex.h>

namespace qel::filesystem {

Device::Device(std::string_view mount_path) : mount_path_(mount_path) {}

Device::~Device() = default;

Entry* Device::ResolvePath(std::string_view path) { return root_entry_->ResolvePath(path); }

void Device::Dump(string::StringBuffer* buffer) {
  const auto lock = thread::global_critical_region::Acquire();
  root_entry_->Dump(buffer, 0);
}

}  // namespace qel::filesystem
