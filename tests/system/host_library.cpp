#include "system/host_library.h"

#include <qel/image_info.h>
#include <qel/system/function_dispatcher.h>

// The host's part of the guest library that the tests load, as the recompiler would write it.

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED qel::test::EntryPoint library_entry_point = {.answer = 1};

namespace {

constexpr qel::PPCImageInfo kImage = {
    .code_base = 0x84010000, .code_size = 0x1000, .image_base = 0x84000000, .image_size = 0x30000};

void Enter(PPCContext& ctx, u8*) {
  library_entry_point.calls += ctx.r4.u32 == 1 ? "attach " : "detach ";
  ctx.r3.u64 = library_entry_point.answer;
}

}  // namespace

EXPORTED void QelModule_Register(qel::runtime::IModuleRegistrar* registrar) {
  registrar->SetFunction(kImage.code_base, Enter);
}

EXPORTED const qel::PPCImageInfo* QelModule_GetImageInfo() { return &kImage; }
