/*
 * Operates the settings window like a user and checks the variables behind it. Search narrows the
 * list to a variable, ClickInRow finds a widget by its labels and clicks it, and Edit combines
 * both, types a value and commits it with Return. The variables are global, so the fixture's
 * destructor resets them for the next test.
 */
#include <qel/ui/overlay/settings_overlay.h>

#include <catch2/catch_test_macros.hpp>

#include "temp_dir.h"
#include "ui/imgui_fixture.h"

QEL_DEFINE_FLAG(bool, zz_switch, false, "A", "Kestrel in Capitals, kestrel in lower case");
QEL_DEFINE_FLAG(i32, zz_limited, 5, "A/Nested", "Only Kestrel").range(0, 10);
// AB starts with the same letter as A but is a category of its own; selecting A must not show it.
QEL_DEFINE_FLAG(u64, zz_wide, 0, "AB", "");
QEL_DEFINE_FLAG(double, zz_real, 1, "AB", "").range(0.5, 2);
QEL_DEFINE_FLAG(std::string, zz_text, "", "AB", "");
QEL_DEFINE_FLAG(std::string, zz_choice, "first", "AB", "").allowed({"first", "second"});
QEL_DEFINE_COMMAND(zz_command, "AB", "",
                   [](std::string_view) { FLAGS_zz_text_storage_() = "ran"; });
QEL_DEFINE_FLAG(bool, zz_fixed, false, "AB", "").lifecycle(qel::cvar::Lifecycle::InitOnly);
QEL_DEFINE_FLAG(std::string, zz_key, "F20", "Input/Keybinds/Test", "A key");
// Holds the key that the rebinding test later gives to zz_key, which brings up the (!) mark.
QEL_DEFINE_FLAG(std::string, zz_other_key, "Control", "Input/Keybinds/Test", "Another key");

namespace {

using namespace qel;
using enum ui::VirtualKey;

struct Fixture : test::ImGuiFixture {
  static constexpr const char* kWindow = "Settings##qel";

  Fixture() { Settle(); }
  ~Fixture() { cvar::ResetAllToDefaults(); }

  void Search(std::string_view name) {
    Click({kWindow, "##search"});
    SelectAll();
    Type(name);
  }
  void ClickInRow(const char* name, const char* widget = "##v") {
    Click({kWindow, "##cvars", name, widget});
  }
  std::string Edit(const char* name, std::string_view value) {
    Search(name);
    ClickInRow(name);
    SelectAll();
    Type(value);
    Press(kReturn);
    return cvar::GetFlagByName(name);
  }

  // Declared before settings, which gets its path, so the folder is destroyed after the dialog.
  const test::TempDir folder;
  ui::SettingsDialog settings{&drawer, folder.path() / "game.toml"};
};

TEST_CASE_METHOD(Fixture, "a category shows what is below it, and a search overrides it") {
  Click({kWindow, "##cats", "game", "A"});
  CHECK(text.contains("zz_switch"));
  CHECK(text.contains("zz_limited"));
  CHECK_FALSE(text.contains("zz_wide"));
  Search("ZZ_WIDE");
  CHECK(text.contains("zz_wide"));
  Search("Kestrel");
  CHECK(text.contains("zz_switch"));
  CHECK_FALSE(text.contains("zz_limited"));
}

TEST_CASE_METHOD(Fixture, "each type of variable is edited within its own limits") {
  // Input out of range is moved to the nearest limit, 50 to 10 and 0.1 to 0.5. The value for
  // zz_wide is 2^64 - 1, which neither a signed 64-bit integer nor a double can hold exactly.
  CHECK(Edit("zz_limited", "50") == "10");
  CHECK(Edit("zz_wide", "18446744073709551615") == "18446744073709551615");
  CHECK(std::stod(Edit("zz_real", "0.1")) == 0.5);
  const std::string long_text(300, 'x');
  CHECK(Edit("zz_text", long_text) == long_text);
  for (const char* name : {"zz_switch", "zz_fixed"}) {
    Search(name);
    ClickInRow(name);
  }
  CHECK(FLAGS_zz_switch_storage_());
  CHECK_FALSE(FLAGS_zz_fixed_storage_());

  Click({kWindow, "Save to config"});
  CHECK(test::ReadAll(folder.path() / "game.toml").contains("zz_limited = 10"));
}

TEST_CASE_METHOD(Fixture, "a choice is picked from its list, and a command has a button") {
  Search("zz_choice");
  ClickInRow("zz_choice");
  // An open combo is a window of its own, which ImGui names ##Combo_00, so the path starts there
  // and not at kWindow.
  Click({"##Combo_00", "second"});
  CHECK(FLAGS_zz_choice_storage_() == "second");
  Search("zz_command");
  ClickInRow("zz_command", "zz_command");
  CHECK(FLAGS_zz_text_storage_() == "ran");
}

TEST_CASE_METHOD(Fixture, "rebinding takes the next key or button that has a name") {
  Search("zz_key");
  const auto rebind = [&](const std::function<void()>& press) {
    ClickInRow("zz_key", "Rebind##v");
    CHECK(settings.is_rebinding());
    press();
    CHECK_FALSE(settings.is_rebinding());
    return FLAGS_zz_key_storage_();
  };
  CHECK(rebind([&] { Press(kEscape); }) == "F20");
  // This key has no name that could be stored, so the variable keeps its value.
  CHECK(rebind([&] { Press(kLeftSuper); }) == "F20");
  CHECK(rebind([&] { Click(700, 20, Button::kMiddle); }) == "MMB");
  CHECK_FALSE(text.contains("(!)"));
  CHECK(rebind([&] { Press(kControl); }) == "Control");
  CHECK(text.contains("(!)"));
}

}  // namespace
