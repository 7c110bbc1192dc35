#include <qel/filesystem/host_file.h>

namespace qel::filesystem {

FILE* OpenFile(const std::filesystem::path& path, const char* mode) {
  return std::fopen(path.c_str(), mode);
}

}  // namespace qel::filesystem
