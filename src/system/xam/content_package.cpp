/*
 * Makes a host folder visible to the game as a device with a link to it, for as long as the object
 * lives. The constructor registers the device and then the link, and sets device_path_ and device_
 * only once both steps are done. If it returns early they stay unset, and the destructor has
 * nothing to undo.
 */
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/vfs.h>
#include <qel/logging.h>
#include <qel/string/utf8.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_package.h>

#include <atomic>
#include <memory>

#include "system/xam/package_files.h"

namespace qel::system::xam {
namespace {

// Atomic, so that packages mounted on different threads do not get the same device path. The first
// number used is 1.
std::atomic<u32> last_device_number = 0;

std::string LinkName(std::string_view root_name) {
  return string::utf8_from_bytes(root_name) + ':';
}

}  // namespace

ContentPackage::ContentPackage(KernelState* kernel_state, std::string_view root_name,
                               const XCONTENT_AGGREGATE_DATA& data,
                               const std::filesystem::path& package_path)
    : kernel_state_(kernel_state),
      link_(LinkName(root_name)),
      package_path_(package_path),
      data_(data) {
  filesystem::VirtualFileSystem& file_system = *kernel_state_->file_system();
  // An existing link would keep its target, and unmounting would then remove it.
  std::string target;
  if (file_system.FindSymbolicLink(link_, target)) {
    QEL_LOG_ERROR(log::sys, "Cannot mount content as '{}': that name already leads to {}", link_,
                  target);
    return;
  }
  // The trailing backslash keeps device 1 from matching the paths of device 10.
  const std::string device_path = fmt::format("\\Device\\Content\\{0}\\", ++last_device_number);
  auto device = std::make_unique<filesystem::HostPathDevice>(
      device_path, package_path, /*read_only=*/false, /*allow_share_delete=*/true,
      /*hidden_prefix=*/kThumbnailName);
  // Taken before the move below, which leaves the unique_ptr empty.
  filesystem::HostPathDevice* const mounted = device.get();
  if (!device->Initialize() || !file_system.RegisterDevice(std::move(device))) return;
  file_system.RegisterSymbolicLink(link_, device_path);
  device_path_ = device_path;
  device_ = mounted;
}

ContentPackage::~ContentPackage() {
  if (!is_mounted()) return;
  // In the reverse order of mounting, so that the link never leads to a device that is gone.
  kernel_state_->file_system()->UnregisterSymbolicLink(link_);
  kernel_state_->file_system()->UnregisterDevice(device_path_);
}

}  // namespace qel::system::xam
