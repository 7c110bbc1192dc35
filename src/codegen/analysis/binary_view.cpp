#include "codegen/analysis/binary_view.h"

#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/system/module.h>

#include <algorithm>

#include "codegen/log.h"

namespace qel::codegen {

BinaryView BinaryView::fromModule(const runtime::Module& module) {
  BinaryView view;
  view.base_address = module.base_address();
  view.image_size = module.image_size();
  view.entry_point = module.entry_point();
  view.exception_directory_address = module.exception_directory_address();
  view.exception_directory_size = module.exception_directory_size();
  view.export_table_address = module.export_table_address();
  view.exports = module.exported_addresses();
  view.layout_hash = module.layout_hash();
  view.copyImports(module);
  view.copySections(module);
  return view;
}

void BinaryView::copyImports(const runtime::Module& module) {
  for (const runtime::BinarySymbol& symbol : module.binary_symbols()) {
    if (symbol.type != runtime::BinarySymbol::Type::kUndefined) continue;
    imports.push_back({symbol.address, symbol.name});
  }
  QEL_LOG_DEBUG(log::codegen, "BinaryView: copied {} import symbols", imports.size());
}

void BinaryView::copySections(const runtime::Module& module) {
  const u64 image_end = u64{base_address} + image_size;
  for (const runtime::BinarySection& section : module.binary_sections()) {
    if (!section.data || section.size == 0) {
      QEL_LOG_DEBUG(log::codegen, "BinaryView: skipping unmapped section '{}'", section.name);
      continue;
    }
    if (u64{section.address} + section.size > image_end) {
      QEL_LOG_DEBUG(log::codegen,
                    "BinaryView: skipping section '{}' (extends past image end 0x{:08X})",
                    section.name, image_end);
      continue;
    }
    sections.push_back({.name = section.name,
                        .address = section.address,
                        .data = {section.data, section.data + section.size},
                        .executable = section.executable});
    QEL_LOG_DEBUG(log::codegen, "BinaryView: section '{}' at 0x{:08X} size 0x{:X} exec={}",
                  section.name, section.address, section.size, section.executable);
  }
  QEL_LOG_DEBUG(log::codegen, "BinaryView: loaded {} sections, base=0x{:08X}, size=0x{:X}",
                sections.size(), base_address, image_size);
}

const Section* BinaryView::findSectionContaining(u32 address) const {
  const auto it =
      std::ranges::find_if(sections, [=](const Section& s) { return s.contains(address); });
  return it == sections.end() ? nullptr : &*it;
}

const Section* BinaryView::findSectionByName(std::string_view name) const {
  const auto it = std::ranges::find(sections, name, &Section::name);
  return it == sections.end() ? nullptr : &*it;
}

const u8* BinaryView::translate(u32 address) const {
  const Section* section = findSectionContaining(address);
  return section ? section->data.data() + (address - section->address) : nullptr;
}

bool BinaryView::isExecutable(u32 address) const {
  const Section* section = findSectionContaining(address);
  return section && section->executable;
}

std::optional<u32> BinaryView::readWord(u32 address) const {
  const u8* bytes = readBytes(address, 4);
  if (!bytes) return std::nullopt;
  return memory::load_and_swap<u32>(bytes);
}

const u8* BinaryView::readBytes(u32 address, std::size_t count) const {
  const Section* section = findSectionContaining(address);
  if (!section) return nullptr;
  const std::size_t offset = address - section->address;
  return section->data.size() - offset >= count ? section->data.data() + offset : nullptr;
}

}  // namespace qel::codegen
