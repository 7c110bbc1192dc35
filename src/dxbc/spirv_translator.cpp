/*
 * Turns a DXBC container into SPIR-V words. The container's program is read first and its type
 * checked against the stage in the options, so a mismatch is refused before the signatures are
 * read. The translator then gets the tokens and both signatures. Failures along the way travel as
 * MalformedShader exceptions, which become the error value of the result.
 */
#include "dxbc/spirv_translator.h"

#include <cstring>

#include "dxbc/container_reader.h"
#include "dxbc/malformed_shader.h"
#include "dxbc/spirv/program_translator.h"

namespace qel::graphics::dxbc {

namespace {

// By Stage.
constexpr struct {
  // The rows follow Stage, which indexes the table, and not ProgramType: kVertex is 0 in Stage but
  // 1 here.
  ProgramType type;
  const char* name;
} kStages[] = {
    {ProgramType::kVertex, "vertex"}, {ProgramType::kHull, "hull"},
    {ProgramType::kDomain, "domain"}, {ProgramType::kGeometry, "geometry"},
    {ProgramType::kPixel, "pixel"},   {ProgramType::kCompute, "compute"},
};

}  // namespace

bool IsContainer(std::span<const u8> bytecode) {
  return bytecode.size() >= sizeof(kContainerMagic) &&
         std::memcmp(bytecode.data(), &kContainerMagic, sizeof(kContainerMagic)) == 0;
}

std::expected<SpirvShader, std::string> TranslateToSpirv(std::span<const u8> bytecode,
                                                         const SpirvOptions& options) try {
  const ContainerReader container(bytecode);
  const ContainerReader::Program program = container.ReadProgram();
  const auto& stage = kStages[u32(options.stage)];
  if (program.type != stage.type)
    throw MalformedShader("the program is not a {} shader", stage.name);
  if (program.type == ProgramType::kHull) throw MalformedShader("a hull shader must be SPIR-V");
  const Signature inputs = container.ReadInputs();
  SpirvShader shader{.outputs = container.ReadOutputs()};
  shader.words =
      spirv::ProgramTranslator(options, inputs, shader.outputs).Translate(program.tokens);
  return shader;
} catch (const MalformedShader& error) {
  return std::unexpected(error.what());
}

}  // namespace qel::graphics::dxbc
