/*
 * Turns a compiled scene's packets into text without running them. ListPackets joins the packet
 * words of the steps into one stream and cuts it by the lengths in the packet headers;
 * DescribePacket has each piece disassembled, and Describe words each action found in it.
 */
#include "gpureplay/listing.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "graphics/packet_disassembler.h"

namespace qel::gpureplay {
namespace {

using namespace graphics;

std::string Describe(const PacketAction& action) {
  if (action.type != PacketAction::Type::kRegisterWrite) {
    const bool is_mask = action.type == PacketAction::Type::kSetBinMask;
    return fmt::format("bin {} = {:08X}", is_mask ? "mask" : "select", action.value);
  }
  const RegisterInfo* const info = RegisterFile::GetRegisterInfo(action.register_index);
  if (!info) return fmt::format("register {:04X} = {:08X}", action.register_index, action.value);
  // The value holds the bits of a float here, so 3F800000 is listed as 1.
  if (info->type == RegisterInfo::Type::kFloat) {
    return fmt::format("{} = {}", info->name, std::bit_cast<float>(static_cast<u32>(action.value)));
  }
  return fmt::format("{} = {:08X}", info->name, action.value);
}

std::string DescribePacket(std::span<const u32> words) {
  // The disassembler reads words in guest byte order, while the steps hold them in host order.
  const std::vector<be_u32> guest_words(words.begin(), words.end());
  PacketInfo info;
  const bool valid = DisassemblePacket(reinterpret_cast<const u32*>(guest_words.data()), info);
  std::string text =
      fmt::format("{:08X} {}{}{}\n", words[0], info.type_info->name,
                  info.predicated ? " (predicated)" : "", valid ? "" : " (malformed)");
  for (const PacketAction& action : info.actions) text += fmt::format("    {}\n", Describe(action));
  // Without actions the payload itself is shown, in hex.
  if (info.actions.empty() && words.size() > 1) {
    text += fmt::format("    {:08X}\n", fmt::join(words.subspan(1), " "));
  }
  return text;
}

}  // namespace

std::string ListPackets(std::span<const Step> steps) {
  // Memory writes are left out, and packet words on both sides of one run together.
  PacketWords stream;
  for (const Step& step : steps) {
    if (const auto* words = std::get_if<PacketWords>(&step)) {
      stream.insert(stream.end(), words->begin(), words->end());
    }
  }
  std::string text;
  for (std::span<const u32> rest = stream; !rest.empty();) {
    // The command processor takes a zero word as a packet of its own.
    const size_t size = rest[0] == 0 ? 1 : 1 + pm4::Header{rest[0]}.payload_words();
    // The size counts the header, so 3 payload words need 4.
    if (size > rest.size()) return text + fmt::format("{:08X} (truncated)\n", rest[0]);
    text += rest[0] == 0 ? "00000000 (empty)\n" : DescribePacket(rest.first(size));
    rest = rest.subspan(size);
  }
  return text;
}

}  // namespace qel::gpureplay
