/*
 * Encodes shader instructions and declarations as DXBC tokens, appended to a code vector, and
 * keeps the shader statistics in step. Each emitting method opens an Instruction through Begin or
 * BeginDeclaration, chains its operands in encoding order, and lets the destructor fill in the
 * length once the last token is written. Begin counts toward the instruction total and
 * BeginDeclaration does not; the public operations then raise the counter of their own category.
 * Comments bypass Instruction because they store their length elsewhere.
 */
#include "dxbc/assembler.h"

#include <bit>

#include "dxbc/chunk_layout.h"

namespace qel::graphics::dxbc {

namespace {

// Bit n of such a mask marks source n as an integer, and this value marks all four sources that an
// ALU operation can have.
constexpr u32 kAllIntegers = 0b1111;

// Builds a mask of the first components: LowBits(2) is 0b0011, or xy. The count must stay below
// 32, the width of the shifted value.
constexpr u32 LowBits(u32 count) { return (1u << count) - 1; }

// One return type for each of the four components.
constexpr u32 ReturnTypeToken(ResourceReturnType type) { return u32(type) * 0x1111; }

}  // namespace

// Appends the tokens of one instruction. The destructor stores the length in its opcode token.
class Assembler::Instruction {
 public:
  // The start is kept as an index, because the vector may reallocate while operands are appended.
  Instruction(std::vector<u32>& code, Opcode opcode, u32 flags) : code_(code), start_(code.size()) {
    code_.push_back(u32(opcode) | flags);
  }
  // A copy would run the destructor a second time and could store a wrong length. Begin can still
  // return an Instruction, because it is constructed directly in the caller's place.
  Instruction(const Instruction&) = delete;
  // The length counts 32-bit words and includes the opcode token, so an opcode with one extra word
  // gets 2. The token is read back first, which preserves the flags and the extension bit set
  // since the constructor.
  ~Instruction() {
    auto token = std::bit_cast<OpcodeToken>(code_[start_]);
    token.length = u32(code_.size() - start_);
    code_[start_] = std::bit_cast<u32>(token);
  }

  // Must come before the operands.
  Instruction& TexelOffsets(i32 u, i32 v, i32 w) {
    // Zero offsets are the default, so the extra token is left out.
    if (!u && !v && !w) return *this;
    // The extension bit announces that another opcode token follows, which is why the offsets go
    // directly after the first one.
    code_[start_] |= std::bit_cast<u32>(OpcodeToken{.is_extended = true});
    return Word(std::bit_cast<u32>(SampleControlsToken{SampleControlsToken::kType, 0, u, v, w}));
  }
  Instruction& To(D dest) {
    dest.Write(code_);
    return *this;
  }
  // The usage tells the operand how the instruction reads it, such as which components and whether
  // as integers. One source can therefore be encoded differently from one instruction to the next.
  Instruction& From(S source, const Src::Usage& usage) {
    source.Write(code_, usage);
    return *this;
  }
  // The second argument tells the operand that it is being declared and not written to.
  Instruction& Declares(D dest) {
    dest.Write(code_, true);
    return *this;
  }
  Instruction& Declares(S source) { return From(source, {.mask = 0b1111, .in_declaration = true}); }
  Instruction& Word(u32 word) {
    code_.push_back(word);
    return *this;
  }

 private:
  std::vector<u32>& code_;
  std::size_t start_;
};

// The total rises here, so whatever is emitted through Begin is counted once, including flow
// control.
Assembler::Instruction Assembler::Begin(Opcode opcode, u32 flags) {
  ++statistics_->instruction_count;
  return {*code_, opcode, flags};
}

// The control value is shifted into its field, while the flags must already be at their final bit
// positions.
Assembler::Instruction Assembler::BeginDeclaration(Opcode opcode, u32 control, u32 flags) {
  return {*code_, opcode, control << kOpcodeControlsShift | flags};
}

// The temporary dies at the end of the statement, which stores a length of 1.
void Assembler::Emit(Opcode opcode) { Begin(opcode); }

// Destinations come before sources in the encoding, and their masks together decide which
// components the sources supply. Writing xy to one destination and z to another gives the mask
// 0b0111 for every source.
void Assembler::Alu(Opcode opcode, u32 integer_bits, std::initializer_list<const Dest*> dests,
                    Sources sources, bool saturate) {
  Instruction instruction = Begin(opcode, saturate ? kOpcodeFlagSaturate : 0);
  u32 mask = 0;
  for (const Dest* dest : dests) {
    instruction.To(*dest);
    mask |= dest->EffectiveMask();
  }
  // Each source takes the lowest remaining bit. With 0b001, as OpMovC passes, the first source is
  // an integer and the other two are not.
  for (const Src* source : sources) {
    instruction.From(*source, {.mask = mask, .is_integer = (integer_bits & 1) != 0});
    integer_bits >>= 1;
  }
}

// The EmitAluOp functions raise just the instruction total. Callers add the category counter
// themselves, as Convert and OpMov do. Bit 0 of integer_bits belongs to `a`, bit 1 to `b`, and so
// on.
void Assembler::EmitAluOp(Opcode opcode, u32 integer_bits, D dest, S a, bool saturate) {
  Alu(opcode, integer_bits, {&dest}, {&a}, saturate);
}

void Assembler::EmitAluOp2(Opcode opcode, u32 integer_bits, D dest, S a, S b, bool saturate) {
  Alu(opcode, integer_bits, {&dest}, {&a, &b}, saturate);
}

void Assembler::EmitAluOp3(Opcode opcode, u32 integer_bits, D dest, S a, S b, S c, bool saturate) {
  Alu(opcode, integer_bits, {&dest}, {&a, &b, &c}, saturate);
}

void Assembler::EmitAluOp4(Opcode opcode, u32 integer_bits, D dest, S a, S b, S c, S d,
                           bool saturate) {
  Alu(opcode, integer_bits, {&dest}, {&a, &b, &c, &d}, saturate);
}

void Assembler::EmitAluOpDualDest1(Opcode opcode, u32 integer_bits, D dest0, D dest1, S a,
                                   bool saturate) {
  Alu(opcode, integer_bits, {&dest0, &dest1}, {&a}, saturate);
}

void Assembler::EmitAluOpDualDest2(Opcode opcode, u32 integer_bits, D dest0, D dest1, S a, S b,
                                   bool saturate) {
  Alu(opcode, integer_bits, {&dest0, &dest1}, {&a, &b}, saturate);
}

// The flag selects the nonzero form of the test; without it, a conditional instruction acts when
// the value is zero. The source is read as an integer, so the test is on its bits.
void Assembler::EmitFlowOp(Opcode opcode, S source, bool test_nonzero) {
  Begin(opcode, test_nonzero ? kOpcodeFlagTestNonZero : 0).From(source, {.is_integer = true});
}

// Shared by the sampling operations that take one more operand after the sampler: the level for
// OpSampleL and the bias for OpSampleB. The resource is read with the mask of the destination, so
// its swizzle chooses which texel channel reaches each written component.
void Assembler::EmitSampleOp(Opcode opcode, D dest, S coordinates, u32 coordinate_components,
                             S resource, S sampler, S extra, i32 u, i32 v, i32 w) {
  Begin(opcode)
      .TexelOffsets(u, v, w)
      .To(dest)
      .From(coordinates, {.mask = LowBits(coordinate_components)})
      .From(resource, {.mask = dest.EffectiveMask(), .force_vector = true})
      .From(sampler, {})
      .From(extra, {});
}

void Assembler::Float(Opcode opcode, D dest, Sources sources, bool saturate) {
  Alu(opcode, 0, {&dest}, sources, saturate);
  ++statistics_->float_instruction_count;
}

// Integer operations have no saturate form, so none is offered here.
void Assembler::Int(Opcode opcode, D dest, Sources sources) {
  Alu(opcode, kAllIntegers, {&dest}, sources, false);
  ++statistics_->int_instruction_count;
}

void Assembler::UInt(Opcode opcode, D dest, Sources sources) {
  Alu(opcode, kAllIntegers, {&dest}, sources, false);
  ++statistics_->uint_instruction_count;
}

// One source means that just bit 0 of integer_bits counts: 1 when converting from an integer, 0
// when converting from a float.
void Assembler::Convert(Opcode opcode, u32 integer_bits, D dest, S source) {
  EmitAluOp(opcode, integer_bits, dest, source);
  ++statistics_->conversion_instruction_count;
}

// Alu cannot be used here, because it derives the source mask from the destination. A dot product
// reads a fixed set of components however few it writes: DP4 into x alone still needs all four of
// each source.
void Assembler::Dot(Opcode opcode, u32 mask, D dest, S a, S b, bool saturate) {
  Begin(opcode, saturate ? kOpcodeFlagSaturate : 0).To(dest).From(a, {mask}).From(b, {mask});
  ++statistics_->float_instruction_count;
}

void Assembler::OpDP2(D dest, S a, S b, bool saturate) {
  Dot(Opcode::kDP2, 0b0011, dest, a, b, saturate);
}

void Assembler::OpDP4(D dest, S a, S b, bool saturate) {
  Dot(Opcode::kDP4, 0b1111, dest, a, b, saturate);
}

// The encoding has the sine first and the cosine second. The pair counts as one float instruction.
void Assembler::OpSinCos(D sin, D cos, S angle, bool saturate) {
  EmitAluOpDualDest1(Opcode::kSinCos, 0, sin, cos, angle, saturate);
  ++statistics_->float_instruction_count;
}

void Assembler::OpUDiv(D quotient, D remainder, S a, S b) {
  EmitAluOpDualDest2(Opcode::kUDiv, kAllIntegers, quotient, remainder, a, b);
  ++statistics_->uint_instruction_count;
}

// The high half of the 64-bit product comes first, then the low half.
void Assembler::OpUMul(D high, D low, S a, S b) {
  EmitAluOpDualDest2(Opcode::kUMul, kAllIntegers, high, low, a, b);
  ++statistics_->uint_instruction_count;
}

void Assembler::OpMov(D dest, S source, bool saturate) {
  EmitAluOp(Opcode::kMov, 0, dest, source, saturate);
  // A move that touches an indexable array on either side counts as an array instruction instead
  // of a plain move, never as both.
  const bool uses_array =
      dest.type == OperandType::kIndexableTemp || source.type == OperandType::kIndexableTemp;
  ++(uses_array ? statistics_->array_instruction_count : statistics_->mov_instruction_count);
}

// The condition is an integer test of the bits, while the two values are encoded as floats.
void Assembler::OpMovC(D dest, S test, S if_nonzero, S if_zero, bool saturate) {
  EmitAluOp3(Opcode::kMovC, 0b001, dest, test, if_nonzero, if_zero, saturate);
  ++statistics_->movc_instruction_count;
}

// Instructions that choose a path or loop at run time count as dynamic flow control. Labels and
// the unconditional return count as static.
void Assembler::OpIf(bool test_nonzero, S test) {
  EmitFlowOp(Opcode::kIf, test, test_nonzero);
  ++statistics_->dynamic_flow_control_count;
}

void Assembler::OpLoop() {
  Emit(Opcode::kLoop);
  ++statistics_->dynamic_flow_control_count;
}

void Assembler::OpSwitch(S selector) {
  EmitFlowOp(Opcode::kSwitch, selector);
  ++statistics_->dynamic_flow_control_count;
}

void Assembler::OpCase(S literal) {
  EmitFlowOp(Opcode::kCase, literal);
  ++statistics_->static_flow_control_count;
}

void Assembler::OpDefault() {
  Emit(Opcode::kDefault);
  ++statistics_->static_flow_control_count;
}

void Assembler::OpRet() {
  Emit(Opcode::kRet);
  ++statistics_->static_flow_control_count;
}

void Assembler::OpRetC(bool test_nonzero, S test) {
  EmitFlowOp(Opcode::kRetC, test, test_nonzero);
  ++statistics_->dynamic_flow_control_count;
}

void Assembler::OpEmitStream(D stream) {
  Begin(Opcode::kEmitStream).To(stream);
  ++statistics_->emit_instruction_count;
}

void Assembler::OpCutStream(D stream) {
  Begin(Opcode::kCutStream).To(stream);
  ++statistics_->cut_instruction_count;
}

// The address is in whole texels, and its fourth component holds the mip level, so all four
// components are read.
void Assembler::OpLd(D dest, S address, S resource, i32 u, i32 v, i32 w) {
  Begin(Opcode::kLd)
      .TexelOffsets(u, v, w)
      .To(dest)
      .From(address, {.mask = 0b1111, .is_integer = true})
      .From(resource, {.mask = dest.EffectiveMask(), .force_vector = true});
  ++statistics_->texture_load_instructions;
}

// Multisampled textures have no mips, so the address is just xy and the sample index is a separate
// operand.
void Assembler::OpLdMS(D dest, S address, S resource, S sample_index, i32 u, i32 v) {
  Begin(Opcode::kLdMS)
      .TexelOffsets(u, v, 0)
      .To(dest)
      .From(address, {.mask = 0b0011, .is_integer = true})
      .From(resource, {.mask = dest.EffectiveMask(), .force_vector = true})
      .From(sample_index, {.is_integer = true});
  ++statistics_->texture_load_instructions;
}

// A raw load returns consecutive words, so the mask depends on how many components are written and
// not on which. Writing y and w, 0b1010, has a popcount of 2 and gives 0b0011, the first two
// words.
void Assembler::OpLdRaw(D dest, S byte_address, S resource) {
  const u32 words = LowBits(std::popcount(dest.EffectiveMask()));
  Begin(Opcode::kLdRaw)
      .To(dest)
      .From(byte_address, {.is_integer = true})
      .From(resource, {.mask = words, .force_vector = true});
  ++statistics_->texture_load_instructions;
}

void Assembler::OpLdUAVTyped(D dest, S address, u32 address_components, S view) {
  Begin(Opcode::kLdUAVTyped)
      .To(dest)
      .From(address,
            {.mask = LowBits(address_components), .is_integer = true, .force_vector = true})
      .From(view, {.mask = dest.EffectiveMask(), .force_vector = true});
  ++statistics_->texture_load_instructions;
}

// The view is the destination, and its write mask decides how many words of the value are stored.
// The value is marked as an integer because raw memory holds plain bits.
void Assembler::OpStoreRaw(D view, S byte_address, S value) {
  Begin(Opcode::kStoreRaw)
      .To(view)
      .From(byte_address, {.is_integer = true})
      .From(value, {.mask = view.EffectiveMask(), .is_integer = true});
  ++statistics_->texture_store_instructions;
}

// Unlike in a raw store, the value is not marked as an integer.
void Assembler::OpStoreUAVTyped(D view, S address, u32 address_components, S value) {
  Begin(Opcode::kStoreUAVTyped)
      .To(view)
      .From(address,
            {.mask = LowBits(address_components), .is_integer = true, .force_vector = true})
      .From(value, {.mask = view.EffectiveMask()});
  ++statistics_->texture_store_instructions;
}

// An atomic works on a single 32-bit value, so one component of the operand is read whatever the
// mask of the view.
void Assembler::EmitAtomicOp(Opcode opcode, D view, S address, u32 address_components, S value) {
  Begin(opcode)
      .To(view)
      .From(address, {.mask = LowBits(address_components), .is_integer = true})
      .From(value, {.mask = 0b0001, .is_integer = true});
  ++statistics_->interlocked_instructions;
}

void Assembler::OpSampleL(D dest, S coordinates, u32 coordinate_components, S resource, S sampler,
                          S lod, i32 u, i32 v, i32 w) {
  EmitSampleOp(Opcode::kSampleL, dest, coordinates, coordinate_components, resource, sampler, lod,
               u, v, w);
  ++statistics_->texture_normal_instructions;
}

void Assembler::OpSampleB(D dest, S coordinates, u32 coordinate_components, S resource, S sampler,
                          S bias, i32 u, i32 v, i32 w) {
  EmitSampleOp(Opcode::kSampleB, dest, coordinates, coordinate_components, resource, sampler, bias,
               u, v, w);
  ++statistics_->texture_bias_instructions;
}

void Assembler::OpSampleD(D dest, S coordinates, u32 coordinate_components, S resource, S sampler,
                          S x_derivatives, S y_derivatives, u32 derivative_components, i32 u, i32 v,
                          i32 w) {
  // Derivatives can have fewer components than the coordinates, which also carry an array layer. A
  // 2D array has three coordinates, mask 0b0111, but two derivatives, mask 0b0011. A 1D array has
  // a single derivative and still asks for the vector form, because it has two coordinates.
  const Src::Usage derivatives{.mask = LowBits(derivative_components),
                               .force_vector = coordinate_components > 1};
  Begin(Opcode::kSampleD)
      .TexelOffsets(u, v, w)
      .To(dest)
      .From(coordinates, {.mask = LowBits(coordinate_components)})
      .From(resource, {.mask = dest.EffectiveMask(), .force_vector = true})
      .From(sampler, {})
      .From(x_derivatives, derivatives)
      .From(y_derivatives, derivatives);
  ++statistics_->texture_gradient_instructions;
}

void Assembler::OpLOD(D dest, S coordinates, u32 coordinate_components, S resource, S sampler) {
  Begin(Opcode::kLOD)
      .To(dest)
      .From(coordinates, {.mask = LowBits(coordinate_components)})
      .From(resource, {.mask = dest.EffectiveMask()})
      .From(sampler, {});
  ++statistics_->lod_instructions;
}

// The size is in vectors of four 32-bit components. The register space comes last, as shader model
// 5.1 expects in its resource declarations.
void Assembler::OpDclConstantBuffer(S buffer, u32 size_vectors,
                                    ConstantBufferAccessPattern access_pattern, u32 space) {
  BeginDeclaration(Opcode::kDclConstantBuffer, u32(access_pattern))
      .Declares(buffer)
      .Word(size_vectors)
      .Word(space);
}

void Assembler::OpDclSampler(S sampler, SamplerMode mode, u32 space) {
  BeginDeclaration(Opcode::kDclSampler, u32(mode)).Declares(sampler).Word(space);
}

// The return type is repeated in four 4-bit fields, so a type with the value 5 becomes 0x5555.
void Assembler::OpDclResource(ResourceDimension dimension, ResourceReturnType return_type,
                              S resource, u32 space) {
  BeginDeclaration(Opcode::kDclResource, u32(dimension))
      .Declares(resource)
      .Word(ReturnTypeToken(return_type))
      .Word(space);
}

// Raw buffers are untyped, so there is neither a dimension in the control field nor a return type
// word.
void Assembler::OpDclResourceRaw(S resource, u32 space) {
  BeginDeclaration(Opcode::kDclResourceRaw).Declares(resource).Word(space);
}

// The dimension goes into the control field and the flags are merged into the same opcode token.
void Assembler::OpDclUnorderedAccessViewTyped(ResourceDimension dimension, u32 flags,
                                              ResourceReturnType return_type, S view, u32 space) {
  BeginDeclaration(Opcode::kDclUnorderedAccessViewTyped, u32(dimension), flags)
      .Declares(view)
      .Word(ReturnTypeToken(return_type))
      .Word(space);
}

void Assembler::OpDclUnorderedAccessViewRaw(u32 flags, S view, u32 space) {
  BeginDeclaration(Opcode::kDclUnorderedAccessViewRaw, 0, flags).Declares(view).Word(space);
}

// The declaration counter covers shader inputs and outputs. Resources, temporaries and the other
// declarations leave it alone.
void Assembler::OpDclInput(D input) {
  BeginDeclaration(Opcode::kDclInput).Declares(input);
  ++statistics_->dcl_count;
}

// The system value follows the register operand as a word of its own.
void Assembler::OpDclInputSGV(D input, Name name) {
  BeginDeclaration(Opcode::kDclInputSGV).Declares(input).Word(u32(name));
  ++statistics_->dcl_count;
}

void Assembler::OpDclInputSIV(D input, Name name) {
  BeginDeclaration(Opcode::kDclInputSIV).Declares(input).Word(u32(name));
  ++statistics_->dcl_count;
}

void Assembler::OpDclInputPS(InterpolationMode interpolation, D input) {
  BeginDeclaration(Opcode::kDclInputPS, u32(interpolation)).Declares(input);
  ++statistics_->dcl_count;
}

// These values are not interpolated, so the mode is fixed and the caller has no choice of it.
void Assembler::OpDclInputPSSGV(D input, Name name) {
  BeginDeclaration(Opcode::kDclInputPSSGV, u32(InterpolationMode::kConstant))
      .Declares(input)
      .Word(u32(name));
  ++statistics_->dcl_count;
}

void Assembler::OpDclInputPSSIV(InterpolationMode interpolation, D input, Name name) {
  BeginDeclaration(Opcode::kDclInputPSSIV, u32(interpolation)).Declares(input).Word(u32(name));
  ++statistics_->dcl_count;
}

void Assembler::OpDclOutput(D output) {
  BeginDeclaration(Opcode::kDclOutput).Declares(output);
  ++statistics_->dcl_count;
}

void Assembler::OpDclOutputSIV(D output, Name name) {
  BeginDeclaration(Opcode::kDclOutputSIV).Declares(output).Word(u32(name));
  ++statistics_->dcl_count;
}

// Returns the index of the count word, which is the last one written, so that a caller can
// overwrite it once the final count is known. An index stays valid while the vector grows. The
// statistics hold their own copy of the count, which a later change to the word does not update.
std::size_t Assembler::OpDclTemps(u32 count) {
  BeginDeclaration(Opcode::kDclTemps).Word(count);
  statistics_->temp_register_count = count;
  return code_->size() - 1;
}

// Returns the position of the count word in the same way as OpDclTemps.
std::size_t Assembler::OpDclMaxOutputVertexCount(u32 count) {
  BeginDeclaration(Opcode::kDclMaxOutputVertexCount).Word(count);
  statistics_->gs_max_output_vertex_count = count;
  return code_->size() - 1;
}

void Assembler::OpDclIndexableTemp(u32 index, u32 size, u32 components) {
  BeginDeclaration(Opcode::kDclIndexableTemp).Word(index).Word(size).Word(components);
  // The counter adds up array elements, not arrays: two arrays of 4 and 8 elements give 12.
  statistics_->temp_array_count += size;
}

void Assembler::OpDclGlobalFlags(u32 flags) { BeginDeclaration(Opcode::kDclGlobalFlags, 0, flags); }

void Assembler::OpDclStream(D stream) { BeginDeclaration(Opcode::kDclStream).Declares(stream); }

// The primitive is recorded in the statistics as well as in the token, so the two must change
// together. The same holds for the topology, control point count and domain below.
void Assembler::OpDclGSInputPrimitive(Primitive primitive) {
  BeginDeclaration(Opcode::kDclGSInputPrimitive, u32(primitive));
  statistics_->input_primitive = primitive;
}

void Assembler::OpDclGSOutputPrimitiveTopology(PrimitiveTopology topology) {
  BeginDeclaration(Opcode::kDclGSOutputPrimitiveTopology, u32(topology));
  statistics_->gs_output_topology = topology;
}

// The count travels in the control field of the opcode token, with no word after it.
void Assembler::OpDclInputControlPointCount(u32 count) {
  BeginDeclaration(Opcode::kDclInputControlPointCount, count);
  statistics_->control_point_count = count;
}

void Assembler::OpDclTessDomain(TessellatorDomain domain) {
  BeginDeclaration(Opcode::kDclTessDomain, u32(domain));
  statistics_->tessellator_domain = domain;
}

void Assembler::OpDclThreadGroup(u32 x, u32 y, u32 z) {
  BeginDeclaration(Opcode::kDclThreadGroup).Word(x).Word(y).Word(z);
}

// Custom data has its length in the second word, because the opcode token's field is too small.
void Assembler::Comment(std::string_view text) {
  // Written without Instruction, whose destructor would put a length into this token. With no
  // other bits set the custom data class is zero, which marks a comment. No counter changes.
  code_->push_back(u32(Opcode::kCustomData));
  // The length is in words and includes the opcode token and this word, hence the 2.
  code_->push_back(u32(2 + PaddedStringWords(text)));
  AppendPaddedString(*code_, text);
}

}  // namespace qel::graphics::dxbc
