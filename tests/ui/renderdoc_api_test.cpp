#include <qel/platform/env.h>
#include <qel/ui/renderdoc_api.h>

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"

namespace qel::ui {
namespace {

TEST_CASE("RenderDoc is connected only when its library is there and accepts the version") {
  CHECK(!RenderDocAPI::CreateIfConnected());

  // As when the debugger has injected it: a loaded library is found by its soname.
  platform::DynamicLibrary injected;
  REQUIRE(injected.Load(RENDERDOC_DOUBLE_PATH));
  const test::CapturedLog log;
  CHECK(RenderDocAPI::CreateIfConnected());
  REQUIRE(platform::env::set("RENDERDOC_DOUBLE", "refuse"));
  CHECK(!RenderDocAPI::CreateIfConnected());
  CHECK(log.Messages() == std::vector<std::string>{"RenderDoc API initialized"});
}

}  // namespace
}  // namespace qel::ui
