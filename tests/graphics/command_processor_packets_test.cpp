/*
 * Runs small packet streams and checks the registers, guest memory and log messages they leave. It
 * covers register writes, byte order, predication by bins, nested buffers and malformed packets.
 * State carries over between the Run calls of a test, so many cases build on earlier ones and
 * cannot be reordered freely.
 */
#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

TEST_CASE_METHOD(RecordingFixture, "packets write the registers that they name") {
  // In 0x00018000 bit 15 sends both words to register 0, so the second one, 2, stays. 0x402BE57A
  // names 0x57A in its low 11 bits and 0x57C in the next 11. The first RegRmw gives 0xFF00FF &
  // 0xFFFF | 0x1000 = 0x10FF. The second takes its operands from registers 5 and 6: 0x10FF &
  // 0x0F0F0F | 0x300 = 0x30F. The later cases expect that value to survive, as 0x00000004 0xBAD
  // would write register 4 if it ran as a packet.
  const struct {
    const char* scene;
    u32 index, value;
  } cases[] = {
      {"words 0 0x80000000 0x00018000 1 2", 0, 2},
      {"words 0x402BE57A 3 4", 0x57C, 4},
      {"packet SetConstant 0x00005 1 2", 0x4006, 2},
      {"packet SetConstant 0x10005 3", 0x4805, 3},
      {"packet SetConstant 0x20005 4", 0x4905, 4},
      {"packet SetConstant 0x30005 5", 0x490D, 5},
      {"packet SetConstant 0x40005 6", 0x2005, 6},
      {"packet SetConstant 0x50005 7", 0x2005, 6},
      {"packet SetConstant2 0xFFFF2100 8 9", 0x2101, 9},
      {"packet SetShaderConstants 0x5002 10 11", 0x5003, 11},
      {"memory 0x1000 12 13\npacket LoadAluConstant 0xE0001000 0x10002 0xF002", 0x4803, 13},
      {"set 4 0xFF00FF 0x0F0F0F 0x300\npacket RegRmw 4 0xFFFF 0x1000", 4, 0x10FF},
      {"packet RegRmw 0xC0000004 5 6", 4, 0x30F},
      {"packet EventWrite 0xFF16 1 2", reg::kVGT_EVENT_INITIATOR, 0x16},
      {"packet VizQuery 0x121", reg::kPA_SC_VIZ_QUERY_STATUS_0 + 1, 2},
      // Words that a handler does not read are no packets.
      {"packet InvalidateState 0 0x00000004 0xBAD", 4, 0x30F},
      {"packet MeInit 0 0x00000004 0xBAD\npacket WaitForIdle 0\npacket ContextUpdate 0", 4, 0x30F},
  };
  for (const auto& [scene, index, value] : cases) {
    INFO(scene);
    Run(scene);
    CHECK(recorder.ReadRegister(index) == value);
  }
  CHECK(Errors().empty());
}

TEST_CASE_METHOD(RecordingFixture, "the low bits of an address select the byte order") {
  // Indexed by mode. Against mode 0, mode 1 swaps the bytes within each half, mode 2 reverses all
  // four, and mode 3 swaps the halves.
  const u32 in_memory[] = {0x04030201, 0x03040102, 0x01020304, 0x02010403};
  Run("set SCRATCH_REG0 0x01020304");
  for (u32 mode = 0; mode < 4; ++mode) {
    // Four packets store the same value at 0x1004, 0x1008, 0x100C and 0x1010. CondWrite first
    // polls 0x1004 for 0x01020304, so it writes only if reading undoes the byte order too. The
    // fill removes what the previous mode left.
    Run(fmt::format(R"(
      fill 0x1000 32 0
      packet MemWrite 0xA0001000+{0} 0 0x01020304
      packet RegToMem 0x578 0x1008+{0}
      packet EventWriteShd 0 0x100C+{0} 0x01020304
      packet CondWrite 0x113 0x1004+{0} 0x01020304 0xFFFFFFFF 0x1010+{0} 0x01020304)",
                    mode));
    for (u32 address = 0x1004; address <= 0x1010; address += 4)
      CHECK(Read32(address) == in_memory[mode]);
  }
}

TEST_CASE_METHOD(RecordingFixture, "a predicated packet runs in a selected bin, and a swap never") {
  const struct {
    const char* bins;
    bool runs;
  } cases[] = {
      {"", true},
      {"packet SetBinSelectLo 1\npacket SetBinMaskLo 2", false},
      {"packet SetBinMaskLo 3", true},
      {"packet SetBinMask 4 0\npacket SetBinSelect 0 4", false},
      {"packet SetBinSelectHi 4", true},
      {"packet SetBinMaskHi 8", false},
  };
  // Select and mask are 64 bits wide and a packet runs if they share a bit. Low words 1 and 2
  // share none, 1 and 3 do. SetBinMask takes the high word first, so mask 4 0 and select 0 4 do
  // not meet until SetBinSelectHi adds the high 4.
  for (const auto& [bins, runs] : cases) {
    INFO(bins);
    Run(bins);
    Run(R"(
      set 4 0
      packet SetConstant2 4 1 predicated=1
      packet Swap 0 0x2000 64 32 predicated=1)");
    // The register is zeroed before the predicated write of 1, so it tells whether the packet ran.
    CHECK(regs[4] == runs);
  }
  // Three of the cases had a selected bin, and still no predicated swap went through.
  CHECK(recorder.swaps.empty());
  Run("packet Swap 0 0x2000 64 32 0xBAD");
  CHECK(recorder.swaps == std::vector<std::array<u32, 3>>{{0x2000, 64, 32}});
}

TEST_CASE_METHOD(RecordingFixture, "indirect buffers nest, and a failure ends only the innermost") {
  // Unknown opcode 0x2A ends the inner buffer before 5 0xBAD, so register 5 keeps 2. The outer
  // buffer goes on with 6 3. The second call has length 0 and runs nothing, which is why the
  // message appears once.
  Run(R"(
    memory 0x1000  4 1  0xC0013F00 0x2000 6  6 3
    memory 0x2000  5 2  0xC0002A00 0  5 0xBAD
    packet IndirectBufferPfd 0x1000 7
    packet IndirectBuffer 0x2000 0
    set 7 4)");
  CHECK(std::vector(&regs[4], &regs[8]) == std::vector<u32>{1, 2, 3, 4});
  CHECK(Logged("Unimplemented GPU OPCODE: 0x2A\t\tCOUNT: 1") == 1);
  CHECK(Errors() ==
        std::vector<std::string>{"**** INDIRECT RINGBUFFER: Failed to execute packet."});
}

TEST_CASE_METHOD(RecordingFixture, "a buffer that calls itself twice is left altogether") {
  Run(R"(
    memory 0x1000  0xC0013F00 0x1000 6  0xC0013F00 0x1000 6
    memory 0x2000  4 1  5 2
    packet IndirectBuffer 0x1000 6
    packet IndirectBuffer 0x2000 4)");
  // If the limit ended only the innermost buffer, the second call at each level would run as well
  // and the work would double with every level. A single message shows that the whole nest is
  // left.
  CHECK(Logged("nested 64 deep") == 1);
  CHECK(regs[5] == 2);
}

TEST_CASE_METHOD(RecordingFixture, "a malformed packet ends its buffer, and the next one runs") {
  const struct {
    const char* scene;
    const char* message;
  } cases[] = {
      {"words 0x00050004",
       "ExecutePacketType0 overflow (read count 00000008, packet count 00000018)"},
      {"words 0xC0051000",
       "ExecutePacketType3 overflow (read count 00000008, packet count 00000018)"},
      {"words 0xCDCDCDCD", "probably read uninitialized memory"},
      {"packet WaitRegMem 0 0", "0x3C has 2 words, but needs 5"},
      {"packet Swap 0 0 0", "0x64 has 3 words, but needs 4"},
      {"packet DrawIndx 0", "PM4_DRAW_INDX: Packet too small, can't read VGT_DRAW_INITIATOR"},
      {"packet DrawIndx2 4", "PM4_DRAW_INDX_2: Packet too small, can't read VGT_DMA_BASE"},
      {"packet DrawIndx2 4 0", "PM4_DRAW_INDX_2: Packet too small, can't read VGT_DMA_SIZE"},
      {"packet ImLoad 0x1002 3", "invalid type 2"},
      {"packet ImLoadImmediate 0 3 1 2", "has 3 words, but its packet holds only 2"},
      {"packet ImLoad 0x1FFFFFF8 3", "A shader at 1FFFFFF8"},
      {"packet MemWrite 0x1FFFFFFC 1 2", "A memory write at 1FFFFFFC"},
      {"packet LoadAluConstant 0x1FFFFFFC 0 2", "A constant block at 1FFFFFFC"},
      {"packet EventWriteExt 0 0x1FFFFFF8", "A screen extent at 1FFFFFF8"},
      {"set RB_SAMPLE_COUNT_ADDR 0x1FFFFFF0\npacket EventWriteZpd 0",
       "A sample count record at 1FFFFFF0"},
  };
  // Log counts add up over the test, so the number of buffer failures must grow by one per case.
  size_t failures = 0;
  for (const auto& [scene, message] : cases) {
    INFO(scene);
    Run("set 4 1");
    // The trailing set is part of the same buffer and must not run. Its two words are also the 8
    // bytes left in the overflow messages, against 6 words, or 0x18 bytes, announced.
    Run(std::string(scene) + "\nset 4 2");
    CHECK(regs[4] == 1);
    CHECK(Logged(message) == 1);
    CHECK(Logged("**** PRIMARY RINGBUFFER") == ++failures);
  }
  // A type 1 packet needs two words but finds one. The second buffer would span 0x1FFFFFFC to
  // 0x20000004, past the end of memory.
  Run(R"(
    memory 0x1000 0x40000000 1
    packet IndirectBuffer 0x1000 2
    packet IndirectBuffer 0x1FFFFFFC 2)");
  CHECK(Logged("ExecutePacketType1 overflow") == 1);
  CHECK(Logged("A command buffer at 1FFFFFFC") == 1);
}

}  // namespace
}  // namespace qel::graphics::test
