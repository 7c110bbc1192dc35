/*
 * Keeps the running moves and the open looks under one mutex: a new move adds its package to each
 * open look, and a new look starts with the packages of the running moves.
 */
#include "system/xam/package_moves.h"

#include "system/xam/package_files.h"

namespace qel::system::xam {

PackageMoves::Move::Move(PackageMoves& moves, const std::filesystem::path& package)
    : moves_(moves), package_{package, ReadOwnHeader(FindHeader(package), package)} {
  // The header has already been read, so no thread waits here for the disk.
  const std::lock_guard lock(moves_.mutex_);
  moves_.running_.push_back(this);
  for (Look* const look : moves_.looks_) look->packages_.push_back(package_);
}

PackageMoves::Move::~Move() {
  const std::lock_guard lock(moves_.mutex_);
  std::erase(moves_.running_, this);
}

PackageMoves::Look::Look(PackageMoves& moves) : moves_(moves) {
  const std::lock_guard lock(moves_.mutex_);
  for (const Move* const move : moves_.running_) packages_.push_back(move->package_);
  moves_.looks_.push_back(this);
}

PackageMoves::Look::~Look() {
  const std::lock_guard lock(moves_.mutex_);
  std::erase(moves_.looks_, this);
}

std::vector<PackageMoves::Package> PackageMoves::Look::packages() const {
  const std::lock_guard lock(moves_.mutex_);
  return packages_;
}

}  // namespace qel::system::xam
