/*
 * Renders the codegen/pch_h template with every configuration flag off and a small fixed memory
 * layout, and prints the text to standard output.
 */
#include <fmt/format.h>

#include <nlohmann/json.hpp>

#include "codegen/templates/template_registry.h"

// Prints the header that every generated source includes, for a module of no more than its layout.
int main() {
  const nlohmann::json flags{{"skip_lr", false},
                             {"ctr_as_local", false},
                             {"xer_as_local", false},
                             {"reserved_as_local", false},
                             {"skip_msr", false},
                             {"cr_as_local", false},
                             {"non_argument_as_local", false},
                             {"non_volatile_as_local", false}};
  // JSON has no hexadecimal numbers, so the addresses and sizes are passed as text. The code range
  // lies inside the image: it runs from 0x82010000 to 0x82011000, and the image ends at
  // 0x82020000.
  fmt::print("{}", qel::codegen::TemplateRegistry().render("codegen/pch_h",
                                                           {{"config_flags", flags},
                                                            {"image_base", "0x82000000"},
                                                            {"image_size", "0x20000"},
                                                            {"code_base", "0x82010000"},
                                                            {"code_size", "0x1000"},
                                                            {"thunk_reserve_size", "0x10000"},
                                                            {"qelcrt_heap", 0}}));
}
