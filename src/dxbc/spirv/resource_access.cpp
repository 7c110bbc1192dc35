/*
 * Translates the instructions that read, write or sample resources. TranslateResourceAccess picks
 * a method of ResourceAccess by opcode; the method reads the operands, finds the descriptor
 * through Registers, checks that the instruction suits it and emits the image operation. Loaded
 * texels go back through StoreSwizzled, or straight through Registers::Store for raw loads. Each
 * ReadDest or ReadSrc call takes the next operand, so the calls must keep the order of the
 * encoding. Raw buffers are handled as images of 32-bit words, so their byte addresses are divided
 * by 4.
 */
#include "dxbc/spirv/resource_access.h"

#include <bit>

#include "dxbc/malformed_shader.h"

namespace qel::graphics::dxbc::spirv {

namespace {

using enum ResourceDimension;
using Descriptor = Descriptors::Descriptor;

constexpr u32 kX = 0b0001;
constexpr u32 kW = 0b1000;

// The components of an address without the array layer, and with it.
u32 SpatialMask(ResourceDimension dimension) {
  // A buffer has one coordinate, 3D textures and cubes have three, and the rest have two. For a
  // cube they form a direction.
  if (dimension == kBuffer) return 0b001;
  return dimension == kTexture3D || dimension == kTextureCube ? 0b111 : 0b011;
}

u32 AddressMask(ResourceDimension dimension) {
  // The layer of an array follows x and y as the third component.
  return dimension == kTexture2DArray ? 0b111 : SpatialMask(dimension);
}

void Require(bool condition) {
  if (!condition) throw MalformedShader("the instruction does not suit its resource or stage");
}

class ResourceAccess {
 public:
  ResourceAccess(InstructionReader& instruction, Registers& registers, Stage stage)
      : instruction_(instruction),
        registers_(registers),
        builder_(registers.builder()),
        stage_(stage) {}

  // ld and ld2dms.
  void Fetch() {
    const Dest dest = instruction_.ReadDest();
    const Src address = instruction_.ReadSrc();
    const Src resource = instruction_.ReadSrc();
    const Descriptor view = registers_.FindDescriptor(resource, RegisterClass::kResource);
    const ResourceDimension dimension = view.declaration.dimension;
    const bool is_multisampled = instruction_.opcode() == Opcode::kLdMS;
    // `ld2dms` and multisampled textures must go together, in both directions. Raw views have to
    // use LoadRaw, and a cube cannot be fetched by texel position.
    Require(!view.declaration.is_raw && dimension != kTextureCube &&
            is_multisampled == (dimension == kTexture2DMS));
    std::vector<u32> operands = {Object(view), Integer(address, AddressMask(dimension)).id};
    if (is_multisampled) {
      AddImageOperands(operands, view, spv::ImageOperandsSampleMask,
                       {Integer(instruction_.ReadSrc(), kX).id});
    } else if (dimension != kBuffer) {
      // The mip level travels in w, whatever the number of coordinates before it.
      AddImageOperands(operands, view, spv::ImageOperandsLodMask, {Integer(address, kW).id});
    }
    StoreSwizzled(dest, resource, Texel(spv::OpImageFetch, view, operands));
  }

  void LoadRaw() {
    const Dest dest = instruction_.ReadDest();
    const Value first_word = WordAddress(instruction_.ReadSrc());
    const Src resource = instruction_.ReadSrc();
    const bool is_uav = resource.type == OperandType::kUnorderedAccessView;
    const Descriptor view = registers_.FindDescriptor(
        resource, is_uav ? RegisterClass::kUnorderedAccessView : RegisterClass::kResource);
    Require(view.declaration.is_raw && dest.write_mask);
    const Id image = Object(view);
    Value words[4];
    u32 count = 0;
    for (u32 i = 0; i < 4; ++i) {
      if (!(dest.write_mask >> i & 1)) continue;
      // The swizzle picks words here, not components of a texel: byte address 20 is word 5, and
      // the mask xy with the swizzle yxzw loads word 6 into x and word 5 into y.
      const Value word = first_word + first_word.UInt(resource.ComponentAt(i));
      words[count++] =
          Texel(is_uav ? spv::OpImageRead : spv::OpImageFetch, view, Words{image, word.id})[0];
    }
    registers_.Store(dest, Compose({words, count}));
  }

  void StoreRaw() {
    const Dest dest = instruction_.ReadDest();
    const Descriptor view = UnorderedAccessView(dest, true);
    const Value first_word = WordAddress(instruction_.ReadSrc());
    // Loading four components keeps value[i] in step with the bits of the write mask, which a
    // packed value would not.
    const Value value = Integer(instruction_.ReadSrc(), 0b1111);
    const Id image = Object(view);
    for (u32 i = 0; i < 4; ++i) {
      if (!(dest.write_mask >> i & 1)) continue;
      builder_.Do(spv::OpImageWrite,
                  {image, (first_word + first_word.UInt(i)).id, value[i].Broadcast(4).id});
    }
  }

  void Atomic(spv::Op op) {
    const Descriptor view = UnorderedAccessView(instruction_.ReadDest(), true);
    const Value word = WordAddress(instruction_.ReadSrc());
    const Value value = Integer(instruction_.ReadSrc(), kX);
    // Atomics need a pointer to the texel, not the loaded image. The last operand is the sample,
    // which must be 0 for an image that is not multisampled.
    const Id texel = builder_.Emit(spv::OpImageTexelPointer,
                                   builder_.PointerType(spv::StorageClassImage, value.type()),
                                   {view.pointer, word.id, builder_.Constant(0)});
    // The instruction has no destination for the old value, so the result that SPIR-V returns is
    // dropped. Without memory semantics, it orders no other accesses.
    builder_.Emit(op, value.type(),
                  {texel, builder_.Constant(spv::ScopeDevice),
                   builder_.Constant(spv::MemorySemanticsMaskNone), value.id});
  }

  void LoadTyped() {
    const Dest dest = instruction_.ReadDest();
    const Src address = instruction_.ReadSrc();
    const Src resource = instruction_.ReadSrc();
    const Descriptor view = UnorderedAccessView(resource, false);
    builder_.AddCapability(spv::CapabilityStorageImageReadWithoutFormat);
    const Value coordinates = Integer(address, AddressMask(view.declaration.dimension));
    StoreSwizzled(dest, resource,
                  Texel(spv::OpImageRead, view, Words{Object(view), coordinates.id}));
  }

  void StoreTyped() {
    const Descriptor view = UnorderedAccessView(instruction_.ReadDest(), false);
    builder_.AddCapability(spv::CapabilityStorageImageWriteWithoutFormat);
    const Value coordinates =
        Integer(instruction_.ReadSrc(), AddressMask(view.declaration.dimension));
    // Loaded as bits and cast afterwards, so one path serves float and integer views alike and the
    // type matches the view's.
    const Value value = registers_.Load(instruction_.ReadSrc(), 0b1111, DataType::kBits);
    builder_.Do(spv::OpImageWrite,
                {Object(view), coordinates.id, value.As(view.declaration.scalar).id});
  }

  // sample_l, sample_b, sample_d and lod.
  void Sample() {
    const Opcode opcode = instruction_.opcode();
    const Dest dest = instruction_.ReadDest();
    const Src address = instruction_.ReadSrc();
    const Src resource = instruction_.ReadSrc();
    const Descriptor view = registers_.FindDescriptor(resource, RegisterClass::kResource);
    const Descriptor sampler =
        registers_.FindDescriptor(instruction_.ReadSrc(), RegisterClass::kSampler);
    const ResourceDimension dimension = view.declaration.dimension;
    const bool has_implicit_lod = opcode == Opcode::kSampleB || opcode == Opcode::kLOD;
    // `sample_b` and `lod` derive the level from differences between neighbouring pixels, hence
    // the demand for the pixel stage.
    Require(dimension != kBuffer && dimension != kTexture2DMS &&
            (!has_implicit_lod || stage_ == Stage::kPixel));

    const u32 spatial = SpatialMask(dimension);
    // `lod` leaves the layer out, since OpImageQueryLod does not take it.
    const Value coordinates =
        Float(address, opcode == Opcode::kLOD ? spatial : AddressMask(dimension));
    // SPIR-V wants a sampled image to be used in the block that makes it, so it is built anew for
    // each instruction.
    const Id sampled_image =
        builder_.Emit(spv::OpSampledImage, builder_.Type(spv::OpTypeSampledImage, {view.type}),
                      {Object(view), Object(sampler)});
    std::vector<u32> operands = {sampled_image, coordinates.id};
    if (opcode == Opcode::kLOD) return StoreSwizzled(dest, resource, QueryLod(operands));
    if (opcode == Opcode::kSampleD) {
      // The braces guarantee evaluation from left to right, so the x derivative is read before the
      // y derivative. Neither covers the array layer.
      AddImageOperands(
          operands, view, spv::ImageOperandsGradMask,
          {Float(instruction_.ReadSrc(), spatial).id, Float(instruction_.ReadSrc(), spatial).id});
    } else {
      AddImageOperands(operands, view,
                       has_implicit_lod ? spv::ImageOperandsBiasMask : spv::ImageOperandsLodMask,
                       {Float(instruction_.ReadSrc(), kX).id});
    }
    const spv::Op op =
        has_implicit_lod ? spv::OpImageSampleImplicitLod : spv::OpImageSampleExplicitLod;
    StoreSwizzled(dest, resource, Texel(op, view, operands));
  }

 private:
  Value Integer(const Src& source, u32 mask) {
    return registers_.Load(source, mask, DataType::kInteger);
  }
  Value Float(const Src& source, u32 mask) {
    return registers_.Load(source, mask, DataType::kFloat);
  }
  // The lowest two bits are dropped: both 20 and 22 give word 5.
  Value WordAddress(const Src& byte_address) {
    return Integer(byte_address, kX) >> Constant(builder_, 2);
  }
  Id Object(const Descriptor& descriptor) {
    return builder_.Emit(spv::OpLoad, descriptor.type, {descriptor.pointer});
  }

  Descriptor UnorderedAccessView(const OperandAddress& operand, bool is_raw) {
    const Descriptor view = registers_.FindDescriptor(operand, RegisterClass::kUnorderedAccessView);
    Require(view.declaration.is_raw == is_raw);
    return view;
  }

  Value Texel(spv::Op op, const Descriptor& view, std::span<const u32> operands) {
    const Scalar scalar = view.declaration.scalar;
    return {&builder_, builder_.Emit(op, builder_.Type(scalar, 4), operands), scalar, 4};
  }

  // x is the level clamped to the view and y the unclamped one, in the order that `lod` expects;
  // zeros fill z and w.
  Value QueryLod(std::span<const u32> operands) {
    builder_.AddCapability(spv::CapabilityImageQuery);
    const Id lods = builder_.Emit(spv::OpImageQueryLod, builder_.Type(Scalar::kFloat, 2), operands);
    const Value clamped_and_unclamped{&builder_, lods, Scalar::kFloat, 2};
    return Compose({clamped_and_unclamped, clamped_and_unclamped.Float(0)});
  }

  // Appends one kind of image operand and the texel offsets, in the order of their mask bits.
  void AddImageOperands(std::vector<u32>& operands, const Descriptor& view, u32 kind,
                        Words values) {
    const SampleControlsToken& offsets = instruction_.texel_offsets();
    const bool has_offsets = offsets.u || offsets.v || offsets.w;
    operands.push_back(kind | (has_offsets ? spv::ImageOperandsConstOffsetMask : 0));
    const std::size_t first = operands.size();
    operands.insert(operands.end(), values);
    if (!has_offsets) return;
    Require(view.declaration.dimension != kTextureCube);
    const u32 components[] = {u32(offsets.u), u32(offsets.v), u32(offsets.w)};
    // The offset has no component for the layer, so a 2D array gets 2.
    const std::size_t count = std::popcount(SpatialMask(view.declaration.dimension));
    // The bits for bias, level and gradient are lower than that of the constant offset, so their
    // values precede it; the sample bit is higher, so there the offset moves to the front, at
    // `first`.
    operands.insert(
        kind > spv::ImageOperandsConstOffsetMask ? operands.begin() + first : operands.end(),
        builder_.Constant({components, count}, Scalar::kSInt));
  }

  // The resource operand's swizzle reorders the texel before the mask packs it: zwxy with the mask
  // xy stores the texel's z and w.
  void StoreSwizzled(const Dest& dest, const Src& resource, Value texel) {
    if (!dest.write_mask) return;
    registers_.Store(dest, ApplySwizzle(texel, resource, dest.write_mask),
                     instruction_.has_flag(kOpcodeFlagSaturate));
  }

  InstructionReader& instruction_;
  Registers& registers_;
  Builder& builder_;
  const Stage stage_;
};

}  // namespace

// Creating the object reads and emits nothing, so a false result leaves the instruction untouched
// for the next handler.
bool TranslateResourceAccess(InstructionReader& instruction, Registers& registers, Stage stage) {
  ResourceAccess access(instruction, registers, stage);
  // clang-format off
  switch (instruction.opcode()) {
    case Opcode::kLd:
    case Opcode::kLdMS:          access.Fetch(); break;
    case Opcode::kLdRaw:         access.LoadRaw(); break;
    case Opcode::kStoreRaw:      access.StoreRaw(); break;
    case Opcode::kAtomicAnd:     access.Atomic(spv::OpAtomicAnd); break;
    case Opcode::kAtomicOr:      access.Atomic(spv::OpAtomicOr); break;
    case Opcode::kLdUAVTyped:    access.LoadTyped(); break;
    case Opcode::kStoreUAVTyped: access.StoreTyped(); break;
    case Opcode::kSampleL:
    case Opcode::kSampleB:
    case Opcode::kSampleD:
    case Opcode::kLOD:           access.Sample(); break;
    default:                     return false;
  }
  // clang-format on
  return true;
}

}  // namespace qel::graphics::dxbc::spirv
