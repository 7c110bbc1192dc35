/*
 * Provides a device whose fixed paths can be opened but whose files hold nothing: reads, writes
 * and length changes only check access rights. Initialize builds a root with one entry per
 * configured path, and ResolvePath searches those entries, so Initialize has to run first.
 */
#include <qel/filesystem/devices/null_device.h>
#include <qel/filesystem/file.h>
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/string/utf8.h>

#include <memory>

namespace qel::filesystem {
namespace {

// Moves no data and counts none.
class NullFile final : public File {
 public:
  NullFile(u32 desired_access, Entry* entry) : File(desired_access, entry) {}

  X_STATUS ReadSync(std::span<u8> buffer, u64 byte_offset, u64* out_bytes_read) override {
    return Allowed(kAccessReadData);
  }
  X_STATUS WriteSync(std::span<const u8> buffer, u64 byte_offset, u64* out_bytes_written) override {
    return Allowed(kAccessWriteData | kAccessAppendData);
  }
  X_STATUS SetLength(u64 length) override { return Allowed(kAccessWriteData); }

 private:
  // One matching right is enough: append access alone lets a write succeed.
  X_STATUS Allowed(u32 rights) const {
    return desired_access() & rights ? status::kSuccess : status::kAccessDenied;
  }
};

class NullEntry final : public Entry {
 public:
  NullEntry(Device* device, Entry* parent, std::string_view path, u32 attributes)
      : Entry(device, parent, path) {
    attributes_ = attributes;
  }

  // Succeeds whatever rights are requested; they matter only once the file is used.
  X_STATUS Open(u32 desired_access, File** out_file) override {
    *out_file = new NullFile(desired_access, this);
    return status::kSuccess;
  }
};

}  // namespace

NullDevice::NullDevice(const std::string& mount_path,
                       const std::initializer_list<std::string>& null_paths)
    : Device(mount_path), null_paths_(null_paths) {}

bool NullDevice::Initialize() {
  root_entry_ = std::make_unique<NullEntry>(this, nullptr, "", kAttributeDirectory);
  // Each path becomes a direct child of the root, even if it contains separators.
  for (const std::string& path : null_paths_) {
    root_entry_->AddChild(
        std::make_unique<NullEntry>(this, root_entry_.get(), path, kAttributeNormal));
  }
  return true;
}

Entry* NullDevice::ResolvePath(std::string_view path) {
  QEL_LOG_DEBUG(log::fs, "NullDevice::ResolvePath({})", path);
  if (path.empty()) return root_entry_.get();
  // Compares the whole path, ignoring case, instead of walking it folder by folder.
  for (Entry* child : root_entry_->children()) {
    if (string::utf8_equal_case(child->path(), path)) return child;
  }
  return nullptr;
}

}  // namespace qel::filesystem
