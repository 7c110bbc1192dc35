/*
 * Reads byte ranges from a numbered list of host files; each length is taken once, on opening, and
 * serves the later bounds checks.
 */
#include "filesystem/devices/package_files.h"

#include <qel/filesystem/file.h>

#include <optional>

namespace qel::filesystem {

bool PackageFiles::Open(const std::filesystem::path& path) {
  std::unique_ptr<FileHandle> handle = FileHandle::OpenExisting(path, kAccessReadData);
  const std::optional<u64> size = handle ? handle->GetLength() : std::nullopt;
  if (!size) return false;
  files_.push_back({std::move(handle), *size});
  return true;
}

u64 PackageFiles::size(u64 number) const {
  return number < files_.size() ? files_[number].size : 0;
}

u64 PackageFiles::total_size() const {
  u64 total = 0;
  for (const OpenFile& file : files_) total += file.size;
  return total;
}

std::size_t PackageFiles::Read(u64 number, u64 offset, std::span<u8> buffer) const {
  std::size_t count = 0;
  // This also rejects an unknown number: size() is then 0 and no offset lies below it. Only after
  // this test may files_ be indexed.
  if (offset >= size(number)) return 0;
  return files_[number].handle->Read(offset, buffer.data(), buffer.size(), &count) ? count : 0;
}

}  // namespace qel::filesystem
