#include <guest.h>

// The order in which a thread hears of what it started: a procedure call, a timer and a request
// that completes later. Then it ends its title.

static int callbacks;

void on_call(void) {
  OutputDebugStringA("a procedure call");
  callbacks++;
}

void on_timer(void) {
  OutputDebugStringA("a timer");
  callbacks++;
}

void on_completion(void) {
  OutputDebugStringA("a completion");
  callbacks++;
}

int guest_main(void) {
  static OVERLAPPED request = {.completion_routine = on_completion};
  XamEnumerate(0, 0, 0, 0, 0, &request);

  const i64 due = -200000;
  HANDLE timer;
  NtCreateTimer(&timer, 0, 1);
  NtSetTimerEx(timer, &due, on_timer, 1, 0, 0, 0, 0);

  NtQueueApcThread(CURRENT_THREAD, on_call, 0, 0, 0);

  const i64 second = -10000000;
  while (callbacks < 3) KeDelayExecutionThread(1, 1, &second);
  OutputDebugStringA("the title ends");
  XamLoaderTerminateTitle();
  OutputDebugStringA("which nobody hears");
  return 1;
}
