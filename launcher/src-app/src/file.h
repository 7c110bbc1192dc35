#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform.h"

// Host files. Unless noted otherwise, a failure throws an Error with the system's text alone, and
// the caller adds what it was doing.

namespace orrun {

class File {
 public:
  static File open(const fs::path& path);
  // Truncates an existing file.
  static File create(const fs::path& path);

  File(File&& other) noexcept;
  File& operator=(File&& other) noexcept;
  ~File();

  std::uint64_t size() const;
  void seek(std::uint64_t offset);
  // Returns 0 at the end of the file.
  std::size_t read_some(std::span<char> buffer);
  void read_exactly(std::span<char> buffer);
  void write_all(std::string_view bytes);
  // Waits until everything on the file's file system is on the disk.
  void sync_file_system() const;
  // Required after writing: some file systems report a full disk only here.
  void close();

 private:
  explicit File(int descriptor);

  int descriptor_;
};

// A task's log. One that cannot be created or written is silently dropped.
class LogFile {
 public:
  LogFile() = default;
  explicit LogFile(const fs::path& path);

  void write_line(std::string_view line);

 private:
  std::optional<File> file_;
};

// A file that is written under a temporary name and takes the place of `target` in one step. The
// old file is never modified, so it may be read-only or mapped by a running game. It may also be a
// folder, if there is none at `target`.
class PendingFile {
 public:
  explicit PendingFile(fs::path target);
  // With the temporary name in another folder of the same file system.
  PendingFile(fs::path target, const fs::path& temporary_folder);
  PendingFile(const PendingFile&) = delete;
  // Removes the temporary file unless it was committed.
  ~PendingFile();

  const fs::path& target() const { return target_; }
  const fs::path& temporary() const { return temporary_; }
  void commit();

  // Whether a file of this name is one that has not been committed.
  static bool is_temporary(std::string_view name);
  // Removes what launchers that were killed left anywhere below the folder.
  static void remove_abandoned(const fs::path& folder);

 private:
  fs::path target_;
  fs::path temporary_;
};

// These follow symbolic links, and return false for a path that cannot be examined.
bool is_file(const fs::path& path);
bool is_folder(const fs::path& path);

void create_folders(const fs::path& path);
std::vector<fs::directory_entry> list_folder(const fs::path& path);

std::string read_file(const fs::path& path);
std::optional<std::string> try_read_file(const fs::path& path);
// Waits until everything on the folder's file system is on the disk, and thus outlives a power cut.
void write_to_disk(const fs::path& folder);
// These two go through a PendingFile. A copy is always writable by its owner.
void replace_file(const fs::path& path, std::string_view content);
void replace_with_copy(const fs::path& source, const fs::path& target);

}  // namespace orrun
