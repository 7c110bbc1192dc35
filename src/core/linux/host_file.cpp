/*
 * Implements file access on Linux: well-known folders, whole-file and stdio helpers, folder
 * listings, and FileHandle for reads and writes at given offsets. Paths for handles go through
 * OpenDescriptor, which maps requested rights to open flags, and OpenPlain, which refuses anything
 * but regular files and folders. ReadInfo serves paths and open descriptors alike. Failures travel
 * through errno, so helpers such as ChangeError and Sync must run right after the call that
 * failed.
 */
#include <fcntl.h>
#include <qel/chrono/clock.h>
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/platform/env.h>
#include <qel/string/utf8.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <system_error>

namespace qel::filesystem {
namespace {

// Any one of the bits is enough. 0x10000000 is in both masks, so it asks for reading and writing
// together.
constexpr u32 kReadRights = 0x80000000 | 0x20000000 | 0x10000000 | 0x1;
constexpr u32 kWriteRights = 0x40000000 | 0x10000000 | 0x2;
constexpr u32 kAppendRight = 0x4;

u64 ToFileTime(const statx_timestamp& time) {
  // The result counts units of 100 ns and drops the rest: 1 s and 250 ns after the Unix epoch add
  // 10,000,002.
  return chrono::kUnixEpoch + time.tv_sec * 10'000'000 + time.tv_nsec / 100;
}

// Of the path, or of the open file if the path is empty.
bool ReadInfo(const std::filesystem::path& path, FileInfo* info, int file = AT_FDCWD) {
  struct statx status;
  // AT_EMPTY_PATH makes statx describe the descriptor itself. For a path, links are followed.
  const int flags = file == AT_FDCWD ? 0 : AT_EMPTY_PATH;
  if (::statx(file, path.c_str(), flags, STATX_BASIC_STATS | STATX_BTIME, &status) != 0)
    return false;
  const bool is_folder = S_ISDIR(status.stx_mode);
  info->type = is_folder ? FileInfo::Type::kDirectory : FileInfo::Type::kFile;
  info->total_size = is_folder ? 0 : status.stx_size;
  info->access_timestamp = ToFileTime(status.stx_atime);
  info->write_timestamp = ToFileTime(status.stx_mtime);
  // Not every file system keeps the time of creation.
  info->create_timestamp =
      status.stx_mask & STATX_BTIME ? ToFileTime(status.stx_btime) : info->write_timestamp;
  return true;
}

// Opens only regular files and folders. Opening a named pipe would otherwise block until somebody
// opens its other end; O_NONBLOCK has no effect on the others.
int OpenPlain(const std::filesystem::path& path, int flags) {
  const int file = ::open(path.c_str(), flags | O_NONBLOCK | O_CLOEXEC, 0666);
  if (file < 0) return file;
  struct stat status;
  if (::fstat(file, &status) == 0 && (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode))) {
    return file;
  }
  ::close(file);
  // Set after the close, which could change errno. It also differs from EISDIR, so OpenDescriptor
  // does not try again as if this were a folder.
  errno = ENXIO;
  return -1;
}

int OpenDescriptor(const std::filesystem::path& path, u32 access) {
  const bool reads = access & kReadRights;
  if (access & (kWriteRights | kAppendRight)) {
    // A handle with only the right to append ignores the position of a write.
    const int append = access & kWriteRights ? 0 : O_APPEND;
    // Rights of 0x4 alone give O_WRONLY with O_APPEND, 0x6 gives plain O_WRONLY, and 0x7 gives
    // O_RDWR.
    const int mode = reads ? O_RDWR : O_WRONLY;
    const int file = OpenPlain(path, mode | append);
    // Folders cannot be opened for writing, so they alone fall through to a read-only descriptor.
    // A file that denies writing stays an error.
    if (file >= 0 || errno != EISDIR) return file;
  }
  const int file = OpenPlain(path, O_RDONLY);
  // Without any right to the data, the file's attributes can still be queried.
  return file < 0 && !reads ? OpenPlain(path, O_PATH) : file;
}

// Why a file could not be changed. EFBIG says that no file on this disk can be so large, but also
// that this process may not write so much, which is no different from a full disk.
std::error_code ChangeError() {
  rlimit limit;
  // Only a finite limit on this process turns EFBIG into ENOSPC; otherwise the file system's own
  // EFBIG is kept.
  const bool is_limited =
      errno == EFBIG && ::getrlimit(RLIMIT_FSIZE, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY;
  return {is_limited ? ENOSPC : errno, std::generic_category()};
}

// Some file systems cannot sync folders, and they report that in different ways.
bool IsSyncUnsupported(int error) {
  return error == EINVAL || error == EBADF || error == EOPNOTSUPP || error == ENOSYS;
}

bool Sync(int file, const std::filesystem::path& path) {
  // A negative descriptor is allowed and counts as failure; the message then shows the errno of
  // the failed open.
  if (file >= 0 && (::fsync(file) == 0 || IsSyncUnsupported(errno))) return true;
  QEL_LOG_ERROR(log::core, "Cannot write {} to the disk: {}", path_to_utf8(path),
                std::strerror(errno));
  return false;
}

}  // namespace

std::filesystem::path GetExecutablePath() {
  std::error_code error;
  // On failure this is an empty path, not an exception, and the folder derived from it is empty
  // too.
  return std::filesystem::read_symlink("/proc/self/exe", error);
}

std::filesystem::path GetExecutableFolder() { return GetExecutablePath().parent_path(); }

std::filesystem::path GetUserFolder() {
  if (const auto documents = platform::env::get("XDG_DOCUMENTS_DIR")) return *documents;
  if (const auto home = platform::env::get("HOME"))
    return std::filesystem::path(*home) / "Documents";
  return {};
}

bool CreateEmptyFile(const std::filesystem::path& path) {
  // An existing file loses its contents.
  const int file = OpenPlain(path, O_WRONLY | O_CREAT | O_TRUNC);
  return file >= 0 && ::close(file) == 0;
}

bool CreateParentFolder(const std::filesystem::path& path) {
  const std::filesystem::path parent = path.parent_path();
  // A bare file name lies in the current folder, so there is nothing to create.
  if (parent.empty()) return true;
  std::error_code error;
  std::filesystem::create_directories(parent, error);
  // The final state decides, not the result of the creation, so a folder that already existed or
  // that another process just made counts as success.
  return std::filesystem::is_directory(parent, error);
}

void RaiseOpenFileLimit() {
  // Not simply the highest: programs that this one starts inherit the limit, and some of them go
  // through all numbers below it to close their files.
  constexpr rlim_t kEnough = 65536;
  rlimit limit;
  if (::getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= kEnough) return;
  // The soft limit cannot pass the hard one: with a hard limit of 4096 it becomes 4096, with
  // 1,048,576 it becomes 65536.
  limit.rlim_cur = std::min(limit.rlim_max, kEnough);
  ::setrlimit(RLIMIT_NOFILE, &limit);
}

bool SyncToDisk(const std::filesystem::path& path) {
  // Opening for reading is enough to sync, and it also works for folders.
  const int file = OpenPlain(path, O_RDONLY);
  const bool synced = Sync(file, path);
  if (file >= 0) ::close(file);
  return synced;
}

FILE* OpenFile(const std::filesystem::path& path, const char* mode) {
  return std::fopen(path.c_str(), mode);
}

FILE* ReopenFile(FILE* file, const char* mode) {
  // Going through the descriptor reaches the same file even if it was renamed or deleted. The new
  // stream has its own position, and `file` stays open.
  return OpenFile("/proc/self/fd/" + std::to_string(::fileno(file)), mode);
}

// An empty file gives an empty string; only a failure to open or read gives no value. A folder can
// be opened this way, but reading it fails.
std::optional<std::string> ReadFileBytes(const std::filesystem::path& path) {
  FILE* file = OpenFile(path, "rb");
  if (!file) return {};
  std::string bytes;
  char block[64 * 1024];
  while (const std::size_t count = std::fread(block, 1, sizeof block, file)) {
    bytes.append(block, count);
  }
  const bool failed = std::ferror(file) != 0;
  std::fclose(file);
  return failed ? std::nullopt : std::optional(std::move(bytes));
}

bool Seek(FILE* file, i64 offset, int origin) { return ::fseeko(file, offset, origin) == 0; }

i64 Tell(FILE* file) { return ::ftello(file); }

bool TruncateStdioFile(FILE* file, u64 length) {
  // Buffered bytes must reach the file before the cut, or a later flush could write them beyond
  // the new end.
  if (std::fflush(file) != 0) return false;
  const i64 position = Tell(file);
  if (position < 0 || ::ftruncate(::fileno(file), length) != 0) return false;
  // Truncating does not move the position. Cut to 100, a stream at 150 moves to 100, since writing
  // at 150 would leave a gap of zeros; a stream at 40 stays.
  return static_cast<u64>(position) <= length || Seek(file, length, SEEK_SET);
}

bool GetInfo(const std::filesystem::path& path, FileInfo* out_info) {
  *out_info = {};
  if (!ReadInfo(path, out_info)) return false;
  // A trailing slash leaves no file name, so it is dropped first: "a/b/" gives the name "b" in the
  // folder "a".
  const std::filesystem::path entry = path.has_filename() ? path : path.parent_path();
  out_info->name = entry.filename();
  out_info->path = entry.parent_path();
  return true;
}

bool NameLess(const FileInfo& left, const FileInfo& right) {
  const std::string& a = left.name.native();
  const std::string& b = right.name.native();
  const auto upper = [](char c) { return string::upper_ascii(static_cast<u8>(c)); };
  const auto less = [&](char x, char y) { return upper(x) < upper(y); };
  if (std::ranges::lexicographical_compare(a, b, less)) return true;
  // Names that differ only in ASCII case are ordered by their bytes, so different names never
  // compare as equal and sorting gives one fixed order.
  return a < b && !std::ranges::lexicographical_compare(b, a, less);
}

std::vector<FileInfo> ListFiles(const std::filesystem::path& folder, std::error_code* error) {
  std::vector<FileInfo> files;
  for (FileInfo& file : ListNames(folder, error)) {
    // Dangling links are skipped.
    if (ReadInfo(file.path / file.name, &file)) files.push_back(std::move(file));
  }
  return files;
}

std::vector<FileInfo> ListNames(const std::filesystem::path& folder, std::error_code* error_out) {
  std::vector<FileInfo> files;
  std::error_code error;
  // The error-code forms do not throw. An error ends the loop, and the names read up to then are
  // still returned, sorted.
  for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    files.push_back({.name = entry->path().filename(), .path = folder});
  }
  if (error_out) *error_out = error;
  std::ranges::sort(files, NameLess);
  return files;
}

std::unique_ptr<FileHandle> FileHandle::OpenExisting(const std::filesystem::path& path,
                                                     u32 desired_access) {
  const int descriptor = OpenDescriptor(path, desired_access);
  if (descriptor < 0) return nullptr;
  return std::unique_ptr<FileHandle>(new FileHandle(path, descriptor));
}

FileHandle::~FileHandle() { ::close(descriptor_); }

bool FileHandle::Read(u64 file_offset, void* buffer, std::size_t length,
                      std::size_t* out_bytes_read) {
  *out_bytes_read = 0;
  std::size_t done = 0;
  // A read may deliver less than asked, so it repeats until the buffer is full or the file ends.
  while (done < length) {
    const ssize_t count =
        ::pread(descriptor_, static_cast<u8*>(buffer) + done, length - done, file_offset + done);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) {
      if (errno == EFAULT) {
        QEL_LOG_WARN(log::core,
                     "FileHandle::Read(..., {}, 0x{:X}, ...) cannot write there. Read-only memory?",
                     buffer, length);
      }
      return false;
    }
    if (count == 0) break;
    done += count;
  }
  *out_bytes_read = done;
  // Reaching the end with nothing read is a failure. In a file of 100 bytes, reading 50 at offset
  // 80 succeeds with 20, while reading at offset 100 returns false.
  return done != 0 || length == 0;
}

bool FileHandle::Write(u64 file_offset, const void* buffer, std::size_t length,
                       std::size_t* out_bytes_written, std::error_code* error) {
  *out_bytes_written = 0;
  // The caller's counter is also the progress, so after a failure it tells how many bytes were
  // written.
  while (*out_bytes_written < length) {
    const ssize_t count = ::pwrite(descriptor_, static_cast<const u8*>(buffer) + *out_bytes_written,
                                   length - *out_bytes_written, file_offset + *out_bytes_written);
    if (count < 0 && errno == EINTR) continue;
    // Zero counts as an error too, because repeating a write that makes no progress might never
    // end.
    if (count <= 0) {
      if (error) *error = ChangeError();
      // Logged, because games seldom tell their players why a save failed.
      QEL_LOG_ERROR(log::core, "Cannot write to {}: {}", path_to_utf8(path_), std::strerror(errno));
      return false;
    }
    *out_bytes_written += count;
  }
  return true;
}

std::optional<u64> FileHandle::GetLength() const {
  struct stat status;
  if (::fstat(descriptor_, &status) != 0) return std::nullopt;
  return status.st_size;
}

// The empty path selects the descriptor, so this describes the open file even after a rename.
bool FileHandle::GetInfo(FileInfo* out_info) const { return ReadInfo({}, out_info, descriptor_); }

bool FileHandle::SetLength(u64 length, std::error_code* error) {
  // Works in both directions: a longer length extends the file with zeros.
  if (::ftruncate(descriptor_, length) == 0) return true;
  if (error) *error = ChangeError();
  return false;
}

bool FileHandle::Flush() { return Sync(descriptor_, path_); }

}  // namespace qel::filesystem
