/*
 * Turns the registers of a shader into pointers to their descriptors. Declare records a range
 * under its class and id, and must run before Find looks that id up. Find makes the SPIR-V type at
 * first use, then prefers a matching heap range and otherwise falls back to a pushed descriptor. A
 * heap descriptor is an element of a runtime array, indexed from a table base in the push
 * constants. A pushed one is a variable of its own. Both kinds of variable are cached and shared
 * by later uses.
 */
#include "dxbc/spirv/descriptors.h"

#include "dxbc/malformed_shader.h"

namespace qel::graphics::dxbc::spirv {

namespace {

// A row is 16 bytes, so this is 64 KiB.
constexpr u32 kMaxConstantBufferRows = 4096;
// Bounds the work of Declare, which compares each new range with all earlier ones.
constexpr std::size_t kMaxDeclarations = 1024;

// By RegisterClass.
constexpr struct {
  // Entries must stand in the order of the enumerators, because the class is cast to an index.
  OperandType operand_type;
  char letter;
} kClasses[] = {{OperandType::kConstantBuffer, 'b'},
                {OperandType::kResource, 't'},
                {OperandType::kUnorderedAccessView, 'u'},
                {OperandType::kSampler, 's'}};

char LetterOf(RegisterClass register_class) { return kClasses[u32(register_class)].letter; }

// The first index is the id, a key of entries_, so it has to be a literal. The register index may
// be relative and is left to the caller.
void CheckOperand(const OperandAddress& operand, RegisterClass register_class, u32 index_count) {
  if (operand.type != kClasses[u32(register_class)].operand_type ||
      operand.index_dimension != index_count || operand.index[0].is_relative()) {
    throw MalformedShader("an operand must be a {} register with {} indices",
                          LetterOf(register_class), index_count);
  }
}

}  // namespace

void Descriptors::Declare(const Src& operand, RegisterClass register_class,
                          Declaration declaration) {
  // The three indices are the id, the first register and the last register.
  CheckOperand(operand, register_class, 3);
  declaration.register_class = register_class;
  declaration.first_register = operand.index[1].index;
  declaration.last_register = operand.index[2].index;
  const char letter = LetterOf(register_class);
  // Each call adds one entry at most, so testing for equality is enough to hold the limit.
  if (declaration.row_count > kMaxConstantBufferRows || entries_.size() == kMaxDeclarations) {
    throw MalformedShader("the declaration of {}{} exceeds a limit", letter,
                          declaration.first_register);
  }
  for (const auto& [key, entry] : entries_) {
    const Declaration& other = entry.declaration;
    // Both ends are inclusive: t0 to t3 and t3 to t5 overlap, as 0 <= 5 and 3 <= 3. The same
    // numbers in another space or class do not clash, but an id may not repeat within its class in
    // any space.
    const bool overlaps = other.space == declaration.space &&
                          other.first_register <= declaration.last_register &&
                          declaration.first_register <= other.last_register;
    if (key.first == register_class && (key.second == operand.index[0].index || overlaps)) {
      throw MalformedShader("{}{} or its id is declared twice", letter, declaration.first_register);
    }
  }
  // The type stays 0 until Find needs it. Map nodes do not move, so the declaration reference in a
  // Descriptor survives later insertions.
  entries_[{register_class, operand.index[0].index}] = {declaration};
  has_rasterizer_ordered_views_ |= declaration.is_rasterizer_ordered;
}

Descriptors::Descriptor Descriptors::Find(const OperandAddress& operand,
                                          RegisterClass register_class,
                                          std::optional<Value> relative_index) {
  // A constant buffer operand carries the row as its third index; the other classes have just the
  // id and the register.
  CheckOperand(operand, register_class, register_class == RegisterClass::kConstantBuffer ? 3 : 2);
  const char letter = LetterOf(register_class);
  const u32 reg = operand.index[1].index;
  const auto found = entries_.find({register_class, operand.index[0].index});
  if (found == entries_.end()) throw MalformedShader("{}{} is not declared", letter, reg);
  Entry& entry = found->second;
  const Declaration& declaration = entry.declaration;
  // With a relative index the final register is known only when the shader runs, so it cannot be
  // checked here.
  if (!relative_index && (reg < declaration.first_register || reg > declaration.last_register)) {
    throw MalformedShader("{}{} is out of its declared range", letter, reg);
  }
  // Cached per entry because ArrayBlockType returns a new type at each call. Image types are
  // shared by the builder, so two alike declarations get the same id.
  if (!entry.type) entry.type = TypeOf(declaration);

  // With a relative index, reg is only the constant part and may lie outside the declared range,
  // so the first declared register selects the heap range.
  if (const HeapRange* range =
          FindHeapRange(declaration, relative_index ? declaration.first_register : reg)) {
    return {declaration, HeapElement(entry, *range, reg, relative_index), entry.type};
  }
  // Pushed descriptors are separate variables rather than an array, so a register chosen at run
  // time cannot select one.
  if (relative_index || declaration.space != 0 || reg >= kPushedRegisterCount) {
    throw MalformedShader("the root signature has no descriptor table for {}{} in space {}", letter,
                          reg, declaration.space);
  }
  return {declaration, PushedVariable(entry, reg), entry.type};
}

Id Descriptors::TypeOf(const Declaration& declaration) {
  switch (declaration.register_class) {
    case RegisterClass::kConstantBuffer:
      // SPIR-V arrays need at least one element, so a declaration with no rows gets one. The
      // stride of 16 is the size of four uints.
      return builder_.ArrayBlockType(builder_.Type(Scalar::kUInt, 4),
                                     std::max(declaration.row_count, 1u), 16);
    case RegisterClass::kSampler:
      return builder_.Type(spv::OpTypeSampler);
    default:
      return ImageType(declaration);
  }
}

Id Descriptors::ImageType(const Declaration& declaration) {
  using enum ResourceDimension;
  const ResourceDimension dimension = declaration.dimension;
  const bool is_storage = declaration.register_class == RegisterClass::kUnorderedAccessView;
  // Stays in force for plain, array and multisampled 2D textures, which differ only in the flags
  // passed below.
  spv::Dim dim = spv::Dim2D;
  if (dimension == kBuffer) {
    dim = spv::DimBuffer;
    builder_.AddCapability(is_storage ? spv::CapabilityImageBuffer : spv::CapabilitySampledBuffer);
  } else if (dimension == kTexture3D) {
    dim = spv::Dim3D;
  } else if (dimension == kTextureCube && !is_storage) {
    // A cube as an unordered access view fails this test and ends in the exception, as does a
    // multisampled one.
    dim = spv::DimCube;
  } else if (dimension != kTexture2D && dimension != kTexture2DArray &&
             (dimension != kTexture2DMS || is_storage)) {
    throw MalformedShader("resource dimension {} is not supported", u32(dimension));
  }
  // Atomics need a format.
  const auto format =
      is_storage && declaration.is_raw ? spv::ImageFormatR32ui : spv::ImageFormatUnknown;
  // A sampled 2D array of floats gives 2D, 0, 1, 0, 1 and an unknown format after its component
  // type. The last but one operand is 2 for storage images, 1 for sampled ones.
  return builder_.Type(spv::OpTypeImage,
                       {builder_.Type(declaration.scalar), dim, 0, dimension == kTexture2DArray,
                        dimension == kTexture2DMS, is_storage ? 2u : 1u, format});
}

// Returns the first match, a pointer into the options, or null if no table covers the register.
const HeapRange* Descriptors::FindHeapRange(const Declaration& declaration, u32 reg) const {
  for (const HeapRange& range : options_.heap_ranges) {
    if (range.register_class == declaration.register_class && range.space == declaration.space &&
        reg >= range.first_register && reg - range.first_register < range.count) {
      return &range;
    }
  }
  return nullptr;
}

Id Descriptors::PushedVariable(const Entry& entry, u32 reg) {
  const RegisterClass register_class = entry.declaration.register_class;
  const u32 binding = PushedBinding(options_.stage, register_class, reg);
  // The reference is to the map's slot, so the assignment below also fills the cache.
  Id& variable = pushed_variables_[binding];
  if (variable) return variable;
  const bool is_block = register_class == RegisterClass::kConstantBuffer;
  // A constant buffer is a block of memory and needs Uniform; images and samplers are opaque
  // handles and need UniformConstant.
  variable = builder_.Variable(
      is_block ? spv::StorageClassUniform : spv::StorageClassUniformConstant, entry.type);
  builder_.Decorate(variable, spv::DecorationDescriptorSet, {kPushedSet});
  builder_.Decorate(variable, spv::DecorationBinding, {binding});
  // Other invocations on the same pixel read what this one wrote, and without Coherent those
  // writes need not become visible to them.
  if (entry.declaration.is_rasterizer_ordered) builder_.Decorate(variable, spv::DecorationCoherent);
  return variable;
}

Id Descriptors::HeapElement(const Entry& entry, const HeapRange& range, u32 reg,
                            std::optional<Value> relative_index) {
  const bool is_sampler = range.register_class == RegisterClass::kSampler;
  const bool is_texture = range.register_class == RegisterClass::kResource &&
                          entry.declaration.dimension != ResourceDimension::kBuffer;
  // Turns away buffers, constant buffers and unordered access views, so the heap code below deals
  // with two kinds of descriptor only.
  if (!is_sampler && !is_texture) {
    throw MalformedShader("{}{} is in a descriptor range that can hold only textures or samplers",
                          LetterOf(range.register_class), reg);
  }
  // One runtime array per element type. Arrays of different image types share set and binding, and
  // so view the same heap under different types.
  Id& heap = heap_variables_[entry.type];
  if (!heap) {
    builder_.AddCapability(spv::CapabilityRuntimeDescriptorArray);
    // The index is read from a push constant, so it is never a compile-time constant.
    builder_.AddCapability(spv::CapabilitySampledImageArrayDynamicIndexing);
    heap = builder_.Variable(spv::StorageClassUniformConstant,
                             builder_.Type(spv::OpTypeRuntimeArray, {entry.type}));
    builder_.Decorate(heap, spv::DecorationDescriptorSet,
                      {is_sampler ? kSamplerHeapSet : kViewHeapSet});
    builder_.Decorate(heap, spv::DecorationBinding, {0});
  }
  // An entry point may use just one push constant block, so all tables share this one, with a uint
  // for each root parameter.
  if (!table_bases_) {
    const Id block =
        builder_.ArrayBlockType(builder_.Type(Scalar::kUInt), kRootParameterCount, sizeof(u32));
    table_bases_ = builder_.Variable(spv::StorageClassPushConstant, block);
  }
  // The constant 0 selects the block's only member, the array; the next index selects the root
  // parameter's base.
  const Pointer base =
      Pointer::Into(builder_, spv::StorageClassPushConstant,
                    {table_bases_, builder_.Constant(0), builder_.Constant(range.root_parameter)},
                    Scalar::kUInt, 1);
  // With a base of 100, an offset of 8 and a range starting at t4, t6 is element 100 + 8 + 6 - 4 =
  // 110.
  Value index =
      base.Load() + Constant(builder_, range.offset_in_table + reg - range.first_register);
  // A constant part below the range's start wraps around in the unsigned sum, and adding the
  // relative index wraps it back: 0 - 2 + 5 is 3.
  if (relative_index) index = index + *relative_index;
  // The load and the access chain are emitted anew at each use, since an id made in one branch
  // would not dominate a use in another.
  return builder_.Emit(spv::OpAccessChain,
                       builder_.PointerType(spv::StorageClassUniformConstant, entry.type),
                       {heap, index.id});
}

}  // namespace qel::graphics::dxbc::spirv
