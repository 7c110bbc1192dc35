/*
 * Tries out access callbacks on a fresh guest memory. Watch() registers ReportWrite() for a
 * physical range and then writes into it, while AccessRegisters() maps ReadRegister() and
 * WriteRegister() over a range of addresses and loads and stores a word there. Without options,
 * mem() prints the memory map instead.
 */
#include <fmt/core.h>
#include <qel/memory/byte_order.h>
#include <qel/system/xmemory.h>

#include <stdexcept>

#include "command.h"

namespace qel::probe {
namespace {

void PrintLine(std::string_view line) { fmt::print("{}\n", line); }

std::pair<u32, u32> ReportWrite(void*, u32 start, u32 length, bool) {
  fmt::print("callback: physical {:08X}-{:08X} was written\n", start, start + length - 1);
  return {start, length};
}

void Watch(memory::Memory& memory) {
  constexpr u32 kSize = 0x4000;
  const u32 address = memory.SystemHeapAlloc(kSize, 0, memory::kSystemHeapPhysical);
  // The callbacks are enabled by physical address, but the writes below go through the virtual
  // one, so both are needed.
  const u32 physical_address = memory.GetPhysicalAddress(address);
  memory.RegisterPhysicalMemoryInvalidationCallback(ReportWrite, nullptr);
  memory.EnablePhysicalMemoryAccessCallbacks(physical_address, kSize, true, false);
  fmt::print("watching guest {:08X}-{:08X}, physical {:08X}-{:08X}\n", address, address + kSize - 1,
             physical_address, physical_address + kSize - 1);
  // Volatile keeps both stores; without it the compiler could drop the write of 1 as overwritten.
  volatile u8* const byte = memory.TranslateVirtual(address + 0x1234);
  for (const u8 value : {1, 2}) {
    fmt::print("writing {} to guest {:08X}\n", value, address + 0x1234);
    *byte = value;
  }
}

u32 ReadRegister(void*, void*, u32 address) {
  fmt::print("callback: read of register {:08X}\n", address);
  return 0x12345678;
}

void WriteRegister(void*, void*, u32 address, u32 value) {
  fmt::print("callback: write of {:08X} to register {:08X}\n", value, address);
}

void AccessRegisters(memory::Memory& memory) {
  constexpr u32 kRegisters = 0x7FEA0000;
  if (!memory.AddVirtualMappedRange(kRegisters, 0xFFFF0000, 0xFFFF, nullptr, ReadRegister,
                                    WriteRegister)) {
    throw std::runtime_error("the registers cannot be mapped");
  }
  volatile u32* const word = memory.TranslateVirtual<volatile u32*>(kRegisters + 0x10);
  // Guest words are in the opposite byte order, so the value is swapped after the load and again
  // before the store. Volatile makes both of them real memory accesses.
  fmt::print("a guest load gives {:08X}\n", byte_swap(u32{*word}));
  *word = byte_swap(u32{0xCAFE});
}

}  // namespace

int mem(const Arguments& arguments) {
  memory::Memory memory;
  if (!memory.Initialize()) throw std::runtime_error("guest memory cannot be set up");
  if (arguments.Has("watch")) Watch(memory);
  if (arguments.Has("mmio")) AccessRegisters(memory);
  if (arguments.options.empty()) memory.DumpMap(PrintLine);
  return 0;
}

}  // namespace qel::probe
