/*
 * Carries out reads, writes and folder searches on a filesystem::File. Read and Write check the
 * guest buffer, turn the offset into a position, transfer the data and end in FinishTransfer,
 * which moves the position and tells completion ports and waiters. BeginSearch, NextMatch and
 * QueryDirectory share one pattern and cursor, so they continue each other's search. `mutex_`
 * guards the position, the search and the ports, and is taken before `append_mutex` or the global
 * critical region where a method needs both.
 */
#include <qel/filesystem/device.h>
#include <qel/filesystem/entry.h>
#include <qel/filesystem/file.h>
#include <qel/filesystem/vfs.h>
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/string/utf8.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xfile.h>
#include <qel/system/xiocompletion.h>
#include <qel/system/xmemory.h>
#include <qel/thread/mutex.h>
#include <qel/thread/wait.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <utility>

namespace qel::system {
namespace {

// Held from looking at a file's size until the data is behind it: others may append to the same
// file through handles of their own. Taken after a file's mutex.
std::mutex append_mutex;

// The heap that holds the whole buffer, or null.
const memory::BaseHeap* FindHeap(const memory::Memory& memory, u32 address, u32 length) {
  // In 64 bits, because the sum may pass the top of the address space: 0xFFFFFFF0 with length 0x20
  // gives 0x10000000F, not 0xF. An empty buffer is checked as one byte.
  const u64 last = u64{address} + std::max(length, 1u) - 1;
  const memory::BaseHeap* const heap = memory.LookupHeap(address);
  return heap && last < u64{heap->heap_base()} + heap->heap_size() ? heap : nullptr;
}

// Asks the host, because physical memory can be used at addresses where no heap has allocated it.
bool IsReadable(std::span<const u8> buffer) {
  const std::size_t page_size = memory::page_size();
  for (std::size_t offset = 0; offset < buffer.size();) {
    memory::PageAccess access;
    const u8* const address = buffer.data() + offset;
    if (!memory::QueryProtect(address, &access) || access == memory::PageAccess::kNoAccess) {
      return false;
    }
    // Goes to the start of the next page, so that each page is asked about once: from 0x10 into a
    // page of 0x1000, the step is 0xFF0.
    offset += page_size - reinterpret_cast<std::uintptr_t>(address) % page_size;
  }
  return true;
}

// A convention from DOS: "*.*" also matches names without a dot.
std::string ToRule(std::string_view pattern) {
  return pattern == "*.*" ? "*" : string::utf8_from_bytes(pattern);
}

}  // namespace

XFile::XFile(KernelState* kernel_state, filesystem::File* file, bool synchronous)
    : XObject(kernel_state, kObjectType),
      file_(file),
      synchronous_(synchronous),
      completed_(thread::Event::CreateManualResetEvent(false)) {}

object_ref<XFile> XFile::Create(KernelState* kernel_state, filesystem::File* file,
                                bool synchronous) {
  const auto lock = thread::global_critical_region::Acquire();
  return make_object<XFile>(kernel_state, file, synchronous);
}

XFile::~XFile() {
  // Fetched before Destroy, after which `file_` can't be asked any more.
  filesystem::Entry* const entry = file_->entry();
  // The file may hold the last reference to the device, which owns the entry.
  const auto device = entry->device()->weak_from_this().lock();
  file_->Destroy();
  // Fails while the entry is open elsewhere; closing the last file tries again. A folder that has
  // new entries meanwhile is kept, and inside the region no more can come.
  const auto region = thread::global_critical_region::Acquire();
  if (entry->delete_on_close() && !entry->HasChildren()) entry->Delete();
}

filesystem::Entry* XFile::entry() const { return file_->entry(); }

u64 XFile::position() {
  std::lock_guard lock(mutex_);
  return position_;
}

void XFile::set_position(u64 position) {
  std::lock_guard lock(mutex_);
  position_ = position;
}

// Needs `mutex_` held, because it may read `position_`. Offsets other than the two special values
// are taken as they are.
u64 XFile::ToPosition(u64 offset) const {
  if (offset == kEndOfFile) return entry()->size();
  return offset == kCurrentPosition ? position_ : offset;
}

X_STATUS XFile::Read(u32 guest_buffer, u32 length, u64 offset, u32* bytes_read, u32 apc_context,
                     bool notify) {
  std::lock_guard lock(mutex_);
  offset = ToPosition(offset);
  u64 count = 0;
  const X_STATUS result = ReadToGuest(guest_buffer, length, offset, &count);
  return FinishTransfer(result, offset, count, bytes_read, apc_context, notify);
}

// `*bytes_read` must be zero on entry, since the loop adds to it and uses it as the offset into
// the buffer.
X_STATUS XFile::ReadToGuest(u32 guest_buffer, u32 length, u64 offset, u64* bytes_read) {
  const memory::BaseHeap* const heap = FindHeap(*memory(), guest_buffer, length);
  // The end of the range is inclusive, and a length of zero would put it below the start, so only
  // the heap is checked then.
  if (!heap || (length != 0 && heap->QueryRangeAccess(guest_buffer, guest_buffer + length - 1) !=
                                   memory::PageAccess::kReadWrite)) {
    return status::kAccessViolation;
  }
  u8* const buffer = memory()->TranslateVirtual(guest_buffer);
  if (heap->heap_type() != memory::HeapType::kPhysical) {
    return file_->ReadSync({buffer, length}, offset, bytes_read);
  }

  // The pages may be watched. A system call would fail to write to them, while a copy by this
  // process triggers the watches.
  memory()->TriggerPhysicalMemoryCallbacks(thread::global_critical_region::Acquire(), guest_buffer,
                                           length, true, true);
  std::array<u8, 64 * 1024> chunk;
  X_STATUS result;
  u64 count;
  // A read of 150000 bytes takes chunks of 65536, 65536 and 18928. A chunk that comes back short
  // ends the loop.
  do {
    const std::size_t size = std::min<u64>(length - *bytes_read, chunk.size());
    count = 0;
    result = file_->ReadSync(std::span(chunk).first(size), offset + *bytes_read, &count);
    std::memcpy(buffer + *bytes_read, chunk.data(), count);
    *bytes_read += count;
  } while (result == status::kSuccess && count == chunk.size() && *bytes_read < length);
  // An error after some data is reported as a success with the shorter count. The caller sees it
  // only if nothing was read.
  return *bytes_read > 0 ? status::kSuccess : result;
}

X_STATUS XFile::Write(u32 guest_buffer, u32 length, u64 offset, u32* bytes_written,
                      u32 apc_context) {
  std::lock_guard lock(mutex_);
  u64 count = 0;
  X_STATUS result = status::kAccessViolation;
  const std::span<const u8> data(memory()->TranslateVirtual(guest_buffer), length);
  if (FindHeap(*memory(), guest_buffer, length) && IsReadable(data)) {
    std::unique_lock append_lock(append_mutex, std::defer_lock);
    // The size has to be read under this lock, or two appends could get the same offset and
    // overwrite each other. Writes to other offsets don't take it.
    if (offset == kEndOfFile) append_lock.lock();
    offset = ToPosition(offset);
    result = file_->WriteSync(data, offset, &count);
  }
  // A rejected buffer ends here too, so that waiters and ports learn of the failure.
  return FinishTransfer(result, offset, count, bytes_written, apc_context, true);
}

X_STATUS XFile::FinishTransfer(X_STATUS result, u64 offset, u64 count, u32* count_out,
                               u32 apc_context, bool notify) {
  // Moves after a transfer at an explicit offset as well: 50 bytes at 100 leave it at 150. A
  // failure leaves it alone.
  if (!status::Failed(result)) position_ = offset + count;
  if (count_out) *count_out = u32(count);
  if (!notify) return result;
  if (apc_context) {
    // Packets go out before `completed_` is set, so that a thread woken by it finds them queued.
    for (const CompletionPort& port : completion_ports_) {
      port.port->Queue({port.key, apc_context, result, u32(count)});
    }
  }
  completed_->Set();
  return result;
}

X_STATUS XFile::SetLength(u64 length) { return file_->SetLength(length); }

X_STATUS XFile::Flush() { return file_->Flush(); }

void XFile::BeginSearch(std::string_view pattern) {
  std::lock_guard lock(mutex_);
  search_pattern_.SetRule(ToRule(pattern));
  RestartSearch();
  searching_ = true;
}

// Also fixes where the search ends, so that entries added to the folder later don't prolong it.
void XFile::RestartSearch() {
  search_cursor_ = 0;
  search_end_ = entry()->EndCursor();
}

const filesystem::Entry* XFile::NextMatch(std::string* name_out) {
  std::lock_guard lock(mutex_);
  return NextMatchLocked(name_out);
}

const filesystem::Entry* XFile::NextMatchLocked(std::string* name_out) {
  // Reads from the disk what it knows of the next entry, while no other thread has to wait for it.
  u64 next = search_cursor_;
  const bool is_found = entry()->IterateChildren(search_pattern_, &next) != nullptr;
  // What does not match is not compared again: a folder can have thousands of entries.
  search_cursor_ = is_found ? next - 1 : next;
  const auto region = thread::global_critical_region::Acquire();
  // Looks again inside the region, since the folder may have changed. For a match at 7, the first
  // call left `next` at 8 and the cursor was put at 7, so this finds the same entry if it is still
  // there.
  const filesystem::Entry* const match = entry()->IterateChildren(search_pattern_, &search_cursor_);
  if (search_cursor_ > search_end_) return nullptr;
  if (match) *name_out = match->name();
  return match;
}

X_STATUS XFile::QueryDirectory(X_FILE_DIRECTORY_INFORMATION* info_out, u32 length,
                               std::string_view pattern, bool restart) {
  if (length < sizeof(X_FILE_DIRECTORY_INFORMATION)) return status::kInfoLengthMismatch;
  const filesystem::Entry* match;
  std::string name;
  {
    std::lock_guard lock(mutex_);
    // Once a search runs, a pattern counts only together with `restart`. Otherwise the old one
    // stays.
    if (!searching_ || (restart && !pattern.empty())) {
      search_pattern_.SetRule(ToRule(pattern));
    }
    restart |= !std::exchange(searching_, true);
    if (restart) RestartSearch();
    match = NextMatchLocked(&name);
  }
  // `restart` is also true for a first call by now, so a search that finds nothing at its start is
  // told apart from one that has run out.
  if (!match) return restart ? status::kNoSuchFile : status::kNoMoreFiles;

  // With room for 5 bytes, "save.dat" is stored as "save." with a length of 8, and the result is
  // kBufferOverflow. The cursor has moved on regardless, so the next call goes on behind this
  // entry.
  const std::string_view stored =
      std::string_view(name).substr(0, length - sizeof(X_FILE_DIRECTORY_INFORMATION));
  *info_out = {
      .creation_time = match->create_timestamp(),
      .last_access_time = match->access_timestamp(),
      .last_write_time = match->write_timestamp(),
      .change_time = match->write_timestamp(),
      .end_of_file = match->size(),
      .allocation_size = match->allocation_size(),
      .attributes = match->attributes(),
      .file_name_length = u32(name.size()),
  };
  std::memcpy(info_out->file_name, stored.data(), stored.size());
  return stored.size() < name.size() ? status::kBufferOverflow : status::kSuccess;
}

// A port that is registered twice gets two packets for a transfer.
void XFile::RegisterIOCompletionPort(u32 key, object_ref<XIOCompletion> port) {
  std::lock_guard lock(mutex_);
  completion_ports_.push_back({key, std::move(port)});
}

bool XFile::Save(stream::ByteStream* stream) {
  stream->Write(entry()->absolute_path());
  stream->Write(file_->desired_access());
  stream->Write(synchronous_);
  stream->Write(position());
  // Comes last, because Restore has to open the file before it has an object to restore.
  return SaveObject(stream);
}

object_ref<XFile> XFile::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  const auto path = stream->Read<std::string>();
  const u32 access = stream->Read<u32>();
  const bool synchronous = stream->Read<bool>();
  const u64 position = stream->Read<u64>();
  filesystem::File* opened;
  filesystem::FileAction action;
  const X_STATUS result = kernel_state->file_system()->OpenFile(
      nullptr, path, filesystem::FileDisposition::kOpen, access, false, false, &opened, &action);
  if (result != status::kSuccess) {
    QEL_LOG_ERROR(log::sys, "The saved state had {} open, which now fails with {:08X}", path,
                  result);
    return nullptr;
  }
  auto file = Create(kernel_state, opened, synchronous);
  file->set_position(position);
  return file->RestoreObject(stream) ? file : nullptr;
}

thread::WaitHandle* XFile::GetWaitHandle() { return completed_.get(); }

}  // namespace qel::system
