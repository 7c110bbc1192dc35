/*
 * Writes diagnostics about dropped draws and k_8 textures while the flag is on and a message
 * budget shared by the whole process lasts. The functions test the flag and the atomic counter
 * before they read registers or hash shaders, so they cost little when logging is off.
 */
#include "graphics/d3d12/draw_drop_log.h"

#include <qel/logging.h>

#include <atomic>
#include <utility>

#include "graphics/d3d12/flags.h"
#include "graphics/pipeline/shader/shader.h"

namespace qel::graphics::d3d12 {
namespace {

using std::to_underlying;

constexpr u32 kMaxMessages = 400;
std::atomic<u32> message_count{0};

bool IsLogging() { return FLAGS_gpu_log_draw_drops_storage_() && message_count < kMaxMessages; }
// The first test stops the counter from growing once the budget is spent. The second settles
// races: if two threads both see 399, one increment returns 399 and may log, while the other
// returns 400 and is refused.
bool TakeMessage() { return IsLogging() && message_count++ < kMaxMessages; }
// A missing shader shows up in the log as hash 0.
u64 HashOf(const Shader* shader) { return shader ? shader->ucode_hash() : 0; }

}  // namespace

void LogDrawDrop(const char* reason, const Shader* vertex_shader, const Shader* pixel_shader,
                 xenos::PrimitiveType primitive_type, u32 count) {
  if (!TakeMessage()) return;
  QEL_LOG_INFO(log::gpu, "Draw dropped ({}): prim {} count {} VS {:016X} PS {:016X}", reason,
               to_underlying(primitive_type), count, HashOf(vertex_shader), HashOf(pixel_shader));
}

// Checks the budget without taking from it, as the message continues that of the dropped draw.
void LogRasterizationState(const RegisterFile& regs, bool polygonal) {
  if (!IsLogging()) return;
  const auto program = regs.Get<reg::SQ_PROGRAM_CNTL>();
  const auto mode = regs.Get<reg::PA_SU_SC_MODE_CNTL>();
  QEL_LOG_INFO(log::gpu,
               "  ... SQ_PROGRAM_CNTL {:08X} edram_mode {} vs_export_mode {} surface_pitch {} "
               "cull_front {} cull_back {} polygonal {}",
               program.value, to_underlying(regs.Get<reg::RB_MODECONTROL>().edram_mode),
               to_underlying(program.vs_export_mode),
               u32{regs.Get<reg::RB_SURFACE_INFO>().surface_pitch}, u32{mode.cull_front},
               u32{mode.cull_back}, polygonal);
}

void Log8BitTextureFetches(const RegisterFile& regs, u32 used_texture_mask,
                           const Shader* vertex_shader, const Shader* pixel_shader) {
  for (u32 i = 0; i < xenos::kTextureFetchConstantCount && IsLogging(); ++i) {
    const xenos::pl_gpu_texture_fetch_t fetch = regs.GetTextureFetch(i);
    // TakeMessage comes last so that only a k_8 texture fetch uses up a message. The loop
    // condition ends the scan as soon as the budget is gone.
    if (fetch.type != xenos::FetchConstantType::kTexture ||
        fetch.format != xenos::TextureFormat::k_8 || !TakeMessage())
      continue;
    const u32* words = fetch.dwords;
    QEL_LOG_INFO(log::gpu,
                 "Draw with k_8 fetch {} (used mask {:08X}): {:08X} {:08X} {:08X} {:08X} {:08X} "
                 "{:08X} VS {:016X} PS {:016X}",
                 i, used_texture_mask, words[0], words[1], words[2], words[3], words[4], words[5],
                 HashOf(vertex_shader), HashOf(pixel_shader));
  }
}

}  // namespace qel::graphics::d3d12
