/*
 * Builds title data in memory: StringTable packs texts into the data of one entry, and WriteXdbf
 * lays out the header, the entry table and the contents of a list of entries. Numbers are written
 * big-endian.
 */
#pragma once

#include <qel/system/util/xdbf.h>

#include <string>
#include <vector>

#include "mkxex/bytes.h"

namespace qel::test {

using mkxex::Bytes;

struct XdbfEntry {
  system::util::XdbfSection section;
  u64 id;
  Bytes data;
};

inline void AppendText(Bytes& bytes, std::string_view text) {
  mkxex::Append(bytes, {reinterpret_cast<const u8*>(text.data()), text.size()});
}

// Title data of these entries. One slot of the table stays free.
inline Bytes WriteXdbf(const std::vector<XdbfEntry>& entries) {
  Bytes file;
  AppendText(file, "XDBF");
  for (const u32 word : {0u, u32(entries.size()) + 1, u32(entries.size()), 2u, 0u}) {
    mkxex::AppendRecord(file, be_u32(word));
  }
  Bytes content;
  for (const XdbfEntry& entry : entries) {
    mkxex::AppendRecord(file, be_u16(u16(entry.section)));
    mkxex::AppendRecord(file, be_u64(entry.id));
    // Offsets count from the start of the contents, not of the file: data of 3 bytes and then of 1
    // byte get 0 and 3.
    mkxex::AppendRecord(file, be_u32(content.size()));
    mkxex::AppendRecord(file, be_u32(entry.data.size()));
    mkxex::Append(content, entry.data);
  }
  // The free slot takes 2 + 8 + 4 + 4 = 18 bytes, and the two free records that the header counts
  // take 8 each.
  file.resize(file.size() + 18 + 2 * 8);
  mkxex::Append(file, content);
  return file;
}

struct XdbfString {
  u16 id;
  std::string text;
};

inline XdbfEntry StringTable(system::XLanguage language, const std::vector<XdbfString>& strings) {
  Bytes table(12);
  mkxex::AppendRecord(table, be_u16(strings.size()));
  for (const auto& [id, text] : strings) {
    mkxex::AppendRecord(table, be_u16(id));
    mkxex::AppendRecord(table, be_u16(text.size()));
    AppendText(table, text);
  }
  return {system::util::XdbfSection::kStringTable, u64(language), table};
}

}  // namespace qel::test
