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
}

TerminationSignal::~TerminationSignal() {
  for (const int number : kSignals) signal(number, SIG_DFL);
  sem_post(&woken);
  waiter_.join();
}

}  // namespace qel::platform
