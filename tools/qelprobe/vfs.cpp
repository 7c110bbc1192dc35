/*
 * Mounts a host folder, a content package or a disc image in a virtual file system and works on it
 * through guest paths. Normally MakeDevice() picks the device for the image, Mount() makes it
 * reachable as "probe:", and List() or Print() resolves the given path below that link. With --rw,
 * a host folder is mounted for writing and TryChanges() alters it step by step. Failures are
 * thrown and end up in main().
 */
#include <fmt/core.h>
#include <qel/filesystem/devices/content_package_device.h>
#include <qel/filesystem/devices/disc_image_device.h>
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/vfs.h>
#include <qel/path.h>

#include <cstdio>
#include <filesystem>
#include <memory>
#include <stdexcept>

#include "command.h"

namespace qel::probe {
namespace {

using namespace filesystem;

constexpr const char* kMountPath = "\\Device\\Probe";

// A File is given up with Destroy() instead of delete, so the smart pointer needs its own deleter
// to close it at the end of a scope.
struct Closer {
  void operator()(File* file) const { file->Destroy(); }
};
using OpenedFile = std::unique_ptr<File, Closer>;

std::unique_ptr<Device> MakeDevice(const std::filesystem::path& path) {
  if (std::filesystem::is_directory(path)) {
    return std::make_unique<HostPathDevice>(kMountPath, path, true, false);
  }
  if (StfsContainerDevice::ReadPackageHeader(path)) {
    return std::make_unique<StfsContainerDevice>(kMountPath, path);
  }
  // The fallback for whatever is neither a folder nor a package. Nothing is checked here; it is
  // left to Initialize() in Mount() to refuse the file.
  return std::make_unique<DiscImageDevice>(kMountPath, path);
}

void Mount(VirtualFileSystem& vfs, std::unique_ptr<Device> device) {
  // A device that fails to initialise is never registered. The link below points to kMountPath, so
  // the device must have been made with that same path.
  if (!device->Initialize()) throw std::runtime_error("nothing to mount there");
  vfs.RegisterDevice(std::move(device));
  vfs.RegisterSymbolicLink("probe:", kMountPath);
}

OpenedFile Open(VirtualFileSystem& vfs, const std::string& path, FileDisposition disposition,
                u32 access) {
  File* file = nullptr;
  FileAction action;
  const X_STATUS result =
      vfs.OpenFile(nullptr, "probe:\\" + path, disposition, access, false, true, &file, &action);
  if (status::Failed(result)) {
    throw std::runtime_error(fmt::format("cannot open {}: 0x{:08X}", path, result));
  }
  return OpenedFile(file);
}

void List(VirtualFileSystem& vfs, const std::string& path) {
  Entry* folder = vfs.ResolvePath("probe:\\" + path);
  if (!folder) throw std::runtime_error("there is no " + path);
  for (const auto& entry : folder->children()) {
    fmt::print("{:>12}  {}{}\n", entry->size(), entry->name(), entry->is_directory() ? "\\" : "");
  }
}

void Print(VirtualFileSystem& vfs, const std::string& path) {
  const OpenedFile file = Open(vfs, path, FileDisposition::kOpen, kAccessGenericRead);
  std::vector<u8> buffer(1 << 20);
  u64 count = 0;
  // Any status other than success ends the loop, and reading past the end is expected to give one.
  // The offset advances by what was really read, so a short read leaves no gap.
  for (u64 offset = 0; file->ReadSync(buffer, offset, &count) == status::kSuccess;
       offset += count) {
    if (std::fwrite(buffer.data(), 1, count, stdout) != count) {
      throw std::runtime_error("cannot write the output");
    }
  }
}

void Write(VirtualFileSystem& vfs, const std::string& path, FileDisposition disposition,
           std::string_view text) {
  // Closed again on return, so none of these handles is open when TryChanges() renames or deletes
  // a file.
  const OpenedFile file = Open(vfs, path, disposition, kAccessGenericWrite);
  u64 count = 0;
  if (file->WriteSync({reinterpret_cast<const u8*>(text.data()), text.size()}, 0, &count) !=
      status::kSuccess) {
    throw std::runtime_error("cannot write " + path);
  }
}

// Changes the folder as a game would. What is left is one file with its second content under its
// second name.
void TryChanges(VirtualFileSystem& vfs) {
  const auto done = [](const char* what) { fmt::print("{}\n", what); };
  // The folder is not removed afterwards, neither on success nor on failure, so a second run in
  // the same place stops here until it is deleted.
  if (vfs.ResolvePath("probe:\\qelprobe"))
    throw std::runtime_error("qelprobe exists there already");
  if (!vfs.CreatePath("probe:\\qelprobe", kAttributeDirectory)) {
    throw std::runtime_error("cannot create a folder there");
  }
  Write(vfs, "qelprobe\\first.txt", FileDisposition::kCreate, "the first content\n");
  Write(vfs, "qelprobe\\gone.txt", FileDisposition::kCreate, "");
  done("created     qelprobe\\first.txt and qelprobe\\gone.txt");

  Entry* first = vfs.ResolvePath("probe:\\qelprobe\\first.txt");
  if (first->Rename("probe:\\qelprobe\\second.txt") != status::kSuccess) {
    throw std::runtime_error("cannot rename first.txt");
  }
  done("renamed     qelprobe\\first.txt to qelprobe\\second.txt");

  // The new text has 12 bytes and the old one 18, so if the old content were not dropped, its last
  // 6 bytes would still follow the new text.
  Write(vfs, "qelprobe\\second.txt", FileDisposition::kOverwrite, "overwritten\n");
  done("overwrote   qelprobe\\second.txt");

  if (!vfs.DeletePath("probe:\\qelprobe\\gone.txt"))
    throw std::runtime_error("cannot delete gone.txt");
  done("deleted     qelprobe\\gone.txt");
}

}  // namespace

int vfs(const Arguments& arguments) {
  VirtualFileSystem file_system;
  if (arguments.Has("rw")) {
    Mount(file_system,
          std::make_unique<HostPathDevice>(kMountPath, to_path(arguments.Get("rw")), false, false));
    TryChanges(file_system);
    return 0;
  }
  const std::vector<std::string>& words = arguments.plain;
  if (words.size() != 3 || (words[1] != "ls" && words[1] != "cat")) {
    throw std::runtime_error("vfs needs an image, ls or cat, and a path in the image");
  }
  Mount(file_system, MakeDevice(to_path(words[0])));
  words[1] == "ls" ? List(file_system, words[2]) : Print(file_system, words[2]);
  return 0;
}

}  // namespace qel::probe
