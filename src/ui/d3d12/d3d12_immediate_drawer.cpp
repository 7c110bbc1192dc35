/*
 * Draws UI batches of textured, coloured triangles and lines into the command list of the current
 * paint. Begin takes over the paint's submission numbers, releases what the GPU has finished with
 * and forgets the cached bindings. BeginDrawBatch then copies the geometry into upload memory, and
 * Draw binds only the state that differs from the previous draw. New textures wait in upload
 * buffers until UploadTextures can record their copies. Resources the GPU may still need are kept
 * in retired_resources_ with the submission that has to complete first.
 */
#include "ui/d3d12/d3d12_immediate_drawer.h"

#include <qel/logging.h>

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "shaders/immediate_frag.h"
#include "shaders/immediate_vert.h"
#include "ui/d3d12/d3d12_swap_chain_pipeline.h"

namespace qel::ui::d3d12 {
namespace {

// Must match the order of the parameter array in CreatePipelines.
enum RootParameter : u32 { kTexture, kSampler, kCoordinateSpaceSizeInv };

constexpr u32 kDescriptorsPerPage = 2048;
// Four bytes per pixel, which CreateTextureResource relies on when it computes the size of a
// source row.
constexpr DXGI_FORMAT kTextureFormat = DXGI_FORMAT_R8G8B8A8_UNORM;

// The offsets come from ImmediateVertex itself, but the formats don't: changing a field's type
// there means changing its format here.
constexpr D3D12_INPUT_ELEMENT_DESC kInputLayout[] = {
    {"POSITION", 0, DXGI_FORMAT_R32G32_FLOAT, 0, offsetof(ImmediateVertex, x)},
    {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, offsetof(ImmediateVertex, u)},
    {"COLOR", 0, DXGI_FORMAT_R8G8B8A8_UNORM, 0, offsetof(ImmediateVertex, color)},
};

// Colour is blended by source alpha. Alpha is summed instead, so drawing something translucent
// doesn't lower the alpha already in the target.
constexpr D3D12_RENDER_TARGET_BLEND_DESC kAlphaBlending = {
    .BlendEnable = true,
    .SrcBlend = D3D12_BLEND_SRC_ALPHA,
    .DestBlend = D3D12_BLEND_INV_SRC_ALPHA,
    .BlendOp = D3D12_BLEND_OP_ADD,
    .SrcBlendAlpha = D3D12_BLEND_ONE,
    .DestBlendAlpha = D3D12_BLEND_ONE,
    .BlendOpAlpha = D3D12_BLEND_OP_ADD,
    .RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL,
};

template <typename... Args>
void LogFailure(fmt::format_string<Args...> what, Args&&... args) {
  QEL_LOG_ERROR(log::core, "D3D12ImmediateDrawer: Failed to {}",
                fmt::format(what, std::forward<Args>(args)...));
}

}  // namespace

// Gives back null if a pipeline or the samplers can't be created, so callers never see a
// half-built drawer.
std::unique_ptr<D3D12ImmediateDrawer> D3D12ImmediateDrawer::Create(const D3D12Provider& provider) {
  std::unique_ptr<D3D12ImmediateDrawer> drawer(new D3D12ImmediateDrawer(provider));
  return drawer->CreatePipelines() && drawer->CreateSamplers() ? std::move(drawer) : nullptr;
}

D3D12ImmediateDrawer::D3D12ImmediateDrawer(const D3D12Provider& provider)
    : provider_(provider),
      vertex_buffer_pool_(provider),
      texture_descriptor_pool_(provider.GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                               kDescriptorsPerPage) {}

D3D12ImmediateDrawer::~D3D12ImmediateDrawer() {
  // Has to happen here rather than in the base destructor, where virtual calls no longer reach
  // this class's overrides.
  SetPresenter(nullptr);
  // Texture objects belong to their creators and may outlive the drawer, so their pointers back to
  // it are cleared.
  for (D3D12ImmediateTexture* texture : textures_) {
    texture->drawer = nullptr;
    texture->resource.Reset();
  }
}

bool D3D12ImmediateDrawer::CreatePipelines() {
  const D3D12_DESCRIPTOR_RANGE texture = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  const D3D12_DESCRIPTOR_RANGE sampler = {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 1};
  const D3D12_ROOT_PARAMETER parameters[] = {
      util::RootTable(texture, D3D12_SHADER_VISIBILITY_PIXEL),
      util::RootTable(sampler, D3D12_SHADER_VISIBILITY_PIXEL),
      util::RootConstants(0, 2, D3D12_SHADER_VISIBILITY_VERTEX),
  };
  // Without the input assembler flag, pipelines with an input layout can't be created from this
  // root signature.
  root_signature_ = util::CreateRootSignature(
      provider_, {.NumParameters = std::size(parameters),
                  .pParameters = parameters,
                  .Flags = D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT});
  if (!root_signature_) {
    LogFailure("create the root signature");
    return false;
  }

  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc = SwapChainPipelineDesc(
      root_signature_.Get(), shaders::immediate_vert, shaders::immediate_frag);
  desc.InputLayout = {kInputLayout, std::size(kInputLayout)};
  desc.BlendState.RenderTarget[0] = kAlphaBlending;
  ID3D12Device* device = provider_.GetDevice();
  if (FAILED(device->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(&pipeline_triangle_)))) {
    LogFailure("create the triangle pipeline");
    return false;
  }
  // The topology type is part of a pipeline, so lines need their own. Everything else in the
  // description is shared with the triangle one.
  desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE;
  if (FAILED(device->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(&pipeline_line_)))) {
    LogFailure("create the line pipeline");
    return false;
  }
  return true;
}

bool D3D12ImmediateDrawer::CreateSamplers() {
  ID3D12Device* device = provider_.GetDevice();
  // Each value serves as a slot in the sampler heap too, so together they must cover 0 to 3.
  constexpr SamplerIndex kSamplers[] = {kNearestClamp, kLinearClamp, kNearestRepeat, kLinearRepeat};
  const D3D12_DESCRIPTOR_HEAP_DESC heap = {D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, std::size(kSamplers),
                                           D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE};
  if (FAILED(device->CreateDescriptorHeap(&heap, IID_PPV_ARGS(&sampler_heap_)))) {
    LogFailure("create the sampler descriptor heap");
    return false;
  }
  for (const SamplerIndex index : kSamplers) {
    const bool linear = index == kLinearClamp || index == kLinearRepeat;
    // Relies on the order of the enumeration: both repeat samplers at kNearestRepeat or above,
    // both clamp samplers below it.
    const D3D12_TEXTURE_ADDRESS_MODE address = index >= kNearestRepeat
                                                   ? D3D12_TEXTURE_ADDRESS_MODE_WRAP
                                                   : D3D12_TEXTURE_ADDRESS_MODE_CLAMP;
    const D3D12_SAMPLER_DESC sampler = {
        .Filter = linear ? D3D12_FILTER_MIN_MAG_LINEAR_MIP_POINT : D3D12_FILTER_MIN_MAG_MIP_POINT,
        .AddressU = address,
        .AddressV = address,
        .AddressW = address,
        .MaxAnisotropy = 1,
    };
    device->CreateSampler(&sampler,
                          provider_.OffsetSamplerDescriptor(
                              sampler_heap_->GetCPUDescriptorHandleForHeapStart(), index));
  }
  return true;
}

void D3D12ImmediateDrawer::OnLeavePresenter() {
  // Must come first: the lines below release retired resources and reset submission numbers, which
  // is only allowed once the GPU is done with the last paint.
  static_cast<D3D12Presenter*>(presenter())
      ->AwaitUISubmissionCompletionFromUIThread(last_paint_submission_index_);
  // The next presenter numbers its submissions from the start.
  for (D3D12ImmediateTexture* texture : textures_) texture->last_usage_submission_index = 0;
  retired_resources_.clear();
  vertex_buffer_pool_.ChangeSubmissionTimeline();
  texture_descriptor_pool_.ChangeSubmissionTimeline();
  // Pending texture uploads are kept. They haven't been recorded in any command list, so the next
  // presenter's first Begin can still record them.
  last_paint_submission_index_ = last_completed_submission_index_ = 0;
}

std::unique_ptr<ImmediateTexture> D3D12ImmediateDrawer::CreateTexture(u32 width, u32 height,
                                                                      ImmediateTextureFilter filter,
                                                                      bool repeat, const u8* data) {
  auto texture = std::make_unique<D3D12ImmediateTexture>(width, height);
  texture->drawer = this;
  // Registered even if creating the resource fails, because Draw skips textures that aren't in
  // this list. A texture without a resource is drawn as plain white.
  textures_.push_back(texture.get());
  texture->resource = CreateTextureResource(width, height, data);
  if (!texture->resource) return texture;
  const bool linear = filter == ImmediateTextureFilter::kLinear;
  texture->sampler_index =
      repeat ? (linear ? kLinearRepeat : kNearestRepeat) : (linear ? kLinearClamp : kNearestClamp);
  return texture;
}

// Copies the pixels into an upload buffer and queues the GPU copy, as there may be no command list
// to record it in yet. The data must be width * height * 4 bytes with no padding between rows, and
// isn't needed after the return. Returns null on failure, with nothing queued.
ComPtr<ID3D12Resource> D3D12ImmediateDrawer::CreateTextureResource(u32 width, u32 height,
                                                                   const u8* data) {
  ID3D12Device* device = provider_.GetDevice();
  const D3D12_HEAP_FLAGS not_zeroed = provider_.GetHeapFlagCreateNotZeroed();
  PendingTextureUpload upload;
  const D3D12_RESOURCE_DESC texture_desc = util::Texture2DDesc(kTextureFormat, width, height);
  if (FAILED(device->CreateCommittedResource(&util::kHeapPropertiesDefault, not_zeroed,
                                             &texture_desc, D3D12_RESOURCE_STATE_COPY_DEST, nullptr,
                                             IID_PPV_ARGS(&upload.texture)))) {
    LogFailure("create a {}x{} texture", width, height);
    return nullptr;
  }
  u64 size;
  // Gives the row pitch the GPU copy requires and the buffer size that results from it.
  device->GetCopyableFootprints(&texture_desc, 0, 1, 0, &upload.layout, nullptr, nullptr, &size);
  const D3D12_RESOURCE_DESC buffer_desc = util::BufferDesc(size);
  if (FAILED(device->CreateCommittedResource(&util::kHeapPropertiesUpload, not_zeroed, &buffer_desc,
                                             D3D12_RESOURCE_STATE_GENERIC_READ, nullptr,
                                             IID_PPV_ARGS(&upload.buffer)))) {
    LogFailure("create an upload buffer for a {}x{} texture", width, height);
    return nullptr;
  }
  // An empty range tells the driver that the CPU won't read the buffer.
  const D3D12_RANGE nothing_read = {};
  void* mapping;
  if (FAILED(upload.buffer->Map(0, &nothing_read, &mapping))) {
    LogFailure("map an upload buffer for a {}x{} texture", width, height);
    return nullptr;
  }
  const size_t row_size = size_t{width} * sizeof(u32);
  // Rows are copied one by one because D3D12 aligns the row pitch to 256 bytes. At a width of 100,
  // source rows are 400 bytes apart but destination rows 512.
  for (size_t y = 0; y < height; ++y) {
    std::memcpy(
        static_cast<u8*>(mapping) + upload.layout.Offset + y * upload.layout.Footprint.RowPitch,
        data + y * row_size, row_size);
  }
  upload.buffer->Unmap(0, nullptr);
  // The queue keeps its own reference, so the copy remains valid if the texture object is
  // destroyed before it is recorded.
  return texture_uploads_pending_.emplace_back(std::move(upload)).texture;
}

// Needs an open paint, as it records into that paint's command list and stamps resources with its
// submission number.
void D3D12ImmediateDrawer::UploadTextures() {
  if (texture_uploads_pending_.empty()) return;
  std::vector<D3D12_RESOURCE_BARRIER> barriers;
  for (const PendingTextureUpload& upload : texture_uploads_pending_) {
    const D3D12_TEXTURE_COPY_LOCATION dest = {.pResource = upload.texture.Get(),
                                              .Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX,
                                              .SubresourceIndex = 0};
    const D3D12_TEXTURE_COPY_LOCATION source = {.pResource = upload.buffer.Get(),
                                                .Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
                                                .PlacedFootprint = upload.layout};
    command_list()->CopyTextureRegion(&dest, 0, 0, 0, &source, nullptr);
    barriers.push_back(util::TransitionBarrier(upload.texture.Get(), D3D12_RESOURCE_STATE_COPY_DEST,
                                               D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE));
    // The texture is retired along with the buffer because a copy doesn't count as usage in
    // last_usage_submission_index. If it were destroyed without having been drawn, nothing else
    // would keep it alive until the copy is done.
    retired_resources_.push_back({upload.texture, last_paint_submission_index_});
    retired_resources_.push_back({upload.buffer, last_paint_submission_index_});
  }
  texture_uploads_pending_.clear();
  // One call for all textures, after all copies, since each must stay in the copy destination
  // state until its own copy.
  command_list()->ResourceBarrier(static_cast<u32>(barriers.size()), barriers.data());
}

void D3D12ImmediateDrawer::OnImmediateTextureDestroyed(D3D12ImmediateTexture& texture) {
  std::erase(textures_, &texture);
  // With submission 5 completed, a texture last drawn in 6 is kept until 6 completes, while one
  // last drawn in 5 can go now.
  if (texture.last_usage_submission_index > last_completed_submission_index_) {
    retired_resources_.push_back({texture.resource, texture.last_usage_submission_index});
  }
}

ID3D12GraphicsCommandList* D3D12ImmediateDrawer::command_list() const {
  return static_cast<D3D12UIDrawContext*>(ui_draw_context())->command_list();
}

void D3D12ImmediateDrawer::Begin(UIDrawContext& context, float coordinate_space_width,
                                 float coordinate_space_height) {
  // Comes first because command_list() and the coordinate space size used below are read back
  // through the base class.
  ImmediateDrawer::Begin(context, coordinate_space_width, coordinate_space_height);
  const auto& d3d12_context = static_cast<D3D12UIDrawContext&>(context);
  // Both numbers must be updated before the cleanup and the uploads, which compare and stamp with
  // them.
  last_paint_submission_index_ = d3d12_context.submission_index_current();
  last_completed_submission_index_ = d3d12_context.submission_index_completed();
  std::erase_if(retired_resources_, [this](const RetiredResource& retired) {
    return retired.last_usage_submission_index <= last_completed_submission_index_;
  });
  vertex_buffer_pool_.Reclaim(last_completed_submission_index_);
  texture_descriptor_pool_.Reclaim(last_completed_submission_index_);
  UploadTextures();

  const D3D12_VIEWPORT viewport = {.Width = static_cast<float>(context.render_target_width()),
                                   .Height = static_cast<float>(context.render_target_height()),
                                   .MaxDepth = 1};
  // The vertex shader gets the reciprocals, so it can scale positions by multiplying.
  const float size_inv[] = {1 / this->coordinate_space_width(),
                            1 / this->coordinate_space_height()};
  command_list()->RSSetViewports(1, &viewport);
  command_list()->SetGraphicsRootSignature(root_signature_.Get());
  command_list()->SetGraphicsRoot32BitConstants(kCoordinateSpaceSizeInv, std::size(size_inv),
                                                size_inv, 0);
  // The cache describes the state of one command list, so nothing from an earlier paint may be
  // taken as still bound.
  bound_ = {};
}

// Copies data into upload memory tied to the current submission and returns its GPU address, or
// nothing if the pool can't supply the space.
std::optional<D3D12_GPU_VIRTUAL_ADDRESS> D3D12ImmediateDrawer::Upload(const void* data, u32 size,
                                                                      u32 alignment) {
  D3D12_GPU_VIRTUAL_ADDRESS address;
  u8* mapping = vertex_buffer_pool_.Request(last_paint_submission_index_, size, alignment, nullptr,
                                            nullptr, &address);
  if (!mapping) return std::nullopt;
  std::memcpy(mapping, data, size);
  return address;
}

void D3D12ImmediateDrawer::BeginDrawBatch(const ImmediateDrawBatch& batch) {
  if (batch.vertex_count <= 0) return;
  const u32 vertices_size = batch.vertex_count * sizeof(ImmediateVertex);
  const auto vertices = Upload(batch.vertices, vertices_size, alignof(ImmediateVertex));
  if (!vertices) return LogFailure("get a buffer for {} vertices", batch.vertex_count);
  const D3D12_VERTEX_BUFFER_VIEW vertex_view = {*vertices, vertices_size, sizeof(ImmediateVertex)};
  command_list()->IASetVertexBuffers(0, 1, &vertex_view);

  // Remembered for Draw, which has to choose between the indexed and non-indexed calls.
  batch_has_index_buffer_ = batch.indices != nullptr;
  if (batch_has_index_buffer_) {
    const u32 indices_size = batch.index_count * sizeof(u16);
    const auto indices = Upload(batch.indices, indices_size, alignof(u16));
    if (!indices) return LogFailure("get a buffer for {} indices", batch.index_count);
    const D3D12_INDEX_BUFFER_VIEW index_view = {*indices, indices_size, DXGI_FORMAT_R16_UINT};
    command_list()->IASetIndexBuffer(&index_view);
  }
  // Set only after all uploads have succeeded, as Draw relies on it to know that the buffers are
  // bound.
  batch_open_ = true;
}

void D3D12ImmediateDrawer::Draw(const ImmediateDraw& draw) {
  if (!batch_open_ || !BindScissor(draw)) return;
  // A dialog's owner may have deleted its pictures since it drew them.
  if (draw.texture && std::ranges::find(textures_, draw.texture) == textures_.end()) return;
  // Picks up textures created since Begin. Their copies and barriers have to be recorded before
  // the draw that samples them.
  UploadTextures();
  if (!BindTexture(static_cast<D3D12ImmediateTexture*>(draw.texture)) ||
      !BindPipeline(draw.primitive_type)) {
    return;
  }
  if (batch_has_index_buffer_) {
    // base_vertex is added to every index here. Without indices it is the first vertex to draw,
    // and index_offset is ignored.
    command_list()->DrawIndexedInstanced(draw.count, 1, draw.index_offset, draw.base_vertex, 0);
  } else {
    command_list()->DrawInstanced(draw.count, 1, static_cast<u32>(draw.base_vertex), 0);
  }
}

bool D3D12ImmediateDrawer::BindScissor(const ImmediateDraw& draw) {
  std::array<u32, 4> scissor;
  // These names refer to the array's elements, so the call below fills the array that is then
  // compared with the cached one.
  auto& [x, y, width, height] = scissor;
  // False means there is nothing to draw, and Draw drops the call.
  if (!ScissorToRenderTarget(draw, x, y, width, height)) return false;
  if (std::exchange(bound_.scissor, scissor) != scissor) {
    const D3D12_RECT rect = {static_cast<i32>(x), static_cast<i32>(y), static_cast<i32>(x + width),
                             static_cast<i32>(y + height)};
    command_list()->RSSetScissorRects(1, &rect);
  }
  return true;
}

// Binds the texture's view and sampler, or a white view for a null texture. Returns false if no
// descriptor could be reserved, in which case the draw must be skipped.
bool D3D12ImmediateDrawer::BindTexture(D3D12ImmediateTexture* texture) {
  ID3D12Resource* resource = texture ? texture->resource.Get() : nullptr;
  // Comparing raw pointers works because a destroyed texture that was drawn in this paint stays in
  // retired_resources_, so a new resource can't get its address meanwhile.
  const bool texture_changed = resource != bound_.texture;
  u32 descriptor;
  // An unchanged texture asks for 0 descriptors and keeps using the bound one. If its heap has
  // been replaced, the full count of 1 applies and the view is written again in the new heap.
  const u64 heap_index = texture_descriptor_pool_.Request(
      last_paint_submission_index_, bound_.heap_index, texture_changed ? 1 : 0, 1, descriptor);
  if (heap_index == D3D12DescriptorHeapPool::kHeapIndexInvalid) return false;
  // Set on every draw, even when nothing is rebound, so that destroying the texture retires it for
  // the right submission.
  if (texture) texture->last_usage_submission_index = last_paint_submission_index_;

  const bool heap_changed = std::exchange(bound_.heap_index, heap_index) != heap_index;
  if (heap_changed) {
    // Both heaps are passed together because each call replaces the whole set.
    ID3D12DescriptorHeap* const heaps[] = {texture_descriptor_pool_.GetLastRequestHeap(),
                                           sampler_heap_.Get()};
    command_list()->SetDescriptorHeaps(std::size(heaps), heaps);
    bound_.sampler_index.reset();  // setting heaps invalidates the tables
  }
  if (heap_changed || texture_changed) {
    // Reading a null view gives zeros, so all four channels are forced to 1. Untextured draws then
    // share the shader and show the plain vertex colour.
    constexpr u32 kOne = D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_1;
    const D3D12_SHADER_RESOURCE_VIEW_DESC view = {
        .Format = kTextureFormat,
        .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
        .Shader4ComponentMapping =
            resource ? D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING
                     : D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(kOne, kOne, kOne, kOne),
        .Texture2D = {.MipLevels = 1},
    };
    provider_.GetDevice()->CreateShaderResourceView(
        resource, &view,
        provider_.OffsetViewDescriptor(texture_descriptor_pool_.GetLastRequestHeapCPUStart(),
                                       descriptor));
    command_list()->SetGraphicsRootDescriptorTable(
        kTexture, provider_.OffsetViewDescriptor(
                      texture_descriptor_pool_.GetLastRequestHeapGPUStart(), descriptor));
    bound_.texture = resource;
  }
  const SamplerIndex sampler = texture ? texture->sampler_index : kNearestClamp;
  // An empty cache entry differs from every sampler, so the table is always set after a heap
  // change.
  if (std::exchange(bound_.sampler_index, sampler) != sampler) {
    command_list()->SetGraphicsRootDescriptorTable(
        kSampler, provider_.OffsetSamplerDescriptor(
                      sampler_heap_->GetGPUDescriptorHandleForHeapStart(), sampler));
  }
  return true;
}

bool D3D12ImmediateDrawer::BindPipeline(ImmediatePrimitiveType primitive_type) {
  if (bound_.primitive_type == primitive_type) return true;
  const bool lines = primitive_type == ImmediatePrimitiveType::kLines;
  // Unknown primitive types are refused before any state changes, leaving the cache correct for
  // the next draw.
  if (!lines && primitive_type != ImmediatePrimitiveType::kTriangles) return false;
  command_list()->SetPipelineState((lines ? pipeline_line_ : pipeline_triangle_).Get());
  // Set along with the pipeline because the two must agree on lines or triangles.
  command_list()->IASetPrimitiveTopology(lines ? D3D_PRIMITIVE_TOPOLOGY_LINELIST
                                               : D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  bound_.primitive_type = primitive_type;
  return true;
}

}  // namespace qel::ui::d3d12
