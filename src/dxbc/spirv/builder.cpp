/*
 * Builds a SPIR-V module out of separate word vectors, so code can be emitted while the types,
 * constants and decorations it needs are still turning up. Append encodes an instruction into a
 * section. Type and UniqueConstant look in one hash map before they append, so equal requests
 * yield the same id. Function variables gather in their own vector until EndFunction splices them
 * in behind the function's first label. Finish joins the sections in the order SPIR-V demands, so
 * it has to be the last call.
 */
#include "dxbc/spirv/builder.h"

#include <algorithm>

namespace qel::graphics::dxbc::spirv {

namespace {

// SPIR-V 1.6, with the major version in bits 16 to 23 and the minor in bits 8 to 15.
constexpr u32 kVersion16 = 0x00010600;

// The extra word guarantees a terminating zero: "main" fills one word, so 4 / 4 + 1 gives two and
// the second stays zero. The byte copy gives SPIR-V's packing on a little-endian host.
std::vector<u32> LiteralString(std::string_view text) {
  std::vector<u32> words(text.size() / sizeof(u32) + 1);
  std::ranges::copy(text, reinterpret_cast<char*>(words.data()));
  return words;
}

}  // namespace

// The GLSL450 memory model that Finish declares depends on this capability.
Builder::Builder() { AddCapability(spv::CapabilityShader); }

std::size_t Builder::KeyHash::operator()(const Key& key) const {
  std::size_t hash = 0;
  for (const u32 word : key) hash = hash * 8191 + word;
  return hash;
}

// The upper half of the first word counts all words including itself: OpDecorate with one extra
// operand has 1 + 2 + 1 = 4.
void Builder::Append(std::vector<u32>& section, spv::Op op, Words head, std::span<const u32> tail) {
  section.push_back(u32(1 + head.size() + tail.size()) << spv::WordCountShift | op);
  for (const u32 word : head) section.push_back(word);
  for (const u32 word : tail) section.push_back(word);
}

void Builder::AddExecutionMode(spv::ExecutionMode mode, Words operands) {
  Append(execution_modes_, spv::OpExecutionMode, {entry_point_, mode}, operands);
}

void Builder::Decorate(Id target, spv::Decoration decoration, Words operands) {
  Append(decorations_, spv::OpDecorate, {target, decoration}, operands);
}

// The key has room for seven operands, which OpTypeImage uses up; nothing checks for more. Operand
// ids are made before the call, so their definitions already precede this one in globals_.
Id Builder::Type(spv::Op op, Words operands) {
  Key key{op};
  std::ranges::copy(operands, key.begin() + 1);
  Id& id = unique_[key];
  if (!id) Append(globals_, op, {id = NewId()}, operands);
  return id;
}

// Width must be 1 to 4, since it indexes the table as width - 1. A vector recurses once for its
// component type, which therefore comes first in the module.
Id Builder::Type(Scalar scalar, u32 width) {
  Id& id = numeric_types_[u32(scalar)][width - 1];
  if (id) return id;
  if (width > 1) return id = Type(spv::OpTypeVector, {Type(scalar), width});
  if (scalar == Scalar::kBool) return id = Type(spv::OpTypeBool);
  if (scalar == Scalar::kFloat) return id = Type(spv::OpTypeFloat, {32});
  return id = Type(spv::OpTypeInt, {32, scalar == Scalar::kSInt});
}

// Decorations attach to an id, so a shared array type would pass its stride on to every other
// user. Fresh ids bypass unique_ for this reason.
Id Builder::ArrayBlockType(Id element, u32 size, u32 stride) {
  const Id array = NewId();
  const Id block = NewId();
  Append(globals_, spv::OpTypeArray, {array, element, Constant(size)});
  Append(globals_, spv::OpTypeStruct, {block, array});
  Decorate(array, spv::DecorationArrayStride, {stride});
  Decorate(block, spv::DecorationBlock);
  Append(decorations_, spv::OpMemberDecorate, {block, 0, spv::DecorationOffset, 0});
  return block;
}

// The result id stays out of the key, because it is what the lookup has to find.
Id Builder::UniqueConstant(spv::Op op, Id type, std::span<const u32> operands) {
  Key key{op, type};
  std::ranges::copy(operands, key.begin() + 2);
  Id& id = unique_[key];
  if (!id) Append(globals_, op, {type, id = NewId()}, operands);
  return id;
}

Id Builder::Constant(u32 bits, Scalar scalar) {
  return UniqueConstant(spv::OpConstant, Type(scalar), {&bits, 1});
}

// Takes one to four components. For {5, 5, 5, 7} only the first 5 and the 7 are looked up. A
// single component stays a scalar, as SPIR-V has no one-element vectors.
Id Builder::Constant(std::span<const u32> bits, Scalar scalar) {
  Id components[4];
  for (std::size_t i = 0; i < bits.size(); ++i) {
    components[i] = i && bits[i] == bits[i - 1] ? components[i - 1] : Constant(bits[i], scalar);
  }
  if (bits.size() == 1) return components[0];
  return UniqueConstant(spv::OpConstantComposite, Type(scalar, u32(bits.size())),
                        {components, bits.size()});
}

Id Builder::Variable(spv::StorageClass storage, Id type) {
  const Id id = NewId();
  const bool is_local = storage == spv::StorageClassFunction;
  std::vector<u32>& section = is_local ? local_variables_ : globals_;
  const Id pointer = PointerType(storage, type);
  // The null constant is made while the arguments are evaluated, so it lands in globals_ ahead of
  // a Private variable that names it.
  if (is_local || storage == spv::StorageClassPrivate) {
    Append(section, spv::OpVariable,
           {pointer, id, storage, UniqueConstant(spv::OpConstantNull, type, {})});
  } else {
    Append(section, spv::OpVariable, {pointer, id, storage});
  }
  // Since SPIR-V 1.4 the entry point must list the global variables it uses, whatever their
  // storage class.
  if (!is_local) global_variables_.push_back(id);
  return id;
}

void Builder::BeginFunction(Id function) {
  const Id nothing = Type(spv::OpTypeVoid);
  Do(spv::OpFunction,
     {nothing, function, spv::FunctionControlMaskNone, Type(spv::OpTypeFunction, {nothing})});
  Do(spv::OpLabel, {NewId()});
  local_variables_position_ = position();
}

void Builder::EndFunction() {
  Do(spv::OpFunctionEnd);
  // SPIR-V wants these variables at the start of the first block. The splice shifts the code
  // behind it, so positions taken inside the function are stale afterwards.
  code_.insert(code_.begin() + local_variables_position_, local_variables_.begin(),
               local_variables_.end());
  local_variables_.clear();
}

Id Builder::Emit(spv::Op op, Id type, std::span<const u32> operands) {
  const Id id = NewId();
  Append(code_, op, {type, id}, operands);
  return id;
}

void Builder::Insert(std::size_t position, spv::Op op, std::span<const u32> operands) {
  std::vector<u32> instruction;
  Append(instruction, op, {}, operands);
  code_.insert(code_.begin() + position, instruction.begin(), instruction.end());
}

std::vector<u32> Builder::Finish(spv::ExecutionModel model) {
  // next_id_ is the module's id bound and must exceed every id in use, so no id may be made after
  // this.
  std::vector<u32> module = {spv::MagicNumber, kVersion16, 0, next_id_, 0};
  for (const spv::Capability capability : capabilities_)
    Append(module, spv::OpCapability, {capability});
  for (const std::string_view name : extensions_)
    Append(module, spv::OpExtension, {}, LiteralString(name));
  Append(module, spv::OpExtInstImport, {glsl_instructions_}, LiteralString("GLSL.std.450"));
  Append(module, spv::OpMemoryModel, {spv::AddressingModelLogical, spv::MemoryModelGLSL450});
  std::vector<u32> name_and_interface = LiteralString("main");
  name_and_interface.insert(name_and_interface.end(), global_variables_.begin(),
                            global_variables_.end());
  Append(module, spv::OpEntryPoint, {model, entry_point_}, name_and_interface);
  for (const auto* section : {&execution_modes_, &decorations_, &globals_, &code_}) {
    module.insert(module.end(), section->begin(), section->end());
  }
  return module;
}

}  // namespace qel::graphics::dxbc::spirv
