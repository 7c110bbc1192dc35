/*
 * Builds tables of named bit fields from the C++ structs themselves and uses them to find and
 * store values. GetLayout sets one bit of a struct at a time and lets Clang's
 * __builtin_dump_struct report it to a FieldCollector, which notes the first bit that shows up in
 * each field. Layouts are built on first use and kept in static storage, so the spans handed out
 * stay valid while the program runs.
 */
#include "gpureplay/fields.h"

#include <algorithm>
#include <array>
#include <bit>
#include <map>
#include <utility>

#include "graphics/packets.h"
#include "graphics/registers.h"

namespace qel::gpureplay {
namespace {

using namespace graphics;

// The compiler spells the value as "... kValue = qel::Type::kName]", or as a cast if it has no
// name.
template <auto kValue>
constexpr std::string_view GetEnumeratorName() {
  const std::string_view signature = __PRETTY_FUNCTION__;
  // A signature that ends in "qel::Type::kName]" leaves "kName]" here, and the bracket is cut
  // below. A cast such as "(qel::Type)5]" leaves "Type)5]", whose parenthesis marks a value
  // without a name.
  const std::string_view name = signature.substr(signature.rfind("::") + 2);
  return name.contains(')') ? std::string_view() : name.substr(0, name.size() - 1);
}

template <typename T>
std::span<const std::string_view> GetEnumerators() {
  if constexpr (std::is_enum_v<T>) {
    // An enum is probed from 0 up to kOpcodeCount() - 1, whatever its type; an enumerator beyond
    // that gets no name.
    static constexpr auto kNames = []<u32... kValues>(std::integer_sequence<u32, kValues...>) {
      return std::array{GetEnumeratorName<T{kValues}>()...};
    }(std::make_integer_sequence<u32, pm4::kOpcodeCount>());
    return kNames;
  }
  return {};
}

// Receives the printf-like calls of __builtin_dump_struct for an object that has one bit set.
struct FieldCollector {
  template <typename T>
  void operator()(const char* format, const char* indent, const char* type, const char* name,
                  size_t width, T value) const {
    // A zero value means that the bit lies outside this field, and a known name means that a lower
    // bit has already placed it. A field in bits 8 to 11 is thus recorded at bit 8 and skipped at
    // 9, 10 and 11.
    if (value == T{} || FindField(fields, name)) return;
    fields.push_back({name, bit, static_cast<u32>(width), GetEnumerators<T>()});
  }
  // Everything but a bit field.
  template <typename... Arguments>
    requires(sizeof...(Arguments) != 5)
  void operator()(const char* format, Arguments&&...) const {}

  std::vector<Field>& fields;
  u32 bit;
};

// A field starts at the lowest bit that makes it nonzero.
template <typename T>
Layout GetLayout() {
  static const std::vector<Field> layout = [] {
    std::vector<Field> fields;
    for (u32 bit = 0; bit < 8 * sizeof(T); ++bit) {
      std::array<u32, sizeof(T) / sizeof(u32)> words{};
      // Bit 37 becomes bit 5 of word 1.
      words[bit / 32] = 1u << bit % 32;
      const T object = std::bit_cast<T>(words);
      __builtin_dump_struct(&object, FieldCollector{fields, bit});
    }
    return fields;
  }();
  return layout;
}

template <typename... Registers>
std::map<u32, Layout> GetLayoutsByIndex() {
  return {{Registers::kIndex, GetLayout<Registers>()}...};
}

}  // namespace

std::optional<u32> Field::FindEnumerator(std::string_view text) const {
  for (u32 value = 0; value < enumerators.size(); ++value) {
    const std::string_view full = enumerators[value];
    // Unnamed values must be skipped, or an empty text would match them.
    if (full.empty()) continue;
    if (text == full || text == full.substr(full.starts_with("k_") ? 2 : 1)) return value;
  }
  return std::nullopt;
}

bool Field::Store(std::span<u32> words, i64 value) const {
  // For a width of 4 the limit is 16, so -8 to 15 pass. With first_bit 8 the mask is 0xF00 and -3
  // is stored as 0xD00; the other bits of the word stay. 64-bit arithmetic keeps the limit
  // representable for a width of 32.
  const i64 limit = i64{1} << width;
  if (value >= limit || value < -limit / 2) return false;
  const u32 mask = static_cast<u32>(limit - 1) << first_bit % 32;
  u32& word = words[first_bit / 32];
  word = (word & ~mask) | (static_cast<u32>(value) << first_bit % 32 & mask);
  return true;
}

const Field* FindField(Layout layout, std::string_view name) {
  const auto found = std::ranges::find(layout, name, &Field::name);
  return found == layout.end() ? nullptr : &*found;
}

Layout GetRegisterLayout(u32 index) {
  using namespace reg;
  static const std::map<u32, Layout> layouts = [] {
    auto layouts = GetLayoutsByIndex<
        COHER_STATUS_HOST, DC_LUT_PWL_DATA, DC_LUT_30_COLOR, DC_LUT_WRITE_EN_MASK, RB_SURFACE_INFO,
        RB_DEPTH_INFO, PA_SC_SCREEN_SCISSOR_TL, PA_SC_SCREEN_SCISSOR_BR, PA_SC_WINDOW_OFFSET,
        PA_SC_WINDOW_SCISSOR_TL, PA_SC_WINDOW_SCISSOR_BR, VGT_MAX_VTX_INDX, VGT_MIN_VTX_INDX,
        VGT_INDX_OFFSET, VGT_MULTI_PRIM_IB_RESET_INDX, RB_COLOR_MASK, RB_STENCILREFMASK,
        SQ_PROGRAM_CNTL, SQ_CONTEXT_MISC, SQ_INTERPOLATOR_CNTL, VGT_DMA_SIZE, VGT_DRAW_INITIATOR,
        RB_DEPTHCONTROL, RB_COLORCONTROL, PA_CL_CLIP_CNTL, PA_SU_SC_MODE_CNTL, PA_CL_VTE_CNTL,
        RB_MODECONTROL, PA_SU_POINT_SIZE, PA_SU_POINT_MINMAX, VGT_OUTPUT_PATH_CNTL, VGT_HOS_CNTL,
        PA_SC_VIZ_QUERY, PA_SU_VTX_CNTL, SQ_VS_CONST, RB_COPY_CONTROL, RB_COPY_DEST_PITCH,
        RB_COPY_DEST_INFO>();
    // The next two indices share the layout of a sibling register.
    layouts[kRB_STENCILREFMASK_BF] = GetLayout<RB_STENCILREFMASK>();
    layouts[kSQ_PS_CONST] = GetLayout<SQ_VS_CONST>();
    for (const u32 target : RB_COLOR_INFO::kIndices) layouts[target] = GetLayout<RB_COLOR_INFO>();
    for (const u32 target : RB_BLENDCONTROL::kIndices)
      layouts[target] = GetLayout<RB_BLENDCONTROL>();
    for (u32 loop = kSHADER_CONSTANT_LOOP_00; loop <= kSHADER_CONSTANT_LOOP_31; ++loop) {
      layouts[loop] = GetLayout<xenos::LoopConstant>();
    }
    return layouts;
  }();
  const auto found = layouts.find(index);
  return found == layouts.end() ? Layout() : found->second;
}

Layout GetTextureFetchLayout() { return GetLayout<xenos::pl_gpu_texture_fetch_t>(); }
Layout GetVertexFetchLayout() { return GetLayout<xenos::pl_gpu_vertex_fetch_t>(); }
Layout GetHeaderLayout() { return GetLayout<pm4::Header>(); }

}  // namespace qel::gpureplay
