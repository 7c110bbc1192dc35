#pragma once

#include <qel/log_config.h>
#include <qel/types.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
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
    InitLogging({.level = spdlog::level::off});
    for (std::size_t line = 0; line < sound_.size(); line += kLine) {
      const auto bytes = std::string_view(sound_).substr(line, kLine);
      if (bytes.find_first_not_of('\0') != bytes.npos) lines_.push_back(line);
    }
    Write(0, sound_);
  }

  // The sound file is what `write` puts at the path that it is given.
  explicit DamagedFile(void (*write)(const std::filesystem::path&)) : DamagedFile(Capture(write)) {}

  // The file with its end cut off and bytes changed where the sound one is not empty. `changes`
  // holds how much is cut, in 1/256, and then for each change its place in two bytes, the number of
  // new bytes, and these.
  std::filesystem::path Damage(std::span<const u8> changes) {
    const auto take = [&changes] {
      const u8 byte = changes.empty() ? 0 : changes.front();
      if (!changes.empty()) changes = changes.subspan(1);
      return byte;
    };
    Repair();
    const std::size_t end = sound_.size() - take() * sound_.size() / 256;
    while (!changes.empty()) {
      const std::size_t place = (take() | take() << 8) % (lines_.size() * kLine);
      std::string bytes(take() % 8 + 1, '\0');
      for (char& byte : bytes) byte = static_cast<char>(take());
      // The last line may be short.
      const std::size_t offset = std::min(lines_[place / kLine] + place % kLine, sound_.size() - 1);
      Write(offset, bytes);
      changed_.push_back({offset, bytes.size()});
    }
    if (::ftruncate(file_, end) != 0) std::abort();
    changed_.push_back({end, sound_.size() - end});
    return "/proc/self/fd/" + std::to_string(file_);
  }

 private:
  static constexpr std::size_t kLine = 16;

  struct Range {
    std::size_t offset;
    std::size_t size;
  };

  static std::string Capture(void (*write)(const std::filesystem::path&)) {
    const TempDir dir;
    write(dir.path() / "sound");
    return ReadAll(dir.path() / "sound");
  }

  void Write(std::size_t offset, std::string_view bytes) {
    if (::pwrite(file_, bytes.data(), bytes.size(), offset) < 0) std::abort();
  }

  void Repair() {
    for (const auto& [offset, size] : changed_) {
      Write(offset, std::string_view(sound_).substr(offset, size));
    }
    changed_.clear();
    if (::ftruncate(file_, sound_.size()) != 0) std::abort();
  }

  const std::string sound_;
  std::vector<std::size_t> lines_;  // Offsets of the lines that are not all zeros.
  std::vector<Range> changed_;
  const int file_ = ::memfd_create("damaged", 0);
};

}  // namespace qel::test
