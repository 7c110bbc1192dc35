/*
 * Passes lines from sending threads to one receiver through a queue, in the order sent, with one
 * mutex guarding the queue and the closed flag.
 */
#include "log_channel.h"

namespace orrun {
namespace {

constexpr std::size_t kMaxBatchLines = 500;
constexpr std::chrono::milliseconds kBatchWindow(80);

}  // namespace

void LogChannel::send(std::string line) {
  const std::lock_guard lock(mutex_);
  lines_.push_back(std::move(line));
  changed_.notify_one();
}

void LogChannel::close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  changed_.notify_one();
}

std::vector<std::string> LogChannel::receive_batch() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return closed_ || !lines_.empty(); });
  // Closing also ends this wait, so the last lines are not held back for the full window.
  changed_.wait_for(lock, kBatchWindow, [&] { return closed_ || lines_.size() >= kMaxBatchLines; });
  std::vector<std::string> batch;
  // Lines beyond the limit stay queued: 1200 waiting lines leave as 500, 500 and 200.
  for (; !lines_.empty() && batch.size() < kMaxBatchLines; lines_.pop_front()) {
    batch.push_back(std::move(lines_.front()));
  }
  return batch;
}

}  // namespace orrun
