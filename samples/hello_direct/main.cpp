// hello_direct runs a recompiled program on nothing but guest memory and the function dispatcher.
//
//   hello_direct            the program prints its text through an export of this file
//   hello_direct ADDRESS    it calls that guest address instead; there is no function, so the
//   runtime ends it

#include <qel/ppc/export.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>

#include <cstdio>
#include <cstdlib>

#include "hello_pch.h"

void hello_RegisterFunctions(qel::runtime::IModuleRegistrar* registrar);

namespace {

constexpr char kText[] = "Hello from guest memory.\n";
constexpr u32 kTextAddress = 0x82000400;
constexpr u32 kPrintText = 0x82010040;
constexpr u32 kStackSize = 0x10000;

// Replaces the loader: copies the image into guest memory.
bool LoadImage(qel::memory::Memory& memory) {
  using namespace qel::memory;
  if (!memory.LookupHeap(QEL_IMAGE_BASE)
           ->AllocFixed(QEL_IMAGE_BASE, QEL_IMAGE_SIZE, 0,
                        kMemoryAllocationReserve | kMemoryAllocationCommit,
                        kMemoryProtectRead | kMemoryProtectWrite)) {
    return false;
  }
  std::memcpy(memory.TranslateVirtual(kTextAddress), kText, sizeof(kText));
  return true;
}

}  // namespace

u32 PrintText_entry(qel::MappedPtr<const char> text) {
  std::fputs(text.host_address(), stdout);
  return static_cast<u32>(text.value().size());
}
QEL_EXPORT(PrintText)

int main(int argc, char** argv) {
  qel::memory::Memory memory;
  if (!memory.Initialize() || !LoadImage(memory)) return EXIT_FAILURE;

  qel::runtime::ExportResolver exports;
  qel::runtime::FunctionDispatcher dispatcher(&memory, &exports);
  const qel::PPCImageInfo& image = PPCImageConfig;
  if (!dispatcher.InitializeFunctionTable(image.code_base, image.code_size, image.image_base,
                                          image.image_size, true)) {
    return EXIT_FAILURE;
  }
  hello_RegisterFunctions(&dispatcher);

  const u32 stack = memory.SystemHeapAlloc(kStackSize);
  qel::runtime::ThreadState thread(1, stack + kStackSize, 0, &memory);
  thread.context()->fpscr.InitHost();

  const u64 function = argc > 1 ? std::strtoul(argv[1], nullptr, 0) : kPrintText;
  const u64 printed = dispatcher.Execute(&thread, image.code_base, &function, 1);
  return printed == sizeof(kText) - 1 ? EXIT_SUCCESS : EXIT_FAILURE;
}
