#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct pcre2_real_code_8;

namespace orrun {

// A JIT-compiled regular expression over bytes, with up to three capture groups. Thread-safe.
class Pattern {
 public:
  struct Match {
    std::array<std::string_view, 4> groups;  // 0 is the whole match
    std::string_view rest;                   // the text after it
  };

  explicit Pattern(const std::string& expression);

  std::optional<Match> search(std::string_view text) const;

 private:
  std::unique_ptr<pcre2_real_code_8, void (*)(pcre2_real_code_8*)> code_;
};

}  // namespace orrun
