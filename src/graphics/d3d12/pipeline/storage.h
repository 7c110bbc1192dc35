#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <condition_variable>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "graphics/d3d12/pipeline/description.h"
#include "graphics/d3d12/worker_thread.h"

namespace qel::graphics::d3d12 {

// A title's two append-only cache files: the microcode of its shaders and the descriptions of its
// pipelines. Each record carries a hash, so whatever a crash left incomplete is found and cut off
// at the next start. A thread of its own writes the records, so that draws never wait for the disk.
class PipelineStorage {
 public:
  struct StoredShader {
    xenos::ShaderType type;
    u64 hash;
    std::vector<u32> ucode;  // big-endian
  };
  struct Contents {
    // Absent when the shader file was started afresh.
    std::optional<std::vector<StoredShader>> shaders;
    std::vector<PipelineDescription> pipelines;
  };

  // Reads the valid records into `contents`. Returns null, with an error logged, when the files
  // cannot be opened.
  static std::unique_ptr<PipelineStorage> Open(const std::filesystem::path& cache_root,
                                               u32 title_id, bool pixel_shader_interlock,
                                               Contents& contents);
  // Writes the records that are still queued.
  ~PipelineStorage();

  // Any thread may append.
  void Append(const Shader& shader);
  void Append(const PipelineDescription& description);

 private:
  class File;

  PipelineStorage(std::unique_ptr<File> shaders, std::unique_ptr<File> pipelines);
  void WriterMain();

  // Used by the writer alone.
  const std::unique_ptr<File> shader_file_;
  const std::unique_ptr<File> pipeline_file_;

  std::mutex mutex_;
  std::condition_variable wake_writer_;
  // Guarded by the mutex.
  std::vector<u8> queued_shaders_;
  std::vector<u8> queued_pipelines_;
  bool stopping_ = false;

  WorkerThread writer_;  // last, so that it is joined first
};

}  // namespace qel::graphics::d3d12
