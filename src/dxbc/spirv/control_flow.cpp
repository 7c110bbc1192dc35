/*
 * Keeps a stack of open constructs and writes the labels, merges and branches that SPIR-V's
 * structured control flow needs. Opening a construct reserves its merge label, jumps record which
 * blocks they reach, and Close continues in the merge block. reachable_ says whether a block is
 * currently open for instructions. A construct opened while it is false takes part in the nesting
 * checks but emits nothing. Finish must follow the last statement.
 */
#include "dxbc/spirv/control_flow.h"

#include <ranges>

#include "dxbc/malformed_shader.h"

namespace qel::graphics::dxbc::spirv {

namespace {

constexpr std::size_t kMaxDepth = 64;
constexpr std::size_t kMaxCases = 16383;  // SPIR-V's limit.

}  // namespace

// is_emitted keeps the reachability at the opening, because reachable_ changes inside the
// construct. The returned reference lasts only until the next Open, which may move the vector.
ControlFlow::Construct& ControlFlow::Open(Kind kind) {
  if (open_.size() == kMaxDepth) throw MalformedShader("flow control is nested too deeply");
  return open_.emplace_back(Construct{kind, reachable_, {builder_.NewId()}});
}

// Looks at the top of the stack alone, so an endloop inside a still open if is an error.
ControlFlow::Construct& ControlFlow::Innermost(Kind kind, const char* statement) {
  if (open_.empty() || open_.back().kind != kind) throw MalformedShader("unbalanced {}", statement);
  return open_.back();
}

void ControlFlow::Close() {
  Construct& construct = open_.back();
  if (construct.is_emitted) {
    // Ends the last block if it is still open; after a break or return this does nothing.
    Branch(construct.merge);
    Enter(construct.merge.label);
    // Enter has just set reachable_, so the real state is restored here. If both sides of an if
    // return, the merge block must still exist because OpSelectionMerge names it, and it holds
    // just OpUnreachable.
    reachable_ = construct.merge.is_reached;
    if (!reachable_) builder_.Do(spv::OpUnreachable);
  }
  open_.pop_back();
}

// Ends the current block, so statements up to the next Enter are dropped.
void ControlFlow::Branch(Block& target) {
  if (!reachable_) return;
  builder_.Do(spv::OpBranch, {target.label});
  target.is_reached = true;
  reachable_ = false;
}

void ControlFlow::Enter(Id label) {
  builder_.Do(spv::OpLabel, {label});
  reachable_ = true;
}

void ControlFlow::If(Id condition) {
  Construct& construct = Open(Kind::kIf);
  if (!construct.is_emitted) return;
  const Id then = builder_.NewId();
  // The conditional branch needs a second target before it is known whether an else follows.
  construct.other.label = builder_.NewId();
  builder_.Do(spv::OpSelectionMerge, {construct.merge.label, spv::SelectionControlMaskNone});
  builder_.Do(spv::OpBranchConditional, {condition, then, construct.other.label});
  Enter(then);
}

void ControlFlow::Else() {
  Construct& construct = Innermost(Kind::kIf, "else");
  // Changed even when nothing is emitted, so that a second else is rejected in dead code too.
  construct.kind = Kind::kElse;
  if (!construct.is_emitted) return;
  Branch(construct.merge);
  Enter(construct.other.label);
}

// An if without an else gets an else block that only branches to the merge block, which makes the
// code after it reachable.
void ControlFlow::EndIf() {
  if (!open_.empty() && open_.back().kind == Kind::kIf) Else();
  Innermost(Kind::kElse, "endif");
  Close();
}

void ControlFlow::Loop() {
  Construct& construct = Open(Kind::kLoop);
  if (!construct.is_emitted) return;
  // The header is a block of its own, holding just the merge instruction and a branch, so the back
  // edge has a target apart from the body.
  construct.loop_header = builder_.NewId();
  construct.other.label = builder_.NewId();
  const Id body = builder_.NewId();
  builder_.Do(spv::OpBranch, {construct.loop_header});
  Enter(construct.loop_header);
  builder_.Do(spv::OpLoopMerge,
              {construct.merge.label, construct.other.label, spv::LoopControlMaskNone});
  builder_.Do(spv::OpBranch, {body});
  Enter(body);
}

void ControlFlow::EndLoop() {
  Construct& construct = Innermost(Kind::kLoop, "endloop");
  if (construct.is_emitted) {
    // The continue target needs its back edge even when nothing reaches it.
    Branch(construct.other);
    // Written without Enter, so reachable_ stays false and Close adds no branch to the merge
    // block. Code after the loop is thus reachable only through a break.
    builder_.Do(spv::OpLabel, {construct.other.label});
    builder_.Do(spv::OpBranch, {construct.loop_header});
  }
  Close();
}

void ControlFlow::Switch(Id selector) {
  Construct& construct = Open(Kind::kSwitch);
  if (!construct.is_emitted) return;
  builder_.Do(spv::OpSelectionMerge, {construct.merge.label, spv::SelectionControlMaskNone});
  construct.selector = selector;
  // OpSwitch must come directly after the merge instruction, so its place is remembered here.
  // Until the first label no block is open and statements are dropped.
  construct.switch_position = builder_.position();
  reachable_ = false;
}

void ControlFlow::Case(std::optional<u32> value) {
  Construct& construct = Innermost(Kind::kSwitch, value ? "case" : "default");
  if (!construct.is_emitted) return;
  // Labels without code between them share a block.
  if (builder_.position() != construct.case_position) {
    if (reachable_) throw MalformedShader("a case that has code falls through to the next");
    construct.case_label = builder_.NewId();
    Enter(construct.case_label);
    construct.case_position = builder_.position();
  }
  if (!value) {
    if (construct.other.label) throw MalformedShader("a switch has two defaults");
    construct.other.label = construct.case_label;
    return;
  }
  if (construct.cases.size() == 2 * kMaxCases) throw MalformedShader("a switch has too many cases");
  // OpSwitch requires distinct values. The list holds two words per case, hence the step and the
  // doubled limit.
  for (std::size_t i = 0; i < construct.cases.size(); i += 2) {
    if (construct.cases[i] == *value) throw MalformedShader("a switch has case {} twice", *value);
  }
  construct.cases.insert(construct.cases.end(), {*value, construct.case_label});
}

void ControlFlow::EndSwitch() {
  Construct& construct = Innermost(Kind::kSwitch, "endswitch");
  if (construct.is_emitted) {
    // Without a default, an unmatched selector goes straight to the merge block, which is then
    // reached even if every case returns.
    if (!construct.other.label) {
      construct.other.label = construct.merge.label;
      construct.merge.is_reached = true;
    }
    construct.cases.insert(construct.cases.begin(), {construct.selector, construct.other.label});
    // An inner switch closes first and inserts behind the outer one's position, which therefore
    // stays valid.
    builder_.Insert(construct.switch_position, spv::OpSwitch, construct.cases);
  }
  Close();
}

// Passes over enclosing ifs to the nearest loop or switch. The nesting is checked in dead code
// too, though Branch then emits nothing.
void ControlFlow::Break() {
  for (Construct& construct : open_ | std::views::reverse) {
    if (construct.kind == Kind::kLoop || construct.kind == Kind::kSwitch)
      return Branch(construct.merge);
  }
  throw MalformedShader("break outside a loop or switch");
}

void ControlFlow::Continue() {
  for (Construct& construct : open_ | std::views::reverse) {
    // Switches are skipped, so a continue inside one leaves it for the loop around it.
    if (construct.kind == Kind::kLoop) return Branch(construct.other);
  }
  throw MalformedShader("continue outside a loop");
}

// Harmless to repeat: Finish calls it even when the program already ended in a return.
void ControlFlow::Return() {
  if (reachable_) builder_.Do(spv::OpReturn);
  reachable_ = false;
}

void ControlFlow::Finish() {
  if (!open_.empty()) throw MalformedShader("unbalanced flow control at the end of the program");
  Return();
}

}  // namespace qel::graphics::dxbc::spirv
