#pragma once

#include <map>
#include <optional>

#include "dxbc/operands.h"
#include "dxbc/spirv/value.h"
#include "dxbc/spirv_translator.h"

namespace qel::graphics::dxbc::spirv {

// A declared range of constant buffers, shader resource views, unordered access views or samplers.
struct Declaration {
  RegisterClass register_class;
  u32 first_register = 0;
  u32 last_register = 0;
  u32 space = 0;
  u32 row_count = 0;  // Constant buffers.
  // Views. A raw view is a buffer of single uints.
  ResourceDimension dimension = ResourceDimension::kUnknown;
  Scalar scalar = Scalar::kUInt;
  bool is_raw = false;
  bool is_rasterizer_ordered = false;
};

// Finds the descriptor of a register, pushed or in a heap. Variables are made at first use, so the
// module names only what the program needs.
class Descriptors {
 public:
  // A pointer to an image, a sampler or a constant buffer's block, and the type it points to.
  struct Descriptor {
    const Declaration& declaration;
    Id pointer;
    Id type;
  };

  Descriptors(Builder& builder, const SpirvOptions& options)
      : builder_(builder), options_(options) {}

  // Takes the class, the id and the registers from the operand.
  void Declare(const Src& operand, RegisterClass register_class, Declaration declaration);
  // `relative_index` is the value of the temporary that the operand's register is relative to.
  Descriptor Find(const OperandAddress& operand, RegisterClass register_class,
                  std::optional<Value> relative_index);

  bool has_rasterizer_ordered_views() const { return has_rasterizer_ordered_views_; }

 private:
  struct Entry {
    Declaration declaration;
    Id type = 0;
  };

  Id TypeOf(const Declaration& declaration);
  Id ImageType(const Declaration& declaration);
  const HeapRange* FindHeapRange(const Declaration& declaration, u32 reg) const;
  Id PushedVariable(const Entry& entry, u32 reg);
  Id HeapElement(const Entry& entry, const HeapRange& range, u32 reg,
                 std::optional<Value> relative_index);

  Builder& builder_;
  const SpirvOptions& options_;
  std::map<std::pair<RegisterClass, u32>, Entry> entries_;  // By id.
  std::map<u32, Id> pushed_variables_;                      // By binding.
  std::map<Id, Id> heap_variables_;                         // By element type.
  Id table_bases_ = 0;
  bool has_rasterizer_ordered_views_ = false;
};

}  // namespace qel::graphics::dxbc::spirv
