/*
 * Mounts real temporary folders with HostPathDevice and compares the guest's view of them with the
 * host's. The tests change the folder from both sides, through entries and files of the device and
 * directly on the host, before or after Initialize. Counters and a hook around the host's file
 * queries show how much a lookup or a list costs and what happens when the folder changes in the
 * middle of one. Tests that rename or that use paths with a drive name hand the device to a
 * VirtualFileSystem first, because such paths are resolved there.
 */
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/file.h>
#include <qel/filesystem/host_file.h>
#include <qel/filesystem/vfs.h>
#include <qel/filesystem/wildcard.h>
#include <qel/string/string_buffer.h>

#include <catch2/catch_test_macros.hpp>
#include <chrono>
#include <functional>

#define QEL_COUNT_FILE_QUERIES
#include "device_reader.h"
#include "file_queries.h"
#include "temp_dir.h"

namespace {

using namespace qel;
using namespace qel::filesystem;
using Paths = std::vector<std::string>;

TEST_CASE("a host folder shows its whole tree with the sizes the guest expects") {
  test::TempDir dir;
  dir.Write("b/inner", "x");
  dir.Write("A", std::string(513, 'x'));
  dir.Write("empty", "");
  HostPathDevice device("\\Device\\Disc", dir.path(), true, false);
  REQUIRE(device.Initialize());
  Entry* root = device.ResolvePath("");
  CHECK(test::ListPaths(*root) == Paths{"A", "b", "b\\inner", "empty"});
  CHECK(root->GetChild("a")->allocation_size() == 1024);
  CHECK(root->GetChild("empty")->allocation_size() == 512);
  // On a read-only device a file has the read-only bit beside the normal one, while the folder
  // below has no such bit.
  CHECK(root->GetChild("empty")->attributes() == 0x81);
  CHECK(root->GetChild("b")->attributes() == 0x10);
  CHECK_FALSE(root->GetChild("A")->SetWriteTimestamp(1));
  string::StringBuffer dump;
  device.Dump(&dump);
  // The root's name is empty, hence the line break at the start. A level is indented by two
  // spaces.
  CHECK(dump.to_string() == "\n  A\n  b\n    inner\n  empty\n");
}

TEST_CASE("attributes and times are kept for the guest, and a folder stays one") {
  test::TempDir dir;
  dir.Write("folder/file", "");
  HostPathDevice device("", dir.path(), false, false);
  REQUIRE(device.Initialize());
  Entry* file = device.ResolvePath("folder\\file");
  CHECK(file->SetAttributes(kAttributeReadOnly));
  CHECK(file->SetWriteTimestamp(77));
  CHECK(file->attributes() == kAttributeReadOnly);
  CHECK(file->write_timestamp() == 77);
  // The call succeeds although the value lacks the directory flag, and the entry must still be a
  // folder afterwards.
  CHECK(file->parent()->SetAttributes(kAttributeNormal));
  CHECK(file->parent()->is_directory());
}

TEST_CASE("a file that is written again has a new time, the one that the host keeps") {
  test::TempDir dir;
  const std::filesystem::path path = dir.Write("folder/file", "old");
  const auto long_ago = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
  // These run in order on one host file, and each finds something to change: the write leaves 3
  // bytes, the resize cuts them to 2 and the truncation removes those.
  const std::pair<const char*, std::function<bool(File&)>> changes[] = {
      {"write",
       [](File& file) {
         const u8 byte = 0;
         u64 count;
         return file.WriteSync({&byte, 1}, 0, &count) == 0;
       }},
      {"resize", [](File& file) { return file.SetLength(2) == 0; }},
      {"truncate", [](File& file) { return file.entry()->Truncate(); }},
  };
  for (const auto& [name, change] : changes) {
    CAPTURE(name);
    // The time is set back before the device reads the folder, so the entry starts with the old
    // time. An hour's distance makes the new time greater even if the host's clock is coarse.
    std::filesystem::last_write_time(path, long_ago);
    HostPathDevice device("", dir.path(), false, false);
    REQUIRE(device.Initialize());
    Entry* const entry = device.ResolvePath("folder\\file");
    const u64 before = entry->write_timestamp();
    File* file;
    REQUIRE(entry->Open(kAccessGenericWrite, &file) == 0);
    CHECK(change(*file));
    // The times are compared after the file is closed, when nothing more can change the one on the
    // host.
    file->Destroy();
    CHECK(entry->write_timestamp() > before);
    FileInfo info;
    REQUIRE(GetInfo(path, &info));
    CHECK(entry->write_timestamp() == info.write_timestamp);
  }
}

TEST_CASE("a missing folder is created for writing only") {
  test::TempDir dir;
  const auto path = dir.path() / "new" / "folder";
  // The read-only attempt has to come first, because the writable device creates both missing
  // folders and leaves them there.
  CHECK_FALSE(HostPathDevice("", path, true, false).Initialize());
  CHECK(HostPathDevice("", path, false, false).Initialize());
  CHECK(std::filesystem::is_directory(path));
  // A folder cannot be created below a plain file, so being writable does not help here.
  CHECK_FALSE(HostPathDevice("", dir.Write("file", "") / "below", false, false).Initialize());
}

TEST_CASE("links may lead to other folders but not round in a circle") {
  test::TempDir dir;
  test::TempDir other;
  other.Write("shared", "linked");
  dir.Write("sub/file", "");
  std::filesystem::create_directory_symlink(dir.path(), dir.path() / "sub" / "up");
  std::filesystem::create_directory_symlink(other.path(), dir.path() / "link");
  HostPathDevice device("", dir.path(), false, false);
  REQUIRE(device.Initialize());
  CHECK(test::ListPaths(*device.ResolvePath("")) ==
        Paths{"link", "link\\shared", "sub", "sub\\file"});
  // A lookup by name can find what a list left out, so it has to refuse the circle on its own.
  CHECK_FALSE(device.ResolvePath("sub\\up"));

  // Deleting a link deletes nothing behind it.
  CHECK(device.ResolvePath("link")->Delete());
  CHECK(test::ReadAll(other.path() / "shared") == "linked");
}

TEST_CASE("what appears in the folder later is found by name, in any spelling") {
  test::TempDir dir;
  dir.Write("sub/known", "");
  HostPathDevice device("", dir.path(), false, false);
  REQUIRE(device.Initialize());
  Entry* root = device.ResolvePath("");
  dir.Write("Late/Inner", "content");
  dir.Write("sub/OTHER", "");
  dir.Write("sub/Exact", "");
  // The host has two folders by now, but the list still counts "sub" alone. The lookups below find
  // the new names without a new list.
  CHECK(root->children().size() == 1);
  CHECK(test::ReadFile(device, "late\\inner") == "content");
  CHECK(device.ResolvePath("sub\\Exact"));
  // The entry takes the spelling of the host, not that of the request.
  CHECK(device.ResolvePath("sub\\other")->name() == "OTHER");
  CHECK_FALSE(device.ResolvePath("sub\\none"));
  CHECK(device.ResolvePath("sub\\other")->Delete());
  CHECK_FALSE(device.ResolvePath("sub\\other"));
}

TEST_CASE("a file is found without a look at the others, and going through them stops nobody") {
  constexpr int kFiles = 40;
  test::TempDir dir;
  for (int i = 0; i < kFiles; ++i) {
    // File number i is i bytes long, so the size of 7 below proves that the right file was found.
    dir.Write("folder/File" + std::to_string(i), std::string(i, 'x'));
  }
  // A link to nothing is left out of the list, while the link to File7 is listed with the size and
  // time of its target. That makes 41 entries for 40 files.
  std::filesystem::create_symlink("nowhere", dir.path() / "folder" / "dangling");
  std::filesystem::create_symlink("File7", dir.path() / "folder" / "link");
  HostPathDevice device("", dir.path(), false, false);
  REQUIRE(device.Initialize());
  {
    test::FileQueries queries;
    CHECK(device.ResolvePath("FOLDER\\FILE7")->size() == 7);
    CHECK_FALSE(device.ResolvePath("folder\\none"));
    // Two lookups, one in another spelling and one for a missing name, share this budget. Asking
    // the host about all 40 files would exceed it.
    CHECK(queries.count < 10);
  }
  test::FileQueries queries;
  const std::vector<Entry*> entries = device.ResolvePath("folder")->children();
  // The lower bound shows that the list is made here and does ask about the files; without it, the
  // zero below could mean that nothing was asked.
  CHECK(queries.count >= kFiles);
  CHECK(queries.blocking_count == 0);
  CHECK(entries.size() == kFiles + 1);
  for (const Entry* entry : entries) {
    CAPTURE(entry->name());
    FileInfo info;
    REQUIRE(GetInfo(dir.path() / "folder" / entry->name(), &info));
    CHECK(entry->size() == info.total_size);
    CHECK(entry->write_timestamp() == info.write_timestamp);
    CHECK(entry->attributes() == kAttributeNormal);
  }
}

TEST_CASE("a list is right although a file is renamed while the host is asked about it") {
  struct {
    const char* from;
    const char* to;
    Paths names;
  } const cases[] = {
      {"a", "b", {"a", "b", "c", "d", "sub"}},
      {"d", "b", {"a", "b", "c", "sub"}},
      {"b", "c", {"a", "c", "d", "sub"}},
      {"b", "sub\\b", {"a", "c", "d", "sub"}},
  };
  // The rename happens after "a" was handed out. Moving "d" onto "b" leaves one "b" and no "d",
  // and moving "b" into "sub" takes it from the list, although both were there when the
  // enumeration began.
  for (const auto& [from, to, names] : cases) {
    CAPTURE(from, to);
    test::TempDir dir;
    for (const char* name : {"a", "b", "c", "d", "sub/inner"}) dir.Write(name, "");
    auto device = std::make_unique<HostPathDevice>("game:", dir.path(), false, false);
    REQUIRE(device->Initialize());
    VirtualFileSystem vfs;
    vfs.RegisterDevice(std::move(device));
    Entry& root = *vfs.ResolvePath("game:");
    test::FileQueries queries;
    Paths found;
    u64 cursor = 0;
    while (const Entry* const entry = root.IterateChildren(WildcardEngine(), &cursor)) {
      found.push_back(entry->name());
      // The hook is set once, after the first name, so that it runs within the next call of
      // IterateChildren. The rename therefore enters the file system while that call is still
      // waiting for the host.
      if (found.size() > 1) continue;
      queries.during_next = [&] {
        CHECK(root.GetChild(from)->Rename(std::string("game:\\") + to, true) == 0);
      };
    }
    CHECK(found == names);
  }
}

TEST_CASE("names that lead out of the folder are none") {
  test::TempDir dir;
  dir.Write("secret", "");
  dir.Write("mounted/file", "");
  HostPathDevice device("", dir.path() / "mounted", false, false);
  REQUIRE(device.Initialize());
  Entry* root = device.ResolvePath("");
  CHECK_FALSE(device.ResolvePath("..\\secret"));
  // The slash counts as well as the backslash, because it separates folders on the host. Creation
  // is tried too, since it could reach outside even where a lookup finds nothing.
  for (const char* name : {"..", ".", "", "../secret", "..\\secret"}) {
    CHECK_FALSE(root->GetChild(name));
    CHECK_FALSE(root->CreateEntry(name, kAttributeNormal));
  }
}

TEST_CASE("a name that is no UTF-8 opens by its bytes and by the name that was listed") {
  test::TempDir dir;
  dir.Write("caf\xE9", "old text");
  auto device = std::make_unique<HostPathDevice>("game:", dir.path(), false, false);
  REQUIRE(device->Initialize());
  // The single byte E9 is listed as the UTF-8 form of the same letter. The copy of the name is
  // used below to open the file, so the device has to lead it back to the host's bytes.
  const std::string listed = device->ResolvePath("")->children().front()->name();
  CHECK(listed == "caf\u00E9");
  CHECK(test::ReadFile(*device, listed) == "old text");
  VirtualFileSystem vfs;
  vfs.RegisterDevice(std::move(device));
  CHECK(vfs.ResolvePath("game:\\CAF\xE9"));
}

// A game that knows a folder by its bytes adds the name that was listed in it.
TEST_CASE("the names of a path may differ in their encoding") {
  // In both pairs one name is a raw byte and the other UTF-8, so no single encoding of the whole
  // path matches the host.
  for (const auto& [folder, file] : {std::pair("caf\xE9", "th\u00E9"), {"caf\u00E9", "th\xE9"}}) {
    CAPTURE(folder);
    test::TempDir dir;
    dir.Write(std::string(folder) + "/" + file, "text");
    auto device = std::make_unique<HostPathDevice>("game:", dir.path(), false, false);
    REQUIRE(device->Initialize());
    VirtualFileSystem vfs;
    vfs.RegisterDevice(std::move(device));
    for (const char* path : {"game:\\caf\xE9\\th\u00E9", "game:\\caf\u00E9\\th\xE9"}) {
      CAPTURE(path);
      Entry* entry = vfs.ResolvePath(path);
      REQUIRE(entry);
      // The name with "2" is taken, given back, created anew and deleted, so the second path
      // starts from the same state as the first.
      CHECK(entry->Rename(std::string(path) + "2", false) == status::kSuccess);
      CHECK(entry->Rename(path, false) == status::kSuccess);
      CHECK(vfs.CreatePath(std::string(path) + "2", kAttributeNormal));
      CHECK(vfs.DeletePath(std::string(path) + "2"));
    }
    CHECK(test::ListPaths(*vfs.ResolvePath("game:")) == Paths{"caf\u00E9", "caf\u00E9\\th\u00E9"});
    vfs.RegisterSymbolicLink("link:", "game:\\caf\xE9");
    CHECK(vfs.DeletePath("link:\\th\u00E9"));
    // An empty folder shows that the renames and creations left no second file under another
    // encoding.
    CHECK(std::filesystem::is_empty(dir.path() / folder));
  }
}

}  // namespace
