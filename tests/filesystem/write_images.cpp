// write_images FOLDER: writes one image of each kind, and beside them a.bin, which is \media\a.bin
// in all of them. For trying programs by hand:
//   qelprobe vfs FOLDER/disc.iso cat '\media\a.bin' | cmp - FOLDER/a.bin

#include <cstdio>
#include <fstream>

#include "device_reader.h"
#include "package_fixture.h"

int main(int argc, char** argv) {
  using namespace qel::test;
  if (argc != 2) {
    std::fprintf(stderr, "usage: write_images FOLDER\n");
    return 2;
  }
  const std::filesystem::path folder = argv[1];
  std::filesystem::create_directories(folder);
  const std::string data = Pattern(100'000'000);
  std::ofstream(folder / "a.bin", std::ios::binary) << data;

  const auto disc = [&](u32 sector) {
    return LayDisc(
        {{"default.xex", "a program"}, DiscFolder("media", {{"a.bin", data, {}, 0x80, sector}})});
  };
  WriteDisc(folder / "disc.iso", disc(0));
  // The file runs on into the second data file.
  WriteSvod(folder / "game.svod", disc(60'000), SvodForm::kPlain);
  const std::vector<PackageEntry> entries = {
      {"save", "a save"}, {"media", "", true}, {"a.bin", data, false, 1}};
  WriteStfs(folder / "save.con", {entries});
  WriteStfs(folder / "update.live", {entries, true});
}
