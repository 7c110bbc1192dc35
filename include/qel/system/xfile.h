#pragma once

#include <qel/filesystem/wildcard.h>
#include <qel/memory/byte_order.h>
#include <qel/system/xobject.h>

#include <cstddef>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace qel::filesystem {
class Entry;
class File;
}  // namespace qel::filesystem
namespace qel::thread {
class Event;
}

namespace qel::system {

class XIOCompletion;

// What guest code learns about an entry of a folder. The name follows, without a terminating zero.
struct X_FILE_DIRECTORY_INFORMATION {
  be_u32 next_entry_offset;
  be_u32 file_index;
  be_u64 creation_time;
  be_u64 last_access_time;
  be_u64 last_write_time;
  be_u64 change_time;
  be_u64 end_of_file;
  be_u64 allocation_size;
  be_u32 attributes;
  be_u32 file_name_length;
  char file_name[];
};
static_assert(sizeof(X_FILE_DIRECTORY_INFORMATION) == 64);

// An open file or folder of the guest, with its file position and the state of a folder search.
class XFile : public XObject {
 public:
  static constexpr Type kObjectType = Type::kFile;
  // As offsets, with the guest's values: the current position, and the end of the file.
  static constexpr u64 kCurrentPosition = 0xFFFFFFFFFFFFFFFE;
  static constexpr u64 kEndOfFile = 0xFFFFFFFFFFFFFFFF;

  // Takes ownership of the file. Use Create wherever another thread may be closing a content
  // package.
  XFile(KernelState* kernel_state, filesystem::File* file, bool synchronous);
  // An object has its handle before its constructor is done. This hides it until then from threads
  // that look through all files.
  static object_ref<XFile> Create(KernelState* kernel_state, filesystem::File* file,
                                  bool synchronous);
  ~XFile() override;

  filesystem::Entry* entry() const;
  filesystem::File* file() const { return file_; }

  u64 position();
  void set_position(u64 position);

  // Both move the position after the last byte, signal the file, and queue a packet to its
  // completion ports, unless `apc_context` is 0. The count may be null. They return 0xC0000005 for
  // a buffer that is not in guest memory.
  X_STATUS Read(u32 guest_buffer, u32 length, u64 offset, u32* bytes_read, u32 apc_context,
                bool notify = true);
  [[nodiscard]] X_STATUS Write(u32 guest_buffer, u32 length, u64 offset, u32* bytes_written,
                               u32 apc_context);
  X_STATUS SetLength(u64 length);
  // Waits until the content is on the disk.
  X_STATUS Flush();

  // Begins a search through the folder's entries, and returns one after the other; null at the end.
  // What is created meanwhile is not found: a title that writes each file anew would never reach
  // the end. The name is a copy, because the entry may be renamed at any time.
  void BeginSearch(std::string_view pattern);
  const filesystem::Entry* NextMatch(std::string* name_out);
  // The same for the kernel's directory call, which returns one entry each time. The pattern is
  // used only when the search begins or restarts; an empty one keeps the previous pattern, or
  // matches all.
  X_STATUS QueryDirectory(X_FILE_DIRECTORY_INFORMATION* info_out, u32 length,
                          std::string_view pattern, bool restart);

  void RegisterIOCompletionPort(u32 key, object_ref<XIOCompletion> port);

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XFile> Restore(KernelState* kernel_state, stream::ByteStream* stream);
  thread::WaitHandle* GetWaitHandle() override;

 private:
  struct CompletionPort {
    u32 key;
    object_ref<XIOCompletion> port;
  };

  // These require the lock.
  u64 ToPosition(u64 offset) const;
  void RestartSearch();
  const filesystem::Entry* NextMatchLocked(std::string* name_out);
  X_STATUS ReadToGuest(u32 guest_buffer, u32 length, u64 offset, u64* bytes_read);
  X_STATUS FinishTransfer(X_STATUS result, u64 offset, u64 count, u32* count_out, u32 apc_context,
                          bool notify);

  filesystem::File* const file_;
  const bool synchronous_;
  // Set once a transfer is done; every transfer is when its call returns.
  const std::unique_ptr<thread::Event> completed_;

  std::mutex mutex_;  // guards everything below, and orders the transfers
  u64 position_ = 0;
  std::vector<CompletionPort> completion_ports_;
  bool searching_ = false;
  filesystem::WildcardEngine search_pattern_;
  u64 search_cursor_ = 0;
  u64 search_end_ = 0;
};

}  // namespace qel::system
