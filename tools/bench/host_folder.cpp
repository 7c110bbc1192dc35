/*
 * Measures file access through the guest's virtual file system. A 64 MiB file is read in pieces of
 * 64 KiB, by the guest's way and by pread into the same buffer. Then a file among 50,000 is
 * opened, and a missing one looked up, against opening the only file of a folder. The files are
 * written before the device is initialized, and guest paths reach it through the symbolic link.
 */
#include <fcntl.h>
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/vfs.h>
#include <unistd.h>

#include <memory>
#include <string>
#include <vector>

#include "bench.h"
#include "temp_dir.h"

namespace qel::bench {
namespace {

using namespace filesystem;

// The status is dropped, and the caller must call Destroy on the file it gets.
File* Open(VirtualFileSystem& vfs, const char* path) {
  File* file = nullptr;
  FileAction action;
  std::ignore = vfs.OpenFile(nullptr, path, FileDisposition::kOpen, kAccessGenericRead, false,
                             false, &file, &action);
  return file;
}

}  // namespace

// What the guest's way to a file in a host folder costs: reading a large one, and finding one among
// many.
void host_folder() {
  constexpr u64 kSize = 64 << 20;
  std::vector<u8> buffer(64 << 10);
  const test::TempDir dir;
  const std::filesystem::path large = dir.Write("large", std::string(kSize, 'x'));
  dir.Write("few/file", "");
  for (int i = 0; i < 50'000; ++i) dir.Write("many/File" + std::to_string(i), "");

  VirtualFileSystem vfs;
  auto device = std::make_unique<HostPathDevice>("\\Device\\Game", dir.path(), true, false);
  // Must come before the registration, which takes the device away from this pointer.
  device->Initialize();
  vfs.RegisterDevice(std::move(device));
  vfs.RegisterSymbolicLink("game:", "\\Device\\Game");

  const int host = ::open(large.c_str(), O_RDONLY);
  const double host_time = Measure([&] {
    for (u64 offset = 0; offset < kSize;) {
      // pread takes the offset itself, so the descriptor needs no rewinding between runs.
      offset += ::pread(host, buffer.data(), buffer.size(), static_cast<off_t>(offset));
    }
  });
  ::close(host);
  File* file = Open(vfs, "game:\\large");
  const double guest_time = Measure([&] {
    u64 count = 0;
    for (u64 offset = 0; offset < kSize; offset += count) file->ReadSync(buffer, offset, &count);
  });
  file->Destroy();
  Print("64 MB from a host folder", guest_time, "read by the host itself", host_time);

  const double few = Measure([&] { Open(vfs, "game:\\few\\file")->Destroy(); });
  // The file was written as "File40000", so this lookup succeeds only if it ignores case.
  const double many = Measure([&] { Open(vfs, "game:\\many\\file40000")->Destroy(); });
  // Only resolves the path, while the two measurements above also open and destroy a file.
  const double missing = Measure([&] { vfs.ResolvePath("game:\\many\\none"); });
  Print("open a file among 50,000", many, "opening one that is alone", few);
  Print("miss a file among 50,000", missing, "opening one that is alone", few);
}

}  // namespace qel::bench
