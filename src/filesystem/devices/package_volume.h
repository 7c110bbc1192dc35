#pragma once

#include <qel/filesystem/device.h>
#include <qel/filesystem/devices/package_header.h>

#include <memory>

#include "filesystem/devices/package_files.h"

namespace qel::filesystem {

// Both build the tree of a package's volume and return its root, or null after logging why the
// volume cannot be read. The entries keep a reference to `files`.
std::unique_ptr<Entry> ReadStfsVolume(Device* device, const StfsHeader& header,
                                      const PackageFiles& files);
std::unique_ptr<Entry> ReadSvodVolume(Device* device, const StfsHeader& header,
                                      const PackageFiles& files);

}  // namespace qel::filesystem
