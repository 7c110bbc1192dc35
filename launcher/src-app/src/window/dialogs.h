#pragma once

#include <gtk/gtk.h>

#include <optional>
#include <string>
#include <vector>

// Native modal dialogs. They run a nested main loop, so the page keeps receiving events.

namespace orrun {

struct FileFilter {
  std::string name;
  std::vector<std::string> extensions;
};

// These return nothing if the user cancels.
std::optional<std::string> choose_file(GtkWindow* parent, const std::string& title,
                                       const FileFilter& filter);
std::optional<std::string> choose_folder(GtkWindow* parent, const std::string& title);

struct Question {
  std::string title;
  std::string text;
  std::string accept_label;
  std::string cancel_label;
};

bool ask(GtkWindow* parent, const Question& question);

}  // namespace orrun
