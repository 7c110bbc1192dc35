#pragma once

#include <qel/system/xam/content_data.h>

#include <filesystem>
#include <mutex>
#include <optional>
#include <vector>

namespace qel::system::xam {

// While a package and its old version change places, its folder or its header is missing on the
// disk for moments. Whoever looks for packages finds those here, and need not wait for the disk.
// Any thread may use it.
class PackageMoves {
 public:
  struct Package {
    std::filesystem::path path;
    // As it was before. Nothing if the package had none of its own.
    std::optional<XCONTENT_AGGREGATE_DATA> header;
  };

  // Spans the move of a package that exists before and after it.
  class Move {
   public:
    Move(PackageMoves& moves, const std::filesystem::path& package);
    ~Move();
    Move(const Move&) = delete;

   private:
    friend class PackageMoves;

    PackageMoves& moves_;
    const Package package_;
  };

  // Spans a look at the disk.
  class Look {
   public:
    explicit Look(PackageMoves& moves);
    ~Look();
    Look(const Look&) = delete;

    // Every package that was moving at any time of the look so far, the first move first.
    std::vector<Package> packages() const;

   private:
    friend class PackageMoves;

    PackageMoves& moves_;
    std::vector<Package> packages_;
  };

 private:
  std::mutex mutex_;  // guards everything below, and what the looks have found
  std::vector<const Move*> running_;
  std::vector<Look*> looks_;
};

}  // namespace qel::system::xam
