#pragma once

#include <qel/filesystem/device.h>
#include <qel/filesystem/file.h>

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qel::test {

// Reads the file from an offset on, in pieces of an odd size. Returns nothing when the path does
// not exist.
inline std::optional<std::string> ReadFile(filesystem::Device& device, std::string_view path,
                                           u64 offset = 0) {
  filesystem::Entry* entry = device.ResolvePath(path);
  filesystem::File* file = nullptr;
  if (!entry || entry->Open(filesystem::kAccessReadData, &file) != status::kSuccess) return {};
  std::string content;
  std::vector<u8> piece(100'003);
  u64 count = 0;
  while (file->ReadSync(piece, offset + content.size(), &count) == status::kSuccess) {
    content.append(piece.begin(), piece.begin() + count);
  }
  file->Destroy();
  return content;
}

// The paths of all entries, each folder before its content.
inline std::vector<std::string> ListPaths(filesystem::Entry& folder) {
  std::vector<std::string> paths;
  for (const auto& child : folder.children()) {
    paths.push_back(child->path());
    std::ranges::copy(ListPaths(*child), std::back_inserter(paths));
  }
  return paths;
}

inline void ReadAllFiles(filesystem::Device& device) {
  for (const std::string& path : ListPaths(*device.ResolvePath(""))) ReadFile(device, path);
}

// Content that differs everywhere, so that a block in the wrong place shows.
inline std::string Pattern(std::size_t size) {
  std::string text;
  text.reserve(size + 8);
  for (u64 state = size; text.size() < size;) {
    state = state * 6364136223846793005u + 1442695040888963407u;
    text.append(reinterpret_cast<const char*>(&state), sizeof(state));
  }
  text.resize(size);
  return text;
}

}  // namespace qel::test
