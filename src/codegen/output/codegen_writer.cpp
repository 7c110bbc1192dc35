/*
 * Produces the C++ project for a recompiled module: rendered templates, numbered sources with the
 * function bodies, a header for each of these, and the partition that says which function went
 * where. CodegenWriter::write settles the function names first, because the templates and the
 * sources both build on them. The bodies are emitted in parallel, then spread over files on one
 * thread. Everything is handed to the output folder, which is flushed as the last step.
 */
#include "codegen/output/codegen_writer.h"

#include <fmt/format.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/ppc/export.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <future>
#include <iterator>
#include <nlohmann/json.hpp>
#include <set>
#include <string>
#include <thread>
#include <unordered_set>
#include <utility>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/builders/emit_environment.h"
#include "codegen/config/limits.h"
#include "codegen/host_path.h"
#include "codegen/log.h"
#include "codegen/output/escape.h"
#include "codegen/output/function_names.h"
#include "codegen/output/output_partition.h"
#include "codegen/output/template_data.h"
#include "codegen/templates/template_registry.h"

namespace qel::codegen {
namespace {

// Lives in the output folder itself: each run loads it before assigning functions to files and
// adds the updated partition afterwards.
constexpr const char* kPartitionFile = "codegen.partition.json";

struct EmittedFunction {
  std::string text;
  // The functions that the text calls. AddSource turns them into the declarations of the file that
  // receives the text.
  std::unordered_set<std::string> referenced_names;
};

// Calls work(i) for every i below the count, on all cores and in no order.
template <typename Work>
void ForEachIndex(std::size_t count, Work work) {
  // Shared by the workers: each increment hands out one index, so no two workers get the same one,
  // and a slow item does not hold up the rest.
  std::atomic<std::size_t> next = 0;
  // hardware_concurrency may return 0 when the number is unknown, and without a worker nothing
  // would run.
  std::vector<std::future<void>> workers(std::max(1u, std::thread::hardware_concurrency()));
  for (std::future<void>& worker : workers) {
    worker = std::async(std::launch::async, [&] {
      for (std::size_t i = next++; i < count; i = next++) work(i);
    });
  }
  // Waits for the workers, which use this function's locals by reference, and passes on an
  // exception from one. In that case the other futures still wait in their destructors, before
  // `next` is destroyed.
  for (std::future<void>& worker : workers) worker.get();
}

// A stub for an import that the runtime does not implement. The game links, and the stub reports
// the import when it is first called: some games call one many times a frame.
std::string EmitMissingImport(const FunctionNode& function, const CodegenContext& context) {
  const auto& imports = context.binary_view->imports;
  const auto import = std::ranges::find(imports, function.address, &ImportSymbol::address);
  // Doubled braces come out single, so the log call keeps its own {} placeholder for the generated
  // program. test_and_set returns the previous state, so just the first call goes on to the
  // report, even when several threads arrive together.
  return fmt::format(
      "DEFINE_QEL_FUNC({}) {{\n"
      "\tstatic std::atomic_flag is_reported;\n"
      "\tif (is_reported.test_and_set()) return;\n"
      "\tqel::thread::HostCodeScope host_code;\n"
      "\tQEL_LOG_WARN(qel::log::krnl, \"{{}} STUB\", \"{}\");\n"
      "}}\n\n",
      function.generatedName(context.binary_view->entry_point),
      import == imports.end() ? function.name : EscapeForCpp(import->name));
}

// SelectFunctions and EmitFunctions both rely on this test: an import that fails it gets a stub
// from EmitMissingImport.
bool IsProvided(const FunctionNode& function) {
  return function.authority == FunctionAuthority::import &&
         ppc::FindPPCFuncByName(function.name.c_str());
}

// Gives one of the runtime's functions the name that the configuration has for it, under which the
// project can replace it like a function of the game.
std::string EmitNamedImport(const FunctionNode& function) {
  // With the prefix, the name may already be that of the runtime's function.
  const bool has_original = function.name == "__imp__" + function.given_name;
  // A function named __imp__Foo with the given name Foo takes the forwarding macro, other names
  // the defining one. The body calls function.name in both cases.
  return fmt::format("{}({}) {{\n\t{}(ctx, base);\n}}\n\n",
                     has_original ? "FORWARD_QEL_FUNC" : "DEFINE_QEL_FUNC", function.given_name,
                     function.name);
}

// The functions that the module's own code defines, in order of address.
std::vector<const FunctionNode*> SelectFunctions(const CodegenContext& context,
                                                 const std::unordered_set<u32>& replaced) {
  // The elements point at the graph's nodes, so the graph must not change while the list is in
  // use.
  std::vector<const FunctionNode*> functions;
  for (const FunctionNode& function : context.graph.functions()) {
    // An import that the runtime provides needs no code unless it has a given name; then it gets a
    // forwarder. Other imports stay in the list for their stubs.
    const bool is_defined = !IsProvided(function) || !function.given_name.empty();
    if (is_defined && !replaced.contains(function.address)) functions.push_back(&function);
  }
  return functions;
}

// Instructions are four bytes long and aligned, so an address between two of them is no place for
// a hook or a jump, even inside a block.
bool HasCodeAt(const FunctionNode& function, u32 address) {
  return address % 4 == 0 && function.hasBlockAt(address);
}

void WarnOfLostJumps(const FunctionNode& function, const MidAsmHook& hook) {
  for (u32 target : {hook.jump_address, hook.jump_address_on_true, hook.jump_address_on_false}) {
    // 0 means that the hook does not use this kind of jump.
    if (target == 0 || HasCodeAt(function, target)) continue;
    QEL_LOG_WARN(log::codegen,
                 "Hook {} ends the game when it jumps to 0x{:08X}: function 0x{:08X} has no code "
                 "there",
                 hook.name, target, function.address);
  }
}

// Functions can overlap, so a hook can be in several.
void WarnOfLostHooks(const std::vector<const FunctionNode*>& functions,
                     const RecompilerConfig& config) {
  // Just the selected functions are searched, so a hook that lies only in a replaced function is
  // reported as well.
  for (const auto& [address, hook] : config.midasm_hooks) {
    bool is_called = false;
    // Goes on after the first match, because a jump target may have code in one overlapping
    // function and none in another.
    for (const FunctionNode* function : functions) {
      if (!HasCodeAt(*function, address)) continue;
      WarnOfLostJumps(*function, hook);
      is_called = true;
    }
    if (is_called) continue;
    QEL_LOG_WARN(log::codegen, "Hook {} is never called: no recompiled function contains 0x{:08X}",
                 hook.name, address);
  }
}

void WarnOfLostRoutines(const CodegenContext& context) {
  const RecompilerConfig& config = context.config;
  const std::pair<const char*, u32> routines[] = {{"setjmp_address", config.setjmp_address},
                                                  {"longjmp_address", config.longjmp_address}};
  for (const auto& [key, address] : routines) {
    // An address of 0 means that the configuration does not set the routine.
    if (address == 0 || context.graph.hasFunction(address)) continue;
    QEL_LOG_WARN(log::codegen, "{} replaces nothing: no function starts at 0x{:08X}", key, address);
  }
}

std::vector<EmittedFunction> EmitFunctions(const std::vector<const FunctionNode*>& functions,
                                           const CodegenContext& context) {
  // Sized in advance, so each worker fills its own element without a lock and the pointers to
  // referenced_names stay valid. The results keep the order of `functions`, whichever worker
  // finishes first.
  std::vector<EmittedFunction> emitted(functions.size());
  ForEachIndex(functions.size(), [&](std::size_t i) {
    const FunctionNode& function = *functions[i];
    const EmitEnvironment environment = {.binary_view = context.binary_view.get(),
                                         .config = &context.config,
                                         .graph = &context.graph,
                                         .entry_point = context.binary_view->entry_point,
                                         .export_resolver = context.export_resolver,
                                         .referenced_names = &emitted[i].referenced_names};
    if (IsProvided(function)) {
      emitted[i].text = EmitNamedImport(function);
      // The forwarder does not pass through emitCpp, which gets the set by way of the environment,
      // so its one callee is entered by hand. Without this the file's header would lack the
      // declaration.
      emitted[i].referenced_names.insert(function.name);
    } else if (function.authority == FunctionAuthority::import) {
      emitted[i].text = EmitMissingImport(function, context);
    } else {
      emitted[i].text = function.emitCpp(environment);
    }
  });
  return emitted;
}

// A numbered source declares just what it calls: a function's new name changes only the files that
// use it, and never the precompiled header.
void AddSource(OutputFolder& folder, const std::string& project, std::size_t number,
               const std::vector<std::size_t>& indices,
               const std::vector<EmittedFunction>& functions) {
  // Sorted, because the unordered sets have no dependable order and the header should not change
  // without cause. It also merges names that several functions use. The views point into
  // `functions`, which outlives them.
  std::set<std::string_view> names;
  std::string source = fmt::format("#include \"{}_funcs.{}.h\"\n\n", project, number);
  for (const std::size_t i : indices) {
    names.insert(functions[i].referenced_names.begin(), functions[i].referenced_names.end());
    source += functions[i].text;
  }
  std::string header = fmt::format("#pragma once\n\n#include \"{}_pch.h\"\n\n", project);
  for (const std::string_view name : names) header += fmt::format("DECLARE_QEL_FUNC({});\n", name);
  folder.Add(fmt::format("{}_funcs.{}.h", project, number), std::move(header));
  folder.Add(fmt::format("{}_recomp.{}.cpp", project, number), std::move(source));
}

// Returns the names of the numbered sources.
std::vector<std::string> AddSources(OutputFolder& folder, const CodegenContext& context,
                                    const std::unordered_set<u32>& replaced) {
  const std::vector<const FunctionNode*> functions = SelectFunctions(context, replaced);
  QEL_LOG_TRACE(log::codegen, "Recompiling {} functions...", functions.size());
  const std::vector<EmittedFunction> emitted = EmitFunctions(functions, context);
  WarnOfLostHooks(functions, context.config);
  WarnOfLostRoutines(context);

  const u32 byte_limit = FLAGS_max_file_size_bytes_storage_();
  std::vector<SizedFunction> sizes;
  for (std::size_t i = 0; i < functions.size(); ++i) {
    const std::size_t bytes = emitted[i].text.size();
    // An oversized function is only reported; its text still goes whole into one file.
    if (bytes > byte_limit) {
      QEL_LOG_WARN(log::codegen, "Function 0x{:08X} is {} bytes, exceeds max_file_size_bytes ({})",
                   functions[i]->address, bytes, byte_limit);
    }
    // Has to stay parallel to `functions` and `emitted`: the indices that Assign returns are used
    // to look up the emitted texts.
    sizes.push_back({functions[i]->address, bytes});
  }
  OutputPartition partition = OutputPartition::Load(folder.path() / kPartitionFile);
  const std::vector<std::vector<std::size_t>> files = partition.Assign(sizes, byte_limit);

  const std::string& project = context.config.project_name;
  std::vector<std::string> names;
  for (std::size_t number = 0; number < files.size(); ++number) {
    AddSource(folder, project, number, files[number], emitted);
    names.push_back(fmt::format("{}_recomp.{}.cpp", project, number));
  }
  // Serialized after Assign, so that the next run starts from the placement made here.
  folder.Add(kPartitionFile, partition.Serialize());
  QEL_LOG_TRACE(log::codegen, "Recompilation complete.");
  return names;
}

}  // namespace

// An absolute output path replaces the base directory, as the path operator / drops its left side
// then.
CodegenWriter::CodegenWriter(CodegenContext& context)
    : context_(context),
      folder_(context.base_directory / to_path(context.config.out_directory_path),
              context.config.project_name) {}

// Returns false before anything is created when validation errors exist and `force` is not set,
// and also when the directory cannot be made. Otherwise the result is that of the flush.
bool CodegenWriter::write(bool force) {
  if (!force && !context_.errors.empty()) {
    QEL_LOG_ERROR(log::codegen,
                  "Code generation blocked: {} validation errors. Use --force to override.",
                  context_.errors.size());
    return false;
  }
  QEL_LOG_TRACE(log::codegen, "Output path: {}", path_to_utf8(folder_.path()));
  std::error_code error;
  std::filesystem::create_directories(folder_.path(), error);
  if (error) {
    QEL_LOG_ERROR(log::codegen, "Failed to create output dir {}: {}", path_to_utf8(folder_.path()),
                  error.message());
    return false;
  }
  QEL_LOG_TRACE(log::codegen, "Recompile: starting");

  // Must precede BuildTemplateData and AddSources. Both receive this set, so the templates and the
  // sources agree on which functions are replaced.
  const std::unordered_set<u32> replaced = SettleFunctionNames(context_);
  TemplateRegistry templates;
  // An empty setting is skipped, since joined to the base directory it would name that directory
  // itself.
  if (const std::string& overrides = context_.config.template_dir; !overrides.empty()) {
    templates.loadOverrides(ResolveHostPath(context_.base_directory / to_path(overrides)));
  }
  nlohmann::json data = BuildTemplateData(context_, replaced);
  // Captures `data` by reference, so a later call sees what has been added in the meantime, such
  // as recomp_files.
  const auto render = [&](const char* id, std::string name) {
    QEL_LOG_TRACE(log::codegen, "Recompile: generating {}", name);
    folder_.Add(std::move(name), templates.render(id, data));
  };
  const std::string& project = context_.config.project_name;
  render("codegen/pch_h", project + "_pch.h");
  render("codegen/funcs_h", project + "_funcs.h");
  render("codegen/init_h", project + "_init.h");
  render("codegen/init_cpp", project + "_init.cpp");
  render("codegen/register_cpp", project + "_register.cpp");
  // The number of sources is known only once the functions are emitted and assigned, so
  // sources.cmake, the template rendered after this, has to come last.
  data["recomp_files"] = AddSources(folder_, context_, replaced);
  render("codegen/sources_cmake", "sources.cmake");
  return folder_.Flush(changes_);
}

}  // namespace qel::codegen
