#include <qel/platform/termination_signal.h>
#include <semaphore.h>
#include <signal.h>

#include <atomic>
#include <utility>

namespace qel::platform {
namespace {

constexpr int kSignals[] = {SIGINT, SIGTERM};

// Almost all that a signal handler may do is to raise a semaphore.
sem_t woken;
std::atomic<bool> requested;

void OnSignal(int) {
  requested = true;
  sem_post(&woken);
}

}  // namespace

TerminationSignal::TerminationSignal(std::function<void()> callback) {
  sem_init(&woken, 0, 0);
  requested = false;
  waiter_ = std::thread([callback = std::move(callback)] {
    while (sem_wait(&woken) != 0) {
    }
    if (requested) callback();
  });
  struct sigaction action = {};
  action.sa_handler = OnSignal;
  // The second time the system's own way to end the program is in force.
  action.sa_flags = SA_RESTART | SA_RESETHAND;
  for (const int signal : kSignals) sigaction(signal, &action, nullptr);

  // When a terminal closes, both its shell and the system may report that, so the second time is no
  // second request. A program that was started with nohup goes on.
  struct sigaction inherited;
  sigaction(SIGHUP, nullptr, &inherited);
  action.sa_flags = SA_RESTART;
  if (inherited.sa_handler != SIG_IGN) sigaction(SIGHUP, &action, nullptr);
  // Nobody reads the output from then on.
  signal(SIGPIPE, SIG_IGN);
}

TerminationSignal::~TerminationSignal() {
  // SIGHUP keeps its handler, because the second one may be yet to come.
  for (const int number : kSignals) signal(number, SIG_DFL);
  sem_post(&woken);
  waiter_.join();
}

}  // namespace qel::platform
