#pragma once

#include <qel/input/input_driver.h>

#include <map>
#include <vector>

namespace qel::kernel::xam {

// The gamepads that answer a dialog: that of the player who is asked, or all if that one has none.
// What is held at the first call does not count until it has been released.
class DialogPads {
 public:
  // `user` may also be kAnyUser.
  explicit DialogPads(u32 user) : user_(user) {}

  // The buttons pressed since the last call, in their order. The left stick's directions are those
  // of the directional pad.
  std::vector<u16> TakePresses();

 private:
  const u32 user_;
  std::map<input::DeviceId, u16> held_;  // when the presses were last taken
};

}  // namespace qel::kernel::xam
