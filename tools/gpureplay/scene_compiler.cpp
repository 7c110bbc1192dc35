/*
 * Compiles scene text into an ordered list of steps, each a write to memory or the words of a
 * packet. Compile splits the text into statements and hands each to the handler of its first word,
 * which takes its operands and options and appends the steps it needs. Register writes also update
 * the mirror in registers_, from which later statements change single fields or restore state. The
 * steps must be replayed in order, since data precedes the packet that uses it and scratch memory
 * is reused.
 */
#include "gpureplay/scene_compiler.h"

#include <fmt/format.h>
#include <qel/bits.h>
#include <qel/filesystem/host_file.h>

#include <algorithm>
#include <utility>

#include "ucode/assembler.h"

namespace qel::gpureplay {

namespace fs = std::filesystem;
using namespace graphics;
using pm4::Opcode;
using xenos::Endian;

namespace {

constexpr u32 kFetchConstants = reg::kSHADER_CONSTANT_FETCH_00_0;

// The shared folder is used only if the local file is missing. If neither exists the local path is
// returned, so that the error names it.
fs::path FindScene(const fs::path& folder, const fs::path& name) {
  const fs::path shared = fs::path(QEL_SCENE_FOLDER) / name;
  return !fs::exists(folder / name) && fs::exists(shared) ? shared : folder / name;
}

// The loop has already lowered size when it shifts, so a size of 2 shifts by 8 and then by 0:
// 0x1234 gives 12 34. Bits above the size are dropped.
void AppendBigEndian(std::vector<u8>& bytes, u32 value, u32 size) {
  while (size--) bytes.push_back(static_cast<u8>(value >> 8 * size));
}

// Values, each of the type that was named last.
std::vector<u8> ReadData(Statement& statement) {
  static constexpr struct Type {
    std::string_view name;
    u32 size;
  } kTypes[] = {{"u32", 4}, {"f32", 4}, {"u16", 2}, {"u8", 1}};
  std::vector<u8> bytes;
  // Values are u32 until a type is named, so "u16 1 2 u8 3" gives 00 01 00 02 03. Type names are
  // compared first, so a definition called u8 cannot serve as a value here.
  for (const Type* type = kTypes; statement.HasValue();) {
    if (const Type* named = std::ranges::find(kTypes, statement.Peek(), &Type::name);
        named != std::end(kTypes)) {
      type = named;
      statement.Word("a type");
    } else {
      AppendBigEndian(bytes, statement.Bits(type->name == "f32"), type->size);
    }
  }
  return bytes;
}

std::vector<u32> ReadWords(Statement& statement, bool are_floats) {
  std::vector<u32> words;
  while (statement.HasValue()) words.push_back(statement.Bits(are_floats));
  return words;
}

std::vector<u32> ReadSize(Statement& statement, size_t min_dimensions, size_t max_dimensions) {
  return statement.ParseList(statement.Word("a size"), 'x', min_dimensions, max_dimensions);
}

template <typename Register>
void TakeFields(Statement& statement, Register& value) {
  statement.TakeFields(GetRegisterLayout(Register::kIndex), {&value.value, 1});
}

reg::VGT_DRAW_INITIATOR MakeInitiator(xenos::PrimitiveType type, xenos::SourceSelect source,
                                      u32 count) {
  reg::VGT_DRAW_INITIATOR initiator{};
  initiator.prim_type = type;
  initiator.source_select = source;
  initiator.num_indices = count;
  return initiator;
}

xenos::PrimitiveType ReadPrimitiveType(Statement& statement) {
  const Layout initiator = GetRegisterLayout(reg::kVGT_DRAW_INITIATOR);
  return xenos::PrimitiveType{statement.Enumerator(*FindField(initiator, "prim_type"))};
}

xenos::pl_gpu_vertex_fetch_t MakeVertexFetch(u32 address, size_t word_count) {
  xenos::pl_gpu_vertex_fetch_t fetch{};
  fetch.type = xenos::FetchConstantType::kVertex;
  fetch.address = address / sizeof(u32);
  fetch.endian = Endian::k8in32;
  fetch.size = word_count;
  return fetch;
}

xenos::pl_gpu_texture_fetch_t ReadTextureFetch(Statement& statement, bool tiled) {
  const u32 address = statement.Number("an address");
  // Only the page number is stored below, so an address inside a page could not be represented.
  if (address % (1 << xenos::kTexturePageSizeLog2))
    statement.Fail("a texture must start on a 4 KiB page");
  std::vector<u32> size = ReadSize(statement, 1, 3);
  xenos::pl_gpu_texture_fetch_t fetch{};
  fetch.type = xenos::FetchConstantType::kTexture;
  fetch.pitch = divide_round_up(size[0], xenos::kTextureTileWidthHeight);
  fetch.tiled = tiled;
  fetch.format = xenos::TextureFormat::k_8_8_8_8;
  fetch.endianness = Endian::k8in32;
  fetch.base_page = address >> xenos::kTexturePageSizeLog2;
  fetch.swizzle = xenos::kSwizzleRGBA;
  fetch.dimension = xenos::DataDimension(size.size() - 1);
  // The options come before the size is stored, because one of them may change the dimension,
  // which selects the size layout below.
  statement.TakeFields(GetTextureFetchLayout(), fetch.dwords);

  // Each size field holds the size minus one. Padding with ones makes omitted dimensions store 0,
  // so "64x32" becomes width 63, height 31 and depth 0.
  size.resize(3, 1);
  if (fetch.dimension == xenos::DataDimension::k1D) {
    fetch.size_1d = {size[0] - 1};
  } else if (fetch.dimension == xenos::DataDimension::k3D) {
    fetch.size_3d = {size[0] - 1, size[1] - 1, size[2] - 1};
  } else {
    fetch.size_2d = {size[0] - 1, size[1] - 1, size[2] - 1};
  }
  return fetch;
}

}  // namespace

std::vector<Step> SceneCompiler::CompileText(std::string_view text) {
  // A call that threw leaves its steps and its include chain behind, so both are cleared first.
  steps_.clear();
  sources_.clear();
  Compile(text, "scene");
  return std::move(steps_);
}

std::vector<Step> SceneCompiler::CompileFile(const fs::path& path) {
  steps_.clear();
  sources_.clear();
  CompileSource(FindScene({}, path));
  return std::move(steps_);
}

void SceneCompiler::CompileSource(const fs::path& path) {
  const auto text = filesystem::ReadFileBytes(path);
  if (!text) throw SceneError(fmt::format("{}: cannot read this scene", path.string()));
  Compile(*text, path);
}

// The statements hold views into the text, which must stay alive until the loop ends. All are
// split before the first one runs, but they look names up only when read, so a define reaches the
// statements after it.
void SceneCompiler::Compile(std::string_view text, const fs::path& source) {
  using Self = SceneCompiler;
  static constexpr struct Command {
    std::string_view name;
    void (Self::*compile)(Statement&);
  } kCommands[] = {
      {"include", &Self::Include},
      {"define", &Self::Define},
      {"memory", &Self::Memory},
      {"fill", &Self::Fill},
      {"set", &Self::Set},
      {"surface", &Self::Surface},
      {"constants", &Self::Constants},
      {"vertices", &Self::Vertices},
      {"texture", &Self::Texture},
      {"vertex_shader", &Self::VertexShader},
      {"pixel_shader", &Self::PixelShader},
      {"draw", &Self::Draw},
      {"draw_indexed", &Self::DrawIndexed},
      {"resolve", &Self::Resolve},
      {"swap", &Self::Swap},
      {"packet", &Self::Packet},
      {"words", &Self::Words},
  };
  sources_.push_back(source);
  for (Statement& statement : Statement::Split(text, source.string(), definitions_)) {
    const std::string_view name = statement.Word("a command");
    const Command* const command = std::ranges::find(kCommands, name, &Command::name);
    if (command == std::end(kCommands)) statement.Fail(fmt::format("unknown command '{}'", name));
    (this->*command->compile)(statement);
    statement.Finish();
  }
  sources_.pop_back();
}

void SceneCompiler::EmitPacket(Opcode opcode, std::span<const u32> payload) {
  PacketWords words = {pm4::MakeType3Header(opcode, payload.size())};
  words.insert(words.end(), payload.begin(), payload.end());
  steps_.push_back(std::move(words));
}

void SceneCompiler::EmitPacket(Opcode opcode, std::initializer_list<u32> payload) {
  EmitPacket(opcode, std::span(payload));
}

// One type 0 packet sets consecutive registers from first on. The mirror is updated only here, so
// registers written by raw words from Packet or Words do not show up in later field changes.
void SceneCompiler::SetRegisters(u32 first, std::span<const u32> values) {
  PacketWords words = {pm4::MakeType0Header(first, values.size())};
  words.insert(words.end(), values.begin(), values.end());
  steps_.push_back(std::move(words));
  // A run past the last register is emitted whole, but only registers that exist are mirrored.
  for (u32 i = 0; i < values.size() && first + i < RegisterFile::kRegisterCount; ++i) {
    (*registers_)[first + i] = values[i];
  }
}

void SceneCompiler::WriteMemory(const Statement& statement, u32 address, std::vector<u8> bytes) {
  // The sum is computed as size_t, so on a 64-bit host an address near 4 GiB does not wrap around.
  // A write may end exactly at the limit.
  if (address + bytes.size() > xenos::kPhysicalMemorySize) {
    statement.Fail("this reaches past the 512 MiB of physical memory");
  }
  steps_.push_back(MemoryWrite{address, std::move(bytes)});
}

u32 SceneCompiler::WriteScratch(const Statement& statement, std::span<const u32> words) {
  // Blocks follow one another until one does not fit in the rest of the 6 MiB area, which then
  // starts over. Older blocks are overwritten by a later step, behind the packets emitted with
  // them.
  if (words.size_bytes() > kScratchEnd - next_scratch_) next_scratch_ = kScratchStart;
  const u32 address = std::exchange(next_scratch_, next_scratch_ + words.size_bytes());
  std::vector<u8> bytes;
  for (const u32 word : words) AppendBigEndian(bytes, word, sizeof(word));
  WriteMemory(statement, address, std::move(bytes));
  return address;
}

void SceneCompiler::Include(Statement& statement) {
  constexpr size_t kMaxDepth = 16;
  // The scene itself counts as one, so 15 includes can nest. A file that includes itself ends here
  // instead of recursing without limit.
  if (sources_.size() == kMaxDepth) statement.Fail("the includes never end");
  CompileSource(FindScene(sources_.back().parent_path(), statement.Word("a file")));
}

void SceneCompiler::Define(Statement& statement) {
  const std::string name(statement.Word("a name"));
  const u32 value = statement.Bits(false);
  definitions_[name] = value;
}

void SceneCompiler::Memory(Statement& statement) {
  const u32 address = statement.Number("an address");
  WriteMemory(statement, address, ReadData(statement));
}

void SceneCompiler::Fill(Statement& statement) {
  const u32 address = statement.Number("an address");
  // The cap avoids a needlessly large allocation. One byte more than physical memory is enough for
  // WriteMemory to refuse it, even at address 0.
  std::vector<u8> bytes(std::min(statement.Number("a byte count"), xenos::kPhysicalMemorySize + 1));
  const std::vector<u8> pattern = ReadData(statement);
  if (pattern.empty()) statement.Fail("expected a pattern");
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = pattern[i % pattern.size()];
  WriteMemory(statement, address, std::move(bytes));
}

void SceneCompiler::Set(Statement& statement) {
  const auto named = RegisterFile::FindRegister(statement.Peek());
  if (named) statement.Word("a register");
  const u32 first = named ? *named : statement.Number("a register");
  if (first >= RegisterFile::kRegisterCount) statement.Fail("there is no such register");
  std::vector<u32> values;
  while (statement.HasValue()) {
    const RegisterInfo* const info = RegisterFile::GetRegisterInfo(first + values.size());
    values.push_back(statement.Bits(info && info->type == RegisterInfo::Type::kFloat));
  }
  // Without values the register starts from what the mirror holds, and the statement changes only
  // the fields it names.
  if (values.empty()) values.push_back((*registers_)[first]);
  statement.TakeFields(GetRegisterLayout(first), values);
  SetRegisters(first, values);
}

void SceneCompiler::Surface(Statement& statement) {
  const std::vector<u32> size = ReadSize(statement, 2, 2);
  auto surface = registers_->Get<reg::RB_SURFACE_INFO>();
  surface.surface_pitch = size[0];
  TakeFields(statement, surface);
  SetRegister(surface.kIndex, surface.value);

  reg::PA_SC_WINDOW_SCISSOR_BR corner{};
  corner.x = size[0];
  corner.y = size[1];
  SetRegisters(reg::kPA_SC_WINDOW_SCISSOR_TL, {{0, corner.value}});
  // Scale and offset are half the size. For 640x480 this gives 320, 320, -240 and 240, so x from
  // -1 to 1 covers 0 to 640, while y, with its negative scale, runs from 480 up to 0.
  const auto half = [&](u32 axis, float sign) { return std::bit_cast<u32>(sign * size[axis] / 2); };
  SetRegisters(reg::kPA_CL_VPORT_XSCALE, {{half(0, 1), half(0, 1), half(1, -1), half(1, 1)}});
}

void SceneCompiler::Constants(Statement& statement) {
  constexpr u32 kStageConstants = xenos::kFloatConstantCount / 2;
  const std::string_view stage = statement.Word("vs or ps");
  if (stage != "vs" && stage != "ps") statement.Fail("expected vs or ps");
  // The vertex stage has the first half of the constants and the pixel stage the second. Each
  // constant takes four registers, so further values run on into the next constant.
  const u32 constant =
      statement.Numbered("c", kStageConstants) + (stage == "ps" ? kStageConstants : 0);
  const std::vector<u32> values = ReadWords(statement, true);
  if (values.empty()) statement.Fail("expected values");
  SetRegisters(reg::kSHADER_CONSTANT_000_X + 4 * constant, values);
}

void SceneCompiler::Vertices(Statement& statement) {
  constexpr u32 kCount = xenos::kVertexFetchConstantCount;
  // Slots count down from the end. Vertex constants of 2 words and texture constants of 6 share
  // the same registers, so vf0 keeps clear of tf0 at the start.
  const u32 slot = kCount - 1 - statement.Numbered("vf", kCount);
  const u32 address = statement.Number("an address");
  std::vector<u8> bytes = ReadData(statement);
  auto fetch = MakeVertexFetch(address, divide_round_up(bytes.size(), sizeof(u32)));
  statement.TakeFields(GetVertexFetchLayout(), fetch.dwords);
  WriteMemory(statement, address, std::move(bytes));
  SetRegisters(kFetchConstants + 2 * slot, fetch.dwords);
}

void SceneCompiler::Texture(Statement& statement) {
  const u32 slot = statement.Numbered("tf", xenos::kTextureFetchConstantCount);
  SetRegisters(kFetchConstants + 6 * slot, ReadTextureFetch(statement, false).dwords);
}

void SceneCompiler::VertexShader(Statement& statement) {
  LoadShader(statement, xenos::ShaderType::kVertex);
}
void SceneCompiler::PixelShader(Statement& statement) {
  LoadShader(statement, xenos::ShaderType::kPixel);
}

void SceneCompiler::LoadShader(Statement& statement, xenos::ShaderType type) {
  const auto microcode = ucode_tool::Assemble(statement.TakeBody(), type);
  if (!microcode) statement.Fail(fmt::format("in this shader, {}", microcode.error()));
  // Scratch addresses are multiples of 4, because the area starts on one and holds whole words,
  // which leaves the low two bits free for the shader type. WriteScratch runs while the payload is
  // built, so the memory write precedes the packet.
  EmitPacket(Opcode::kImLoad,
             {WriteScratch(statement, *microcode) | u32(type), u32(microcode->size())});
}

void SceneCompiler::Draw(Statement& statement) {
  const xenos::PrimitiveType type = ReadPrimitiveType(statement);
  auto initiator =
      MakeInitiator(type, xenos::SourceSelect::kAutoIndex, statement.Number("a vertex count"));
  TakeFields(statement, initiator);
  EmitPacket(Opcode::kDrawIndx2, {initiator.value});
}

void SceneCompiler::DrawIndexed(Statement& statement) {
  const xenos::PrimitiveType type = ReadPrimitiveType(statement);
  const u32 address = statement.Number("an address");
  // Peeks because ReadData still needs the type word. The first type decides; with none, the
  // indices are u32.
  const auto format =
      statement.Peek() == "u16" ? xenos::IndexFormat::kInt16 : xenos::IndexFormat::kInt32;
  std::vector<u8> bytes = ReadData(statement);
  auto initiator =
      MakeInitiator(type, xenos::SourceSelect::kDMA, bytes.size() / xenos::IndexSize(format));
  initiator.index_size = format;
  TakeFields(statement, initiator);
  reg::VGT_DMA_SIZE size{};
  // Derived from the initiator after its options are applied, so that an overridden count or index
  // size is followed here too.
  size.num_words = initiator.num_indices;
  size.swap_mode =
      initiator.index_size == xenos::IndexFormat::kInt16 ? Endian::k8in16 : Endian::k8in32;
  TakeFields(statement, size);
  WriteMemory(statement, address, std::move(bytes));
  EmitPacket(Opcode::kDrawIndx, {0, initiator.value, address, size.value});
}

void SceneCompiler::Resolve(Statement& statement) {
  const u32 address = statement.Number("an address");
  const std::vector<u32> size = ReadSize(statement, 2, 2);
  std::vector<u32> rect = {0, 0, size[0], size[1]};
  if (const auto text = statement.TakeOption("rect")) rect = statement.ParseList(*text, ',', 4, 4);

  reg::RB_COPY_CONTROL control{};
  control.copy_command = xenos::CopyCommand::kConvert;
  TakeFields(statement, control);
  reg::RB_COPY_DEST_PITCH pitch{};
  pitch.pitch = size[0];
  pitch.height = size[1];
  reg::RB_COPY_DEST_INFO dest{};
  dest.endian = xenos::Endian128::k8in32;
  dest.format = xenos::TextureFormat::k_8_8_8_8;
  TakeFields(statement, dest);
  SetRegisters(control.kIndex, {{control.value, address, pitch.value, dest.value}});

  std::vector<u32> corners;
  // Three corners are enough for a rectangle list: 0,0,64,32 gives (0,0), (64,0) and (64,32). The
  // cast to i32 lets coordinates be negative.
  for (const u32 i : {0, 1, 2, 1, 2, 3}) corners.push_back(std::bit_cast<u32>(float(i32(rect[i]))));
  // The resolve is a draw that borrows the first fetch constant and the EDRAM mode. Both are saved
  // here and restored after the draw, so that the scene's next draw finds its own state.
  const auto previous_fetch = registers_->GetVertexFetch(0);
  const u32 previous_mode = (*registers_)[reg::kRB_MODECONTROL];
  SetRegisters(kFetchConstants,
               MakeVertexFetch(WriteScratch(statement, corners), corners.size()).dwords);
  SetRegister(reg::kRB_MODECONTROL, u32(xenos::EdramMode::kCopy));
  EmitPacket(Opcode::kDrawIndx2, {MakeInitiator(xenos::PrimitiveType::kRectangleList,
                                                xenos::SourceSelect::kAutoIndex, 3)
                                      .value});
  SetRegister(reg::kRB_MODECONTROL, previous_mode);
  SetRegisters(kFetchConstants, previous_fetch.dwords);
}

void SceneCompiler::Swap(Statement& statement) {
  // Borrows the first texture constant as Resolve borrows its vertex constant, so the old one must
  // be read before SetRegisters replaces it.
  const auto previous_fetch = registers_->GetTextureFetch(0);
  const auto fetch = ReadTextureFetch(statement, true);
  SetRegisters(kFetchConstants, fetch.dwords);
  EmitPacket(Opcode::kSwap,
             {xenos::kSwapSignature, u32{fetch.base_page} << xenos::kTexturePageSizeLog2,
              fetch.size_2d.width + 1u, fetch.size_2d.height + 1u});
  SetRegisters(kFetchConstants, previous_fetch.dwords);
}

void SceneCompiler::Packet(Statement& statement) {
  const Opcode opcode{statement.Enumerator(*FindField(GetHeaderLayout(), "opcode")) %
                      pm4::kOpcodeCount};
  const std::vector<u32> payload = ReadWords(statement, false);
  if (payload.empty() || payload.size() > pm4::kMaxPayloadWords) {
    statement.Fail(fmt::format("a packet has 1 to {} words", pm4::kMaxPayloadWords));
  }
  EmitPacket(opcode, payload);
  // Only this header field may be given as an option; any other key is left for Finish to refuse.
  // It goes into the packet that EmitPacket just appended, whose first word is the header.
  const Field& predicated = *FindField(GetHeaderLayout(), "predicated");
  statement.TakeFields({&predicated, 1}, std::get<PacketWords>(steps_.back()));
}

void SceneCompiler::Words(Statement& statement) { steps_.push_back(ReadWords(statement, false)); }

}  // namespace qel::gpureplay
