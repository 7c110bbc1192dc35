#pragma once

#include <qel/graphics/xenos.h>
#include <qel/memory/ring_buffer.h>
#include <qel/system/xobject.h>
#include <qel/thread/wait.h>

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <queue>
#include <unordered_map>
#include <vector>

#include "graphics/command_statistics.h"
#include "graphics/gamma_ramp.h"
#include "graphics/packets.h"
#include "graphics/register_file.h"

namespace qel::memory {
class Memory;
}
namespace qel::stream {
class ByteStream;
}
namespace qel::system {
class KernelState;
class XHostThread;
}  // namespace qel::system

namespace qel::graphics {

class GraphicsSystem;
class Shader;

struct IndexBufferInfo {
  xenos::IndexFormat format;
  xenos::Endian endianness;
  u32 count;
  u32 guest_base;
  size_t length;  // in bytes
};

// Executes the guest's command stream on the "GPU Commands" thread. The guest writes packets into a
// ring buffer and moves the write pointer; the thread runs everything up to that pointer and
// reports the read pointer back through guest memory. A back end supplies draws, resolves, swaps
// and shaders.
//
// Public operations may be called from any thread; everything else runs on the command thread. A
// malformed packet is logged and ends the buffer that contains it.
class CommandProcessor {
 public:
  enum class SwapPostEffect : u32 { kNone, kFxaa, kFxaaExtreme };

  CommandProcessor(GraphicsSystem* graphics_system, system::KernelState* kernel_state);
  virtual ~CommandProcessor();

  // Starts and stops the command thread. Shutdown abandons a wait and ends a pause.
  virtual bool Initialize();
  virtual void Shutdown();

  // These four belong on the command thread; other threads go through CallInThread.
  virtual void ClearCaches() {}
  virtual void InvalidateGpuMemory() {}
  virtual void IssueSwap(u32 frontbuffer_ptr, u32 width, u32 height) = 0;
  virtual void InitializeShaderStorage(const std::filesystem::path& cache_root, u32 title_id,
                                       bool blocking) {}

  // Runs the function on the command thread, before the next batch of packets.
  void CallInThread(std::function<void()> function);

  void InitializeRingBuffer(u32 guest_address, u32 size_log2);
  void EnableReadPointerWriteBack(u32 guest_address, u32 block_size_log2);
  void UpdateWritePointer(u32 value);
  void SetDesiredSwapPostEffect(SwapPostEffect effect);

  // Pause returns once the command thread is parked between two batches.
  void Pause();
  void Resume();
  bool is_paused() const;

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

  // Counts vblanks and swaps.
  u32 counter() const { return counter_.load(std::memory_order_relaxed); }
  void increment_counter() { counter_.fetch_add(1, std::memory_order_relaxed); }

  GraphicsSystem* graphics_system() const { return graphics_system_; }

 protected:
  // Overrides call the base first.
  virtual bool SetupContext() { return true; }
  virtual void ShutdownContext() {}

  // Register writes from the stream, with their side effects. `values` are big-endian.
  virtual void WriteRegister(u32 index, u32 value);
  virtual void WriteRegistersFromMem(u32 start_index, const u32* values, u32 count);
  virtual void WriteRegistersFromRing(memory::RingBuffer* reader, u32 start_index, u32 count);
  u32 ReadRegister(u32 index) const;
  // Stores the first word of an event packet.
  void WriteEventInitiator(u32 word);

  virtual void OnGammaRamp256EntryTableWritten() {}
  virtual void OnGammaRampPWLWritten() {}
  virtual void MakeCoherent();
  // Bracket the time in which the thread waits for the guest.
  virtual void OnWaitBegin() {}
  virtual void OnWaitEnd() {}
  virtual void OnPrimaryBufferEnd() {}
  // Called before a packet writes data to guest memory, which no watch notices. Fences, counts and
  // the like are left out: nothing is drawn from them, and a buffer may have one for each draw.
  virtual void OnMemoryWrite(u32 address, u32 length) {}

  // The packet has at least one word; read it with pm4::ReadWord. Unread words are skipped.
  virtual bool ExecutePacketType3_EVENT_WRITE_ZPD(memory::RingBuffer* reader, u32 packet,
                                                  u32 count);
  // `host_ucode` is big-endian and valid only during the call.
  virtual Shader* LoadShader(xenos::ShaderType shader_type, u32 guest_address,
                             const u32* host_ucode, u32 dword_count) = 0;
  virtual bool IssueDraw(xenos::PrimitiveType primitive_type, u32 index_count,
                         const IndexBufferInfo* index_buffer_info, bool major_mode_explicit) = 0;
  virtual bool IssueCopy() = 0;

  // Executes `count` words of guest memory, for callers outside the ring.
  void ExecutePacket(u32 guest_address, u32 count);

  // `backend_value` if the variable `backend_memexport_flag_name_` was changed, otherwise
  // `readback_memexport`.
  bool ResolveBackendFlagOverride(bool backend_value) const;

  Shader* active_vertex_shader() const { return active_vertex_shader_; }
  Shader* active_pixel_shader() const { return active_pixel_shader_; }
  SwapPostEffect swap_post_effect() const { return swap_post_effect_; }
  const GammaRamp& gamma_ramp() const { return gamma_ramp_; }

  memory::Memory* const memory_;
  system::KernelState* const kernel_state_;
  GraphicsSystem* const graphics_system_;
  RegisterFile* const register_file_;

  std::atomic<bool> worker_running_{true};
  Shader* active_vertex_shader_ = nullptr;
  Shader* active_pixel_shader_ = nullptr;
  const char* backend_memexport_flag_name_ = nullptr;

 private:
  using Reader = memory::RingBuffer;
  struct PacketHandler;

  // command_processor.cpp
  void WorkerThreadMain();
  void RunPendingFunctions();
  bool HasPendingFunctions() const;
  bool HasCommands() const;
  void WaitForWork();
  void StayPaused();
  void ExecutePrimaryBuffer();
  void ExecuteRing(u32 address, u32 word_count, u32 read_index, u32 write_index);
  bool WriteBackReadPointer(u32 read_index);

  // command_processor_registers.cpp
  void WriteExtendedRegister(u32 index, u32 value);
  void WriteGammaRampRegister(u32 index, u32 value);

  // command_processor_packets.cpp
  static const PacketHandler* FindHandler(pm4::Opcode opcode);
  bool ExecutePacket(Reader& reader);
  void ExecutePacketType0(Reader& reader, pm4::Header header);
  bool ExecutePacketType3(Reader& reader, pm4::Header header);
  bool ExecuteBuffer(u32 guest_address, u32 count);
  void ExecuteIndirectBuffer(u32 guest_address, u32 count);
  void WriteWord(pm4::Address address, u32 value);
  void StoreWord(pm4::Address address, u32 value);
  bool ExecuteNop(Reader& reader, pm4::Header header);
  bool ExecuteWaitForIdle(Reader& reader, pm4::Header header);
  bool ExecuteContextUpdate(Reader& reader, pm4::Header header);
  bool ExecuteMeInit(Reader& reader, pm4::Header header);
  bool ExecuteIndirectBufferPacket(Reader& reader, pm4::Header header);
  bool ExecuteRegRmw(Reader& reader, pm4::Header header);
  bool ExecuteSetConstant(Reader& reader, pm4::Header header);
  bool ExecuteSetConstant2(Reader& reader, pm4::Header header);
  bool ExecuteLoadAluConstant(Reader& reader, pm4::Header header);
  bool ExecuteMemWrite(Reader& reader, pm4::Header header);
  bool ExecuteRegToMem(Reader& reader, pm4::Header header);
  bool ExecuteSetBin(Reader& reader, pm4::Header header);

  // command_processor_sync.cpp
  u32 Poll(pm4::WaitInfo info, u32 address) const;
  void BackOff(u32 wait, std::chrono::steady_clock::time_point start);
  bool ExecuteWaitRegMem(Reader& reader, pm4::Header header);
  bool ExecuteCondWrite(Reader& reader, pm4::Header header);
  bool ExecuteEventWrite(Reader& reader, pm4::Header header);
  bool ExecuteEventWriteShd(Reader& reader, pm4::Header header);
  bool ExecuteEventWriteExt(Reader& reader, pm4::Header header);
  bool ExecuteEventWriteZpd(Reader& reader, pm4::Header header);
  bool ExecuteInterrupt(Reader& reader, pm4::Header header);
  bool ExecuteVizQuery(Reader& reader, pm4::Header header);

  // command_processor_draw.cpp
  bool ExecuteDraw(Reader& reader, pm4::Header header);
  IndexBufferInfo GetIndexBufferInfo() const;
  void Draw(pm4::Header header, const IndexBufferInfo* index_buffer);
  bool ActivateShader(u32 type, u32 guest_address, const u32* ucode, u32 dword_count);
  bool ExecuteImLoad(Reader& reader, pm4::Header header);
  bool ExecuteImLoadImmediate(Reader& reader, pm4::Header header);
  bool ExecuteSwap(Reader& reader, pm4::Header header);

  system::object_ref<system::XHostThread> worker_thread_;
  const std::unique_ptr<thread::Event> write_pointer_event_;

  // Written by guest threads. Sizes are in bytes, indices in words. A new ring replaces the first
  // four together, under mutex_.
  std::atomic<u32> primary_buffer_address_{0};
  std::atomic<u32> primary_buffer_size_{0};
  std::atomic<u32> read_pointer_index_{0};
  std::atomic<u32> write_pointer_index_{0};
  // Set when the guest sets up a ring, and cleared when a batch begins.
  std::atomic<bool> ring_replaced_{false};
  std::atomic<u32> read_pointer_update_frequency_{0};
  std::atomic<u32> read_pointer_write_back_address_{0};
  std::atomic<u32> counter_{0};
  std::atomic<SwapPostEffect> desired_swap_post_effect_{SwapPostEffect::kNone};

  // Guarded by mutex_, which is never held while a function or a packet runs.
  mutable std::mutex mutex_;
  std::condition_variable pause_changed_;
  std::queue<std::function<void()>> pending_functions_;
  bool pause_requested_ = false;
  bool parked_ = false;

  // Command thread only.
  std::unordered_map<u32, u32> extended_registers_;
  std::vector<u32> me_init_data_;
  std::vector<u32> wrapped_ucode_;
  u64 bin_select_ = 0xFFFFFFFF;
  u64 bin_mask_ = 0xFFFFFFFF;
  u32 indirect_depth_ = 0;
  bool leave_indirect_buffers_ = false;
  u64 last_swap_ticks_ = 0;
  SwapPostEffect swap_post_effect_ = SwapPostEffect::kNone;
  GammaRamp gamma_ramp_;
  CommandStatistics statistics_;
};

}  // namespace qel::graphics
