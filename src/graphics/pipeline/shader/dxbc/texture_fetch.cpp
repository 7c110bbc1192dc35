/*
 * Emits host shader code for one guest texture instruction. The three opcodes that set a LOD or
 * gradients only copy their operand into registers of the context, which later fetches read, and
 * end there. The others go through EmitResult, which computes into result_temp and returns a mask
 * of what it produced. EmitTextureFetch fills the remaining used components with zero and stores
 * the result, so an instruction that cannot be translated reads as zero.
 */
#include "graphics/pipeline/shader/dxbc/texture_fetch.h"

#include "graphics/pipeline/shader/dxbc/emitters.h"
#include "graphics/pipeline/shader/dxbc/guest_operands.h"

namespace qel::graphics::dxbc {
namespace {

using enum ucode::FetchOpcode;

// x and y are the derivatives of u by x and y, z and w those of v.
void EmitGradients(TranslationContext& c, const InstructionOperand& operand, Temp result) {
  const GuestOperand source(c, operand, 0b0011);
  // With the swizzle xxyy, the mask 0b0101 puts du/dx in x and dv/dx in z, and 0b1010 below puts
  // du/dy in y and dv/dy in w.
  if (const u32 mask = result.mask & 0b0101) {
    c.a.OpDerivRTXCoarse(result.Mask(mask), source.Swizzled(Swizzle("xxyy")));
  }
  if (const u32 mask = result.mask & 0b1010) {
    c.a.OpDerivRTYCoarse(result.Mask(mask), source.Swizzled(Swizzle("xxyy")));
  }
}

// Returns the components of `result_temp` that were computed. The others read as zero.
u32 EmitResult(TranslationContext& c, const ParsedTextureFetchInstruction& fetch) {
  u32 produced = fetch.GetNonZeroResultComponents();
  if (fetch.opcode == kGetWeights) produced &= 0b0111;  // no weight between mip levels
  if (produced == 0) return 0;

  const ScratchTemp size(c);
  const ScratchTemp coordinates(c);
  const TextureFetch f{c,
                       fetch,
                       fetch.attributes,
                       fetch.operands[1].storage_index,
                       fetch.dimension,
                       c.result_temp.Mask(produced),
                       size,
                       coordinates};
  switch (fetch.opcode) {
    case kTextureFetch:
      // Sampling reads `size` and `coordinates`, so they have to be filled first.
      EmitTextureCoordinates(f);
      EmitTextureSample(f);
      return produced;
    case kGetComputedLod:
      // What passes is a pixel shader with implicit derivatives, since elsewhere
      // uses_computed_lod() requires register gradients.
      if (!f.uses_computed_lod() || fetch.attributes.use_register_gradients) {
        c.report_error("getCompTexLOD used with explicit LOD or gradients - contradicts MSDN",
                       false);
        return 0;
      }
      EmitTextureCoordinates(f);
      EmitComputedLod(f);
      return produced;
    case kGetGradients:
      if (!c.is_pixel_shader()) return 0;  // only pixels have neighbors
      EmitGradients(c, fetch.operands[0], f.result);
      return produced;
    case kGetWeights:
      EmitTextureWeights(f);
      return produced;
    default:
      c.report_error("getBCF is unimplemented", false);
      return 0;
  }
}

}  // namespace

void EmitTextureFetch(TranslationContext& c, const ParsedTextureFetchInstruction& fetch) {
  Assembler& a = c.a;
  SetInstructionPredicate(c, fetch);

  const InstructionOperand& operand = fetch.operands[0];
  switch (fetch.opcode) {
    case kSetLod:
      return a.OpMov(c.gradient_h_lod_temp.w(), GuestOperand(c, operand, 0b0001).Select(0));
    case kSetGradientH:
      return a.OpMov(c.gradient_h_lod_temp.xyz(), GuestOperand(c, operand, 0b0111));
    case kSetGradientV:
      return a.OpMov(c.gradient_v_temp.xyz(), GuestOperand(c, operand, 0b0111));
    default:
      break;
  }

  const u32 produced = EmitResult(c, fetch);
  // For kGetWeights with x and w used, `produced` is 0b0001 and this mask is 0b1000.
  if (const u32 zero_mask = fetch.result.GetUsedResultComponents() & ~produced) {
    a.OpMov(c.result_temp.Mask(zero_mask), kZero);
  }
  StoreGuestResult(c, fetch.result, c.result_temp);
}

}  // namespace qel::graphics::dxbc
