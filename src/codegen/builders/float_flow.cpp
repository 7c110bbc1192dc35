/*
 * Works out from the recorded steps which modes are possible and which registers are singles at
 * each label, then cuts the text variants that do not apply. Solve repeats until no label's state
 * changes and leaves the text alone. Resolve then walks the steps once, taking over the solved
 * state at each label. Offsets refer to the uncut text, so the steps must be in its order.
 */
#include "codegen/builders/float_flow.h"

#include <utility>

namespace qel::codegen {

void FloatFlow::Apply(const Step& step, FloatState& state) {
  const u32 bit = u32{1} << step.number;
  switch (step.kind) {
    case Kind::kMode:
      // The compiler may move what works only on locals across a change of the mode.
      if (state.modes != step.value) state = {.modes = step.value};
      break;
    case Kind::kDouble:
      state.singles &= ~bit;
      break;
    case Kind::kSingle:
      // Without sources the test holds, so a rounded result is a single at once. A copy of f1 has
      // the value 2 and makes one only if bit 1 is set.
      state.singles =
          (state.singles & step.value) == step.value ? state.singles | bit : state.singles & ~bit;
      break;
    case Kind::kForget:
      state = {};
      break;
    default:
      break;
  }
}

bool FloatFlow::Keeps(const Step& step, const FloatState& state) {
  if (step.kind == Kind::kKeepInModes) return state.modes == step.value;
  const bool are_singles = (state.singles & step.value) == step.value;
  return are_singles == (step.kind == Kind::kKeepForSingles);
}

// Starts with the assumption that nothing leads to a label, and follows the text from each label
// whose state gets weaker.
FloatFlow::Labels FloatFlow::Solve() const {
  Labels labels;
  for (std::size_t i = 0; i < steps_.size(); ++i) {
    if (steps_[i].kind == Kind::kLabel) labels[steps_[i].value].step = i;
  }
  std::vector<Place*> pending;
  const auto arrive = [&](u32 address, const FloatState& state) {
    const auto found = labels.find(address);
    if (found == labels.end()) return;  // No block holds the address, so the program ends there.
    Place& label = found->second;
    // Modes only gain bits and singles only lose them, so the search ends. Joining modes 1 and
    // singles 0b11 with modes 2 and singles 0b01 gives 3 and 0b01.
    const FloatState joined{.modes = label.state.modes | state.modes,
                            .singles = label.state.singles & state.singles};
    if (joined == label.state) return;
    label.state = joined;
    if (!std::exchange(label.is_pending, true)) pending.push_back(&label);
  };
  const auto follow = [&](std::size_t first, FloatState state) {
    for (std::size_t i = first; i < steps_.size(); ++i) {
      const Step& step = steps_[i];
      if (step.kind == Kind::kEnd) return;
      if (step.kind == Kind::kJump || step.kind == Kind::kLabel) arrive(step.value, state);
      if (step.kind == Kind::kLabel) return;
      Apply(step, state);
    }
  };
  follow(0, state_);
  while (!pending.empty()) {
    Place& label = *pending.back();
    pending.pop_back();
    label.is_pending = false;
    follow(label.step + 1, label.state);
  }
  return labels;
}

FloatFlow::Usage FloatFlow::Resolve(std::string& text) {
  const Labels labels = Solve();
  Usage usage;
  std::string kept;
  kept.reserve(text.size());
  std::size_t copied = 0;
  for (const Step& step : steps_) {
    if (step.kind == Kind::kLabel) state_ = labels.at(step.value).state;
    // What never runs must still compile.
    if (step.kind == Kind::kEnd || state_.modes == 0) state_ = {};
    Apply(step, state_);
    if (step.kind == Kind::kSingle) usage.singles |= state_.singles & u32{1} << step.number;
    if (step.end == 0) continue;  // It is not about text.
    const bool keeps = Keeps(step, state_);
    usage.mode_changes |= keeps && step.kind == Kind::kKeepInModes;
    kept.append(text, copied, step.start - copied);
    // A kept text begins the next piece to copy, a dropped one is passed over: for a text from 40
    // to 60, copying resumes at 40 or at 60.
    copied = keeps ? step.start : step.end;
  }
  kept.append(text, copied);
  text = std::move(kept);
  steps_.clear();
  return usage;
}

}  // namespace qel::codegen
