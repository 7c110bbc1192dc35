#pragma once

#include <qel/log_config.h>
#include <qel/types.h>
#include <sys/mman.h>
#include <unistd.h>

#include <filesystem>
#include <span>
#include <string>
#include <vector>

#include "temp_dir.h"

namespace qel::test {

// A sound file that the fuzzer's bytes damage. That reaches deeper than files made of those bytes
// alone: one changed number is one step.
class DamagedFile {
 public:
  explicit DamagedFile(std::string sound) : sound_(std::move(sound)) {
    SetAllLevels(spdlog::level::off);
    for (std::size_t line = 0; line < sound_.size(); line += kLine) {
      const auto bytes = std::string_view(sound_).substr(line, kLine);
      if (bytes.find_first_not_of('\0') != bytes.npos) lines_.push_back(line);
    }
  }

  // The file with its end cut off and bytes changed where the sound one is not empty. `changes`
  // holds how much is cut, in 1/256, and then for each change its place in two bytes, the number of
  // new bytes, and these.
  std::filesystem::path Damage(std::span<const u8> changes) {
    std::string bytes = sound_;
    const auto take = [&changes] {
      const u8 byte = changes.empty() ? 0 : changes.front();
      if (!changes.empty()) changes = changes.subspan(1);
      return byte;
    };
    const std::size_t cut = take() * sound_.size() / 256;
    while (!changes.empty()) {
      const std::size_t place = (take() | take() << 8) % (lines_.size() * kLine);
      std::size_t at = lines_[place / kLine] + place % kLine;
      for (int count = take() % 8 + 1; count > 0 && at < bytes.size(); --count)
        bytes[at++] = take();
    }
    bytes.resize(bytes.size() - cut);
    if (::ftruncate(file_, 0) != 0 || ::pwrite(file_, bytes.data(), bytes.size(), 0) < 0)
      std::abort();
    return "/proc/self/fd/" + std::to_string(file_);
  }

 private:
  static constexpr std::size_t kLine = 16;

  const std::string sound_;
  std::vector<std::size_t> lines_;  // Where something lies.
  const int file_ = ::memfd_create("damaged", 0);
};

}  // namespace qel::test
