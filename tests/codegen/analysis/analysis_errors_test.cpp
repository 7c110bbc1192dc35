/*
 * Checks the text that analysis errors and single errors produce. A report goes to the log, so the
 * test captures it and compares whole lines; without errors nothing is logged.
 */
#include "codegen/analysis/analysis_errors.h"

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"
#include "codegen/error.h"

namespace qel::codegen {
namespace {

using enum AnalysisErrorKind;

TEST_CASE("Analysis errors are reported by kind") {
  AnalysisErrors errors;
  const test::CapturedLog log;
  errors.PrintReport();
  CHECK(log.Messages().empty());

  errors.add(UnimplementedInsn, 0x82010000, 0, "first");
  // Added second but reported first: kinds do not come in the order of arrival, though errors of
  // one kind do. A source address of 0, as in the other two, leaves out the "from" part.
  errors.add(UnresolvedCall, 0x82020000, 0x82010004, "call");
  errors.add(UnimplementedInsn, 0x82010008, 0, "second");
  errors.PrintReport();
  CHECK(errors.count(UnimplementedInsn) == 2);
  CHECK(log.Messages() == std::vector<std::string>{
                              "=== ANALYSIS ERRORS ===",
                              "UnresolvedCall (1):",
                              "  0x82020000 from 0x82010004: call",
                              "UnimplementedInsn (2):",
                              "  0x82010000: first",
                              "  0x82010008: second",
                              "Total: 3 errors",
                          });
}

TEST_CASE("An error shows its detail when it has one") {
  CHECK(Error{}.ToString() == "Success");
  CHECK(Error{8, "No manifest"}.ToString() == "No manifest");
  CHECK(Error{1, "Cannot load", -5}.ToString() == "Cannot load (code: -5)");
}

}  // namespace
}  // namespace qel::codegen
