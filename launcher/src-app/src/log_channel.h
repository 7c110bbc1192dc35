#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

namespace orrun {

// Carries log lines from any thread to one receiver, in batches, so that a chatty compiler does not
// cost the page one event per line.
class LogChannel {
 public:
  void send(std::string line);
  void close();

  // Waits for a line, then for 80 ms more or until there are 500. Returns nothing only once the
  // channel is closed and drained.
  std::vector<std::string> receive_batch();

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::string> lines_;
  bool closed_ = false;
};

}  // namespace orrun
