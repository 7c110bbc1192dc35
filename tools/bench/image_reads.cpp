/*
 * Times sequential reads of the same 64 MiB in 64 KiB pieces, first through a plain host file and
 * then through three image devices, and prints each image's time relative to the host's. The
 * measure lambda does the work for one image: it rewrites the image, opens the file inside through
 * the device and times nothing but the reads. The disc layout made for the first image is packed
 * again for the last one.
 */
#include <qel/filesystem/devices/content_package_device.h>
#include <qel/filesystem/devices/disc_image_device.h>
#include <qel/filesystem/host_file.h>

#include <vector>

#include "bench.h"
#include "filesystem/device_reader.h"
#include "filesystem/package_fixture.h"
#include "temp_dir.h"

namespace qel::bench {

// Reads one large file sequentially from each kind of image, and directly from the host.
void image_reads() {
  constexpr u64 kSize = 64 << 20;
  std::vector<u8> buffer(64 << 10);
  const test::TempDir dir;
  const std::string data = test::Pattern(kSize);

  const auto host =
      filesystem::FileHandle::OpenExisting(dir.Write("host", data), filesystem::kAccessReadData);
  const double host_time = Measure([&] {
    std::size_t count;
    for (u64 offset = 0; offset < kSize; offset += count) {
      host->Read(offset, buffer.data(), buffer.size(), &count);
    }
  });
  Print("64 MB from the host", host_time);

  const auto measure = [&](const char* what, filesystem::Device& device, const char* image) {
    // Rewritten in the way that a copy program does it: the size of the writes determines how the
    // host caches the file.
    dir.Write(image, test::ReadAll(dir.path() / image));
    filesystem::File* file;
    // The device is initialized after the rewrite, so it works on the image that the rewrite left
    // behind. Opening the file out here keeps that cost out of the time.
    std::ignore = device.Initialize();
    std::ignore = device.ResolvePath("file")->Open(filesystem::kAccessReadData, &file);
    const double time = Measure([&] {
      u64 count;
      for (u64 offset = 0; offset < kSize; offset += count) file->ReadSync(buffer, offset, &count);
    });
    file->Destroy();
    Print(what, time, "from the host", host_time);
  };
  const auto disc = test::LayDisc({{"file", data}});
  test::WriteDisc(dir.path() / "disc", disc);
  filesystem::DiscImageDevice disc_image("", dir.path() / "disc");
  measure("64 MB from a disc image", disc_image, "disc");

  test::WriteStfs(dir.path() / "stfs", {{{"file", data}}});
  filesystem::StfsContainerDevice package("", dir.path() / "stfs");
  measure("64 MB from a package", package, "stfs");

  test::WriteSvod(dir.path() / "svod", disc, test::SvodForm::kSingleFile);
  filesystem::StfsContainerDevice disc_package("", dir.path() / "svod");
  measure("64 MB from a disc in a package", disc_package, "svod");
}

}  // namespace qel::bench
