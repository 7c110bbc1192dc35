/*
 * Recompiles the modules of a project that are out of date. Run selects the targets, loads their
 * images together and makes a ModuleJob for each, whose fingerprint of input files and settings is
 * compared with the stamp of an earlier run. All outdated jobs are analyzed before the first is
 * written, with a check for overlapping modules between the two passes. Jobs refer to the targets
 * and the loaded contexts, which have to outlive them. The files of the whole project come last,
 * and the build stamp only when no library was left out.
 */
#include "codegen/project/project_recompiler.h"

#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/hash.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/runtime.h>
#include <qel/system/export_resolver.h>
#include <qel/system/xex_module.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <iterator>
#include <optional>
#include <span>
#include <utility>

#include "codegen/analysis/analyze.h"
#include "codegen/analysis/codegen_context.h"
#include "codegen/config/limits.h"
#include "codegen/host_path.h"
#include "codegen/log.h"
#include "codegen/output/codegen_writer.h"
#include "codegen/output/output_stamp.h"
#include "codegen/output/whole_file.h"
#include "codegen/progress_reporter.h"
#include "codegen/project/project_modules.h"
#include "codegen/project/project_outputs.h"
#include "codegen/templates/template_registry.h"

namespace qel::codegen {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

// The work on one module.
struct ModuleJob {
  const ModuleTarget& target;
  CodegenContext& context;
  std::vector<fs::path> inputs;
  // Left out of the fingerprint. They go only into the build's dependency file, so that a file
  // added to one of them can start a new run.
  std::vector<fs::path> input_folders;
  std::string fingerprint;
  bool is_up_to_date = false;
  // Set when the analysis begins and read after the write, so the reported time includes work on
  // other modules in between.
  Clock::time_point start = {};
};

// In the same order regardless of the working folder.
void Normalize(std::vector<fs::path>& paths) {
  // The normal form is found from the text alone, without following links: "/game/a/../b" becomes
  // "/game/b". Duplicates stay in the list.
  for (fs::path& path : paths) path = fs::absolute(path).lexically_normal();
  std::ranges::sort(paths);
}

// Finds every file that the module's generated code depends on, and the folders in which further
// ones may appear.
void FindInputs(const ManifestConfig& manifest, const fs::path& image, ModuleJob& job) {
  const RecompilerConfig& config = job.target.config;
  job.inputs = {image, manifest.manifest_path};
  job.input_folders = {image.parent_path()};
  // An update is applied to the image while it loads.
  fs::path update = ResolveHostPath(image.native() + "p");
  // For "game.xex" the update is "game.xexp". It is an input only while it exists; until then, the
  // image's folder stands for it.
  if (fs::exists(update)) job.inputs.push_back(std::move(update));
  for (const std::string& file : config.config_files) job.inputs.push_back(to_path(file));
  if (!config.template_dir.empty()) {
    const fs::path path = ResolveHostPath(manifest.manifest_dir / to_path(config.template_dir));
    // The iterator below gives what is in the folder, but not the folder itself.
    job.input_folders.push_back(path);
    for (const auto& entry : fs::recursive_directory_iterator(path)) {
      if (entry.is_regular_file()) job.inputs.push_back(entry.path());
      if (entry.is_directory()) job.input_folders.push_back(entry.path());
    }
  }
  Normalize(job.inputs);
  Normalize(job.input_folders);
}

// The export tables name a game's imports. They are in the runtime's library, so an edited ordinal
// leaves the recompiler's executable unchanged.
std::string HashExports(const runtime::ExportResolver& resolver) {
  std::string text;
  for (const runtime::ExportResolver::Table& table : resolver.tables()) {
    for (const runtime::Export* entry : table.exports_by_ordinal()) {
      if (!entry) continue;
      // One line for each export, ended by a line break so that neighbouring entries cannot run
      // together. A changed ordinal, type or name changes the hash.
      text += fmt::format("{}@{} {} {}\n", table.module_name(), entry->ordinal,
                          std::to_underlying(entry->type), entry->name);
    }
  }
  return hash_bytes(text);
}

// Everything but files that the generated code depends on.
std::vector<std::string> ListSettings(const CodegenContext& context) {
  const RecompilerConfig& config = context.config;
  // Two builds of the recompiler can have the same version and write different code.
  static const std::string recompiler = hash_file(filesystem::GetExecutablePath());
  // The templates hashed here are the built-in ones; the files of template_dir are among the job's
  // inputs.
  std::vector<std::string> settings = {
      fmt::format("recompiler={}", recompiler),
      fmt::format("exports={}", HashExports(*context.export_resolver)),
      fmt::format("templates={}", TemplateRegistry::EmbeddedHash()),
      fmt::format("generate_exception_handlers={}", config.generate_exception_handlers),
      fmt::format("max_jump_extension={}", config.max_jump_extension),
      fmt::format("data_region_threshold={}", config.data_region_threshold),
  };
// The name serves twice, as text and as part of the function that returns the value: max_eh_states
// gives "max_eh_states=" and calls FLAGS_max_eh_states_storage_(). A limit that is not listed
// could change between runs while the fingerprint stays the same.
#define ADD_LIMIT(name) settings.push_back(fmt::format(#name "={}", FLAGS_##name##_storage_()))
  ADD_LIMIT(max_file_size_bytes);
  ADD_LIMIT(max_discovery_iterations);
  ADD_LIMIT(max_vtable_iterations);
  ADD_LIMIT(max_resolve_iterations);
  ADD_LIMIT(max_eh_states);
  ADD_LIMIT(max_eh_try_blocks);
  ADD_LIMIT(max_eh_ip_map_entries);
  ADD_LIMIT(max_seh_scope_entries);
  ADD_LIMIT(backward_scan_limit);
  ADD_LIMIT(max_jump_table_entries);
  ADD_LIMIT(max_blocks_per_function);
#undef ADD_LIMIT
  return settings;
}

// Without a stamp, as before the first run, the module is out of date. The folder has to be the
// one in which WriteModule leaves the stamp, or the stamp would not be found.
bool IsUpToDate(const ModuleJob& job) {
  const fs::path folder =
      job.context.base_directory / to_path(job.target.config.out_directory_path);
  const std::optional<OutputStamp> stamp = OutputStamp::Load(folder / OutputStamp::kFileName);
  return stamp && stamp->Matches(job.fingerprint, folder);
}

std::expected<void, Error> AnalyzeModule(ModuleJob& job,
                                         const ProjectRecompiler::Options& options) {
  const std::string& name = job.target.name;
  job.start = Clock::now();
  QEL_LOG_TRACE(log::codegen, "Analyzing '{}'...", name);
  const auto result = Analyze(job.context, options.progress);
  if (result) return {};
  // Force passes over errors of the kind kBadProject only; others still end the run. The module
  // then goes on to WriteModule with whatever the analysis has put into its context.
  if (options.force && result.error().code == Error::kBadProject) {
    QEL_LOG_WARN(log::core, "Analysis errors for '{}' (continuing due to --force): {}", name,
                 result.error().message);
    return {};
  }
  QEL_LOG_ERROR(log::core, "Analysis failed for '{}'", name);
  return result;
}

// Compares each pair once, up-to-date modules included, since an outdated module can collide with
// one that is skipped.
std::expected<void, Error> CheckOverlaps(std::span<const ModuleJob> jobs,
                                         const fs::path& manifest) {
  const auto start = [](const ModuleJob& job) { return job.context.binary_view->base_address; };
  const auto end = [&](const ModuleJob& job) {
    // Widened before adding: a base of FFFF0000 and a size of 10000, both hexadecimal, end at
    // 100000000, which 32 bits would turn into 0.
    return u64{start(job)} + job.context.binary_view->image_size;
  };
  for (std::size_t i = 0; i < jobs.size(); ++i) {
    for (std::size_t j = i + 1; j < jobs.size(); ++j) {
      // The end is exclusive, so modules that only touch are allowed: [1000, 2000) and [2000,
      // 3000) pass, while [1000, 2001) and [2000, 3000) do not.
      if (start(jobs[i]) >= end(jobs[j]) || start(jobs[j]) >= end(jobs[i])) continue;
      // The message suggests removing the later module, because the executable is the first job
      // and has no such entry.
      QEL_LOG_ERROR(log::codegen,
                    "A project cannot have two modules in the same place. To go on without '{}', "
                    "remove its [[modules]] entry from {}",
                    jobs[j].target.name, path_to_utf8(manifest));
      return Fail(Error::kBadProject, "Module '{}' [{:08X}, {:08X}) overlaps '{}' [{:08X}, {:08X})",
                  jobs[i].target.name, start(jobs[i]), end(jobs[i]), jobs[j].target.name,
                  start(jobs[j]), end(jobs[j]));
    }
  }
  return {};
}

void Append(std::vector<std::string>& list, const std::vector<std::string>& more) {
  list.insert(list.end(), more.begin(), more.end());
}

std::expected<void, Error> WriteModule(ModuleJob& job, const ProjectRecompiler::Options& options,
                                       OutputChanges& all_changes) {
  const std::string& name = job.target.name;
  if (options.progress) options.progress->OnPhase("Write");
  QEL_LOG_TRACE(log::codegen, "Writing output for '{}'...", name);
  CodegenWriter writer(job.context);
  const bool is_written = writer.write(options.force);
  const OutputChanges& changes = writer.changes();
  // Collected before the result is checked, so that the caller of Run also learns of files changed
  // by a failed write.
  Append(all_changes.written, changes.written);
  Append(all_changes.unchanged, changes.unchanged);
  Append(all_changes.deleted, changes.deleted);
  if (!is_written) return Fail(Error::kBadProject, "Write failed for '{}'", name);

  // The stamp lists what now makes up the output, whether written or left alone, without deleted
  // files. Sorting gives the same text however the files are split between the two lists, so an
  // unchanged stamp is not written again.
  OutputStamp stamp = {.fingerprint = job.fingerprint, .outputs = changes.written};
  Append(stamp.outputs, changes.unchanged);
  std::ranges::sort(stamp.outputs);
  if (WriteFileIfChanged(writer.folder().path() / OutputStamp::kFileName, stamp.Serialize()) ==
      WriteOutcome::kFailed) {
    return Fail(Error::kFailed, "Failed to write stamp for '{}'", name);
  }
  if (options.progress) {
    const auto elapsed = Clock::now() - job.start;
    options.progress->OnModuleDone(
        std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count());
  }
  return {};
}

std::vector<ModuleJob> MakeJobs(const ManifestConfig& manifest,
                                std::span<const ModuleTarget> targets, LoadedModules& loaded,
                                const ProjectRecompiler::Options& options) {
  std::vector<ModuleJob> jobs;
  for (std::size_t i = 0; i < targets.size(); ++i) {
    // Targets, contexts and files belong together by index. The reference is good only until the
    // next emplace_back, which may move the jobs.
    ModuleJob& job = jobs.emplace_back(targets[i], loaded.contexts[i]);
    FindInputs(manifest, loaded.files[i], job);
    // FindInputs has to come first, as it fills the inputs that are hashed here. The fingerprint
    // is computed even when stamps are ignored, because WriteModule saves it for the next run.
    job.fingerprint =
        ComputeInputFingerprint(job.inputs, options.sdk_version, ListSettings(job.context));
    job.is_up_to_date = !options.ignore_stamp && !options.force && IsUpToDate(job);
  }
  return jobs;
}

// Does the work on every module that is out of date, up to the first failure.
template <typename Work>
std::expected<void, Error> ForEachOutdated(std::span<ModuleJob> jobs, ProgressReporter* progress,
                                           Work work) {
  for (std::size_t i = 0; i < jobs.size(); ++i) {
    // Skipped modules still count in the index and the total: if the second of three is up to
    // date, the reporter gets index 0 and then 2, both with a total of 3.
    if (jobs[i].is_up_to_date) continue;
    if (progress) {
      progress->OnModuleStart(FileNameOf(jobs[i].target.config.file_path), i, jobs.size());
    }
    if (auto result = work(jobs[i]); !result) return result;
  }
  return {};
}

}  // namespace

std::expected<void, Error> ProjectRecompiler::Run(const Options& options) {
  if (const std::size_t libraries = manifest_.modules.size(); libraries == 0) {
    QEL_LOG_TRACE(log::codegen, "Recompiling '{}' (entrypoint)", manifest_.name);
  } else {
    QEL_LOG_TRACE(log::codegen, "Recompiling '{}' (entrypoint + {} DLL{})", manifest_.name,
                  libraries, libraries == 1 ? "" : "s");
  }
  const auto targets = SelectTargets(manifest_, options.targets);
  if (!targets) return std::unexpected(targets.error());
  auto loaded = LoadModules(manifest_, *targets, options.progress);
  if (!loaded) return std::unexpected(loaded.error());
  std::vector<ModuleJob> jobs = MakeJobs(manifest_, *targets, *loaded, options);
  for (const ModuleJob& job : jobs) {
    if (!job.is_up_to_date) continue;
    QEL_LOG_TRACE(log::codegen, "'{}' is up to date, skipping", job.target.name);
    up_to_date_modules_.push_back(job.target.name);
  }

  auto result = ForEachOutdated(jobs, options.progress,
                                [&](ModuleJob& job) { return AnalyzeModule(job, options); });
  if (!result) return result;
  if (result = CheckOverlaps(jobs, manifest_.manifest_path); !result) return result;
  result = ForEachOutdated(jobs, options.progress,
                           [&](ModuleJob& job) { return WriteModule(job, options, changes_); });
  if (!result) return result;

  result = UpdateLibraryFiles(manifest_, options.progress, changes_);
  if (!result) return result;
  QEL_LOG_TRACE(log::codegen, "Project recompiler complete");
  // The build still has to recompile libraries that were left out.
  if (jobs.size() <= manifest_.modules.size()) return {};

  // Only a full run gets here: with two libraries in the manifest it has three jobs, while a run
  // for one of them has two and has already returned.
  std::vector<fs::path> inputs;
  std::string fingerprints;
  for (const ModuleJob& job : jobs) {
    inputs.insert(inputs.end(), job.inputs.begin(), job.inputs.end());
    inputs.insert(inputs.end(), job.input_folders.begin(), job.input_folders.end());
    fingerprints += job.fingerprint + "\n";
  }
  return WriteBuildStamp(manifest_, std::move(inputs), fingerprints);
}

}  // namespace qel::codegen
