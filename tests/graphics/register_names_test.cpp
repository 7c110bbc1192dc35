/*
 * Checks that register indices and names translate into each other in both directions, and that
 * indices without a register are refused. Samples come first, then totals over the whole index
 * space.
 */
#include <catch2/catch_test_macros.hpp>

#include "graphics/register_file.h"

namespace qel::graphics {
namespace {

TEST_CASE("register name patterns expand to the right indices") {
  // The samples include ends of numbered runs: with four components for each constant,
  // SHADER_CONSTANT_511_W sits at 0x4000 + 511 * 4 + 3 = 0x47FF.
  const std::pair<u32, std::string_view> cases[] = {
      {0x0000, "RBBM_RTL_RELEASE"},
      {0x000B, "BIOS_7_SCRATCH"},
      {0x01C5, "CP_RB_WPTR"},
      {0x01CE, "CP_IB2_BASE"},
      {0x0513, "CP_RT13_SIZE"},
      {0x0A05, "UNKNOWN_0A05"},
      {0x2325, "RB_SAMPLE_COUNT_ADDR"},
      {0x238D, "PA_CL_UCP_1_Y"},
      {0x4000, "SHADER_CONSTANT_000_X"},
      {0x47FF, "SHADER_CONSTANT_511_W"},
      {0x4836, "SHADER_CONSTANT_FETCH_09_0"},
      {0x5002, "SHADER_CONSTANT_FLUSH_FETCH_2"},
  };
  for (const auto& [index, name] : cases) {
    CHECK(RegisterFile::GetRegisterInfo(index)->name == name);
    CHECK(RegisterFile::FindRegister(name) == index);
  }
  for (const u32 unnamed : {0x0003, 0x0F00, 0x5003})
    CHECK_FALSE(RegisterFile::GetRegisterInfo(unnamed));

  u32 dwords = 0, floats = 0;
  for (u32 index = 0; index < RegisterFile::kRegisterCount; ++index) {
    const RegisterInfo* const info = RegisterFile::GetRegisterInfo(index);
    if (info) ++(info->type == RegisterInfo::Type::kFloat ? floats : dwords);
  }
  // The totals catch a pattern that expands too far or not far enough, which samples could miss.
  CHECK(dwords == 1330);
  CHECK(floats == 2104);
}

}  // namespace
}  // namespace qel::graphics
