#pragma once

#include <optional>
#include <vector>

#include "dxbc/spirv/builder.h"

namespace qel::graphics::dxbc::spirv {

// Maps DXBC's nested flow statements to structured SPIR-V.
//
// SPIR-V forbids an unreachable block that branches on, so nothing is emitted while reachable() is
// false. The caller still reports every statement, to keep the nesting balanced, but computes no
// conditions then: it passes 0.
class ControlFlow {
 public:
  explicit ControlFlow(Builder& builder) : builder_(builder) {}

  bool reachable() const { return reachable_; }

  void If(Id condition);
  void Else();
  void EndIf();
  void Loop();
  void EndLoop();
  void Switch(Id selector);
  // No value is `default`.
  void Case(std::optional<u32> value);
  void EndSwitch();
  void Break();
  void Continue();
  void Return();
  // Checks that nothing is left open and terminates the last block.
  void Finish();

 private:
  enum class Kind { kIf, kElse, kLoop, kSwitch };

  struct Block {
    Id label = 0;
    bool is_reached = false;
  };

  struct Construct {
    Kind kind;
    bool is_emitted;
    Block merge;
    // The else block, the loop's continue target, or the switch's default block.
    Block other;
    Id loop_header = 0;
    // Switches. OpSwitch is inserted at the end, when the cases are known.
    Id selector = 0;
    std::size_t switch_position = 0;
    std::vector<u32> cases;  // Pairs of value and label.
    Id case_label = 0;
    std::size_t case_position = 0;
  };

  Construct& Open(Kind kind);
  Construct& Innermost(Kind kind, const char* statement);
  void Close();
  void Branch(Block& target);
  void Enter(Id label);

  Builder& builder_;
  std::vector<Construct> open_;
  bool reachable_ = true;
};

}  // namespace qel::graphics::dxbc::spirv
