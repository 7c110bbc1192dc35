#pragma once

#include <qel/ui/graphics_provider.h>

#include <cstring>
#include <deque>
#include <optional>
#include <vector>

#include "graphics/command_processor.h"
#include "graphics/graphics_system.h"
#include "graphics/primitive_processor.h"
#include "graphics/shared_memory.h"
#include "graphics/util/draw.h"
#include "graphics/util/draw_extent_estimator.h"
#include "graphics/util/draw_resolve.h"

// A back end without a host GPU, which writes down what it is asked to do.
namespace qel::graphics::test {

using Ranges = std::vector<std::pair<u32, u32>>;

// Notes requested uploads and allocations and reports success for all of them, without copying
// data anywhere.
class RecordingSharedMemory : public SharedMemory {
 public:
  explicit RecordingSharedMemory(memory::Memory& memory) : SharedMemory(memory) {
    InitializeTracking();
  }
  using SharedMemory::FindPageInUse;
  using SharedMemory::InitializeSparseHostGpuMemory;

  Ranges uploads;       // in pages
  Ranges byte_uploads;  // of parts of pages
  Ranges allocations;   // in granules

 private:
  bool AllocateSparseHostGpuMemoryRange(u32 first, u32 count) override {
    allocations.emplace_back(first, count);
    return true;
  }
  bool UploadRanges(const Ranges& ranges) override {
    for (const auto& [first, count] : ranges) {
      // Converts page numbers to bytes. Without this mark the pages would count as outdated and be
      // uploaded again at the next request.
      MarkRangeValid(first << page_size_log2(), count << page_size_log2(), false);
      uploads.emplace_back(first, count);
    }
    return true;
  }
  bool UploadBytes(u32 start, u32 length) override {
    // Unlike UploadRanges, this marks nothing as valid.
    byte_uploads.emplace_back(start, length);
    return true;
  }
};

class RecordingPrimitiveProcessor : public PrimitiveProcessor {
 public:
  using PrimitiveProcessor::HostFeatures;
  // Those of the Direct3D 12 back end.
  static constexpr HostFeatures kUsualFeatures = {.full_32bit_indices = true,
                                                  .quad_lists = true,
                                                  .point_sprites = true,
                                                  .rectangle_lists = true};

  RecordingPrimitiveProcessor(const RegisterFile& registers, memory::Memory& memory,
                              SharedMemory& shared_memory, HostFeatures features = kUsualFeatures)
      : PrimitiveProcessor(registers, memory, shared_memory) {
    // Called here and not by the base constructor, so that any virtual call it makes reaches the
    // overrides below and finds the buffers constructed.
    InitializeCommon(features);
  }

  // The built-in or converted indices of a result, as its vertex shader would get them.
  std::vector<u32> GetIndices(const PrimitiveProcessingResult& result) const;

  // Built-in handles are byte offsets into this buffer.
  std::vector<u8> builtin_buffer;
  // A deque does not move its elements when it grows at the end, so pointers handed out earlier
  // stay good until the list is cleared.
  std::deque<std::vector<u8>> converted_buffers;

 private:
  bool InitializeBuiltinIndexBuffer(size_t size, const std::function<void(void*)>& fill) override {
    // The size has to be set first, because the callback writes straight into the buffer.
    builtin_buffer.resize(size);
    fill(builtin_buffer.data());
    return true;
  }
  void* RequestHostConvertedIndexBufferForCurrentFrame(xenos::IndexFormat format, u32 count, bool,
                                                       u32, u64& handle) override {
    // The handle is the position that the new buffer is about to take: 0 for the first one after a
    // clear.
    handle = converted_buffers.size();
    // An empty vector may return a null pointer, so a conversion without indices still gets one
    // byte.
    return converted_buffers.emplace_back(std::max(count * xenos::IndexSize(format), 1u)).data();
  }
};

// What one accepted draw came to. The index buffer is empty for draws that brought none.
struct RecordedDraw {
  std::optional<IndexBufferInfo> index_buffer;
  PrimitiveProcessingResult primitives;
  draw_util::ViewportInfo viewport;
  draw_util::Scissor scissor;
  u32 max_y;
  std::vector<draw_util::MemExportRange> export_ranges;
};

// What one resolve came to: the copy shader chosen and its group counts in x and y.
struct RecordedResolve {
  draw_util::ResolveInfo info;
  draw_util::ResolveCopyShaderIndex shader;
  std::array<u32, 2> groups;
};

// Read the records only while the ring is idle.
class RecordingCommandProcessor : public CommandProcessor {
 public:
  explicit RecordingCommandProcessor(GraphicsSystem* graphics_system);
  ~RecordingCommandProcessor() override;

  using CommandProcessor::active_pixel_shader;
  using CommandProcessor::active_vertex_shader;
  using CommandProcessor::gamma_ramp;
  using CommandProcessor::ReadRegister;

  // For a processor that was not initialized: executes on the calling thread, and ends every wait
  // at once.
  void ExecuteWithoutWaiting(u32 guest_address, u32 count) {
    worker_running_ = false;
    ExecutePacket(guest_address, count);
  }

  std::vector<RecordedDraw> draws;
  std::vector<RecordedResolve> resolves;
  // Address, width and height of each swap.
  std::vector<std::array<u32, 3>> swaps;
  u32 table_notifications = 0;
  u32 pwl_notifications = 0;
  // Atomic, unlike the records above, so that a test can poll it while another thread sets it.
  std::atomic<u32> shader_storage_title = 0;

 private:
  void IssueSwap(u32 address, u32 width, u32 height) override;
  Shader* LoadShader(xenos::ShaderType type, u32, const u32* ucode, u32 count) override;
  bool IssueDraw(xenos::PrimitiveType, u32, const IndexBufferInfo* index_buffer, bool) override;
  bool IssueCopy() override;
  void OnGammaRamp256EntryTableWritten() override { ++table_notifications; }
  void OnGammaRampPWLWritten() override { ++pwl_notifications; }
  void InitializeShaderStorage(const std::filesystem::path&, u32 title_id, bool) override {
    shader_storage_title = title_id;
  }

  // The primitive processor takes a reference to this, so the order of these members matters both
  // when they are built and when they are destroyed.
  RecordingSharedMemory shared_memory_{*memory_};
  RecordingPrimitiveProcessor primitive_processor_{*register_file_, *memory_, shared_memory_};
  DrawExtentEstimator estimator_{*register_file_, *memory_};
  // Indexed by shader type.
  std::unique_ptr<Shader> shaders_[2];
};

// Creates the recording command processor where a real back end would create one for its host API.
class RecordingGraphicsSystem : public GraphicsSystem {
 public:
  std::string GetHostApiName() const override { return "Recording"; }
  RecordingCommandProcessor& recorder() const {
    // CreateCommandProcessor makes no other type, so the cast holds, but the command processor
    // must already have been created.
    return static_cast<RecordingCommandProcessor&>(*command_processor());
  }

 private:
  // Returns neither a presenter nor a drawer, as nothing is ever shown.
  struct Provider : ui::GraphicsProvider {
    std::unique_ptr<ui::Presenter> CreatePresenter(ui::Presenter::HostGpuLossCallback) override {
      return nullptr;
    }
    std::unique_ptr<ui::ImmediateDrawer> CreateImmediateDrawer() override { return nullptr; }
  };

  std::unique_ptr<ui::GraphicsProvider> CreateProvider() override {
    return std::make_unique<Provider>();
  }
  std::unique_ptr<CommandProcessor> CreateCommandProcessor() override {
    return std::make_unique<RecordingCommandProcessor>(this);
  }
};

}  // namespace qel::graphics::test
