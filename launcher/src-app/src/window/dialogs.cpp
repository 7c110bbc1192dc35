/*
 * Asks the user for a file, a folder or a yes or no, and blocks until the answer is there. Both
 * choosers go through run_chooser, which turns a cancelled dialog into an empty optional. The
 * functions must be called on the GTK thread, whose main loop they run nested.
 */
#include "window/dialogs.h"

namespace orrun {
namespace {

// GTK's patterns are case-sensitive: "iso" becomes "*.[iI][sS][oO]".
std::string pattern_for(const std::string& extension) {
  std::string pattern = "*.";
  // Characters without case simply appear twice: "7z" becomes "*.[77][zZ]".
  for (const char c : extension) pattern += {'[', g_ascii_tolower(c), g_ascii_toupper(c), ']'};
  return pattern;
}

std::optional<std::string> run_chooser(GtkWindow* parent, const std::string& title,
                                       GtkFileChooserAction action, GtkFileFilter* filter) {
  g_autoptr(GtkFileChooserNative) chooser =
      gtk_file_chooser_native_new(title.c_str(), parent, action, nullptr, nullptr);
  // The chooser takes over the filter's floating reference, so choose_file does not release it.
  if (filter) gtk_file_chooser_add_filter(GTK_FILE_CHOOSER(chooser), filter);
  if (gtk_native_dialog_run(GTK_NATIVE_DIALOG(chooser)) != GTK_RESPONSE_ACCEPT) return std::nullopt;
  const g_autofree char* path = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(chooser));
  // The path is null if the choice has no local file name, which counts as no choice.
  return path ? std::optional<std::string>(path) : std::nullopt;
}

}  // namespace

std::optional<std::string> choose_file(GtkWindow* parent, const std::string& title,
                                       const FileFilter& filter) {
  GtkFileFilter* patterns = gtk_file_filter_new();
  gtk_file_filter_set_name(patterns, filter.name.c_str());
  for (const std::string& extension : filter.extensions) {
    gtk_file_filter_add_pattern(patterns, pattern_for(extension).c_str());
  }
  return run_chooser(parent, title, GTK_FILE_CHOOSER_ACTION_OPEN, patterns);
}

std::optional<std::string> choose_folder(GtkWindow* parent, const std::string& title) {
  return run_chooser(parent, title, GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER, nullptr);
}

bool ask(GtkWindow* parent, const Question& question) {
  // The "%s" keeps percent signs in the text from being read as a format.
  GtkWidget* dialog = gtk_message_dialog_new(parent, GTK_DIALOG_MODAL, GTK_MESSAGE_INFO,
                                             GTK_BUTTONS_NONE, "%s", question.text.c_str());
  gtk_window_set_title(GTK_WINDOW(dialog), question.title.c_str());
  gtk_dialog_add_button(GTK_DIALOG(dialog), question.cancel_label.c_str(), GTK_RESPONSE_CANCEL);
  gtk_dialog_add_button(GTK_DIALOG(dialog), question.accept_label.c_str(), GTK_RESPONSE_ACCEPT);
  // Escape or closing the dialog gives another response, and so counts as a refusal.
  const bool accepted = gtk_dialog_run(GTK_DIALOG(dialog)) == GTK_RESPONSE_ACCEPT;
  // gtk_dialog_run only waits. The dialog stays until it is destroyed.
  gtk_widget_destroy(dialog);
  return accepted;
}

}  // namespace orrun
