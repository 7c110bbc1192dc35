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
  WriteStfs(file, {{{.name = "levels", .folder = true},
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
