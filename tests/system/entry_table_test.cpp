/*
 * Checks that an entry stays hidden until its creator marks it ready, and that a second request
 * then gets the same one.
 */
#include <qel/system/entry_table.h>

#include <catch2/catch_test_macros.hpp>
#include <future>

namespace {

using namespace qel::runtime;
using Status = Entry_t::Status;

TEST_CASE("an entry is completed by its creator, and found only then") {
  EntryTable table;
  Entry_t* entry;
  REQUIRE(table.GetOrCreate(0x1000, &entry) == Status::kNew);
  entry->end_address = 0x1010;
  CHECK_FALSE(table.Get(0x1000));
  CHECK(table.FindWithAddress(0x1000).empty());

  Entry_t* same = nullptr;
  // Whether this starts before or after the status is set, it must return the finished entry.
  auto second = std::async(std::launch::async, [&] { return table.GetOrCreate(0x1000, &same); });
  entry->status = Status::kReady;
  CHECK(second.get() == Status::kReady);
  CHECK(same == entry);
  CHECK(table.Get(0x1000) == entry);
  // The end address itself belongs to the entry.
  CHECK(table.FindWithAddress(0x1010).size() == 1);
  CHECK(table.FindWithAddress(0x1014).empty());
}

}  // namespace
