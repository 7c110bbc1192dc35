/*
 * Shows message boxes through a shell script that takes the place of zenity and writes its
 * arguments to a file, which the test then reads back.
 */
#include <qel/ui/simple_message_box.h>

#include <catch2/catch_test_macros.hpp>
#include <catch2/matchers/catch_matchers_string.hpp>
#include <cstdlib>

#include "captured_log.h"
#include "temp_dir.h"
#include "ui/fakes.h"

namespace {

using namespace qel;
using Catch::Matchers::ContainsSubstring;

// Stands in for the program that shows SDL's message boxes.
constexpr std::string_view kZenity = R"(#!/bin/sh
[ "$1" = --version ] && echo 4.0.1 && exit
echo "$*" >"${0%/*}/arguments"
)";

TEST_CASE("a message is shown with the icon of its type, or logged if nothing may be shown") {
  const test::TempDir folder;
  // The script has to be executable, and its folder goes first in PATH to win over an installed
  // zenity.
  std::filesystem::permissions(folder.Write("zenity", kZenity), std::filesystem::perms::owner_all);
  ::setenv("PATH", (folder.path().string() + ':' + std::getenv("PATH")).c_str(), true);
  const std::filesystem::path arguments = folder.path() / "arguments";

  for (const auto& [type, icon] : {std::pair(0, "--icon dialog-information "),
                                   {1, "--icon dialog-warning "},
                                   {2, "--icon dialog-error "},
                                   {7, ""}}) {
    // The script overwrites its file on each run, so an earlier box cannot satisfy this check. For
    // type 7 no icon is expected, and just the title and text are compared.
    ShowSimpleMessageBox(static_cast<SimpleMessageBoxType>(type), "Schöne Grüße");
    CHECK_THAT(test::ReadAll(arguments),
               ContainsSubstring(icon + std::string("--title Qelvane --text Schöne Grüße ")));
  }

  // The boxes above left this file behind, which would defeat the check that nothing is shown.
  std::filesystem::remove(arguments);
  const test::ScopedFlag headless{"headless", "true"};
  const test::CapturedLog log;
  ShowSimpleMessageBox(SimpleMessageBoxType::kError, "nobody sees this");
  CHECK_FALSE(std::filesystem::exists(arguments));
  REQUIRE(log.Messages().size() == 1);
  CHECK_THAT(log.Messages()[0], ContainsSubstring("nobody sees this"));
}

}  // namespace
