/*
 * Extracts discs and copies folders into a temporary repository, then checks the installed files,
 * the reported steps and whether the game counts as installed. Discs are laid out and written by
 * the disc-making library from lists of nodes. Both ways go through the same task function, so the
 * cases about spelling, failures and saves apply to its shared rules: a new file replaces its
 * counterpart in any spelling, the player's data is kept, and an unfinished run never looks like
 * an installed game.
 */
#include "extract_task.h"

#include <sys/resource.h>
#include <sys/stat.h>

#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <csignal>
#include <map>

#include "child_process.h"
#include "fixtures.h"
#include "game_files.h"
#include "mkdisc/disc_writer.h"
#include "text.h"

namespace orrun::test {
namespace {

using namespace qel::mkdisc;

// The reporter gathers the output of all runs in a test, which is why many checks look at its last
// entry only.
struct Extraction : Workspace {
  bool Extract(const std::vector<DiscNode>& files) {
    WriteDisc(image, LayDisc(files));
    return run_extract(reporter, repo, image, false);
  }

  bool Copy() { return run_extract(reporter, repo, path() / "source", true); }

  // The second file is twice the size of the executable, so it is the one that exceeds the limit.
  bool ExtractOntoFullDisk() {
    WriteDisc(image, LayDisc({{"default.xex", game}, {"z", game + game}}));
    return OnFullDisk([&] { return run_extract(reporter, repo, image, false); });
  }

  // The file size limit stands in for a disk that has room for the executable only.
  bool OnFullDisk(auto extract) const {
    // The limit applies to each file on its own: the executable fits exactly and anything larger
    // fails. The callable must not throw, or the lowered limit would stay in force for the tests
    // that follow.
    rlimit limit;
    ::getrlimit(RLIMIT_FSIZE, &limit);
    // Only the soft limit is lowered, since a process without privileges cannot raise the hard one
    // again.
    const rlimit lowered = {game.size(), limit.rlim_max};
    // By default this signal ends the process. When it is ignored, the write fails with "File too
    // large" instead, which the task can report.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &lowered);
    const bool ok = extract();
    ::setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, handler);
    return ok;
  }

  const fs::path image = path() / "game.iso";
  const std::string game = ReadAll(GAME_IMAGE);
  RecordingReporter reporter;
};

TEST_CASE_METHOD(Extraction, "only the game that was built with the launcher passes its check") {
  // Ties the digest that the launcher expects to the image that these tests use.
  CHECK(run_captured({"sha256sum", {GAME_IMAGE}}).value().starts_with(kGameDigest));
  // A folder with the executable's name must not count as the game.
  fs::create_directories(assets / "default.xex");
  CHECK(check_game_files(repo).state == GameState::kMissing);
  fs::remove(assets / "default.xex");

  std::string damaged = game;
  // One flipped bit leaves the size unchanged, so only a check of the contents can notice it.
  damaged.back() ^= 1;
  CHECK_FALSE(Extract({{"default.xex", damaged}}));
  CHECK(reporter.steps.back() ==
        "extract failed: default.xex is not the supported version. Orrun: Velkadia title " TITLE_ID
        " is required.");
  CHECK(check_game_files(repo).state == GameState::kWrong);

  // It replaces the wrong one despite its spelling.
  CHECK(Extract({{"DEFAULT.XEX", game}}));
  CHECK(check_game_files(repo).detail == "Verified (title " TITLE_ID ").");
  fs::rename(assets / "default.xex", assets / "Default.xex");
  CHECK(check_game_files(repo).state == GameState::kOk);
}

TEST_CASE_METHOD(Extraction, "extracting reports each file and keeps what was there") {
  Write("repo/port/assets/save", "mine");
  REQUIRE(Extract({{"default.xex", game}, DiscFolder("media", {{"a", game}, {"empty", ""}})}));
  CHECK(reporter.steps == Lines{"extract running: Extracting disc...",
                                "extract done: Game files verified (title " TITLE_ID ")."});
  // The two copies of the game are all of the data, so the first ends at 50 percent and the second
  // at 100. The empty file adds nothing.
  CHECK(reporter.progresses ==
        Lines{"50.0 Extracting default.xex", "100.0 Extracting a", "100.0 Extracting empty"});
  CHECK(reporter.lines == Lines{"Extracting " + image.string(), "default.xex", "media/a",
                                "media/empty", "Extracted 3 files."});
  CHECK(ReadAll(assets / "save") == "mine");
}

TEST_CASE_METHOD(Extraction, "a new file replaces one that is spelled differently") {
  // The test runs once for each of the four combinations, each time with a new workspace.
  const bool has_both = GENERATE(false, true), is_disc = GENERATE(false, true);
  CAPTURE(has_both, is_disc);
  Write("repo/port/assets/BRICKS/LEVEL.TXT", "another game's");
  Write("repo/port/assets/BRICKS/Maps/extra", "mine");
  // On a file system that tells case apart, both spellings can be present already, and they then
  // have to be merged into one.
  if (has_both) {
    Write("repo/port/assets/bricks/level.txt", "old");
    Write("repo/port/assets/bricks/maps/one", "old");
    Write("repo/port/assets/bricks/notes", "mine");
  }
  if (is_disc) {
    const DiscNode maps = DiscFolder("maps", {{"one", "new"}});
    REQUIRE(Extract({{"default.xex", game}, DiscFolder("bricks", {{"level.txt", "new"}, maps})}));
  } else {
    Write("source/default.xex", game);
    // The source has two spellings of the folder as well. The files of both are merged, but of the
    // two level files only this one may arrive.
    Write("source/Bricks/level.txt", "new");
    // The game does not reach this one.
    Write("source/bricks/Level.txt", "hidden");
    Write("source/bricks/maps/one", "new");
    REQUIRE(Copy());
  }

  std::map<std::string, std::string> files;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(assets)) {
    if (entry.is_directory()) continue;
    const std::string name = to_ascii_lower(entry.path().lexically_relative(assets));
    // Insertion fails when two files differ only in case, so this proves that one spelling of each
    // is left.
    CHECK(files.try_emplace(name, ReadAll(entry)).second);
  }
  CHECK(files["bricks/level.txt"] == "new");
  CHECK(files["bricks/maps/one"] == "new");
  CHECK(files["bricks/maps/extra"] == "mine");
  CHECK(files.contains("bricks/notes") == has_both);
  // The executable and a single bricks folder.
  CHECK(list_folder(assets).size() == 2);
}

TEST_CASE_METHOD(Extraction, "the player's folders keep their spelling") {
  // Below this folder names stay exactly as they are, because a save may hold files that differ
  // only in case. The lower-case folder in the source is an ordinary one and must not be merged
  // with it.
  const std::string save = "B13EBABEBABEBABE/51454C02/00000001/slot1/";
  Write("source/default.xex", game);
  Write("source/achievements/icons", "game's");
  Write("source/b13ebabebabebabe/data", "game's");
  for (const char* name : {"a", "A"}) Write("source/" + save + name, name);
  Write("repo/port/assets/B13EBABEBABEBABE/51454C02/00000001/slot2/a", "mine");
  REQUIRE(Copy());
  CHECK(ReadAll(assets / save / "a") == "a");
  CHECK(ReadAll(assets / save / "A") == "A");
  CHECK(ReadAll(assets / "b13ebabebabebabe/data") == "game's");
  CHECK(list_folder(assets / "B13EBABEBABEBABE").size() == 1);
}

TEST_CASE_METHOD(Extraction, "a folder without the game is refused before anything is copied") {
  // An executable further down is not searched for, and the folder made next, which bears the
  // right name, is not accepted as a file.
  Write("source/deeper/default.xex", game);
  fs::create_directories(path() / "source/default.xex");
  CHECK_FALSE(Copy());
  CHECK(
      reporter.steps.back() ==
      "extract failed: That folder has no default.xex. Choose the one that directly contains it.");
  // Not even the destination folder is created.
  CHECK_FALSE(fs::exists(assets));

  fs::remove_all(path() / "source");
  CHECK_FALSE(Copy());
  CHECK(reporter.steps.back() == "extract failed: Could not read " + (path() / "source").string() +
                                     ": No such file or directory");
}

// Each section runs on a fresh workspace and sets the message it expects; the checks at the end
// are common to all.
TEST_CASE_METHOD(Extraction, "a failed extraction never passes as complete") {
  std::string message;
  SECTION("an empty disc") {
    CHECK_FALSE(Extract({}));
    message = "No game files yet. Choose your disc image.";
  }
  SECTION("an unsafe name") {
    // The executable on this disc is good, so it is the later bad name that has to keep the game
    // from counting as installed.
    CHECK_FALSE(Extract({{"default.xex", game}, DiscFolder("z", {{"..", "x"}})}));
    message = "Unsafe file name on the disc: z/..";
  }
  SECTION("an image that is cut off") {
    // The data of z is placed at sector 9000, far behind the rest, so that the image can be cut
    // right before it.
    DiscSectors sectors = LayDisc({{"default.xex", game}, {"z", "lost", {}, 0x80, 9000}});
    // Only the root directory follows the last file; move it to the front.
    sectors[31] = sectors[9001];
    // Bytes 20 to 23 hold the root directory's sector in little-endian order, here 31. Without the
    // move the cut would remove the directory too, and z would not be listed at all.
    sectors[32].replace(20, 4, {31, 0, 0, 0});
    sectors.erase(sectors.find(9000), sectors.end());
    WriteDisc(image, sectors);
    CHECK_FALSE(run_extract(reporter, repo, image, false));
    message = "Could not read z from the disc: Unexpected end of file";
  }
  SECTION("a full disk") {
    CHECK_FALSE(ExtractOntoFullDisk());
    message = "Could not write " + (assets / "z").string() + ": File too large";
  }
  SECTION("a folder that cannot be copied") {
    Write("source/default.xex", game);
    Write("source/media/a", "");
    // A file stands where the folder has to go, so the copy cannot create it.
    Write("repo/port/assets/media", "in the way");
    CHECK_FALSE(Copy());
    message = "Could not create " + (assets / "media").string() + ": Not a directory";
  }
  CHECK(reporter.steps.back() == "extract failed: " + message);
  CHECK(reporter.lines.back() == "ERROR: " + message);
  // The executable was readable in all but the empty disc, yet it must not be in place after a
  // failure.
  CHECK(check_game_files(repo).state == GameState::kMissing);
}

TEST_CASE_METHOD(Extraction, "a failed extraction leaves an installed game intact") {
  REQUIRE(Extract({{"default.xex", game}, {"z", "data"}}));
  CHECK_FALSE(ExtractOntoFullDisk());
  // The old contents survive, and the count of two entries shows that no temporary file was left
  // behind.
  CHECK((ReadAll(assets / "z") == "data"));
  CHECK(check_game_files(repo).state == GameState::kOk);
  CHECK(list_folder(assets).size() == 2);
}

TEST_CASE_METHOD(Extraction, "an extraction removes what a launcher that was killed left") {
  for (const char* name : {"default.xex", "media/on another disc"}) {
    // Only the name is taken: the object is gone at the end of the statement, and the leftover is
    // written afterwards.
    const fs::path leftover = PendingFile(assets / name).temporary();
    Write(fs::relative(leftover, path()), "partial");
  }
  REQUIRE(Extract({{"default.xex", game}}));
  CHECK(list_folder(assets).size() == 2);
  // This disc has no media folder, so the cleaning covers the whole destination and not just the
  // folders being written.
  CHECK(fs::is_empty(assets / "media"));
}

TEST_CASE_METHOD(Extraction, "copying a folder takes its regular files, but not the destination") {
  // The destination lies inside this source. If it were not skipped, the second run would copy the
  // first run's result into itself.
  const fs::path source = repo / "port";
  Write("repo/port/default.xex", game);
  // With the executable this makes 250 files, enough for one interim line at 200.
  for (int i = 0; i < 249; ++i) Write(fmt::format("repo/port/media/{}", i), "data");
  // The copy must get write permission, or the player would be left with a read-only file.
  fs::permissions(source / "media/0", fs::perms::owner_read);
  fs::create_symlink("default.xex", source / "link");
  // Following this link would never end, and opening the pipe below would block for want of a
  // writer.
  fs::create_directory_symlink(".", source / "loop");
  REQUIRE(::mkfifo((source / "pipe").c_str(), 0600) == 0);

  for (int run = 0; run < 2; ++run) {
    // Hides the fixture's reporter, so each run is compared on its own and the fixture's is still
    // empty for the last check.
    RecordingReporter reporter;
    REQUIRE(run_extract(reporter, repo, source, true));
    CHECK(reporter.lines == Lines{"Copied 200 files...", "Copied 250 files."});
    CHECK(reporter.progresses.back().starts_with("100.0 Copying "));
  }
  CHECK(list_folder(assets).size() == 2);
  CHECK(fs::status(assets / "media/0").permissions() ==
        (fs::perms::owner_read | fs::perms::owner_write));

  // The path leads to the destination through a link, so the two must be compared as folders and
  // not as text.
  CHECK(run_extract(reporter, repo, source / "loop/assets", true));
  CHECK(reporter.lines == Lines{"The folder is already port/assets."});
}

TEST_CASE_METHOD(Extraction, "copying a folder keeps what the player already has") {
  // An empty text means that the file is absent. "old" comes from the source and "new" from the
  // installed game, so the last column shows which one wins. A save counts as a whole: slot1 is
  // there as SLOT1, so neither its other file nor its header is copied, while slot2 is missing and
  // brings its header along, even over an existing one.
  static constexpr struct {
    const char* file;
    const char* source;
    const char* assets;
    const char* expected;
  } kFiles[] = {
      {"bricks/level.txt", "old", "new", "old"},
      {"51454C02/profile/User/63E83FFE", "old", "", "old"},
      {"51454C02/profile/User/63E83FFF", "old", "new", "new"},
      {"achievements/51454C02.toml", "old", "new", "new"},
      {"B13EBABEBABEBABE/51454C02/00000001/SLOT1/score", "", "new", "new"},
      {"B13EBABEBABEBABE/51454C02/00000001/slot1/level", "old", "", ""},
      {"B13EBABEBABEBABE/51454C02/00000001/slot2/data/score", "old", "", "old"},
      {"B13EBABEBABEBABE/51454C02/Headers/00000001/slot1.header", "old", "", ""},
      {"B13EBABEBABEBABE/51454C02/Headers/00000001/slot2.header", "old", "new", "old"},
      {"B13EBABEBABEBABE/51454C02/Replaced/00000001/slot3/previous/slot3/score", "old", "", ""},
  };
  Write("source/default.xex", game);
  for (const auto& [file, source, installed, expected] : kFiles) {
    if (*source) Write(fmt::format("source/{}", file), source);
    if (*installed) Write(fmt::format("repo/port/assets/{}", file), installed);
  }
  REQUIRE(Copy());
  for (const auto& [file, source, installed, expected] : kFiles) {
    CAPTURE(file);
    CHECK(try_read_file(assets / file).value_or("") == expected);
  }
  CHECK(reporter.progresses.back().starts_with("100.0 "));
  // The five are the executable, the level, one profile setting, and the score and header of
  // slot2.
  CHECK(reporter.lines ==
        Lines{"Copied 5 files.",
              "Kept the saves, profile settings and achievements that were already there."});
}

TEST_CASE_METHOD(Extraction, "a save that could not be copied whole is copied the next time") {
  const std::string save = "B13EBABEBABEBABE/51454C02/00000001/slot1";
  Write("source/default.xex", game);
  Write("source/" + save + "/a", "small");
  // The first file fits under the limit and this one does not, so the copy fails in the middle of
  // the save.
  Write("source/" + save + "/b", game + game);
  CHECK_FALSE(OnFullDisk([&] { return Copy(); }));
  // A partial folder would be taken for an existing save by the next run and never be completed.
  CHECK_FALSE(fs::exists(assets / save));
  CHECK(Copy());
  CHECK(list_folder(assets / save).size() == 2);
}

}  // namespace
}  // namespace orrun::test
