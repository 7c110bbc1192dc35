#include <qel/ppc/export.h>
#include <qel/qel_app.h>
#include <qel/system/kernel_state.h>

#include "guestasync_init.h"

// A program may answer its title's calls itself. This one completes a request after a while.
u32 XamEnumerate_entry(u32, u32, u32, u32, u32, u32 overlapped) {
  constexpr u32 kPending = 997;
  qel::system::kernel_state()->CompleteOverlappedDeferred([] { return 0u; }, overlapped);
  return kPending;
}
QEL_EXPORT(XamEnumerate)

class AsyncApp : public qel::QelApp {
 public:
  using qel::QelApp::QelApp;

  static std::unique_ptr<qel::ui::WindowedApp> Create(qel::ui::WindowedAppContext& context) {
    return std::make_unique<AsyncApp>(context, "guest_async", PPCImageConfig);
  }

 private:
  void OnLoadXexImage(std::string& xex_image) override { xex_image = "game:\\guest_async.xex"; }
};

QEL_DEFINE_APP(guest_async, AsyncApp::Create)
