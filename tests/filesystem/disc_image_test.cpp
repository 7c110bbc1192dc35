/*
 * Builds disc images with the mkdisc writer in a temporary folder, mounts them with
 * DiscImageDevice and compares what the device lists, reads and maps with what was written. A test
 * writes the image, constructs the device on it and calls Initialize, and resolves paths once that
 * has succeeded. The last test starts from one sound image and overwrites a few bytes per case, so
 * it depends on the exact layout of the directory records.
 */
#include <qel/filesystem/devices/disc_image_device.h>

#include <catch2/catch_test_macros.hpp>

#include "device_reader.h"
#include "mkdisc/disc_writer.h"
#include "temp_dir.h"

namespace {

using namespace qel;
using filesystem::DiscImageDevice;
using filesystem::Entry;
using mkdisc::DiscFolder;
using Paths = std::vector<std::string>;

TEST_CASE("a disc image shows its files wherever the game's partition begins") {
  const std::string movie = test::Pattern(300'000);
  const auto disc = mkdisc::LayDisc({
      {"empty", ""},
      DiscFolder("media",
                 {{"a.bin", movie}, {"b.bin", test::Pattern(512)}, DiscFolder("none", {})}),
      {"start.xex", test::Pattern(513)},
  });
  test::TempDir dir;
  // The same path is written again for each offset, and a new device has to find the partition by
  // itself, since it is not told game_offset.
  for (const u64 game_offset : {0x0, 0xFB20, 0xFD90000}) {
    CAPTURE(game_offset);
    mkdisc::WriteDisc(dir.path() / "disc.iso", disc, game_offset);
    DiscImageDevice device("\\Device\\Cdrom0", dir.path() / "disc.iso");
    REQUIRE(device.Initialize());

    CHECK(test::ListPaths(*device.ResolvePath("")) ==
          Paths{"empty", "media", "media\\a.bin", "media\\b.bin", "media\\none", "start.xex"});
    CHECK(test::ReadFile(device, "\\MEDIA\\a.bin") == movie);
    // Starting at 299,990 of 300,000 bytes leaves the last 10. The path is accepted without a
    // leading separator too.
    CHECK(test::ReadFile(device, "media\\a.bin", 299'990) == movie.substr(299'990));
    CHECK(test::ReadFile(device, "empty") == "");
    const auto allocated = [&](const char* path) {
      return device.ResolvePath(path)->allocation_size();
    };
    // Sizes are rounded up to units of 512, so 513 bytes take 1024, and an empty file still counts
    // as one unit.
    CHECK(allocated("empty") == 512);
    CHECK(allocated("media\\b.bin") == 512);
    CHECK(allocated("start.xex") == 1024);
    CHECK(device.ResolvePath("media")->attributes() == 0x11);
    CHECK(device.ResolvePath("start.xex")->attributes() == 0x81);
  }
}

TEST_CASE("a mapped file of a disc image ends where the file does") {
  test::TempDir dir;
  mkdisc::WriteDisc(dir.path() / "disc.iso", mkdisc::LayDisc({{"a", "0123456789"}, {"b", "next"}}));
  DiscImageDevice device("", dir.path() / "disc.iso");
  REQUIRE(device.Initialize());
  Entry* entry = device.ResolvePath("a");
  using Mode = memory::MappedMemory::Mode;
  // A length of 0 asks for the rest of the file. A length that is too great is cut, so 100 bytes
  // from offset 4 of 10 give 6, and a start right at the end gives no view.
  const auto text = [&](u64 offset, u64 length) {
    const auto view = entry->OpenMapped(Mode::kRead, offset, length);
    return view ? std::string(view->data(), view->data() + view->size()) : "none";
  };
  CHECK(text(0, 0) == "0123456789");
  CHECK(text(4, 3) == "456");
  CHECK(text(4, 100) == "456789");
  CHECK(text(10, 1) == "none");
  CHECK(entry->OpenMapped(Mode::kReadWrite, 0, 0) == nullptr);
}

TEST_CASE("a folder of a disc may be one chain of thousands of records") {
  std::vector<mkdisc::DiscNode> files;
  // Names of five digits sort alike as text and as numbers, which the check for order below relies
  // on. That check would accept duplicates, so the count is compared as well.
  for (int i = 10'000; i < 19'000; ++i) files.push_back({std::to_string(i), ""});
  test::TempDir dir;
  mkdisc::WriteDisc(dir.path() / "disc.iso", mkdisc::LayDisc(files, mkdisc::RecordTree::kChain));
  DiscImageDevice device("", dir.path() / "disc.iso");
  REQUIRE(device.Initialize());
  const Paths paths = test::ListPaths(*device.ResolvePath(""));
  CHECK(paths.size() == files.size());
  CHECK(std::ranges::is_sorted(paths));
}

TEST_CASE("a damaged disc image is refused or lacks the damaged files") {
  using namespace std::string_literals;
  // The folder's records are a tree with "two" on top; a record is two subtrees (u16), block,
  // length, attributes, length of the name, name. "sub" is the record at 5, "zed" that at 10.
  constexpr int kSubtrees = -14, kBlock = -10, kLength = -6, kName = 0;
  const Paths all = {"sub", "sub\\one", "two", "zed"};
  struct Case {
    const char* what;
    const char* where;  // The text from which `offset` counts.
    int offset;
    std::string bytes;
    std::optional<Paths> paths;  // Nothing when the image must be refused.
  };
  // Bytes that contain zeros need the s suffix, or the text would stop at the first zero. Subtrees
  // are given in units of 4 bytes: 14 bytes and a name of 3 are padded to 20, so the second record
  // is at 5 and the third at 10. In the circle, "zed" thus has itself and "sub" as subtrees, yet
  // no name may be listed twice. The folder that contains its parent is "one", given block 0x25,
  // length 0x800 and attributes 0x10.
  const Case cases[] = {
      {"nothing", "one", kName, "one", all},
      {"no volume", "MICROSOFT", 0, "m", {}},
      {"root of 12 bytes", "MICROSOFT", 24, "\x0C\0\0\0"s, {}},
      {"root of 13 bytes", "MICROSOFT", 24, "\x0D\0\0\0"s, all},
      {"root outside the image", "MICROSOFT", 22, "\1", {}},
      {"record outside the image", "two", kSubtrees, "\xF0\xF0", {}},
      {"folder outside the image", "sub", kBlock, "\xF0\xF0", {}},
      {"file that runs out of the image", "two", kLength, "\xFF\xFF\xFF\xFF", all},
      {"records in a circle", "zed", kSubtrees, "\x0A\0\5\0"s, all},
      {"folder that contains its parent", "one", kBlock, "\x25\0\0\0\0\x08\0\0\x10"s, all},
      {"padding", "one", kSubtrees, "\xFF\xFF\xFF\xFF", Paths{"sub", "two", "zed"}},
      {"name of another place", "one", kName, "..\\", Paths{"sub", "two", "zed"}},
      {"name that is not UTF-8", "one", kName, "on\xE9",
       Paths{"sub", "sub\\on\u00E9", "two", "zed"}},
  };
  test::TempDir dir;
  mkdisc::WriteDisc(
      dir.path() / "disc.iso",
      mkdisc::LayDisc({DiscFolder("sub", {{"one", "1"}}), {"two", "2"}, {"zed", "3"}}));
  const std::string sound = test::ReadAll(dir.path() / "disc.iso");
  for (const Case& damage : cases) {
    CAPTURE(damage.what);
    std::string image = sound;
    // The new bytes replace as many old ones, so nothing behind them moves. For "two" and kLength
    // they begin 6 bytes before the name.
    image.replace(image.find(damage.where) + damage.offset, damage.bytes.size(), damage.bytes);
    DiscImageDevice device("", dir.Write("damaged.iso", image));
    REQUIRE(device.Initialize() == damage.paths.has_value());
    if (!damage.paths) continue;
    CHECK(test::ListPaths(*device.ResolvePath("")) == *damage.paths);
    // A read has to give a result even where the length runs out of the image; what it holds is
    // not compared.
    for (const std::string& path : *damage.paths) CHECK(test::ReadFile(device, path));
  }
  // These 0x10000 bytes end just where the volume descriptor would begin.
  CHECK_FALSE(DiscImageDevice("", dir.Write("short.iso", sound.substr(0, 0x10000))).Initialize());
}

}  // namespace
