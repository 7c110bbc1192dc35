#include "core/logging/limited_file_sink.h"

#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/path.h>

#include <cerrno>
#include <string>

namespace qel {
namespace {

std::FILE* OpenLog(const std::filesystem::path& path) {
  if (filesystem::CreateParentFolder(path)) {
    if (std::FILE* file = filesystem::OpenFile(path, "ab")) return file;
  }
  spdlog::throw_spdlog_ex("Cannot open " + path_to_utf8(path), errno);
}

[[noreturn]] void FailToWrite() { spdlog::throw_spdlog_ex("Cannot write the log", errno); }

// 0 for what has no size, such as a pipe.
u64 SizeOf(std::FILE* file) {
  return filesystem::Seek(file, 0, SEEK_END) ? filesystem::Tell(file) : 0;
}

}  // namespace

LimitedFileSink::LimitedFileSink(const std::filesystem::path& path, u64 limit)
    : file_(OpenLog(path)), limit_(limit), start_(SizeOf(file_.get())) {}

void LimitedFileSink::sink_it_(const spdlog::details::log_msg& message) {
  spdlog::memory_buf_t line;
  formatter_->format(message, line);
  if (size_ + line.size() > limit_) RemoveMiddle();
  if (std::fwrite(line.data(), 1, line.size(), file_.get()) != line.size()) FailToWrite();
  size_ += line.size();
  if (size_ <= limit_ / 2) beginning_ = size_;
}

void LimitedFileSink::flush_() {
  if (std::fflush(file_.get()) != 0) FailToWrite();
}

void LimitedFileSink::RemoveMiddle() {
  flush_();
  // The file is open only for appending, so that several programs can share it.
  const File file(filesystem::ReopenFile(file_.get(), "r+b"));
  const u64 middle = start_ + beginning_;
  const u64 file_size = file ? SizeOf(file.get()) : 0;
  // Another program may have shortened the file.
  if (file_size < middle + limit_ / 4) return;
  std::string end(limit_ / 4, '\0');
  filesystem::Seek(file.get(), file_size - end.size(), SEEK_SET);
  if (std::fread(end.data(), 1, end.size(), file.get()) != end.size()) return;
  end.erase(0, end.find('\n') + 1);

  const std::string text = fmt::format(
      "Lines are missing here: this log is kept below {} MB. The program's own output has all of "
      "them; scripts/play shows only a part of that",
      limit_ / (1024 * 1024));
  spdlog::memory_buf_t note;
  formatter_->format({"core", spdlog::level::warn, text}, note);
  // The end is moved before the file is cut, so that a crash in between loses nothing.
  filesystem::Seek(file.get(), middle, SEEK_SET);
  std::fwrite(note.data(), 1, note.size(), file.get());
  if (std::fwrite(end.data(), 1, end.size(), file.get()) != end.size()) return;
  const u64 size = beginning_ + note.size() + end.size();
  if (filesystem::TruncateStdioFile(file.get(), start_ + size)) size_ = size;
}

}  // namespace qel
