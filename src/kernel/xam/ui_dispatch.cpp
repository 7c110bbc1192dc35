#include "kernel/xam/ui_dispatch.h"

#include <qel/kernel/xam.h>
#include <qel/logging.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/system/notifications.h>
#include <qel/thread/fence.h>
#include <qel/thread/thread.h>
#include <qel/ui/windowed_app_context.h>

#include <atomic>
#include <chrono>

#include "kernel/xam/input.h"
#include "kernel/xam/title_end.h"

namespace qel::kernel::xam {
namespace {

using system::KernelState;

// Titles that poll once a frame must see the UI open before they see it close.
constexpr std::chrono::milliseconds kCloseDelay(100);
constexpr std::chrono::milliseconds kEndCheckInterval(100);

std::atomic<int> xam_dialogs_shown_ = 0;

void BroadcastSystemUI(bool is_open, bool log_it) {
  if (log_it) {
    QEL_LOG_DEBUG(log::krnl, "plXamDispatchHeadless: Broadcasting XN_SYS_UI = {}", is_open);
  }
  system::kernel_state()->BroadcastNotification(system::notification::kSystemUI, is_open);
}

X_RESULT Dispatch(KernelState::Completion answer, u32 overlapped, bool log_it) {
  const auto open = [log_it] { BroadcastSystemUI(true, log_it); };
  const auto close = [log_it] {
    // Sleep could end a guest thread without unwinding, which would leak the request's strings.
    thread::SleepUntil(std::chrono::steady_clock::now() + kCloseDelay);
    BroadcastSystemUI(false, log_it);
  };
  if (overlapped) {
    system::kernel_state()->CompleteOverlappedDeferredEx(std::move(answer), overlapped, open,
                                                         close);
    return error::kIoPending;
  }
  open();
  u32 extended_error = 0;
  u32 length = 0;
  const X_RESULT result = answer(extended_error, length);
  close();
  return result;
}

// Returns when the dialog has been deleted, or at once if it cannot be shown.
void ShowAndWait(const std::function<XamDialog*()>& create) {
  input::InputSystem* const input = input_system();
  if (input) input->AddUIInputBlocker();
  ui::WindowedAppContext* const context = system::kernel_state()->emulator()->app_context();
  thread::Fence deleted;
  if (context && context->CallInUIThreadSynchronous([&] { create()->Then(&deleted); })) {
    ++xam_dialogs_shown_;
    // A title that ends itself waits for this thread, and the player need not answer any more.
    do {
      if (IsTitleEnding()) context->CallInUIThread(CloseDialogsFromUIThread);
    } while (!deleted.WaitFor(kEndCheckInterval));
    --xam_dialogs_shown_;
  }
  if (input) input->RemoveUIInputBlocker();
}

}  // namespace

bool plXamIsUIActive() { return xam_dialogs_shown_ > 0; }

X_RESULT plXamDispatchHeadless(std::function<X_RESULT()> run, u32 overlapped) {
  return Dispatch([run](u32& extended_error, u32&) { return extended_error = run(); }, overlapped,
                  /*log_it=*/true);
}

X_RESULT plXamDispatchHeadlessEx(std::function<X_RESULT(u32&, u32&)> run, u32 overlapped) {
  return Dispatch(std::move(run), overlapped, /*log_it=*/false);
}

X_RESULT DispatchDialog(std::function<XamDialog*()> create,
                        std::function<X_RESULT(XamDialog*, u32&, u32&)> on_close, u32 overlapped) {
  const auto show = [create, on_close](u32& extended_error, u32& length) {
    X_RESULT result = extended_error = error::kCancelled;
    ShowAndWait([&] {
      XamDialog* const dialog = create();
      dialog->set_close_callback([dialog, &on_close, &result, &extended_error, &length] {
        result = on_close(dialog, extended_error, length);
      });
      return dialog;
    });
    return result;
  };
  return Dispatch(show, overlapped, /*log_it=*/false);
}

}  // namespace qel::kernel::xam
