/*
 * Two console commands: one logs its argument, the other lists the registered names that contain a
 * substring. Each is a plain function taking the argument text, and the macros at the bottom bind
 * it to its command name.
 */
#include <qel/cvar.h>
#include <qel/logging.h>

#include "ui/overlay/console_text.h"

// The output of commands reaches the console through the log.

namespace qel::ui {
namespace {

void Echo(std::string_view text) { QEL_LOG_INFO(log::core, "{}", text); }

void Find(std::string_view argument) {
  const std::string_view wanted = TrimSpaces(argument);
  if (wanted.empty()) {
    QEL_LOG_INFO(log::core, "find: usage: find <substr>");
    return;
  }
  size_t count = 0;
  for (const std::string& name : cvar::ListFlags()) {
    // The match is case-sensitive and may lie anywhere in the name.
    if (!name.contains(wanted)) continue;
    QEL_LOG_INFO(log::core, "  {}", name);
    ++count;
  }
  QEL_LOG_INFO(log::core, "find: {} match(es) for '{}'", count, wanted);
}

}  // namespace
}  // namespace qel::ui

QEL_DEFINE_COMMAND(echo, "Console", "Echo arguments to the console", qel::ui::Echo);
QEL_DEFINE_COMMAND(find, "Console", "List cvar/command names containing a substring",
                   qel::ui::Find);
