/*
 * Turns the guest's draw registers into a draw that the host can perform. Process picks the host
 * primitive and vertex shader type, takes the vertex count, and then settles the indices by their
 * source: auto-indexed draws use no buffer or a built-in list, while guest indices are described
 * by a ConversionCacheKey and, unless a shader expands the primitive, resolved through
 * GetHostIndices. InitializeCommon has to run first, because it fixes both the features that
 * ChoosePrimitive tests and the offsets of the built-in lists.
 */
#include "graphics/primitive_processor.h"

#include <qel/cvar.h>
#include <qel/logging.h>

#include "graphics/shared_memory.h"
#include "graphics/util/draw.h"

QEL_DEFINE_FLAG(bool, force_convert_line_loops_to_strips, false, "GPU",
                "Force convert line loops to strips")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(bool, force_convert_quad_lists_to_triangle_lists, false, "GPU",
                "Force convert quad lists to triangle lists")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(bool, force_convert_triangle_fans_to_lists, false, "GPU",
                "Force convert triangle fans to lists")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);

namespace qel::graphics {

using index_conversion::GetHostIndexCount;
using xenos::Endian;
using xenos::IndexFormat;
using xenos::PrimitiveType;
using xenos::SourceSelect;
using xenos::TessellationMode;

namespace {

// The most guest vertices that the built-in lists cover. Vertex numbers then end at 0xFFFE, which
// keeps 0xFFFF, the 16-bit cut value, out of the 16-bit lists.
constexpr u32 kMaxVertices = 0xFFFF;

// Each expanded point or rectangle is a strip of four vertices, with a cut before the next one.
constexpr u32 GetExpandedIndexCount(u32 quad_count) { return quad_count ? 5 * quad_count - 1 : 0; }

// Two quads give 0 1 2 3, cut, 4 5 6 7, which is 5 * 2 - 1 = 9 indices. Index / 4 is the number of
// the quad and index % 4 its corner. With 0xFFFF quads the values pass 16 bits, hence u32.
void WriteStripIndices(u32* indices, u32 quad_count) {
  for (u32 quad = 0; quad < quad_count; ++quad) {
    if (quad) *indices++ = index_conversion::kCutIndex<u32>;
    for (u32 corner = 0; corner < 4; ++corner) *indices++ = 4 * quad + corner;
  }
}

// Writes the triangles 1 2 0, 2 3 0, 3 4 0 and so on. Each is a rotation of the order 0 1 2, so
// the winding is kept. A fan of five vertices uses just the first nine indices, which is how one
// list serves every fan size.
void WriteFanIndices(u16* indices) {
  for (u32 vertex = 2; vertex < kMaxVertices; ++vertex) {
    for (const u32 index : {vertex - 1, vertex, 0u}) *indices++ = static_cast<u16>(index);
  }
}

void WriteQuadIndices(u16* indices) {
  // Stops at the last complete quad: the final one starts at 65528, since 65532 + 4 would exceed
  // kMaxVertices.
  for (u32 first = 0; first + 4 <= kMaxVertices; first += 4) {
    for (const u32 corner : index_conversion::kQuadTriangleCorners) {
      *indices++ = static_cast<u16>(first + corner);
    }
  }
}

bool IsExpanded(const PrimitiveProcessingResult& result) {
  return result.host_vertex_shader_type == HostVertexShaderType::kPointListAsTriangleStrip ||
         result.host_vertex_shader_type == HostVertexShaderType::kRectangleListAsTriangleStrip;
}

// The index buffer then holds edge factors instead of indices.
bool IsAdaptive(const PrimitiveProcessingResult& result) {
  return result.IsTessellated() && result.tessellation_mode == TessellationMode::kAdaptive;
}

// These types build each primitive on earlier vertices, so a reset index has a strip, fan or loop
// to end. For the others, DescribeGuestIndices ignores the guest's reset setting.
bool SupportsReset(PrimitiveType type) {
  using enum PrimitiveType;
  return type == kLineStrip || type == kTriangleFan || type == kTriangleStrip ||
         type == kLineLoop || type == kQuadStrip || type == kPolygon;
}

// The mode returned here goes into the conversion key, which also uses it to swap the reset index,
// so both see the same byte order.
Endian GetIndexEndian(Endian endian, IndexFormat format) {
  if (format == IndexFormat::kInt32 || endian == Endian::kNone || endian == Endian::k8in16) {
    return endian;
  }
  QEL_LOG_WARN(log::gpu,
               "Primitive processor: 32-bit endian swap mode {} is used for 16-bit indices. This "
               "shouldn't normally be happening, but report the game to Pellandra developers for "
               "investigation of the intended behavior (ignore or actually swap across adjacent "
               "indices)! Currently disabling the swap for 16-and-32 and replacing 8-in-32 with "
               "8-in-16.",
               u32(endian));
  return index_conversion::To16BitEndian(endian);
}

u32 GetVertexCount(const RegisterFile& regs) {
  const auto initiator = regs.Get<reg::VGT_DRAW_INITIATOR>();
  const u32 count = initiator.num_indices;
  const u32 buffer_size = regs.Get<reg::VGT_DMA_SIZE>().num_words;
  // VGT_DMA_SIZE describes an index buffer, so it bounds the count only when the indices come from
  // one.
  if (initiator.source_select != SourceSelect::kDMA || count <= buffer_size) return count;
  QEL_LOG_WARN(log::gpu,
               "Primitive processor: {} vertices attempted to be drawn with an index buffer only "
               "containing {}. Should be fetching zero indices instead of overflowing ones, but "
               "this is a rare situation, so not handled yet. Report the game to Pellandra "
               "developers!",
               count, buffer_size);
  return buffer_size;
}

}  // namespace

PrimitiveProcessor::PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                                       SharedMemory& shared_memory)
    : register_file_(register_file),
      memory_(memory),
      shared_memory_(shared_memory),
      cache_(memory) {}

bool PrimitiveProcessor::InitializeCommon(const HostFeatures& features) {
  features_ = features;
  // The flags can only take a feature away; none of them turns on what the host lacks.
  features_.triangle_fans &= !FLAGS_force_convert_triangle_fans_to_lists_storage_();
  features_.line_loops &= !FLAGS_force_convert_line_loops_to_strips_storage_();
  features_.quad_lists &= !FLAGS_force_convert_quad_lists_to_triangle_lists_storage_();

  u64 size = 0;
  // Hands out the current end of the buffer as an offset and grows the size by the given bytes.
  // Lists that are not needed get kNoHandle and take no space.
  const auto reserve = [&](bool needed, u64 bytes) {
    return needed ? std::exchange(size, size + bytes) : HostIndices::kNoHandle;
  };
  // A point needs one quad for each vertex and a rectangle one for every three, 0xFFFF / 3 = 21845
  // at most. The index pattern is the same for both, so the longer point list also serves
  // rectangles.
  const u32 strip_quads = !features_.point_sprites     ? kMaxVertices
                          : !features_.rectangle_lists ? kMaxVertices / 3
                                                       : 0;
  // Reserved first, so this list starts at offset 0. That aligns its 32-bit indices and lets
  // WriteStripIndices write straight to the start of the mapping; the lists after it need only
  // 16-bit alignment.
  builtin_strip_indices_offset_ =
      reserve(strip_quads != 0, sizeof(u32) * GetExpandedIndexCount(strip_quads));
  builtin_fan_list_indices_offset_ =
      reserve(!features_.triangle_fans,
              sizeof(u16) * GetHostIndexCount(PrimitiveType::kTriangleFan, kMaxVertices));
  builtin_quad_list_indices_offset_ =
      reserve(!features_.quad_lists,
              sizeof(u16) * GetHostIndexCount(PrimitiveType::kQuadList, kMaxVertices));
  // A host that supports all of these primitives needs no built-in buffer, which counts as
  // success.
  if (size == 0) return true;

  return InitializeBuiltinIndexBuffer(size, [&](void* mapping) {
    const auto indices_at = [&](u64 offset) {
      return static_cast<u16*>(mapping) + offset / sizeof(u16);
    };
    WriteStripIndices(static_cast<u32*>(mapping), strip_quads);
    if (!features_.triangle_fans) WriteFanIndices(indices_at(builtin_fan_list_indices_offset_));
    if (!features_.quad_lists) WriteQuadIndices(indices_at(builtin_quad_list_indices_offset_));
  });
}

// Works on a local result and copies it out only at the end, so result_out is untouched when the
// method returns false.
bool PrimitiveProcessor::Process(PrimitiveProcessingResult& result_out) {
  const auto initiator = register_file_.Get<reg::VGT_DRAW_INITIATOR>();
  Result result;
  result.guest_primitive_type = result.host_primitive_type = initiator.prim_type;
  result.tessellation_mode = register_file_.Get<reg::VGT_HOS_CNTL>().tess_mode;
  if (!(draw_util::IsTessellated(register_file_) ? ChooseTessellatedPrimitive(result)
                                                 : ChoosePrimitive(result))) {
    return false;
  }
  result.guest_draw_vertex_count = result.host_draw_vertex_count = GetVertexCount(register_file_);
  // Has to come before the indices are handled. An auto-indexed draw keeps this setup as it is,
  // while ProcessGuestIndices then replaces the buffer type and sets the endianness but relies on
  // the host count and reset state set here.
  if (IsExpanded(result)) UseExpansionIndices(result);

  if (initiator.source_select == SourceSelect::kAutoIndex) {
    if (!ProcessAutoIndices(result)) return false;
  } else if (initiator.source_select == SourceSelect::kDMA) {
    if (!ProcessGuestIndices(result)) return false;
  } else {
    QEL_LOG_ERROR(log::gpu,
                  "Primitive processor: Unsupported vertex index source {}. Report the game to "
                  "Pellandra developers!",
                  u32(initiator.source_select));
    return false;
  }
  result_out = result;
  return true;
}

// Triangle and quad lists are accepted only in modes up to kContinuous, a test that depends on the
// order of the enum; the patch types are accepted in any mode. The host primitive type stays equal
// to the guest's, so ProcessAutoIndices does not treat the draw as converted.
bool PrimitiveProcessor::ChooseTessellatedPrimitive(Result& result) const {
  using enum HostVertexShaderType;
  const PrimitiveType type = result.guest_primitive_type;
  const bool has_control_points = result.tessellation_mode <= TessellationMode::kContinuous;
  if (type == PrimitiveType::kTriangleList && has_control_points) {
    result.host_vertex_shader_type = kTriangleDomainCPIndexed;
  } else if (type == PrimitiveType::kQuadList && has_control_points) {
    result.host_vertex_shader_type = kQuadDomainCPIndexed;
  } else if (type == PrimitiveType::kTrianglePatch) {
    result.host_vertex_shader_type = kTriangleDomainPatchIndexed;
  } else if (type == PrimitiveType::kQuadPatch) {
    result.host_vertex_shader_type = kQuadDomainPatchIndexed;
  } else {
    QEL_LOG_ERROR(log::gpu,
                  "Primitive processor: Unsupported tessellation mode {} for primitive type {}. "
                  "Report the game to Pellandra developers!",
                  u32(result.tessellation_mode), u32(type));
    return false;
  }
  return true;
}

bool PrimitiveProcessor::ChoosePrimitive(Result& result) const {
  using enum PrimitiveType;
  // Returns true even when nothing is converted, so that each case can return its result directly.
  // Fans, loops and quad lists keep the plain vertex shader because new indices are enough for
  // them; points and rectangles also need a shader that makes the corners.
  const auto convert_unless = [&](bool supported, PrimitiveType host_type,
                                  HostVertexShaderType shader = HostVertexShaderType::kVertex) {
    if (!supported) {
      result.host_primitive_type = host_type;
      result.host_vertex_shader_type = shader;
    }
    return true;
  };
  switch (result.guest_primitive_type) {
    case kLineList:
    case kLineStrip:
    case kTriangleList:
    case kTriangleStrip:
      return true;
    case kPointList:
      return convert_unless(features_.point_sprites, kTriangleStrip,
                            HostVertexShaderType::kPointListAsTriangleStrip);
    case kRectangleList:
      return convert_unless(features_.rectangle_lists, kTriangleStrip,
                            HostVertexShaderType::kRectangleListAsTriangleStrip);
    case kTriangleFan:
      return convert_unless(features_.triangle_fans, kTriangleList);
    case kLineLoop:
      return convert_unless(features_.line_loops, kLineStrip);
    case kQuadList:
      return convert_unless(features_.quad_lists, kTriangleList);
    default:
      QEL_LOG_ERROR(log::gpu,
                    "Primitive processor: Unsupported primitive type {}. Report the game to "
                    "Pellandra developers!",
                    u32(result.guest_primitive_type));
      return false;
  }
}

// Three points become 3 quads and 14 indices. Seven rectangle vertices become 7 / 3 = 2 quads and
// 9 indices, as the division drops the incomplete rectangle.
void PrimitiveProcessor::UseExpansionIndices(Result& result) const {
  const u32 vertices_per_quad = result.guest_primitive_type == PrimitiveType::kPointList ? 1 : 3;
  result.host_draw_vertex_count =
      GetExpandedIndexCount(result.guest_draw_vertex_count / vertices_per_quad);
  result.index_buffer_type = IndexBufferType::kHostBuiltin;
  result.host_index_format = IndexFormat::kInt32;
  result.host_primitive_reset_enabled = true;
  result.host_index_buffer_handle = builtin_strip_indices_offset_;
}

bool PrimitiveProcessor::ProcessAutoIndices(Result& result) const {
  if (IsAdaptive(result)) {
    QEL_LOG_ERROR(log::gpu,
                  "Primitive processor: Adaptive tessellation requires 32-bit floating-point edge "
                  "tessellation factors in the index buffer, but no index buffer is provided by "
                  "the guest.");
    return false;
  }
  const PrimitiveType type = result.guest_primitive_type;
  // Expanded draws already have their built-in indices, and a primitive the host draws directly
  // needs none.
  if (IsExpanded(result) || result.host_primitive_type == type) return true;

  result.host_draw_vertex_count = GetHostIndexCount(type, result.guest_draw_vertex_count);
  // A loop drawn as a strip still uses no index buffer. The index one past the last vertex, 5 for
  // the vertices 0 to 4, is recorded as the one that closes the loop; an empty draw records none.
  if (type == PrimitiveType::kLineLoop) {
    if (result.host_draw_vertex_count)
      result.line_loop_closing_index = result.guest_draw_vertex_count;
    return true;
  }
  // The list exists whenever this point is reached, because the same entry in features_ decided
  // both the conversion and the list's creation. The host count limits the draw to the start of
  // the list.
  result.index_buffer_type = IndexBufferType::kHostBuiltin;
  result.host_index_buffer_handle = type == PrimitiveType::kTriangleFan
                                        ? builtin_fan_list_indices_offset_
                                        : builtin_quad_list_indices_offset_;
  return true;
}

// Builds the key from registers alone, without reading the indices. It returns nothing if the
// indices cannot be used: 16-bit data for adaptive tessellation, or a range that runs past
// physical memory.
std::optional<ConversionCacheKey> PrimitiveProcessor::DescribeGuestIndices(
    const Result& result) const {
  const RegisterFile& regs = register_file_;
  const IndexFormat format = regs.Get<reg::VGT_DRAW_INITIATOR>().index_size;
  const u32 index_size = xenos::IndexSize(format);
  // The mask rounds the base down to a whole index: 0x1003 becomes 0x1002 for 16-bit indices and
  // 0x1000 for 32-bit ones.
  ConversionCacheKey key = {
      .address = regs[reg::kVGT_DMA_BASE] & ~(index_size - 1),
      .count = result.guest_draw_vertex_count,
      .format = format,
      .endian = GetIndexEndian(regs.Get<reg::VGT_DMA_SIZE>().swap_mode, format),
  };
  if (IsAdaptive(result) && format == IndexFormat::kInt16) {
    QEL_LOG_ERROR(log::gpu,
                  "Primitive processor: Adaptive tessellation requires 32-bit floating-point edge "
                  "tessellation factors in the index buffer, but 16-bit index buffer is provided "
                  "by the guest.");
    return std::nullopt;
  }
  // The sum is taken in 64 bits so that it cannot wrap around and pass the check. A buffer that
  // ends exactly at the limit is accepted.
  if (const u32 size = key.count * index_size;
      u64{key.address} + size > SharedMemory::kBufferSize) {
    QEL_LOG_ERROR(log::gpu,
                  "Primitive processor: Index buffer at 0x{:08X}, 0x{:X} bytes required, is out of "
                  "the physical memory bounds",
                  key.address, size);
    return std::nullopt;
  }

  // Swapping the reset index once spares swapping every index.
  const u32 reset =
      xenos::GpuSwap(u32{regs.Get<reg::VGT_MULTI_PRIM_IB_RESET_INDX>().index}, key.endian);
  // A 16-bit index can never equal a swapped reset value above 0xFFFF, so reset stays off in that
  // case. A guest value of 0x1234 under 8-in-16 is stored as 0x3412, ready to compare with
  // unswapped indices. Leaving out an unused value lets draws that differ only in it have equal
  // keys.
  if (regs.Get<reg::PA_SU_SC_MODE_CNTL>().primitive_reset_enable &&
      SupportsReset(result.guest_primitive_type) &&
      (format == IndexFormat::kInt32 || reset <= 0xFFFF)) {
    key.reset_in_use = 1;
    key.reset_index = reset;
  }
  return key;
}

bool PrimitiveProcessor::ProcessGuestIndices(Result& result) {
  const std::optional<ConversionCacheKey> key = DescribeGuestIndices(result);
  if (!key) return false;
  result.guest_index_base = key->address;
  // The built-in strip drives an expanded draw, so the guest's indices stay in guest memory in
  // their own byte order, which is passed on with the result.
  if (IsExpanded(result)) {
    result.index_buffer_type = IndexBufferType::kGuestDmaForExpansion;
    result.host_index_endian = key->endian;
  } else {
    const std::optional<HostIndices> indices = GetHostIndices(*key, result);
    if (!indices) return false;
    // Overwrites only the HostIndices base of the result; what the derived type adds keeps its
    // values.
    static_cast<HostIndices&>(result) = *indices;
  }

  // Converted indices no longer need the guest's buffer, so the request is skipped for them. The
  // other kinds, expansion included, depend on the guest range being present in shared memory, and
  // the draw fails if it cannot be.
  const u32 size = key->end() - key->address;
  if (result.index_buffer_type == IndexBufferType::kHostConverted ||
      shared_memory_.RequestRange(key->address, size)) {
    return true;
  }
  QEL_LOG_ERROR(log::gpu,
                "PrimitiveProcessor: Failed to request index buffer 0x{:08X}, 0x{:X} bytes needed, "
                "in the shared memory",
                key->address, size);
  return false;
}

}  // namespace qel::graphics
