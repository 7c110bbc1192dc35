/*
 * Translates analyzed guest shaders to DXBC and does the work that follows a success: numbering
 * the binding layouts, disassembling and dumping. TranslateAnalyzedShader runs these steps in that
 * order, because the bindings and the DXBC exist only after translation, and a failure skips them.
 * The layout maps live outside the translator and come in by reference, so several translators can
 * share one numbering under its mutex. Trouble with the DXIL tools or the dump folder is logged
 * and does not fail a translation.
 */
#include "graphics/d3d12/pipeline/translator.h"

#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/path.h>

#include <filesystem>
#include <utility>

#include "graphics/d3d12/flags.h"
#include "graphics/flags.h"
#include "graphics/pipeline/shader/dxbc/modification.h"

namespace qel::graphics::d3d12 {
namespace {

// A null entry point is treated like a failed creation: the error is logged and construction goes
// on without the object.
template <typename Interface>
void CreateDxcObject(PFN_DXC_CREATE_INSTANCE create, const IID& class_id, const char* name,
                     ComPtr<Interface>& object) {
  if (!create || FAILED(create(class_id, IID_PPV_ARGS(&object)))) {
    QEL_LOG_ERROR(
        log::gpu,
        "Failed to create {}, converted DXIL disassembly for debugging will be unavailable", name);
  }
}

const char* KindName(const D3D12Translation& translation) {
  // Pixel shaders must be sorted out first, since the modification value is read below with the
  // vertex shader layout.
  if (translation.shader().type() == xenos::ShaderType::kPixel) return "pixel";
  using enum HostVertexShaderType;
  switch (VertexShaderModification::FromValue(translation.modification()).host_vertex_shader_type) {
    case kLineDomainCPIndexed:
      return "control-point-indexed line domain";
    case kLineDomainPatchIndexed:
      return "patch-indexed line domain";
    case kTriangleDomainCPIndexed:
      return "control-point-indexed triangle domain";
    case kTriangleDomainPatchIndexed:
      return "patch-indexed triangle domain";
    case kQuadDomainCPIndexed:
      return "control-point-indexed quad domain";
    case kQuadDomainPatchIndexed:
      return "patch-indexed quad domain";
    default:
      return "vertex";
  }
}

}  // namespace

void BindingLayouts::AssignIds(D3D12Shader& shader) {
  if (!shader.ClaimLayoutIds()) return;
  std::vector<u32> textures, samplers;
  for (const ShaderTextureBinding& binding : shader.GetTextureBindingsAfterTranslation()) {
    // Each binding adds exactly four values, so the flat list needs no separators: two textures
    // give eight values, and a difference in any of them makes another layout.
    textures.insert(textures.end(), {binding.bindless_descriptor_index, binding.fetch_constant,
                                     std::to_underlying(binding.dimension), binding.is_signed});
  }
  // A sampler's parameters are compared in each draw, so only its position belongs to the layout.
  for (const ShaderSamplerBinding& binding : shader.GetSamplerBindingsAfterTranslation())
    samplers.push_back(binding.bindless_descriptor_index);
  // Without bindless, the sampler count itself is the identifier: two shaders with three samplers
  // each both get 3, and 0 still means none. The vector is moved only in the bindless branch, so
  // its size is intact in the other.
  shader.SetLayoutIds(GetId(texture_ids_, std::move(textures)),
                      bindless_ ? GetId(sampler_ids_, std::move(samplers)) : samplers.size());
}

// The number is computed before the insertion and ignored if the layout is already known. With two
// layouts in the map, a new one gets 3, and asking for it again returns 3. Entries must never be
// erased, or a number could be given out twice.
u64 BindingLayouts::GetId(Ids& ids, std::vector<u32> layout) {
  if (layout.empty()) return 0;
  std::lock_guard lock(mutex_);
  return ids.try_emplace(std::move(layout), ids.size() + 1).first->second;
}

PipelineTranslator::PipelineTranslator(const Settings& settings, bool create_dxil_disassembler)
    : settings_(settings),
      translator_(settings.provider.GetAdapterVendorID(), settings.bindless,
                  settings.render_targets.path == RenderTargetPath::kRov,
                  !settings.render_targets.use_gamma_as_unorm16,
                  settings.render_targets.use_native_2x_msaa, settings.render_targets.scale_x,
                  settings.render_targets.scale_y,
                  settings.provider.GetGraphicsAnalysis() != nullptr) {
  if (!create_dxil_disassembler) return;
  CreateDxcObject(settings.provider.GetDxilConverterEntry(), CLSID_DxbcConverter, "DxbcConverter",
                  dxil_.converter);
  CreateDxcObject(settings.provider.GetDxilCompilerEntry(), CLSID_DxcUtils, "DxcUtils",
                  dxil_.utils);
  CreateDxcObject(settings.provider.GetDxilCompilerEntry(), CLSID_DxcCompiler, "DxcCompiler",
                  dxil_.compiler);
}

bool PipelineTranslator::TranslateAnalyzedShader(D3D12Translation& translation) {
  D3D12Shader& shader = translation.shader();
  if (!translator_.TranslateAnalyzedShader(translation)) {
    QEL_LOG_ERROR(log::gpu, "Shader {:016X} translation failed; marking as ignored",
                  shader.ucode_hash());
    return false;
  }
  QEL_LOG_NOISY_DEBUG(log::gpu, "Generated {} shader ({}b) - hash {:016X}:\n{}\n",
                      KindName(translation), shader.ucode_dwords().size() * sizeof(u32),
                      shader.ucode_hash(), shader.disassembly_text());
  settings_.layouts.AssignIds(shader);
  // With the DXIL flag off, an empty disassembler is passed even if the objects were created.
  translation.DisassembleDxbcAndDxil(
      FLAGS_d3d12_dxbc_disasm_storage_(), settings_.provider.GetDisassembleEntry(),
      FLAGS_d3d12_dxbc_disasm_dxilconv_storage_() ? dxil_ : DxilDisassembler{});
  Dump(translation);
  return true;
}

void PipelineTranslator::Dump(const D3D12Translation& translation) const {
  const std::string folder = cvar::CopyString(FLAGS_dump_shaders_storage_);
  if (folder.empty()) return;
  // Only pixel shaders are told apart by render target path in the dump.
  const char* kind = translation.shader().type() == xenos::ShaderType::kVertex ? "d3d12"
                     : settings_.render_targets.path == RenderTargetPath::kRov ? "d3d12_rov"
                                                                               : "d3d12_rtv";
  try {
    translation.Dump(to_path(folder), kind);
  } catch (const std::filesystem::filesystem_error& error) {
    QEL_LOG_ERROR(log::gpu, "Failed to dump a shader to {}: {}", folder, error.code().message());
  }
}

}  // namespace qel::graphics::d3d12
