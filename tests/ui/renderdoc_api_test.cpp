/*
 * Checks that the API connects to a debugger library already loaded into the process, and does not
 * load one from disk itself.
 */
#include <qel/filesystem/host_file.h>
#include <qel/platform/env.h>
#include <qel/ui/renderdoc_api.h>

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"

namespace qel::ui {
namespace {

TEST_CASE("RenderDoc is connected only when its library is loaded and accepts the version") {
  const auto installed = filesystem::GetExecutableFolder() / "librenderdoc.so";
  // A copy beside the executable could be found by a search, but must not be enough while nothing
  // has loaded it.
  std::filesystem::copy_file(RENDERDOC_DOUBLE_PATH, installed,
                             std::filesystem::copy_options::overwrite_existing);
  CHECK(!RenderDocAPI::CreateIfConnected());
  std::filesystem::remove(installed);

  // As when the debugger has injected it.
  platform::DynamicLibrary injected;
  REQUIRE(injected.Load(RENDERDOC_DOUBLE_PATH));
  const test::CapturedLog log;
  CHECK(RenderDocAPI::CreateIfConnected());
  REQUIRE(platform::env::set("RENDERDOC_DOUBLE", "refuse"));
  CHECK(!RenderDocAPI::CreateIfConnected());
  // Only the accepted connection is logged; the refusal adds no message.
  CHECK(log.Messages() == std::vector<std::string>{"RenderDoc API initialized"});
}

}  // namespace
}  // namespace qel::ui
