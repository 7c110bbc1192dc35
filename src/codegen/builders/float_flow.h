#pragma once

#include <qel/types.h>

#include <cstddef>
#include <string>
#include <unordered_map>
#include <vector>

namespace qel::codegen {

// What holds for the floating-point unit at one place of a generated function, whichever way
// execution got there.
struct FloatState {
  // The possible modes, one bit each. Without any, execution never gets there.
  static constexpr u32 kPreservesDenormals = 1;
  static constexpr u32 kFlushesDenormals = 2;
  static constexpr u32 kAnyMode = 3;
  u32 modes = kAnyMode;

  // The registers f0, f1 and so on whose number is also in the local s0, s1 and so on, as a float.
  // Arithmetic then reads the local, so that the compiler sees a float and can leave out
  // conversions and checks.
  u32 singles = 0;

  bool operator==(const FloatState&) const = default;
};

// Follows the floating-point unit through the text of a function. The state at a label depends on
// every jump to it, also on those further down. So emitters write a text for each possible state,
// and Resolve keeps the right one when the function is complete.
class FloatFlow {
 public:
  // Where execution goes.
  void Label(u32 address) { steps_.push_back({.kind = Kind::kLabel, .value = address}); }
  void Jump(u32 address) { steps_.push_back({.kind = Kind::kJump, .value = address}); }
  // It does not run on into the text that follows.
  void End() { steps_.push_back({.kind = Kind::kEnd}); }

  // What it does.
  void SetMode(u32 mode) { steps_.push_back({.kind = Kind::kMode, .value = mode}); }
  void SetDouble(u32 number) { steps_.push_back({.kind = Kind::kDouble, .number = number}); }
  // The register becomes a single if all of `sources`, a set of registers, are.
  void SetSingle(u32 number, u32 sources = 0) {
    steps_.push_back({.kind = Kind::kSingle, .number = number, .value = sources});
  }
  // Anything may have happened to the mode and the registers.
  void Forget() { steps_.push_back({.kind = Kind::kForget}); }

  // Limits the text from `start` to its current end to places where exactly these modes are
  // possible, where all of the registers are singles, or where one of them is not. Such texts
  // cannot contain each other.
  void KeepInModes(u32 modes, std::size_t start, const std::string& text) {
    Keep(Kind::kKeepInModes, modes, start, text);
  }
  void KeepForSingles(u32 registers, std::size_t start, const std::string& text) {
    Keep(Kind::kKeepForSingles, registers, start, text);
  }
  void KeepForOthers(u32 registers, std::size_t start, const std::string& text) {
    Keep(Kind::kKeepForOthers, registers, start, text);
  }

  // What the remaining text uses.
  struct Usage {
    u32 singles = 0;  // The locals s0, s1 and so on.
    bool mode_changes = false;
  };
  // Removes what does not apply. A text that runs on from this one may follow.
  Usage Resolve(std::string& text);

 private:
  enum class Kind : u8 {
    kLabel,
    kJump,
    kEnd,
    kMode,
    kDouble,
    kSingle,
    kForget,
    kKeepInModes,
    kKeepForSingles,
    kKeepForOthers,
  };
  struct Step {
    Kind kind;
    u32 number = 0;  // A register.
    u32 value = 0;   // An address, a set of modes or a set of registers.
    std::size_t start = 0;
    std::size_t end = 0;
  };
  struct Place {
    std::size_t step = 0;
    FloatState state{.modes = 0, .singles = ~0u};
    bool is_pending = false;
  };
  using Labels = std::unordered_map<u32, Place>;  // By address.

  void Keep(Kind kind, u32 value, std::size_t start, const std::string& text) {
    steps_.push_back({.kind = kind, .value = value, .start = start, .end = text.size()});
  }
  static void Apply(const Step& step, FloatState& state);
  static bool Keeps(const Step& step, const FloatState& state);
  Labels Solve() const;

  std::vector<Step> steps_;  // In the order of the text.
  FloatState state_;         // At its start.
};

}  // namespace qel::codegen
