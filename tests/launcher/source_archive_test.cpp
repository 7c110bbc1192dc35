/*
 * Checks the unpacking of the bundled source from a zip archive, which the fixture makes from a
 * small repository with CMake's tar. A marker file in the target holds the version, and decides
 * whether a later call unpacks again. The cases follow that marker through repeated, outdated and
 * failed calls, and see to it that files not in the archive survive.
 */
#include "source_archive.h"

#include <catch2/catch_test_macros.hpp>

#include "child_process.h"
#include "fixtures.h"

namespace orrun::test {
namespace {

struct Unpacking : Workspace {
  Unpacking() {
    Write("repo/port/xx/main.cpp", "int main() {}");
    RecordingReporter reporter;
    // Runs in the repository, so the names in the archive are relative to it and start with port/
    // or tools/.
    run_tool(
        reporter,
        {CMAKE, {"-E", "tar", "cf", archive, "--format=zip", "port/xx/main.cpp", "tools"}, repo});
  }

  void Unpack(const char* version = "1") const { unpack_source(archive, source, version); }

  const fs::path archive = path() / "source.zip";
  const fs::path source = path() / "source";
  const fs::path main_file = source / "port/xx/main.cpp";
};

TEST_CASE_METHOD(Unpacking, "the source is unpacked once for each version") {
  Unpack();
  CHECK(ReadAll(main_file) == "int main() {}");
  // The two edits tell the outcomes apart: unpacking again restores main.cpp, but must leave the
  // save, which is not in the archive.
  Write("source/port/xx/main.cpp", "edited");
  Write("source/port/save", "mine");
  const fs::path built = source / fs::relative(build, repo);
  fs::create_directories(built);
  Unpack();
  CHECK(ReadAll(main_file) == "edited");
  CHECK(fs::is_empty(built));

  // Catch runs the test case again for each section, so all three start from the edited state
  // above. Each must lead to a new unpacking; the marker has to match to the byte, and a matching
  // one does not suffice if a script is missing.
  SECTION("another version") { Unpack("2"); }
  SECTION("a marker with a line end") {
    Write("source/.launcher-version", "1\n");
    Unpack();
  }
  SECTION("a missing script") {
    fs::remove(source / "tools/build.sh");
    Unpack();
  }
  CHECK(ReadAll(main_file) == "int main() {}");
  CHECK(ReadAll(source / "port/save") == "mine");
  // The next build begins anew.
  CHECK(fs::exists(built / "launcher-boot.txt"));
}

TEST_CASE_METHOD(Unpacking, "the source can be used before it is on the disk") {
  const fs::path marker = source / ".launcher-version";
  int calls = 0;
  // The first call reaches the callback with the files in place but no marker yet. The second
  // finds the source unpacked and must still call back, now with the marker there.
  const auto unpack = [&](bool is_on_disk) {
    unpack_source(archive, source, "1", [&] {
      ++calls;
      CHECK(ReadAll(main_file) == "int main() {}");
      CHECK(fs::exists(marker) == is_on_disk);
    });
  };
  unpack(false);
  unpack(true);
  CHECK(calls == 2);
}

TEST_CASE_METHOD(Unpacking, "a bad archive leaves no marker") {
  std::string bytes = ReadAll(archive);
  SECTION("missing") {
    fs::remove(archive);
    CHECK(ErrorOf([&] { Unpack(); }) == "No such file or directory");
  }
  SECTION("a path that climbs out") {
    // Both names have 8 characters, so the lengths and offsets stored in the archive stay right.
    // The loop is needed because a zip holds each name twice, before the data and in the central
    // directory.
    for (std::size_t at; (at = bytes.find("port/xx/")) != bytes.npos;) {
      bytes.replace(at, 8, "../evil/");
    }
    Write("source.zip", bytes);
    CHECK(ErrorOf([&] { Unpack(); }) == "Unsafe file name in the archive: ../evil/main.cpp");
    CHECK_FALSE(fs::exists(path() / "evil"));
  }
  SECTION("a wrong checksum") {
    // The four bytes start an entry of the central directory, whose checksum is at offset 16.
    // Flipping one bit there leaves the data itself intact.
    bytes[bytes.find("PK\1\2") + 16] ^= 1;
    Write("source.zip", bytes);
    CHECK(ErrorOf([&] { Unpack(); }) == "CRC error");
  }
  // Holds for all sections: with a marker, the next call would take the failed unpacking for a
  // finished one.
  CHECK_FALSE(fs::exists(source / ".launcher-version"));
}

}  // namespace
}  // namespace orrun::test
