#pragma once

#include <qel/types.h>

#include <cstddef>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace qel::arch {
class Exception;
}  // namespace qel::arch

namespace qel::runtime {

// The first argument is always null. Values are the numbers that the guest's register holds.
using MMIOReadCallback = u32 (*)(void* ppc_context, void* callback_context, u32 address);
using MMIOWriteCallback = void (*)(void* ppc_context, void* callback_context, u32 address,
                                   u32 value);

// The registers of one device: every guest address a with (a & mask) == address.
struct MMIORange {
  u32 address;
  u32 mask;
  u32 size;
  void* callback_context;
  MMIOReadCallback read;
  MMIOWriteCallback write;
};

// Maps ranges of guest addresses to devices. Generated code calls CheckLoad and CheckStore. Any
// other host code that accesses a device register faults, and the handler executes the faulting
// instruction through the device's callbacks. Faults elsewhere in guest memory are passed to the
// access-violation callback, which implements the write watches. An unhandled access ends the
// program with its guest address.
//
// One handler exists per process. Ranges are registered during start-up, never removed, and read
// without a lock; callbacks run with no lock held.
class MMIOHandler {
 public:
  using HostToGuestVirtual = u32 (*)(const void* context, const void* host_address);
  // Receives the global critical region, locked, and releases it.
  using AccessViolationCallback = bool (*)(std::unique_lock<std::recursive_mutex> global_lock,
                                           void* context, void* host_address, bool is_write);
  // Names the guest function that the calling thread runs.
  using CodeNamer = std::string (*)();

  // One instruction that accesses a 32-bit device register, or two; the fault provides their
  // address. The host's registers are numbered as in arch::HostThreadContext.
  struct DecodedLoadStore {
    // The first eight in the order of their encoding.
    enum class Operation : u8 {
      kAdd,
      kOr,
      kAddWithCarry,
      kSubtractWithBorrow,
      kAnd,
      kSubtract,
      kXor,
      kCompare,
      kMove,
      kTest,
      kBitTest,
      kNot,
      kAndNot,
    };

    std::size_t length = 0;
    Operation operation = Operation::kMove;
    // The target is `value_register` and the source memory; otherwise the reverse.
    bool is_load = false;
    bool is_64_bit = false;
    // The instruction itself swaps the bytes.
    bool byte_swap = false;
    u8 value_register = 0;
    // The register that is read, which may differ from `value_register` only in a load.
    u8 operand_register = 0;
    bool is_constant = false;  // in place of the register
    u32 constant = 0;
    // Moves one word of a vector register. The constant is the word's number; a load without one
    // clears the others.
    bool is_vector = false;

    bool operator==(const DecodedLoadStore&) const = default;

    bool ReadsMemory() const;
    bool HasResult() const;
    // Returns the new value of the target, and updates the processor's flags.
    u64 Execute(u64 target, u64 source, u32& eflags) const;
  };

  // Null when the process has a handler already. `memory_end` is the last byte of the physical
  // memory.
  static std::unique_ptr<MMIOHandler> Install(u8* virtual_membase, u8* physical_membase,
                                              u8* memory_end,
                                              HostToGuestVirtual host_to_guest_virtual,
                                              const void* host_to_guest_virtual_context,
                                              AccessViolationCallback access_violation_callback,
                                              void* access_violation_callback_context);
  static MMIOHandler* global_handler() { return global_handler_; }

  ~MMIOHandler();
  MMIOHandler(const MMIOHandler&) = delete;
  MMIOHandler& operator=(const MMIOHandler&) = delete;

  bool RegisterRange(u32 address, u32 mask, u32 size, void* context, MMIOReadCallback read,
                     MMIOWriteCallback write);
  MMIORange* LookupRange(u32 address);

  // False when no device owns the address.
  bool CheckLoad(u32 address, u32* out_value);
  bool CheckStore(u32 address, u32 value);

  // Set by the owner of the recompiled functions, so that the message about an invalid access can
  // name the function that made it.
  void set_code_namer(CodeNamer namer) { code_namer_ = namer; }

  static bool TryDecodeLoadStore(const u8* instruction, DecodedLoadStore& out);

 private:
  MMIOHandler() = default;

  static bool ExceptionCallbackThunk(arch::Exception* exception, void* data);
  bool ExceptionCallback(arch::Exception* exception);
  bool AccessDevice(u32 address, arch::Exception* exception);
  u64 ReadBytes(u32 address, bool is_64_bit);
  void WriteBytes(u32 address, bool is_64_bit, u64 bytes);
  bool RestoreAccess(u8* address, bool is_write);

  static MMIOHandler* global_handler_;

  u8* virtual_membase_ = nullptr;
  u8* physical_membase_ = nullptr;
  u8* memory_end_ = nullptr;
  std::vector<MMIORange> ranges_;
  HostToGuestVirtual host_to_guest_virtual_ = nullptr;
  const void* host_to_guest_virtual_context_ = nullptr;
  AccessViolationCallback access_violation_callback_ = nullptr;
  void* access_violation_callback_context_ = nullptr;
  CodeNamer code_namer_ = nullptr;
};

}  // namespace qel::runtime
