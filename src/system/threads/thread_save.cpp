/*
 * Saves a guest thread that is not running to a stream and rebuilds it from there. Save writes the
 * object's own data, a tag, the name and a SavedThread, and Restore must read them in the same
 * order. Registers are not stored, so a running thread is refused.
 */
#include <qel/logging.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/kernel_state.h>
#include <qel/system/thread_state.h>
#include <qel/system/xthread.h>

namespace qel::system {
namespace {

constexpr u32 kThreadTag = 0x54485244;

// A thread in a saved state, in the host's byte order.
struct SavedThread {
  u32 thread_id;
  u8 main_thread;
  u8 running;
  // Fills the gap up to offset 12 explicitly. The eight words after it end at 44, and 44 + 2628
  // gives the 2672 bytes asserted below.
  u8 unused[6];
  u32 tls_static_address;
  u32 tls_dynamic_address;
  u32 tls_total_size;
  u32 pcr_address;
  u32 stack_base;
  u32 stack_limit;
  u32 stack_alloc_base;
  u32 stack_alloc_size;
  u8 registers[2628];  // reserved for the registers of a running thread
};
static_assert(sizeof(SavedThread) == 2672);

}  // namespace

bool XThread::Save(stream::ByteStream* stream) {
  // Both refusals come before the first write, so a thread that is refused leaves nothing in the
  // stream.
  if (!is_guest_thread()) return false;
  QEL_LOG_DEBUG(log::sys, "XThread {:08X} serializing...", handle());
  if (is_running()) {
    QEL_LOG_WARN(log::sys, "XThread {:08X} serialization not implemented", handle());
    return false;
  }
  if (!SaveObject(stream)) return false;
  stream->Write(kThreadTag);
  stream->Write(name());
  // Members not named here are zero, among them running, which suits a thread that got past the
  // check above.
  stream->Write(SavedThread{
      .thread_id = thread_id_,
      .main_thread = main_thread_,
      .tls_static_address = tls_static_address_,
      .tls_dynamic_address = tls_dynamic_address_,
      .tls_total_size = tls_total_size_,
      .pcr_address = pcr_address_,
      .stack_base = stack_base_,
      .stack_limit = stack_limit_,
      .stack_alloc_base = stack_alloc_base_,
      .stack_alloc_size = stack_alloc_size_,
  });
  return true;
}

// The restored thread has no host thread.
object_ref<XThread> XThread::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  auto thread = make_object<XThread>(kernel_state);
  if (!thread->RestoreObject(stream)) return nullptr;
  // A wrong tag means that the stream is not at a thread record, so nothing after it is read.
  if (stream->Read<u32>() != kThreadTag) {
    QEL_LOG_ERROR(log::sys, "Could not restore XThread - invalid magic!");
    return nullptr;
  }
  QEL_LOG_DEBUG(log::sys, "XThread {:08X}", thread->handle());
  thread->name_ = stream->Read<std::string>();
  const auto saved = stream->Read<SavedThread>();
  thread->thread_id_ = saved.thread_id;
  thread->main_thread_ = saved.main_thread;
  thread->running_ = saved.running;
  thread->tls_static_address_ = saved.tls_static_address;
  thread->tls_dynamic_address_ = saved.tls_dynamic_address;
  thread->tls_total_size_ = saved.tls_total_size;
  thread->pcr_address_ = saved.pcr_address;
  thread->stack_base_ = saved.stack_base;
  thread->stack_limit_ = saved.stack_limit;
  thread->stack_alloc_base_ = saved.stack_alloc_base;
  thread->stack_alloc_size_ = saved.stack_alloc_size;
  kernel_state->RegisterThread(thread.get());
  // Needs the id, stack base and processor record address, and therefore comes after the saved
  // fields have been copied.
  thread->thread_state_ = std::make_unique<runtime::ThreadState>(
      thread->thread_id_, thread->stack_base_, thread->pcr_address_, kernel_state->memory());
  return thread;
}

}  // namespace qel::system
