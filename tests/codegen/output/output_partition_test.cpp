/*
 * Checks how functions are divided among output files so that they stay where they are from run to
 * run. Assign takes the functions' sizes and a limit, returns the indices for each file and
 * records the choice by address. Serialize and Load carry that record to the next run.
 */
#include "codegen/output/output_partition.h"

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"
#include "temp_dir.h"

namespace qel::codegen {
namespace {

using Files = std::vector<std::vector<std::size_t>>;
constexpr u32 kBase = 0x82000000;

// Addresses come from the position in the list, so the others keep theirs when one is erased
// later.
std::vector<SizedFunction> Functions(std::initializer_list<u64> sizes) {
  std::vector<SizedFunction> functions;
  for (const u64 size : sizes) {
    functions.push_back({static_cast<u32>(kBase + functions.size() * 4), size});
  }
  return functions;
}

TEST_CASE("functions are spread evenly, and keep their files from run to run") {
  OutputPartition partition;
  // The total of 2500 needs three files. Going by the least filled file, 900, 400 and 300 open the
  // three, 500 joins the 300 and the last 400 joins the other 400.
  CHECK(partition.Assign(Functions({900, 400, 300, 500, 400}), 1000) == Files{{0}, {1, 4}, {2, 3}});

  const test::TempDir dir;
  partition = OutputPartition::Load(dir.Write("partition.json", partition.Serialize()));
  // The second function is gone, the others have grown, and there is a new one at the end.
  std::vector<SizedFunction> functions = Functions({9000, 0, 3000, 5000, 4000, 10});
  functions.erase(functions.begin() + 1);
  // Indices have moved up, but addresses still find their files. The new function joins the 4000,
  // as the other files have 9000 and 8000.
  CHECK(partition.Assign(functions, 1000) == Files{{0}, {3, 4}, {1, 2}});
  CHECK_FALSE(partition.assignments.contains(kBase + 4));

  // The total is now 21010, which takes two files of 20000.
  CHECK(partition.Assign(functions, 20000).size() == 2);
  CHECK(partition.Assign(functions, 0) == Files{{0, 1, 2, 3, 4}});
  CHECK(OutputPartition().Assign({}, 1000) == Files{{}});
}

TEST_CASE("a partition is read as far as it makes sense") {
  // Keys are hexadecimal addresses of at most 32 bits without a prefix. Bad entries are dropped in
  // silence while the file count stays; another version is ignored in silence too.
  const struct {
    const char* text;
    u64 file_count;
    std::unordered_map<u32, u64> assignments;
    const char* warning;
  } cases[] = {
      {R"({"version": 2, "file_count": 3, "assignments": {"82000004": 2, "082000008": 1}})",
       3,
       {{kBase + 4, 2}, {kBase + 8, 1}},
       ""},
      {R"({"version": 2, "file_count": 3, "assignments":
           {"0x82000004": 1, "182000004": 1, "-1": 1, "": 1, "82000008": -1, "8200000C": 1.5}})",
       3,
       {},
       ""},
      // So many files would need more memory than there is.
      {R"({"version": 2, "file_count": 1152921504606846976, "assignments": {}})", 0, {}, ""},
      {R"({"version": 1, "file_count": 3})", 0, {}, ""},
      {R"({"version": "2", "file_count": 3})", 0, {}, ""},
      {R"([2])", 0, {}, "Ignoring malformed partition sidecar: "},
      {R"({"version": 2,)", 0, {}, "Ignoring malformed partition sidecar: "},
  };
  for (const auto& [text, file_count, assignments, warning] : cases) {
    INFO(text);
    const test::TempDir dir;
    const test::CapturedLog log;
    const OutputPartition partition = OutputPartition::Load(dir.Write("partition.json", text));
    CHECK(partition.file_count == file_count);
    CHECK(partition.assignments == assignments);
    REQUIRE(log.Messages().size() == (*warning ? 1 : 0));
    if (*warning) CHECK(log.Messages()[0].starts_with(warning));
  }
}

}  // namespace
}  // namespace qel::codegen
