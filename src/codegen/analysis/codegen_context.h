#pragma once

#include <qel/types.h>

#include <expected>
#include <filesystem>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "codegen/analysis/analysis_errors.h"
#include "codegen/analysis/binary_view.h"
#include "codegen/analysis/decoded_image.h"
#include "codegen/analysis/function_graph.h"
#include "codegen/config/config.h"
#include "codegen/error.h"

namespace qel {
class Runtime;
}
namespace qel::runtime {
class ExportResolver;
class Module;
}  // namespace qel::runtime

namespace qel::codegen {

struct AnalysisRegions {
  std::vector<CodeRegion> code_regions;
  std::vector<CodeRegion> data_regions;
  std::unordered_map<u32, u32>
      pdata_sizes;  // Sizes of the exception directory's functions, by address.
};

// First entries of the routines that save and restore the callee's registers; 0 when the image has
// none.
struct SaveRestoreHelpers {
  u32 restgprlr_14 = 0;
  u32 savegprlr_14 = 0;
  u32 restfpr_14 = 0;
  u32 savefpr_14 = 0;
  u32 restvmx_14 = 0;
  u32 savevmx_14 = 0;
  u32 restvmx_64 = 0;
  u32 savevmx_64 = 0;
};

// The image's properties that code generation needs, and the tables that the analysis fills.
struct ModuleImageInfo {
  std::string format;
  u64 base_address = 0;
  u64 entry_point = 0;
  u64 image_size = 0;

  SaveRestoreHelpers save_restore_helpers;
  std::unordered_map<u32, u32> known_data;  // Sizes of data inside code, by address or first word.
};

// The state of one guest module's recompilation. It is used by one thread.
struct CodegenContext {
  CodegenContext() = default;
  CodegenContext(BinaryView view, RecompilerConfig recompiler_config)
      : binary_view(std::make_unique<BinaryView>(std::move(view))),
        config(std::move(recompiler_config)) {}

  // For an image that is loaded. The resolver may be null: imports then stay unnamed.
  CodegenContext(const runtime::Module& module, RecompilerConfig recompiler_config,
                 const runtime::ExportResolver* resolver);
  // Reads a configuration and loads the image that it names, through a runtime that has the image's
  // folder as its game data root.
  static std::expected<CodegenContext, Error> Create(const std::filesystem::path& config_path,
                                                     Runtime* runtime);

  // Decodes the whole image again.
  void buildInstructionTable() { instruction_table = std::make_unique<DecodedImage>(*binary_view); }

  FunctionGraph graph;
  AnalysisErrors errors;
  AnalysisRegions regions;
  // Apart from the context, because the decoded image refers to it and the context may be moved.
  std::unique_ptr<BinaryView> binary_view = std::make_unique<BinaryView>();
  RecompilerConfig config;
  ModuleImageInfo image;
  std::unique_ptr<DecodedImage> instruction_table;           // Null until buildInstructionTable.
  const runtime::ExportResolver* export_resolver = nullptr;  // Null: imports stay unnamed.
  std::filesystem::path base_directory;  // What the module's relative paths start from.
  bool is_dll = false;
  bool has_dll_modules = false;
};

}  // namespace qel::codegen
