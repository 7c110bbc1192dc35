#include "xdvdfs.h"

#include <glib.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <unordered_set>

#include "error.h"
#include "text.h"

namespace orrun {
namespace {

static_assert(std::endian::native == std::endian::little, "records are read as they are stored");

// In the order of trial.
constexpr std::uint64_t kPartitionBases[] = {0, 0x0FD90000, 0x02080000, 0x18300000};
constexpr std::uint64_t kVolumeHeaderOffset = 0x10000;
constexpr std::string_view kVolumeMagic = "MICROSOFT*XBOX*MEDIA";
constexpr int kMaxDepth = 64;
// Linux takes no longer ones. Without a limit, every file in deeply nested folders with long names
// would add tens of kilobytes to the list.
constexpr std::size_t kMaxPathBytes = 4096;
// Of all paths together; real discs need a few megabytes. The records of a directory may overlap,
// so that it lists a file with a long path every four bytes.
constexpr std::size_t kMaxListedBytes = 64 << 20;

struct VolumeHeader {
  char magic[kVolumeMagic.size()];
  std::uint32_t root_sector;
  std::uint32_t root_size;
};

// A node of a directory's binary tree. The name follows it.
struct [[gnu::packed]] DirectoryRecord {
  static constexpr std::size_t kOffsetUnit = 4;

  std::uint16_t left;  // 0: none
  std::uint16_t right;
  std::uint32_t sector;
  std::uint32_t size;
  std::uint8_t attributes;
  std::uint8_t name_length;

  bool is_empty_slot() const { return left == 0xFFFF && right == 0xFFFF; }
  bool is_directory() const { return attributes & 0x10; }
};

// No record can reach further into a directory, whatever size the directory claims.
constexpr std::size_t kMaxDirectoryBytes =
    0xFFFF * DirectoryRecord::kOffsetUnit + sizeof(DirectoryRecord) + 0xFF;

std::string latin1_to_utf8(std::string_view name) {
  std::string text;
  for (const unsigned char code_point : name) {
    char bytes[6];
    text.append(bytes, g_unichar_to_utf8(code_point, bytes));
  }
  return text;
}

class VolumeWalker {
 public:
  VolumeWalker(File& image, const XdvdfsVolume& volume, std::vector<DiscEntry>& entries)
      : image_(image), volume_(volume), entries_(entries), unread_bytes_(image.size()) {}

  void walk_xdvdfs_directory(std::uint32_t sector, std::uint32_t size, const std::string& prefix,
                             int depth) {
    // Reading each directory once keeps cycles and shared subtrees from multiplying the work.
    if (size == 0 || depth > kMaxDepth || prefix.size() > kMaxPathBytes ||
        !visited_sectors_.insert(sector).second) {
      return;
    }
    const std::string directory = read_directory(sector, size);
    std::unordered_set<std::size_t> visited;
    std::vector<std::size_t> pending = {0};
    while (!pending.empty()) {
      const std::size_t offset = pending.back();
      pending.pop_back();
      DirectoryRecord record;
      if (!visited.insert(offset).second || offset + sizeof(record) > directory.size()) continue;
      std::memcpy(&record, directory.data() + offset, sizeof(record));
      if (record.is_empty_slot()) continue;

      std::string_view name =
          std::string_view(directory).substr(offset + sizeof(record), record.name_length);
      if (name.size() < record.name_length) name = {};
      const std::string path = prefix + latin1_to_utf8(name);
      if (record.is_directory()) {
        walk_xdvdfs_directory(record.sector, record.size, path + '/', depth + 1);
      } else {
        listed_bytes_ += path.size();
        if (listed_bytes_ > kMaxListedBytes) throw Error("The disc image lists too many files.");
        entries_.push_back({path, record.sector, record.size});
      }
      if (record.left) pending.push_back(record.left * DirectoryRecord::kOffsetUnit);
      if (record.right) pending.push_back(record.right * DirectoryRecord::kOffsetUnit);
    }
  }

 private:
  std::string read_directory(std::uint32_t sector, std::uint32_t size) {
    image_.seek(volume_.offset_of(sector));
    return with_error_prefix("Could not read the disc directory: ", [&] {
      if (volume_.offset_of(sector) + size > image_.size()) {
        throw Error("It extends past the end of the image");
      }
      std::string bytes(std::min<std::size_t>(size, kMaxDirectoryBytes), '\0');
      if (bytes.size() > unread_bytes_) return std::string();
      unread_bytes_ -= bytes.size();
      image_.read_exactly(bytes);
      return bytes;
    });
  }

  File& image_;
  const XdvdfsVolume& volume_;
  std::vector<DiscEntry>& entries_;
  std::unordered_set<std::uint32_t> visited_sectors_;
  std::size_t listed_bytes_ = 0;
  // Directories that do not overlap are together no larger than the image. Those that do could list
  // the same records again and again.
  std::uint64_t unread_bytes_;
};

// The one plain name that `piece` amounts to when "\" is a separator too; empty if there is none.
std::string_view plain_name(std::string_view piece) {
  const bool has_drive = piece.size() >= 2 && g_ascii_isalpha(piece[0]) && piece[1] == ':';
  if (has_drive || piece.contains('\0')) return {};
  const std::string_view name = take_until(piece, '\\');
  while (!piece.empty()) {
    const std::string_view component = take_until(piece, '\\');
    if (!component.empty() && component != ".") return {};
  }
  return name == "." || name == ".." ? std::string_view() : name;
}

}  // namespace

XdvdfsVolume find_xdvdfs_volume(File& image) {
  for (const std::uint64_t base : kPartitionBases) {
    VolumeHeader header;
    try {
      image.seek(base + kVolumeHeaderOffset);
      image.read_exactly({reinterpret_cast<char*>(&header), sizeof(header)});
    } catch (const Error&) {
      continue;
    }
    if (std::ranges::equal(header.magic, kVolumeMagic)) {
      return {base, header.root_sector, header.root_size};
    }
  }
  throw Error("This is not an Xbox 360 disc image (no XDVDFS volume found).");
}

std::vector<DiscEntry> list_disc_files(File& image, const XdvdfsVolume& volume) {
  std::vector<DiscEntry> entries;
  VolumeWalker(image, volume, entries)
      .walk_xdvdfs_directory(volume.root_sector, volume.root_size, "", 0);
  std::ranges::sort(entries, {}, &DiscEntry::path);
  return entries;
}

fs::path safe_disc_path(const fs::path& destination, std::string_view disc_path) {
  fs::path path = destination;
  std::string_view rest = disc_path;
  for (auto pieces = std::ranges::count(disc_path, '/') + 1; pieces > 0; --pieces) {
    const std::string_view name = plain_name(take_until(rest, '/'));
    if (name.empty()) throw Error("Unsafe file name on the disc: " + to_valid_utf8(disc_path));
    path /= name;
  }
  return path;
}

}  // namespace orrun
