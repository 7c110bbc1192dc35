/*
 * Serves read-only files whose bytes are spread over the host files of a package, and converts
 * packed time stamps. A BlockList is filled through Add in file order and handed to an entry,
 * which checks it against the host files on construction. Opening the entry makes a file object
 * whose reads are cut to the entry's size and go through the entry to BlockList::Read.
 */
#include "filesystem/devices/package_entry.h"

#include <qel/chrono/clock.h>
#include <qel/filesystem/device.h>
#include <qel/filesystem/file.h>

#include <algorithm>
#include <chrono>
#include <utility>

namespace qel::filesystem {

namespace {

class StfsContainerFile final : public File {
 public:
  StfsContainerFile(u32 desired_access, StfsContainerEntry* entry)
      : File(desired_access, entry), entry_(entry) {}

  X_STATUS ReadSync(std::span<u8> buffer, u64 byte_offset, u64* out_bytes_read) override {
    *out_bytes_read = 0;
    // Also keeps the subtraction below from wrapping around.
    if (byte_offset >= entry_->size()) return status::kEndOfFile;
    if (buffer.empty()) return status::kSuccess;
    buffer = buffer.first(std::min<u64>(buffer.size(), entry_->size() - byte_offset));
    *out_bytes_read = entry_->Read(byte_offset, buffer);
    // A short read still succeeds; only one that yields nothing counts as the end of the file.
    return *out_bytes_read ? status::kSuccess : status::kEndOfFile;
  }
  X_STATUS WriteSync(std::span<const u8>, u64, u64*) override { return status::kAccessDenied; }
  X_STATUS SetLength(u64) override { return status::kAccessDenied; }

 private:
  const StfsContainerEntry* const entry_;
};

}  // namespace

void BlockList::Add(u64 fragment, u64 offset, u64 length) {
  if (!records_.empty()) {
    Record& last = records_.back();
    if (last.fragment == fragment && last.offset + last.length == offset) {
      last.length += length;
      return;
    }
  }
  // Starting at the current size keeps the records gapless and sorted by start, which the binary
  // search in Read needs.
  records_.push_back({size(), fragment, offset, length});
}

bool BlockList::IsComplete(const PackageFiles& files, u64 size) const {
  return this->size() >= size && std::ranges::all_of(records_, [&](const Record& record) {
           return record.offset + record.length <= files.size(record.fragment);
         });
}

std::size_t BlockList::Read(const PackageFiles& files, u64 offset, std::span<u8> buffer) const {
  // Finds the last record that starts at or before the offset: with starts 0 and 0x3000, offset
  // 0x3800 leads to the second and skips 0x800 bytes there.
  auto record = std::ranges::upper_bound(records_, offset, {}, &Record::start);
  if (record != records_.begin()) --record;
  std::size_t done = 0;
  for (; record != records_.end() && done < buffer.size(); ++record) {
    const u64 skipped = offset + done - record->start;
    if (skipped >= record->length) break;
    const u64 wanted = std::min<u64>(buffer.size() - done, record->length - skipped);
    const std::size_t count =
        files.Read(record->fragment, record->offset + skipped, buffer.subspan(done, wanted));
    done += count;
    // A shortfall ends the read, so the returned count covers an unbroken run from the offset.
    if (count < wanted) break;
  }
  return done;
}

StfsContainerEntry::StfsContainerEntry(Device* device, Entry* parent, const EntryInfo& info,
                                       const PackageFiles* files, BlockList blocks)
    : ImageEntry(device, parent, info), files_(files), blocks_(std::move(blocks)) {
  // A folder's record may have a size, too, but it has no data.
  if (!is_directory() && !blocks_.IsComplete(*files, info.size)) device->MarkDamaged();
}

X_STATUS StfsContainerEntry::Open(u32 desired_access, File** out_file) {
  *out_file = new StfsContainerFile(desired_access, this);
  return status::kSuccess;
}

u64 decode_fat_timestamp(u32 date, u32 time) {
  using namespace std::chrono;
  // Months and days that do not exist count on into the next or back into the last ones.
  const year_month first =
      year{1980} / January + years{date >> 9 & 0x7F} + months{(date >> 5 & 0xF)} - months{1};
  // Seconds are stored halved. A date and time of 0 give midnight on 30 November 1979.
  const sys_seconds moment = sys_days{first / 1} + days{date & 0x1F} - days{1} +
                             hours{time >> 11 & 0x1F} + minutes{time >> 5 & 0x3F} +
                             seconds{(time & 0x1F) * 2};
  return qel::chrono::kUnixEpoch + moment.time_since_epoch().count() * 10'000'000ull;
}

}  // namespace qel::filesystem
