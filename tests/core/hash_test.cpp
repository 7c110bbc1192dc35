/*
 * Compares the hash of a file with the hash of the same bytes in memory, at sizes around 262144
 * bytes, and expects an empty string when reading fails.
 */
#include <qel/hash.h>

#include <catch2/catch_test_macros.hpp>

#include "temp_dir.h"

namespace {

TEST_CASE("a file hashes like its bytes, whatever the block boundary") {
  qel::test::TempDir dir;
  for (std::size_t size :
       {std::size_t{0}, std::size_t{3}, std::size_t{262144}, std::size_t{262145}}) {
    const std::string bytes(size, 'x');
    CHECK(qel::hash_file(dir.Write("file", bytes)) == qel::hash_bytes(bytes));
  }
  CHECK(qel::hash_bytes("") == "99aa06d3014798d86001c324468d497f");
}

TEST_CASE("a file that cannot be read has no hash") {
  qel::test::TempDir dir;
  CHECK(qel::hash_file(dir.path() / "missing").empty());
  // Linux lets a folder be opened for reading, but not read like a file.
  CHECK(qel::hash_file(dir.path()).empty());
}

}  // namespace
