#pragma once

#include <qel/filesystem/device.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace qel::filesystem {

// A folder of the host. Its names are listed when it is mounted, those of each folder in it when
// the guest first looks into that one; what appears there later is found when the guest asks for it
// by name, in any spelling of the case. Nothing the guest asks for leaves the folder, except by
// links in it.
class HostPathDevice : public Device {
 public:
  using Clock = std::chrono::steady_clock;

  // With `allow_share_delete` the guest may delete and move files that are open. What begins with
  // `hidden_prefix` in the folder itself does not exist for the guest, and it cannot create it.
  HostPathDevice(std::string_view mount_path, const std::filesystem::path& host_path,
                 bool read_only, bool allow_share_delete, std::string_view hidden_prefix = {});

  const std::filesystem::path& host_path() const { return host_path_; }
  const std::string& hidden_prefix() const { return hidden_prefix_; }

  // Creates the folder when it is missing and the device writable.
  bool Initialize() override;

  // Waits until everything that the guest has changed is on the disk. Not to be called inside the
  // global critical region, which it would block for long.
  [[nodiscard]] bool Sync();
  // When the guest last changed or flushed something, or the clock's epoch if it never did.
  Clock::time_point last_change() const { return last_change_; }
  // Whether the disk has ever failed to create, write, resize, rename or sync something.
  bool has_failed_writes() const { return has_failed_writes_; }

  // For the device's entries and whoever else changes the folder on the guest's behalf.
  void OnChange() { last_change_ = Clock::now(); }
  // `entry` has to be synced.
  void AddChanged(Entry* entry);
  // Errors that no disk could avoid are the title's mistakes, and lose no data.
  void OnWriteFailed(std::error_code error = {});

  bool is_read_only() const override { return read_only_; }
  bool allow_share_delete() const override { return allow_share_delete_; }

  const std::string& name() const override { return name_; }
  u32 attributes() const override { return 0; }
  u32 component_name_max_length() const override { return 255; }
  u32 total_allocation_units() const override { return 0x20000; }
  u32 available_allocation_units() const override { return 0x20000; }
  u32 sectors_per_allocation_unit() const override { return 1; }
  u32 bytes_per_sector() const override { return 512; }

 private:
  const std::string name_ = "STFS";
  const std::filesystem::path host_path_;
  const bool read_only_;
  const bool allow_share_delete_;
  const std::string hidden_prefix_;
  std::atomic<bool> has_failed_writes_ = false;
  std::atomic<Clock::time_point> last_change_ = Clock::time_point();

  std::mutex changed_mutex_;
  std::vector<Entry*> changed_;  // since the last sync
};

}  // namespace qel::filesystem
