/*
 * Draws small triangles into 4 x 4 targets and checks which pixels, samples and shader stores come
 * out. The fixture keeps one pipeline description that tests edit and then apply with UseDesc.
 * Begin binds everything else, and it has to run again after a read, since reading submits the
 * list and its state is lost. With the default blending and colour, each draw adds one to the red
 * byte, and TakePicture turns those counts into digits, so a missing, doubled or misplaced draw is
 * visible in the string.
 */
#include <array>

#include "gpu_device.h"
#include "shaders/color_frag.h"
#include "shaders/digits_frag.h"
#include "shaders/patch_tesc.h"
#include "shaders/patch_tese.h"
#include "shaders/per_sample.h"
#include "shaders/positions_vert.h"
#include "shaders/read_samples_comp.h"
#include "shaders/storing_vertices.h"

namespace qel::test {
namespace {

using namespace ui::d3d12::util;
using Words = std::vector<u32>;
using Color = std::array<float, 4>;

// In pixels of the 4 x 4 targets.
struct Point {
  float x, y, z = 0;
};
using Points = std::vector<Point>;

// One triangle that covers the whole target: its long edge runs along x + y = 8 and only touches
// the corner at (4, 4). With no inner seam, each pixel is drawn exactly once. The corners run
// clockwise, so it survives back-face culling.
Points Cover(float z = 0) { return {{0, 0, z}, {8, 0, z}, {0, 8, z}}; }

// Draws by adding a constant colour, so the red channel of a pixel counts how often it was drawn.
class Drawing : public GpuDevice {
 public:
  // These are root parameter indices and must keep the order of the list passed to
  // CreateRootSignature.
  enum Parameter : u32 { kPositions, kColor, kResults, kSource };

  Drawing() {
    const D3D12_DESCRIPTOR_RANGE uav = {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1},
                                 srv = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
    desc.pRootSignature = CreateRootSignature({RootCBV(0, D3D12_SHADER_VISIBILITY_VERTEX),
                                               RootConstants(0, 4, D3D12_SHADER_VISIBILITY_PIXEL),
                                               RootTable(uav), RootTable(srv)});
    CreateBufferRawUAV(device(), views.cpu(0), results, 64);
    // Comes last because Begin binds the root signature and the result view made above.
    Begin();
  }

  // Only writes the descriptor and does not bind it: a target in a new slot takes part in draws
  // after the next Begin. A zero view format means that the storage format is used, while typeless
  // storage needs a typed view. Reusing a slot replaces the descriptor that was there.
  ID3D12Resource* CreateTarget(u32 slot, DXGI_FORMAT storage, DXGI_FORMAT view = {},
                               u32 samples = 1) {
    ID3D12Resource* texture = CreateResource(
        Texture2DDesc(storage, 4, 4, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET, samples));
    const D3D12_RENDER_TARGET_VIEW_DESC rtv = {view ? view : storage};
    device()->CreateRenderTargetView(texture, &rtv, rtvs.cpu(slot));
    return texture;
  }

  ID3D12Resource* CreateDepth(DXGI_FORMAT format, u32 samples = 1) {
    // Later pipelines must name the format of the bound depth buffer, so it is recorded here, and
    // UseDesc has to come after this call.
    desc.DSVFormat = format;
    ID3D12Resource* texture = CreateResource(
        Texture2DDesc(format, 4, 4, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL, samples));
    device()->CreateDepthStencilView(texture, nullptr, dsvs.cpu(0));
    Begin();
    return texture;
  }

  // Binds all three target descriptors and the depth descriptor, whether or not they are null.
  void Begin() {
    // Sets no pipeline, so a test calls UseDesc before it draws again. A scissor, viewport,
    // topology or colour that a test has chosen is put back to the default here.
    const D3D12_CPU_DESCRIPTOR_HANDLE rtv = rtvs.cpu(0), dsv = dsvs.cpu(0);
    const D3D12_VIEWPORT viewport = {0, 0, 4, 4, 0, 1};
    const D3D12_RECT scissor = {0, 0, 16384, 16384};
    // With true, the one handle stands for three consecutive descriptors, starting at slot 0.
    list()->OMSetRenderTargets(3, &rtv, true, &dsv);
    list()->RSSetViewports(1, &viewport);
    list()->RSSetScissorRects(1, &scissor);
    list()->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    list()->SetDescriptorHeaps(1, &views.heap);
    list()->SetGraphicsRootSignature(desc.pRootSignature);
    list()->SetGraphicsRootDescriptorTable(kResults, views.gpu(0));
    // 1 / 255 is one step of an 8-bit channel, so additive blending counts draws exactly.
    SetColor({1 / 255.0f});
  }

  // Edits to the description have no effect on the list until this builds a new pipeline from it.
  void UseDesc() { list()->SetPipelineState(CreatePipeline(desc)); }
  void SetColor(const Color& color) {
    list()->SetGraphicsRoot32BitConstants(kColor, 4, color.data(), 0);
  }
  void SetScissor(const D3D12_RECT& scissor) { list()->RSSetScissorRects(1, &scissor); }

  // The positions start 256 bytes into their buffer.
  void SetPositions(const Points& points) {
    // Sixteen zeroed entries of 16 bytes make up the 256 bytes in front, and constant buffer
    // addresses must be multiples of 256. If the offset were dropped, the shader would read these
    // zeros in place of the points.
    std::vector<Color> positions(16);
    for (const Point& point : points)
      positions.push_back({point.x / 2 - 1, 1 - point.y / 2, point.z, 1});
    list()->SetGraphicsRootConstantBufferView(kPositions,
                                              Upload(positions)->GetGPUVirtualAddress() + 256);
  }

  void Draw(const Points& points) {
    SetPositions(points);
    list()->DrawInstanced(u32(points.size()), 1, 0, 0);
  }

  // The red channel as digits, row by row. Clears the target.
  std::string TakePicture() {
    std::string picture;
    for (u32 pixel : ReadTexture(target)) {
      // After four digits a space goes in, so the length is 4, 9 or 14 at the start of a new row.
      if (picture.size() % 5 == 4) picture += ' ';
      // Red is the lowest byte of the pixel. Only counts up to 9 give a digit.
      picture += char('0' + (pixel & 0xFF));
    }
    // Begin has to precede the clear so that the next picture starts on a list with its state
    // bound.
    Begin();
    list()->ClearRenderTargetView(rtvs.cpu(0), Color{}.data(), 0, nullptr);
    return picture;
  }

  // Has a compute shader write four words to the result buffer, and returns them. The format
  // chooses how the texture is read, for example the stencil plane of a depth buffer. It
  // overwrites view 1 and the start of the results, and ends with Begin, so a pipeline must be set
  // before another draw.
  Words ReadSamples(ID3D12Resource* texture, DXGI_FORMAT format) {
    const D3D12_SHADER_RESOURCE_VIEW_DESC view = {format, D3D12_SRV_DIMENSION_TEXTURE2DMS,
                                                  D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING};
    device()->CreateShaderResourceView(texture, &view, views.cpu(1));
    Barrier();
    // Compute has root arguments of its own, so the tables bound for graphics do not count here.
    // The descriptor heap is shared and still set from Begin.
    list()->SetComputeRootSignature(desc.pRootSignature);
    list()->SetComputeRootDescriptorTable(kResults, views.gpu(0));
    list()->SetComputeRootDescriptorTable(kSource, views.gpu(1));
    list()->SetPipelineState(
        CreateComputePipeline(desc.pRootSignature, shaders::read_samples_comp));
    list()->Dispatch(1, 1, 1);
    const Words samples = ReadBuffer(results, 4);
    Begin();
    return samples;
  }

  // Members are initialised in order of declaration: the target below writes into this heap, so
  // the heap must stay above it.
  const Heap rtvs = CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 3);
  const Heap dsvs = CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1);
  const Heap views = CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 2);
  ID3D12Resource* const results = CreateBuffer(64);
  ID3D12Resource* const target = CreateTarget(0, DXGI_FORMAT_R8G8B8A8_UNORM);
  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc = {
      .VS = Bytecode(shaders::positions_vert),
      .PS = Bytecode(shaders::color_frag),
      .BlendState = {.RenderTarget = {{true,
                                       false,
                                       D3D12_BLEND_ONE,
                                       D3D12_BLEND_ONE,
                                       D3D12_BLEND_OP_ADD,
                                       D3D12_BLEND_ONE,
                                       D3D12_BLEND_ONE,
                                       D3D12_BLEND_OP_ADD,
                                       {},
                                       D3D12_COLOR_WRITE_ENABLE_ALL}}},
      .SampleMask = D3D12_DEFAULT_SAMPLE_MASK,
      .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID,
                          .CullMode = D3D12_CULL_MODE_BACK,
                          .DepthClipEnable = true},
      .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
      .NumRenderTargets = 1,
      .RTVFormats = {DXGI_FORMAT_R8G8B8A8_UNORM},
      .SampleDesc = {1}};
};

TEST_CASE_METHOD(
    Drawing, "edges through pixel centres follow the top-left rule, and clockwise is the front") {
  const Points square = {{0.5f, 0.5f}, {3.5f, 0.5f}, {0.5f, 2.5f},
                         {3.5f, 0.5f}, {3.5f, 2.5f}, {0.5f, 2.5f}};
  UseDesc();
  // The edges run through pixel centres. Centres on the top and left edges count as inside, those
  // on the right and bottom do not, which leaves three columns of two rows. The next draw adds one
  // to every pixel, and its shared diagonal also runs through centres without drawing them twice.
  Draw(square);
  Draw({{0, 0}, {4, 0}, {0, 4}, {4, 0}, {4, 4}, {0, 4}});
  CHECK(TakePicture() == "2221 2221 1111 1111");
  desc.RasterizerState.FrontCounterClockwise = true;
  UseDesc();
  Draw(square);
  // Counter-clockwise now faces front, so the square is culled. This triangle spans x from 0 to 6
  // at the height of the last row's centres, 3.5, and so covers that row alone.
  Draw({{0, 3}, {0, 5}, {8, 3}});
  CHECK(TakePicture() == "0000 0000 0000 1111");
}

TEST_CASE_METHOD(Drawing, "the cut index restarts strips, and lists draw with the same pipeline") {
  desc.IBStripCutValue = D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF;
  desc.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
  UseDesc();
  // The empty first point is skipped by the base vertex of 1, so index 0 means the corner (0, 0).
  SetPositions({{}, {0, 0}, {4, 0}, {0, 1}, {4, 1}, {0, 3}, {4, 3}, {0, 4}, {4, 4}});
  const D3D12_INDEX_BUFFER_VIEW indices = {
      Upload(std::vector<u16>{9, 9, 0, 1, 2, 3, 0xFFFF, 4, 5, 6, 7})->GetGPUVirtualAddress() + 2,
      20, DXGI_FORMAT_R16_UINT};
  list()->IASetIndexBuffer(&indices);
  list()->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
  list()->DrawIndexedInstanced(9, 1, 1, 1, 0);
  list()->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  list()->DrawIndexedInstanced(3, 1, 1, 1, 0);
  // The strips fill rows 0 and 3, and the cut keeps the rows between them empty. The list then
  // draws the triangle (0, 0), (4, 0), (0, 1), which at y = 0.5 reaches x = 2 and so adds two
  // pixels.
  CHECK(TakePicture() == "2211 0000 0000 1111");
}

TEST_CASE_METHOD(Drawing,
                 "root arguments persist across pipelines, and constants change from an offset") {
  UseDesc();
  SetScissor({0, 0, 1, 1});
  SetColor({1 / 255.0f, 2 / 255.0f, 3 / 255.0f, 4 / 255.0f});
  Draw(Cover());
  // Another layout of pushed descriptors.
  desc.VS = Bytecode(shaders::storing_vertices);
  UseDesc();
  SetScissor({1, 0, 2, 1});
  // Sets neither positions nor colour again: both must carry over from the previous pipeline.
  list()->DrawInstanced(3, 1, 0, 0);
  const float blue = 9 / 255.0f;
  // Replaces only the third constant, so red, green and alpha must keep their values.
  list()->SetGraphicsRoot32BitConstants(kColor, 1, &blue, 2);
  SetScissor({2, 0, 3, 1});
  // More constants than one page of the allocator holds.
  for (u32 i = 0; i < 5000; ++i) {
    list()->SetGraphicsRoot32BitConstants(kColor, 1, &blue, 2);
    // Draws of zero vertices leave no trace, so only the last of the 5000 reaches the pixel, and
    // additive blending does not pile up.
    list()->DrawInstanced(i == 4999 ? 3 : 0, 1, 0, 0);
  }
  Words pixels = ReadTexture(target);
  pixels.resize(4);
  CHECK(pixels == Words{0x04030201, 0x04030201, 0x04090201, 0});
}

TEST_CASE_METHOD(Drawing,
                 "the blend factor and the write mask apply, and a gap in the targets is skipped") {
  ID3D12Resource* third = CreateTarget(2, DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_FLOAT);
  // Binds the new slot 2. Slot 1 has no target, and its format stays unknown in the pipeline.
  Begin();
  desc.NumRenderTargets = 3;
  desc.RTVFormats[2] = DXGI_FORMAT_R16G16_FLOAT;
  desc.BlendState.IndependentBlendEnable = true;
  desc.BlendState.RenderTarget[0].SrcBlend = D3D12_BLEND_BLEND_FACTOR;
  // With independent blending, target 2 uses its own entry, in which blending is off and only
  // green may be written.
  desc.BlendState.RenderTarget[2].RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_GREEN;
  UseDesc();
  list()->OMSetBlendFactor(Color{0.2f, 0.4f}.data());
  SetColor({1, 1, 1, 1});
  Draw(Cover());
  // Red is 0.2 * 255 = 51 or 0x33, and green is 0.4 * 255 = 102 or 0x66. Alpha has a blend factor
  // of its own, one, and stays full.
  CHECK(ReadTexture(target)[0] == 0xFF006633);
  // 0x3C00 is 1.0 as a half float, in the upper half for green. Red is masked and stays zero.
  CHECK(ReadTexture(third)[0] == 0x3C000000);
}

TEST_CASE_METHOD(
    Drawing,
    "depth and stencil tests see clears by rectangle, and pipelines may ignore the target") {
  CreateDepth(DXGI_FORMAT_D24_UNORM_S8_UINT);
  // Both rectangles may reach past the target. Depth becomes 0.75 in the two left columns and
  // stencil 0x15 in the two top rows; elsewhere both stay zero.
  const D3D12_RECT left = {-5, 0, 2, 100}, top = {0, 0, 4, 2};
  list()->ClearDepthStencilView(dsvs.cpu(0), D3D12_CLEAR_FLAG_DEPTH, 0.75f, 0, 1, &left);
  list()->ClearDepthStencilView(dsvs.cpu(0), D3D12_CLEAR_FLAG_STENCIL, 0, 0x15, 1, &top);
  const D3D12_DEPTH_STENCILOP_DESC face = {D3D12_STENCIL_OP_KEEP, D3D12_STENCIL_OP_KEEP,
                                           D3D12_STENCIL_OP_INCR, D3D12_COMPARISON_FUNC_EQUAL};
  desc.DepthStencilState = {
      true, D3D12_DEPTH_WRITE_MASK_ALL, D3D12_COMPARISON_FUNC_LESS, true, 0x0F, 0xFF, face, face};
  UseDesc();
  list()->OMSetStencilRef(5);
  // The read mask 0x0F reduces 0x15 to 5, so the stencil test passes in the top rows, and 0.5 is
  // below 0.75 only on the left. The upper left quarter is drawn, its depth becomes 0.5 and its
  // stencil 0x16.
  Draw(Cover(0.5f));
  list()->OMSetStencilRef(6);
  // The stencil now matches 6, but 0.6 is not below 0.5, so nothing is drawn and the stencil is
  // kept. The draw at 0.4 then passes.
  Draw(Cover(0.6f));
  Draw(Cover(0.4f));
  // Depth and stencil stay enabled in the description, but without a depth format they have no
  // effect, so this draw reaches all pixels.
  desc.DSVFormat = DXGI_FORMAT_UNKNOWN;
  UseDesc();
  Draw(Cover(0.9f));
  CHECK(TakePicture() == "3311 3311 1111 1111");
}

TEST_CASE_METHOD(Drawing, "without depth clipping, depth is clamped") {
  ID3D12Resource* depth = CreateDepth(DXGI_FORMAT_D32_FLOAT_S8X24_UINT);
  desc.DepthStencilState = {true, D3D12_DEPTH_WRITE_MASK_ALL, D3D12_COMPARISON_FUNC_ALWAYS};
  UseDesc();
  // A depth of 2 lies beyond the far plane, so this triangle is clipped away entirely. Only the
  // draw after the change counts, and it stores the viewport's maximum depth, 1.
  Draw(Cover(2));
  desc.RasterizerState.DepthClipEnable = false;
  UseDesc();
  Draw(Cover(2));
  CHECK(TakePicture() == "1111 1111 1111 1111");
  CHECK(ReadTexture<float>(depth)[0] == 1);
}

TEST_CASE_METHOD(
    Drawing, "a clear reaches an unbound integer target, whose descriptor is then overwritten") {
  // There is no Begin after this, so slot 1 stays unbound and the clear must work through the
  // descriptor alone.
  ID3D12Resource* integers = CreateTarget(1, DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_UINT);
  const D3D12_RECT second_pixel = {1, 0, 2, 1};
  UseDesc();
  Draw(Cover());
  list()->ClearRenderTargetView(rtvs.cpu(1), Color{65535, 7}.data(), 1, &second_pixel);
  // The clear is recorded but has not run yet, so it must not depend on the descriptor any more.
  device()->CreateRenderTargetView(nullptr, nullptr, rtvs.cpu(1));
  Draw(Cover());
  CHECK(TakePicture() == "2222 2222 2222 2222");
  const Words pixels = ReadTexture(integers);
  CHECK(pixels[0] == 0);
  // The clear's floats become integers: red 65535 fills the lower half and green 7 the upper.
  CHECK(pixels[1] == 0x0007FFFF);
}

TEST_CASE_METHOD(Drawing,
                 "four samples lie in Direct3D's order, obey the mask and export their stencil") {
  // Takes over slot 0 from the default target. Its sample count must match the depth buffer's and
  // the pipeline's, and CreateDepth then binds both.
  ID3D12Resource* color = CreateTarget(0, DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_FLOAT, 4);
  ID3D12Resource* depth = CreateDepth(DXGI_FORMAT_D24_UNORM_S8_UINT, 4);
  // The test passes for any value and stores the reference, which is never set on the list, so the
  // values read below have to come from the shader.
  const D3D12_DEPTH_STENCILOP_DESC face = {D3D12_STENCIL_OP_KEEP, D3D12_STENCIL_OP_KEEP,
                                           D3D12_STENCIL_OP_REPLACE, D3D12_COMPARISON_FUNC_ALWAYS};
  desc.DepthStencilState = {
      .StencilEnable = true, .StencilWriteMask = 0xFF, .FrontFace = face, .BackFace = face};
  desc.PS = Bytecode(shaders::per_sample);
  desc.RTVFormats[0] = DXGI_FORMAT_R16G16_FLOAT;
  desc.SampleDesc.Count = 4;
  // Bit 2 is clear, so sample 2 keeps its zeros in colour and in stencil.
  desc.SampleMask = 0b1011;
  UseDesc();
  Draw(Cover());
  // The half floats 6/16 and 2/16, 14/16 and 6/16, 10/16 and 14/16.
  CHECK(ReadSamples(color, DXGI_FORMAT_R16G16_UINT) ==
        Words{0x36003000, 0x3B003600, 0, 0x39003B00});
  CHECK(ReadSamples(depth, DXGI_FORMAT_X24_TYPELESS_G8_UINT) == Words{10, 11, 0, 13});
}

TEST_CASE_METHOD(
    Drawing, "a vertex shader's stores happen under an empty viewport, with or without a target") {
  desc.VS = Bytecode(shaders::storing_vertices);
  const D3D12_VIEWPORT empty = {};
  list()->RSSetViewports(1, &empty);
  UseDesc();
  Draw(Cover());
  desc.PS = {};
  desc.NumRenderTargets = 0;
  UseDesc();
  // Starts at vertex 3, so this draw's stores, 103 to 105, lie behind those of the first and both
  // can be checked at once. The empty viewport is still set, as UseDesc leaves it alone.
  list()->DrawInstanced(3, 1, 3, 0);
  CHECK(ReadBuffer(results, 7) == Words{100, 101, 102, 103, 104, 105, 0});
  CHECK(TakePicture() == "0000 0000 0000 0000");
}

TEST_CASE_METHOD(
    Drawing,
    "draws without targets follow a growing scissor and a changing sample count, in order") {
  desc.PS = Bytecode(shaders::digits_frag);
  desc.NumRenderTargets = 0;
  for (const auto [digit, samples] : {std::pair(1, 1), {2, 1}, {3, 4}}) {
    desc.RasterizerState.ForcedSampleCount = samples;
    UseDesc();
    SetScissor({0, 0, digit, 1});
    SetColor({float(digit)});
    // Inside the viewport: clipping would split it, and a pixel on the seam would be shaded twice.
    Draw({{0, 0}, {4, 0}, {0, 4}});
  }
  // Each draw appends its digit to the pixels inside its scissor: the first pixel sees 1, 2 and 3,
  // the second 2 and 3, the third only 3. Any other order would change the numbers.
  CHECK(ReadBuffer(results, 4) == Words{123, 23, 3, 0});
}

TEST_CASE_METHOD(Drawing,
                 "an occlusion query counts samples across barriers, and can be used again") {
  const D3D12_QUERY_HEAP_DESC heap_desc = {D3D12_QUERY_HEAP_TYPE_OCCLUSION, 4};
  ComPtr<ID3D12QueryHeap> heap;
  REQUIRE(device()->CreateQueryHeap(&heap_desc, IID_PPV_ARGS(&heap)) == S_OK);
  UseDesc();
  // Drawn before the query begins, so its 16 samples must not be counted.
  Draw(Cover());
  for (const i32 width : {3, 1}) {
    list()->BeginEvent(1, "query", 6);
    list()->BeginQuery(heap.Get(), D3D12_QUERY_TYPE_OCCLUSION, 2);
    SetScissor({0, 0, width, 1});
    Draw(Cover());
    Barrier();
    list()->SetMarker(1, "second draw", 12);
    Draw(Cover());
    list()->EndQuery(heap.Get(), D3D12_QUERY_TYPE_OCCLUSION, 2);
    // The width also picks the place: width 3 writes 2 * 3 = 6 samples to byte 24, the fourth
    // value, and width 1 writes 2 to byte 8, the second. Both rounds use query 2.
    list()->ResolveQueryData(heap.Get(), D3D12_QUERY_TYPE_OCCLUSION, 2, 1, results, 8 * width);
  }
  list()->EndEvent();
  CHECK(ReadBuffer<u64>(results, 4) == std::vector<u64>{0, 2, 0, 6});
}

TEST_CASE_METHOD(Drawing,
                 "a patch has the hull shader's input control points and comes out clockwise") {
  desc.HS = Bytecode(shaders::patch_tesc);
  desc.DS = Bytecode(shaders::patch_tese);
  desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH;
  UseDesc();
  list()->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST);
  // With 4.2 in place of 4, no pixel centre lies on the long edge. Back faces are culled, so a
  // patch with the wrong winding would leave the picture empty.
  Draw({{0, 0}, {4.2f, 0}, {0, 4.2f}});
  CHECK(TakePicture() == "1111 1110 1100 1000");
}

}  // namespace
}  // namespace qel::test
