/*
 * Applies register writes together with the effects that some of them have, and serves register
 * reads. WriteRegister stores a value and then acts on scratch, coherency and gamma ramp
 * registers. Blocks of values, including those from the ring, go through WriteRegistersFromMem,
 * which either copies the block or calls WriteRegister for each word. A coherency request stays
 * pending in its register until MakeCoherent clears it. Gamma ramp writes use the index register
 * and gamma_ramp_.component as a shared cursor, so their order matters.
 */
#include <qel/logging.h>

#include "graphics/command_processor.h"
#include "graphics/flags.h"
#include "graphics/graphics_system.h"
#include "graphics/util/guest_memory.h"

namespace qel::graphics {
namespace {

// Tells whether an inclusive register range touches one that WriteRegister reacts to. A new case
// in WriteRegister must be added here too, or the block copy in WriteRegistersFromMem would store
// the value and skip its effect.
bool HasSideEffects(u32 first, u32 last) {
  const auto overlaps = [&](u32 low, u32 high) { return first <= high && last >= low; };
  return overlaps(reg::kSCRATCH_REG0, reg::kSCRATCH_REG7) ||
         overlaps(reg::kCOHER_STATUS_HOST, reg::kCOHER_STATUS_HOST) ||
         overlaps(reg::kDC_LUT_RW_INDEX, reg::kDC_LUT_30_COLOR);
}

// Counts up within the entries of a gamma ramp and keeps the register's other bits.
u32 NextEntry(u32 rw_index, u32 entry_count) {
  // Needs a power of two for entry_count, so that the mask splits off the bits above the entry.
  // With 256 entries, 0x1FE becomes 0x1FF, and 0x1FF wraps to 0x100 instead of carrying into
  // 0x200.
  return (rw_index & ~(entry_count - 1)) | (rw_index + 1) % entry_count;
}

void SetComponent(reg::DC_LUT_30_COLOR& entry, u32 component, u32 level) {
  if (component == GammaRamp::kRed) entry.red = level;
  if (component == GammaRamp::kGreen) entry.green = level;
  if (component == GammaRamp::kBlue) entry.blue = level;
}

}  // namespace

u32 CommandProcessor::ReadRegister(u32 index) const {
  // A display register's value wins over whatever was stored under the same index.
  if (const auto value = GraphicsSystem::ReadDisplayRegister(index)) return *value;
  if (index < RegisterFile::kRegisterCount) return (*register_file_)[index];
  const auto found = extended_registers_.find(index);
  return found == extended_registers_.end() ? 0 : found->second;
}

void CommandProcessor::WriteRegister(u32 index, u32 value) {
  if (index >= RegisterFile::kRegisterCount) [[unlikely]]
    return WriteExtendedRegister(index, value);
  RegisterFile& regs = *register_file_;
  regs[index] = value;
  if (!RegisterFile::GetRegisterInfo(index)) [[unlikely]] {
    QEL_LOG_DEBUG(log::gpu, "GPU: Write to unknown register ({:04X} = {:08X})", index, value);
  }

  if (index >= reg::kSCRATCH_REG0 && index <= reg::kSCRATCH_REG7) {
    const u32 scratch = index - reg::kSCRATCH_REG0;
    // Bit n of the mask lets register n be mirrored, n words past the base address. SCRATCH_REG2
    // needs mask bit 0x4 and lands 8 bytes above SCRATCH_ADDR.
    if (!(regs[reg::kSCRATCH_UMSK] >> scratch & 1)) return;
    const u32 address = regs[reg::kSCRATCH_ADDR] + scratch * sizeof(u32);
    if (auto* mirror = TranslatePhysicalRange<be_u32>(*memory_, address, 1, "A scratch register")) {
      *mirror = value;
    }
  } else if (index == reg::kCOHER_STATUS_HOST) {
    reg::COHER_STATUS_HOST status{value};
    status.pending = 1;
    regs[index] = status.value;
  } else if (index == reg::kDC_LUT_RW_INDEX) {
    // Choosing an entry restarts its sequence of components at red. WriteGammaRampRegister relies
    // on this when it advances the index.
    gamma_ramp_.component = GammaRamp::kRed;
  } else if (index >= reg::kDC_LUT_SEQ_COLOR && index <= reg::kDC_LUT_30_COLOR) {
    WriteGammaRampRegister(index, value);
  }
}

void CommandProcessor::WriteExtendedRegister(u32 index, u32 value) {
  // insert_or_assign reports true only for a new key, so later writes to the same index replace
  // the value without a warning.
  if (!extended_registers_.insert_or_assign(index, value).second) return;
  QEL_LOG_WARN(
      log::gpu,
      "CommandProcessor::WriteRegister index out of bounds: {} (stored as extended register)",
      index);
}

void CommandProcessor::WriteGammaRampRegister(u32 index, u32 value) {
  const u32 rw_index = (*register_file_)[reg::kDC_LUT_RW_INDEX];
  const auto mask = register_file_->Get<reg::DC_LUT_WRITE_EN_MASK>();
  const bool enabled[GammaRamp::kComponentCount] = {!!mask.red, !!mask.green, !!mask.blue};
  const bool is_pwl = index == reg::kDC_LUT_PWL_DATA;
  reg::DC_LUT_30_COLOR& table_entry = gamma_ramp_.table[rw_index % GammaRamp::kTableEntries];

  // DC_LUT_30_COLOR carries a whole entry; the other two take one write for each component.
  const bool whole_entry = index == reg::kDC_LUT_30_COLOR;
  const u32 first = whole_entry ? u32{GammaRamp::kRed} : gamma_ramp_.component;
  const u32 end = whole_entry ? u32{GammaRamp::kComponentCount} : first + 1;
  bool written = false;
  for (u32 component = first; component < end; ++component) {
    // A masked component is skipped but still uses up its turn, so the cursor below moves on as if
    // it had been written.
    if (!enabled[component]) continue;
    written = true;
    // The hardware keeps the top 10 bits of each 16-bit value.
    if (is_pwl) {
      gamma_ramp_.pwl[rw_index % GammaRamp::kPwlEntries][component].value = value & 0xFFC0FFC0;
    } else if (whole_entry) {
      const reg::DC_LUT_30_COLOR color{value};
      const u32 levels[] = {color.red, color.green, color.blue};
      SetComponent(table_entry, component, levels[component]);
    } else {
      SetComponent(table_entry, component, value >> 6);
    }
  }

  // After blue, end equals kComponentCount, and the WriteRegister call both advances the index and
  // puts the component back to red. Without that, the next single-component write would index past
  // the last component.
  gamma_ramp_.component = end;
  if (end == GammaRamp::kComponentCount) {
    WriteRegister(reg::kDC_LUT_RW_INDEX,
                  NextEntry(rw_index, is_pwl ? GammaRamp::kPwlEntries : GammaRamp::kTableEntries));
  }
  if (written) is_pwl ? OnGammaRampPWLWritten() : OnGammaRamp256EntryTableWritten();
}

void CommandProcessor::WriteRegistersFromMem(u32 start_index, const u32* values, u32 count) {
  if (count == 0) return;
  // Without draws, no back end needs to see the single writes.
  if (FLAGS_gpu_skip_draws_storage_() && u64{start_index} + count <= RegisterFile::kRegisterCount &&
      !HasSideEffects(start_index, start_index + count - 1)) {
    memory::copy_and_swap_32_unaligned(&(*register_file_)[start_index], values, count);
    return;
  }
  for (u32 i = 0; i < count; ++i) {
    WriteRegister(start_index + i, memory::load_and_swap<u32>(values + i));
  }
}

void CommandProcessor::WriteRegistersFromRing(Reader* reader, u32 start_index, u32 count) {
  if (count == 0) return;
  const Reader::ReadRange range = reader->BeginRead(count * sizeof(u32));
  // A block that wraps round the end of the ring comes in two pieces: of 10 words with 6 left
  // before the end, the second call writes 4 from start_index + 6.
  const u32 first_count = range.first_length / sizeof(u32);
  WriteRegistersFromMem(start_index, reinterpret_cast<const u32*>(range.first), first_count);
  if (range.second_length) {
    WriteRegistersFromMem(start_index + first_count, reinterpret_cast<const u32*>(range.second),
                          range.second_length / sizeof(u32));
  }
  reader->EndRead(range);
}

// The shared memory's watches keep the host coherent, so a request only needs acknowledging.
void CommandProcessor::MakeCoherent() {
  RegisterFile& regs = *register_file_;
  const auto status = regs.Get<reg::COHER_STATUS_HOST>();
  if (!status.pending) return;
  constexpr const char* kActions[2][2] = {{"N/A", "TC"}, {"VC", "VC | TC"}};
  const u32 base = regs[reg::kCOHER_BASE_HOST];
  const u32 size = regs[reg::kCOHER_SIZE_HOST];
  QEL_LOG_TRACE(log::gpu, "Make {:08X} -> {:08X} ({}b) coherent, action = {}", base, base + size,
                size, +kActions[status.vertex_cache][status.texture_cache]);
  // Clears the cache bits along with the pending one, so a wait that polls this register sees the
  // request as done.
  regs[reg::kCOHER_STATUS_HOST] = 0;
}

}  // namespace qel::graphics
