#pragma once

#include <qel/logging.h>
#include <qel/thread/thread.h>

#include <functional>
#include <memory>
#include <string>

namespace qel::graphics::d3d12 {

// A named host thread that is joined on destruction. Failing to start it is fatal.
class WorkerThread {
 public:
  WorkerThread(const std::string& name, std::function<void()> body)
      : thread_(thread::Thread::Create({}, std::move(body))) {
    if (!thread_) QEL_FATAL("Failed to start the thread \"{}\"", name);
    thread_->set_name(name);
  }
  WorkerThread(WorkerThread&&) = default;
  ~WorkerThread() {
    if (thread_) thread::Wait(thread_.get(), false, std::chrono::milliseconds::max());
  }

 private:
  std::unique_ptr<thread::Thread> thread_;
};

// The number of processors that thread pools are sized by.
inline u32 GetProcessorCountForPools() {
  const u32 count = thread::logical_processor_count();
  return count ? count : 6;
}

}  // namespace qel::graphics::d3d12
