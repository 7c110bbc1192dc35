#pragma once

#include <array>
#include <expected>
#include <filesystem>
#include <string>
#include <unordered_map>
#include <vector>

#include "codegen/error.h"

namespace qelvane::cli {

// A register's value before or after an annotated test. The texts are copied from the assembly file
// to C++ unchanged.
struct RegisterValue {
  std::string name;
  std::string value;
  std::array<std::string, 4> words{};  // Of a vector, instead of the value.

  bool is_vector() const { return name.starts_with('v'); }
  bool is_float() const { return value.contains('.'); }
};

struct MemoryValue {
  std::string address;
  std::vector<unsigned char> bytes;
};

struct MachineState {
  std::vector<RegisterValue> registers;
  std::vector<MemoryValue> memory;

  bool empty() const { return registers.empty() && memory.empty(); }
};

struct TestSpec {
  std::string label;
  std::string symbol;  // The C++ function to call.
  MachineState inputs;
  MachineState outputs;
};

// Reads the tests that comments in an assembly file describe:
//
//   test_add_1:
//     #_ REGISTER_IN r4 1
//     #_ MEMORY_IN 20000 12 34 56 78
//     add 3, 4, 5
//     blr
//     #_ REGISTER_OUT r3 3
//
// The value of a register is a C++ number; that of a vector register is [1, 2, 3, 4], four words in
// hexadecimal. Fields are separated by one space. Comments between the instructions would end them,
// and a blank line after the results ends the test. `functions` names the C++ function of each
// label; other labels are no tests. A directive that cannot be used is an error, for the test would
// pass without it.
std::expected<std::vector<TestSpec>, qel::Error> ParseTestSpecs(
    const std::filesystem::path& path,
    const std::unordered_map<std::string, std::string>& functions);

}  // namespace qelvane::cli
