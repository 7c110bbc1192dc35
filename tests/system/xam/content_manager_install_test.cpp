#include <sys/resource.h>

#include <csignal>
#include <fstream>

#include "captured_log.h"
#include "filesystem/package_fixture.h"
#include "kernel/xam/xam_fixture.h"

namespace {

using namespace qel;
using namespace qel::test;
namespace fs = std::filesystem;

TEST_CASE_METHOD(XamFixture, "a package file is installed with its folders and its header") {
  const TempDir source;
  const fs::path file = source.path() / "maps";
  const std::string large(5 << 20, 'x');
  WriteStfs(file, {{{.name = "levels", .data = "a size", .folder = true},
                    {.name = "one", .data = large, .parent = 0},
                    {.name = "empty"}}});
  CHECK(content.InstallContent(source.path() / "missing") == 2);
  REQUIRE(content.InstallContent(file) == 0);
  CHECK(ReadAll(downloads / "maps/levels/one") == large);
  CHECK(fs::file_size(downloads / "maps/empty") == 0);
  CHECK(fs::file_size(downloads / "../Headers/00000002/maps.header") == 328);

  SECTION("a copy that ends early does not harm what is installed") {
    fs::resize_file(file, fs::file_size(file) - 100'000);
    CHECK(content.InstallContent(file) == 5);
    CHECK(ReadAll(downloads / "maps/levels/one") == large);
    CHECK(std::ranges::distance(fs::directory_iterator(downloads)) == 1);
  }
  SECTION("the next version's files take the place of the old ones, whatever their spelling") {
    std::ofstream(downloads / "maps/__thumbnail.png") << "picture";
    std::ofstream(downloads / "maps/levels/two") << "only in the old version";
    WriteStfs(file,
              {{{.name = "LEVELS", .folder = true}, {.name = "One", .data = "new", .parent = 0}}});
    REQUIRE(content.InstallContent(file) == 0);
    CHECK(ReadAll(downloads / "maps/LEVELS/One") == "new");
    CHECK(ReadAll(downloads / "maps/LEVELS/two") == "only in the old version");
    CHECK(ReadAll(downloads / "maps/__thumbnail.png") == "picture");
    CHECK(std::ranges::distance(fs::directory_iterator(downloads / "maps")) == 3);
    CHECK(std::ranges::distance(fs::directory_iterator(downloads / "..")) == 2);
  }
}

TEST_CASE_METHOD(XamFixture, "packages whose long names begin alike do not replace one another") {
  const TempDir source;
  const auto install = [&](const std::string& name, std::string_view title) {
    const fs::path file = source.path() / name;
    WriteStfs(file, {{{"data", name}}});
    std::fstream package(file);
    package.seekp(0x411);  // the display name
    for (const char c : title) package << '\0' << c;
    package.close();
    return content.InstallContent(file);
  };
  const std::string name(42, 'n');
  REQUIRE(install(name + "1", "First") == 0);
  const CapturedLog log;
  CHECK(install(name + "2", "Second") == 5);
  CHECK(
      log.Messages().back().ends_with("\"First\" is installed under the same name, of which only "
                                      "42 bytes count. Give this file another name"));
  CHECK(install(name, "Second") == 5);
  CHECK(ReadAll(downloads / name / "data") == name + "1");
  CHECK(install("2" + name, "Second") == 0);
  CHECK(install(name + "1, a newer version", "First") == 0);
  CHECK(ReadAll(downloads / name / "data") == name + "1, a newer version");
}

TEST_CASE_METHOD(XamFixture, "a package that cannot be installed whole leaves nothing") {
  const TempDir source;
  const fs::path file = source.path() / "maps";
  WriteStfs(file, {{{"a", "data"}, {"b", std::string(100'000, 'x')}}});
  SECTION("because it is cut off within the last file") {
    fs::resize_file(file, fs::file_size(file) - 0x1000);
    CHECK(content.InstallContent(file) == 5);
  }
  SECTION("because the disk is full") {
    // The file size limit stands in for the disk.
    rlimit limit;
    ::getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit lowered = {50'000, limit.rlim_max};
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
    WriteStfs(source.path() / "maps", {{{"good", "data"}, {name, "data"}}});
    CHECK(content.InstallContent(source.path() / "maps") == 5);
  }
  CHECK_FALSE(fs::exists(downloads));
}

}  // namespace
