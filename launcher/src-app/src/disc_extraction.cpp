/*
 * Copies the files of an XDVDFS disc image into a destination folder. The file list is read first,
 * to learn the total size for progress, and then each file is copied through one shared buffer
 * into a temporary file that is committed when complete. An error ends the run by exception, with
 * a prefix that says whether reading or writing failed.
 */
#include "disc_extraction.h"

#include <algorithm>
#include <vector>

#include "error.h"
#include "game_destination.h"
#include "xdvdfs.h"

namespace orrun {
namespace {

// Progress is reported once per chunk. The buffer is smaller so that it stays in the processor's
// cache between the read and the write, which is much faster.
constexpr std::size_t kChunkSize = 8 << 20;
constexpr std::size_t kBufferSize = 128 << 10;
// extract tests for exact multiples of the chunk size, which `copied` would step over if the
// buffer did not divide it evenly.
static_assert(kChunkSize % kBufferSize == 0);

class DiscExtractor {
 public:
  DiscExtractor(File image, const fs::path& destination, const ExtractProgress& progress)
      : image_(std::move(image)),
        volume_(find_xdvdfs_volume(image_)),
        destination_(destination),
        progress_(progress) {}

  std::size_t run() {
    const std::vector<DiscEntry> entries = list_disc_files(image_, volume_);
    for (const DiscEntry& entry : entries) total_ += entry.size;
    // Callers divide by the total, which would be 0 for a disc with no files or only empty ones.
    total_ = std::max<std::uint64_t>(total_, 1);
    for (const DiscEntry& entry : entries) extract(entry);
    destination_.finish();
    return entries.size();
  }

 private:
  void extract(const DiscEntry& entry) {
    const fs::path target = destination_.locate(safe_disc_path(destination_.folder(), entry.path));
    const fs::path parent = target.parent_path();
    const std::string read_failure = "Could not read " + entry.path + " from the disc: ";
    const std::string write_failure = "Could not write " + target.string() + ": ";

    with_error_prefix("Could not create " + parent.string() + ": ",
                      [&] { create_folders(parent); });
    image_.seek(volume_.offset_of(entry.sector));
    // Writing in place would let a cut-off image or a full disk damage a game that is installed.
    PendingFile pending(destination_.path_for_writing(target));
    File out = with_error_prefix(write_failure, [&] { return File::create(pending.temporary()); });
    std::size_t copied = 0;
    // The body runs at least once, so an empty file is created and reported too. A file of 20 MiB
    // is reported at 8, 16 and 20 MiB.
    do {
      const std::span piece(buffer_.data(), std::min(entry.size - copied, kBufferSize));
      with_error_prefix(read_failure, [&] { image_.read_exactly(piece); });
      with_error_prefix(write_failure, [&] { out.write_all({piece.data(), piece.size()}); });
      copied += piece.size();
      done_ += piece.size();
      if (copied % kChunkSize == 0 || copied == entry.size) progress_(done_, total_, entry.path);
    } while (copied < entry.size);
    with_error_prefix(write_failure, [&] {
      // Closing comes first, so that a write error which shows only then prevents the commit.
      out.close();
      pending.commit();
    });
  }

  // The order of the members matters: volume_ is found by reading image_, which must be
  // initialized before it.
  File image_;
  const XdvdfsVolume volume_;
  GameDestination destination_;
  // Only a reference, so the caller's callback has to outlive the extractor.
  const ExtractProgress& progress_;
  std::vector<char> buffer_ = std::vector<char>(kBufferSize);
  std::uint64_t done_ = 0;
  std::uint64_t total_ = 0;
};

}  // namespace

std::size_t extract_disc(const fs::path& image_path, const fs::path& destination,
                         const ExtractProgress& progress) {
  File image =
      with_error_prefix("Could not open the disc image: ", [&] { return File::open(image_path); });
  return DiscExtractor(std::move(image), destination, progress).run();
}

}  // namespace orrun
