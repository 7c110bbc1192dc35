#include "codegen/output/output_folder.h"

#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <system_error>
#include <utility>

#include "codegen/log.h"
#include "codegen/output/output_stamp.h"
#include "codegen/output/whole_file.h"

namespace qel::codegen {
namespace {

namespace fs = std::filesystem;

bool EndsWithOneOf(std::string_view name, std::initializer_list<std::string_view> endings) {
  return std::ranges::any_of(endings, [&](std::string_view end) { return name.ends_with(end); });
}

// "recomp.12.cpp" is numbered by "recomp." and ".cpp".
bool IsNumbered(std::string_view name, std::string_view start, std::string_view end) {
  if (name.size() <= start.size() + end.size() || !name.starts_with(start) ||
      !name.ends_with(end)) {
    return false;
  }
  name.remove_prefix(start.size());
  name.remove_suffix(end.size());
  return std::ranges::all_of(name, [](char c) { return c >= '0' && c <= '9'; });
}

}  // namespace

bool IsGeneratedOutput(std::string_view file_name, std::string_view project_name) {
  if (file_name == "sources.cmake") return true;
  // What earlier versions wrote.
  for (const std::string_view start :
       {"ppc_recomp", "ppc_func_mapping", "function_table_init", "ppc_config"}) {
    if (file_name.starts_with(start) && EndsWithOneOf(file_name, {".h", ".cpp", ".cmake"})) {
      return true;
    }
  }
  // The user's own files may begin with the project's name too.
  if (!file_name.starts_with(project_name)) return false;
  file_name.remove_prefix(project_name.size());
  if (!file_name.starts_with('_')) return false;
  file_name.remove_prefix(1);
  constexpr std::array<std::string_view, 5> kFixedNames = {"pch.h", "funcs.h", "init.h", "init.cpp",
                                                           "register.cpp"};
  return std::ranges::find(kFixedNames, file_name) != kFixedNames.end() ||
         IsNumbered(file_name, "funcs.", ".h") || IsNumbered(file_name, "recomp.", ".cpp");
}

void OutputFolder::Add(std::string name, std::string content) {
  if (!content.empty()) files_.push_back({std::move(name), std::move(content)});
}

bool OutputFolder::Flush(OutputChanges& changes) {
  bool complete = true;
  bool changed = false;
  for (const auto& [name, content] : files_) {
    const fs::path path = folder_ / to_path(name);
    if (filesystem::ReadFileBytes(path) == content) {
      QEL_LOG_TRACE(log::codegen, "Unchanged, skipping write: {}", path_to_utf8(path));
      changes.unchanged.push_back(name);
      continue;
    }
    if (!std::exchange(changed, true)) {
      std::error_code ignored;
      fs::remove(folder_ / OutputStamp::kFileName, ignored);
    }
    if (WriteFile(path, content)) {
      QEL_LOG_TRACE(log::codegen, "Wrote {} bytes to {}", content.size(), path_to_utf8(path));
      changes.written.push_back(name);
    } else {
      QEL_LOG_ERROR(log::codegen, "Failed to write {}: {}", path_to_utf8(path),
                    std::strerror(errno));
      complete = false;
    }
  }
  DeleteStaleFiles(changes);
  files_.clear();
  return complete;
}

void OutputFolder::DeleteStaleFiles(OutputChanges& changes) const {
  for (const fs::directory_entry& entry : fs::directory_iterator(folder_)) {
    const std::string name = path_to_utf8(entry.path().filename());
    if (!entry.is_regular_file() || !IsGeneratedOutput(name, project_name_) ||
        std::ranges::find(files_, name, &File::name) != files_.end()) {
      continue;
    }
    std::error_code error;
    if (fs::remove(entry.path(), error)) {
      QEL_LOG_TRACE(log::codegen, "Deleted stale output: {}", path_to_utf8(entry.path()));
      changes.deleted.push_back(name);
    } else if (error) {
      QEL_LOG_ERROR(log::codegen, "Failed to delete stale output {}: {}",
                    path_to_utf8(entry.path()), error.message());
    }
  }
}

}  // namespace qel::codegen
