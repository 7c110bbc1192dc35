#include <qel/system/function_dispatcher.h>

#include "numbers_pch.h"

// The functions of numbers.c as the recompiler writes them.

DECLARE_QEL_FUNC(guest_entry);
DECLARE_QEL_FUNC(triple);
DECLARE_QEL_FUNC(guest_main);
QEL_EXTERN(__imp__OutputDebugStringA);

// clang-format off
DEFINE_QEL_FUNC(guest_entry) {
	QEL_FUNC_PROLOGUE();
	uint32_t ea{};
	// mflr r12
	ctx.r12.u64 = ctx.lr;
	// stw r12,-8(r1)
	QEL_STORE_U32(ctx.r1.u32 + -8, ctx.r12.u32);
	// stwu r1,-112(r1)
	ea = -112 + ctx.r1.u32;
	QEL_STORE_U32(ea, ctx.r1.u32);
	ctx.r1.u32 = ea;
	// bl 0x8401003c
	ctx.lr = 0x84010010;
	guest_main(ctx, base);
	// addi r1,r1,112
	ctx.r1.s64 = ctx.r1.s64 + 112;
	// lwz r12,-8(r1)
	ctx.r12.u64 = QEL_LOAD_U32(ctx.r1.u32 + -8);
	// mtlr r12
	ctx.lr = ctx.r12.u64;
	// blr
	return;
}

DEFINE_QEL_FUNC(triple) {
	QEL_FUNC_PROLOGUE();
	// lis r4,-31742
	ctx.r4.s64 = -2080243712;
	// lwz r5,0(r4)
	ctx.r5.u64 = QEL_LOAD_U32(ctx.r4.u32 + 0);
	// mulli r3,r3,3
	ctx.r3.s64 = static_cast<int64_t>(ctx.r3.u64 * static_cast<uint64_t>(3));
	// addi r5,r5,1
	ctx.r5.s64 = ctx.r5.s64 + 1;
	// add r3,r5,r3
	ctx.r3.u64 = ctx.r5.u64 + ctx.r3.u64;
	// stw r5,0(r4)
	QEL_STORE_U32(ctx.r4.u32 + 0, ctx.r5.u32);
	// blr
	return;
}

DEFINE_QEL_FUNC(guest_main) {
	QEL_FUNC_PROLOGUE();
	uint32_t ea{};
	// mflr r0
	ctx.r0.u64 = ctx.lr;
	// stwu r1,-16(r1)
	ea = -16 + ctx.r1.u32;
	QEL_STORE_U32(ea, ctx.r1.u32);
	ctx.r1.u32 = ea;
	// lis r3,-31744
	ctx.r3.s64 = -2080374784;
	// cmplwi r4,1
	ctx.cr0.compare<uint32_t>(ctx.r4.u32, 1, ctx.xer);
	// addi r3,r3,4096
	ctx.r3.s64 = ctx.r3.s64 + 4096;
	// stw r0,20(r1)
	QEL_STORE_U32(ctx.r1.u32 + 20, ctx.r0.u32);
	// beq 0x8401005c
	if (ctx.cr0.eq) goto loc_8401005C;
	// addi r3,r3,22
	ctx.r3.s64 = ctx.r3.s64 + 22;
loc_8401005C:
	// bl 0x84010074
	ctx.lr = 0x84010060;
	__imp__OutputDebugStringA(ctx, base);
	// li r3,1
	ctx.r3.s64 = 1;
	// lwz r0,20(r1)
	ctx.r0.u64 = QEL_LOAD_U32(ctx.r1.u32 + 20);
	// addi r1,r1,16
	ctx.r1.s64 = ctx.r1.s64 + 16;
	// mtlr r0
	ctx.lr = ctx.r0.u64;
	// blr
	return;
}
// clang-format on

const qel::PPCImageInfo PPCImageConfig = {
    .code_base = QEL_CODE_BASE,
    .code_size = QEL_CODE_SIZE,
    .image_base = QEL_IMAGE_BASE,
    .image_size = QEL_IMAGE_SIZE,
};

#define QEL_MODULE_EXPORT __attribute__((visibility("default")))

extern "C" QEL_MODULE_EXPORT void QelModule_Register(qel::runtime::IModuleRegistrar* registrar) {
  registrar->SetFunction(0x84010000, guest_entry);
  registrar->SetFunction(0x84010020, triple);
  registrar->SetFunction(0x8401003C, guest_main);
  registrar->SetFunction(0x84010074, __imp__OutputDebugStringA);
}

extern "C" QEL_MODULE_EXPORT const qel::PPCImageInfo* QelModule_GetImageInfo() {
  return &PPCImageConfig;
}
