/*
 * Parses key names, turns keys back into names, and sends key events to registered binds, which
 * take their keys from variables of the same names. Registration order decides between two binds
 * on one key, and setting a variable moves its bind at once. Binds are global, so the test
 * unregisters its own.
 */
#include <qel/cvar.h>
#include <qel/ui/keybinds.h>

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"

namespace {

using namespace qel;
using namespace qel::ui;

TEST_CASE("key names are exact, and survive the round trip") {
  const std::pair<const char*, int> cases[] = {
      {"F1", 112},   {"F24", 135},        {"Z", 90},      {"9", 57}, {"Numpad9", 105}, {"MMB", 4},
      {"Plus", 187}, {"NumpadEnter", 13}, {"Quote", 222}, {"f1", 0}, {"", 0}};
  for (const auto& [name, code] : cases) CHECK(static_cast<int>(ParseVirtualKey(name)) == code);
  CHECK(GetVirtualKeyNames().size() == 112);
  for (const auto& [name, key] : GetVirtualKeyNames()) {
    CHECK(ParseVirtualKey(VirtualKeyToString(key)) == key);
  }
  CHECK(VirtualKeyToString(VirtualKey::kLeftSuper).empty());
}

TEST_CASE("the first bind on a key fires, and its variable moves it") {
  std::string fired;
  const auto press = [&](const char* name) {
    fired.clear();
    KeyEvent event(nullptr, ParseVirtualKey(name));
    CHECK(ProcessKeyEvent(event) == !fired.empty());
    CHECK(event.is_handled() == !fired.empty());
    return fired;
  };
  RegisterBind("bind_first", "F23", "", [&] { fired += "first"; });
  RegisterBind("bind_second", "F23", "", [&] { fired += "second"; });
  CHECK(press("F23") == "first");

  const test::CapturedLog log;
  cvar::SetFlagByName("bind_first", "");
  CHECK(log.Messages().empty());
  cvar::SetFlagByName("bind_first", "nonsense");
  CHECK(log.Messages().at(0).starts_with("bind_first: there is no key 'nonsense'"));
  CHECK(press("F23") == "second");
  // An unknown name parses to key 0, which must not fire bind_first, whose variable names no key
  // now.
  CHECK(press("nonsense") == "");

  UnregisterBind("bind_first");
  // The variable outlives its bind: setting it still succeeds, but nothing fires.
  CHECK(cvar::SetFlagByName("bind_first", "F24"));
  CHECK(press("F24") == "");
  UnregisterBind("bind_second");
}

}  // namespace
