/*
 * Writes content packages to a temporary folder, mounts them with StfsContainerDevice and compares
 * the paths, bytes and attributes it reports with what was written. The first tests use STFS
 * volumes, whose files are chains of blocks, and the last one SVOD volumes, which hold a disc
 * image. Damage is made by patching or shortening a sound package, after which either Initialize
 * refuses it or the files end early. Where the outcome alone does not show which path was taken,
 * the captured log does.
 */
#include <qel/filesystem/devices/content_package_device.h>

#include <catch2/catch_test_macros.hpp>
#include <thread>

#include "captured_log.h"
#include "device_reader.h"
#include "package_fixture.h"
#include "temp_dir.h"

namespace {

using namespace qel;
using filesystem::StfsContainerDevice;
using test::StfsPackage;
using test::SvodForm;
using Paths = std::vector<std::string>;

TEST_CASE("a package gives its files from blocks under all three levels of hash tables") {
  // A table covers 170 blocks, one of the next level 170 tables.
  const std::string spread = test::Pattern(6 * 0x1000 - 1);
  const std::string whole = test::Pattern(400 * 0x1000);
  // The block numbers of save.dat lie on both sides of the table limits: 169 ends the first table,
  // and 28,899 ends the first table of the next level, since 170 * 170 = 28,900. Block 28,900 is
  // therefore reached only through the third level. The last step goes back to block 0, so the
  // order comes from the chain and not from the position. 0xFFFF puts an entry in the root, and 1
  // is the index of Folder.
  const std::vector<test::PackageEntry> entries = {
      {"save.dat", spread, false, 0xFFFF, {169, 170, 171, 28'899, 28'900, 0}},
      {"Folder", "", true},
      {"whole", whole, false, 1},
      {"empty", "", false, 1},
  };
  test::TempDir dir;
  for (const StfsPackage& package :
       {StfsPackage{entries}, StfsPackage{entries, true}, StfsPackage{entries, false, 0}}) {
    CAPTURE(package.read_only, package.header_size);
    test::WriteStfs(dir.path() / "package", package);
    StfsContainerDevice device("\\Device\\Content\\1\\", dir.path() / "package");
    REQUIRE(device.Initialize());
    CHECK(device.is_read_only() == package.read_only);
    // Block 28,900 is the highest in use, and counting starts at 0.
    CHECK(device.total_allocation_units() == 28'901);

    CHECK(test::ListPaths(*device.ResolvePath("")) ==
          Paths{"save.dat", "Folder", "Folder\\whole", "Folder\\empty"});
    // The inner parentheses make Catch2 see a plain bool, so a failure does not print the whole
    // content.
    CHECK((test::ReadFile(device, "SAVE.DAT") == spread));
    CHECK((test::ReadFile(device, "folder\\whole") == whole));
    // Starts five bytes before the last block, so the first read crosses a block limit.
    CHECK((test::ReadFile(device, "folder\\whole", 399 * 0x1000 - 5) ==
           whole.substr(399 * 0x1000 - 5)));
    CHECK(test::ReadFile(device, "folder\\empty") == "");

    const filesystem::Entry* file = device.ResolvePath("save.dat");
    // The same attributes are expected in all three packages, whether or not the package is
    // read-only.
    CHECK(file->attributes() == 0x81);
    CHECK(file->allocation_size() == 6 * 0x1000);
    // An empty file still counts as one block.
    CHECK(device.ResolvePath("folder\\empty")->allocation_size() == 0x1000);
    // Both values count steps of 100 ns. They lie 36,890 seconds apart, which is the time from
    // 13:45:10 to midnight.
    CHECK(file->create_timestamp() == 129'185'775'100'000'000);  // 2010-05-17 13:45:10
    CHECK(file->write_timestamp() == 129'186'144'000'000'000);   // 2010-05-18
  }
}

TEST_CASE("a damaged package is refused or its files end where the damage begins") {
  using namespace std::string_literals;
  constexpr u64 kBase = 0xA000, kBlock = 0x1000;
  // The volume: two copies of the hash table, of which the second is current, the records, three
  // blocks of "a", the blocks of "dir/b". A table entry ends with the next block, a record is 64
  // bytes.
  constexpr u64 kTable = kBase + kBlock, kRecords = kBase + 2 * kBlock;
  // Gives the offset of the three-byte number, high byte first, of the block that follows. For
  // block 1 it is 0xB000 + 24 + 21 = 0xB02D.
  const auto next_of = [&](u32 block) { return kTable + block * 24 + 21; };
  const std::string a = test::Pattern(3 * kBlock), b = "in the folder";
  const Paths all = {"a", "dir", "dir\\b"};
  struct Case {
    const char* what;
    u64 offset;
    std::string bytes;
    // An empty list would instead mean a package that mounts without entries.
    std::optional<Paths> paths;  // Nothing when the package must be refused.
    std::size_t size_of_a = 3 * kBlock;
  };
  // Block 0 holds the records, blocks 1 to 3 hold "a" and block 4 holds "b". With block 2 leading
  // back to 1, "a" ends after two blocks instead of repeating. Record 2, at 128, belongs to "b":
  // its folder number 7 has no record, and 0 is the file "a", so "b" disappears in both cases. The
  // length 0x3F asks for 63 bytes, but the name field ends at 0x28. Strings with zero bytes need
  // the s suffix, as a plain literal would end at the first zero.
  const Case cases[] = {
      {"nothing", 0, "CON ", all},
      {"another kind of file", 0, "CONX", {}},
      {"an unknown volume", 0x3AC, "\2", {}},
      {"folder records outside the file", 0x37F, "\1", {}},
      {"folder records in a circle", next_of(0), "\0\0\0"s, all},
      {"a chain that ends early", next_of(1), "\xFF\xFF\xFF", all, kBlock},
      {"a chain in a circle", next_of(2), "\0\0\1"s, all, 2 * kBlock},
      {"a chain that leaves the file", next_of(2), "\x40\0\0"s, all, 2 * kBlock},
      {"the folder's number", kRecords + 128 + 0x32, "\0\7"s, Paths{"a", "dir"}},
      {"a file for a folder", kRecords + 128 + 0x32, "\0\0"s, Paths{"a", "dir"}},
      {"a name of another place", kRecords, ".", Paths{"dir", "dir\\b"}},
      {"a name longer than its field", kRecords + 0x28, "\x3F", Paths{"dir", "dir\\b"}},
  };
  test::TempDir dir;
  test::WriteStfs(dir.path() / "sound", {{{"a", a}, {"dir", "", true}, {"b", b, false, 1}}});
  const std::string sound = test::ReadAll(dir.path() / "sound");
  for (const Case& damage : cases) {
    CAPTURE(damage.what);
    std::string package = sound;
    package.replace(damage.offset, damage.bytes.size(), damage.bytes);
    StfsContainerDevice device("", dir.Write("damaged", package));
    REQUIRE(device.Initialize() == damage.paths.has_value());
    if (!damage.paths) continue;
    CHECK(test::ListPaths(*device.ResolvePath("")) == *damage.paths);
    // Two cases make the name of "a" invalid, and then there is no file to read.
    if (device.ResolvePath("a"))
      CHECK((test::ReadFile(device, "a") == a.substr(0, damage.size_of_a)));
  }

  // A truncated copy returns no bytes of other blocks.
  StfsContainerDevice cut("", dir.Write("cut", sound.substr(0, kRecords + 2 * kBlock + 100)));
  REQUIRE(cut.Initialize());
  // The cut leaves block 0, block 1 and 100 bytes of block 2.
  CHECK((test::ReadFile(cut, "a") == a.substr(0, kBlock + 100)));
  // This length ends before kBase, so the hash tables and the records are gone.
  CHECK_FALSE(StfsContainerDevice("", dir.Write("cut", sound.substr(0, 0x9719))).Initialize());
}

TEST_CASE("two threads read one package at once") {
  const std::string a = test::Pattern(3'000'000), b = test::Pattern(2'999'999);
  test::TempDir dir;
  test::WriteStfs(dir.path() / "package", {{{"a", a}, {"b", b}}});
  StfsContainerDevice device("", dir.path() / "package");
  REQUIRE(device.Initialize());
  // Each thread has its own flag, and the comparison is reported only after the join, when nothing
  // writes to the flags any more.
  const auto read = [&](const char* path, const std::string& expected, bool* same) {
    for (int i = 0; i < 20; ++i) *same &= test::ReadFile(device, path) == expected;
  };
  bool same_a = true, same_b = true;
  std::jthread other(read, "a", std::cref(a), &same_a);
  read("b", b, &same_b);
  other.join();
  CHECK((same_a && same_b));
}

TEST_CASE("a package is found below a folder, and its header without mounting it") {
  test::TempDir dir;
  dir.Write("content/empty", "");
  // The text begins with the four bytes "CON " of a real package but is too short to hold a
  // header.
  dir.Write("content/other.txt", "CON is not enough");
  // The link forms a cycle, so a search that followed it would come back to the same folder again
  // and again.
  std::filesystem::create_directory_symlink(dir.path(), dir.path() / "content" / "a link upwards");
  StfsContainerDevice none("", dir.path());
  CHECK_FALSE(none.Initialize());

  const auto package = dir.path() / "content" / "save";
  test::WriteStfs(package, {{{"a", "found"}}});
  StfsContainerDevice device("", dir.path());
  REQUIRE(device.Initialize());
  CHECK(test::ReadFile(device, "a") == "found");

  std::string bytes = test::ReadAll(package);
  // The names are big-endian UTF-16, and the second language's name begins 0x100 bytes after the
  // first. The explicit length keeps the zero bytes.
  bytes.replace(0x411, 4, "\0S\0v", 4);
  bytes.replace(0x411 + 0x100, 2, "\x65\xE5", 2);
  dir.Write("content/save", bytes);
  const auto header = StfsContainerDevice::ReadPackageHeader(package);
  REQUIRE(header);
  CHECK(header->metadata.display_name(1) == u"Sv");
  CHECK(header->metadata.display_name(2) == u"\u65E5");
  // A number without a name field falls back to the first name, while language 10 has a field that
  // is empty and stays so.
  CHECK(header->metadata.display_name(99) == u"Sv");
  CHECK(header->metadata.display_name(10).empty());
  CHECK_FALSE(StfsContainerDevice::ReadPackageHeader(dir.path() / "content/other.txt"));
}

TEST_CASE("a disc within a package is read in each layout") {
  // The film spans several hash blocks, and in the data files the end of the first one.
  const std::string film = test::Pattern(2'000'000);
  const auto disc = [&](u32 sector) {
    return test::LayDisc({{"default.xex", test::Pattern(5000)},
                          test::DiscFolder("media", {{"film", film, {}, 0x80, sector}}),
                          {"z", ""}});
  };
  struct Case {
    SvodForm form;
    u32 film_sector;
    const char* layout;
  };
  test::TempDir dir;
  for (const auto& [form, film_sector, layout] :
       {Case{SvodForm::kPlain, 82'500, "SVOD appears to use an XSF layout"},
        Case{SvodForm::kEnhanced, 82'500, "SVOD uses an EGDF layout."},
        Case{SvodForm::kSingleFile, 0, "SVOD is a single file."}}) {
    CAPTURE(static_cast<int>(form));
    const auto path = dir.path() / std::to_string(static_cast<int>(form));
    test::WriteSvod(path, disc(film_sector), form);
    StfsContainerDevice device("", path);
    // Has to exist before Initialize, because the detected layout is checked by its log line.
    const test::CapturedLog log;
    REQUIRE(device.Initialize());
    CHECK(std::ranges::any_of(log.Messages(),
                              [&](const auto& line) { return line.starts_with(layout); }));
    CHECK(device.is_read_only());
    CHECK(test::ListPaths(*device.ResolvePath("")) ==
          Paths{"default.xex", "media", "media\\film", "z"});
    CHECK((test::ReadFile(device, "default.xex") == test::Pattern(5000)));
    CHECK((test::ReadFile(device, "media\\film") == film));
    CHECK(test::ReadFile(device, "z") == "");
    CHECK(device.ResolvePath("media")->attributes() == 0x11);
    CHECK(device.ResolvePath("media\\film")->attributes() == 0x81);
  }

  // A file ends where the data files lack its bytes, and all of them must be there.
  const auto path = dir.path() / std::to_string(static_cast<int>(SvodForm::kPlain));
  std::filesystem::resize_file(test::SvodDataFile(path, 0), 0xA290000 - 1000);
  StfsContainerDevice cut("", path);
  REQUIRE(cut.Initialize());
  // The second data file begins with sector 82,824, which is 324 sectors or 663,552 bytes into the
  // film. With 1,000 bytes missing before that point, reading must stop at 662,552 and not go on
  // with the second file.
  CHECK((test::ReadFile(cut, "media\\film") == film.substr(0, (82'824 - 82'500) * 2048 - 1000)));
  // The damage adds up from here: first one data file is missing, then the whole folder.
  std::filesystem::remove(test::SvodDataFile(path, 1));
  const std::string opening = "Failed to open STFS container: " + path.string() + ": ";
  const test::CapturedLog log;
  CHECK_FALSE(StfsContainerDevice("", path).Initialize());
  CHECK(log.Messages().back() == opening + "SVOD expecting 2 data fragments, but 1 are present.");
  std::filesystem::remove_all(path.string() + ".data");
  CHECK_FALSE(StfsContainerDevice("", path).Initialize());
  CHECK(log.Messages().back() == opening + "STFS container is multi-file, but path " +
                                     path.string() + ".data does not exist.");

  // The log says which part of a truncated volume cannot be read.
  const auto single = dir.path() / std::to_string(static_cast<int>(SvodForm::kSingleFile));
  // An entry has 14 bytes before its name, so name - 14 is where the entry starts.
  const u64 name = test::ReadAll(single).find("default.xex");
  for (const auto& [size, line] : {
           std::pair{name + 3, fmt::format("directory entry name at 0x{:X} in file 0", name - 14)},
           {name - 3, fmt::format("directory entry at 0x{:X} in file 0", name - 14)},
           {u64{0xD014}, "root block data at 0xD014"},
           {u64{0xD013}, "SVOD magic at 0x12000"},
       }) {
    // The sizes go down from case to case, since growing the file again would fill it with zeros
    // instead of the old bytes.
    std::filesystem::resize_file(single, size);
    CHECK_FALSE(StfsContainerDevice("", single).Initialize());
    CHECK(log.Messages().back().ends_with("SVOD failed to read " + line));
  }
}

}  // namespace
