#pragma once

#include <qel/types.h>

#include <functional>

#include "kernel/xam/dialogs.h"

// Runs a title's request for system UI. The title is notified before and after it, so that it
// pauses as it would on the console. With `overlapped` 0 the calling thread waits for the answer;
// otherwise the request runs on the kernel's dispatch thread and the result is "pending".
namespace qel::kernel::xam {

// Both answer without showing anything. The second also sets the extended error and the length.
X_RESULT plXamDispatchHeadless(std::function<X_RESULT()> run, u32 overlapped);
X_RESULT plXamDispatchHeadlessEx(std::function<X_RESULT(u32&, u32&)> run, u32 overlapped);

// Shows a dialog and waits until it is gone. Both functions run on the UI thread; if that has quit,
// neither runs and the result is "cancelled".
X_RESULT DispatchDialog(std::function<XamDialog*()> create,
                        std::function<X_RESULT(XamDialog*, u32&, u32&)> on_close, u32 overlapped);

template <typename T>
X_RESULT plXamDispatchDialogEx(std::function<T*()> create,
                               std::function<X_RESULT(T*, u32&, u32&)> on_close, u32 overlapped) {
  return DispatchDialog(
      create,
      [on_close](XamDialog* dialog, u32& extended_error, u32& length) {
        return on_close(static_cast<T*>(dialog), extended_error, length);
      },
      overlapped);
}

template <typename T>
X_RESULT plXamDispatchDialog(std::function<T*()> create, std::function<X_RESULT(T*)> on_close,
                             u32 overlapped) {
  return plXamDispatchDialogEx<T>(
      create,
      [on_close](T* dialog, u32& extended_error, u32&) {
        return extended_error = on_close(dialog);
      },
      overlapped);
}

}  // namespace qel::kernel::xam
