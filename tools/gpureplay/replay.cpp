/*
 * Drives a GPU the way a guest would: packets go into a ring buffer in guest memory, a store to
 * the write pointer register hands them over, and the read pointer that the GPU writes back tells
 * when they are done. Execute walks the compiled steps, gathering packets with Enqueue and
 * draining the ring before each memory write. Words in the ring stay unannounced until
 * MoveWritePointer, so it must come before WaitUntilIdle, which otherwise waits for a read pointer
 * that cannot arrive.
 */
#include "gpureplay/replay.h"

#include <fmt/format.h>
#include <qel/cvar.h>
#include <qel/log_config.h>
#include <qel/status.h>
#include <qel/system/mmio_handler.h>
#include <qel/thread/thread.h>

#include <atomic>
#include <cstring>
#include <stdexcept>

#include "graphics/graphics_system.h"

namespace qel::gpureplay {
namespace {

using namespace std::chrono_literals;
using namespace graphics;

constexpr u32 kRingAddress = kToolMemoryStart;
// Behind the largest ring: 8 << 17 bytes are exactly 1 MiB.
constexpr u32 kReadPointerAddress = kRingAddress + (1 << 20);

// The console's system owns the first 16 MiB through one window; the replay takes the rest through
// another.
constexpr u32 kSystemMemorySize = 0x01000000;
constexpr u32 kSystemWindow = 0xC0000000;
constexpr u32 kReplayWindow = 0xA0000000;

void Require(bool condition, std::string_view failure) {
  if (!condition) throw std::runtime_error(std::string(failure));
}

void RequireInMemory(u32 address, size_t size) {
  if (address + size <= xenos::kPhysicalMemorySize) return;
  throw std::runtime_error(
      fmt::format("{} bytes at {:08X} are outside physical memory", size, address));
}

}  // namespace

// Replay declares this member first, so the sink hears the runtime's setup, and the variables are
// reset after the runtime has been destroyed.
Replay::ProcessState::ProcessState() { AddSink(log); }

Replay::ProcessState::~ProcessState() {
  RemoveSink(log);
  for (const std::string& name : changed_variables) cvar::ResetToDefault(name);
}

// The scene folder is used as game data, because the runtime warns when there is none.
Replay::Replay(ReplayOptions options)
    : runtime_(QEL_SCENE_FOLDER, {}, {}, {}, {}), ring_words_(2 << options.ring_size_log2) {
  const bool use_plugin = !options.graphics_system;
  RuntimeConfig config;
  config.graphics_system =
      use_plugin ? system::LoadGpuPlugin("xenos") : std::move(options.graphics_system);
  Require(config.graphics_system != nullptr, "cannot load the GPU plug-in");
  // Set before the presenter and the runtime, so that their setup sees the values.
  for (const auto& [name, value] : options.variables) SetVariable(name, value);
  Require(!use_plugin || !status::Failed(config.graphics_system->SetupPresentation(nullptr)),
          "cannot create the presenter");
  Require(!status::Failed(runtime_.Setup(std::move(config))), "cannot set up the runtime");

  constexpr u32 kStart = kReplayWindow + kSystemMemorySize;
  Require(memory().LookupHeap(kStart)->AllocFixed(
              kStart, xenos::kPhysicalMemorySize - kSystemMemorySize, 0x10000,
              memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit,
              memory::kMemoryProtectRead | memory::kMemoryProtectWrite),
          "cannot allocate guest memory");
  graphics_system().InitializeRingBuffer(kRingAddress, options.ring_size_log2);
  graphics_system().EnableReadPointerWriteBack(kReadPointerAddress, 0);
}

Replay::~Replay() = default;

void Replay::SetVariable(const std::string& name, const std::string& value) {
  Require(cvar::SetFlagByName(name, value),
          fmt::format("there is no variable '{}' that takes the value '{}'", name, value));
  // Noted after the check, so a rejected name is not reset later.
  process_.changed_variables.push_back(name);
}

void Replay::Run(std::string_view scene_text) { Execute(compiler_.CompileText(scene_text)); }
void Replay::RunFile(const std::filesystem::path& path) { Execute(compiler_.CompileFile(path)); }

void Replay::Execute(const std::vector<Step>& steps) {
  for (const Step& step : steps) {
    if (const auto* write = std::get_if<MemoryWrite>(&step)) {
      // The packets above it must still see the old contents.
      MoveWritePointer();
      WaitUntilIdle();
      Write(write->address, write->bytes);
    } else {
      Enqueue(std::get<PacketWords>(step));
    }
  }
  MoveWritePointer();
  WaitUntilIdle();
}

void Replay::Submit(std::span<const u32> words) {
  Enqueue(words);
  MoveWritePointer();
}

void Replay::Enqueue(std::span<const u32> words) {
  Require(words.size() < ring_words_, "a packet is larger than the ring");
  // The unsigned difference survives the wrap because the ring size is a power of two: with 262144
  // words, a write index of 10 and a read index of 262140 leave 14 unread.
  const u32 unread = (write_index_ - Read32(kReadPointerAddress)) % ring_words_;
  // One word stays free, since a full ring would have equal indices and look idle. Once the ring
  // has drained, any packet that passed the check above fits.
  if (unread + words.size() >= ring_words_) {
    MoveWritePointer();
    WaitUntilIdle();
  }
  be_u32* const ring = memory().TranslatePhysical<be_u32*>(kRingAddress);
  for (const u32 word : words) {
    ring[write_index_] = word;
    write_index_ = (write_index_ + 1) % ring_words_;
  }
}

void Replay::MoveWritePointer() {
  memory().mmio_handler()->CheckStore(
      GraphicsSystem::kRegisterWindowBase + sizeof(u32) * reg::kCP_RB_WPTR, write_index_);
}

bool Replay::IsIdle() const { return Read32(kReadPointerAddress) == write_index_; }

void Replay::WaitUntilIdle() const {
  using Clock = std::chrono::steady_clock;
  const auto deadline = Clock::now() + 100s;
  // The pause doubles from 50 to 3200 microseconds and then stays at 4000.
  for (auto pause = 50us; !IsIdle(); pause = std::min(2 * pause, 4000us)) {
    Require(Clock::now() < deadline, "the GPU does not finish its packets");
    thread::SleepUntil(Clock::now() + pause);
  }
}

void Replay::Write(u32 address, std::span<const u8> bytes) {
  RequireInMemory(address, bytes.size());
  // A write may straddle the 16 MiB border: 0x20 bytes at 0x00FFFFF0 send 0x10 through the system
  // window and the rest to 0xA1000000.
  const size_t system_bytes =
      std::min<size_t>(bytes.size(), kSystemMemorySize - std::min(address, kSystemMemorySize));
  std::ranges::copy(bytes.first(system_bytes), memory().TranslateVirtual(kSystemWindow + address));
  std::ranges::copy(bytes.subspan(system_bytes),
                    memory().TranslateVirtual(kReplayWindow + address) + system_bytes);
}

void Replay::Write32(u32 address, u32 value) {
  // Guest memory is big-endian, so 0x11223344 is stored as 11 22 33 44.
  Write(address, std::bit_cast<std::array<u8, 4>>(byte_swap(value)));
}

std::span<const u8> Replay::Read(u32 address, u32 size) const {
  RequireInMemory(address, size);
  // A view of live memory, not a copy: later writes show through it.
  return {memory().TranslatePhysical(address), size};
}

u32 Replay::Read32(u32 address) const {
  // The atomic load needs an address that is a multiple of 4.
  RequireInMemory(address, sizeof(u32));
  // Callers poll words that the command thread stores.
  return byte_swap(std::atomic_ref(*memory().TranslatePhysical<u32*>(address)).load());
}

Image Replay::Capture() const {
  ui::Presenter* const presenter = graphics_system().presenter();
  Image image;
  // A graphics system without a presenter fails here too.
  Require(presenter && presenter->CaptureGuestOutput(image), "no swap has presented a frame");
  return image;
}

std::vector<std::string> Replay::Messages(spdlog::level::level_enum level) const {
  std::vector<LogEntry> entries;
  process_.log->CopyEntries(entries);
  std::vector<std::string> messages;
  for (LogEntry& entry : entries) {
    // Moves from the local copy; the sink keeps its entries.
    if (entry.level >= level) messages.push_back(std::move(entry.message));
  }
  return messages;
}

}  // namespace qel::gpureplay
