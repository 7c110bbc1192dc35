/*
 * Exercises VirtualFileSystem from guest path to host file: links, mounts, opens, renames,
 * deletions and enumerations. Most tests use Fixture, which mounts a temporary folder at kDrive,
 * links "game:" to it and remembers the action of the last open. They act through guest paths and
 * then look at the folder on the host, so that an answer of success is not taken on trust. A file
 * that is kept open has to be destroyed by the test, since that decides whether its entry can be
 * deleted. The last tests cover a lack of file handles, changes during an enumeration, the null
 * device and threads.
 */
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/devices/null_device.h>
#include <qel/filesystem/vfs.h>
#include <qel/filesystem/wildcard.h>
#include <sys/resource.h>

#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <functional>
#include <string>
#include <thread>

#include "captured_log.h"
#include "temp_dir.h"

namespace {

using namespace qel;
using namespace qel::filesystem;

constexpr const char* kDrive = "\\Device\\Harddisk0\\Partition1";

// A host folder as the guest's "game:", and what an open did last.
struct Fixture {
  explicit Fixture(bool read_only = false, bool share_delete = false) {
    Mount(kDrive, dir.path(), read_only, share_delete);
    vfs.RegisterSymbolicLink("game:", kDrive);
  }

  void Mount(const char* path, const std::filesystem::path& folder, bool read_only = false,
             bool share_delete = false) {
    // The device has to be initialized before it is registered, because the file system takes
    // ownership of it.
    auto device = std::make_unique<HostPathDevice>(path, folder, read_only, share_delete);
    REQUIRE(device->Initialize());
    vfs.RegisterDevice(std::move(device));
  }

  // Opens and closes.
  X_STATUS Open(const char* path, FileDisposition disposition, u32 access = kAccessGenericRead,
                Entry* root = nullptr, bool is_directory = false, bool is_non_directory = false) {
    // Stays null when the open fails, in which case there is nothing to close. The action is kept
    // in the fixture for the test to compare.
    File* file = nullptr;
    const X_STATUS result = vfs.OpenFile(root, path, disposition, access, is_directory,
                                         is_non_directory, &file, &action);
    if (file) file->Destroy();
    return result;
  }

  // Creates the file if it is missing. The caller has to call Destroy on the result.
  File* Keep(const char* path, u32 access = kAccessGenericRead | kAccessGenericWrite) {
    File* file = nullptr;
    REQUIRE(vfs.OpenFile(nullptr, path, FileDisposition::kOpenIf, access, false, false, &file,
                         &action) == status::kSuccess);
    return file;
  }

  std::string Host(const char* name) const { return test::ReadAll(dir.path() / name); }
  bool OnHost(const char* name) const { return std::filesystem::exists(dir.path() / name); }

  // Declared before the file system so that it is destroyed after it, and the folder outlasts the
  // devices mounted on it.
  test::TempDir dir;
  VirtualFileSystem vfs;
  FileAction action{};
};

std::string Read(File* file, u64 offset = 0) {
  // Reads at most 100 bytes and drops the status, so a failed read that leaves the count alone
  // looks like an empty file.
  std::string text(100, ' ');
  u64 count = 0;
  file->ReadSync({reinterpret_cast<u8*>(text.data()), text.size()}, offset, &count);
  return text.substr(0, count);
}

X_STATUS Write(File* file, std::string_view text, u64 offset) {
  u64 count = 0;
  return file->WriteSync({reinterpret_cast<const u8*>(text.data()), text.size()}, offset, &count);
}

TEST_CASE("a guest path leads through links to the device mounted first") {
  Fixture fixture;
  fixture.dir.Write("Sub/a.txt", "first");
  test::TempDir other;
  other.Write("a.txt", "second");
  fixture.Mount("\\Device\\Harddisk0\\Partition1\\Sub", other.path());
  VirtualFileSystem& vfs = fixture.vfs;

  vfs.RegisterSymbolicLink("save:", "GAME:\\sub");
  // A second link of the same name changes nothing: "game:" keeps its first target, as the
  // comparison with kDrive shows.
  vfs.RegisterSymbolicLink("game:", "\\Device\\Nowhere");
  // The slashes become separators, "x" and ".." cancel out, and the links give
  // Partition1\sub\A.TXT. Both devices could answer for that path; the size of 5 is that of
  // "first", the text in the device mounted first.
  Entry* entry = vfs.ResolvePath("Save:/x/../A.TXT");
  REQUIRE(entry);
  CHECK(entry->absolute_path() == "\\Device\\Harddisk0\\Partition1\\Sub\\a.txt");
  CHECK(entry->size() == 5);
  CHECK(vfs.ResolvePath(entry->absolute_path()) == entry);
  CHECK(vfs.ResolvePath("game:") == vfs.ResolvePath(kDrive));

  CHECK_FALSE(vfs.ResolvePath("unknown:\\a.txt"));
  CHECK_FALSE(vfs.ResolvePath(""));
  // Removing "game:" breaks "save:" too, so a link's target is followed at each lookup and not
  // when it is registered. The second removal fails because the repeated registration left nothing
  // behind.
  CHECK(vfs.UnregisterSymbolicLink("GAME:"));
  CHECK_FALSE(vfs.ResolvePath("save:\\a.txt"));
  CHECK_FALSE(vfs.UnregisterSymbolicLink("game:"));
}

TEST_CASE("links that lead in a circle lead nowhere") {
  Fixture fixture;
  // The path grows on its way round: a:\file becomes b:\x\file, then a:\x\file, then b:\x\x\file.
  // It never repeats, so comparing it with earlier paths would not end the search.
  fixture.vfs.RegisterSymbolicLink("a:", "b:\\x");
  fixture.vfs.RegisterSymbolicLink("b:", "a:");
  CHECK_FALSE(fixture.vfs.ResolvePath("a:\\file"));
}

TEST_CASE("a path on no device is an error in the log, but for the one that games always ask for") {
  VirtualFileSystem vfs;
  const test::CapturedLog log;
  CHECK_FALSE(vfs.ResolvePath("ShaderDumppl:\\CompareBackEnds"));
  CHECK(log.Messages().size() == 1);
  CHECK_FALSE(vfs.ResolvePath("unknown:\\file"));
  // The total goes from 1 to 3, so the unknown path adds two messages where the well-known one
  // added one.
  CHECK(log.Messages().size() == 3);
}

TEST_CASE("a mount path that ends with a separator has a root as well") {
  test::TempDir dir;
  dir.Write("file", "");
  Fixture fixture;
  fixture.Mount("\\Device\\Content\\1\\", dir.path());
  fixture.vfs.RegisterSymbolicLink("save:", "\\Device\\Content\\1\\");
  CHECK(fixture.vfs.ResolvePath("save:\\file"));
  CHECK(fixture.vfs.ResolvePath("\\Device\\Content\\1\\file"));
  // The root is the same entry with and without the separator at the end.
  CHECK(fixture.vfs.ResolvePath("\\Device\\Content\\1") == fixture.vfs.ResolvePath("save:"));
}

TEST_CASE("an open does what its disposition says") {
  struct Case {
    FileDisposition disposition;
    X_STATUS missing;
    FileAction missing_action;
    X_STATUS existing;
    FileAction existing_action;
    const char* content;  // Of the existing file afterwards.
  };
  const Case cases[] = {
      {FileDisposition::kSupersede, status::kSuccess, FileAction::kCreated, status::kSuccess,
       FileAction::kSuperseded, ""},
      {FileDisposition::kOpen, status::kNoSuchFile, FileAction::kDoesNotExist, status::kSuccess,
       FileAction::kOpened, "old"},
      {FileDisposition::kCreate, status::kSuccess, FileAction::kCreated,
       status::kObjectNameCollision, FileAction::kExists, "old"},
      {FileDisposition::kOpenIf, status::kSuccess, FileAction::kCreated, status::kSuccess,
       FileAction::kOpened, "old"},
      {FileDisposition::kOverwrite, status::kNoSuchFile, FileAction::kDoesNotExist,
       status::kSuccess, FileAction::kOverwritten, ""},
      {FileDisposition::kOverwriteIf, status::kSuccess, FileAction::kCreated, status::kSuccess,
       FileAction::kOverwritten, ""},
  };
  for (const Case& test : cases) {
    CAPTURE(static_cast<int>(test.disposition));
    Fixture fixture;
    // Both opens ask for reading alone, so whether the old content goes depends on the disposition
    // and not on the access. The missing file is tried first, with a device of its own for each
    // case.
    CHECK(fixture.Open("game:\\new", test.disposition) == test.missing);
    CHECK(fixture.action == test.missing_action);
    CHECK(fixture.OnHost("new") == (test.missing == status::kSuccess));

    // The file appeared after the folder was mounted, and the guest spells it differently.
    fixture.dir.Write("Save.dat", "old");
    CHECK(fixture.Open("game:\\SAVE.DAT", test.disposition) == test.existing);
    CHECK(fixture.action == test.existing_action);
    CHECK(fixture.Host("Save.dat") == test.content);
    // A second file in the guest's spelling would hide a failed lookup, because the open would
    // then have created it.
    CHECK_FALSE(fixture.OnHost("SAVE.DAT"));
  }
}

TEST_CASE("overwriting a folder leaves it and its files alone") {
  Fixture fixture;
  fixture.dir.Write("saves/slot1", "precious");
  for (auto disposition :
       {FileDisposition::kSupersede, FileDisposition::kOverwrite, FileDisposition::kOverwriteIf}) {
    CHECK(fixture.Open("game:\\saves", disposition) == status::kAccessDenied);
  }
  CHECK(fixture.Host("saves/slot1") == "precious");
  // Opening the folder is refused here solely because the caller insists on something that is no
  // folder.
  CHECK(fixture.Open("game:\\saves", FileDisposition::kOpen, 0, nullptr, false, true) ==
        status::kFileIsADirectory);
}

TEST_CASE("a path below a root entry stays there") {
  Fixture fixture;
  fixture.dir.Write("sub/old", "");
  Entry* root = fixture.vfs.ResolvePath("game:\\sub");
  CHECK(fixture.Open("old", FileDisposition::kOpen, kAccessGenericRead, root) == status::kSuccess);
  CHECK(fixture.Open("new", FileDisposition::kCreate, kAccessGenericWrite, root) ==
        status::kSuccess);
  CHECK(fixture.OnHost("sub/new"));
  // The step upwards ends at the root entry, so the file appears as sub/up and not beside "sub".
  CHECK(fixture.Open("..\\up", FileDisposition::kOpenIf, kAccessGenericWrite, root) ==
        status::kSuccess);
  CHECK(fixture.OnHost("sub/up"));
  CHECK(fixture.Open("folder", FileDisposition::kCreate, 0, root, true) == status::kSuccess);
  CHECK(std::filesystem::is_directory(fixture.dir.path() / "sub/folder"));
  // An open creates the last name of a path but not the folders before it, unlike CreatePath.
  CHECK(fixture.Open("none\\new", FileDisposition::kCreate, 0, root) == status::kNoSuchFile);
}

TEST_CASE("opening read-only data for writing gives a file to read") {
  Fixture fixture(true);
  fixture.dir.Write("data", "content");
  File* file = fixture.Keep("game:\\data", kAccessGenericRead | kAccessGenericWrite);
  // The open succeeds with the right to write taken away, and a later write is what fails.
  CHECK(file->desired_access() == (kAccessGenericRead | kAccessReadData));
  CHECK(Read(file) == "content");
  CHECK(Write(file, "x", 0) == status::kAccessDenied);
  file->Destroy();

  CHECK(fixture.Open("game:\\data", FileDisposition::kOverwriteIf) == status::kAccessDenied);
  CHECK(fixture.Open("game:\\new", FileDisposition::kCreate) == status::kAccessDenied);
  CHECK_FALSE(fixture.vfs.DeletePath("game:\\data"));
  // The entry refuses the rename itself, so going around the file system's own functions does not
  // help.
  CHECK(fixture.vfs.ResolvePath("game:\\data")->Rename("game:\\other") == status::kAccessDenied);
  CHECK(fixture.Host("data") == "content");
}

TEST_CASE("paths are created with the folders that are missing, and deleted with their content") {
  Fixture fixture;
  CHECK(fixture.vfs.CreatePath("\\Device\\Harddisk0\\Partition1\\a\\b\\file", kAttributeNormal));
  CHECK(fixture.OnHost("a/b/file"));
  CHECK(fixture.vfs.CreatePath("game:\\a\\c", kAttributeDirectory));
  // "b" exists already and is found in another spelling. The root and a path on no device cannot
  // be created either.
  CHECK_FALSE(fixture.vfs.CreatePath("game:\\A\\B", kAttributeDirectory));
  CHECK_FALSE(fixture.vfs.CreatePath("game:", kAttributeDirectory));
  CHECK_FALSE(fixture.vfs.CreatePath("unknown:\\x\\y", kAttributeDirectory));

  // The folder still holds "b" with its file and "c", so the deletion has to work from the bottom
  // up. The root itself cannot be deleted.
  CHECK(fixture.vfs.DeletePath("game:\\a"));
  CHECK_FALSE(fixture.OnHost("a"));
  CHECK_FALSE(fixture.vfs.DeletePath("game:\\a"));
  CHECK_FALSE(fixture.vfs.DeletePath("game:"));
}

TEST_CASE("an open file cannot be deleted unless the device shares deletion") {
  // Runs the whole test twice, once for each value, with a new fixture each time.
  const bool share_delete = GENERATE(false, true);
  Fixture fixture(false, share_delete);
  File* file = fixture.Keep("game:\\file");
  Write(file, "data", 0);
  CHECK(fixture.vfs.DeletePath("game:\\file") == share_delete);
  CHECK(fixture.OnHost("file") != share_delete);

  // The entry lives on with the file, but no longer answers for what takes its place.
  CHECK(Read(file) == "data");
  CHECK(file->entry()->name() == "file");
  if (share_delete) {
    // A new file takes the name while the old one is still open. Deleting through the old entry
    // has to fail, or it would remove the new file.
    fixture.Open("game:\\file", FileDisposition::kCreate);
    CHECK_FALSE(file->entry()->Delete());
    CHECK(fixture.OnHost("file"));
  }
  file->Destroy();
  // Succeeds in both runs: it removes the original where deletion was refused, and its successor
  // where it was not.
  CHECK(fixture.vfs.DeletePath("game:\\file"));
}

TEST_CASE("an open file outlives its device's mount") {
  Fixture fixture;
  fixture.dir.Write("file", "data");
  File* file = fixture.Keep("game:\\file");
  CHECK(fixture.vfs.UnregisterDevice(kDrive));
  CHECK_FALSE(fixture.vfs.UnregisterDevice(kDrive));
  CHECK_FALSE(fixture.vfs.ResolvePath("game:\\file"));
  CHECK(Read(file) == "data");
  // The device has to live as long as a file of it is open, although its mount is gone and paths
  // no longer reach it.
  CHECK(file->entry()->device()->mount_path() == kDrive);
  CHECK(file->entry()->Rename("game:\\other") == status::kAccessDenied);
  file->Destroy();
}

TEST_CASE("a size is true after every write") {
  Fixture fixture;
  File* file = fixture.Keep("game:\\file");
  Entry* entry = file->entry();
  Write(file, "12345", 0);
  CHECK(entry->size() == 5);
  // The current size serves as the offset, so an outdated one would overwrite the text or leave a
  // gap instead of appending.
  Write(file, "67", entry->size());
  CHECK(Read(file) == "1234567");
  CHECK(file->SetLength(600) == status::kSuccess);
  CHECK(entry->size() == 600);
  // 600 bytes need two units of 512.
  CHECK(entry->allocation_size() == 1024);
  file->Destroy();
}

TEST_CASE("a renamed folder takes its content along") {
  Fixture fixture;
  fixture.dir.Write("old/deep/file", "data");
  fixture.dir.Write("target/taken", "kept");
  VirtualFileSystem& vfs = fixture.vfs;
  // Both pointers are taken before the rename and used after it. The entries have to move along
  // with their new paths instead of being made anew.
  Entry* file = vfs.ResolvePath("game:\\old\\deep\\file");
  Entry* folder = vfs.ResolvePath("game:\\old");

  CHECK(folder->Rename("\\Device\\Harddisk0\\Partition1\\target\\new") == status::kSuccess);
  CHECK(fixture.Host("target/new/deep/file") == "data");
  CHECK(file->path() == "target\\new\\deep\\file");
  CHECK(vfs.ResolvePath("game:\\target\\NEW\\deep\\file") == file);
  CHECK_FALSE(vfs.ResolvePath("game:\\old"));
  CHECK(fixture.Open("game:\\target\\new\\deep\\file", FileDisposition::kOpen) == status::kSuccess);

  // A change of case is a change as well.
  CHECK(file->Rename("game:\\target\\new\\deep\\FILE") == status::kSuccess);
  CHECK(fixture.OnHost("target/new/deep/FILE"));
}

TEST_CASE("a rename neither leaves the device nor replaces anything") {
  Fixture fixture;
  fixture.dir.Write("inside/file", "data");
  test::TempDir other;
  fixture.Mount("\\Device\\Other", other.path());
  fixture.dir.Write("taken", "kept");
  Entry* folder = fixture.vfs.ResolvePath("game:\\inside");
  // The order matters: the first case renames the folder to "escaped", because steps above the
  // root are dropped, and the last one then tries to move it into itself. The cases between them
  // must leave it where it is.
  const std::pair<const char*, X_STATUS> cases[] = {
      {"game:\\..\\..\\escaped", status::kSuccess},
      {"game:\\TAKEN", status::kObjectNameCollision},
      {"game:\\none\\new", status::kNoSuchFile},
      {"\\Device\\Other\\new", status::kNotSameDevice},
      {"game:\\escaped\\below", status::kAccessDenied},
  };
  for (const auto& [destination, result] : cases) {
    CAPTURE(destination);
    CHECK(folder->Rename(destination) == result);
  }
  CHECK(fixture.Host("escaped/file") == "data");
  CHECK(fixture.Host("taken") == "kept");
}

TEST_CASE("a rename that replaces a file leaves one of the two, however it spells the name") {
  Fixture fixture;
  fixture.dir.Write("SAVE.dat", "old");
  fixture.dir.Write("save.tmp", "new");
  Entry* written = fixture.vfs.ResolvePath("game:\\save.tmp");
  CHECK(written->Rename("game:\\Save.dat", true) == status::kSuccess);
  // The entry that was renamed answers for the name from now on, and the host keeps the spelling
  // of the file that was replaced. Otherwise SAVE.dat and Save.dat would exist side by side.
  CHECK(fixture.vfs.ResolvePath("game:\\SAVE.DAT") == written);
  CHECK(fixture.Host("SAVE.dat") == "new");
  CHECK_FALSE(fixture.OnHost("Save.dat"));
}

// While it lives, the host refuses to open another file.
class TooManyFiles {
 public:
  TooManyFiles() {
    ::getrlimit(RLIMIT_NOFILE, &limit_);
    // Lowers just the soft limit. The hard one stays, so the destructor may raise the soft one
    // again; files that are already open are not affected.
    const rlimit low = {0, limit_.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &low);
  }
  ~TooManyFiles() { ::setrlimit(RLIMIT_NOFILE, &limit_); }

 private:
  // The limits found at the start, which the destructor restores.
  rlimit limit_;
};

TEST_CASE("with too many files open nothing is lost") {
  Fixture fixture;
  fixture.dir.Write("save", "old");
  fixture.dir.Write("folder/inner", "");
  {
    const TooManyFiles too_many_files;
    // The file has to be opened before anything is emptied, or the failure would cost the old
    // content.
    CHECK(fixture.Open("game:\\save", FileDisposition::kOverwriteIf) == status::kAccessDenied);
    CHECK(fixture.vfs.ResolvePath("game:\\folder")->children().empty());
  }
  // These checks wait until the limit is restored, since reading the file needs a handle itself.
  // The folder now shows its file, so the list that failed must not have been remembered as empty.
  CHECK(fixture.Host("save") == "old");
  CHECK(fixture.vfs.ResolvePath("game:\\folder")->children().size() == 1);
}

// The names that an enumeration finds while each entry is changed.
std::string Enumerate(Entry& folder, std::string_view rule, u64* cursor,
                      const std::function<bool(Entry&)>& change) {
  WildcardEngine engine;
  engine.SetRule(rule);
  std::string names;
  Entry* entry;
  // The limit on the length stops an enumeration that keeps finding what it renamed. All four
  // names take 24 characters, so a right result stays well below it.
  while (names.size() < 100 && (entry = folder.IterateChildren(engine, cursor))) {
    // The name is noted before the change, because the entry has another name afterwards or is
    // deleted.
    names += entry->name() + " ";
    CHECK(change(*entry));
  }
  return names;
}

TEST_CASE("an enumeration finds each entry once while it deletes or renames what it finds") {
  Fixture fixture;
  for (const char* name : {"a.sav", "b.txt", "c.sav", "d.sav"}) {
    fixture.vfs.CreatePath(std::string("game:\\") + name, kAttributeNormal);
  }
  Entry& root = *fixture.vfs.ResolvePath("game:");
  u64 cursor = 0;
  // The new names sort behind all the old ones, so an enumeration that went by name alone would
  // come across them again.
  CHECK(Enumerate(root, "*", &cursor, [](Entry& entry) {
          return entry.Rename("game:\\new " + entry.name()) == status::kSuccess;
        }) == "a.sav b.txt c.sav d.sav ");
  CHECK(root.children().front()->name() == "new a.sav");
  CHECK(fixture.vfs.ResolvePath("game:\\NEW B.TXT"));

  cursor = 0;
  const auto remove = [](Entry& entry) { return entry.Delete(); };
  // The rule ignores case and passes over "new b.txt", which is the one entry left at the end.
  // Removing an entry must not make the enumeration skip the next.
  CHECK(Enumerate(root, "*.SAV", &cursor, remove) == "new a.sav new c.sav new d.sav ");
  const u64 end = cursor;
  CHECK(Enumerate(root, "*.SAV", &cursor, remove) == "");
  // Asking again at the end finds nothing and does not move the cursor.
  CHECK(cursor == end);
  CHECK(root.children().size() == 1);
}

TEST_CASE("what the null device holds swallows everything") {
  VirtualFileSystem vfs;
  auto device = std::make_unique<NullDevice>(
      "\\Device\\Harddisk0", std::initializer_list<std::string>{"\\Partition0", "\\Cache1"});
  device->Initialize();
  vfs.RegisterDevice(std::move(device));
  CHECK(vfs.ResolvePath("\\device\\harddisk0\\CACHE1"));
  // The names given to the device are single entries with nothing below them.
  CHECK_FALSE(vfs.ResolvePath("\\Device\\Harddisk0\\Cache1\\x"));

  File* file = nullptr;
  FileAction action{};
  const auto open = [&](FileDisposition disposition, u32 access) {
    return vfs.OpenFile(nullptr, "\\Device\\Harddisk0\\Partition0", disposition, access, false,
                        false, &file, &action);
  };
  // Overwriting is refused even with the right to write, while a plain open succeeds and its
  // writes vanish with success.
  CHECK(open(FileDisposition::kOverwriteIf, kAccessGenericWrite) == status::kAccessDenied);
  REQUIRE(open(FileDisposition::kOpenIf, kAccessGenericWrite) == status::kSuccess);
  CHECK(Write(file, "gone", 0) == status::kSuccess);
  u64 count = 77;
  CHECK(file->ReadSync({}, 0, &count) == status::kAccessDenied);
  // A refused read leaves the caller's count as it was, so the value set before the call shows any
  // change.
  CHECK(count == 77);
  file->Destroy();
}

TEST_CASE("threads open, write and delete files side by side") {
  Fixture fixture;
  std::vector<std::thread> threads;
  std::atomic<int> failures = 0;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      // Four threads share two names, so threads 0 and 2 open, write and delete the same file
      // while 1 and 3 share the other.
      const std::string path = "game:\\file" + std::to_string(i % 2);
      for (int round = 0; round < 300; ++round) {
        File* file = nullptr;
        FileAction action;
        if (fixture.vfs.OpenFile(nullptr, path, FileDisposition::kOpenIf, kAccessGenericAll, false,
                                 false, &file, &action) != status::kSuccess) {
          // Failures are counted and checked after the threads have ended, because Catch2's checks
          // are not made for several threads by default.
          ++failures;
          continue;
        }
        if (Write(file, "x", round) != status::kSuccess) ++failures;
        file->Destroy();
        // The result is ignored: another thread may hold the file open or may have deleted it
        // already. The next open has to succeed in either case, since kOpenIf creates what is
        // missing.
        fixture.vfs.DeletePath(path);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  CHECK(failures == 0);
}

}  // namespace
