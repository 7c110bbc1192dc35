/*
 * Turns stored shaders and pipeline descriptions back into translations and pipelines.
 * InitializeShaderStorage opens the storage and then runs two steps whose order matters:
 * LoadStoredShaders translates on several threads, and CreateStoredPipelines looks up the finished
 * translations and queues pipelines built from them. The descriptions drive both steps, since they
 * tell which modifications of a shader are needed. What cannot be recreated is skipped, and a
 * shutdown stops the translation between two shaders.
 */
#include <qel/logging.h>
#include <qel/system/kernel_state.h>

#include <algorithm>
#include <chrono>
#include <set>
#include <unordered_map>

#include "graphics/d3d12/pipeline/pipeline_cache.h"

// Recreates the shaders and pipelines of a title's earlier runs.
namespace qel::graphics::d3d12 {
namespace {

using Clock = std::chrono::steady_clock;

i64 MillisecondsSince(Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

void TranslateStoredShader(D3D12Shader& shader, const std::set<u64>& modifications,
                           PipelineTranslator& translator, string::StringBuffer& disassembly) {
  // Translation works on the analysis, so this comes first, and once is enough for all the
  // modifications.
  shader.AnalyzeUcode(disassembly);
  for (const u64 modification : modifications) {
    // Taken before GetOrCreateTranslation, which would hide whether the entry is new. Only an
    // entry added here is removed on failure; an older one may be in use elsewhere.
    const bool existed = shader.GetTranslation(modification) != nullptr;
    D3D12Translation& translation = *shader.GetOrCreateTranslation(modification);
    // A failure is forgotten, so that it is reported again if the title really needs the shader.
    if (!translation.is_translated() && !translator.TranslateAnalyzedShader(translation) &&
        !existed) {
      shader.DestroyTranslation(modification);
    }
  }
}

}  // namespace

void PipelineCache::InitializeShaderStorage(const std::filesystem::path& cache_root, u32 title_id,
                                            bool blocking) {
  // The old storage is closed before Open, which may be given the same files again.
  storage_.reset();
  PipelineStorage::Contents contents;
  storage_ = PipelineStorage::Open(cache_root, title_id, pixel_shader_interlock_, contents);
  if (!storage_) return;
  // A new number makes the mark on every shader of an earlier storage stale, without a walk over
  // the shaders.
  ++storage_index_;
  if (contents.shaders) LoadStoredShaders(contents);
  if (!contents.pipelines.empty()) CreateStoredPipelines(contents.pipelines, blocking);
}

void PipelineCache::LoadStoredShaders(const PipelineStorage::Contents& contents) {
  const Clock::time_point start = Clock::now();
  std::unordered_map<u64, std::set<u64>> needed_modifications;
  for (const PipelineDescription& description : contents.pipelines) {
    needed_modifications[description.vertex_shader_hash].insert(
        description.vertex_shader_modification);
    // A hash of 0 means that the pipeline has no pixel shader.
    if (description.pixel_shader_hash)
      needed_modifications[description.pixel_shader_hash].insert(
          description.pixel_shader_modification);
  }

  struct Job {
    D3D12Shader* shader;
    const std::set<u64>* modifications;
  };
  std::vector<Job> jobs;
  for (const PipelineStorage::StoredShader& stored : *contents.shaders) {
    D3D12Shader* shader = GetOrCreateShader(stored.type, stored.ucode, stored.hash);
    // A shader stored twice is already marked at its second record. Without this check two threads
    // could get the same shader.
    if (shader->storage_index() == storage_index_) continue;
    shader->set_storage_index(storage_index_);
    // A shader that no description names gets an empty set here, so it is analyzed but not
    // translated. The pointer stays valid because an unordered_map does not move its elements when
    // it grows.
    jobs.push_back({shader, &needed_modifications[stored.hash]});
  }

  // Each shader belongs to the one thread that takes its job, so this needs no lock.
  std::atomic<std::size_t> next_job{0};
  const auto run_jobs = [&](PipelineTranslator& translator) {
    string::StringBuffer disassembly;
    // The increment claims an index, so no two threads get the same job. An index past the end
    // only ends the loop.
    for (std::size_t i; !kernel_state_.is_shutting_down() && (i = next_job++) < jobs.size();) {
      TranslateStoredShader(*jobs[i].shader, *jobs[i].modifications, translator, disassembly);
    }
  };
  std::vector<WorkerThread> helpers;
  // The calling thread works too, hence the 1: with 8 processors and 3 jobs there are 2 helpers,
  // and with 0 or 1 job there are none.
  while (helpers.size() + 1 < std::min<std::size_t>(GetProcessorCountForPools(), jobs.size())) {
    helpers.emplace_back("Shader Translation", [&, with_dxil = translator_.disassembles_dxil()] {
      PipelineTranslator translator(translator_settings_, with_dxil);
      run_jobs(translator);
    });
  }
  run_jobs(translator_);
  // The helpers refer to locals of this function, so they have to end before it returns, also on a
  // shutdown.
  helpers.clear();
  if (kernel_state_.is_shutting_down()) return;
  QEL_LOG_INFO(log::gpu, "Translated {} shaders from the storage in {} milliseconds", jobs.size(),
               MillisecondsSince(start));
}

void PipelineCache::CreateStoredPipelines(std::span<const PipelineDescription> descriptions,
                                          bool blocking) {
  const Clock::time_point start = Clock::now();
  u32 count = 0;
  for (const PipelineDescription& description : descriptions) {
    if (pipelines_.contains(description)) continue;
    D3D12Translation* vertex_shader = FindValidTranslation(description.vertex_shader_hash,
                                                           description.vertex_shader_modification);
    D3D12Translation* pixel_shader =
        FindValidTranslation(description.pixel_shader_hash, description.pixel_shader_modification);
    // The vertex shader is required, but a missing pixel shader only matters if the description
    // names one.
    if (!vertex_shader || (description.pixel_shader_hash && !pixel_shader)) continue;
    if (CreatePipeline(description, vertex_shader, pixel_shader, /*asynchronous=*/true)) ++count;
  }
  if (blocking) {
    creation_queue_.AwaitCompletion();
  } else {
    creation_queue_.RunQueued();
  }
  if (kernel_state_.is_shutting_down()) return;
  QEL_LOG_INFO(log::gpu,
               "Created {} graphics pipelines (not including reading the descriptions) from the "
               "storage in {} milliseconds",
               count, MillisecondsSince(start));
}

// Only looks up, and returns null alike for an unknown shader, an unknown modification and a
// translation that is not valid.
D3D12Translation* PipelineCache::FindValidTranslation(u64 hash, u64 modification) const {
  const auto shader = shaders_.find(hash);
  D3D12Translation* translation =
      shader != shaders_.end() ? shader->second->GetTranslation(modification) : nullptr;
  return translation && translation->is_valid() ? translation : nullptr;
}

}  // namespace qel::graphics::d3d12
