#pragma once

#include <expected>
#include <string>
#include <utility>
#include <vector>

#include "codegen/error.h"
#include "codegen/output/output_folder.h"
#include "codegen/project/manifest.h"

namespace qel::codegen {

class ProgressReporter;

// Brings the generated code of a project up to date with its images, its configuration and the
// recompiler.
class ProjectRecompiler {
 public:
  struct Options {
    std::vector<std::string> targets;  // Names of guest libraries; empty means all.
    bool force = false;                // Writes all modules, including those with analysis errors.
    bool ignore_stamp = false;         // Writes modules that are up to date.
    std::string sdk_version;           // Other versions write other code.
    ProgressReporter* progress = nullptr;
  };

  explicit ProjectRecompiler(ManifestConfig manifest) : manifest_(std::move(manifest)) {}

  // Called once. A failure ends the run and leaves what was written before.
  std::expected<void, Error> Run(const Options& options);

  // The changes made by Run, even if it failed. Files of modules are listed by name, those of the
  // whole project by path.
  const OutputChanges& changes() const { return changes_; }
  const std::vector<std::string>& up_to_date_modules() const { return up_to_date_modules_; }

 private:
  const ManifestConfig manifest_;
  OutputChanges changes_;
  std::vector<std::string> up_to_date_modules_;
};

}  // namespace qel::codegen
