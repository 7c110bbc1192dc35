// Shows in which order a guest thread hears of what it started: a procedure call, a timer, and a
// request that completes later. Then it ends its title. The guest's functions are written by hand,
// and take the place of those of hello.xex:
//
//   guest_async --game_data_root=FOLDER_OF_THE_IMAGE

#include <qel/qel_app.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/system/xtimer.h>
#include <qel/thread/host_code.h>

#include <cstdio>

#include "hello/hello_pch.h"

QEL_EXTERN(__imp__XamLoaderTerminateTitle);

namespace {

constexpr u32 kGuestEntry = 0x82010020;
constexpr u32 kOnCall = 0x82010040;
constexpr u32 kOnTimer = 0x82010044;
constexpr u32 kOnCompletion = 0x82010048;

int callbacks = 0;

QEL_FUNC(OnCall) { std::printf("%d. procedure call with %u\n", ++callbacks, ctx.r3.u32); }
QEL_FUNC(OnTimer) { std::printf("%d. timer with %u\n", ++callbacks, ctx.r3.u32); }
QEL_FUNC(OnCompletion) { std::printf("%d. completion with %u\n", ++callbacks, ctx.r3.u32); }

QEL_FUNC(GuestMain) {
  const qel::thread::HostCodeScope host_code;
  qel::system::KernelState* kernel = qel::system::kernel_state();
  auto* thread = qel::system::XThread::GetCurrentThread();

  const u32 overlapped = kernel->memory()->SystemHeapAlloc(sizeof(qel::system::XAM_OVERLAPPED));
  auto* record = kernel->memory()->TranslateVirtual<qel::system::XAM_OVERLAPPED*>(overlapped);
  record->completion_routine = kOnCompletion;
  kernel->CompleteOverlappedDeferred([] { return 7u; }, overlapped);

  constexpr i64 kMillisecond = 10'000;
  auto timer = qel::system::make_object<qel::system::XTimer>(kernel);
  timer->Initialize(true);
  timer->SetTimer(-20 * kMillisecond, 0, kOnTimer, 5);

  thread->EnqueueApc(kOnCall, 3, 0, 0);

  while (callbacks < 3) {
    thread->Delay(0, true, -1000 * kMillisecond);
    thread->DeliverAPCs();
  }
  timer.reset();
  std::printf("the title ends\n");
  std::fflush(stdout);
  __imp__XamLoaderTerminateTitle(ctx, base);
  std::printf("which nobody sees\n");
}

constexpr PPCFuncMapping kFunctions[] = {
    {kGuestEntry, GuestMain},      {kOnCall, OnCall}, {kOnTimer, OnTimer},
    {kOnCompletion, OnCompletion}, {0, nullptr},
};

constexpr qel::PPCImageInfo kImage = {
    .code_base = QEL_CODE_BASE,
    .code_size = QEL_CODE_SIZE,
    .image_base = QEL_IMAGE_BASE,
    .image_size = QEL_IMAGE_SIZE,
    .func_mappings = kFunctions,
};

class AsyncApp : public qel::QelApp {
 public:
  using qel::QelApp::QelApp;

  static std::unique_ptr<qel::ui::WindowedApp> Create(qel::ui::WindowedAppContext& context) {
    return std::make_unique<AsyncApp>(context, "guest_async", kImage);
  }

 private:
  void OnLoadXexImage(std::string& xex_image) override { xex_image = "game:\\hello.xex"; }
};

}  // namespace

QEL_DEFINE_APP(guest_async, AsyncApp::Create)
