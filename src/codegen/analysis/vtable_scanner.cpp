#include "codegen/analysis/vtable_scanner.h"

#include <qel/logging.h>
#include <qel/memory/byte_order.h>

#include <algorithm>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "codegen/analysis/binary_view.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

constexpr u32 kLocatorSize = 20;
constexpr u32 kLocatorDescriptor = 12;  // The class's type descriptor, by its address.
constexpr u32 kDescriptorName = 8;      // The decorated name, inline.
constexpr std::size_t kMaxNameSize = 256;

u32 WordAt(const Section& section, u32 offset) {
  return memory::load_and_swap<u32>(section.data.data() + offset);
}

bool NamesClass(std::string_view name) {
  return name.starts_with(".?AV") || name.starts_with(".?AU");  // A class or a struct.
}

// The decorated name of the class that a locator belongs to; empty when it does not lead to one.
std::string_view DecoratedName(const BinaryView& view, u32 locator) {
  const std::optional<u32> descriptor = view.readWord(locator + kLocatorDescriptor);
  if (!descriptor) return {};
  const u32 address = *descriptor + kDescriptorName;
  const Section* section = view.findSectionContaining(address);
  if (!section) return {};
  const u32 offset = address - section->address;
  const std::string_view text(reinterpret_cast<const char*>(section->data.data() + offset),
                              std::min<std::size_t>(section->size() - offset, kMaxNameSize));
  const std::string_view name = text.substr(0, text.find('\0'));
  return NamesClass(name) ? name : std::string_view();
}

// ".?AVName@@" is the class Name; other names stay as they are.
std::string ClassName(std::string_view decorated) {
  const std::size_t end = decorated.find("@@");
  return std::string(end == decorated.npos ? decorated : decorated.substr(4, end - 4));
}

std::vector<u32> ReadSlots(const BinaryView& view, const Section& rdata, u32 table) {
  std::vector<u32> slots;
  for (u32 offset = table - rdata.address; offset + 4 <= rdata.size(); offset += 4) {
    const u32 slot = WordAt(rdata, offset);
    if (slot % 4 != 0 || !view.isExecutable(slot)) break;
    slots.push_back(slot);
  }
  return slots;
}

}  // namespace

std::vector<u32> VTableScanner::findCompleteObjectLocators() const {
  const Section* rdata = view_.findSectionByName(".rdata");
  if (!rdata) {
    QEL_LOG_WARN(log::codegen, "VTableScanner: .rdata section not found");
    return {};
  }
  std::vector<u32> locators;
  for (u32 offset = 0; offset + kLocatorSize <= rdata->size(); offset += 4) {
    if (WordAt(*rdata, offset) != 0) continue;  // The signature.
    const u32 address = rdata->address + offset;
    const std::string_view name = DecoratedName(view_, address);
    if (name.empty()) continue;
    locators.push_back(address);
    QEL_LOG_TRACE(log::codegen, "VTableScanner: found COL at 0x{:08X} -> {}", address, name);
  }
  return locators;
}

std::vector<VTableRecord> VTableScanner::scan() const {
  const std::vector<u32> locators = findCompleteObjectLocators();
  QEL_LOG_DEBUG(log::codegen, "VTableScanner: found {} Complete Object Locators", locators.size());
  if (locators.empty()) return {};

  // The word in front of a table refers to the locator. A locator's first mention is that word.
  std::unordered_map<u32, u32> tables;
  for (u32 locator : locators) tables.emplace(locator, 0);
  const Section& rdata = *view_.findSectionByName(".rdata");
  for (u32 offset = 0; offset + 4 <= rdata.size(); offset += 4) {
    const auto table = tables.find(WordAt(rdata, offset));
    if (table != tables.end() && table->second == 0) table->second = rdata.address + offset + 4;
  }

  std::vector<VTableRecord> records;
  for (u32 locator : locators) {
    const u32 table = tables[locator];
    if (table == 0) {
      QEL_LOG_TRACE(log::codegen, "VTableScanner: COL at 0x{:08X} has no referencing vtable",
                    locator);
      continue;
    }
    std::vector<u32> slots = ReadSlots(view_, rdata, table);
    if (slots.empty()) {
      QEL_LOG_TRACE(log::codegen, "VTableScanner: vtable at 0x{:08X} has no valid slots", table);
      continue;
    }
    std::string name = ClassName(DecoratedName(view_, locator));
    QEL_LOG_DEBUG(log::codegen, "VTableScanner: vtable at 0x{:08X} ({}) has {} slots", table, name,
                  slots.size());
    records.push_back({table, locator, std::move(name), std::move(slots)});
  }
  return records;
}

}  // namespace qel::codegen
