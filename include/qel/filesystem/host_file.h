#pragma once

#include <qel/types.h>

#include <cstddef>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

// The host's files, below the guest's file system. Nothing here throws: failures are null, false or
// empty.
namespace qel::filesystem {

std::filesystem::path GetExecutablePath();
std::filesystem::path GetExecutableFolder();
// The user's documents.
std::filesystem::path GetUserFolder();

// Creates a file, or empties one that exists.
[[nodiscard]] bool CreateEmptyFile(const std::filesystem::path& path);
// Creates the parent folder of the path, with all missing ancestors.
[[nodiscard]] bool CreateParentFolder(const std::filesystem::path& path);

// The whole file, or nothing if it cannot be read.
std::optional<std::string> ReadFileBytes(const std::filesystem::path& path);

// Lets the process have far more files open at once than the system allows by default.
void RaiseOpenFileLimit();

// Waits until a file's content, or a folder's list of entries, is on the disk. Logs a failure.
[[nodiscard]] bool SyncToDisk(const std::filesystem::path& path);

// Opens a host file as a C stream, or returns null. The caller closes it.
[[nodiscard]] FILE* OpenFile(const std::filesystem::path& path, const char* mode);
// The same for the file of another stream, even if it was renamed or deleted.
[[nodiscard]] FILE* ReopenFile(FILE* file, const char* mode);
bool Seek(FILE* file, i64 offset, int origin);
i64 Tell(FILE* file);
// Truncates or extends the file. A position beyond the new end is moved there.
bool TruncateStdioFile(FILE* file, u64 length);

struct FileInfo {
  enum class Type { kFile, kDirectory };

  Type type = Type::kFile;
  std::filesystem::path name;  // The last component,
  std::filesystem::path path;  // and the folder that contains it.
  u64 total_size = 0;          // 0 for a folder.
  // In 100 ns since 1601.
  u64 create_timestamp = 0;
  u64 access_timestamp = 0;
  u64 write_timestamp = 0;
};

// The host's information about a path. Links are followed.
bool GetInfo(const std::filesystem::path& path, FileInfo* out_info);
// The entries of a folder, sorted by name without regard to ASCII case. `error` is set when the
// list is incomplete.
std::vector<FileInfo> ListFiles(const std::filesystem::path& folder,
                                std::error_code* error = nullptr);
// That order.
bool NameLess(const FileInfo& left, const FileInfo& right);
// The same list with only `name` and `path`, and also with links that lead nowhere. It is far
// faster, because it does not access each file.
std::vector<FileInfo> ListNames(const std::filesystem::path& folder,
                                std::error_code* error = nullptr);

// An open file without a position of its own: several threads may read and write at once.
class FileHandle {
 public:
  // Opens an existing file or folder with the rights of an NT access mask.
  [[nodiscard]] static std::unique_ptr<FileHandle> OpenExisting(const std::filesystem::path& path,
                                                                u32 desired_access);
  ~FileHandle();
  FileHandle(const FileHandle&) = delete;
  FileHandle& operator=(const FileHandle&) = delete;

  const std::filesystem::path& path() const { return path_; }

  // Reading at or past the end fails; a read that reaches the end is shortened.
  bool Read(u64 file_offset, void* buffer, std::size_t length, std::size_t* out_bytes_read);
  [[nodiscard]] bool Write(u64 file_offset, const void* buffer, std::size_t length,
                           std::size_t* out_bytes_written, std::error_code* error = nullptr);
  std::optional<u64> GetLength() const;
  // Everything but the name and the folder.
  bool GetInfo(FileInfo* out_info) const;
  bool SetLength(u64 length, std::error_code* error = nullptr);
  // Waits until everything is on the disk. Logs a failure.
  [[nodiscard]] bool Flush();

 private:
  FileHandle(const std::filesystem::path& path, int descriptor)
      : path_(path), descriptor_(descriptor) {}

  const std::filesystem::path path_;
  const int descriptor_;
};

}  // namespace qel::filesystem
