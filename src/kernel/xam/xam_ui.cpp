/*
 * Shows message boxes and a keyboard for a title, or answers at once when no prompt is possible.
 * Each such call copies its guest strings first and then hands closures to the dispatcher: one
 * builds the dialog, another turns the closed dialog into guest output and a result code. Without
 * a prompt, a single closure supplies the default answer. The `overlapped` address goes to the
 * dispatcher unchanged. The disc error call differs from the rest, as it ends the process.
 */
#include <qel/kernel/xam.h>
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/xam/content_device.h>
#include <qel/system/xam/content_manager.h>
#include <qel/ui/flags.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "kernel/guest_access.h"
#include "kernel/xam/dialogs.h"
#include "kernel/xam/guest_text.h"
#include "kernel/xam/ui_dispatch.h"

// The system UI that a title can ask for.

namespace qel::kernel::xam {
namespace {

ui::ImGuiDrawer* Drawer() { return system::kernel_state()->emulator()->imgui_drawer(); }

// The flag turns prompts off by choice. The drawer must be tested too, since a build of the
// dialogs needs one to draw on.
bool CanPrompt() { return !FLAGS_headless_storage_() && Drawer(); }

// The guest passes an array of addresses.
std::vector<std::string> ReadLabels(const be_u32* addresses, u32 count) {
  // A null array yields no labels, whatever the count says. Each entry is itself the guest address
  // of a wide string.
  std::vector<std::string> labels;
  for (u32 i = 0; addresses && i < count; ++i) labels.push_back(ReadWideTextAsUtf8(addresses[i]));
  return labels;
}

}  // namespace

// Passes on the state kept by the dispatch code, which this file does not track itself.
bool XamIsUIActive_entry() { return plXamIsUIActive(); }
QEL_EXPORT(XamIsUIActive)

X_RESULT XamShowMessageBoxUI_entry(u32 user_index, u32 title_ptr, u32 text_ptr, u32 button_count,
                                   MappedPtr<const be_u32> labels, u32 default_button, u32 flags,
                                   MappedPtr<be_u32> button_out, u32 overlapped) {
  QEL_LOG_DEBUG(
      log::krnl,
      "XamShowMessageBoxUI({:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X})",
      user_index, title_ptr, text_ptr, button_count, labels.guest_address(), default_button, flags,
      button_out.guest_address(), overlapped);
  if (!CanPrompt()) {
    // The default button counts as the user's answer, so a title running without prompts goes on
    // as if that button had been pressed.
    return plXamDispatchHeadless(
        [=] {
          StoreResult(button_out, default_button);
          return error::kSuccess;
        },
        overlapped);
  }
  // The init-captures read the guest strings now, not when the dialog is built, so the title may
  // reuse its memory after the call without changing what is shown.
  return plXamDispatchDialog<MessageBoxDialog>(
      [title = ReadWideTextAsUtf8(title_ptr), text = ReadWideTextAsUtf8(text_ptr),
       buttons = ReadLabels(labels.host_address(), button_count), user_index, default_button] {
        return new MessageBoxDialog(Drawer(), user_index, title, text, buttons, default_button);
      },
      [button_out](MessageBoxDialog* dialog) {
        // Also without an answer, for titles that ignore the result.
        StoreResult(button_out, dialog->chosen_button());
        // Closing the box by quitting gives a result of its own, so a title that checks it can
        // tell this from a real choice.
        return dialog->is_closed_by_quitting() ? error::kCancelled : error::kSuccess;
      },
      overlapped);
}
QEL_EXPORT(XamShowMessageBoxUI)

X_RESULT XamShowKeyboardUI_entry(u32 user_index, u32 flags, u32 default_text_ptr, u32 title_ptr,
                                 u32 description_ptr, MappedPtr<be_u16> buffer, u32 capacity,
                                 u32 overlapped) {
  QEL_LOG_DEBUG(log::krnl,
                "XamShowKeyboardUI({:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X})",
                user_index, flags, default_text_ptr, title_ptr, description_ptr,
                buffer.guest_address(), capacity, overlapped);
  // Refused before anything is dispatched, since the entered text would have nowhere to go.
  if (!buffer) return error::kInvalidParameter;
  // Read before the branch because both paths need it: as the whole answer without a prompt, and
  // as the starting text of the dialog.
  const std::u16string default_text = ReadWideText(default_text_ptr);
  if (!CanPrompt()) {
    return plXamDispatchHeadless(
        [=] {
          // Without a default text the whole buffer is cleared, not just its first character. Zero
          // takes bytes, so a capacity of 32 characters clears 64.
          if (!default_text_ptr) buffer.Zero(capacity * sizeof(be_u16));
          WriteWideText(buffer.host_address(), capacity, default_text);
          return error::kSuccess;
        },
        overlapped);
  }
  // One character is kept back for the terminator: a capacity of 16 allows 15 typed characters.
  // Zero is handled apart, as subtracting 1 from it would wrap to 0xFFFFFFFF and remove the limit.
  return plXamDispatchDialogEx<KeyboardInputDialog>(
      [title = ReadWideTextAsUtf8(title_ptr), description = ReadWideTextAsUtf8(description_ptr),
       user_index, default_text, max_length = capacity == 0 ? 0 : capacity - 1] {
        return new KeyboardInputDialog(Drawer(), user_index, title, description, default_text,
                                       max_length);
      },
      // Cancelling shows only in the extended error.
      [=](KeyboardInputDialog* dialog, u32& extended_error, u32&) {
        // Unlike the message box, a cancelled keyboard still returns success. The title's buffer
        // is left untouched then, so it must look at the extended error before using the text.
        extended_error = dialog->cancelled() ? error::kCancelled : error::kSuccess;
        if (!dialog->cancelled()) {
          WritePaddedWideText(buffer, capacity, string::to_utf16(dialog->text()));
        }
        return error::kSuccess;
      },
      overlapped);
}
QEL_EXPORT(XamShowKeyboardUI)

// There is only one device to save on, so the user is not asked.
X_RESULT XamShowDeviceSelectorUI_entry(u32 user_index, u32 content_type, u32 content_flags,
                                       u64 size, MappedPtr<be_u32> device_id_out, u32 overlapped) {
  QEL_LOG_DEBUG(
      log::krnl, "XamShowDeviceSelectorUI({:08X}, {:08X}, {:08X}, {:016X}, {:08X}, {:08X})",
      user_index, content_type, content_flags, size, device_id_out.guest_address(), overlapped);
  // This path is used even when prompts are possible. The content type, flags and size are only
  // logged and do not influence the device chosen.
  return plXamDispatchHeadless(
      [device_id_out] {
        StoreResult(device_id_out, system::xam::kHardDiskDeviceId);
        return error::kSuccess;
      },
      overlapped);
}
QEL_EXPORT(XamShowDeviceSelectorUI)

void XamShowDirtyDiscErrorUI_entry(u32 user_index) {
  // Logged before any dialog, so that the cause is on record however the process ends. This
  // function does not return to the title.
  QEL_LOG_ERROR(log::krnl, "XamShowDirtyDiscErrorUI called! user_index={}", user_index);
  QEL_LOG_ERROR(log::krnl,
                "This indicates a disc/file read error - check that all game files exist");
  // Tests only the drawer and not CanPrompt, so the headless storage flag does not suppress this
  // fatal message.
  if (Drawer()) {
    plXamDispatchDialog<MessageBoxDialog>(
        [user_index] {
          return new MessageBoxDialog(
              Drawer(), user_index, "Disc Read Error",
              "There's been an issue reading content from the game disc.\n"
              "This is likely caused by bad or unimplemented file IO calls.",
              {"OK"}, 0);
        },
        [](MessageBoxDialog*) { return error::kSuccess; }, 0);
  } else {
    for (const char* line : {"===========================================",
                             "FATAL: Disc Read Error (no UI to display)",
                             "Check that all game content files are present",
                             "Missing files or bad mounts cause this error",
                             "==========================================="}) {
      QEL_LOG_ERROR(log::krnl, "{}", line);
    }
  }
  system::kernel_state()->content_manager()->AwaitNewContent();
  // Other threads are still running, so static destructors must not.
  FlushLogging();
  // std::quick_exit does not flush the C streams, so buffered output would be lost without this
  // call. A null argument flushes all output streams.
  std::fflush(nullptr);
  std::quick_exit(EXIT_FAILURE);
}
QEL_EXPORT(XamShowDirtyDiscErrorUI)

X_RESULT XamShowMessageBoxUIEx_entry() {
  static std::atomic_flag logged;
  // test_and_set returns the earlier value, so just the first call logs, even when several threads
  // arrive together.
  if (!logged.test_and_set()) {
    QEL_LOG_WARN(log::krnl, "[STUB] XamShowMessageBoxUIEx - not implemented");
  }
  return error::kSuccess;
}
QEL_EXPORT(XamShowMessageBoxUIEx)

}  // namespace qel::kernel::xam
