#pragma once

#include <string>
#include <vector>

#include "virtual_display.h"

namespace orrun::test {

// A WebDriver session with a WebKitGTK program, which it starts on the display. Elements are named
// by CSS selectors. A request that fails throws.
class WebDriver {
 public:
  WebDriver(const qel::test::VirtualDisplay& display, const std::string& program,
            const std::vector<std::string>& environment);
  // Closes the program's window.
  ~WebDriver();

  // The rendered text; empty for a hidden or missing element.
  std::string Text(const std::string& selector) const;
  void Click(const std::string& selector) const;
  // Runs the body of a JavaScript function in the page, and returns its result as JSON.
  std::string Evaluate(const std::string& script) const;

 private:
  std::unique_ptr<qel::test::Process> driver_;
  std::string session_;  // its address
};

}  // namespace orrun::test
