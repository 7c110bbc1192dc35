/*
 * Reads what the compiler stored about a function's exceptions, starting from the two words before
 * its entry: the handler and the address of its data in .rdata. The first word of these data
 * selects between the C++ format and a table of guarded ranges. Both readers check counts against
 * configured limits, and sort the addresses they find into separate functions and labels within
 * the function. For a guarded-range table, the prolog is then decoded as well, to complete the
 * same record.
 */
#include "codegen/analysis/phases/exception_data.h"

#include <qel/logging.h>
#include <qel/memory/byte_order.h>

#include <array>

#include "codegen/analysis/binary_view.h"
#include "codegen/analysis/codegen_context.h"
#include "codegen/config/limits.h"
#include "codegen/instructions/decoded_instruction.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

// Reads consecutive records of N words; returns none unless all are in the section.
template <std::size_t N>
std::vector<std::array<u32, N>> ReadRecords(const Section& section, u32 address, u32 count) {
  const u64 offset = address - section.address;
  // An address below the section wraps around to a huge offset and fails here as well. Checking
  // before the allocation keeps a wrong count from reserving memory for records that cannot exist.
  if (offset + count * sizeof(u32) * N > section.data.size()) return {};
  std::vector<std::array<u32, N>> records(count);
  const u8* bytes = section.data.data() + offset;
  for (auto& record : records) {
    for (u32& word : record) {
      word = memory::load_and_swap<u32>(bytes);
      bytes += sizeof(u32);
    }
  }
  return records;
}

void AddUnlessZero(std::vector<u32>& addresses, u32 address) {
  if (address != 0) addresses.push_back(address);
}

// The handler's data describe the function's C++ exceptions.
std::optional<ExceptionData> ReadCxxData(const Section& rdata, u32 handler, u32 address) {
  constexpr u32 kMaxCatches = 20;
  const auto header = ReadRecords<7>(rdata, address, 1);
  if (header.empty()) return std::nullopt;
  const auto [magic, states, unwind_map, try_blocks, try_block_map, ip_states, ip_map] = header[0];
  if (states > FLAGS_max_eh_states_storage_() || try_blocks > FLAGS_max_eh_try_blocks_storage_() ||
      ip_states > FLAGS_max_eh_ip_map_entries_storage_()) {
    return std::nullopt;
  }

  ExceptionData data{.functions = {handler}};
  CxxEhInfo info{.handler = handler, .function_info = address};
  // A map that does not fit in the section yields no records, so the rest of the data is still
  // returned without it.
  for (const auto& [to_state, action] : ReadRecords<2>(rdata, unwind_map, states)) {
    info.unwind_map.push_back({to_state, action});
    AddUnlessZero(data.functions, action);
  }
  for (const auto& [try_low, try_high, catch_high, catches, catch_map] :
       ReadRecords<5>(rdata, try_block_map, try_blocks)) {
    CxxTryBlock& block = info.try_blocks.emplace_back(try_low, try_high, catch_high);
    // The try block has been added by now and stays, only without handlers.
    if (catches > kMaxCatches) continue;
    for (const auto& [adjectives, type, object, code] : ReadRecords<4>(rdata, catch_map, catches)) {
      block.handlers.push_back({adjectives, type, object, code});
      AddUnlessZero(data.functions, code);
    }
  }
  for (const auto& [ip, state] : ReadRecords<2>(rdata, ip_map, ip_states)) {
    info.ip_to_state.push_back({ip, state});
    // These addresses lie in the function's own code, so they become labels and not functions.
    AddUnlessZero(data.labels, ip);
  }
  data.info = std::move(info);
  return data;
}

// The stack frame that the function sets up for its handlers, and the routine that restores its
// saved registers.
void ReadProlog(const BinaryView& view, u32 function, u32 length, const SaveRestoreHelpers& helpers,
                SehInfo& info) {
  constexpr u32 kHelperEntries = 18;  // r14 to r31.
  for (u32 address = function; address < function + 4 * length; address += 4) {
    const std::optional<u32> word = view.readWord(address);
    if (!word) return;
    const DecodedInstruction insn = DecodeInstruction(address, *word);
    const i16 immediate = static_cast<i16>(*word);
    // The mask covers both register fields: 31 << 21 plus 1 << 16 gives 0x03E10000. In addi
    // r31,r1,-112 the low half is 0xFF90, which is -112 as a signed number, so the frame size is
    // 112.
    if (insn.id == InstructionId::kAddi && (*word & 0x03FF0000) == 0x03E10000 && immediate < 0) {
      info.frame_size = -immediate;  // addi r31,r1,-size
    }
    if (insn.InBranchIdSet() && insn.branch_target && helpers.savegprlr_14 != 0 &&
        helpers.restgprlr_14 != 0) {
      // The save and restore routines have one entry of 4 bytes per register, so an offset into
      // one fits the other. A call to savegprlr_14 + 8 saves from r16 on and gives restgprlr_14 +
      // 8. A target below the routine wraps around to a large offset and fails the test against
      // 72.
      const u32 entry = *insn.branch_target - helpers.savegprlr_14;
      if (entry < 4 * kHelperEntries) info.restore_helper = helpers.restgprlr_14 + entry;
    }
  }
}

// The handler's data are a table of guarded ranges.
std::optional<ExceptionData> ReadScopeTable(const Section& rdata, u32 handler, u32 address,
                                            u32 count) {
  if (count > FLAGS_max_seh_scope_entries_storage_()) return std::nullopt;
  const auto records = ReadRecords<4>(rdata, address + 4, count);
  // A count of zero ends here too, so a table without ranges is the same as no data.
  if (records.empty()) return std::nullopt;
  ExceptionData data;
  SehInfo info{.handler = handler, .scope_table = address};
  for (const auto& [begin, end, code, jump_target] : records) {
    AddUnlessZero(data.labels, begin);
    AddUnlessZero(data.labels, end);
    AddUnlessZero(data.functions, code);
    // Without a jump target the code itself takes the handler's place. With one, the target is the
    // handler and the code moves to the last field.
    if (jump_target == 0) {
      info.scopes.push_back({begin, end, code, 0});
    } else {
      info.scopes.push_back({begin, end, jump_target, code});
      data.labels.push_back(jump_target);
    }
  }
  data.functions.push_back(handler);
  data.info = std::move(info);
  return data;
}

}  // namespace

std::optional<ExceptionData> ReadExceptionData(const BinaryView& view, u32 function,
                                               u32 prolog_length,
                                               const SaveRestoreHelpers& helpers) {
  constexpr u32 kCxxMagic = 0x19930522;
  const std::optional<u32> handler = view.readWord(function - kHandlerPairSize);
  const std::optional<u32> address = view.readWord(function - 4);
  const Section* rdata = view.findSectionByName(".rdata");
  if (!handler || !address || !rdata) return std::nullopt;
  const auto first_word = ReadRecords<1>(*rdata, *address, 1);
  if (first_word.empty()) return std::nullopt;
  const u32 count = first_word[0][0];
  // Must come before the word is used as a count, which is what it means in the other format.
  if (count == kCxxMagic) return ReadCxxData(*rdata, *handler, *address);

  std::optional<ExceptionData> data = ReadScopeTable(*rdata, *handler, *address, count);
  if (data) {
    SehInfo& info = std::get<SehInfo>(data->info);
    ReadProlog(view, function, prolog_length, helpers, info);
    // A missing frame size only causes a warning; the ranges and handlers are returned all the
    // same.
    if (prolog_length == 0) {
      QEL_LOG_WARN(log::codegen,
                   "SEH function 0x{:08X}: PrologLength=0, cannot determine frame size", function);
    } else if (info.frame_size == 0) {
      QEL_LOG_WARN(log::codegen,
                   "SEH function 0x{:08X}: could not determine frame size from prolog", function);
    }
  }
  return data;
}

}  // namespace qel::codegen
