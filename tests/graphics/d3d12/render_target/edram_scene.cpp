/*
 * Builds script text for a GPU replay and keeps a software EDRAM in step with it, so that tests
 * can ask whether the two agree. Register writes collect in pending_text_ until Run sends them
 * ahead of its own text, which makes the order of Set, Bind and Draw matter. Load and Clear change
 * the emulated EDRAM and model_ together, while Draw and RunResolve leave model_ to the caller.
 * Contents come back through a resolve into guest memory that Allocate hands out in a ring.
 * CompareResolve judges those bytes against model_, and ReadBack stores them in actual_ for tests
 * that work out their own expectations.
 */
#include "edram_scene.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <qel/bits.h>

#include <cstring>

namespace qel::test {
namespace {

// Textures and destinations are taken from here in turn.
constexpr u32 kMemoryStart = 0x04000000;
// Exclusive. The window is 32 MiB, and one allocation has to fit in it whole.
constexpr u32 kMemoryEnd = 0x06000000;

// By PixelShader. c0 is the color; c1 has the depth and the first column to kill.
constexpr const char* kPixelShaders[] = {
    "alloc colors\n exece\n max oC0, c0, c0",
    "alloc colors\n exece\n max oC0, c0, c0",
    "alloc colors\n exece\n max oC0, c0, c0\n max oDepth.x___, c1.x, c1.x",
    "alloc colors\n exece\n max oC0, c0, c0\n max oC1, c0.wzyx, c0.wzyx",
    "exec\n kill_ge r1._, r0.x, c1.y\n alloc colors\n exece\n max oC0, c0, c0",
    ("exec\n tfetch2D r1, r0.xy, tf1, UnnormalizedTextureCoords=true\n"
     " alloc colors\n exece\n max oC0, r1, r1"),
};

gpureplay::Variables GetVariables(const EdramScene::Settings& settings) {
  gpureplay::Variables variables = settings.variables;
  variables.insert({{"readback_resolve", "full"},
                    {"render_target_path_d3d12", settings.path},
                    {"draw_resolution_scale_x", std::to_string(settings.scale.x)},
                    {"draw_resolution_scale_y", std::to_string(settings.scale.y)},
                    {"d3d12_bindless", settings.bindless ? "true" : "false"}});
  return variables;
}

// In a single-sampled 32-bpp surface each texel is one EDRAM word, so this resolve copies the
// tiles as they are, whatever format they were drawn in. The destination's sizes go up to
// multiples of 32: one tile of 80x16 gets a 96x32 texture.
Resolve ResolveWords(const Tiles& tiles) {
  const Surface surface = tiles.AsSurface(ColorRenderTargetFormat::k_8_8_8_8, 1);
  const Rect rect = tiles.RectOf(surface);
  return {.source = surface,
          .rect = rect,
          .dest_pitch = round_up(rect.width, 32u),
          .dest_height = round_up(rect.height, 32u)};
}

}  // namespace

std::vector<TargetFormat> ResourceFormats() {
  std::vector<TargetFormat> formats = {DepthRenderTargetFormat::kD24S8,
                                       DepthRenderTargetFormat::kD24FS8};
  for (const u32 code : {0, 1, 2, 3, 4, 5, 6, 7, 14, 15}) {
    formats.push_back(ColorRenderTargetFormat{code});
  }
  return formats;
}

std::vector<TargetFormat> AllFormats() {
  std::vector<TargetFormat> formats = ResourceFormats();
  formats.push_back(ColorRenderTargetFormat::k_2_10_10_10_AS_10_10_10_10);
  formats.push_back(ColorRenderTargetFormat::k_2_10_10_10_FLOAT_AS_16_16_16_16);
  return formats;
}

// A tile is 80x16 words. A 64-bpp sample takes two words, so a tile is then 40 samples wide, and
// four samples per pixel halve the width in pixels once more. With a pitch of 4 tiles, a 64-bpp
// surface with four samples is 4 * 40 / 2 = 80 pixels wide.
Surface Tiles::AsSurface(TargetFormat format, u32 samples) const {
  Surface surface{.format = format, .base = base, .samples = samples};
  surface.pitch = pitch * (format.is_64bpp() ? 40 : 80) / surface.sample_columns();
  return surface;
}

// Two and four samples both put two rows in a pixel, so 4 rows of tiles are 64 pixels high with
// one sample and 32 otherwise.
Rect Tiles::RectOf(const Surface& surface) const {
  return {0, 0, surface.pitch, rows * 16 / surface.sample_rows()};
}

// Only model_ gets the scale. actual_ stays at one host pixel per guest pixel, which is what
// ReadBack fills. random_ has its default seed, so each scene gets the same sequence of words.
EdramScene::EdramScene(const Settings& settings)
    : settings_(settings),
      replay_({.variables = GetVariables(settings)}),
      model_(settings.scale),
      next_address_(kMemoryStart) {
  replay_.RunFile("edram.scene");
}

EdramScene::~EdramScene() { CHECK(TakeErrors() == std::vector<std::string>{}); }

// The replay returns its whole list, and taken_errors_ counts those that were handed out before.
// With three errors of which one was taken, this returns the last two and leaves the count at 3.
// The destructor goes through here too, so it checks just what the test left.
std::vector<std::string> EdramScene::TakeErrors() {
  std::vector<std::string> errors = replay_.Errors();
  errors.erase(errors.begin(), errors.begin() + std::exchange(taken_errors_, errors.size()));
  return errors;
}

// Addresses are multiples of 64 KiB. Once a request would pass the end, allocation starts over and
// reuses the memory of earlier textures and destinations, so their contents must not be needed by
// then.
u32 EdramScene::Allocate(u32 size) {
  if (next_address_ + size > kMemoryEnd) next_address_ = kMemoryStart;
  return std::exchange(next_address_, next_address_ + round_up(size, 0x10000u));
}

void EdramScene::Set(u32 register_index, u32 value) {
  pending_text_ += fmt::format("set {} {:#x}\n", register_index, value);
}

// The pending lines come first, so that the text can override a register set before it. The
// exchange empties them, so that they run once.
void EdramScene::Run(const std::string& text) {
  replay_.Run(std::exchange(pending_text_, {}) + text);
}

// At least one surface must be given. Both share the pitch and sample count of the color surface
// if there is one. The sample count is stored as its logarithm: 4 samples become 2, from bit 16
// on. The register of an absent surface keeps its old value.
void EdramScene::SetSurfaces(const std::optional<Surface>& color,
                             const std::optional<Surface>& depth) {
  const Surface& layout = color ? *color : *depth;
  Set(reg::kRB_SURFACE_INFO, layout.pitch | std::countr_zero(layout.samples) << 16);
  if (color) Set(reg::kRB_COLOR_INFO, color->base | color->format.code << 16);
  if (depth) Set(reg::kRB_DEPTH_INFO, depth->base | depth->format.code << 16);
}

// Runs at once and resets the mask, depth and blend registers, so a test has to call Set for them
// after this.
void EdramScene::Bind(const std::optional<Surface>& color, const std::optional<Surface>& depth) {
  SetSurfaces(color, depth);
  Run(
      fmt::format("set RB_COLOR_MASK {}\nset RB_DEPTHCONTROL 0\nset RB_BLENDCONTROL0 0 "
                  "color_src=One alpha_src=One",
                  color ? 0xF : 0));
}

// The color goes to the shader as the bits of its floats, so that NaNs and infinities arrive
// intact. With an offset, the quad reaches into one more row of pixels, and the scissor is one row
// taller to let it in.
void EdramScene::Draw(const Rect& rect, const Quad& quad) {
  std::vector<float> corners;
  for (u32 i = 0; i < 4; ++i) {
    const float x = rect.x + (i % 2) * rect.width + quad.offset;
    const float y = rect.y + (i / 2) * rect.height + quad.offset;
    // The depth is taken from the plane at the shifted corner, so the offset moves the quad's
    // edges but not its plane.
    corners.insert(corners.end(), {x, y, quad.z + quad.dz_dx * x + quad.dz_dy * y, 1});
  }
  // The scissor decides how many rows of tiles the draw takes.
  Run(fmt::format(
      "set PA_SC_WINDOW_SCISSOR_BR x=4096 y={}\n"
      "set RB_MODECONTROL edram_mode={}\n"
      "constants vs c0 {:.12f}\n"
      "constants ps c0 {:#x} {:.12f} {:.12f}\n"
      "pixel_shader\n {}\n"
      "draw TriangleStrip 4",
      rect.y + rect.height + (quad.offset > 0),
      quad.shader == PixelShader::kNone ? "DepthOnly" : "ColorDepth", fmt::join(corners, " "),
      fmt::join(std::bit_cast<std::array<u32, 4>>(quad.color), " "), quad.shader_depth,
      quad.kill_from_x, kPixelShaders[static_cast<u32>(quad.shader)]));
}

void EdramScene::Load(const Tiles& tiles, const std::function<u32(u32, u32)>& word_at) {
  const Surface surface = tiles.AsSurface(ColorRenderTargetFormat::k_8_8_8_8, 1);
  const Rect rect = tiles.RectOf(surface);
  const u32 pitch = round_up(rect.width, 32u);
  std::vector<u32> texels(pitch * rect.height);
  ForEachSample(surface, rect, [&](u32 x, u32 y, u32) {
    texels[y * pitch + x] = word_at ? word_at(x, y) : static_cast<u32>(random_());
    model_.Write(surface, x, y, 0, texels[y * pitch + x]);
  });

  const u32 size = static_cast<u32>(texels.size() * sizeof(u32));
  const u32 address = Allocate(size);
  replay_.Write(address, {reinterpret_cast<const u8*>(texels.data()), size});
  // Stays pending until Bind runs it, ahead of the draw that samples the texture.
  pending_text_ +=
      fmt::format("texture tf1 {} {}x{} endianness=None\n", address, rect.width, rect.height);
  Bind(surface, {});
  Draw(rect, {.shader = PixelShader::kTexture});
}

void EdramScene::TakeOver(const Surface& surface, u32 height) {
  if (surface.format.is_depth) {
    Bind({}, surface);
    // Has to follow Bind, which zeroes this register.
    Set(reg::kRB_DEPTHCONTROL, DepthControl(CompareFunction::kAlways, true));
  } else {
    Bind(surface, {});
  }
  // Killing the pixels would not do: lavapipe rewrites them, which quiets 16-bit NaNs.
  Draw({0, 0, 0, height}, {});
}

void EdramScene::TakeOver(const Tiles& tiles, TargetFormat format, u32 samples) {
  const Surface surface = tiles.AsSurface(format, samples);
  TakeOver(surface, tiles.RectOf(surface).height);
}

// A clear is a side effect of a resolve, so this resolves the rectangle and ignores what was
// copied. A depth surface takes the low 32 bits of the value.
void EdramScene::Clear(const Surface& surface, const Rect& rect, u64 value) {
  const Resolve resolve{.source = surface, .rect = rect, .dest_pitch = 512};
  ResolveClears clears;
  if (surface.format.is_depth) {
    clears.depth = {surface, static_cast<u32>(value)};
  } else {
    clears.color = value;
  }
  RunResolve(resolve, clears);
  ApplyClears(resolve, clears);
}

// A color source can be resolved while a separate depth surface is cleared, so both are bound
// then. Filling the destination first lets Compare tell the texels that were written from the
// bytes that must stay untouched.
std::span<const u8> EdramScene::RunResolve(const Resolve& resolve, const ResolveClears& clears) {
  const Surface& source = resolve.source;
  if (source.format.is_depth) {
    SetSurfaces({}, source);
  } else {
    SetSurfaces(source, clears.depth ? std::optional(clears.depth->first) : std::nullopt);
  }
  const u32 size = resolve.dest_size();
  const u32 address = Allocate(size);
  replay_.Write(address, std::vector(size, kBackground));

  const Rect& rect = resolve.rect;
  // Passed on as a low and a high half. Without a clear it is 0, and color_clear_enable is off.
  const u64 color = clears.color.value_or(0);
  Run(fmt::format(
      "set PA_SC_WINDOW_SCISSOR_BR x=4096 y=4096\n"
      "set RB_DEPTH_CLEAR {} {} {}\n"
      "resolve {} {}x{} rect={},{},{},{} copy_src_select={} copy_sample_select={} format={}\n"
      " exp_bias={} red_blue_swap={:d} endian={} is_array={:d} slice={}\n"
      " color_clear_enable={:d} depth_clear_enable={:d}",
      clears.depth ? clears.depth->second : 0, static_cast<u32>(color), color >> 32, address,
      resolve.dest_pitch, resolve.dest_height, rect.x, rect.y, rect.x + rect.width,
      rect.y + rect.height, source.format.is_depth ? 4 : 0, resolve.sample_select,
      static_cast<u32>(resolve.format), resolve.exponent_bias, resolve.swaps_red_blue,
      resolve.endian, resolve.slice >= 0, std::max(resolve.slice, 0), clears.color.has_value(),
      clears.depth.has_value()));
  return replay_.Read(address, size);
}

void EdramScene::ApplyClears(const Resolve& resolve, const ResolveClears& clears) {
  if (clears.depth) model_.Fill(clears.depth->first, resolve.rect, clears.depth->second);
  if (clears.color && !resolve.source.format.is_depth) {
    model_.Fill(resolve.source, resolve.rect, *clears.color);
  }
}

std::string EdramScene::CompareResolve(const Resolve& resolve, const ResolveClears& clears) {
  std::string differences;
  if (settings_.scale.x * settings_.scale.y == 1) {
    differences = model_.Compare(resolve, RunResolve(resolve, clears), kBackground);
    // Only now, because the destination holds what was there before the clears.
    ApplyClears(resolve, clears);
    return differences;
  }
  // The readback takes one host pixel of each guest pixel, and fills whole tiles of the texture.
  for (const bool is_center : {false, true}) {
    replay_.SetVariable("readback_resolve_half_pixel_offset", is_center ? "true" : "false");
    // Runs without the clears, so that the second pass finds the same contents as the first.
    differences += model_.Compare(resolve, RunResolve(resolve), std::nullopt, is_center);
  }
  return differences;
}

std::string EdramScene::CompareWords(const Tiles& tiles) {
  return CompareResolve(ResolveWords(tiles));
}

// The tiles are stored as plain words, so the caller can read them through a surface of another
// format or sample count. Words outside these tiles keep what an earlier call left there.
const EdramModel& EdramScene::ReadBack(const Tiles& tiles) {
  const Resolve resolve = ResolveWords(tiles);
  const std::span<const u8> dest = RunResolve(resolve);
  ForEachSample(resolve.source, resolve.rect, [&](u32 x, u32 y, u32) {
    u32 word;
    std::memcpy(&word, &dest[resolve.TexelOffset(x, y)], sizeof(word));
    actual_.Write(resolve.source, x, y, 0, word);
  });
  return actual_;
}

}  // namespace qel::test
