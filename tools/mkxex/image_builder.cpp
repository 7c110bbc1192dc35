/*
 * Builds a program image in which file offsets equal offsets in memory. Place grows one byte
 * vector as needed and notes a header for the section, and Append does the same at the next free
 * page. Finish pads the image, then writes the program header and the section headers into the
 * space that the constructor reserved at the front. It gives the bytes away, so it is the last
 * call.
 */
#include "image_builder.h"

#include <fmt/format.h>
#include <qel/bits.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace qel::mkxex {
namespace {

using namespace runtime;

constexpr u32 kPageSize = 0x1000;
// The console has large pages for images below this address.
constexpr u32 kSmallPageImages = 0x90000000;
constexpr u32 kLargePageSize = 0x10000;
// Constant, so that equal sources produce equal images.
constexpr u32 kTimeStamp = 1704067200;  // 2024-01-01

}  // namespace

void ImageBuilder::Place(std::string_view name, u32 address, std::span<const u8> data, u32 size,
                         u32 characteristics) {
  const u32 offset = address - base_;
  // A section may not reach into the header, which Finish writes later. The sum is made in 64 bits
  // because offset + size could wrap in 32 and pass the limit of 256 MB.
  if (address < base_ || offset < kHeaderSize || offset + u64{size} > 0x10000000) {
    throw std::runtime_error(
        fmt::format("section {} at {:08X} lies outside the image", name, address));
  }
  // The image never shrinks here, so sections may come in any order of address. data must not be
  // longer than size, as the copy below relies on it.
  image_.resize(std::max<std::size_t>(image_.size(), offset + size));
  std::ranges::copy(data, image_.begin() + offset);

  pe_section_header section{};
  // Longer names are cut to the field, and a name that fills it has no terminator.
  std::memcpy(section.name, name.data(), std::min(name.size(), sizeof(section.name)));
  section.virtual_size = section.file_size = size;
  section.address = section.file_offset = offset;
  section.characteristics = characteristics;
  sections_.push_back(section);
}

u32 ImageBuilder::next_address() const { return base_ + round_up(image_.size(), kPageSize); }

u32 ImageBuilder::Append(std::string_view name, std::span<const u8> data) {
  // With 0x5234 bytes in the image, the new section begins at base + 0x6000.
  const u32 address = next_address();
  Place(name, address, data, data.size(), pe_section_header::kData | pe_section_header::kRead);
  return address;
}

std::vector<u8> ImageBuilder::Finish(u32 entry_point, u32 function_table,
                                     u32 function_table_size) && {
  // Comes before the header is filled in, because image_size must include the padding. At base
  // 0x82000000, 0x5234 bytes grow to 0x10000.
  image_.resize(round_up(image_.size(), base_ < kSmallPageImages ? kLargePageSize : kPageSize));

  struct {
    pe_dos_header dos;
    pe_file_header file;
    pe_optional_header optional;
  } header{};
  header.dos.magic = pe_dos_header::kMagic;
  header.dos.new_header_offset = sizeof(header.dos);
  header.file.signature = pe_file_header::kSignature;
  header.file.machine = pe_file_header::kMachine;
  header.file.section_count = sections_.size();
  header.file.time_stamp = kTimeStamp;
  header.file.optional_header_size = sizeof(header.optional);
  header.optional.magic = pe_optional_header::kMagic;
  header.optional.entry_point = entry_point - base_;
  header.optional.image_base = base_;
  header.optional.section_alignment = header.optional.file_alignment = kPageSize;
  header.optional.image_size = image_.size();
  header.optional.headers_size = kHeaderSize;
  header.optional.directory_count = std::size(header.optional.directories);
  header.optional.directories[pe_optional_header::kExceptionDirectory] = {function_table - base_,
                                                                          function_table_size};

  const std::size_t sections_size = sections_.size() * sizeof(pe_section_header);
  // Section headers share the 4 KB with the program header. More of them would overwrite the first
  // section.
  if (sizeof(header) + sections_size > kHeaderSize) throw std::runtime_error("too many sections");
  std::memcpy(image_.data(), &header, sizeof(header));
  std::memcpy(image_.data() + sizeof(header), sections_.data(), sections_size);
  return std::move(image_);
}

}  // namespace qel::mkxex
