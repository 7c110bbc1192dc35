/*
 * Answers guest queries about files and volumes, and applies changes such as renaming, resizing,
 * seeking and marking for deletion. The exports that take a handle look up the file, wrap the
 * guest's buffer together with its length, and call a function that switches on the requested
 * kind. That function names the record type, and the buffer rejects it if too short. The result
 * goes both to the caller and into the status block, for queries with the number of bytes stored.
 * The query by path has neither buffer length nor status block and writes its record directly.
 */
#include <qel/filesystem/vfs.h>
#include <qel/path.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/string/utf8.h>
#include <qel/system/xfile.h>
#include <qel/system/xiocompletion.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <string>

#include "kernel/xboxkrnl/files.h"

// Queries and changes of file and volume information.

namespace qel::kernel::xboxkrnl {
namespace {

using filesystem::Entry;
using system::XFile;

// The guest passes these as plain numbers. The fixed underlying type makes any u32 a valid value,
// and the switches send those they don't handle to their default case.
enum class FileInformation : u32 {
  kBasic = 4,
  kStandard = 5,
  kInternal = 6,
  kRename = 10,
  kDisposition = 13,
  kPosition = 14,
  kAlignment = 17,
  kAllocation = 19,
  kEndOfFile = 20,
  kCompletion = 30,
  kNetworkOpen = 34,
};

// Guest code reads these records by offset, so the order and size of the fields must not change.
// Four times of 8 bytes and two words make the 40 bytes asserted below.
struct X_FILE_BASIC_INFORMATION {
  be_u64 creation_time;
  be_u64 last_access_time;
  be_u64 last_write_time;
  be_u64 change_time;
  be_u32 attributes;
  be_u32 unknown_24;
};
static_assert(sizeof(X_FILE_BASIC_INFORMATION) == 40);

struct X_FILE_STANDARD_INFORMATION {
  be_u64 allocation_size;
  be_u64 end_of_file;
  be_u32 link_count;
  u8 delete_pending;
  u8 directory;
  u8 unknown_16[2];
};
static_assert(sizeof(X_FILE_STANDARD_INFORMATION) == 24);

// Holds the fields of both the basic and the standard record that come from the entry's times,
// sizes and attributes, so Describe fills this one and the others are copied from it.
struct X_FILE_NETWORK_OPEN_INFORMATION {
  be_u64 creation_time;
  be_u64 last_access_time;
  be_u64 last_write_time;
  be_u64 change_time;
  be_u64 allocation_size;
  be_u64 end_of_file;
  be_u32 attributes;
  be_u32 unknown_34;
};
static_assert(sizeof(X_FILE_NETWORK_OPEN_INFORMATION) == 56);

// The name is a string descriptor within the record. Its characters lie elsewhere in guest memory
// and don't count towards the 16 bytes.
struct X_FILE_RENAME_INFORMATION {
  u8 replace_existing;
  u8 unknown_01[3];
  be_u32 root_directory;
  X_ANSI_STRING name;
};
static_assert(sizeof(X_FILE_RENAME_INFORMATION) == 16);

struct X_FILE_COMPLETION_INFORMATION {
  be_u32 port;
  be_u32 key;
};

// The guest's buffer for a record. Every access names a record type and checks the buffer's length.
class InformationBuffer {
 public:
  // A null buffer gets the length 0, which is too short for every record. The later length checks
  // therefore cover null as well.
  InformationBuffer(MappedPtr<void> data, u32 length)
      : data_(data.host_address()), length_(data ? length : 0) {}

  // For the guest to read.
  template <typename T>
  X_STATUS Store(const T& information, u32* stored_size) const {
    // A longer buffer is fine: for a 24-byte record in a buffer of 100 bytes, the first 24 are
    // written. When it is too short, neither the buffer nor `stored_size` is touched.
    if (length_ < sizeof(T)) return status::kInfoLengthMismatch;
    *static_cast<T*>(data_) = information;
    *stored_size = sizeof(T);
    return status::kSuccess;
  }

  // Reads the record and returns the status of `use(record)`.
  template <typename T, typename Use>
  X_STATUS Load(Use use) const {
    // `use` doesn't run unless the whole record fits, so callers can read all its fields.
    // Parameters of type u64 convert the value from guest byte order on the way in.
    return length_ < sizeof(T) ? status::kInfoLengthMismatch : use(*static_cast<const T*>(data_));
  }

 private:
  void* const data_;
  const u32 length_;
};

// Entries supply no separate change time here, so the write time serves for both. The field left
// out of the initializer becomes 0.
X_FILE_NETWORK_OPEN_INFORMATION Describe(const Entry& entry) {
  return {.creation_time = entry.create_timestamp(),
          .last_access_time = entry.access_timestamp(),
          .last_write_time = entry.write_timestamp(),
          .change_time = entry.write_timestamp(),
          .allocation_size = entry.allocation_size(),
          .end_of_file = entry.size(),
          .attributes = entry.attributes()};
}

X_STATUS QueryInformation(XFile& file, FileInformation kind, const InformationBuffer& buffer,
                          u32* stored_size) {
  const Entry& entry = *file.entry();
  // Taken once, so the kinds below that share these values report them from the same reading.
  const X_FILE_NETWORK_OPEN_INFORMATION all = Describe(entry);
  switch (kind) {
    case FileInformation::kBasic:
      return buffer.Store(
          X_FILE_BASIC_INFORMATION{all.creation_time, all.last_access_time, all.last_write_time,
                                   all.change_time, all.attributes},
          stored_size);
    // The link count is a constant 1.
    case FileInformation::kStandard:
      return buffer.Store(
          X_FILE_STANDARD_INFORMATION{all.allocation_size, all.end_of_file, 1,
                                      entry.delete_on_close(), entry.is_directory()},
          stored_size);
    case FileInformation::kInternal:
      // A number that no other file has.
      return buffer.Store(be_u64(reinterpret_cast<u64>(&entry)), stored_size);
    case FileInformation::kPosition:
      return buffer.Store(be_u64(file.position()), stored_size);
    case FileInformation::kAlignment:
      // An alignment of 0 asks nothing special of the guest's buffers.
      return buffer.Store(be_u32(0), stored_size);
    case FileInformation::kNetworkOpen:
      return buffer.Store(all, stored_size);
    default:
      return status::kInvalidInfoClass;
  }
}

// Times and attributes of 0 stay as they are.
X_STATUS SetBasicInformation(Entry* entry, const X_FILE_BASIC_INFORMATION& information) {
  // All bits set also means "leave it", but for times alone: attributes are 32 bits wide, so
  // 0xFFFFFFFF widens to 0x00000000FFFFFFFF and doesn't match.
  constexpr u64 kKeep = 0xFFFFFFFFFFFFFFFF;
  // Yields true if the value is to be kept, without calling the setter, and otherwise whatever the
  // setter returns.
  const auto set = [entry](bool (Entry::*setter)(u64), u64 value) {
    return value == 0 || value == kKeep || (entry->*setter)(value);
  };
  // The chain stops at the first setter that fails. Values set before it remain, and the caller
  // gets "access denied". The record's change time is not used.
  const bool changed = set(&Entry::SetCreateTimestamp, information.creation_time) &&
                       set(&Entry::SetAccessTimestamp, information.last_access_time) &&
                       set(&Entry::SetWriteTimestamp, information.last_write_time) &&
                       set(&Entry::SetAttributes, information.attributes);
  return changed ? status::kSuccess : status::kAccessDenied;
}

// A bare name stays in the file's folder.
X_STATUS Rename(Entry* entry, const X_FILE_RENAME_INFORMATION& information) {
  const std::string name = string::utf8_from_bytes(ObjectName(&information.name));
  // Held until the function returns, so the root's entry can be used below.
  const auto root = LookupObject<XFile>(information.root_directory);
  // Until the file is renamed, because another thread may be renaming its folder.
  const auto lock = thread::global_critical_region::Acquire();
  // For a file in \save, the name b.bin gives \save\b.bin. A name with a backslash leaves the
  // folder null and is taken as a whole path.
  const Entry* folder = name.find('\\') == name.npos ? entry->parent() : nullptr;
  // A root takes precedence over both cases, and the name is then relative to it even if it
  // contains backslashes.
  if (root) folder = root->entry();
  const std::string path =
      folder ? string::utf8_join_paths(folder->absolute_path(), name, '\\') : name;
  return entry->Rename(to_path(path), information.replace_existing != 0);
}

X_STATUS SetInformation(XFile& file, FileInformation kind, const InformationBuffer& buffer) {
  Entry* const entry = file.entry();
  switch (kind) {
    case FileInformation::kBasic:
      return buffer.Load<X_FILE_BASIC_INFORMATION>(
          [&](const auto& information) { return SetBasicInformation(entry, information); });
    case FileInformation::kRename:
      return buffer.Load<X_FILE_RENAME_INFORMATION>(
          [&](const auto& information) { return Rename(entry, information); });
    case FileInformation::kDisposition:
      return buffer.Load<u8>([&](u8 remove) {
        // Marking goes through a function that can refuse with a status of its own. Taking the
        // mark back is a plain assignment and succeeds.
        if (remove) return MarkForDeletion(entry);
        entry->set_delete_on_close(false);
        return status::kSuccess;
      });
    case FileInformation::kPosition:
      // Moves the file's stored position, the same one that a query of this kind returns.
      return buffer.Load<be_u64>([&](u64 position) {
        file.set_position(position);
        return status::kSuccess;
      });
    case FileInformation::kAllocation:
      // The host allocates space as a file grows, so only a smaller size has an effect.
      return buffer.Load<be_u64>(
          [&](u64 size) { return size < entry->size() ? file.SetLength(size) : status::kSuccess; });
    case FileInformation::kEndOfFile:
      // Here a size above the current one is passed on too, whereas the allocation case ignores
      // it.
      return buffer.Load<be_u64>([&](u64 size) { return file.SetLength(size); });
    case FileInformation::kCompletion:
      return buffer.Load<X_FILE_COMPLETION_INFORMATION>([&](const auto& information) {
        // The file takes over this reference to the port, and the key is registered with it. An
        // unknown handle leaves the file's earlier registrations alone.
        auto port = LookupObject<system::XIOCompletion>(information.port);
        if (!port) return status::kInvalidHandle;
        file.RegisterIOCompletionPort(information.key, std::move(port));
        return status::kSuccess;
      });
    default:
      return status::kInvalidInfoClass;
  }
}

enum class VolumeInformation : u32 { kVolume = 1, kSize = 3, kDevice = 4, kAttribute = 5 };

struct X_FILE_FS_VOLUME_INFORMATION {
  be_u64 creation_time;
  be_u32 serial_number;
  be_u32 label_length;
  u8 supports_objects;
  char label[7];
};
static_assert(sizeof(X_FILE_FS_VOLUME_INFORMATION) == 24);

// The capacity in bytes is the product of units, sectors per unit and bytes per sector: 10 units
// of 32 sectors with 512 bytes make 163840.
struct X_FILE_FS_SIZE_INFORMATION {
  be_u64 total_allocation_units;
  be_u64 available_allocation_units;
  be_u32 sectors_per_allocation_unit;
  be_u32 bytes_per_sector;
};
static_assert(sizeof(X_FILE_FS_SIZE_INFORMATION) == 24);

struct X_FILE_FS_DEVICE_INFORMATION {
  be_u32 type;
  be_u32 characteristics;
};

// The name has room for four characters and no terminator, so a reader has to go by `name_length`.
struct X_FILE_FS_ATTRIBUTE_INFORMATION {
  be_u32 attributes;
  be_u32 component_name_max_length;
  be_u32 name_length;
  char name[4];
};
static_assert(sizeof(X_FILE_FS_ATTRIBUTE_INFORMATION) == 16);

X_STATUS QueryVolume(const filesystem::Device& device, VolumeInformation kind,
                     const InformationBuffer& buffer, u32* stored_size) {
  constexpr u32 kDisk = 7;
  switch (kind) {
    case VolumeInformation::kVolume:
      // All fields are zero, which tells the guest that the volume has no label.
      return buffer.Store(X_FILE_FS_VOLUME_INFORMATION{}, stored_size);
    case VolumeInformation::kSize:
      return buffer.Store(X_FILE_FS_SIZE_INFORMATION{device.total_allocation_units(),
                                                     device.available_allocation_units(),
                                                     device.sectors_per_allocation_unit(),
                                                     device.bytes_per_sector()},
                          stored_size);
    case VolumeInformation::kDevice:
      return buffer.Store(X_FILE_FS_DEVICE_INFORMATION{kDisk}, stored_size);
    case VolumeInformation::kAttribute: {
      X_FILE_FS_ATTRIBUTE_INFORMATION information = {device.attributes(),
                                                     device.component_name_max_length()};
      // Cut to the field's size, as copying a longer name would run past the record. A name of six
      // characters is stored as its first four with a length of 4, and a shorter one leaves zeros
      // behind it.
      const std::string_view name =
          std::string_view(device.name()).substr(0, sizeof(information.name));
      std::ranges::copy(name, information.name);
      information.name_length = static_cast<u32>(name.size());
      return buffer.Store(information, stored_size);
    }
    default:
      return status::kInvalidInfoClass;
  }
}

}  // namespace

X_STATUS NtQueryInformationFile_entry(u32 file_handle, MappedPtr<X_IO_STATUS_BLOCK> io_status,
                                      MappedPtr<void> information, u32 length,
                                      FileInformation kind) {
  const auto file = LookupObject<XFile>(file_handle);
  if (!file) return status::kInvalidHandle;
  // Stays 0 unless a record is stored, so a failed query reports no bytes.
  u32 stored_size = 0;
  const X_STATUS result = QueryInformation(*file, kind, {information, length}, &stored_size);
  // Reached on failure as well. An unknown handle has already returned above and leaves the status
  // block unwritten.
  StoreStatus(io_status.host_address(), result, stored_size);
  return result;
}
QEL_EXPORT(NtQueryInformationFile)

X_STATUS NtSetInformationFile_entry(u32 file_handle, MappedPtr<X_IO_STATUS_BLOCK> io_status,
                                    MappedPtr<void> information, u32 length, FileInformation kind) {
  const auto file = LookupObject<XFile>(file_handle);
  if (!file) return status::kInvalidHandle;
  const X_STATUS result = SetInformation(*file, kind, {information, length});
  // A change stores nothing in the guest's buffer, hence the 0.
  StoreStatus(io_status.host_address(), result, 0);
  return result;
}
QEL_EXPORT(NtSetInformationFile)

X_STATUS NtQueryFullAttributesFile_entry(MappedPtr<X_OBJECT_ATTRIBUTES> attributes,
                                         MappedPtr<X_FILE_NETWORK_OPEN_INFORMATION> out) {
  // With a root the path is resolved from its entry, otherwise from the top of the file system.
  const auto root = LookupObject<XFile>(attributes->root_directory);
  const std::string_view path = ObjectName(attributes.host_address());
  // As long as the entry is used: another thread may be closing the save package that owns it.
  const auto lock = thread::global_critical_region::Acquire();
  Entry* const entry = root ? root->entry()->ResolvePath(path)
                            : system::kernel_state()->file_system()->ResolvePath(path);
  // The entry is updated before it is described. If that fails, the guest is told that there is no
  // such file.
  if (!entry || !entry->update()) return status::kNoSuchFile;
  *out = Describe(*entry);
  return status::kSuccess;
}
QEL_EXPORT(NtQueryFullAttributesFile)

X_STATUS NtQueryVolumeInformationFile_entry(u32 file_handle, MappedPtr<X_IO_STATUS_BLOCK> io_status,
                                            MappedPtr<void> information, u32 length,
                                            VolumeInformation kind) {
  const auto file = LookupObject<XFile>(file_handle);
  if (!file) return status::kInvalidHandle;
  u32 stored_size = 0;
  // The file serves just to find its device, so any open file on a volume gives the same answer.
  const X_STATUS result =
      QueryVolume(*file->entry()->device(), kind, {information, length}, &stored_size);
  StoreStatus(io_status.host_address(), result, stored_size);
  return result;
}
QEL_EXPORT(NtQueryVolumeInformationFile)

}  // namespace qel::kernel::xboxkrnl
