/*
 * Carries out the guest's file calls on the virtual file system. Opening a file or starting a
 * search wraps the opened file in a kernel object, whose handle later calls look up again; reads
 * and writes both pass through one helper that deals with handles and overlapped records. The
 * routines that delete, move or describe by path work on file system entries instead, and hold the
 * global critical region from the lookup to the last use of the entry. Failure reaches the guest
 * as false or as 0xFFFFFFFF, depending on the routine.
 */
#include <qel/filesystem/device.h>
#include <qel/filesystem/vfs.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/status.h>
#include <qel/string/utf8.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xfile.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <array>
#include <compare>
#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "kernel/crt/export.h"
#include "kernel/guest_access.h"
#include "kernel/xboxkrnl/calls.h"

// The file routines of the game's C library, and of the console's system library, which exports
// most of them as well. Their handles are the kernel's.

namespace qel::kernel::crt {
namespace {

using filesystem::Entry;
using filesystem::File;
using filesystem::FileDisposition;
using filesystem::FilePtr;
using system::object_ref;
using system::XFile;

// Stands for no handle, attributes, position or size.
constexpr u32 kInvalid = 0xFFFFFFFF;

// A 64-bit time kept as two 32-bit halves, so that it needs only 4-byte alignment. In the
// attribute record below it starts at offset 4, where a field with 8-byte alignment would be moved
// to offset 8.
struct X_FILETIME {
  be_u32 low;
  be_u32 high;

  X_FILETIME() = default;
  // Not explicit, so that Describe can fill a record straight from the 64-bit timestamps of an
  // entry.
  X_FILETIME(u64 time) : low(static_cast<u32>(time)), high(static_cast<u32>(time >> 32)) {}
  // The high half is widened before the shift, since a 32-bit value cannot be shifted by 32. High
  // 1 and low 2 give 0x100000002.
  operator u64() const { return u64{high} << 32 | low; }
};

struct X_WIN32_FILE_ATTRIBUTE_DATA {
  be_u32 attributes;
  X_FILETIME creation_time;
  X_FILETIME last_access_time;
  X_FILETIME last_write_time;
  be_u32 size_high;
  be_u32 size_low;
};
// 4 bytes of attributes, three times of 8 and two size halves of 4. The guest reads this memory
// directly, so the layout must not change.
static_assert(sizeof(X_WIN32_FILE_ATTRIBUTE_DATA) == 36);

struct X_WIN32_FIND_DATAA {
  X_WIN32_FILE_ATTRIBUTE_DATA file;
  be_u32 reserved[2];
  char name[260];
  char short_name[14];
  u8 padding[2];
};
// 36 + 8 + 260 + 14 + 2 bytes.
static_assert(sizeof(X_WIN32_FIND_DATAA) == 320);

// The guest fills in the offset and, if it wants a signal, the event. RunTransfer writes the first
// two fields.
struct X_OVERLAPPED {
  be_u32 status;
  be_u32 byte_count;
  be_u32 offset_low;
  be_u32 offset_high;
  be_u32 event;
};
static_assert(sizeof(X_OVERLAPPED) == 20);

using GuestPath = MappedPtr<const char>;

filesystem::VirtualFileSystem& FileSystem() { return *system::kernel_state()->file_system(); }

// The caller holds the global critical region as long as it uses the entry: another thread may be
// closing the save package that owns it.
Entry* Resolve(GuestPath path) { return path ? FileSystem().ResolvePath(path.value()) : nullptr; }

// Sets file_out only on success, so a caller may test either the status or the pointer. The action
// is required by the call and then dropped.
X_STATUS OpenFile(std::string_view path, FileDisposition disposition, u32 access, FilePtr* file_out,
                  bool is_folder = false) {
  File* file = nullptr;
  filesystem::FileAction action;
  const X_STATUS result = FileSystem().OpenFile(nullptr, path, disposition, access, is_folder,
                                                !is_folder, &file, &action);
  if (!status::Failed(result)) file_out->reset(file);
  return result;
}

// The object's only handle is already open, and is returned to the guest.
object_ref<XFile> MakeFileObject(FilePtr file) {
  // release() ends the FilePtr's ownership, so from here on the file belongs to the kernel object
  // and must not be closed through the pointer as well.
  return XFile::Create(system::kernel_state(), file.release(), true);
}

// The record stores the high half of the size before the low half, and the initializers follow
// that order. A size of 0x100000010 becomes 1 and 0x10.
X_WIN32_FILE_ATTRIBUTE_DATA Describe(const Entry& entry) {
  const u64 size = entry.size();
  return {entry.attributes(),      entry.create_timestamp(),     entry.access_timestamp(),
          entry.write_timestamp(), static_cast<u32>(size >> 32), static_cast<u32>(size)};
}

// The guest's disposition is an index into the table: 2 overwrites or creates, 3 opens only what
// exists. Values past the end, such as 9, are mapped to entry 0 and open an existing file. Share
// mode, security attributes, flags and template have no effect.
u32 CreateFileA_entry(GuestPath path, u32 desired_access, u32 share_mode, u32 security_attributes,
                      u32 creation_disposition, u32 flags_and_attributes, u32 template_file) {
  constexpr FileDisposition kDispositions[] = {
      FileDisposition::kOpen,         // unknown
      FileDisposition::kCreate,       // create new
      FileDisposition::kOverwriteIf,  // create always
      FileDisposition::kOpen,         // open existing
      FileDisposition::kOpenIf,       // open always
      FileDisposition::kOverwrite,    // truncate existing
  };
  const u32 index = creation_disposition < std::size(kDispositions) ? creation_disposition : 0;
  FilePtr file;
  const X_STATUS result = OpenFile(path.value(), kDispositions[index], desired_access, &file);
  // OpenFile leaves the pointer empty on failure, so this test covers each failed status.
  if (!file) {
    QEL_LOG_NOISY_DEBUG(log::krnl, "qelcrt_CreateFileA: FAILED path='{}' status={:#x}",
                        path.value(), result);
    return kInvalid;
  }
  const u32 handle = MakeFileObject(std::move(file))->handle();
  QEL_LOG_NOISY_DEBUG(log::krnl, "qelcrt_CreateFileA: '{}' -> handle={:#x}", path.value(), handle);
  return handle;
}

// Runs `transfer(file, offset, &byte_count)` and reports its result in every way that the caller
// may check. The transfer is complete when the call returns.
template <typename Transfer>
bool RunTransfer(std::string_view name, u32 handle, MappedPtr<be_u32> byte_count_out,
                 MappedPtr<X_OVERLAPPED> overlapped, Transfer transfer) {
  const auto file = LookupObject<XFile>(handle);
  if (!file) {
    QEL_LOG_WARN(log::krnl, "qelcrt_{}: invalid handle {:#x}", name, handle);
    if (byte_count_out) *byte_count_out = 0;
    return false;
  }
  // Starts at zero, so that a transfer that fails before it counts anything reports no bytes.
  u32 byte_count = 0;
  if (!overlapped) {
    // Without an overlapped record the transfer starts at the file's own position. The count is
    // stored even on failure, because part of the data may have been moved.
    const X_STATUS result = transfer(*file, XFile::kCurrentPosition, &byte_count);
    if (byte_count_out) *byte_count_out = byte_count;
    return !status::Failed(result);
  }
  // The record brings its own offset, which takes the place of the file's position. High 1 and low
  // 0x10 start the transfer at 0x100000010.
  const u64 offset = u64{overlapped->offset_high} << 32 | overlapped->offset_low;
  const X_STATUS result = transfer(*file, offset, &byte_count);
  overlapped->status = 0;
  overlapped->byte_count = byte_count;
  // Programs wait for it without asking whether they have to.
  if (overlapped->event != 0) xboxkrnl::plNtSetEvent(overlapped->event, nullptr);
  return !status::Failed(result);
}

// Whether a read got nothing because the file ended there. One that fails because of the disk has
// the same status, but there is more to read. The size before the read and the present one both
// count: another thread may have extended the file since, or truncated it before.
bool WasAtEnd(Entry* entry, u64 offset, u64 size_before) {
  // With offset 100 and an earlier size of 100 the end is certain without asking the disk. With an
  // earlier size of 200 the entry is refreshed first: a file now cut to 100 bytes did end there,
  // while one still 200 bytes long means that the read failed.
  if (offset >= size_before) return true;
  entry->update();
  return offset >= entry->size();
}

bool ReadFile_entry(u32 handle, u32 buffer, u32 length, MappedPtr<be_u32> bytes_read,
                    MappedPtr<X_OVERLAPPED> overlapped) {
  const auto read = [&](XFile& file, u64 offset, u32* byte_count) {
    // Must be taken before the read, for WasAtEnd to compare with the size afterwards.
    const u64 size = file.entry()->size();
    const X_STATUS result = file.Read(buffer, length, offset, byte_count, overlapped);
    if (result != status::kEndOfFile) return result;
    // kCurrentPosition is a marker, not a real offset, and would mislead the comparison with the
    // size. As nothing was read, the position still tells where the read began.
    if (offset == XFile::kCurrentPosition) offset = file.position();
    // A failed disk read keeps its end-of-file status here and so is reported to the guest as a
    // failure, not as an empty success.
    if (!WasAtEnd(file.entry(), offset, size)) return result;
    // Nothing was read, which is a success unless the caller uses an overlapped record.
    if (!overlapped) return status::kSuccess;
    system::XThread::SetLastError(error::kEndOfFile);
    return result;
  };
  return RunTransfer("ReadFile", handle, bytes_read, overlapped, read);
}

// Unlike in ReadFile, the status needs no interpretation and goes to RunTransfer unchanged.
bool WriteFile_entry(u32 handle, u32 buffer, u32 length, MappedPtr<be_u32> bytes_written,
                     MappedPtr<X_OVERLAPPED> overlapped) {
  return RunTransfer("WriteFile", handle, bytes_written, overlapped,
                     [&](XFile& file, u64 offset, u32* byte_count) {
                       return file.Write(buffer, length, offset, byte_count, overlapped);
                     });
}

// Gives the new position.
std::optional<u64> MovePosition(u32 handle, u64 distance, u32 method) {
  // Negative distances arrive as large unsigned values, and the addition wraps round to the right
  // result: position 100 and a distance of -10 give 90. A method above 2 is refused before the
  // position is touched.
  enum Method : u32 { kFromBegin, kFromCurrent, kFromEnd };
  const auto file = LookupObject<XFile>(handle);
  if (!file || method > kFromEnd) return std::nullopt;
  if (method == kFromCurrent) distance += file->position();
  if (method == kFromEnd) distance += file->entry()->size();
  file->set_position(distance);
  return distance;
}

u32 SetFilePointer_entry(u32 handle, i32 distance_low, MappedPtr<be_u32> distance_high,
                         u32 method) {
  // With a high half, the low half is only the lower 32 bits and must not be sign-extended.
  // Without one it is the whole signed distance: -1 alone means one byte back, but -1 with a high
  // half of 0 means 4294967295 bytes forward.
  const u64 distance = distance_high ? u64{*distance_high} << 32 | static_cast<u32>(distance_low)
                                     : static_cast<u64>(i64{distance_low});
  const auto position = MovePosition(handle, distance, method);
  if (!position) return kInvalid;
  // The same variable brings in the high half of the distance and takes back that of the new
  // position. It is left alone on failure.
  if (distance_high) *distance_high = static_cast<u32>(*position >> 32);
  return static_cast<u32>(*position);
}

bool SetFilePointerEx_entry(u32 handle, u64 distance, MappedPtr<be_u64> new_position, u32 method) {
  const auto position = MovePosition(handle, distance, method);
  if (position && new_position) *new_position = *position;
  return position.has_value();
}

u32 GetFileSize_entry(u32 handle, MappedPtr<be_u32> size_high) {
  const auto file = LookupObject<XFile>(handle);
  if (!file) return kInvalid;
  const u64 size = file->entry()->size();
  if (size_high) *size_high = static_cast<u32>(size >> 32);
  return static_cast<u32>(size);
}

// The result tells only whether the handle is a file's: a null size pointer is skipped and still
// gives true.
bool GetFileSizeEx_entry(u32 handle, MappedPtr<be_u64> size) {
  const auto file = LookupObject<XFile>(handle);
  if (file && size) *size = file->entry()->size();
  return static_cast<bool>(file);
}

bool SetEndOfFile_entry(u32 handle) {
  const auto file = LookupObject<XFile>(handle);
  // The current position becomes the length, so the guest has to move there first: at position
  // 4096, a file of 10000 bytes is cut to 4096.
  return file && !status::Failed(file->SetLength(file->position()));
}

bool FlushFileBuffers_entry(u32 handle) {
  const auto file = LookupObject<XFile>(handle);
  return !file || !status::Failed(file->Flush());
}

// The file system would delete a folder with all it contains. These routines must not: programs
// call them to find out what there is to delete.
bool DeleteFileOrFolder(GuestPath path, bool is_folder) {
  const auto lock = thread::global_critical_region::Acquire();
  Entry* const entry = Resolve(path);
  // The order matters: Delete comes last because it is the only step that changes anything, and it
  // runs only for an entry of the requested kind without children. The lock covers the checks and
  // the deletion together.
  return entry && entry->is_directory() == is_folder && !entry->HasChildren() && entry->Delete();
}

bool DeleteFileA_entry(GuestPath path) {
  const bool deleted = DeleteFileOrFolder(path, false);
  if (!deleted) {
    QEL_LOG_NOISY_DEBUG(log::krnl, "qelcrt_DeleteFileA: FAILED '{}'", path.value());
  }
  return deleted;
}

bool RemoveDirectoryA_entry(GuestPath path) {
  const bool deleted = DeleteFileOrFolder(path, true);
  if (!deleted) QEL_LOG_DEBUG(log::krnl, "qelcrt_RemoveDirectoryA: FAILED '{}'", path.value());
  return deleted;
}

bool CloseHandle_entry(u32 handle) {
  // A program may close the result of a failed CreateFileA or FindFirstFileA. That gives false
  // without a lookup or a warning.
  if (handle == 0 || handle == kInvalid) return false;
  const X_STATUS result = system::kernel_state()->object_table()->ReleaseHandle(handle);
  if (!status::Failed(result)) return true;
  QEL_LOG_WARN(log::krnl, "qelcrt_CloseHandle: unknown handle {:#x}", handle);
  return false;
}
// A search handle is an ordinary file handle in the same table, so closing it needs nothing more.
// The alias supplies the name that the export macro builds.
constexpr auto& FindClose_entry = CloseHandle_entry;

// Fills the record from the next match of a search that BeginSearch has prepared. The data pointer
// must not be null; both callers check it.
bool FindNext(XFile& search, X_WIN32_FIND_DATAA* data) {
  std::string name;
  const Entry* const entry = search.NextMatch(&name);
  if (!entry) return false;
  *data = {.file = Describe(*entry)};
  // copy() adds no terminator. The assignment above has cleared the whole record, so stopping one
  // byte short leaves a zero at the end; names longer than 259 bytes are cut.
  name.copy(data->name, sizeof(data->name) - 1);
  return true;
}

u32 FindFirstFileA_entry(GuestPath path, MappedPtr<X_WIN32_FIND_DATAA> data) {
  const std::string_view text = path.value();
  // Without a separator find_last_of gives npos, and adding 1 wraps it to 0: the folder is empty
  // and the whole text is the pattern. In "d:\data\*.bin" the folder is "d:\data\" and the pattern
  // "*.bin".
  const std::size_t folder_size = text.find_last_of("\\/:") + 1;
  const std::string_view folder = text.substr(0, folder_size);
  const std::string_view pattern = text.substr(folder_size);
  FilePtr file;
  if (!data || status::Failed(OpenFile(folder, FileDisposition::kOpen, 0, &file, true))) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_FindFirstFileA: dir not found '{}'", folder);
    return kInvalid;
  }
  const auto search = MakeFileObject(std::move(file));
  search->BeginSearch(pattern);
  if (!FindNext(*search, data.host_address())) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_FindFirstFileA: no matches for '{}' in '{}'", pattern, folder);
    // The handle is open since MakeFileObject, but the guest gets kInvalid and could never close
    // it, so it is released here.
    search->ReleaseHandle();
    return kInvalid;
  }
  QEL_LOG_TRACE(log::krnl, "qelcrt_FindFirstFileA: '{}' first match='{}' handle={:#x}", text,
                data->name, search->handle());
  return search->handle();
}

bool FindNextFileA_entry(u32 handle, MappedPtr<X_WIN32_FIND_DATAA> data) {
  const auto search = LookupObject<XFile>(handle);
  return search && data && FindNext(*search, data.host_address());
}

bool CreateDirectoryA_entry(GuestPath path, u32 security_attributes) {
  return path && FileSystem().CreatePath(path.value(), filesystem::kAttributeDirectory);
}

bool MoveFileA_entry(GuestPath existing_path, GuestPath new_path) {
  // Held until the rename is done, so that the entry stays valid and the check of the destination
  // still applies.
  const auto lock = thread::global_critical_region::Acquire();
  Entry* const entry = Resolve(existing_path);
  if (!entry) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_MoveFileA: source not found '{}'", existing_path.value());
    return false;
  }
  // A file may be in its own way, when only the case of its name changes.
  const Entry* const in_the_way = Resolve(new_path);
  if (in_the_way && in_the_way != entry) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_MoveFileA: destination exists '{}'", new_path.value());
    return false;
  }
  // The guest's name is plain bytes and is converted to UTF-8 before it becomes a host path.
  const X_STATUS result = entry->Rename(to_path(string::utf8_from_bytes(new_path.value())));
  if (result != status::kSuccess) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_MoveFileA: rename failed '{}' -> '{}': {:#x}",
                  existing_path.value(), new_path.value(), result);
    return false;
  }
  QEL_LOG_TRACE(log::krnl, "qelcrt_MoveFileA: '{}' -> '{}'", existing_path.value(),
                new_path.value());
  return true;
}

bool SetFileAttributesA_entry(GuestPath path, u32 attributes) { return true; }

u32 GetFileAttributesA_entry(GuestPath path) {
  const auto lock = thread::global_critical_region::Acquire();
  const Entry* const entry = Resolve(path);
  if (!entry) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_GetFileAttributesA: not found '{}'", path.value());
    return kInvalid;
  }
  QEL_LOG_TRACE(log::krnl, "qelcrt_GetFileAttributesA: '{}' -> attrs={:#x}", path.value(),
                entry->attributes());
  return entry->attributes();
}

bool GetFileAttributesExA_entry(GuestPath path, u32 information_level,
                                MappedPtr<X_WIN32_FILE_ATTRIBUTE_DATA> data) {
  // Describe reads the entry while this lock is held. The information level is ignored: the one
  // record layout is used for any value.
  const auto lock = thread::global_critical_region::Acquire();
  const Entry* const entry = Resolve(path);
  if (!entry || !data) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_GetFileAttributesExA: not found '{}'", path.value());
    return false;
  }
  *data = Describe(*entry);
  return true;
}

bool SetFileTime_entry(u32 handle, u32 creation_time, u32 last_access_time, u32 last_write_time) {
  return true;
}

i32 CompareFileTime_entry(MappedPtr<X_FILETIME> first, MappedPtr<X_FILETIME> second) {
  if (!first || !second) return 0;
  const u64 a = *first;
  const u64 b = *second;
  // Gives 1, 0 or -1: times 5 and 3 give 1 - 0. The difference of the times themselves might not
  // fit the 32-bit result. A missing time compares as equal.
  return (a > b) - (a < b);
}

// Copies in blocks of 64 KiB until a read brings nothing, then lets WasAtEnd decide whether that
// was the end or an error. A file of 100000 bytes takes blocks of 65536 and 34464 bytes, and the
// third read at offset 100000 ends the loop with true.
bool CopyContent(File& from, File& to) {
  std::array<u8, 64 * 1024> buffer;
  for (u64 offset = 0;;) {
    const u64 size = from.entry()->size();
    u64 count = 0;
    if (status::Failed(from.ReadSync(buffer, offset, &count)) || count == 0) {
      return WasAtEnd(from.entry(), offset, size);
    }
    u64 written = 0;
    const X_STATUS result = to.WriteSync(std::span(buffer).first(count), offset, &written);
    // A short write also ends the copy, since the rest of the block would be missing from the
    // destination.
    if (status::Failed(result) || written < count) return false;
    offset += written;
  }
}

bool CopyFileA_entry(GuestPath existing_path, GuestPath new_path, u32 fail_if_exists) {
  FilePtr from;
  // The source is opened first, so a missing one ends the call before an existing destination
  // could be emptied.
  if (status::Failed(OpenFile(existing_path.value(), FileDisposition::kOpen,
                              filesystem::kAccessReadData, &from))) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_CopyFileA: failed to open source '{}'", existing_path.value());
    return false;
  }
  const auto disposition =
      fail_if_exists ? FileDisposition::kCreate : FileDisposition::kOverwriteIf;
  FilePtr to;
  // Opening a file to copy it over itself would empty it.
  if (Resolve(new_path) == from->entry() ||
      status::Failed(OpenFile(new_path.value(), disposition, filesystem::kAccessWriteData, &to))) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_CopyFileA: failed to open dest '{}'", new_path.value());
    return false;
  }
  const bool copied = CopyContent(*from, *to);
  QEL_LOG_TRACE(log::krnl, "qelcrt_CopyFileA: '{}' -> '{}' {}", existing_path.value(),
                new_path.value(), copied ? "OK" : "FAILED");
  return copied;
}

u32 GetFileType_entry(u32 handle) {
  enum Type : u32 { kUnknown, kDisk };
  // Any handle of a file object counts as a disk file, including one that belongs to a search.
  return LookupObject<XFile>(handle) ? kDisk : kUnknown;
}

bool GetDiskFreeSpaceExA_entry(GuestPath path, MappedPtr<be_u64> free_to_caller,
                               MappedPtr<be_u64> total, MappedPtr<be_u64> free) {
  const auto lock = thread::global_critical_region::Acquire();
  const Entry* const entry = Resolve(path);
  if (!entry) {
    QEL_LOG_DEBUG(log::krnl, "qelcrt_GetDiskFreeSpaceExA: path not found '{}'", path.value());
    return false;
  }
  const filesystem::Device& device = *entry->device();
  // Widened before the multiplication, so that the products are computed in 64 bits. With 32
  // sectors of 512 bytes a cluster has 16384 bytes, and 1000 free clusters give 16384000 bytes,
  // logged as 15MB.
  const u64 cluster = u64{device.sectors_per_allocation_unit()} * device.bytes_per_sector();
  const u64 free_bytes = cluster * device.available_allocation_units();
  const u64 total_bytes = cluster * device.total_allocation_units();
  // There is no quota per caller, so this and the overall free space are the same number. Each
  // output is optional.
  if (free_to_caller) *free_to_caller = free_bytes;
  if (total) *total = total_bytes;
  if (free) *free = free_bytes;
  QEL_LOG_TRACE(log::krnl, "qelcrt_GetDiskFreeSpaceExA: '{}' total={}MB free={}MB", path.value(),
                total_bytes >> 20, free_bytes >> 20);
  return true;
}

}  // namespace

// Both exports call the same name_entry function: one stands in for the routine compiled into the
// game, the other is the system library's export.
#define QEL_EXPORT_TWICE(name) \
  QELCRT_EXPORT(name)          \
  QEL_EXPORT(name)

// A new routine needs a name_entry function above and a line here. Those after CopyFileA are
// exported in one of the two ways only.
QEL_EXPORT_TWICE(CreateFileA)
QEL_EXPORT_TWICE(ReadFile)
QEL_EXPORT_TWICE(WriteFile)
QEL_EXPORT_TWICE(SetFilePointer)
QEL_EXPORT_TWICE(SetFilePointerEx)
QEL_EXPORT_TWICE(GetFileSize)
QEL_EXPORT_TWICE(GetFileSizeEx)
QEL_EXPORT_TWICE(SetEndOfFile)
QEL_EXPORT_TWICE(FlushFileBuffers)
QEL_EXPORT_TWICE(DeleteFileA)
QEL_EXPORT_TWICE(CloseHandle)
QEL_EXPORT_TWICE(FindFirstFileA)
QEL_EXPORT_TWICE(FindNextFileA)
QEL_EXPORT_TWICE(CreateDirectoryA)
QEL_EXPORT_TWICE(MoveFileA)
QEL_EXPORT_TWICE(SetFileAttributesA)
QEL_EXPORT_TWICE(GetFileAttributesA)
QEL_EXPORT_TWICE(GetFileAttributesExA)
QEL_EXPORT_TWICE(SetFileTime)
QEL_EXPORT_TWICE(CompareFileTime)
QEL_EXPORT_TWICE(CopyFileA)
QELCRT_EXPORT(FindClose)
QELCRT_EXPORT(RemoveDirectoryA)
QELCRT_EXPORT(GetFileType)
QEL_EXPORT(GetDiskFreeSpaceExA)

}  // namespace qel::kernel::crt
