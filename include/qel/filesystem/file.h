#pragma once

#include <qel/status.h>
#include <qel/types.h>

#include <memory>
#include <span>

namespace qel::filesystem {

class Device;
class Entry;

// The bits of an access mask that the file system looks at.
inline constexpr u32 kAccessGenericRead = 0x80000000;
inline constexpr u32 kAccessGenericWrite = 0x40000000;
inline constexpr u32 kAccessGenericAll = 0x10000000;
inline constexpr u32 kAccessReadData = 0x1;
inline constexpr u32 kAccessWriteData = 0x2;
inline constexpr u32 kAccessAppendData = 0x4;
inline constexpr u32 kAccessAnyWrite =
    kAccessGenericWrite | kAccessGenericAll | kAccessWriteData | kAccessAppendData;

// An open file. The code that opened it owns it and must call `Destroy`. It keeps its entry and the
// device alive until then. Reads and writes have an explicit position and may run on several
// threads at once.
class File {
 public:
  File(const File&) = delete;
  File& operator=(const File&) = delete;
  void Destroy() { delete this; }

  u32 desired_access() const { return desired_access_; }
  Entry* entry() const { return entry_; }

  virtual X_STATUS ReadSync(std::span<u8> buffer, u64 byte_offset, u64* out_bytes_read) = 0;
  [[nodiscard]] virtual X_STATUS WriteSync(std::span<const u8> buffer, u64 byte_offset,
                                           u64* out_bytes_written) = 0;
  virtual X_STATUS ReadAsync(std::span<u8> /*buffer*/, u64 /*byte_offset*/,
                             u64* /*out_bytes_read*/) {
    return status::kNotImplemented;
  }
  [[nodiscard]] virtual X_STATUS WriteAsync(std::span<const u8> /*buffer*/, u64 /*byte_offset*/,
                                            u64* /*out_bytes_written*/) {
    return status::kNotImplemented;
  }
  virtual X_STATUS SetLength(u64 /*length*/) { return status::kNotImplemented; }
  // Waits until the file's content is on the disk.
  [[nodiscard]] virtual X_STATUS Flush() { return status::kSuccess; }

  // Whether this file was used to change the content since its last flush.
  virtual bool has_unflushed_data() const { return false; }

 protected:
  File(u32 desired_access, Entry* entry);
  virtual ~File();

 private:
  const u32 desired_access_;
  Entry* const entry_;
  const std::shared_ptr<Device> device_;
};

struct FileCloser {
  void operator()(File* file) const { file->Destroy(); }
};
using FilePtr = std::unique_ptr<File, FileCloser>;

}  // namespace qel::filesystem
