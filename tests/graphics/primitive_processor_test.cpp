/*
 * Checks how guest draws become something that a host can draw: which primitive type, which index
 * buffer and which indices. A scene sets up registers and memory through the real command
 * processor, whose own draws are skipped; the fixture then runs a separate
 * RecordingPrimitiveProcessor on the same state. The tests go from draws that need new indices,
 * through those used in place, tessellated and refused, to the reuse of conversions.
 */
#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

using Features = RecordingPrimitiveProcessor::HostFeatures;
using enum xenos::PrimitiveType;

constexpr auto kGuestDma = IndexBufferType::kGuestDma;
constexpr auto kGuestDmaForExpansion = IndexBufferType::kGuestDmaForExpansion;
constexpr auto kHostBuiltin = IndexBufferType::kHostBuiltin;
constexpr auto kHostConverted = IndexBufferType::kHostConverted;
// GetIndices reports a primitive restart with this value for 16-bit indices too.
constexpr u32 kCut = ~0u;
constexpr Features kUsual = RecordingPrimitiveProcessor::kUsualFeatures;
constexpr Features kNothing = {};

// The scene only sets the registers and the memory; the draw is processed here.
struct PrimitiveFixture : RecordingFixture {
  // Keeps the recorder's own processor away from the draw, so that messages and conversions come
  // from the one below.
  PrimitiveFixture() { SetVariable("gpu_skip_draws", "true"); }

  std::optional<PrimitiveProcessingResult> Process(std::string_view scene, Features features) {
    // Registers outlive a scene, so this undoes what Reset and Tessellated set in an earlier case.
    Run("set PA_SU_SC_MODE_CNTL 0\nset VGT_OUTPUT_PATH_CNTL 0 0");
    Run(scene);
    // A new processor has no conversions to reuse, so no case depends on the ones before it.
    processor.emplace(regs, memory(), shared, features);
    return ProcessAgain();
  }
  // Processes the current registers and memory with the same processor, which may reuse its
  // conversions. Empty if the draw was refused.
  std::optional<PrimitiveProcessingResult> ProcessAgain() {
    PrimitiveProcessingResult result;
    return processor->Process(result) ? std::optional(result) : std::nullopt;
  }

  // Declared before the processor, which refers to it and so must be destroyed first.
  RecordingSharedMemory shared{memory()};
  std::optional<RecordingPrimitiveProcessor> processor;
};

std::string Reset(u32 index, std::string_view draw) {
  return fmt::format(
      "set PA_SU_SC_MODE_CNTL primitive_reset_enable=1\n"
      "set VGT_MULTI_PRIM_IB_RESET_INDX {}\ndraw_indexed {}",
      index, draw);
}

// The major mode is appended to the last line, so the draw has to be the end of the text.
std::string Tessellated(std::string_view mode, std::string_view draw) {
  return fmt::format(
      "set VGT_OUTPUT_PATH_CNTL path_select=Tessellation\n"
      "set VGT_HOS_CNTL tess_mode={}\n{} major_mode=Explicit",
      mode, draw);
}

TEST_CASE_METHOD(PrimitiveFixture, "primitives that the host lacks get other indices") {
  // Incomplete primitives are dropped: 9 vertices make two quads, and a fan of 2 makes nothing. A
  // fan's hub goes last, so 5 vertices give 1 2 0, 2 3 0, 3 4 0. Rectangles and points are
  // expanded to four host vertices each, numbered 4 * primitive + corner.
  const struct {
    std::string scene;
    // Without full 32-bit indices only the low 24 bits are kept, so 0x01020304 becomes 0x020304.
    // Where a reset index is in use this holds with kUsual too: 0xFF000063 matches the reset index
    // 99.
    Features features;
    xenos::PrimitiveType host_type;
    IndexBufferType buffer;
    // With reset index 99, the fan 99 0 1 2 99 99 3 4 5 6 99 7 falls into the runs 0 1 2 and 3 to
    // 6; empty runs and the lone 7 add nothing. A real 0xFFFF beside another reset index must come
    // back as a vertex, which takes wider host indices, since GetIndices reads a 16-bit 0xFFFF as
    // a cut.
    std::vector<u32> indices;
  } cases[] = {
      {"draw TriangleFan 2", kUsual, kTriangleList, kHostBuiltin, {}},
      {"draw TriangleFan 5", kNothing, kTriangleList, kHostBuiltin, {1, 2, 0, 2, 3, 0, 3, 4, 0}},
      {"draw QuadList 9",
       kNothing,
       kTriangleList,
       kHostBuiltin,
       {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}},
      {"draw RectangleList 7",
       kNothing,
       kTriangleStrip,
       kHostBuiltin,
       {0, 1, 2, 3, kCut, 4, 5, 6, 7}},
      {"draw_indexed PointList 0x1000 u16 9",
       kNothing,
       kTriangleStrip,
       kGuestDmaForExpansion,
       {0, 1, 2, 3}},
      {"draw_indexed TriangleFan 0x1000 u16 7 8 9 10",
       kUsual,
       kTriangleList,
       kHostConverted,
       {8, 9, 7, 9, 10, 7}},
      {"draw_indexed LineLoop 0x1000 u32 3 4 0x1000005",
       kUsual,
       kLineStrip,
       kHostConverted,
       {3, 4, 0x1000005, 3}},
      {"draw_indexed LineLoop 0x1000 u16 3", kUsual, kLineStrip, kHostConverted, {}},
      {"draw_indexed QuadList 0x1000 u32 1 2 3 0x01020304 5 6",
       kNothing,
       kTriangleList,
       kHostConverted,
       {1, 2, 3, 1, 3, 0x020304}},
      {"draw_indexed LineLoop 0x1000 u32 0x01020304 0 swap_mode=16in32",
       kNothing,
       kLineStrip,
       kHostConverted,
       {0x010403, 0, 0x010403}},
      {"draw_indexed LineLoop 0x1000 u32 0x01020304 0 swap_mode=8in16",
       kNothing,
       kLineStrip,
       kHostConverted,
       {0x040102, 0, 0x040102}},
      {Reset(99, "TriangleFan 0x1000 u16 99 0 1 2 99 99 3 4 5 6 99 7"),
       kUsual,
       kTriangleList,
       kHostConverted,
       {1, 2, 0, 4, 5, 3, 5, 6, 3}},
      {Reset(99, "TriangleFan 0x1000 u32 99 0xFF000063 99"),
       kUsual,
       kTriangleList,
       kHostConverted,
       {}},
      // Line loops must not be joined to each other.
      {Reset(0xFFFF, "LineLoop 0x1000 u16 1 2 0xFFFF 9 0xFFFF 3 4"),
       kUsual,
       kLineStrip,
       kHostConverted,
       {1, 2, 1, kCut, 3, 4, 3}},
      {Reset(99, "LineLoop 0x1000 u16 1 0xFFFF 99 3 4"),
       kUsual,
       kLineStrip,
       kHostConverted,
       {1, 0xFFFF, 1, kCut, 3, 4, 3}},
      {Reset(99, "LineLoop 0x1000 u32 1 0xFFFFFFFF 99 3 4"),
       kUsual,
       kLineStrip,
       kHostConverted,
       {1, 0xFFFFFF, 1, kCut, 3, 4, 3}},
      {Reset(0x1234, "TriangleStrip 0x1000 u16 1 0x1234 0x3412"),
       kUsual,
       kTriangleStrip,
       kHostConverted,
       {1, kCut, 0x3412}},
      {Reset(0x1234, "TriangleStrip 0x1002 u16 1 0x1234 0xFFFF"),
       kUsual,
       kTriangleStrip,
       kHostConverted,
       {1, kCut, 0xFFFF}},
      {Reset(5, "LineStrip 0x1000 u32 0xAA000005 0xAA000006"),
       kUsual,
       kLineStrip,
       kHostConverted,
       {kCut, 6}},
      {Reset(5, "LineStrip 0x1000 u32 0xAA000005 0xAA000006"),
       kNothing,
       kLineStrip,
       kHostConverted,
       {kCut, 6}},
      {Tessellated("Discrete", "draw_indexed TriangleList 0x1000 u32 0xAA000006"),
       kNothing,
       kTriangleList,
       kHostConverted,
       {6}},
  };
  for (const auto& [scene, features, host_type, buffer, indices] : cases) {
    INFO(scene);
    const auto result = Process(scene, features).value();
    CHECK(result.host_primitive_type == host_type);
    // Required, because GetIndices can read only built-in and converted buffers.
    REQUIRE(result.index_buffer_type == buffer);
    CHECK(processor->GetIndices(result) == indices);
  }

  // The last triangle is 65533, 65534, 0, so the highest vertex is the last index but one.
  CHECK(processor->GetIndices(*Process("draw TriangleFan 65535", kNothing)).end()[-2] == 65534);
  // 65535 vertices hold 16383 whole quads, which end at vertex 65531.
  CHECK(processor->GetIndices(*Process("draw QuadList 65535", kNothing)).back() == 65531);
  // A loop without indices needs no buffer: a fifth vertex is drawn, and the closing index marks
  // it.
  const auto loop = Process("draw LineLoop 4", kUsual).value();
  CHECK((loop.index_buffer_type == IndexBufferType::kNone && loop.host_draw_vertex_count == 5 &&
         loop.line_loop_closing_index == 4));
}

TEST_CASE_METHOD(PrimitiveFixture, "indices that need no rewriting are used in place") {
  using enum xenos::Endian;
  // For 16-bit indices a 32-bit swap mode is reduced to its effect within 16 bits: 8in32 becomes
  // 8in16, and 16in32 becomes none. Reset stays on only for 0xFFFF in a strip. It is turned off if
  // the data lacks the reset index (7), if 16 bits cannot hold it (0x10001), or if the primitives
  // are a list.
  const struct {
    std::string scene;
    u32 count;
    bool reset;
    xenos::Endian endian = k8in16;
  } cases[] = {
      {"draw_indexed QuadList 0x1000 u16 1 2 3 4", 4, false},
      {"draw_indexed LineList 0x1000 u16 1 2 swap_mode=8in32", 2, false},
      {"draw_indexed LineList 0x1000 u16 1 2 swap_mode=16in32", 2, false, xenos::Endian::kNone},
      {"draw_indexed LineList 0x1000 u32 1 2 3 4 num_words=2", 2, false, k8in32},
      {Reset(0xFFFF, "TriangleStrip 0x1000 u16 1 0xFFFF 2"), 3, true},
      {Reset(7, "TriangleStrip 0x1000 u16 1 0xFFFF 2"), 3, false},
      {Reset(0x10001, "TriangleStrip 0x1000 u16 1 2"), 2, false},
      {Reset(1, "TriangleList 0x1000 u16 1 2 3"), 3, false},
  };
  for (const auto& [scene, count, reset, endian] : cases) {
    INFO(scene);
    // The pages stay valid from one case to the next, and a valid page would not be uploaded
    // again.
    shared.InvalidateAllPages();
    const auto result = Process(scene, kUsual).value();
    CHECK((result.index_buffer_type == kGuestDma && result.guest_index_base == 0x1000));
    CHECK(result.host_draw_vertex_count == count);
    CHECK(result.host_primitive_reset_enabled == reset);
    CHECK(result.host_index_endian == endian);
    // Address 0x1000 lies in page 1. Taking the list also empties it for the next case.
    CHECK(std::exchange(shared.uploads, {}) == Ranges{{1, 1}});
  }
}

TEST_CASE_METHOD(PrimitiveFixture, "tessellated draws become domain shaders") {
  using enum HostVertexShaderType;
  // Lists are indexed by control point and patches by patch. Without the explicit major mode, the
  // tessellation path alone leaves an ordinary vertex shader.
  const std::pair<std::string, HostVertexShaderType> cases[] = {
      {Tessellated("Discrete", "draw TriangleList 3"), kTriangleDomainCPIndexed},
      {Tessellated("Continuous", "draw QuadList 4"), kQuadDomainCPIndexed},
      {Tessellated("Discrete", "draw TrianglePatch 1"), kTriangleDomainPatchIndexed},
      {Tessellated("Adaptive", "draw_indexed QuadPatch 0x1000 f32 1 1 1 1"),
       kQuadDomainPatchIndexed},
      {"set VGT_OUTPUT_PATH_CNTL 1\ndraw TriangleList 3", kVertex},
  };
  for (const auto& [scene, type] : cases)
    CHECK(Process(scene, kUsual).value().host_vertex_shader_type == type);
}

TEST_CASE_METHOD(PrimitiveFixture, "draws that cannot be done are refused") {
  // The two raw packets name an address without supplying indices there. Three 16-bit indices need
  // 6 bytes, but only 4 are left below 0x20000000; from 0xFFFFFFFE the end would wrap around 32
  // bits to 4 and must not pass for a low address.
  const std::pair<std::string, const char*> cases[] = {
      {"draw TriangleWithWFlags 3", "Unsupported primitive type 7"},
      {"draw TriangleList 3 source_select=3", "Unsupported vertex index source 3"},
      {"packet DrawIndx2 0x00030004 0x1FFFFFFC 3", "0x1FFFFFFC, 0x6 bytes required"},
      {"packet DrawIndx2 0x00030004 0xFFFFFFFE 3", "0xFFFFFFFE, 0x6 bytes required"},
      {Tessellated("Adaptive", "draw QuadList 4"), "tessellation mode 2 for primitive type 13"},
      {Tessellated("Adaptive", "draw QuadPatch 4"), "no index buffer is provided"},
      {Tessellated("Adaptive", "draw_indexed QuadPatch 0x1000 u16 1"),
       "16-bit index buffer is provided"},
  };
  for (const auto& [scene, message] : cases) {
    INFO(scene);
    CHECK_FALSE(Process(scene, kUsual));
    // The log grows over all cases, so each text has to be specific to its own case.
    CHECK(Logged(message) == 1);
  }
}

TEST_CASE_METHOD(PrimitiveFixture, "a conversion is reused until anything that shaped it changes") {
  const auto indices = [&] { return processor->GetIndices(ProcessAgain().value()); };
  Process(Reset(1, "LineStrip 0x1000 u32 1 2 3"), kUsual);
  CHECK(indices() == std::vector<u32>{kCut, 2, 3});
  // Process and the repeat above made only one buffer between them.
  CHECK(processor->converted_buffers.size() == 1);
  // Replaces the third index, at 0x1000 + 2 * 4.
  Write32(0x1008, 4);
  CHECK(indices() == std::vector<u32>{kCut, 2, 4});
  Run("set VGT_MULTI_PRIM_IB_RESET_INDX 2");
  CHECK(indices() == std::vector<u32>{1, kCut, 4});
  processor->EndFrame();
  indices();
  // One buffer each for the first draw, the changed memory, the changed reset index and the new
  // frame. Nothing here clears the list, as only a swap on the recorder does.
  CHECK(processor->converted_buffers.size() == 4);
}

}  // namespace
}  // namespace qel::graphics::test
