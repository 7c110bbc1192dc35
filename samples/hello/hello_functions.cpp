#include "hello_pch.h"

// The functions of hello.c as the recompiler writes them.

DECLARE_QEL_FUNC(spin_entry);
DECLARE_QEL_FUNC(guest_entry);
DECLARE_QEL_FUNC(add);
DECLARE_QEL_FUNC(spin);
DECLARE_QEL_FUNC(guest_main);
QEL_EXTERN(__imp__OutputDebugStringA);

// clang-format off
DEFINE_QEL_FUNC(spin_entry) {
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
	// bl 0x82010058
	ctx.lr = 0x82010010;
	spin(ctx, base);
	// addi r1,r1,112
	ctx.r1.s64 = ctx.r1.s64 + 112;
	// lwz r12,-8(r1)
	ctx.r12.u64 = QEL_LOAD_U32(ctx.r1.u32 + -8);
	// mtlr r12
	ctx.lr = ctx.r12.u64;
	// blr
	return;
}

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
	// bl 0x8201006c
	ctx.lr = 0x82010030;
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

DEFINE_QEL_FUNC(add) {
	QEL_FUNC_PROLOGUE();
	// lis r5,-32254
	ctx.r5.s64 = -2113798144;
	// lwz r6,0(r5)
	ctx.r6.u64 = QEL_LOAD_U32(ctx.r5.u32 + 0);
	// add r3,r4,r3
	ctx.r3.u64 = ctx.r4.u64 + ctx.r3.u64;
	// addi r4,r6,1
	ctx.r4.s64 = ctx.r6.s64 + 1;
	// stw r4,0(r5)
	QEL_STORE_U32(ctx.r5.u32 + 0, ctx.r4.u32);
	// blr
	return;
}

DEFINE_QEL_FUNC(spin) {
	QEL_FUNC_PROLOGUE();
	// lis r3,-32254
	ctx.r3.s64 = -2113798144;
loc_8201005C:
	// lwz r4,4(r3)
	ctx.r4.u64 = QEL_LOAD_U32(ctx.r3.u32 + 4);
	// addi r4,r4,1
	ctx.r4.s64 = ctx.r4.s64 + 1;
	// stw r4,4(r3)
	QEL_STORE_U32(ctx.r3.u32 + 4, ctx.r4.u32);
	// b 0x8201005c
	goto loc_8201005C;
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
	// lis r3,-32255
	ctx.r3.s64 = -2113863680;
	// lis r4,-32254
	ctx.r4.s64 = -2113798144;
	// addi r3,r3,64
	ctx.r3.s64 = ctx.r3.s64 + 64;
	// stw r0,20(r1)
	QEL_STORE_U32(ctx.r1.u32 + 20, ctx.r0.u32);
	// stw r3,8(r4)
	QEL_STORE_U32(ctx.r4.u32 + 8, ctx.r3.u32);
	// lwz r3,8(r4)
	ctx.r3.u64 = QEL_LOAD_U32(ctx.r4.u32 + 8);
	// li r4,2
	ctx.r4.s64 = 2;
	// mtctr r3
	ctx.ctr.u64 = ctx.r3.u64;
	// li r3,40
	ctx.r3.s64 = 40;
	// bctrl
	ctx.lr = 0x8201009C;
	QEL_CALL_INDIRECT_FUNC(ctx.ctr.u32);
	// lis r7,-32254
	ctx.r7.s64 = -2113798144;
	// lis r6,-32256
	ctx.r6.s64 = -2113929216;
	// addi r7,r7,12
	ctx.r7.s64 = ctx.r7.s64 + 12;
	// li r4,17
	ctx.r4.s64 = 17;
	// li r5,0
	ctx.r5.s64 = 0;
	// addi r6,r6,4096
	ctx.r6.s64 = ctx.r6.s64 + 4096;
	// addi r7,r7,-1
	ctx.r7.s64 = ctx.r7.s64 + -1;
	// li r8,104
	ctx.r8.s64 = 104;
loc_820100BC:
	// lbzu r9,1(r6)
	ea = 1 + ctx.r6.u32;
	ctx.r9.u64 = QEL_LOAD_U8(ea);
	ctx.r6.u32 = ea;
	// addi r4,r4,-1
	ctx.r4.s64 = ctx.r4.s64 + -1;
	// stbu r8,1(r7)
	ea = 1 + ctx.r7.u32;
	QEL_STORE_U8(ea, ctx.r8.u8);
	ctx.r7.u32 = ea;
	// cmplwi r4,0
	ctx.cr0.compare<uint32_t>(ctx.r4.u32, 0, ctx.xer);
	// addi r5,r5,1
	ctx.r5.s64 = ctx.r5.s64 + 1;
	// mr r8,r9
	ctx.r8.u64 = ctx.r9.u64;
	// bgt 0x820100bc
	if (ctx.cr0.gt) goto loc_820100BC;
	// lis r4,26214
	ctx.r4.s64 = 1717960704;
	// lis r6,-32254
	ctx.r6.s64 = -2113798144;
	// ori r7,r4,26215
	ctx.r7.u64 = ctx.r4.u64 | 26215;
	// addi r4,r6,12
	ctx.r4.s64 = ctx.r6.s64 + 12;
	// mulhw r6,r3,r7
	ctx.r6.s64 = (int64_t(ctx.r3.s32) * int64_t(ctx.r7.s32)) >> 32;
	// rlwinm r7,r6,1,31,31
	ctx.r7.u64 = __builtin_rotateleft64(ctx.r6.u32 | (ctx.r6.u64 << 32), 1) & 0x1;
	// srawi r6,r6,2
	ctx.xer.ca = (ctx.r6.s32 < 0) & ((ctx.r6.u32 & 0x3) != 0);
	ctx.r6.s64 = ctx.r6.s32 >> 2;
	// add r6,r6,r7
	ctx.r6.u64 = ctx.r6.u64 + ctx.r7.u64;
	// addi r7,r6,48
	ctx.r7.s64 = ctx.r6.s64 + 48;
	// mulli r6,r6,10
	ctx.r6.s64 = static_cast<int64_t>(ctx.r6.u64 * static_cast<uint64_t>(10));
	// subf r3,r6,r3
	ctx.r3.u64 = ctx.r3.u64 - ctx.r6.u64;
	// add r5,r4,r5
	ctx.r5.u64 = ctx.r4.u64 + ctx.r5.u64;
	// addi r3,r3,48
	ctx.r3.s64 = ctx.r3.s64 + 48;
	// stb r7,17(r4)
	QEL_STORE_U8(ctx.r4.u32 + 17, ctx.r7.u8);
	// stb r3,1(r5)
	QEL_STORE_U8(ctx.r5.u32 + 1, ctx.r3.u8);
	// li r3,0
	ctx.r3.s64 = 0;
	// stb r3,2(r5)
	QEL_STORE_U8(ctx.r5.u32 + 2, ctx.r3.u8);
	// mr r3,r4
	ctx.r3.u64 = ctx.r4.u64;
	// bl 0x82010138
	ctx.lr = 0x82010124;
	__imp__OutputDebugStringA(ctx, base);
	// li r3,42
	ctx.r3.s64 = 42;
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

PPCFuncMapping PPCFuncMappings[] = {
    {0x82010000, spin_entry},
    {0x82010020, guest_entry},
    {0x82010040, add},
    {0x82010058, spin},
    {0x8201006C, guest_main},
    {0x82010138, __imp__OutputDebugStringA},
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
