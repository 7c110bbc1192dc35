#include <qel/system/function_dispatcher.h>

#include "hello_pch.h"

// A guest program in the form of the recompiler's output: its only function calls the function
// whose address it receives, with a text from its image.

QEL_EXTERN(__imp__PrintText);

// clang-format off
DEFINE_QEL_FUNC(xstart) {
	QEL_FUNC_PROLOGUE();
	uint32_t ea{};
	// mflr r12
	ctx.r12.u64 = ctx.lr;
	// stw r12,-8(r1)
	QEL_STORE_U32(ctx.r1.u32 + -8, ctx.r12.u32);
	// stwu r1,-96(r1)
	ea = -96 + ctx.r1.u32;
	QEL_STORE_U32(ea, ctx.r1.u32);
	ctx.r1.u64 = ea;
	// mtctr r3
	ctx.ctr.u64 = ctx.r3.u64;
	// lis r3,-32256
	ctx.r3.s64 = -2113929216;
	// addi r3,r3,1024
	ctx.r3.s64 = ctx.r3.s64 + 1024;
	// bctrl
	ctx.lr = 0x8201001C;
	QEL_CALL_INDIRECT_FUNC(ctx.ctr.u32);
	// addi r1,r1,96
	ctx.r1.s64 = ctx.r1.s64 + 96;
	// lwz r12,-8(r1)
	ctx.r12.u64 = QEL_LOAD_U32(ctx.r1.u32 + -8);
	// mtlr r12
	ctx.lr = ctx.r12.u64;
	// blr
	return;
}
// clang-format on

PPCFuncMapping PPCFuncMappings[] = {
    {0x82010000, xstart},
    {0x82010040, __imp__PrintText},
    {0, nullptr},
};

const qel::PPCImageInfo PPCImageConfig = {
    .code_base = QEL_CODE_BASE,
    .code_size = QEL_CODE_SIZE,
    .image_base = QEL_IMAGE_BASE,
    .image_size = QEL_IMAGE_SIZE,
    .func_mappings = PPCFuncMappings,
    .qelcrt_heap = QELCRT_HEAP,
};

void hello_RegisterFunctions(qel::runtime::IModuleRegistrar* registrar) {
  registrar->SetFunction(0x82010000, xstart);
  registrar->SetFunction(0x82010040, __imp__PrintText);
}
