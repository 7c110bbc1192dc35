#include "filesystem/devices/gdfx_tree.h"

#include <qel/filesystem/device.h>
#include <qel/logging.h>
#include <qel/string/utf8.h>

#include <array>
#include <cstring>
#include <optional>
#include <unordered_set>
#include <vector>

#include "filesystem/devices/image_entry.h"

namespace qel::filesystem {

namespace {

constexpr std::size_t kRecordHeadSize = 14;

// In a damaged image records and folders may form circles. Each is therefore read only once.
class TreeReader {
 public:
  explicit TreeReader(const GdfxSource& source) : source_(source) {}

  // The records of a folder form a binary tree, sorted by name. Only folders recurse: a sound
  // folder may be one chain of thousands of records.
  bool ReadFolder(u32 block, Entry* folder, int depth) {
    if (depth > kMaxFolderDepth || !folders_read_.insert(block).second) {
      QEL_LOG_WARN(log::fs, "The folder '{}' of a damaged image is left empty", folder->path());
      folder->device()->MarkDamaged();
      return true;
    }
    std::unordered_set<u16> records_read;
    std::vector<Node> path;  // The nodes whose left subtree is being read.
    std::optional<u16> next = 0;
    while (next || !path.empty()) {
      if (!next) {
        const Node node = std::move(path.back());
        path.pop_back();
        if (!AddEntry(node.record, folder, depth)) return false;
        next = node.right;
      } else if (!records_read.insert(*next).second) {
        next.reset();
      } else {
        std::optional<Node> node = ReadNode(block, *next);
        if (!node) return false;
        next = node->left;
        if (!node->is_empty_slot) path.push_back(std::move(*node));
      }
    }
    return true;
  }

 private:
  struct Node {
    std::optional<u16> left;
    std::optional<u16> right;
    bool is_empty_slot = false;
    GdfxRecord record = {};
  };

  // Places are in units of four bytes.
  std::optional<Node> ReadNode(u32 block, u16 place) {
    std::array<u8, kRecordHeadSize + 255> bytes;
    const std::size_t size = source_.read(block, place * 4u, bytes);
    if (size >= kRecordHeadSize) {
      u16 subtrees[2];
      std::memcpy(subtrees, &bytes[0], sizeof(subtrees));
      // An empty folder may consist of padding.
      if (subtrees[0] == kPadding && subtrees[1] == kPadding) return Node{.is_empty_slot = true};
      const std::size_t name_length = bytes[13];
      if (size >= kRecordHeadSize + name_length) {
        Node node{ReadPlace(subtrees[0]), ReadPlace(subtrees[1])};
        std::memcpy(&node.record.block, &bytes[4], 4);
        std::memcpy(&node.record.length, &bytes[8], 4);
        node.record.attributes = bytes[12];
        node.record.name = string::utf8_from_bytes(
            {reinterpret_cast<const char*>(&bytes[kRecordHeadSize]), name_length});
        return node;
      }
    }
    source_.report_unreadable(block, place * 4u, size >= kRecordHeadSize);
    return std::nullopt;
  }

  static std::optional<u16> ReadPlace(u16 place) {
    if (place == 0 || place == kPadding) return std::nullopt;
    return place;
  }

  bool AddEntry(const GdfxRecord& record, Entry* folder, int depth) {
    if (!is_entry_name(record.name)) {
      QEL_LOG_WARN(log::fs, "A file with an impossible name in '{}' is left out", folder->path());
      folder->device()->MarkDamaged();
      return true;
    }
    Entry* entry = folder->AddChild(source_.make_entry(folder, record));
    if (!entry->is_directory() || record.length == 0) return true;
    return ReadFolder(record.block, entry, depth + 1);
  }

  static constexpr u16 kPadding = 0xFFFF;

  const GdfxSource& source_;
  std::unordered_set<u32> folders_read_;
};

}  // namespace

bool ReadGdfxTree(const GdfxSource& source, u32 block, Entry* root) {
  return TreeReader(source).ReadFolder(block, root, 0);
}

}  // namespace qel::filesystem
