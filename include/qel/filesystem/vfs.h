#pragma once

#include <qel/cvar.h>
#include <qel/filesystem/device.h>
#include <qel/filesystem/entry.h>
#include <qel/filesystem/file.h>
#include <qel/types.h>

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

QEL_DECLARE_FLAG(bool, allow_game_relative_writes);

namespace qel::filesystem {

// What an open does with an entry that exists and with one that does not.
enum class FileDisposition : u32 {
  kSupersede = 0,    // replace / create
  kOpen = 1,         // open / fail
  kCreate = 2,       // fail / create
  kOpenIf = 3,       // open / create
  kOverwrite = 4,    // empty / fail
  kOverwriteIf = 5,  // empty / create
};

// What an open did.
enum class FileAction : u32 {
  kSuperseded = 0,
  kOpened = 1,
  kCreated = 2,
  kOverwritten = 3,
  kExists = 4,
  kDoesNotExist = 5,
};

// The guest's file namespace: devices mounted at paths such as "\Device\Harddisk0\Partition1", and
// symbolic links such as "game:", which replace the beginning of a path. If several devices or
// links match, the one registered first is used.
//
// Any thread may call it. The global critical region guards the tables and the trees of all
// devices.
class VirtualFileSystem {
 public:
  VirtualFileSystem();
  ~VirtualFileSystem();
  VirtualFileSystem(const VirtualFileSystem&) = delete;
  VirtualFileSystem& operator=(const VirtualFileSystem&) = delete;

  // Mounts an initialised device.
  bool RegisterDevice(std::unique_ptr<Device> device);
  // Unmounts a device. It is destroyed now or with the last file that is open on it.
  bool UnregisterDevice(std::string_view mount_path);

  // An existing link keeps its target.
  bool RegisterSymbolicLink(std::string_view link, std::string_view target);
  bool UnregisterSymbolicLink(std::string_view link);
  // The target of the link at the beginning of `path`.
  bool FindSymbolicLink(std::string_view path, std::string& target) const;

  Entry* ResolvePath(std::string_view path);
  // Creates an entry, and the folders above it that are missing.
  Entry* CreatePath(std::string_view path, u32 attributes);
  bool DeletePath(std::string_view path);

  // Opens a file or folder as the disposition says. With a root entry the path starts there.
  // `is_directory` says what to create; `is_non_directory` refuses to open a folder.
  [[nodiscard]] X_STATUS OpenFile(Entry* root_entry, std::string_view path,
                                  FileDisposition disposition, u32 desired_access,
                                  bool is_directory, bool is_non_directory, File** out_file,
                                  FileAction* out_action);

 private:
  using SymbolicLink = std::pair<std::string, std::string>;

  const SymbolicLink* FindLink(std::string_view path) const;
  bool ResolveSymbolicLink(std::string_view path, std::string& result) const;

  std::vector<std::shared_ptr<Device>> devices_;
  std::vector<SymbolicLink> symlinks_;
};

}  // namespace qel::filesystem
