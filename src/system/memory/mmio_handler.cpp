/*
 * Resolves host access violations inside guest memory, either as accesses to device registers or
 * as writes to protected pages. Install hooks a single handler into the host's exception handling,
 * and from then on a fault goes to ExceptionCallback, which looks its address up in ranges_. For a
 * device, AccessDevice carries out the faulting instruction through the range's callbacks; for
 * other memory, RestoreAccess passes the fault to the owner's callback under the global critical
 * region. True means that the thread can continue. CheckLoad and CheckStore reach the same
 * registers without a fault.
 */
#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/memory/pages.h>
#include <qel/platform/exception_handler.h>
#include <qel/system/mmio_handler.h>
#include <qel/thread/mutex.h>

#include <array>
#include <bit>

namespace qel::runtime {

using arch::Exception;

MMIOHandler* MMIOHandler::global_handler_ = nullptr;

std::unique_ptr<MMIOHandler> MMIOHandler::Install(u8* virtual_membase, u8* physical_membase,
                                                  u8* memory_end,
                                                  HostToGuestVirtual host_to_guest_virtual,
                                                  const void* host_to_guest_virtual_context,
                                                  AccessViolationCallback access_violation_callback,
                                                  void* access_violation_callback_context) {
  // There can be one handler at a time; a second call gets null until the first handler is
  // destroyed.
  if (global_handler_) return nullptr;
  std::unique_ptr<MMIOHandler> handler(new MMIOHandler);
  handler->virtual_membase_ = virtual_membase;
  handler->physical_membase_ = physical_membase;
  handler->memory_end_ = memory_end;
  handler->host_to_guest_virtual_ = host_to_guest_virtual;
  handler->host_to_guest_virtual_context_ = host_to_guest_virtual_context;
  handler->access_violation_callback_ = access_violation_callback;
  handler->access_violation_callback_context_ = access_violation_callback_context;
  // Comes after the fields are set, because a fault may arrive as soon as the hook is in place and
  // would use them.
  arch::ExceptionHandler::Install(ExceptionCallbackThunk, handler.get());
  global_handler_ = handler.get();
  return handler;
}

MMIOHandler::~MMIOHandler() {
  arch::ExceptionHandler::Uninstall(ExceptionCallbackThunk, this);
  global_handler_ = nullptr;
}

bool MMIOHandler::RegisterRange(u32 address, u32 mask, u32 size, void* context,
                                MMIOReadCallback read, MMIOWriteCallback write) {
  ranges_.push_back({address, mask, size, context, read, write});
  return true;
}

// The first registered match wins, so the order of registration matters where ranges overlap. With
// mask 0xFFFF0000 and address 0x7FC80000, a lookup of 0x7FC86544 matches. The size takes no part
// in it.
MMIORange* MMIOHandler::LookupRange(u32 address) {
  for (MMIORange& range : ranges_) {
    if ((address & range.mask) == range.address) return &range;
  }
  return nullptr;
}

// Returns false and leaves out_value alone when no device has the address, so the caller has to
// initialize it or check the result.
bool MMIOHandler::CheckLoad(u32 address, u32* out_value) {
  const MMIORange* const range = LookupRange(address);
  if (!range) return false;
  const thread::HostCodeScope host_code;
  *out_value = range->read(nullptr, range->callback_context, address);
  return true;
}

bool MMIOHandler::CheckStore(u32 address, u32 value) {
  const MMIORange* const range = LookupRange(address);
  if (!range) return false;
  const thread::HostCodeScope host_code;
  range->write(nullptr, range->callback_context, address, value);
  return true;
}

bool MMIOHandler::ExceptionCallbackThunk(Exception* exception, void* data) {
  return static_cast<MMIOHandler*>(data)->ExceptionCallback(exception);
}

bool MMIOHandler::ExceptionCallback(Exception* exception) {
  using Operation = Exception::AccessViolationOperation;
  if (exception->code() != Exception::Code::kAccessViolation ||
      exception->access_violation_operation() == Operation::kUnknown) {
    return false;
  }
  u8* const address = reinterpret_cast<u8*>(exception->fault_address());
  if (address < virtual_membase_ || address > memory_end_) return false;

  const bool is_write = exception->access_violation_operation() == Operation::kWrite;
  bool is_device = false;
  u32 guest_address = 0;
  // Registers are looked up by guest address, which is computed just for faults below the physical
  // view. A fault in that view goes straight to RestoreAccess.
  if (address < physical_membase_) {
    guest_address = host_to_guest_virtual_(host_to_guest_virtual_context_, address);
    is_device = LookupRange(guest_address) != nullptr;
  }
  if (is_device ? AccessDevice(guest_address, exception) : RestoreAccess(address, is_write)) {
    return true;
  }
  const bool is_physical = address >= physical_membase_;
  exception->set_description(
      fmt::format("Invalid {} {} address 0x{:08X}{}", is_write ? "write to" : "read from",
                  is_physical ? "physical" : "guest",
                  is_physical ? u32(address - physical_membase_) : guest_address,
                  code_namer_ ? " by " + code_namer_() : ""));
  return false;
}

// Executes the faulting instruction with the device's registers in place of memory, and resumes the
// thread after it.
bool MMIOHandler::AccessDevice(u32 address, Exception* exception) {
  DecodedLoadStore access;
  // The length of the instruction is needed to resume after it, so an instruction that cannot be
  // decoded leaves the fault unresolved.
  if (!TryDecodeLoadStore(reinterpret_cast<const u8*>(exception->pc()), access)) {
    QEL_LOG_ERROR(log::core, "Unable to decode MMIO load or store instruction at {:p}",
                  reinterpret_cast<const void*>(exception->pc()));
    return false;
  }
  arch::HostThreadContext& context = *exception->thread_context();
  // A plain store must not read the register first, since a read may have side effects in the
  // device. Operations such as OR on memory do need the old value.
  const u64 memory = access.ReadsMemory() ? ReadBytes(address, access.is_64_bit) : 0;
  using Words = std::array<u32, 4>;
  const auto vector = std::bit_cast<Words>(context.xmm_registers[access.operand_register]);
  // The constant selects one of the four 32-bit lanes, so 6 means lane 2, as 6 % 4 is 2.
  const std::size_t index = access.constant % vector.size();
  const u64 operand = access.is_vector     ? vector[index]
                      : access.is_constant ? static_cast<i32>(access.constant)
                                           : context.int_registers[access.operand_register];
  // The first argument is the target and the second the source: a load combines memory into a
  // register, a store combines the operand into memory. TEST and CMP change just the flags, hence
  // the HasResult check below.
  const u64 result = access.is_load ? access.Execute(operand, memory, context.eflags)
                                    : access.Execute(memory, operand, context.eflags);
  if (access.HasResult()) {
    if (access.is_load && access.is_vector) {
      // An insert with a lane number keeps the other three lanes, while a plain vector load clears
      // them.
      Words words = access.is_constant ? vector : Words{};
      words[index] = static_cast<u32>(result);
      exception->ModifyXmmRegister(access.value_register) = std::bit_cast<arch::HostVector>(words);
    } else if (access.is_load) {
      exception->ModifyIntRegister(access.value_register) = result;
    } else {
      WriteBytes(address, access.is_64_bit, result);
    }
  }
  exception->set_resume_pc(exception->pc() + access.length);
  return true;
}

// Host code finds the registers in guest memory as the guest would have stored them, big-endian.
u64 MMIOHandler::ReadBytes(u32 address, bool is_64_bit) {
  u32 high = 0;
  u32 low = 0;
  CheckLoad(address, &high);
  if (is_64_bit) CheckLoad(address + 4, &low);
  // A 32-bit read sits in the upper half before the swap and ends in the lower half: the register
  // value 0x12345678 becomes 0x1234567800000000, then 0x78563412. A 64-bit read takes the word at
  // the lower address as the high one.
  return byte_swap(u64{high} << 32 | low);
}

void MMIOHandler::WriteBytes(u32 address, bool is_64_bit, u64 bytes) {
  // The reverse of ReadBytes: 0x78563412 swaps to 0x1234567800000000, whose upper half,
  // 0x12345678, goes to the device.
  const u64 value = byte_swap(bytes);
  CheckStore(address, static_cast<u32>(value >> 32));
  if (is_64_bit) CheckStore(address + 4, static_cast<u32>(value));
}

bool MMIOHandler::RestoreAccess(u8* address, bool is_write) {
  auto global_lock = thread::global_critical_region::Acquire();
  memory::PageAccess access;
  // The protection is read after the region is taken, because the thread that held it may have
  // lifted the watch since the fault. Without this check the callback would find no watch and
  // treat a harmless race as an error.
  memory::QueryProtect(address, &access);
  const bool allowed =
      is_write ? static_cast<u32>(access) & 2 : access != memory::PageAccess::kNoAccess;
  // Another thread has opened the page in the meantime: try again.
  if (allowed) return true;
  return access_violation_callback_(std::move(global_lock), access_violation_callback_context_,
                                    address, is_write);
}

}  // namespace qel::runtime
