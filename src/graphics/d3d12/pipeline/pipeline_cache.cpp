/*
 * Finds or creates the shaders and pipelines that draws need. ConfigurePipeline() turns a draw
 * into a description and tries the current pipeline, then the map, and only then translates
 * shaders and creates a pipeline. Only the creation of the state object may move to another
 * thread, so a returned pipeline can still lack its state. With a storage open, new shaders and
 * pipelines are also recorded there.
 */
#include "graphics/d3d12/pipeline/pipeline_cache.h"

#include <qel/logging.h>
#include <qel/perf/counter.h>
#include <qel/perf/zone.h>
#include <qel/system/kernel_state.h>
#include <xxhash.h>

#include "graphics/d3d12/flags.h"
#include "graphics/d3d12/render_target/render_target_cache.h"
#include "graphics/flags.h"

namespace qel::graphics::d3d12 {

// Members are initialized in the order of their declaration, and several depend on earlier ones:
// the translator on its settings, those on the binding layouts, and the state factory on the
// translator for its depth-only pixel shader. The queue comes last, so its threads start when
// everything they use exists.
PipelineCache::PipelineCache(const ui::d3d12::D3D12Provider& provider, const RegisterFile& regs,
                             const D3D12RenderTargetCache& render_target_cache,
                             RootSignatures& root_signatures, bool bindless_resources_used,
                             const system::KernelState& kernel_state)
    : regs_(regs),
      root_signatures_(root_signatures),
      kernel_state_(kernel_state),
      pixel_shader_interlock_(render_target_cache.GetPath() == RenderTargetPath::kRov),
      binding_layouts_(bindless_resources_used),
      translator_settings_{provider, render_target_cache.options(), bindless_resources_used,
                           binding_layouts_},
      translator_(translator_settings_, FLAGS_d3d12_dxbc_disasm_dxilconv_storage_()),
      state_factory_(
          provider.GetDevice(), render_target_cache,
          pixel_shader_interlock_ ? translator_.CreateDepthOnlyPixelShader() : std::vector<u8>{}),
      creation_queue_(PipelineCreationQueue::ChooseThreadCount(
          FLAGS_d3d12_pipeline_creation_threads_storage_(), GetProcessorCountForPools())) {}

PipelineCache::~PipelineCache() { QEL_PROFILE_PLOT("gpu/pipeline_cache/pipelines", 0); }

D3D12Shader* PipelineCache::LoadShader(xenos::ShaderType type, const u32* ucode, u32 dword_count) {
  // Hashes the microcode as it lies in guest memory, before any byte swap.
  return GetOrCreateShader(type, {ucode, dword_count},
                           XXH3_64bits(ucode, dword_count * sizeof(u32)));
}

D3D12Shader* PipelineCache::GetOrCreateShader(xenos::ShaderType type, std::span<const u32> ucode,
                                              u64 hash) {
  // Inserts a null pointer for an unknown hash, which is then filled in. A known hash returns the
  // existing shader and ignores the other arguments.
  std::unique_ptr<D3D12Shader>& shader = shaders_[hash];
  if (!shader)
    shader =
        std::make_unique<D3D12Shader>(type, hash, ucode.data(), ucode.size(), /*byte_swap=*/true);
  return shader.get();
}

const Pipeline* PipelineCache::ConfigurePipeline(const PipelineDrawState& draw) {
  const PipelineDescription description =
      BuildPipelineDescription(regs_, draw, pixel_shader_interlock_);
  // Consecutive draws often share a pipeline, so comparing with the last one saves hashing the
  // description. The pointer stays usable as the map grows, since an unordered_map does not move
  // its elements.
  if (!current_pipeline_ || current_pipeline_->runtime.description != description) {
    if (const auto found = pipelines_.find(description); found != pipelines_.end()) {
      perf::IncrementCounter(perf::CounterId::kPipelineCacheHits);
      current_pipeline_ = &found->second;
    } else {
      // Null after a failure, which makes the next draw search the map again.
      current_pipeline_ = CreateForDraw(description, draw);
    }
  }
  return current_pipeline_;
}

Pipeline* PipelineCache::CreateForDraw(const PipelineDescription& description,
                                       const PipelineDrawState& draw) {
  auto* vertex_shader = static_cast<D3D12Translation*>(draw.vertex_shader);
  auto* pixel_shader = static_cast<D3D12Translation*>(draw.pixel_shader);
  if (!EnsureTranslated(vertex_shader) || !EnsureTranslated(pixel_shader)) return nullptr;
  Pipeline* pipeline = CreatePipeline(description, vertex_shader, pixel_shader,
                                      FLAGS_async_shader_compilation_storage_());
  if (!pipeline) return nullptr;
  perf::IncrementCounter(perf::CounterId::kPipelineCacheMisses);
  // Comes after EnsureTranslated() has recorded the shaders, so they precede the pipeline that
  // refers to them. The state object may still be in creation at this point.
  if (storage_) storage_->Append(description);
  return pipeline;
}

Pipeline* PipelineCache::CreatePipeline(const PipelineDescription& description,
                                        D3D12Translation* vertex_shader,
                                        D3D12Translation* pixel_shader, bool asynchronous) {
  const auto modification = VertexShaderModification::FromValue(vertex_shader->modification());
  ID3D12RootSignature* root_signature = root_signatures_.GetRootSignature(
      vertex_shader->shader(), pixel_shader ? &pixel_shader->shader() : nullptr,
      IsDomainShader(modification.host_vertex_shader_type));
  // Checked before the map is touched, so that a failure leaves no unusable entry for later draws
  // to find.
  if (!root_signature) return nullptr;

  Pipeline& pipeline = pipelines_[description];
  // The runtime description must be complete before the job is queued, because a creation thread
  // reads it without a lock of its own.
  pipeline.runtime = {description, root_signature, vertex_shader, pixel_shader};
  if (description.geometry_shader != GeometryShaderKind::kNone) {
    pipeline.runtime.geometry_shader = GetOrCreateGeometryShader(description.geometry_shader_key());
  }
  QEL_PROFILE_PLOT("gpu/pipeline_cache/pipelines", pipelines_.size());

  const auto create_state = [this, &pipeline] {
    // Lets the jobs left in the queue finish quickly when the game ends. Their pipelines keep a
    // null state.
    if (kernel_state_.is_shutting_down()) return;
    // Detach() hands the reference over to the pipeline, whose destructor releases it.
    pipeline.state = state_factory_.CreateD3D12Pipeline(pipeline.runtime).Detach();
  };
  // With no threads, a queued job would wait until somebody drains the queue, so it runs right
  // here instead.
  if (asynchronous && creation_queue_.has_threads()) {
    creation_queue_.Push(create_state);
  } else {
    create_state();
  }
  return &pipeline;
}

const std::vector<u32>& PipelineCache::GetOrCreateGeometryShader(GeometryShaderKey key) {
  // One lookup both finds and inserts. The returned reference outlasts later insertions, as the
  // map keeps its elements in place.
  const auto [entry, is_new] = geometry_shaders_.try_emplace(key.value);
  if (is_new) GenerateGeometryShader(key, entry->second);
  return entry->second;
}

// A missing pixel shader needs no translation.
bool PipelineCache::EnsureTranslated(D3D12Translation* translation) {
  if (!translation) return true;
  D3D12Shader& shader = translation->shader();
  if (!translation->is_translated() && !translator_.TranslateAnalyzedShader(*translation)) {
    QEL_LOG_ERROR(log::gpu, "Failed to translate the {} shader!",
                  shader.type() == xenos::ShaderType::kVertex ? "vertex" : "pixel");
  }
  // Also catches a translation that turned out invalid on an earlier draw. Such a shader is not
  // recorded by this call.
  if (!translation->is_valid()) return false;
  // Also when the translation is older than the storage: the new pipeline's record needs the
  // shader.
  if (storage_ && shader.storage_index() != storage_index_) {
    // Marks the shader itself rather than the translation, so further translations of it do not
    // append its microcode again.
    shader.set_storage_index(storage_index_);
    storage_->Append(shader);
  }
  return true;
}

}  // namespace qel::graphics::d3d12
