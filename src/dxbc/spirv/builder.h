#pragma once

#include <qel/types.h>

#include <array>
#include <initializer_list>
#include <set>
#include <span>
#include <spirv/unified1/spirv.hpp>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace qel::graphics::dxbc::spirv {

using Id = u32;
using Words = std::initializer_list<u32>;

// Arithmetic keeps all integers as kUInt; kSInt is for variables and images that must be signed.
enum class Scalar : u32 { kBool, kUInt, kSInt, kFloat };

// Collects the sections of a module with one entry point. Types and constants are made once.
class Builder {
 public:
  Builder();

  Id NewId() { return next_id_++; }

  void AddCapability(spv::Capability capability) { capabilities_.insert(capability); }
  void AddExtension(std::string_view name) { extensions_.insert(name); }
  void AddExecutionMode(spv::ExecutionMode mode, Words operands = {});
  void Decorate(Id target, spv::Decoration decoration, Words operands = {});

  Id Type(spv::Op op, Words operands = {});
  Id Type(Scalar scalar, u32 width = 1);
  Id ArrayType(Id element, u32 size) { return Type(spv::OpTypeArray, {element, Constant(size)}); }
  Id PointerType(spv::StorageClass storage, Id type) {
    return Type(spv::OpTypePointer, {storage, type});
  }
  // A block whose only member is an array. It is never shared, because it carries a layout.
  Id ArrayBlockType(Id element, u32 size, u32 stride);

  Id Constant(u32 bits, Scalar scalar = Scalar::kUInt);
  Id Constant(std::span<const u32> bits, Scalar scalar);

  // Function and Private variables start as zero.
  Id Variable(spv::StorageClass storage, Id type);

  // Functions take and return nothing. EndFunction expects the last block to be terminated.
  void BeginFunction(Id function);
  void EndFunction();
  Id entry_point() const { return entry_point_; }

  // Code. Emit returns the result; Do is for instructions without one.
  Id Emit(spv::Op op, Id type, std::span<const u32> operands);
  Id Emit(spv::Op op, Id type, Words operands) { return Emit(op, type, std::span(operands)); }
  void Do(spv::Op op, Words operands = {}) { Append(code_, op, operands); }
  Id glsl_instructions() const { return glsl_instructions_; }

  // For an instruction whose operands are known only later. Inserting moves later positions.
  std::size_t position() const { return code_.size(); }
  void Insert(std::size_t position, spv::Op op, std::span<const u32> operands);

  std::vector<u32> Finish(spv::ExecutionModel model);

 private:
  // An opcode and its operands, padded with zeros.
  using Key = std::array<u32, 8>;
  struct KeyHash {
    std::size_t operator()(const Key& key) const;
  };

  static void Append(std::vector<u32>& section, spv::Op op, Words head,
                     std::span<const u32> tail = {});
  Id UniqueConstant(spv::Op op, Id type, std::span<const u32> operands);

  Id next_id_ = 1;
  const Id glsl_instructions_ = NewId();
  const Id entry_point_ = NewId();
  std::set<spv::Capability> capabilities_;
  std::set<std::string_view> extensions_;
  std::vector<u32> execution_modes_;
  std::vector<u32> decorations_;
  std::vector<u32> globals_;
  std::vector<Id> global_variables_;
  std::vector<u32> code_;
  std::vector<u32> local_variables_;
  std::size_t local_variables_position_ = 0;
  Id numeric_types_[4][4] = {};
  std::unordered_map<Key, Id, KeyHash> unique_;
};

}  // namespace qel::graphics::dxbc::spirv
