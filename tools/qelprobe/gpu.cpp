/*
 * Draws a small test picture with Direct3D 12 and saves it as a PNG, or just creates the provider
 * when no file is asked for. Scene's constructor creates the resources and an open command list;
 * Render records the upload, the clears and two draws; ReadBack adds a copy, runs the list and
 * waits before it reads the pixels. The list is then closed and not reset, and two textures are
 * left in other states than they began in, so one Scene serves one Render call. Check turns
 * failures into exceptions.
 */
#include <fmt/core.h>
#include <qel/filesystem/replace_file.h>
#include <qel/path.h>
#include <qel/ui/d3d12/d3d12_submission_tracker.h>
#include <qel/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <qel/ui/d3d12/d3d12_util.h>
#include <stb_image_write.h>

#include <cstring>
#include <stdexcept>

#include "command.h"
#include "shaders/scene_frag.h"
#include "shaders/scene_vert.h"

namespace qel::probe {
namespace {

using namespace ui::d3d12;

constexpr u32 kSize = 256;
// Direct3D 12 wants the rows of a buffer's texture data at multiples of 256 bytes. 256 * 4 = 1024
// meets this without padding, which another kSize might not.
constexpr u32 kRowPitch = kSize * 4;
constexpr DXGI_FORMAT kColorFormat = DXGI_FORMAT_R8G8B8A8_UNORM;
constexpr DXGI_FORMAT kDepthFormat = DXGI_FORMAT_D24_UNORM_S8_UINT;

// The input layout in CreatePipeline mirrors this order: the position takes bytes 0 to 11, the
// texture coordinates 12 to 19.
struct Vertex {
  float x, y, z, u, v;
};

void Check(bool has_succeeded, const char* action) {
  if (!has_succeeded) throw std::runtime_error(fmt::format("cannot {}", action));
}

// A translucent checkered triangle over a two-coloured background, and a line that pierces it: its
// left half is in front of the triangle and its right half behind.
class Scene {
 public:
  explicit Scene(const D3D12Provider& provider);

  // Returns the picture as a PNG file.
  std::string Render();

 private:
  ComPtr<ID3D12Resource> CreateResource(
      const D3D12_RESOURCE_DESC& desc, D3D12_RESOURCE_STATES state,
      const D3D12_HEAP_PROPERTIES& heap = util::kHeapPropertiesDefault) const;
  ComPtr<ID3D12DescriptorHeap> CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE type,
                                          D3D12_DESCRIPTOR_HEAP_FLAGS flags = {}) const;
  ComPtr<ID3D12PipelineState> CreatePipeline(D3D12_PRIMITIVE_TOPOLOGY_TYPE topology) const;
  void Transition(ID3D12Resource& resource, D3D12_RESOURCE_STATES before,
                  D3D12_RESOURCE_STATES after);
  void UploadPattern();
  void BindAndClearTargets();
  void Draw(ID3D12PipelineState& pipeline, D3D_PRIMITIVE_TOPOLOGY topology,
            std::span<const Vertex> vertices, const std::array<float, 4>& tint);
  std::string ReadBack();

  // Held by reference, so the provider must outlive the scene.
  const D3D12Provider& provider_;
  ID3D12Device& device_;
  D3D12UploadBufferPool uploads_;
  ComPtr<ID3D12Resource> color_, depth_, pattern_;
  ComPtr<ID3D12DescriptorHeap> rtv_heap_, dsv_heap_, view_heap_;
  ComPtr<ID3D12RootSignature> root_signature_;
  ComPtr<ID3D12CommandAllocator> allocator_;
  ComPtr<ID3D12GraphicsCommandList> list_;
};

Scene::Scene(const D3D12Provider& provider)
    : provider_(provider), device_(*provider.GetDevice()), uploads_(provider) {
  // Each texture starts in the state of its first use, so no barrier is needed before the clears
  // and the upload.
  color_ = CreateResource(
      util::Texture2DDesc(kColorFormat, kSize, kSize, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET),
      D3D12_RESOURCE_STATE_RENDER_TARGET);
  depth_ = CreateResource(
      util::Texture2DDesc(kDepthFormat, kSize, kSize, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL),
      D3D12_RESOURCE_STATE_DEPTH_WRITE);
  pattern_ =
      CreateResource(util::Texture2DDesc(kColorFormat, 2, 2), D3D12_RESOURCE_STATE_COPY_DEST);
  rtv_heap_ = CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV);
  dsv_heap_ = CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_DSV);
  // Shaders read through this heap, so unlike the other two it must be shader-visible.
  view_heap_ =
      CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);

  const D3D12_DESCRIPTOR_RANGE texture = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  // The order sets the root indices: Render binds the texture table at 0 and Draw the four tint
  // constants at 1.
  const D3D12_ROOT_PARAMETER parameters[] = {util::RootTable(texture), util::RootConstants(0, 4)};
  // Point sampling keeps the checks sharp, and wrapping repeats the 2 x 2 pattern for coordinates
  // above 1.
  const D3D12_STATIC_SAMPLER_DESC sampler = {
      D3D12_FILTER_MIN_MAG_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_WRAP,
      D3D12_TEXTURE_ADDRESS_MODE_WRAP, D3D12_TEXTURE_ADDRESS_MODE_WRAP};
  root_signature_ = util::CreateRootSignature(
      provider,
      {2, parameters, 1, &sampler, D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT});
  Check(bool(root_signature_), "create the root signature");
  // A new command list is open for recording, so the methods can use it without a reset.
  Check(SUCCEEDED(device_.CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                                 IID_PPV_ARGS(&allocator_))) &&
            SUCCEEDED(device_.CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator_.Get(),
                                                nullptr, IID_PPV_ARGS(&list_))),
        "create a command list");
}

ComPtr<ID3D12Resource> Scene::CreateResource(const D3D12_RESOURCE_DESC& desc,
                                             D3D12_RESOURCE_STATES state,
                                             const D3D12_HEAP_PROPERTIES& heap) const {
  ComPtr<ID3D12Resource> resource;
  Check(SUCCEEDED(device_.CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &desc, state,
                                                  nullptr, IID_PPV_ARGS(&resource))),
        "create a resource");
  return resource;
}

ComPtr<ID3D12DescriptorHeap> Scene::CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE type,
                                               D3D12_DESCRIPTOR_HEAP_FLAGS flags) const {
  const D3D12_DESCRIPTOR_HEAP_DESC desc = {type, 1, flags};
  ComPtr<ID3D12DescriptorHeap> heap;
  Check(SUCCEEDED(device_.CreateDescriptorHeap(&desc, IID_PPV_ARGS(&heap))),
        "create a descriptor heap");
  return heap;
}

// Triangles and lines need a pipeline each, because the topology type is part of the pipeline
// state and must agree with the topology set in Draw.
ComPtr<ID3D12PipelineState> Scene::CreatePipeline(D3D12_PRIMITIVE_TOPOLOGY_TYPE topology) const {
  const D3D12_INPUT_ELEMENT_DESC elements[] = {
      {"POSITION", 0, DXGI_FORMAT_R32G32B32_FLOAT},
      {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, D3D12_APPEND_ALIGNED_ELEMENT}};
  // Colours blend by source alpha: 0.6 mixes 60% of the new colour with 40% of the old. The
  // target's own alpha is kept, so the 1 from the clears survives into the PNG. Translucent pixels
  // write depth as well.
  const D3D12_GRAPHICS_PIPELINE_STATE_DESC desc = {
      .pRootSignature = root_signature_.Get(),
      .VS = util::Bytecode(shaders::scene_vert),
      .PS = util::Bytecode(shaders::scene_frag),
      .BlendState = {.RenderTarget = {{.BlendEnable = true,
                                       .SrcBlend = D3D12_BLEND_SRC_ALPHA,
                                       .DestBlend = D3D12_BLEND_INV_SRC_ALPHA,
                                       .BlendOp = D3D12_BLEND_OP_ADD,
                                       .SrcBlendAlpha = D3D12_BLEND_ZERO,
                                       .DestBlendAlpha = D3D12_BLEND_ONE,
                                       .BlendOpAlpha = D3D12_BLEND_OP_ADD,
                                       .RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL}}},
      .SampleMask = D3D12_DEFAULT_SAMPLE_MASK,
      .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID,
                          .CullMode = D3D12_CULL_MODE_BACK,
                          .DepthClipEnable = true},
      .DepthStencilState = {true, D3D12_DEPTH_WRITE_MASK_ALL, D3D12_COMPARISON_FUNC_LESS},
      .InputLayout = {elements, 2},
      .PrimitiveTopologyType = topology,
      .NumRenderTargets = 1,
      .RTVFormats = {kColorFormat},
      .DSVFormat = kDepthFormat,
      .SampleDesc = {1}};
  ComPtr<ID3D12PipelineState> pipeline;
  Check(SUCCEEDED(device_.CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(&pipeline))),
        "create a pipeline");
  return pipeline;
}

// Only records the barrier. `before` must be the state that the resource has at this point of the
// list.
void Scene::Transition(ID3D12Resource& resource, D3D12_RESOURCE_STATES before,
                       D3D12_RESOURCE_STATES after) {
  const D3D12_RESOURCE_BARRIER barrier = util::TransitionBarrier(&resource, before, after);
  list_->ResourceBarrier(1, &barrier);
}

void Scene::UploadPattern() {
  // Each row takes 256 bytes of the upload buffer although its two texels fill only 8, because the
  // copy demands that alignment.
  constexpr u32 kPitch = D3D12_TEXTURE_DATA_PITCH_ALIGNMENT;
  // The lowest byte is red, so 0xFF2020E0 is an opaque red (E0, 20, 20).
  constexpr u32 kTexels[2][2] = {{0xFFFFFFFF, 0xFF2020E0}, {0xFF2020E0, 0xFFFFFFFF}};
  D3D12_TEXTURE_COPY_LOCATION source = {
      .Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
      .PlacedFootprint = {.Footprint = {kColorFormat, 2, 2, 1, kPitch}}};
  u8* bytes = uploads_.Request(1, 2 * kPitch, D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT,
                               &source.pResource, &source.PlacedFootprint.Offset, nullptr);
  Check(bytes, "upload the texture");
  for (u32 y = 0; y < 2; ++y) std::memcpy(bytes + y * kPitch, kTexels[y], sizeof(kTexels[y]));
  const D3D12_TEXTURE_COPY_LOCATION dest = {pattern_.Get()};
  list_->CopyTextureRegion(&dest, 0, 0, 0, &source, nullptr);
  Transition(*pattern_, D3D12_RESOURCE_STATE_COPY_DEST, D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
  // Takes effect at once, not when the list runs. The null description takes the format and size
  // from the resource.
  device_.CreateShaderResourceView(pattern_.Get(), nullptr,
                                   view_heap_->GetCPUDescriptorHandleForHeapStart());
}

void Scene::BindAndClearTargets() {
  const D3D12_CPU_DESCRIPTOR_HANDLE rtv = rtv_heap_->GetCPUDescriptorHandleForHeapStart();
  const D3D12_CPU_DESCRIPTOR_HANDLE dsv = dsv_heap_->GetCPUDescriptorHandleForHeapStart();
  device_.CreateRenderTargetView(color_.Get(), nullptr, rtv);
  device_.CreateDepthStencilView(depth_.Get(), nullptr, dsv);
  list_->OMSetRenderTargets(1, &rtv, false, &dsv);

  constexpr float kSky[] = {0.1f, 0.2f, 0.6f, 1}, kGround[] = {0.1f, 0.4f, 0.1f, 1};
  // 256 * 2 / 3 is 170 in integers, so the ground covers rows 170 to 255 of the sky.
  constexpr D3D12_RECT kWhole = {0, 0, kSize, kSize}, kLowerPart = {0, kSize * 2 / 3, kSize, kSize};
  list_->ClearRenderTargetView(rtv, kSky, 0, nullptr);
  list_->ClearRenderTargetView(rtv, kGround, 1, &kLowerPart);
  // Depth 1 is the farthest value, so whatever is nearer passes the LESS test at first.
  list_->ClearDepthStencilView(dsv, D3D12_CLEAR_FLAG_DEPTH, 1, 0, 0, nullptr);
  constexpr D3D12_VIEWPORT kViewport = {0, 0, kSize, kSize, 0, 1};
  list_->RSSetViewports(1, &kViewport);
  // Scissoring cannot be turned off in Direct3D 12, so without a rectangle nothing would be drawn.
  list_->RSSetScissorRects(1, &kWhole);
}

void Scene::Draw(ID3D12PipelineState& pipeline, D3D_PRIMITIVE_TOPOLOGY topology,
                 std::span<const Vertex> vertices, const std::array<float, 4>& tint) {
  D3D12_VERTEX_BUFFER_VIEW view = {.SizeInBytes = u32(vertices.size_bytes()),
                                   .StrideInBytes = sizeof(Vertex)};
  // Fills in the view's GPU address and returns the place to write to. The vertices must stay
  // there until the list has run, since the draw only refers to them.
  u8* bytes = uploads_.Request(1, view.SizeInBytes, alignof(Vertex), nullptr, nullptr,
                               &view.BufferLocation);
  Check(bytes, "upload the vertices");
  std::memcpy(bytes, vertices.data(), view.SizeInBytes);
  list_->SetPipelineState(&pipeline);
  list_->SetGraphicsRoot32BitConstants(1, 4, tint.data(), 0);
  list_->IASetPrimitiveTopology(topology);
  list_->IASetVertexBuffers(0, 1, &view);
  list_->DrawInstanced(u32(vertices.size()), 1, 0, 0);
}

std::string Scene::ReadBack() {
  // The CPU cannot read the render target directly, so the picture is copied to a readback buffer
  // of 1024 * 256 bytes.
  const ComPtr<ID3D12Resource> buffer =
      CreateResource(util::BufferDesc(kRowPitch * kSize), D3D12_RESOURCE_STATE_COPY_DEST,
                     util::kHeapPropertiesReadback);
  const D3D12_TEXTURE_COPY_LOCATION source = {color_.Get()};
  const D3D12_TEXTURE_COPY_LOCATION dest = {buffer.Get(),
                                            D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
                                            {{0, {kColorFormat, kSize, kSize, 1, kRowPitch}}}};
  Transition(*color_, D3D12_RESOURCE_STATE_RENDER_TARGET, D3D12_RESOURCE_STATE_COPY_SOURCE);
  list_->CopyTextureRegion(&dest, 0, 0, 0, &source, nullptr);
  Check(SUCCEEDED(list_->Close()), "record the commands");

  D3D12SubmissionTracker tracker;
  Check(tracker.Initialize(&device_, provider_.GetDirectQueue()), "create a fence");
  ID3D12CommandList* lists[] = {list_.Get()};
  provider_.GetDirectQueue()->ExecuteCommandLists(1, lists);
  // The wait must follow the queueing, and the pixels may not be read before it ends. Removing a
  // device also signals its fences, so a finished wait alone does not prove that the commands ran.
  Check(tracker.NextSubmission() && tracker.AwaitAllSubmissionsCompletion() &&
            SUCCEEDED(device_.GetDeviceRemovedReason()),
        "run the commands");

  void* pixels;
  Check(SUCCEEDED(buffer->Map(0, nullptr, &pixels)), "read the picture");
  std::string png;
  // The encoder passes its context pointer, here the string, back with the bytes; a lambda without
  // captures converts to the plain function pointer it takes.
  const auto append = [](void* text, void* bytes, int size) {
    static_cast<std::string*>(text)->append(static_cast<const char*>(bytes), size);
  };
  Check(stbi_write_png_to_func(append, &png, kSize, kSize, 4, pixels, kRowPitch),
        "encode the picture");
  return png;
}

std::string Scene::Render() {
  const ComPtr<ID3D12PipelineState> triangles =
      CreatePipeline(D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE);
  const ComPtr<ID3D12PipelineState> lines = CreatePipeline(D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE);
  UploadPattern();
  BindAndClearTargets();
  // The heap has to be set before a table that points into it, and the root signature before its
  // arguments.
  list_->SetDescriptorHeaps(1, view_heap_.GetAddressOf());
  list_->SetGraphicsRootSignature(root_signature_.Get());
  list_->SetGraphicsRootDescriptorTable(0, view_heap_->GetGPUDescriptorHandleForHeapStart());

  // Listed clockwise with y up. Clockwise faces are front faces by default and back faces are
  // culled, so the order matters.
  constexpr Vertex kTriangle[] = {
      {0, 0.8f, 0.5f, 2, 0}, {0.8f, -0.8f, 0.5f, 4, 4}, {-0.8f, -0.8f, 0.5f, 0, 4}};
  // Depth runs from 0.1 to 0.9 and meets the triangle's 0.5 at x = 0. Both ends use the centre of
  // the first, white texel: 0.25 * 2 = 0.5.
  constexpr Vertex kLine[] = {{-0.95f, -0.2f, 0.1f, 0.25f, 0.25f},
                              {0.95f, 0.1f, 0.9f, 0.25f, 0.25f}};
  // The triangle goes first: its depth then rejects the right half of the line, which would
  // otherwise show through the translucent surface.
  Draw(*triangles, D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST, kTriangle, {1, 1, 1, 0.6f});
  Draw(*lines, D3D_PRIMITIVE_TOPOLOGY_LINELIST, kLine, {1, 1, 0, 1});
  return ReadBack();
}

}  // namespace

// The provider logs the adapter and its features.
int gpu(const Arguments& arguments) {
  const std::unique_ptr<D3D12Provider> provider = D3D12Provider::Create();
  if (!arguments.Has("png")) return 0;
  const std::string file = arguments.Get("png");
  // The picture is finished before ReplaceFile is called, so a failed rendering leaves the file
  // alone.
  if (const std::error_code error =
          filesystem::ReplaceFile(to_path(file), Scene(*provider).Render())) {
    throw std::runtime_error(fmt::format("cannot write {}: {}", file, error.message()));
  }
  return 0;
}

}  // namespace qel::probe
