/*
 * Shows a message in an SDL box, or logs it as a warning when running headless or when the box
 * cannot be shown.
 */
#include <SDL3/SDL_messagebox.h>
#include <qel/logging.h>
#include <qel/ui/flags.h>
#include <qel/ui/simple_message_box.h>

#include <string>

namespace qel {
namespace {

SDL_MessageBoxFlags IconOf(SimpleMessageBoxType type) {
  switch (type) {
    case SimpleMessageBoxType::kInformation:
      return SDL_MESSAGEBOX_INFORMATION;
    case SimpleMessageBoxType::kWarning:
      return SDL_MESSAGEBOX_WARNING;
    case SimpleMessageBoxType::kError:
      return SDL_MESSAGEBOX_ERROR;
  }
  return 0;
}

}  // namespace

void ShowSimpleMessageBox(SimpleMessageBoxType type, std::string_view message) {
  // A string_view need not end in a null character, which SDL's C interface needs.
  const std::string text(message);
  if (!FLAGS_headless_storage_() &&
      SDL_ShowSimpleMessageBox(IconOf(type), "Qelvane", text.c_str(), nullptr)) {
    return;
  }
  QEL_LOG_WARN(log::core, "Message without a display: {}", message);
}

}  // namespace qel
