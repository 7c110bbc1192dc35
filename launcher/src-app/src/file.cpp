/*
 * Wraps POSIX descriptors and std::filesystem, and turns their failures into Error by way of
 * checked and throw_if. New content goes to the temporary path of a PendingFile, and commit
 * renames it over the target; if something throws before that, the destructor deletes the
 * temporary. Data written through a File has to be closed before the commit, because closing can
 * still report a failed write.
 */
#include "file.h"

#include <fcntl.h>
#include <fmt/core.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "error.h"

namespace orrun {
namespace {

// Repeats a system call that was interrupted, and throws if it fails.
template <typename Call>
auto checked(Call call) {
  // The macro repeats the call while it returns -1 with EINTR. errno has to be read right after
  // it, before another call can overwrite it.
  const auto result = TEMP_FAILURE_RETRY(call());
  if (result < 0) throw Error(std::generic_category().message(errno));
  return result;
}

void throw_if(const std::error_code& error) {
  if (error) throw Error(error.message());
}

constexpr std::string_view kTemporaryPrefix = ".launcher-";
constexpr std::string_view kTemporarySuffix = ".tmp";

// The same in every run, so that a retry reclaims the file that a killed launcher left behind. It
// is a hash because the target's name may already be as long as the file system allows.
std::string temporary_name_for(const fs::path& target) {
  // Only the file name is hashed, not its folder, so two pending files of the same name must not
  // share a temporary folder at the same time. With a 64-bit hash the result has at most 10 + 16 +
  // 4 = 30 characters.
  const std::size_t hash = std::hash<std::string>()(target.filename());
  return fmt::format("{}{:x}{}", kTemporaryPrefix, hash, kTemporarySuffix);
}

void remove_if_present(const fs::path& path) {
  std::error_code ignored;
  // remove_all, because a pending file may be a folder with content. A path that does not exist is
  // no error.
  fs::remove_all(path, ignored);
}

}  // namespace

File::File(int descriptor) : descriptor_(descriptor) {}

File File::open(const fs::path& path) {
  return File(checked([&] { return ::open(path.c_str(), O_RDONLY | O_CLOEXEC); }));
}

File File::create(const fs::path& path) {
  return File(checked(
      [&] { return ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666); }));
}

// The -1 left in `other` tells its destructor that there is nothing to close.
File::File(File&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}

File& File::operator=(File&& other) noexcept {
  // The descriptor held until now moves to `other`, whose destructor closes it.
  std::swap(descriptor_, other.descriptor_);
  return *this;
}

File::~File() {
  if (descriptor_ >= 0) ::close(descriptor_);
}

// By seeking, because fstat reports no size for a block device.
std::uint64_t File::size() const {
  // Measuring moves the offset that reads and writes use, so it is remembered and put back. No
  // other thread may use the same File meanwhile.
  const off_t position = checked([&] { return ::lseek(descriptor_, 0, SEEK_CUR); });
  const off_t end = checked([&] { return ::lseek(descriptor_, 0, SEEK_END); });
  checked([&] { return ::lseek(descriptor_, position, SEEK_SET); });
  return end;
}

void File::seek(std::uint64_t offset) {
  checked([&] { return ::lseek(descriptor_, static_cast<off_t>(offset), SEEK_SET); });
}

std::size_t File::read_some(std::span<char> buffer) {
  // May return fewer bytes than the buffer holds, even before the end of the file. An empty buffer
  // also gives 0, which looks like the end.
  return checked([&] { return ::read(descriptor_, buffer.data(), buffer.size()); });
}

void File::read_exactly(std::span<char> buffer) {
  while (!buffer.empty()) {
    const std::size_t count = read_some(buffer);
    if (count == 0) throw Error("Unexpected end of file");
    buffer = buffer.subspan(count);
  }
}

void File::write_all(std::string_view bytes) {
  while (!bytes.empty()) {
    // The system may accept only part of the bytes, so the loop goes on with the rest.
    bytes.remove_prefix(checked([&] { return ::write(descriptor_, bytes.data(), bytes.size()); }));
  }
}

void File::sync_file_system() const {
  checked([&] { return ::syncfs(descriptor_); });
}

void File::close() {
  // The descriptor is given up before the result is known, so the destructor cannot close it a
  // second time. The call is not repeated after EINTR, because Linux has released the number by
  // then and another thread may already own it.
  if (::close(std::exchange(descriptor_, -1)) != 0) throw_if({errno, std::generic_category()});
}

LogFile::LogFile(const fs::path& path) {
  try {
    file_ = File::create(path);
  } catch (const Error&) {
  }
}

void LogFile::write_line(std::string_view line) {
  try {
    if (file_) file_->write_all(std::string(line) + '\n');
  } catch (const Error&) {
  }
}

PendingFile::PendingFile(fs::path target) : PendingFile(target, target.parent_path()) {}

PendingFile::PendingFile(fs::path target, const fs::path& temporary_folder)
    : target_(std::move(target)), temporary_(temporary_folder / temporary_name_for(target_)) {
  // The name is the same in every run, so a leftover may be in the way, and its old content must
  // not mix with a folder that is filled anew.
  remove_if_present(temporary_);
}

PendingFile::~PendingFile() { remove_if_present(temporary_); }

void PendingFile::commit() {
  // rename works only within one file system. Afterwards nothing is left under the temporary name,
  // so the destructor has no effect.
  checked([&] { return ::rename(temporary_.c_str(), target_.c_str()); });
}

bool PendingFile::is_temporary(std::string_view name) {
  return name.starts_with(kTemporaryPrefix) && name.ends_with(kTemporarySuffix);
}

void PendingFile::remove_abandoned(const fs::path& folder) {
  constexpr auto kOptions = fs::directory_options::skip_permission_denied;
  std::error_code error;
  for (fs::recursive_directory_iterator it(folder, kOptions, error), end; !error && it != end;
       it.increment(error)) {
    if (!is_temporary(it->path().filename().native())) continue;
    // The entry is about to disappear, so the iterator must not try to descend into it.
    it.disable_recursion_pending();
    remove_if_present(it->path());
  }
}

bool is_file(const fs::path& path) {
  std::error_code error;
  return fs::is_regular_file(path, error);
}

bool is_folder(const fs::path& path) {
  std::error_code error;
  return fs::is_directory(path, error);
}

void create_folders(const fs::path& path) {
  // The parent of a bare file name is an empty path, which create_directories would refuse.
  if (path.empty()) return;
  std::error_code error;
  fs::create_directories(path, error);
  throw_if(error);
}

std::vector<fs::directory_entry> list_folder(const fs::path& path) {
  std::vector<fs::directory_entry> entries;
  std::error_code error;
  for (fs::directory_iterator it(path, error), end; !error && it != end; it.increment(error)) {
    entries.push_back(*it);
  }
  // An error in the middle of the listing throws, too, so a caller never takes a partial list for
  // a complete one.
  throw_if(error);
  return entries;
}

std::string read_file(const fs::path& path) {
  File file = File::open(path);
  std::string content;
  std::error_code error;
  // The size only saves reallocations. The loop below reads until the end, whatever size was
  // reported.
  if (const auto size = fs::file_size(path, error); !error) content.reserve(size);
  char buffer[64 << 10];
  while (const std::size_t count = file.read_some(buffer)) content.append(buffer, count);
  return content;
}

std::optional<std::string> try_read_file(const fs::path& path) {
  try {
    return read_file(path);
  } catch (const Error&) {
    return std::nullopt;
  }
}

void write_to_disk(const fs::path& folder) { File::open(folder).sync_file_system(); }

void replace_file(const fs::path& path, std::string_view content) {
  PendingFile pending(path);
  File file = File::create(pending.temporary());
  file.write_all(content);
  file.close();
  pending.commit();
}

void replace_with_copy(const fs::path& source, const fs::path& target) {
  PendingFile pending(target);
  std::error_code error;
  fs::copy_file(source, pending.temporary(), fs::copy_options::overwrite_existing, error);
  throw_if(error);
  // Best effort: some file systems have no permissions.
  fs::permissions(pending.temporary(), fs::perms::owner_write, fs::perm_options::add, error);
  pending.commit();
}

}  // namespace orrun
