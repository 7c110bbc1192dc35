#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/memory/pages.h>
#include <qel/platform/exception_handler.h>
#include <qel/system/mmio_handler.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <cstring>

namespace qel::runtime {
namespace {

using arch::Exception;

// Reads an instruction byte by byte, so that no bytes after its end are accessed.
class InstructionReader {
 public:
  explicit InstructionReader(const u8* begin) : begin_(begin), next_(begin) {}

  u8 Next() { return *next_++; }
  u8 Peek() const { return *next_; }
  void Skip(std::size_t count) { next_ += count; }
  u32 NextConstant() {
    u32 value;
    std::memcpy(&value, next_, sizeof(value));
    next_ += sizeof(value);
    return value;
  }
  std::size_t length() const { return next_ - begin_; }

 private:
  const u8* const begin_;
  const u8* next_;
};

bool DecodeOpcode(InstructionReader& reader, MMIOHandler::DecodedLoadStore& out) {
  switch (reader.Next()) {
    case 0x8B:
      out.is_load = true;
      return true;
    case 0x89:
      return true;
    case 0xC7:
      out.is_constant = true;
      return true;
    case 0x0F: {
      if (reader.Next() != 0x38) return false;
      const u8 opcode = reader.Next();
      out.is_load = opcode == 0xF0;
      out.byte_swap = true;
      return opcode == 0xF0 || opcode == 0xF1;
    }
  }
  return false;
}

}  // namespace

MMIOHandler* MMIOHandler::global_handler_ = nullptr;

std::unique_ptr<MMIOHandler> MMIOHandler::Install(u8* virtual_membase, u8* physical_membase,
                                                  u8* memory_end,
                                                  HostToGuestVirtual host_to_guest_virtual,
                                                  const void* host_to_guest_virtual_context,
                                                  AccessViolationCallback access_violation_callback,
                                                  void* access_violation_callback_context) {
  if (global_handler_) return nullptr;
  std::unique_ptr<MMIOHandler> handler(new MMIOHandler);
  handler->virtual_membase_ = virtual_membase;
  handler->physical_membase_ = physical_membase;
  handler->memory_end_ = memory_end;
  handler->host_to_guest_virtual_ = host_to_guest_virtual;
  handler->host_to_guest_virtual_context_ = host_to_guest_virtual_context;
  handler->access_violation_callback_ = access_violation_callback;
  handler->access_violation_callback_context_ = access_violation_callback_context;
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

MMIORange* MMIOHandler::LookupRange(u32 address) {
  for (MMIORange& range : ranges_) {
    if ((address & range.mask) == range.address) return &range;
  }
  return nullptr;
}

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

bool MMIOHandler::TryDecodeLoadStore(const u8* instruction, DecodedLoadStore& out) {
  out = {};
  InstructionReader reader(instruction);
  const u8 rex = (reader.Peek() & 0xF0) == 0x40 ? reader.Next() : 0;
  if (!DecodeOpcode(reader, out)) return false;

  const u8 mod_rm = reader.Next();
  const u8 mod = mod_rm >> 6;
  const u8 rm = mod_rm & 7;
  out.value_register = (mod_rm >> 3 & 7) + (rex & 4 ? 8 : 0);
  const u8 base = rm == 4 ? reader.Next() & 7 : rm;
  // Guest memory is always reached through a base register.
  const bool has_base = base != 5 || mod != 0;
  if (!has_base) return false;
  if (mod == 1) reader.Skip(1);
  if (mod == 2) reader.Skip(4);
  if (out.is_constant) out.constant = reader.NextConstant();
  out.length = reader.length();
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
  MMIORange* range = nullptr;
  u32 guest_address = 0;
  if (address < physical_membase_) {
    guest_address = host_to_guest_virtual_(host_to_guest_virtual_context_, address);
    range = LookupRange(guest_address);
  }
  if (range ? AccessRange(*range, guest_address, exception) : RestoreAccess(address, is_write)) {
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

// Executes the faulting instruction through the range's callbacks, and resumes the thread after it.
bool MMIOHandler::AccessRange(const MMIORange& range, u32 address, Exception* exception) {
  DecodedLoadStore access;
  if (!TryDecodeLoadStore(reinterpret_cast<const u8*>(exception->pc()), access)) {
    QEL_LOG_ERROR(log::core, "Unable to decode MMIO load or store instruction at {:p}",
                  reinterpret_cast<const void*>(exception->pc()));
    return false;
  }
  // Host code byte-swaps its accesses to guest memory, so a plain MOV reads or writes a number in
  // the guest's byte order.
  const auto convert = [&access](u32 value) { return access.byte_swap ? value : byte_swap(value); };
  if (access.is_load) {
    exception->ModifyIntRegister(access.value_register) =
        convert(range.read(nullptr, range.callback_context, address));
  } else {
    const u32 value = access.is_constant
                          ? access.constant
                          : u32(exception->thread_context()->int_registers[access.value_register]);
    range.write(nullptr, range.callback_context, address, convert(value));
  }
  exception->set_resume_pc(exception->pc() + access.length);
  return true;
}

bool MMIOHandler::RestoreAccess(u8* address, bool is_write) {
  auto global_lock = thread::global_critical_region::Acquire();
  memory::PageAccess access;
  memory::QueryProtect(address, &access);
  const bool allowed =
      is_write ? static_cast<u32>(access) & 2 : access != memory::PageAccess::kNoAccess;
  // Another thread has opened the page in the meantime: try again.
  if (allowed) return true;
  return access_violation_callback_(std::move(global_lock), access_violation_callback_context_,
                                    address, is_write);
}

}  // namespace qel::runtime
