#include <qel/logging.h>
#include <qel/ppc/jump_buffer.h>
#include <qel/system/thread_state.h>

#include <mutex>
#include <unordered_map>

namespace qel::ppc {
namespace {

// By guest address. A buffer stays, because other threads may remember it, and the map is never
// destroyed, because the game's threads may still run while a hook's exit() ends the program.
std::mutex buffers_mutex;
auto& buffers = *new std::unordered_map<u32, JumpBuffer>;  // guarded by buffers_mutex

// Each thread remembers the buffers that it has used, so that only the first use takes the lock.
JumpBuffer& FindBuffer(u32 guest_buffer) {
  thread_local std::unordered_map<u32, JumpBuffer*> known;
  JumpBuffer*& buffer = known[guest_buffer];
  if (!buffer) {
    const std::lock_guard lock(buffers_mutex);
    buffer = &buffers[guest_buffer];
  }
  return *buffer;
}

}  // namespace

jmp_buf& SaveRegisters(u32 guest_buffer, PPCContext& env) {
  const thread::HostCodeScope host_code;
  JumpBuffer& buffer = FindBuffer(guest_buffer);
  buffer.registers = env;
  buffer.env = &env;
  buffer.seh = thread::detail::host_code.seh;
  return buffer.host;
}

void LongJump(u32 guest_buffer, int value) {
  thread::EnterHostCode();
  JumpBuffer& buffer = FindBuffer(guest_buffer);
  if (!buffer.env) {
    QEL_FATAL(
        "longjmp: the game has not called setjmp with the buffer at 0x{:08X}. Check setjmp_address "
        "in the recompiler's configuration of each module",
        guest_buffer);
  }
  *buffer.env = buffer.registers;
  // The fiber may have moved to another thread since.
  buffer.env->r13 = runtime::current_ppc_context()->r13;
  buffer.env->fpscr.csr = PPCFPSCRRegister::getcsr();  // longjmp preserves the mode.
  thread::detail::host_code.seh = buffer.seh;
  thread::LeaveHostCode();
  longjmp(buffer.host, value);
}

}  // namespace qel::ppc
