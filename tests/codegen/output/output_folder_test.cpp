/*
 * Checks how generated files reach a folder that also holds a user's own. Add gathers the files;
 * Flush then compares them with the disk, writes what differs, deletes generated files that are
 * left over and reports the names in OutputChanges. The stamp marks the folder as up to date, so
 * it must go when a flush changes something or fails. FullDisk provokes a failure through the
 * process's limit on file size.
 */
#include "codegen/output/output_folder.h"

#include <sys/resource.h>

#include <catch2/catch_test_macros.hpp>
#include <csignal>

#include "captured_log.h"
#include "temp_dir.h"

namespace qel::codegen {
namespace {

namespace fs = std::filesystem;
using Names = std::vector<std::string>;

TEST_CASE("only generated files are swept") {
  // Numbered files need digits between the dots and the right extension. The prefix ppc_ is
  // accepted beside the project's name, but ppc_config.txt is not swept.
  const struct {
    const char* name;
    bool is_generated;
  } cases[] = {
      {"sources.cmake", true},      {"game_pch.h", true},         {"game_register.cpp", true},
      {"game_funcs.12.h", true},    {"game_recomp.0.cpp", true},  {"ppc_recomp.3.cpp", true},
      {"game_app.h", false},        {"game_recomp.x.cpp", false}, {"game_recomp..cpp", false},
      {"game_funcs.12.cpp", false}, {"game_pch.h.txt", false},    {"main.cpp", false},
      {"codegen.stamp", false},     {"other_pch.h", false},       {"ppc_config.txt", false},
  };
  for (const auto& [name, is_generated] : cases) {
    INFO(name);
    CHECK(IsGeneratedOutput(name, "game") == is_generated);
  }
}

TEST_CASE("a flush writes what differs and deletes what is left over") {
  const test::TempDir dir;
  dir.Write("game_pch.h", "old");
  dir.Write("game_recomp.0.cpp", "same");
  dir.Write("game_recomp.1.cpp", "left over");
  dir.Write("game_app.h", "the user's own");
  dir.Write("codegen.stamp", "");
  // A folder stays, even though its name fits a generated file.
  fs::create_directory(dir.path() / "game_funcs.1.h");

  OutputFolder folder(dir.path(), "game");
  const auto flush = [&] {
    folder.Add("game_pch.h", "new");
    folder.Add("game_recomp.0.cpp", "same");
    // Empty content makes no file and appears in none of the lists.
    folder.Add("game_init.h", "");
    OutputChanges changes;
    CHECK(folder.Flush(changes));
    return changes;
  };
  OutputChanges changes = flush();
  CHECK(changes.written == Names{"game_pch.h"});
  CHECK(changes.unchanged == Names{"game_recomp.0.cpp"});
  CHECK(changes.deleted == Names{"game_recomp.1.cpp"});
  CHECK(test::ReadAll(dir.path() / "game_pch.h") == "new");
  CHECK(fs::exists(dir.path() / "game_app.h"));
  CHECK_FALSE(fs::exists(dir.path() / "game_init.h"));
  // Whatever had come between, the module would have counted as out of date.
  CHECK_FALSE(fs::exists(dir.path() / "codegen.stamp"));

  dir.Write("codegen.stamp", "");
  changes = flush();
  CHECK(changes.unchanged.size() == 2);
  CHECK(fs::exists(dir.path() / "codegen.stamp"));
}

// Makes files fail to grow beyond a size while it exists, as on a full disk.
class FullDisk {
 public:
  explicit FullDisk(rlim_t bytes) {
    ::getrlimit(RLIMIT_FSIZE, &old_limit_);
    // The hard limit is kept, since a process without privileges could not raise it again.
    const rlimit limit = {bytes, old_limit_.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &limit);
  }
  // The limit goes back first, while the signal is still ignored.
  ~FullDisk() {
    ::setrlimit(RLIMIT_FSIZE, &old_limit_);
    std::signal(SIGXFSZ, old_handler_);
  }

 private:
  rlimit old_limit_;
  // By default this signal ends the process; ignored, it lets the write fail with an error. The
  // initializer runs before the constructor's body, and so before the limit applies.
  void (*const old_handler_)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

TEST_CASE("a full disk leaves the module out of date") {
  const test::TempDir dir;
  dir.Write("codegen.stamp", "");
  OutputFolder folder(dir.path(), "game");
  const auto flush = [&](OutputChanges& changes) {
    folder.Add("game_init.h", "small");
    folder.Add("game_pch.h", std::string(10000, 'x'));
    return folder.Flush(changes);
  };
  OutputChanges changes;
  {
    const test::CapturedLog log;
    // Lets the 5 bytes of game_init.h through, but not the 10000 of game_pch.h.
    const FullDisk full(5000);
    CHECK_FALSE(flush(changes));
    CHECK(log.Messages().back().ends_with("/game_pch.h: File too large"));
  }
  CHECK(changes.written == Names{"game_init.h"});
  CHECK(changes.deleted.empty());
  CHECK_FALSE(fs::exists(dir.path() / "codegen.stamp"));
  // No truncated file may stay behind.
  CHECK_FALSE(fs::exists(dir.path() / "game_pch.h"));

  CHECK(flush(changes));
  CHECK(fs::file_size(dir.path() / "game_pch.h") == 10000);
}

}  // namespace
}  // namespace qel::codegen
