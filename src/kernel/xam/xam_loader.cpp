#include <qel/filesystem/entry.h>
#include <qel/filesystem/vfs.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/system/user_module.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <string_view>

#include "kernel/xam/module.h"

// How a title ends, and what it leaves for the next one.

namespace qel::kernel::xam {
namespace {

// A bare file name means a neighbour of the running title.
std::string ToLaunchPath(std::string_view path) {
  if (path.empty()) return "game:\\default.xex";
  const auto title = system::kernel_state()->GetExecutableModule();
  if (!title || path.find('\\') != path.npos) return std::string(path);
  const std::string& title_path = title->path();
  return title_path.substr(0, title_path.rfind('\\')).append("\\").append(path);
}

// The path on the host, by which the player can start the image, if it is a file there.
std::string ToHostPath(const std::string& launch_path) {
  const auto lock = thread::global_critical_region::Acquire();
  const filesystem::Entry* const image =
      system::kernel_state()->file_system()->ResolvePath(launch_path);
  const std::filesystem::path host_path = image ? image->host_path() : std::filesystem::path();
  return host_path.empty() ? launch_path : path_to_utf8(host_path);
}

}  // namespace

u32 XamLoaderSetLaunchData_entry(MappedPtr<const u8> data, u32 size) {
  XamModule::LoaderData& loader = XamModule::Get().loader_data();
  loader.launch_data_present = data && size != 0;
  loader.launch_data.clear();
  if (loader.launch_data_present) {
    loader.launch_data.assign(data.host_address(), data.host_address() + size);
  }
  return 0;
}
QEL_EXPORT(XamLoaderSetLaunchData)

u32 XamLoaderGetLaunchDataSize_entry(MappedPtr<be_u32> size_out) {
  if (!size_out) return error::kInvalidParameter;
  const XamModule::LoaderData& loader = XamModule::Get().loader_data();
  *size_out = static_cast<u32>(loader.launch_data.size());
  return loader.launch_data_present ? 0 : error::kNotFound;
}
QEL_EXPORT(XamLoaderGetLaunchDataSize)

u32 XamLoaderGetLaunchData_entry(MappedPtr<u8> buffer, u32 buffer_size) {
  const XamModule::LoaderData& loader = XamModule::Get().loader_data();
  if (!loader.launch_data_present) return error::kNotFound;
  if (!buffer) return error::kInvalidParameter;
  std::copy_n(loader.launch_data.data(), std::min<u64>(buffer_size, loader.launch_data.size()),
              buffer.host_address());
  return 0;
}
QEL_EXPORT(XamLoaderGetLaunchData)

// There is no other title to start: the request is recorded, and this title ends.
void XamLoaderLaunchTitle_entry(MappedPtr<const char> path, u32 flags) {
  XamModule::LoaderData& loader = XamModule::Get().loader_data();
  loader.launch_flags = flags;
  if (path) {
    loader.launch_path = ToLaunchPath(path.value());
    QEL_LOG_WARN(log::krnl, "The title ends and wants to start {}. Start that image yourself",
                 ToHostPath(loader.launch_path));
  } else {
    QEL_LOG_INFO(log::krnl, "The title leaves for the console's dashboard");
  }
  system::kernel_state()->TerminateTitle();
}
QEL_EXPORT(XamLoaderLaunchTitle)

void XamLoaderTerminateTitle_entry() { system::kernel_state()->TerminateTitle(); }
QEL_EXPORT(XamLoaderTerminateTitle)

}  // namespace qel::kernel::xam
