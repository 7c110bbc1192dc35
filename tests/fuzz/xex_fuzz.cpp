/*
 * Feeds damaged executables to the module loaders. The remainder of the first input byte picks a
 * route: a damaged sound image, an image whose compressed block holds the input, a sound image
 * with a patch made from the input, or a damaged ELF library. An image that loads to the end is
 * then read at the addresses and sizes it declares. The guest memory outlives a run and is shared
 * by the following ones.
 */
#include <openssl/sha.h>
#include <qel/kernel/export_tables.h>
#include <qel/system/elf_module.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xex_module.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <cstring>
#include <optional>

#include "damaged_file.h"
#include "system/image_fixture.h"

namespace {

using namespace qel;
using namespace qel::runtime;
using qel::mkxex::Bytes;

struct Guest {
  Guest() {
    if (!memory.Initialize()) std::abort();
    kernel::xam::RegisterExportTable(&exports);
  }

  memory::Memory memory;
  ExportResolver exports;
  // Takes the addresses of the two members above, so it must stay below them: it is then built
  // after them and destroyed before them.
  FunctionDispatcher dispatcher{&memory, &exports};
};

// Programs are loaded at any address, so the guest's memory is replaced regularly.
Guest& CurrentGuest() {
  constexpr u32 kRunsPerGuest = 1000;
  static std::optional<Guest> guest;
  static u32 runs = 0;
  // Run 0 builds the first guest, and runs 1000, 2000 and so on replace it. References from
  // earlier calls end there.
  if (runs++ % kRunsPerGuest == 0) {
    guest.reset();
    guest.emplace();
  }
  return *guest;
}

std::string ToText(const Bytes& bytes) { return {bytes.begin(), bytes.end()}; }

const mkxex::GuestProgram& Program() {
  static const auto program = mkxex::MakeProgram(test::ReadLibrary(), {{"DATA", {1, 2, 3}}});
  return program;
}

// Asks for everything that is computed from the file.
void Use(const memory::Memory& memory, XexModule& module) {
  const auto touch = [&](u32 address, u32 size) {
    // An empty range has no last byte; address + size - 1 would be the byte before it.
    if (size == 0) return;
    // Reading both ends is enough to hit unmapped memory there. The volatile pointer keeps the
    // compiler from dropping reads whose value is unused.
    for (const u32 byte : {address, address + size - 1}) {
      (void)*memory.TranslateVirtual<volatile const u8*>(byte);
    }
  };
  const xex2_opt_resource_info* resources;
  if (module.GetOptHeader(xex2_header_keys::kResourceInfo, &resources)) {
    for (const auto& entry : ResourceEntries(*resources)) touch(entry.address, entry.size);
  }
  const xex2_opt_tls_info* tls;
  if (module.GetOptHeader(xex2_header_keys::kTlsInfo, &tls)) {
    touch(tls->raw_data_address, std::min<u32>(tls->data_size, tls->raw_data_size));
  }
  for (const BinarySection& section : module.binary_sections()) {
    if (section.data && section.size != 0)
      (void)*(volatile const u8*)(section.data + section.size - 1);
  }
  module.GetProcAddress(2);
  module.GetProcAddress("count");
  module.opt_alternate_title_ids();
}

void Load(Guest& guest, const std::string& file, const XexModule* patch = nullptr) {
  XexModule module(&guest.dispatcher);
  if (!module.Load("fuzz", "fuzz", file.data(), file.size())) return;
  // The patch has to go in between the two loading steps, since LoadContinue works on the patched
  // image.
  if (patch) patch->ApplyPatch(&module);
  if (module.LoadContinue()) Use(guest.memory, module);
}

// Damage to compressed data never gets past its digest, so here it has the right one.
std::string CompressedImage(std::span<const u8> content) {
  Bytes block = mkxex::ToBytes(xex2_block_info{});
  mkxex::Append(block, content);
  struct {
    xex2_opt_file_format_info format;
    xex2_compression_info compression;
  } format{{sizeof(format), xex2_encryption::kNone, xex2_compression::kNormal},
           {0x8000, {u32(block.size()), {}}}};
  // Taken once the block is complete, because the digest covers the zeroed block info as well as
  // the content. A later change to either would no longer match.
  SHA1(block.data(), block.size(), format.compression.first_block.digest);
  return ToText(mkxex::WriteContainer({{xex2_header_keys::kFileFormatInfo, mkxex::ToBytes(format)}},
                                      kXexTitle,
                                      {.image_size = 0x10000, .load_address = 0x82000000}, block));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  Guest& guest = CurrentGuest();
  static const Bytes sound = WriteXex(Program(), {.compression = xex2_compression::kBasic});
  static test::DamagedFile image(ToText(sound));
  static test::DamagedFile program(ToText(test::ReadLibrary()));
  // An empty input has no selector byte, and size - 1 would wrap around below.
  if (size == 0) return 0;
  const std::span input(data + 1, size - 1);
  switch (data[0] % 4) {
    case 0:
      Load(guest, test::ReadAll(image.Damage(input)));
      break;
    case 1:
      Load(guest, CompressedImage(input));
      break;
    case 2: {
      xex2_delta_patch change{};
      if (input.size() < sizeof(change)) break;
      // Copied rather than cast, as the input bytes need not be aligned for the structure.
      std::memcpy(&change, input.data(), sizeof(change));
      const std::span<const u8> stream = input.subspan(sizeof(change));
      // The mask keeps both offsets below 0x40000, so 0x00050010 becomes 0x00010010. The two sizes
      // go in as they came.
      const Bytes file = test::WritePatch(sound, {{change.old_offset & 0x3FFFF,
                                                   change.new_offset & 0x3FFFF,
                                                   change.size,
                                                   change.compressed_size,
                                                   {stream.begin(), stream.end()}}});
      XexModule patch(&guest.dispatcher);
      if (patch.Load("fuzz", "fuzz", file.data(), file.size())) Load(guest, ToText(sound), &patch);
      break;
    }
    case 3: {
      const std::string file = test::ReadAll(program.Damage(input));
      ElfModule module(&guest.dispatcher);
      (void)module.Load("fuzz", "fuzz", file.data(), file.size());
      break;
    }
  }
  return 0;
}
