#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace qel::codegen {

// Names of files in a module's output folder.
struct OutputChanges {
  std::vector<std::string> written;
  std::vector<std::string> unchanged;
  std::vector<std::string> deleted;
};

// Collects a module's generated files in memory and writes them together, so that a run that fails
// earlier changes nothing.
class OutputFolder {
 public:
  OutputFolder(std::filesystem::path folder, std::string project_name)
      : folder_(std::move(folder)), project_name_(std::move(project_name)) {}

  const std::filesystem::path& path() const { return folder_; }

  // An empty text creates no file.
  void Add(std::string name, std::string content);

  // Writes the files that differ from those on the disk and deletes generated files that were not
  // added. Before the first change the folder's stamp goes, so that whatever interrupts the rest,
  // the next run writes the module again. False when a file could not be written; the others are.
  bool Flush(OutputChanges& changes);

 private:
  struct File {
    std::string name;
    std::string content;
  };

  void DeleteStaleFiles(OutputChanges& changes) const;

  const std::filesystem::path folder_;
  const std::string project_name_;
  std::vector<File> files_;
};

// Whether a file of this name can only be an output of the recompiler, for a project of that name.
bool IsGeneratedOutput(std::string_view file_name, std::string_view project_name);

}  // namespace qel::codegen
