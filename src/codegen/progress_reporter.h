#pragma once

#include <qel/types.h>

#include <cstddef>
#include <string_view>

namespace qel::codegen {

// Header information of a loaded image.
struct XexInfo {
  std::string_view name;  // The file's name.
  u32 title_id = 0;
  u32 media_id = 0;
  u32 version_major = 0;
  u32 version_minor = 0;
  u32 version_build = 0;
  u32 version_qfe = 0;
  u32 pe_timestamp = 0;  // Seconds since 1970; 0 when unknown.
};

// Receives the progress of a run over a project, on the thread that executes the run.
class ProgressReporter {
 public:
  virtual ~ProgressReporter() = default;

  virtual void OnXexInfo(const XexInfo& info) {}
  // A module is named by its image's file; it is number `index` of `count`.
  virtual void OnModuleStart(std::string_view name, std::size_t index, std::size_t count) = 0;
  virtual void OnPhase(std::string_view phase) = 0;
  virtual void OnModuleDone(i64 elapsed_ms) = 0;
  // What is written once for the whole project.
  virtual void OnProjectPhaseStart(std::string_view name) = 0;
  virtual void OnProjectPhaseDone() = 0;
};

}  // namespace qel::codegen
