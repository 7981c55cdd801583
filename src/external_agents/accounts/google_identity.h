// Whom a login of Antigravity's agent belongs to, as far as its file tells. Nothing is checked: the
// agent itself has got it from Google.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

struct GoogleIdentity {
  std::optional<std::string> email = {};
  std::optional<std::string> display_name = {};

  bool operator==(const GoogleIdentity&) const = default;
};

// Neither blank nor with white space or control characters in it. The text has to be valid.
bool is_one_word(std::string_view text);

// Nothing when the bytes are no stored login.
std::optional<GoogleIdentity> read_google_identity(std::string_view login);

}  // namespace brask
