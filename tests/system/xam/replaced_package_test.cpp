/*
 * Follows a save while a new version replaces it: the old one must come back unless the new one is
 * complete and on disk. ReplacementFixture stores an old save, then each test creates a new one
 * through the guest calls, disturbs it and looks at the folders, either as they are or as a
 * restart would leave them. Faults come from FullDisk and from the globals below, which the
 * replacements of statvfs, rename and fsync at the end read. A test that sets a global has to
 * reset it, since the next test shares it.
 */
#include <qel/filesystem/entry.h>
#include <qel/filesystem/vfs.h>
#include <qel/string/utf8.h>
#include <qel/thread/thread.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <atomic>
#include <catch2/generators/catch_generators.hpp>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <optional>
#include <thread>

#include "captured_log.h"
#include "death.h"
#include "kernel/xam/xam_fixture.h"
#include "system/xam/full_disk.h"
#include "wait_until.h"

namespace {

using namespace qel;
using namespace qel::test;
using system::xam::ContentManager;
namespace fs = std::filesystem;

// The error that fsync reports for folders; 0 lets the real call run.
int folder_sync_error = 0;
std::string failing_folders;  // What their paths contain.
int file_sync_error = 0;
// The free bytes that statvfs reports. Without a value, the real number is given.
std::optional<u64> room_on_disk;
int rename_error = 0;
// It runs right after a real rename and right before a sync, which makes the states between two
// disk steps visible.
std::function<void()> after_disk_call;  // a rename or a sync

constexpr u32 kCreateAlways = 2;
constexpr u32 kOpenExisting = 3;

// The save "slot", with the file "data". Its versions hold "old" and "new".
struct ReplacementFixture : XamFixture {
  // What a player finds in the saves folder.
  struct Saves {
    // The save in its normal place. Each of these strings is empty if its file is missing.
    std::string live;
    // An incomplete new version that was set aside when the old one came back.
    std::string kept;
    std::string thumbnail;
    std::string name;  // as shown in the game's list

    bool operator==(const Saves&) const = default;
  };

  // The starting point of each test: a closed, complete save with a picture, equal to kOld.
  ReplacementFixture() {
    CHECK(Create() == 0);
    CHECK(Close(Write("old")));
    CHECK(Run("XamContentSetThumbnail", 0, New(Package("slot")), NewText("old picture"), 11, 0) ==
          0);
    CHECK(ClosePackage() == 0);
  }

  // Gives the call's result, 0 on success. An existing "slot" is replaced, and the old version is
  // held back until the new one is settled.
  u32 Create(std::string_view shown_name = "Old") {
    auto data = Package("slot");
    data.set_display_name(std::u16string(shown_name.begin(), shown_name.end()));
    return Run("XamContentCreate", 0, NewText("save"), New(data), kCreateAlways, 0, 0, 0);
  }
  u32 Open(std::string_view root) {
    return Run("XamContentCreate", 0, NewText(root), New(Package("slot")), kOpenExisting, 0, 0, 0);
  }
  // Gives the handle of the open file.
  u32 Write(std::string_view text, std::string_view path = "save:\\data") {
    // Opened for writing with "create always" (2), so an existing file is emptied first. The
    // handle stays open, since many tests depend on whether the file was closed.
    const u32 file = Run("CreateFileA", NewText(path), 0x40000000, 0, 0, 2, 0, 0);
    Run("WriteFile", file, NewText(text), text.size(), 0, 0);
    return file;
  }
  bool Close(u32 file) { return Run("CloseHandle", file); }
  u32 ClosePackage(std::string_view root = "save") {
    return Run("XamContentClose", NewText(root), 0);
  }

  static Saves Look(const fs::path& root) {
    const fs::path title = root / "B13EBABEBABEBABE/51454CAB";
    Saves saves = {ReadAll(title / "00000001/slot/data"),
                   ReadAll(title / "Replaced/00000001/slot/kept/slot/data"),
                   ReadAll(title / "00000001/slot/__thumbnail.png")};
    const std::string header = ReadAll(title / "Headers/00000001/slot.header");
    // Reads the letters at bytes 9, 11 and 13, the low halves of the first three characters.
    // "Newer" therefore reads as "New".
    for (std::size_t i = 9; i < 9 + 6 && i < header.size() && header[i]; i += 2) {
      saves.name += header[i];
    }
    return saves;
  }

  // The next start after a kill at this moment.
  Saves Restart() const {
    const TempDir copy;
    fs::copy(game.path(), copy.path(), fs::copy_options::recursive);
    ContentManager(kernel, copy.path()).RecoverReplacedContent();
    const Saves saves = Look(copy.path());
    // A second start changes nothing.
    ContentManager(kernel, copy.path()).RecoverReplacedContent();
    CHECK(Look(copy.path()) == saves);
    return saves;
  }
};

const ReplacementFixture::Saves kOld = {"old", "", "old picture", "Old"};
// The old picture does not carry over, because the new version starts as an empty package.
const ReplacementFixture::Saves kNew = {"new", "", "", "New"};

TEST_CASE_METHOD(ReplacementFixture, "an old save comes back until the new one is complete") {
  CHECK(Create("New") == 0);
  CHECK(content.ListContent(1, kXuid, system::XContentType::kSavedGame).size() == 1);
  CHECK(Restart() == kOld);
  // One file of perhaps several.
  CHECK(Close(Write("new")));
  {
    const CapturedLog log;
    // The file is closed but the package is not, so more files could have followed. The old
    // version returns and the new one is kept aside.
    CHECK(Restart() == Saves{"old", "new", "old picture", "Old"});
    REQUIRE(log.Messages().size() == 1);
    CHECK(log.Messages()[0].ends_with("Replaced/00000001/slot/kept/slot"));
  }
  const CapturedLog log;
  CHECK(ClosePackage() == 0);
  CHECK(Restart() == kNew);
  CHECK(Look(game.path()) == kNew);
  CHECK_FALSE(fs::exists(saves / "../Replaced"));
  CHECK(log.Messages().empty());
}

TEST_CASE_METHOD(ReplacementFixture, "a save is there at every moment while it is overwritten") {
  // Another thread looks, so that the test hangs if it has to wait for the one that saves.
  int look_count = 0;
  std::vector<std::string> mistakes;
  after_disk_call = [&] {
    // The temporary thread is joined at the end of this statement. Each look is thus over before
    // the disk call goes on, and the shared variables need no lock.
    std::jthread([&] {
      ++look_count;
      const auto list = content.ListContent(1, kXuid, system::XContentType::kSavedGame);
      const std::u16string name = list.size() == 1 ? list[0].display_name() : u"";
      if (name != u"Old" && name != u"New")
        mistakes.push_back("listed as " + string::to_utf8(name));
      // The other spelling checks that the lookup ignores case at these moments too.
      if (!content.ContentExists(kXuid, Package("SLOT"))) mistakes.push_back("does not exist");
    });
  };
  // Both ways out are covered: the new save is accepted, or the old one is put back.
  const bool fits = GENERATE(true, false);
  CHECK(Create("New") == 0);
  {
    const auto full = fits ? nullptr : std::make_unique<FullDisk>();
    CHECK(Close(Write("new")));
  }
  CHECK(ClosePackage() == (fits ? 0 : 5));
  // The function refers to locals of this test, so it must be gone before they are.
  after_disk_call = nullptr;
  CHECK(mistakes == std::vector<std::string>());
  // Guards against passing only because the function was hardly called.
  CHECK(look_count > 5);
  CHECK(Look(game.path()).live == (fits ? "new" : "old"));
}

TEST_CASE_METHOD(ReplacementFixture, "a file that cannot be kept stays in a save's way") {
  game.Write(saves / "console", "console's");
  // The file stands where the package's folder has to go. As it cannot be moved aside, creating
  // the package must fail and not destroy it.
  rename_error = EIO;
  CHECK(content.CreateContent("other", kXuid, Package("console")) == 5);
  rename_error = 0;
  CHECK(ReadAll(saves / "console") == "console's");
}

TEST_CASE_METHOD(ReplacementFixture,
                 "the new save counts as soon as its package is flushed or closed") {
  CHECK(Create("New") == 0);
  // The handle stays open on purpose: flushing or closing the package has to take care of its open
  // files.
  Write("new");
  SECTION("flushed") { CHECK(Run("XamContentFlush", NewText("save"), 0) == 0); }
  SECTION("closed") { CHECK(ClosePackage() == 0); }
  SECTION("closed by the next create") { CHECK(Create("Newer") == 0); }
  CHECK(Restart() == kNew);
}

TEST_CASE_METHOD(ReplacementFixture,
                 "an old save comes back if the new one is closed without data") {
  const auto set_thumbnail = [&] {
    return Run("XamContentSetThumbnail", 0, New(Package("slot")), NewText("new picture"), 11, 0);
  };
  CHECK(Create("New") == 0);
  Write("deleted when it is closed", "save:\\temporary");
  // The file disappears when it is closed, so the package ends up with no data of its own.
  kernel->file_system()->ResolvePath("save:\\temporary")->set_delete_on_close(true);
  // A picture alone does not make the new save count.
  CHECK(set_thumbnail() == 0);
  CHECK(ClosePackage() == 0);
  CHECK(Restart() == kOld);
  SECTION("unless it is opened again and written") {
    CHECK(Open("save") == 0);
    const u32 file = Write("new");
    // The reopened package is still unsettled while its file is open, so a restart at this point
    // brings the old version back.
    CHECK(Restart().live == "old");
    CHECK(Close(file));
    CHECK(ClosePackage() == 0);
    // The picture and the name of the new version are still there, so closing it without data had
    // not thrown it away.
    CHECK(Restart() == Saves{"new", "", "new picture", "New"});
  }
  SECTION("also if it is created again") {
    CHECK(Create("Newer") == 0);
    // Creating again must not put the version without data in the place of the old one that is
    // held back.
    CHECK(Restart() == kOld);
  }
}

TEST_CASE_METHOD(ReplacementFixture, "a save that does not fit on the disk leaves the old one") {
  CHECK(Create("New") == 0);
  std::string kept = "ne";
  SECTION("when its only file is cut short") {
    const FullDisk full;
    // Two bytes fit, so "ne" is left. Closing the file still succeeds, and the failure shows only
    // when the package is closed.
    CHECK(Close(Write("new")));
  }
  SECTION("when the file's header can still be written again") {
    const FullDisk full;
    const u32 file = Write("new");
    CHECK(Run("SetFilePointer", file, 0, 0, 0) == 0);
    // Writing at offset 0 stays within the limit and succeeds. That must not cancel the failure
    // before it, which left "ne" and now leaves "Ne".
    CHECK(Run("WriteFile", file, NewText("N"), 1, 0, 0));
    CHECK(Close(file));
    kept = "Ne";
  }
  SECTION("when another file is whole") {
    CHECK(Close(Write("new")));
    const FullDisk full;
    // One file cut short makes the whole save incomplete, although "data" itself is whole.
    CHECK(Close(Write("more", "save:\\more")));
    kept = "new";
  }
  CHECK(Restart().live == "old");
  CHECK(ClosePackage() == 5);
  CHECK(Look(game.path()) == Saves{"old", kept, "old picture", "Old"});
}

TEST_CASE_METHOD(ReplacementFixture, "an unfinished save is kept if the disk has room to spare") {
  // The boundary is 67,108,864 bytes: exactly that much room keeps the unfinished save, one byte
  // less drops it.
  const u64 room = GENERATE(u64{64} << 20, (u64{64} << 20) - 1);
  CHECK(Create("New") == 0);
  {
    const FullDisk full;
    CHECK(Close(Write("new")));
  }
  // Set only now, so that the closing of the package is what sees this amount of room.
  room_on_disk = room;
  const CapturedLog log;
  CHECK(ClosePackage() == 5);
  room_on_disk.reset();
  const bool is_kept = room >= u64{64} << 20;
  CHECK(Look(game.path()) == Saves{"old", is_kept ? "ne" : "", "old picture", "Old"});
  CHECK(fs::exists(saves / "../Replaced") == is_kept);
  REQUIRE(log.Messages().size() == 1);
  CHECK(log.Messages()[0].ends_with(is_kept ? "/kept/slot" : "because the disk is nearly full"));
}

TEST_CASE_METHOD(ReplacementFixture, "a first save that does not fit on the disk is reported") {
  // There is no old version to return to, so the result of closing is what tells the game of the
  // loss.
  CHECK(content.CreateContent("first", kXuid, Package("first")) == 0);
  {
    const FullDisk full;
    CHECK(Close(Write("new", "first:\\data")));
  }
  CHECK(ClosePackage("first") == 5);
}

TEST_CASE_METHOD(ReplacementFixture, "a save that is open when the program ends counts if whole") {
  // A manager of its own, so that destroying it can stand for the end of the program while the
  // fixture goes on.
  std::optional<ContentManager> ending(std::in_place, kernel, game.path());
  CHECK(ending->ReplaceContent("save", kXuid, Package("slot")) == 0);
  std::string live = "old";
  SECTION("with all files closed") {
    CHECK(Close(Write("new")));
    live = "new";
  }
  SECTION("with a file open that was flushed") {
    CHECK(Run("NtFlushBuffersFile", Write("new"), 0) == 0);
    live = "new";
  }
  // The handle is neither closed nor flushed, so the file may be unfinished.
  SECTION("not with a file that is being written") { Write("new"); }
  SECTION("not with an empty file") { CHECK(Close(Write(""))); }
  // The old save has "data" and the new one lacks it, which is taken as a sign that the game was
  // not done.
  SECTION("not without a file of the old one") { CHECK(Close(Write("new", "save:\\other"))); }
  SECTION("with all files closed long before the game's threads were ended") {
    CHECK(Close(Write("new")));
    // Settles the new save while the game could still run. It must then count when the manager
    // goes.
    ending->AwaitNewContent();
    live = "new";
  }
  SECTION("not if the game could not go on before its threads were ended") {
    CHECK(Close(Write("new")));
    const auto lock = New<system::X_RTL_CRITICAL_SECTION>();
    // Declared outside the lambda, so it is joined only after the lock has been left; joining it
    // earlier would wait forever.
    std::jthread saver;
    OnThread([&] {
      Call("RtlInitializeCriticalSection", lock);
      Call("RtlEnterCriticalSection", lock);
      saver = std::jthread([&] { Run("RtlEnterCriticalSection", lock); });
      // The saver must really be waiting for the lock before AwaitNewContent runs, or the case
      // would not arise.
      CHECK(WaitUntil([&] {
        return std::ranges::any_of(kernel->object_table()->GetObjectsByType<system::XThread>(),
                                   [](const auto& thread) { return thread->is_awaiting_lock(); });
      }));
      ending->AwaitNewContent();
      Call("RtlLeaveCriticalSection", lock);
    });
  }
  SECTION("not with a file that was flushed just then") {
    // The wait comes before the write here, so the flush falls after it and the save does not
    // count.
    ending->AwaitNewContent();
    CHECK(Run("NtFlushBuffersFile", Write("new"), 0) == 0);
  }
  ending.reset();
  CHECK(Look(game.path()).live == live);
}

TEST_CASE("a save goes on after the whole program was stopped") {
  // That is a child: a shell moves a test program that stops into the background.
  const Death death = RunToDeath([] {
    ReplacementFixture game;
    game.Create("New");
    std::atomic<bool> is_saved = false;
    const std::jthread saver([&] {
      // Holds the write back until the ending has begun, so that AwaitNewContent is already
      // waiting for it.
      WaitUntil([&] { return game.content.is_game_ending(); });
      // The parent of the shell is this process. It is stopped for three seconds and then
      // continued, time in which the saver could do nothing.
      if (std::system("kill -STOP $PPID; sleep 3; kill -CONT $PPID") != 0) return;
      thread::Sleep(std::chrono::milliseconds(100));
      is_saved = game.Close(game.Write("new"));
    });
    game.content.AwaitNewContent();
    // The child's variables are lost with it, so the result reaches the test through its error
    // output.
    if (is_saved) std::fputs("saved in time\n", stderr);
  });
  INFO(death.errors);
  CHECK(death.errors.contains("saved in time"));
}

TEST_CASE_METHOD(ReplacementFixture, "a game that is ending does not overwrite its last save") {
  CHECK(Create("New") == 0);
  CHECK(Close(Write("new")));
  kernel->EndGuestThreads();
  // The create is refused with 995, the code for an aborted operation, so the last save is not set
  // aside.
  CHECK(Create("Newer") == 995);
  // It may ignore that.
  Write("newer");
  CHECK(Look(game.path()) == kNew);
}

TEST_CASE_METHOD(ReplacementFixture, "what earlier releases left of a save is put right") {
  const fs::path place = saves / "../Replaced/00000001/slot";
  // Whether the game ended between two files, or with the whole save open.
  const bool is_cut_off = GENERATE(true, false);
  game.Write(saves / "slot/data", "new");
  // The old version has a file that the new one lacks, so the new one was cut off between two
  // files.
  if (is_cut_off) game.Write(place / "superseded/slot/more", "more");
  game.Write(place / "superseded/slot/data", "old");
  game.Write(place / "kept/slot/data", "older");
  fs::create_directories(place / "incomplete");
  content.RecoverReplacedContent();
  CHECK(Look(game.path()).live == (is_cut_off ? "old" : "new"));
  CHECK(Look(game.path()).kept == "older");
  // "kept" already holds an older version that must not be lost, so whichever version loses goes
  // here.
  CHECK(ReadAll(place / "kept_latest/slot/data") == (is_cut_off ? "new" : "old"));
  CHECK_FALSE(fs::exists(place / "superseded"));
}

TEST_CASE_METHOD(ReplacementFixture,
                 "an old save does not come back while the new one is mounted") {
  CHECK(Create("New") == 0);
  // A second mount of the same package. Closing the first one does not release its folder.
  CHECK(Open("other") == 0);
  {
    const FullDisk full;
    Write("new");
  }
  CHECK(ClosePackage() == 5);
  // The cut version stays in place as long as "other" uses it, though closing has already reported
  // the failure.
  CHECK(Look(game.path()).live == "ne");
  SECTION("and not at all when that is deleted") {
    CHECK(content.UnmountAndDeleteContent(kXuid, Package("slot")) == 0);
    // Deleting means the save itself, so the old version that was held back must not return
    // either.
    CHECK(Restart().live.empty());
  }
  SECTION("but afterwards") {
    // With the last mount gone the old version can return, and the result again says that the new
    // one was not stored.
    CHECK(ClosePackage("other") == 5);
    CHECK(Look(game.path()).live == "old");
  }
}

TEST_CASE_METHOD(ReplacementFixture,
                 "a save is not reported as written while the old one cannot be put back") {
  CHECK(Create("New") == 0);
  {
    const FullDisk full;
    CHECK(Close(Write("new")));
  }
  const fs::path obstacle = saves / "../Replaced/00000001/slot/incomplete";
  fs::remove(obstacle);
  // A plain file now occupies the name, which keeps the old version from being put back.
  std::ofstream(obstacle) << "in the way";
  CHECK(ClosePackage() == 5);
  CHECK(Open("save") == 0);
  fs::remove(obstacle);
  CHECK(Close(Write("newer")));
  // This write was whole and the obstacle is gone, but the save is still the one that failed
  // before. It is reported as lost and kept aside.
  CHECK(ClosePackage() == 5);
  CHECK(Look(game.path()) == Saves{"old", "newer", "old picture", "Old"});
}

TEST_CASE_METHOD(ReplacementFixture, "an old save is not given up before that is on the disk") {
  CHECK(Create("New") == 0);
  CHECK(Close(Write("new")));
  folder_sync_error = EIO;
  // Only folders below Replaced fail, so the new save itself can reach the disk while the old
  // one's folder cannot be synced.
  failing_folders = "/Replaced/";
  CHECK(Run("XamContentFlush", NewText("save"), 0) == 5);
  folder_sync_error = 0;
  failing_folders.clear();
  CHECK(Restart().live == "old");
}

TEST_CASE_METHOD(ReplacementFixture,
                 "a second copy of the game leaves a save alone that is being replaced") {
  CHECK(Create("New") == 0);
  Write("new");
  // It shares the folder but not the first manager's knowledge of open packages, so it has to find
  // out from the disk.
  ContentManager second(kernel, game.path());
  second.RecoverReplacedContent();
  CHECK(second.ReplaceContent("second", kXuid, Package("slot")) == 5);
  CHECK(second.DeleteContent(kXuid, Package("slot")) == 5);
  // What it wrote there would be lost when the old version comes back.
  CHECK(second.OpenContent("second", kXuid, Package("slot")) == 5);
  CHECK(Look(game.path()) == kNew);
  CHECK(Restart().live == "old");
  CHECK(ClosePackage() == 0);
  // Closing settled the first replacement, after which the other copy may start its own.
  CHECK(second.ReplaceContent("second", kXuid, Package("slot")) == 0);
}

TEST_CASE_METHOD(ReplacementFixture, "only a sync that fails makes a save incomplete") {
  // Not every file system can sync folders.
  folder_sync_error = GENERATE(EIO, EINVAL, EBADF, EOPNOTSUPP, ENOSYS);
  CAPTURE(folder_sync_error);
  const bool has_failed = folder_sync_error == EIO;
  CHECK(Create("New") == 0);
  CHECK(Close(Write("new")));
  CHECK(ClosePackage() == (has_failed ? 5 : 0));
  folder_sync_error = 0;
  CHECK(Look(game.path()).live == (has_failed ? "old" : "new"));
}

TEST_CASE_METHOD(ReplacementFixture,
                 "a file that the game could not flush makes a save incomplete") {
  CHECK(Create("New") == 0);
  const u32 file = Write("new");
  file_sync_error = EIO;
  // As later syncs succeed again, this failure has to be remembered until the package is closed.
  CHECK_FALSE(Run("FlushFileBuffers", file));
  file_sync_error = 0;  // The system reports such an error only once.
  CHECK(ClosePackage() == 5);
  CHECK(Look(game.path()).live == "old");
}

TEST_CASE_METHOD(ReplacementFixture, "both mounts of a new save are synced before the old goes") {
  CHECK(Create("New") == 0);
  CHECK(Open("other") == 0);
  CHECK(Close(Write("new")));
  // The two files go in through different mounts of one package, and both belong to the same new
  // version.
  CHECK(Close(Write("more", "other:\\more")));
  folder_sync_error = EIO;
  // The result is left unchecked; what counts is that a restart still finds the old version.
  ClosePackage();
  folder_sync_error = 0;
  CHECK(Restart() == Saves{"old", "new", "old picture", "Old"});
}

TEST_CASE_METHOD(ReplacementFixture, "a save is not reported as written while the old may return") {
  CHECK(Create("New") == 0);
  // In the way of recording that the new save is complete.
  std::ofstream(saves / "../Replaced/00000001/slot/discarded") << "in the way";
  CHECK(Close(Write("new")));
  CHECK(ClosePackage() == 5);
  CHECK(Look(game.path()) == Saves{"old", "new", "old picture", "Old"});
}

TEST_CASE_METHOD(ReplacementFixture, "a save whose folder is a relative link comes back") {
  fs::rename(saves / "slot", saves / "../elsewhere");
  // A relative link is resolved from the folder that holds it. Moved to another depth as it is, it
  // would lead elsewhere, so setting the save aside and back must allow for that.
  fs::create_directory_symlink("../elsewhere", saves / "slot");
  CHECK(Create("New") == 0);
  {
    const FullDisk full;
    CHECK(Close(Write("new")));
  }
  CHECK(ClosePackage() == 5);
  CHECK(Look(game.path()) == Saves{"old", "ne", "old picture", "Old"});
}

}  // namespace

// These take the place of the C library's.

extern "C" int statvfs(const char* path, struct statvfs* status) {
  // Asks the kernel directly, because the library's function of this name is replaced by this one.
  // With a block size of 1 below, the block count is simply a number of bytes.
  struct statfs system;
  if (syscall(SYS_statfs, path, &system) != 0) return -1;
  *status = {.f_frsize = 1,
             .f_bavail = room_on_disk.value_or(u64{system.f_bavail} * u64(system.f_bsize))};
  return 0;
}

extern "C" int rename(const char* from, const char* to) {
  // An injected failure returns before anything is moved and without calling after_disk_call.
  if (rename_error != 0) {
    errno = rename_error;
    return -1;
  }
  const int result = static_cast<int>(syscall(SYS_rename, from, to));
  if (after_disk_call) after_disk_call();
  return result;
}

extern "C" int fsync(int file) {
  if (after_disk_call) after_disk_call();
  struct stat status;
  const bool is_folder = fstat(file, &status) == 0 && S_ISDIR(status.st_mode);
  // fsync gets only a descriptor, so the path to match against failing_folders is read from its
  // link in /proc.
  const auto path = fs::read_symlink("/proc/self/fd/" + std::to_string(file)).string();
  const int error = !is_folder                       ? file_sync_error
                    : path.contains(failing_folders) ? folder_sync_error
                                                     : 0;
  // Without an injected error the real sync runs, and its own failures pass through.
  if (error == 0) return static_cast<int>(syscall(SYS_fsync, file));
  errno = error;
  return -1;
}
