/*
 * Checks how the files of a disc image are listed and how their names become paths on the host.
 * Images come from LayDisc, which is given a tree of names, or from RawDisc, which is given the
 * bytes of each directory so that a test can write broken records. PathsOn writes the sectors to a
 * temporary file and lists it, so a case can compare plain paths or count them.
 */
#include "xdvdfs.h"

#include <catch2/catch_test_macros.hpp>
#include <cstring>

#include "fixtures.h"
#include "mkdisc/disc_writer.h"

namespace orrun::test {
namespace {

using namespace qel::mkdisc;
using namespace std::string_literals;

Lines PathsOn(const DiscSectors& sectors) {
  const TempDir dir;
  WriteDisc(dir.path() / "disc", sectors);
  File image = File::open(dir.path() / "disc");
  Lines paths;
  for (const DiscEntry& entry : list_disc_files(image, find_xdvdfs_volume(image))) {
    paths.push_back(entry.path);
  }
  return paths;
}

template <typename T>
std::string Bytes(T value) {
  return {reinterpret_cast<const char*>(&value), sizeof(value)};
}

// A directory record of 16 bytes, which is 4 offset units.
std::string Record(char name, u16 left, u16 right, u32 folder_sector = 0, u32 size = kSectorSize) {
  // 0x10 marks a folder and 0x80 a file. After the name's length, 1, and the name, 0xFF fills the
  // last byte, so the second record of a directory is at offset 4 and the third at 8.
  return Bytes(left) + Bytes(right) + Bytes(folder_sector) + Bytes(size) +
         (folder_sector ? '\x10' : '\x80') + '\1' + name + '\xFF';
}

// The directories follow each other from sector 40, the root.
DiscSectors RawDisc(const Lines& directories) {
  DiscSectors sectors = {{32, "MICROSOFT*XBOX*MEDIA" + Bytes(40u) + Bytes(kSectorSize)}};
  for (u32 i = 0; i < directories.size(); ++i) sectors[40 + i] = directories[i];
  return sectors;
}

TEST_CASE("a disc's files are listed in order, with Latin-1 names as UTF-8") {
  CHECK(PathsOn(LayDisc({{"z", "1"}, DiscFolder("media", {{"caf\xE9", ""}}), {"a", "2"}})) ==
        Lines{"a", "media/café", "z"});
  CHECK(PathsOn(LayDisc({})).empty());
}

TEST_CASE("volume offsets are tried in their fixed order") {
  const TempDir dir;
  const fs::path path = dir.Write("disc", "");
  // Earlier marks stay in the file, since opening it for reading and writing does not cut it. Each
  // new one must win over those before it, so offset 0 has to be tried first.
  for (const u64 base : {0x18300000, 0x02080000, 0x0FD90000, 0}) {
    std::fstream(path).seekp(base + 0x10000) << "MICROSOFT*XBOX*MEDIA12345678";
    File image = File::open(path);
    CHECK(find_xdvdfs_volume(image).base == base);
  }
}

TEST_CASE("malformed directory trees are walked once and in bounded time") {
  SECTION("records that point back, to an empty slot and out of the directory") {
    // The left link of b is its own offset, 4, and its right link, 0xFFFF, is far past the sector.
    // c is reached from a, but 0xFFFF as its left link marks an empty slot.
    CHECK(PathsOn(RawDisc({Record('a', 4, 8) + Record('b', 4, 0xFFFF) +
                           Record('c', 0xFFFF, 0xFFFF)})) == Lines{"a", "b"});
  }
  SECTION("a record whose last byte is past the end of its folder") {
    // The fields before a name take 14 bytes. The second record begins at byte 16, so 13 more
    // bytes leave out the length of its name.
    const u32 size = 16 + 13;
    CHECK(PathsOn(RawDisc({Record('d', 0, 0, 41, size), Record('a', 4, 0) + Record('b', 0, 0)})) ==
          Lines{"d/a"});
  }
  SECTION("a folder that lists itself twice") {
    CHECK(PathsOn(RawDisc({Record('a', 4, 8, 40) + Record('b', 0, 0, 40) + Record('f', 0, 0)})) ==
          Lines{"f"});
  }
  SECTION("a chain in which each folder lists the next twice ends at depth 64") {
    Lines chain;
    // Each level would double the visits to the next. The 65 files are those of the root and of 64
    // levels below it.
    for (u32 next = 41; next < 110; ++next) {
      chain.push_back(Record('a', 4, 8, next) + Record('b', 0, 0, next) + Record('f', 0, 0));
    }
    CHECK(PathsOn(RawDisc(chain)).size() == 65);
  }
  SECTION("a chain of folders with the longest names ends where paths get too long") {
    std::vector<DiscNode> files;
    for (int depth = 0; depth < 20; ++depth) {
      files = {{"f", ""}, DiscFolder(std::string(255, 'n'), std::move(files))};
    }
    // 16 names and as many separators are 4096 bytes.
    CHECK(PathsOn(LayDisc(std::move(files))).size() == 17);
  }
  SECTION("folders that overlap are read up to the size of the image") {
    // Each folder extends to the end of the image and lists the next, which begins one sector
    // later.
    Lines folders;
    const u32 count = 60;
    for (u32 i = 0; i < count; ++i) {
      // The next folder's 59 - i sectors from 41 + i end at sector 100, the end of the image. The
      // first three folders already have 1 + 59 + 58 sectors, more than the image, so the walk
      // stops before it finds all 60 files.
      folders.push_back(Record('a', 4, 0, 41 + i, (count - 1 - i) * kSectorSize) +
                        Record('f', 0, 0));
    }
    CHECK(PathsOn(RawDisc(folders)).size() < count);
  }
  SECTION("records that overlap, below a long path") {
    Lines folders;
    for (u32 next = 41; next < 56; ++next) {
      folders.push_back(Bytes(0u) + Bytes(next) + Bytes(next < 55 ? kSectorSize : 0x40000) +
                        "\x10\xFF" + std::string(255, 'n'));
    }
    // Each of its 4-byte units is a file without a name, and leads to the next unit.
    std::string& files = folders.emplace_back();
    // The low half, 0, is the left link and the high half the right one, so the first unit leads
    // to offset 1. The kind and the length of the name fall on zero bytes of a later unit.
    for (u32 i = 1; i < 0x10000; ++i) files += Bytes(i << 16);
    CHECK(ErrorOf([&] { PathsOn(RawDisc(folders)); }) == "The disc image lists too many files.");
  }
  SECTION("a folder larger than the image") {
    CHECK(ErrorOf([] {
            PathsOn(RawDisc({Record('a', 0, 0, 41, 0xFFFFFFFF)}));
          }).starts_with("Could not read the disc directory: "));
  }
}

TEST_CASE("disc paths cannot leave the destination") {
  for (const std::string& path :
       {".."s, "."s, "a/../b"s, "..\\"s, "..\\."s, "a\\b"s, "a\\.."s, ".\\a"s, "\\a"s, "C:"s,
        "x/c:a"s, "/a"s, "a//b"s, "a/"s, ""s, "..\0x"s}) {
    INFO(path);
    CHECK(ErrorOf([&] {
            safe_disc_path("/out", path);
          }).starts_with("Unsafe file name on the disc: "));
  }
  CHECK(safe_disc_path("/out", "media/..a.bin") == "/out/media/..a.bin");
  CHECK(safe_disc_path("/out", "a\\/b\\.") == "/out/a/b");
}

}  // namespace
}  // namespace orrun::test
