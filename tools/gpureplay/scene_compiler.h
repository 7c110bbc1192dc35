#pragma once

#include <filesystem>
#include <memory>
#include <span>
#include <variant>
#include <vector>

#include "gpureplay/statement.h"
#include "graphics/packets.h"
#include "graphics/register_file.h"

namespace qel::gpureplay {

// The tool keeps its ring, shaders and resolve rectangles in this part of physical memory.
constexpr u32 kToolMemoryStart = 0x1F000000;
constexpr u32 kScratchStart = 0x1F200000;
constexpr u32 kScratchEnd = 0x1F800000;

struct MemoryWrite {
  u32 address;
  std::vector<u8> bytes;
};
using PacketWords = std::vector<u32>;  // in host byte order
using Step = std::variant<MemoryWrite, PacketWords>;

// Turns scene text into memory writes and packets; README.md describes the text. Definitions and
// register values carry over from one call to the next. Both calls throw SceneError.
class SceneCompiler {
 public:
  std::vector<Step> CompileText(std::string_view text);
  // A relative path that does not exist is looked up in tests/graphics/scenes.
  std::vector<Step> CompileFile(const std::filesystem::path& path);

 private:
  void Compile(std::string_view text, const std::filesystem::path& source);
  void CompileSource(const std::filesystem::path& path);

  void Include(Statement& statement);
  void Define(Statement& statement);
  void Memory(Statement& statement);
  void Fill(Statement& statement);
  void Set(Statement& statement);
  void Surface(Statement& statement);
  void Constants(Statement& statement);
  void Vertices(Statement& statement);
  void Texture(Statement& statement);
  void VertexShader(Statement& statement);
  void PixelShader(Statement& statement);
  void Draw(Statement& statement);
  void DrawIndexed(Statement& statement);
  void Resolve(Statement& statement);
  void Swap(Statement& statement);
  void Packet(Statement& statement);
  void Words(Statement& statement);

  void LoadShader(Statement& statement, graphics::xenos::ShaderType type);
  void EmitPacket(graphics::pm4::Opcode opcode, std::span<const u32> payload);
  void EmitPacket(graphics::pm4::Opcode opcode, std::initializer_list<u32> payload);
  void SetRegisters(u32 first, std::span<const u32> values);
  void SetRegister(u32 index, u32 value) { SetRegisters(index, {&value, 1}); }
  void WriteMemory(const Statement& statement, u32 address, std::vector<u8> bytes);
  u32 WriteScratch(const Statement& statement, std::span<const u32> words);

  std::vector<Step> steps_;
  Definitions definitions_;
  // What the scene has set, so that it can change single fields.
  const std::unique_ptr<graphics::RegisterFile> registers_ =
      std::make_unique<graphics::RegisterFile>();
  std::vector<std::filesystem::path> sources_;  // the chain of includes
  u32 next_scratch_ = kScratchStart;
};

}  // namespace qel::gpureplay
