/*
 * Installs package files and compares the returned code, the last log message and what ends up on
 * disk. Most tests write a package with WriteStfs into a temporary folder, pass its path to
 * InstallContent and read the result below `downloads`, whose sibling folder Headers receives the
 * package's header. Installations are staged in a folder inside `downloads`, so counting the
 * entries there also shows whether staging was cleaned up. The recovery tests build the leftovers
 * of a killed installation by hand and then call RecoverInstallations.
 */
#include <qel/filesystem/file_lock.h>
#include <sys/resource.h>

#include <catch2/generators/catch_generators.hpp>
#include <csignal>
#include <fstream>
#include <memory>

#include "captured_log.h"
#include "filesystem/package_fixture.h"
#include "kernel/xam/xam_fixture.h"
#include "system/xam/staged_package.h"
#include "wait_until.h"

namespace {

using namespace qel;
using namespace qel::test;
namespace fs = std::filesystem;

TEST_CASE_METHOD(XamFixture, "a package file is installed with its folders and its header") {
  const TempDir source;
  const fs::path file = source.path() / "maps";
  const std::string large(5 << 20, 'x');
  // A parent is the index of an earlier entry: "one" names entry 0 and so lands in maps/levels,
  // while "empty" has no parent and lands directly in maps.
  WriteStfs(file, {{{.name = "levels", .data = "a size", .folder = true},
                    {.name = "one", .data = large, .parent = 0},
                    {.name = "empty"}}});
  // A path that does not exist gives 2, which keeps it apart from the 5 of a package that cannot
  // be installed.
  CHECK(content.InstallContent(source.path() / "missing") == 2);
  REQUIRE(content.InstallContent(file) == 0);
  CHECK(ReadAll(downloads / "maps/levels/one") == large);
  CHECK(fs::file_size(downloads / "maps/empty") == 0);
  CHECK(fs::file_size(downloads / "../Headers/00000002/maps.header") == 328);

  SECTION("a copy that ends early does not harm what is installed") {
    fs::resize_file(file, fs::file_size(file) - 100'000);
    CHECK(content.InstallContent(file) == 5);
    CHECK(ReadAll(downloads / "maps/levels/one") == large);
    // The one entry is "maps". A staging folder left by the failed attempt would make it two.
    CHECK(std::ranges::distance(fs::directory_iterator(downloads)) == 1);
  }
  SECTION("the next version's files take the place of the old ones, whatever their spelling") {
    // Neither this file nor "two" is in any package. Both must survive the change of version,
    // because an installation merges into the folder that is there.
    std::ofstream(downloads / "maps/__thumbnail.png") << "picture";
    std::ofstream(downloads / "maps/levels/two") << "only in the old version";
    WriteStfs(file,
              {{{.name = "LEVELS", .folder = true}, {.name = "One", .data = "new", .parent = 0}}});
    REQUIRE(content.InstallContent(file) == 0);
    CHECK(ReadAll(downloads / "maps/LEVELS/One") == "new");
    CHECK(ReadAll(downloads / "maps/LEVELS/two") == "only in the old version");
    CHECK(ReadAll(downloads / "maps/__thumbnail.png") == "picture");
    // These are LEVELS, empty and __thumbnail.png. If names were compared by their exact spelling,
    // the old "levels" would remain as a fourth.
    CHECK(std::ranges::distance(fs::directory_iterator(downloads / "maps")) == 3);
    // Only the folder of this content type and Headers may remain, so nothing that was set aside
    // during the replacement is left over.
    CHECK(std::ranges::distance(fs::directory_iterator(downloads / "..")) == 2);
  }
}

TEST_CASE_METHOD(XamFixture, "a package file that is where its files go is kept") {
  fs::create_directories(downloads);
  // The package has the very path that the folder for its files needs, so it must be moved aside
  // before that folder can exist.
  const fs::path file = downloads / "maps";
  WriteStfs(file, {{{"maps", "data"}}});
  const std::string package = ReadAll(file);
  const CapturedLog log;
  SECTION("as the folder's name") {
    CHECK(content.InstallContent(file) == 0);
    CHECK(ReadAll(downloads / "maps/maps") == "data");
    CHECK(ReadAll(downloads / "maps.kept1") == package);
    CHECK(log.Messages().back().ends_with("/maps.kept1"));
    // The path now names the installed folder, whose only file holds "data" and is no package.
    CHECK(content.InstallContent(file) == 5);
    CHECK(log.Messages().back().ends_with(
        "the folder holds no package file. Perhaps the package is installed already"));
  }
  SECTION("in the folder") {
    const fs::path inside = downloads / GENERATE("maps/maps", "maps/maps/maps");
    // A file and a folder cannot share the name "maps", so the package waits under another name
    // while the folders are made.
    fs::rename(file, downloads / "file");
    fs::create_directories(inside.parent_path());
    fs::rename(downloads / "file", inside);
    // A folder is searched for the file.
    for (const fs::path& given : {inside, downloads / "maps"}) {
      // Replacing the folder would take the package away with it, so both ways of naming it are
      // refused and the file stays as it was.
      CHECK(content.InstallContent(given) == 5);
      CHECK(ReadAll(inside) == package);
      CHECK(log.Messages().back().ends_with("Move it to another folder first"));
    }
  }
}

TEST_CASE_METHOD(XamFixture, "a folder that holds a package file is installed under its own name") {
  const TempDir source;
  fs::create_directories(source.path() / "maps/2024");
  // The installed folder is called "maps" after the path that was given, not "2024" or "D0A1"
  // after what was found inside.
  WriteStfs(source.path() / "maps/2024/D0A1", {{{"data", "new"}}});
  REQUIRE(content.InstallContent(source.path() / "maps") == 0);
  CHECK(ReadAll(downloads / "maps/data") == "new");
}

TEST_CASE_METHOD(XamFixture, "packages are installed on another disk that their folder links to") {
  // /dev/shm is normally a file system of its own, and a rename cannot cross from one file system
  // to another. The name of the temporary game folder keeps runs from sharing a folder there.
  const std::string disk = (fs::path("/dev/shm") / game.path().filename()).string();
  fs::create_directories(downloads.parent_path());
  fs::create_directory(disk);
  fs::create_directory_symlink(disk, downloads);
  const TempDir source;
  // The first round installs through the link, the second replaces what is already behind it.
  for (const std::string version : {"old", "new"}) {
    WriteStfs(source.path() / "maps", {{{"data", version}}});
    CHECK(content.InstallContent(source.path() / "maps") == 0);
    CHECK(ReadAll(disk + "/maps/data") == version);
    CHECK(std::ranges::distance(fs::directory_iterator(disk)) == 1);
  }
  CHECK(fs::exists(downloads.parent_path() / "Headers/00000002/maps.header"));
  // The link now leads nowhere, as it does when a disk is not mounted. It must be reported and
  // left alone, not replaced by a real folder.
  fs::remove_all(disk);
  const CapturedLog log;
  CHECK(content.InstallContent(source.path() / "maps") == 5);
  CHECK(log.Messages().back().ends_with("Is its disk mounted?"));
  CHECK(fs::is_symlink(downloads));
}

TEST_CASE_METHOD(XamFixture, "the next start finishes or removes what a killed installation left") {
  const TempDir source;
  WriteStfs(source.path() / "maps", {{{"data", "old"}}});
  REQUIRE(content.InstallContent(source.path() / "maps") == 0);
  const fs::path title = downloads.parent_path();
  // The staging place of this one package. The sections below fill it with the state at different
  // moments of an installation.
  const fs::path place = downloads / system::xam::kStagingName / "maps";
  std::string header = ReadAll(title / "Headers/00000002/maps.header");
  // The first character takes bytes 8 and 9, high half first, so byte 9 is its letter. The changed
  // letter tells the new header from the installed one.
  header[9] = 'M';  // the display name
  const auto write = [&](const fs::path& path, std::string_view text) {
    game.Write(path.lexically_relative(game.path()).string(), text);
  };
  // The version that recovery must end with: what lies under "ready" is complete and gets
  // finished, what lies under "new" was still being unpacked and is dropped.
  std::string installed = "old";
  std::unique_ptr<filesystem::FileLock> lock;
  SECTION("before it unpacked") { write(place.string() += system::xam::kLockExtension, {}); }
  SECTION("while it unpacked") { write(place / "new/files/data", "ne"); }
  SECTION("while an earlier release unpacked") { write(title / "Installing/maps/data", "ne"); }
  SECTION("after it had unpacked everything") {
    write(place / "ready/files/data", "new");
    write(place / "ready/header", header);
    installed = "new";
    SECTION("and moved the old version") {
      fs::create_directory(place / "previous");
      // At this moment no version is in its usual place: the old one is under "previous" and the
      // new one still under "ready".
      fs::rename(downloads / "maps", place / "previous");
    }
  }
  SECTION("before it wrote the header") {
    // The files have left "ready" for their final place and only the header is waiting there, so
    // recovery has to add it.
    write(place / "ready/header", header);
    write(place / "previous/data", "old");
    write(downloads / "maps/data", "new");
    installed = "new";
  }
  SECTION("unless another copy of the game is still installing") {
    write(place / "new/files/data", "ne");
    std::error_code error;
    // Holding this lock plays the other running copy, whose staged files must not be taken for
    // leftovers.
    lock = filesystem::FileLock::TryAcquire(title / "Replaced/00000002/maps/lock", &error);
  }
  // Before recovery there may be one version or, between the two moves, none. Staged files must
  // not be listed as a package of their own.
  CHECK(content.ListContent(1, 0, system::XContentType::kMarketplaceContent).size() <= 1);
  content.RecoverInstallations();
  CHECK(ReadAll(downloads / "maps/data") == installed);
  const bool has_new_header = ReadAll(title / "Headers/00000002/maps.header") == header;
  // Files and header have to come from the same version, whichever that is.
  CHECK(has_new_header == (installed == "new"));
  if (lock) {
    CHECK(fs::exists(place / "new/files/data"));
    return;
  }
  const auto is_clean = [&] {
    return !fs::exists(place.parent_path()) && !fs::exists(title / "Installing");
  };
  // The leftovers may still be going away after RecoverInstallations has returned, so their
  // removal is awaited.
  CHECK(WaitUntil(is_clean));
}

TEST_CASE_METHOD(XamFixture, "a game leaves alone what another installs through its own link") {
  const TempDir disk, source;
  // Another title's folder with a link to the same disk. Both links reach the same staging place
  // by different paths, so comparing paths would not show the conflict.
  const fs::path link = game.path() / "0000000000000000/51454CAA/00000002";
  for (const fs::path& type : {downloads, link}) {
    fs::create_directories(type.parent_path());
    fs::create_directory_symlink(disk.path(), type);
  }
  WriteStfs(source.path() / "maps", {{{"data", "new"}}});
  {
    // Plays the other game. Leaving the block destroys it, after which the last installation may
    // go ahead.
    const system::xam::StagedPackage installing(link / "maps");
    fs::create_directories(installing.files());
    std::ofstream(installing.files() / "data") << "other";
    content.RecoverInstallations();
    const CapturedLog log;
    CHECK(content.InstallContent(source.path() / "maps") == 5);
    CHECK(log.Messages().back().ends_with("another running game is installing it"));
    // This succeeds only if neither the recovery nor the refused installation touched the staged
    // files.
    CHECK(installing.Install("header"));
  }
  CHECK(ReadAll(downloads / "maps/data") == "other");
  CHECK(content.InstallContent(source.path() / "maps") == 0);
  CHECK(ReadAll(downloads / "maps/data") == "new");
}

TEST_CASE_METHOD(XamFixture, "an installation fails if an earlier release took its files away") {
  const system::xam::StagedPackage installing(downloads / "maps");
  fs::create_directories(installing.files());
  // The staged files vanish while the object still counts on them, so Install has to report
  // failure.
  fs::remove_all(downloads / system::xam::kStagingName / "maps");
  CHECK_FALSE(installing.Install("header"));
}

TEST_CASE_METHOD(XamFixture, "packages whose long names begin alike do not replace one another") {
  const TempDir source;
  const auto install = [&](const std::string& name, std::string_view title) {
    const fs::path file = source.path() / name;
    WriteStfs(file, {{{"data", name}}});
    // Opened for reading and writing, the file keeps its contents, and only the title is
    // overwritten in place.
    std::fstream package(file);
    package.seekp(0x411);  // the display name
    // Each character is two bytes, high half first, so a zero precedes each ASCII letter.
    for (const char c : title) package << '\0' << c;
    package.close();
    return content.InstallContent(file);
  };
  // With "1" added the name has 43 bytes and is cut to these 42, which is why the folder below is
  // called just `name`.
  const std::string name(42, 'n');
  REQUIRE(install(name + "1", "First") == 0);
  const CapturedLog log;
  CHECK(install(name + "2", "Second") == 5);
  CHECK(
      log.Messages().back().ends_with("\"First\" is installed under the same name, of which only "
                                      "42 bytes count. Give this file another name"));
  // A name of exactly 42 bytes collides as well, since the folder is the same and the title
  // differs.
  CHECK(install(name, "Second") == 5);
  CHECK(ReadAll(downloads / name / "data") == name + "1");
  // The difference is now at the front and survives the cut, so this gets its own folder.
  CHECK(install("2" + name, "Second") == 0);
  // The same title under the same shortened name counts as a newer version and replaces the first.
  CHECK(install(name + "1, a newer version", "First") == 0);
  CHECK(ReadAll(downloads / name / "data") == name + "1, a newer version");
}

TEST_CASE_METHOD(XamFixture, "a package that cannot be installed whole leaves nothing") {
  const TempDir source;
  const fs::path file = source.path() / "maps";
  WriteStfs(file, {{{"a", "data"}, {"b", std::string(100'000, 'x')}}});
  SECTION("because it is cut off within the last file") {
    // This removes 4,096 bytes, fewer than the 100,000 of "b", so "a" can be unpacked before the
    // fault shows.
    fs::resize_file(file, fs::file_size(file) - 0x1000);
    CHECK(content.InstallContent(file) == 5);
  }
  SECTION("because the disk is full") {
    // The file size limit stands in for the disk.
    rlimit limit;
    ::getrlimit(RLIMIT_FSIZE, &limit);
    // The limit lies between the 4 bytes of "a" and the 100,000 of "b": the first file fits and
    // the second fails midway.
    const rlimit lowered = {50'000, limit.rlim_max};
    // By default this signal ends the process when a write passes the limit. Ignored, it lets the
    // write fail with an error instead.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &lowered);
    CHECK(content.InstallContent(file) == 5);
    ::setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, handler);
  }
  CHECK_FALSE(fs::exists(downloads));
  CHECK_FALSE(fs::exists(downloads / "../Installing"));
}

TEST_CASE_METHOD(XamFixture, "a damaged package file is refused before anything is written") {
  const TempDir source;
  CHECK(content.InstallContent(source.Write("noise", std::string(100'000, 'x'))) == 5);
  for (const char* name : {"..", "../escaped", "..\\escaped", "/tmp/escaped"}) {
    CAPTURE(name);
    // The good entry comes first, so it would already be on disk if names were checked only as
    // each file is unpacked.
    WriteStfs(source.path() / "maps", {{{"good", "data"}, {name, "data"}}});
    CHECK(content.InstallContent(source.path() / "maps") == 5);
  }
  CHECK_FALSE(fs::exists(downloads));
}

}  // namespace
