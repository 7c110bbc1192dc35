#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <catch2/generators/catch_generators.hpp>
#include <cerrno>

#include "captured_log.h"
#include "kernel/xam/xam_fixture.h"
#include "system/xam/full_disk.h"

namespace {

using namespace qel;
using namespace qel::test;
using system::xam::ContentManager;
namespace fs = std::filesystem;

int folder_sync_error = 0;

constexpr u32 kCreateAlways = 2;
constexpr u32 kOpenExisting = 3;

// The save "slot", with the file "data". Its versions hold "old" and "new".
struct ReplacementFixture : XamFixture {
  // What a player finds in the saves folder.
  struct Saves {
    std::string live;
    std::string kept;
    std::string thumbnail;
    std::string name;  // as shown in the game's list

    bool operator==(const Saves&) const = default;
  };

  ReplacementFixture() {
    CHECK(Create() == 0);
    CHECK(Close(Write("old")));
    CHECK(Run("XamContentSetThumbnail", 0, New(Package("slot")), NewText("old picture"), 11, 0) ==
          0);
    CHECK(ClosePackage() == 0);
  }

  u32 Create(std::string_view shown_name = "Old") {
    auto data = Package("slot");
    data.set_display_name(std::u16string(shown_name.begin(), shown_name.end()));
    return Run("XamContentCreate", 0, NewText("save"), New(data), kCreateAlways, 0, 0, 0);
  }
  // Gives the handle of the open file.
  u32 Write(std::string_view text, std::string_view path = "save:\\data") {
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
const ReplacementFixture::Saves kNew = {"new", "", "", "New"};

TEST_CASE_METHOD(ReplacementFixture, "an old save comes back until the new one has a whole file") {
  const auto kept = [](ReplacementFixture::Saves saves, std::string other) {
    saves.kept = std::move(other);
    return saves;
  };
  CHECK(Create("New") == 0);
  CHECK(content.ListContent(1, kXuid, system::XContentType::kSavedGame).size() == 1);
  CHECK(Restart() == kOld);
  const u32 file = Write("new");
  {
    const CapturedLog log;
    CHECK(Restart() == kept(kOld, "new"));
    REQUIRE(log.Messages().size() == 1);
    CHECK(log.Messages()[0].ends_with("Replaced/00000001/slot/kept/slot"));
  }
  SECTION("closed") { CHECK(Close(file)); }
  SECTION("flushed") { CHECK(Run("NtFlushBuffersFile", file, 0) == 0); }
  SECTION("flushed by its other name") { CHECK(Run("FlushFileBuffers", file)); }
  SECTION("copied") { CHECK(Run("CopyFileA", NewText("save:\\data"), NewText("save:\\copy"), 0)); }
  const CapturedLog log;
  CHECK(Restart() == kept(kNew, "old"));
  CHECK(log.Messages().size() == 1);
  CHECK(Run("XamContentFlush", NewText("save"), 0) == 0);
  CHECK(Restart() == kNew);
  CHECK(ClosePackage() == 0);
  CHECK(Look(game.path()) == kNew);
  CHECK_FALSE(fs::exists(saves / "../Replaced"));
  CHECK(log.Messages().size() == 1);
}

TEST_CASE_METHOD(ReplacementFixture,
                 "the new save counts as soon as its package is flushed or closed") {
  CHECK(Create("New") == 0);
  Write("new");
  SECTION("flushed") { CHECK(Run("XamContentFlush", NewText("save"), 0) == 0); }
  SECTION("closed") { CHECK(ClosePackage() == 0); }
  SECTION("closed by the next create") { CHECK(Create("Newer") == 0); }
  CHECK(Restart() == kNew);
}

TEST_CASE_METHOD(ReplacementFixture, "a save that does not fit on the disk leaves the old one") {
  CHECK(Create("New") == 0);
  SECTION("when it has no other file") {
    {
      const FullDisk full;
      CHECK(Close(Write("new")));
    }
    CHECK(Restart().live == "old");
    CHECK(ClosePackage() == 0);
    CHECK(Look(game.path()) == ReplacementFixture::Saves{"old", "ne", "old picture", "Old"});
  }
  SECTION("beside a new one that has") {
    CHECK(Close(Write("new")));
    {
      const FullDisk full;
      CHECK(Close(Write("more", "save:\\more")));
    }
    CHECK(ClosePackage() == 0);
    CHECK(Look(game.path()) == ReplacementFixture::Saves{"new", "old", "", "New"});
  }
}

TEST_CASE_METHOD(ReplacementFixture,
                 "an old save does not come back while the new one is mounted") {
  CHECK(Create("New") == 0);
  CHECK(Run("XamContentCreate", 0, NewText("other"), New(Package("slot")), kOpenExisting, 0, 0,
            0) == 0);
  {
    const FullDisk full;
    Write("new");
  }
  CHECK(ClosePackage() == 0);
  CHECK(Look(game.path()).live == "ne");
  SECTION("and not at all when that is deleted") {
    CHECK(content.UnmountAndDeleteContent(kXuid, Package("slot")) == 0);
    CHECK(Restart().live.empty());
  }
  SECTION("but afterwards") {
    CHECK(ClosePackage("other") == 0);
    CHECK(Look(game.path()).live == "old");
  }
}

TEST_CASE_METHOD(ReplacementFixture,
                 "a second copy of the game leaves a save alone that is being replaced") {
  CHECK(Create("New") == 0);
  Write("new");
  ContentManager second(kernel, game.path());
  second.RecoverReplacedContent();
  CHECK(second.ReplaceContent("second", kXuid, Package("slot")) == 5);
  CHECK(second.DeleteContent(kXuid, Package("slot")) == 5);
  CHECK(Look(game.path()) == kNew);
  CHECK(Restart().live == "old");
  CHECK(ClosePackage() == 0);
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

TEST_CASE_METHOD(ReplacementFixture, "both mounts of a new save are synced before the old goes") {
  CHECK(Create("New") == 0);
  CHECK(Run("XamContentCreate", 0, NewText("other"), New(Package("slot")), kOpenExisting, 0, 0,
            0) == 0);
  CHECK(Close(Write("new")));
  CHECK(Close(Write("more", "other:\\more")));
  folder_sync_error = EIO;
  ClosePackage();
  folder_sync_error = 0;
  CHECK(Restart() == Saves{"new", "old", "", "New"});
}

TEST_CASE_METHOD(ReplacementFixture, "a save is not reported as written while the old may return") {
  CHECK(Create("New") == 0);
  // In the way of recording that the new save has a finished file.
  std::ofstream(saves / "../Replaced/00000001/slot/superseded") << "in the way";
  CHECK(Close(Write("new")));
  CHECK(ClosePackage() == 5);
  CHECK(Look(game.path()) == Saves{"old", "new", "old picture", "Old"});
}

TEST_CASE_METHOD(ReplacementFixture, "a save whose folder is a relative link comes back") {
  fs::rename(saves / "slot", saves / "../elsewhere");
  fs::create_directory_symlink("../elsewhere", saves / "slot");
  CHECK(Create("New") == 0);
  {
    const FullDisk full;
    CHECK(Close(Write("new")));
  }
  CHECK(ClosePackage() == 0);
  CHECK(Look(game.path()) == Saves{"old", "ne", "old picture", "Old"});
}

}  // namespace

// Takes the place of the C library's.
extern "C" int fsync(int file) {
  struct stat status;
  if (folder_sync_error == 0 || fstat(file, &status) != 0 || !S_ISDIR(status.st_mode)) {
    return static_cast<int>(syscall(SYS_fsync, file));
  }
  errno = folder_sync_error;
  return -1;
}
