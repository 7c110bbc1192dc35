#pragma once

#include <qel/filesystem/device.h>
#include <qel/filesystem/devices/package_header.h>

#include <memory>

#include "filesystem/devices/package_files.h"

namespace qel::filesystem {

// Each builds the tree of a package's volume and gives its root, or null, with a line in the log,
// when the volume cannot be read. The entries keep pointing to the files.
std::unique_ptr<Entry> ReadStfsVolume(Device* device, const StfsHeader& header,
                                      const PackageFiles& files);
std::unique_ptr<Entry> ReadSvodVolume(Device* device, const StfsHeader& header,
                                      const PackageFiles& files);

}  // namespace qel::filesystem
