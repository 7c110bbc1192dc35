#pragma once

#include <qel/runtime.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>
#include <qel/ui/windowed_app_context.h>

namespace qel::kernel::xam {

// Whether the player or the title itself is ending the title. Its threads may run on for a moment.
inline bool IsTitleEnding() {
  const system::KernelState* const kernel = system::kernel_state();
  const ui::WindowedAppContext* const context = kernel->emulator()->app_context();
  return (context && context->HasQuitFromUIThread()) ||
         kernel->content_manager()->is_game_ending() || kernel->is_shutting_down() ||
         kernel->is_terminating_title();
}

}  // namespace qel::kernel::xam
