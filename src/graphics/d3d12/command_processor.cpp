/*
 * Builds, serves and tears down the Direct3D 12 side of the command processor. SetupContext
 * creates the parts in dependency order through CreateMemoryCaches, CreateDescriptorHeaps and
 * CreateDrawCaches, and ShutdownContext releases them in reverse. A flag and the device's binding
 * tier choose at setup between bindless and bindful resources, and that choice reaches the heaps,
 * root signatures, caches and bindings. Copies, memory writes and occlusion events are then passed
 * on to the parts that handle them, while context_ready_ marks the time in which all parts exist.
 */
#include "graphics/d3d12/command_processor.h"

#include <qel/logging.h>
#include <qel/system/xmemory.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/constant_buffers.h"
#include "graphics/d3d12/descriptor_heaps.h"
#include "graphics/d3d12/flags.h"
#include "graphics/d3d12/graphics_system.h"
#include "graphics/d3d12/occlusion_queries.h"
#include "graphics/d3d12/pipeline/pipeline_cache.h"
#include "graphics/d3d12/primitive_processor.h"
#include "graphics/d3d12/readback.h"
#include "graphics/d3d12/render_target/render_target_cache.h"
#include "graphics/d3d12/resource_bindings.h"
#include "graphics/d3d12/root_signatures.h"
#include "graphics/d3d12/shared_memory.h"
#include "graphics/d3d12/submission_queue.h"
#include "graphics/d3d12/swap_renderer.h"
#include "graphics/d3d12/texture/texture_cache.h"
#include "graphics/d3d12/vertex_buffer_residency.h"
#include "graphics/flags.h"

namespace qel::graphics::d3d12 {
namespace {

bool CheckInitialized(bool succeeded, const char* what) {
  if (!succeeded) QEL_LOG_ERROR(log::gpu, "Failed to initialize {}", what);
  return succeeded;
}

std::string DescribeBackEnd(const RenderTargetOptions& options) {
  return fmt::format(
      "Direct3D 12 - {}{}", options.path == RenderTargetPath::kRov ? "ROV" : "RTV/DSV",
      options.is_scaled() ? fmt::format(" {}x{}", options.scale_x, options.scale_y) : "");
}

// Samples as zero in all components.
void CreateNullTextureView(ID3D12Device* device, D3D12_SRV_DIMENSION dimension,
                           D3D12_CPU_DESCRIPTOR_HANDLE handle) {
  constexpr auto kZero = D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_0;
  D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      DXGI_FORMAT_R8G8B8A8_UNORM, dimension,
      D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(kZero, kZero, kZero, kZero)};
  // The dimension selects which member of the description's union is read, so only the matching
  // one may be filled.
  if (dimension == D3D12_SRV_DIMENSION_TEXTURE2DARRAY) {
    desc.Texture2DArray = {.MipLevels = 1, .ArraySize = 1};
  } else if (dimension == D3D12_SRV_DIMENSION_TEXTURE3D) {
    desc.Texture3D = {.MipLevels = 1};
  } else {
    desc.TextureCube = {.MipLevels = 1};
  }
  // With no resource to take a dimension and format from, Direct3D needs the full description
  // here.
  device->CreateShaderResourceView(nullptr, &desc, handle);
}

}  // namespace

D3D12CommandProcessor::D3D12CommandProcessor(D3D12GraphicsSystem* graphics_system,
                                             system::KernelState* kernel_state)
    : CommandProcessor(graphics_system, kernel_state) {
  backend_memexport_flag_name_ = "d3d12_readback_memexport";
}

D3D12CommandProcessor::~D3D12CommandProcessor() {
  // submissions_ exists from early in SetupContext until ShutdownContext resets it, so it tells
  // whether a shutdown is still due, also after a setup that failed halfway.
  if (submissions_)
    QEL_FATAL("The Direct3D 12 command processor was destroyed without being shut down");
}

std::string D3D12CommandProcessor::GetWindowTitleText() const {
  std::lock_guard lock(title_mutex_);
  return title_;
}

ui::d3d12::D3D12Provider& D3D12CommandProcessor::provider() const {
  return *static_cast<ui::d3d12::D3D12Provider*>(graphics_system_->provider());
}

ID3D12Device* D3D12CommandProcessor::device() const { return provider().GetDevice(); }

bool D3D12CommandProcessor::SetupContext() {
  if (!CheckInitialized(CommandProcessor::SetupContext(), "base command processor context"))
    return false;
  debug_markers_enabled_ = IsGpuDebugMarkersEnabled();
  // Bindless needs both the flag and binding tier 2 or higher. This is decided before the parts
  // are created, because the steps below choose them by it.
  bindless_resources_used_ = FLAGS_d3d12_bindless_storage_() &&
                             provider().GetResourceBindingTier() >= D3D12_RESOURCE_BINDING_TIER_2;

  submissions_ = std::make_unique<SubmissionQueue>(device(), provider().GetDirectQueue());
  // Each step uses what earlier ones made: the heaps need the submission queue, the root
  // signatures the render target path, and the draw caches the heaps and root signatures. The
  // first failure ends the chain, and context_ready_ is not set.
  if (!submissions_->Initialize(FLAGS_d3d12_async_submission_storage_()) || !CreateMemoryCaches() ||
      !CreateDescriptorHeaps() || !CreateDrawCaches()) {
    return false;
  }
  swap_renderer_ = std::make_unique<SwapRenderer>(*this, gamma_ramp());
  if (!swap_renderer_->Initialize()) return false;
  readback_ = std::make_unique<Readback>(*this, *memory_);
  // The views come from the shared memory, the render target cache and the swap renderer, so this
  // waits until all three exist.
  if (bindless_resources_used_) WriteSystemBindlessViews();
  const RenderTargetOptions& options = render_target_cache_->options();
  occlusion_queries_ = std::make_unique<OcclusionQueries>(*this, options.scale_x * options.scale_y);

  context_ready_ = true;
  std::lock_guard lock(title_mutex_);
  title_ = DescribeBackEnd(options);
  return true;
}

bool D3D12CommandProcessor::CreateMemoryCaches() {
  u32 scale_x, scale_y;
  const bool scale_valid = TextureCache::GetConfigDrawResolutionScale(scale_x, scale_y);
  // Clamping comes first in the condition so that it also runs when the configured scale was
  // reported as invalid. Setup then goes on with the reduced scale.
  if (!D3D12TextureCache::ClampDrawResolutionScaleToMaxSupported(scale_x, scale_y, provider()) ||
      !scale_valid) {
    QEL_LOG_WARN(log::gpu,
                 "The requested draw resolution scale is not supported by the device or the "
                 "emulator, reducing to {}x{}",
                 scale_x, scale_y);
  }
  shared_memory_ = std::make_unique<D3D12SharedMemory>(*this, *memory_);
  if (!CheckInitialized(shared_memory_->Initialize(), "shared memory")) return false;
  render_target_cache_ = std::make_unique<D3D12RenderTargetCache>(
      *register_file_, *memory_, scale_x, scale_y, *this, bindless_resources_used_);
  if (!CheckInitialized(render_target_cache_->Initialize(), "the render target cache"))
    return false;
  constant_buffers_ = std::make_unique<ConstantBuffers>(provider(), *register_file_, *submissions_);
  return true;
}

bool D3D12CommandProcessor::CreateDescriptorHeaps() {
  if (bindless_resources_used_) {
    bindless_heaps_ = std::make_unique<BindlessHeaps>(device(), *submissions_, commands_);
    if (!bindless_heaps_->Initialize()) return false;
  } else {
    bindful_heaps_ = std::make_unique<BindfulHeaps>(device(), *submissions_, commands_);
  }
  // CreateMemoryCaches must have run by now, as the choice between ROV and RTV/DSV comes from the
  // render target cache.
  root_signatures_ =
      std::make_unique<RootSignatures>(provider(), bindless_resources_used_,
                                       render_target_cache_->GetPath() == RenderTargetPath::kRov);
  return root_signatures_->Initialize();
}

bool D3D12CommandProcessor::CreateDrawCaches() {
  primitive_processor_ =
      std::make_unique<D3D12PrimitiveProcessor>(*register_file_, *memory_, *shared_memory_, *this);
  if (!CheckInitialized(primitive_processor_->Initialize(), "the geometric primitive processor"))
    return false;
  // Takes the scale from the render target cache rather than from the configuration, so that both
  // caches work at the same one, including after a reduction.
  texture_cache_ =
      D3D12TextureCache::Create(*register_file_, *shared_memory_, render_target_cache_->scale_x(),
                                render_target_cache_->scale_y(), *this, bindless_resources_used_);
  if (!CheckInitialized(texture_cache_ != nullptr, "the texture cache")) return false;
  pipeline_cache_ =
      std::make_unique<PipelineCache>(provider(), *register_file_, *render_target_cache_,
                                      *root_signatures_, bindless_resources_used_, *kernel_state_);

  if (bindless_resources_used_) {
    resource_bindings_ = std::make_unique<BindlessResourceBindings>(
        *bindless_heaps_, *constant_buffers_, *texture_cache_);
  } else {
    resource_bindings_ = std::make_unique<BindfulResourceBindings>(*bindful_heaps_, *this);
  }
  vertex_buffers_ = std::make_unique<VertexBufferResidency>(*register_file_, *shared_memory_);
  return true;
}

void D3D12CommandProcessor::WriteSystemBindlessViews() {
  using enum SystemBindlessView;
  const auto view = [this](SystemBindlessView index) {
    return GetSystemBindlessViewHandlePair(index).cpu;
  };
  shared_memory_->WriteRawSRVDescriptor(view(kSharedMemoryRawSRV));
  shared_memory_->WriteRawUAVDescriptor(view(kSharedMemoryRawUAV));
  // Reads through a null view return zero and writes to it are dropped, so a shader can be given
  // one where it has no buffer.
  ui::d3d12::util::CreateBufferRawSRV(device(), view(kNullRawSRV), nullptr, 0);
  ui::d3d12::util::CreateBufferRawUAV(device(), view(kNullRawUAV), nullptr, 0);
  render_target_cache_->WriteEdramRawSRVDescriptor(view(kEdramRawSRV));
  render_target_cache_->WriteEdramRawUAVDescriptor(view(kEdramRawUAV));
  // Element sizes of 4, 8 and 16 bytes, each for the shared memory and for the EDRAM.
  for (const u32 size_log2 : {2, 3, 4}) {
    shared_memory_->WriteUintPow2SRVDescriptor(
        GetSharedMemoryUintPow2BindlessSRVHandlePair(size_log2).cpu, size_log2);
    shared_memory_->WriteUintPow2UAVDescriptor(
        GetSharedMemoryUintPow2BindlessUAVHandlePair(size_log2).cpu, size_log2);
    render_target_cache_->WriteEdramUintPow2SRVDescriptor(
        GetEdramUintPow2BindlessSRVHandlePair(size_log2).cpu, size_log2);
    render_target_cache_->WriteEdramUintPow2UAVDescriptor(
        GetEdramUintPow2BindlessUAVHandlePair(size_log2).cpu, size_log2);
  }
  swap_renderer_->WriteGammaRampSRV(SwapRenderer::kTable, view(kGammaRampTableSRV));
  swap_renderer_->WriteGammaRampSRV(SwapRenderer::kPwl, view(kGammaRampPWLSRV));
  CreateNullTextureView(device(), D3D12_SRV_DIMENSION_TEXTURE2DARRAY, view(kNullTexture2DArray));
  CreateNullTextureView(device(), D3D12_SRV_DIMENSION_TEXTURE3D, view(kNullTexture3D));
  CreateNullTextureView(device(), D3D12_SRV_DIMENSION_TEXTURECUBE, view(kNullTextureCube));
}

void D3D12CommandProcessor::ShutdownContext() {
  // The GPU may still be using what is released below. The flag is cleared in the same step, so a
  // second shutdown does not wait again, and resetting empty pointers does nothing.
  if (std::exchange(context_ready_, false)) AwaitAllSubmissions();

  // Destructors use the objects that were created before them.
  occlusion_queries_.reset();
  readback_.reset();
  swap_renderer_.reset();
  vertex_buffers_.reset();
  resource_bindings_.reset();
  // Shaders come from the pipeline cache's LoadShader, so the pointers to them go before the cache
  // does.
  active_vertex_shader_ = active_pixel_shader_ = nullptr;
  pipeline_cache_.reset();
  texture_cache_.reset();
  primitive_processor_.reset();
  root_signatures_.reset();
  bindful_heaps_.reset();
  bindless_heaps_.reset();
  constant_buffers_.reset();
  render_target_cache_.reset();
  shared_memory_.reset();
  scratch_ = {};
  // Last of the parts, since the constant buffers and descriptor heaps were handed a reference to
  // it when they were created.
  submissions_.reset();

  commands_.Reset();
  barriers_.clear();
  device_removed_ = submission_open_ = frame_open_ = cache_clear_requested_ = false;
  texture_memory_ = {};
  CommandProcessor::ShutdownContext();
}

void D3D12CommandProcessor::ClearCaches() {
  CommandProcessor::ClearCaches();
  // Only notes the request; this back end's own caches are not touched within this call.
  cache_clear_requested_ = true;
}

void D3D12CommandProcessor::InvalidateGpuMemory() {
  if (!context_ready_) return;
  shared_memory_->InvalidateAllPages();
  vertex_buffers_->Reset();
}

void D3D12CommandProcessor::InitializeShaderStorage(const std::filesystem::path& cache_root,
                                                    u32 title_id, bool blocking) {
  CommandProcessor::InitializeShaderStorage(cache_root, title_id, blocking);
  // Needs a finished setup, because pipeline_cache_ is null before CreateDrawCaches and after
  // ShutdownContext.
  pipeline_cache_->InitializeShaderStorage(cache_root, title_id, blocking);
}

Shader* D3D12CommandProcessor::LoadShader(xenos::ShaderType shader_type, u32 guest_address,
                                          const u32* host_ucode, u32 dword_count) {
  return pipeline_cache_->LoadShader(shader_type, host_ucode, dword_count);
}

bool D3D12CommandProcessor::IssueCopy() {
  if (!BeginSubmission(true)) return false;
  SetDebugMarker("Resolve to %08X", (*register_file_)[reg::kRB_COPY_DEST_BASE]);
  draw_util::ResolveInfo resolve;
  if (!render_target_cache_->Resolve(*memory_, *shared_memory_, *texture_cache_, resolve))
    return false;
  // The readback works from the info that a successful resolve fills in, so the failure return
  // above must stay ahead of it.
  const ReadbackResolveMode mode = GetReadbackResolveMode(FLAGS_d3d12_readback_resolve_storage_());
  if (mode != ReadbackResolveMode::kDisabled) readback_->ReadResolve(resolve, mode);
  return true;
}

void D3D12CommandProcessor::OnMemoryWrite(u32 address, u32 length) {
  // Three parts hold state that depends on guest memory, and a packet's write must reach each of
  // them: pending exports, the shared memory and the primitive processor's indices.
  readback_->FinishMemExports(address, length);
  shared_memory_->RangeWrittenByPacket(address, length);
  primitive_processor_->ForgetIndices(address, length);
}

bool D3D12CommandProcessor::ExecutePacketType3_EVENT_WRITE_ZPD(memory::RingBuffer* reader,
                                                               u32 packet, u32 count) {
  const u32 address = (*register_file_)[reg::kRB_SAMPLE_COUNT_ADDR] & xenos::kPhysicalAddressMask;
  // HandleEvent comes last, so it is reached only with queries available and a record that lies
  // wholly in physical memory. Subtracting the record's size from the limit, instead of adding it
  // to the address, rules out overflow.
  const bool measured = FLAGS_occlusion_query_enable_storage_() &&
                        !FLAGS_gpu_skip_draws_storage_() && occlusion_queries_->available() &&
                        address <= xenos::kPhysicalMemorySize - sizeof(xenos::SampleCounts) &&
                        occlusion_queries_->HandleEvent(
                            address, *memory_->TranslatePhysical<xenos::SampleCounts*>(address));
  // The base version reads the packet's word itself, so nothing may be read from the ring before
  // this point. On the measured path that word is read below instead; without that the stream
  // would go out of step.
  if (!measured) return CommandProcessor::ExecutePacketType3_EVENT_WRITE_ZPD(reader, packet, count);
  WriteEventInitiator(pm4::ReadWord(*reader));
  return true;
}

}  // namespace qel::graphics::d3d12
