#pragma once

#include <qel/input/input.h>

#include <array>

namespace qel::kernel::xam {

// The gamepads that answer a dialog: that of the player who is asked, or all if that one has none.
// What is held when the dialog opens does not count until it has been released.
class DialogPads {
 public:
  // `user` may also be kAnyUser.
  explicit DialogPads(u32 user) : user_(user) { IgnoreHeldButtons(); }

  // The buttons pressed since the last call. The left stick's directions are those of the
  // directional pad.
  u16 TakePresses();
  void IgnoreHeldButtons() { held_.fill(kAllButtons); }

 private:
  static constexpr u16 kAllButtons = 0xFFFF;

  const u32 user_;
  std::array<u16, input::kUserCount> held_;
};

}  // namespace qel::kernel::xam
