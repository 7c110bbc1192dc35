#pragma once

#include <qel/types.h>

namespace qel::codegen {

// The identity of an instruction, for all parts of the recompiler.
//
// The disassembler (opcode_table.h) returns the mnemonic for which an emitter exists: `beq` is kBeq
// and `li` is kLi. A record form (`add.`) has the id of the plain mnemonic, and all traps on one
// kind of operand share an id. The analysis (instruction_decoder.h) uses only the ids up to
// kMtvscr, and maps special forms to the general instruction: `beq` is kBc. Listed instructions
// that no part handles are kNone.
//
// The order matters up to kMtvscr: the groups in instruction_decoder.cpp are ranges of ids, so a
// new id belongs beside instructions of its form and category. After kMtvscr it does not.
// clang-format off
enum class InstructionId : u16 {
  kNone = 0,

  // Branches.
  kB, kBa, kBl, kBla, kBc, kBca, kBcl, kBcla, kBclr, kBclrl, kBcctr, kBcctrl,

  // Integer loads and stores.
  kLbz, kLbzu, kLbzx, kLhz, kLhzu, kLhzx, kLha, kLhax, kLwz, kLwzu, kLwzx, kLd, kLdu, kLdx,
  kStb, kStbu, kStbx, kSth, kSthu, kSthx, kStw, kStwu, kStwx, kStd, kStdu, kStdx,

  // Integer arithmetic, logic, rotates and compares.
  kAdd, kAddi, kAddis, kAddic, kSubf, kSubfic, kNeg,
  kOri, kOris, kXori, kXoris, kAndi, kAndis,
  kMulli, kMullw, kMulhw, kMulhwu, kDivw, kDivwu,
  kAnd, kOr, kXor, kNand, kNor, kAndc, kOrc, kEqv,
  kSlw, kSrw, kSraw, kSrawi, kRlwinm, kRlwnm, kCntlzw, kExtsb, kExtsh,
  kCmp, kCmpi, kCmpl, kCmpli,

  // Special registers, barriers, traps, and the folded forms of common instructions.
  kMfspr, kMtspr, kMfcr, kMtcrf, kMflr, kMtlr, kMfctr, kMtctr,
  kSync, kIsync, kSc, kTw, kTwi,
  kMr, kNop, kLi, kLis,

  // Floating point.
  kLfs, kLfsu, kLfsx, kLfd, kLfdu, kLfdx, kStfs, kStfsu, kStfsx, kStfd, kStfdu, kStfdx,
  kFadd, kFadds, kFsub, kFsubs, kFmul, kFmuls, kFdiv, kFdivs, kFsqrt, kFsqrts,
  kFre, kFres, kFrsqrte, kFrsqrtes,
  kFmadd, kFmadds, kFmsub, kFmsubs, kFnmadd, kFnmadds, kFnmsub, kFnmsubs,
  kFrsp, kFctiw, kFctiwz, kFcfid, kFctid, kFctidz,
  kFmr, kFabs, kFnabs, kFneg, kFsel, kFcmpu, kFcmpo,
  kMffs, kMtfsf, kMtfsfi, kMtfsb0, kMtfsb1,

  // Vector loads and stores.
  kLvx, kLvxl, kStvx, kStvxl, kLvlx, kLvrx, kStvlx, kStvrx, kLvsl, kLvsr,
  kLvx128, kStvx128, kLvlx128, kLvrx128, kStvlx128, kStvrx128,
  kLvlxl128, kLvrxl128, kStvlxl128, kStvrxl128, kLvsl128, kLvsr128, kLvewx128, kLvxl128,
  kStvxl128,

  // Vector floating point.
  kVsldoi128, kVaddfp, kVsubfp, kVmaddfp, kVnmsubfp, kVmulfp128,
  kVrsqrtefp, kVrefp, kVlogefp, kVexptefp, kVmaxfp, kVminfp,
  kVaddfp128, kVsubfp128, kVmaddfp128, kVmaddcfp128, kVnmsubfp128, kVmaxfp128, kVminfp128,
  kVrefp128, kVrsqrtefp128, kVexptefp128, kVlogefp128,
  kVmsum3fp128, kVmsum4fp128,

  // Vector integers and logic.
  kVaddubm, kVadduhm, kVadduwm, kVsububm, kVsubuhm, kVsubuwm,
  kVmuloub, kVmulouh, kVmuleub, kVmuleuh, kVavgub, kVavguh, kVavguw,
  kVand, kVandc, kVor, kVxor, kVnor, kVsel,
  kVand128, kVandc128, kVor128, kVxor128, kVnor128, kVsel128, kVslo128, kVsro128,

  // Vector compares.
  kVcmpeqfp, kVcmpgefp, kVcmpgtfp, kVcmpbfp,
  kVcmpequb, kVcmpequh, kVcmpequw, kVcmpgtub, kVcmpgtuh, kVcmpgtuw,
  kVcmpgtsb, kVcmpgtsh, kVcmpgtsw,
  kVcmpeqfp128, kVcmpgefp128, kVcmpequw128,

  // Vector permutes, packs and splats.
  kVperm, kVperm128, kVmrghb, kVmrghh, kVmrghw, kVmrglb, kVmrglh, kVmrglw,
  kVmrghw128, kVmrglw128, kVpermwi128,
  kVpkuhum, kVpkuwum, kVpkuhus, kVpkuwus, kVpkshus, kVpkswus, kVpkshss, kVpkswss,
  kVupkhsb, kVupkhsh, kVupklsb, kVupklsh,
  kVpkshss128, kVpkshus128, kVpkswss128, kVpkswus128,
  kVpkuhum128, kVpkuhus128, kVpkuwum128, kVpkuwus128,
  kVspltb, kVsplth, kVspltw, kVspltisb, kVspltish, kVspltisw, kVspltw128, kVspltisw128,

  // Vector shifts and conversions.
  kVslb, kVslh, kVslw, kVsrb, kVsrh, kVsrw, kVsrab, kVsrah, kVsraw, kVrlb, kVrlh, kVrlw,
  kVsl, kVsr, kVslo, kVsro,
  kVcfux, kVcfsx, kVctuxs, kVctsxs, kVrfin, kVrfiz, kVrfip, kVrfim,
  kVcfpsxws128, kVcfpuxws128, kVcsxwfp128, kVcuxwfp128,
  kVrfim128, kVrfin128, kVrfip128, kVrfiz128,
  kVrlw128, kVslw128, kVsrw128, kVsraw128, kVupkd3d128, kVpkd3d128,
  kMfvscr, kMtvscr,

  // From here on only the disassembler yields the ids.

  // Branches, by condition and place of the target.
  kBlt, kBge, kBgt, kBle, kBeq, kBne, kBso, kBns,
  kBdz, kBdnz, kBdzf, kBdnzf, kBdnzt,
  kBlr, kBlrl, kBltlr, kBgelr, kBgtlr, kBlelr, kBeqlr, kBnelr, kBsolr, kBnslr, kBdzlr, kBdnzlr,
  kBctr, kBctrl, kBnectr,

  // Integers.
  kAddc, kAdde, kAddme, kAddze, kSubfc, kSubfe, kSubfme, kSubfze,
  kMulhd, kMulhdu, kMulld, kDivd, kDivdu,
  kNot, kCntlzd, kExtsw,
  kRlwimi, kRldcl, kRldcr, kRldic, kRldicl, kRldicr, kRldimi,
  kClrlwi, kClrldi, kRotlw, kRotlwi, kRotldi,
  kSld, kSrd, kSrad, kSradi,
  kCmpw, kCmpwi, kCmplw, kCmplwi, kCmpd, kCmpdi, kCmpld, kCmpldi,

  // The condition register and special registers.
  kCrand, kCrandc, kCreqv, kCrnand, kCrnor, kCror, kCrorc, kCrxor, kMcrf,
  kMfocrf, kMtocrf, kMtcr, kMfxer, kMtxer, kMfmsr, kMtmsrd, kMftb, kMftbu,

  // Barriers, caches, thread priorities and doubleword traps.
  kLwsync, kEieio, kDcbf, kDcbst, kDcbt, kDcbtst, kDcbz, kDcbzl,
  kDb16cyc, kCctpl, kCctpm, kCctph, kAttn, kTd, kTdi,

  // Loads and stores.
  kLbzux, kLhzux, kLhau, kLhaux, kLhbrx, kLwzux, kLwa, kLwax, kLwaux, kLwbrx, kLdux,
  kStbux, kSthux, kSthbrx, kStwux, kStwbrx, kStmw, kStdux,
  kLwarx, kStwcx, kLdarx, kStdcx,
  kLfsux, kLfdux, kStfsux, kStfdux, kStfiwx,
  kLvebx, kLvehx, kLvewx, kStvebx, kStvehx, kStvewx, kStvewx128,
  kLvlxl, kLvrxl, kStvlxl, kStvrxl,

  // Vectors.
  kVaddubs, kVadduhs, kVadduws, kVaddsbs, kVaddshs, kVaddsws,
  kVsububs, kVsubuhs, kVsubuws, kVsubsbs, kVsubshs, kVsubsws,
  kVavgsb, kVavgsh, kVavgsw,
  kVmaxub, kVmaxuh, kVmaxsb, kVmaxsh, kVmaxsw,
  kVminub, kVminuh, kVminuw, kVminsb, kVminsh, kVminsw,
  kVcmpgtfp128, kVcmpbfp128,
  kVsldoi, kVrlimi128,
  kVupkhsb128, kVupklsb128,
  // Halfword forms of these two unpacks. They have no mnemonic: an operand selects them.
  kVupkhsh128, kVupklsh128,
};
// clang-format on

}  // namespace qel::codegen
