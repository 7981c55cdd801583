#include "settings/ssh_connection_id.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

#include "base/text/letters.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr auto kNone = std::string_view::npos;

bool is_digits(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, is_digit);
}

// Nothing for a "%" without two digits, or for what is no UTF-8.
std::optional<std::string> percent_decode(std::string_view text) {
  std::string decoded;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '%') {
      decoded += text[i];
      continue;
    }
    const auto digits = text.substr(i + 1, 2);
    std::uint8_t byte = 0;
    const char* end = digits.data() + digits.size();
    if (digits.size() != 2 || std::from_chars(digits.data(), end, byte, 16).ptr != end) {
      return std::nullopt;
    }
    decoded += static_cast<char>(byte);
    i += 2;
  }
  if (!is_utf8(decoded)) return std::nullopt;
  return decoded;
}

// Where the "@" of a plain id is.
std::size_t at_sign(std::string_view id) { return id.starts_with("ssh-") ? id.find('@') : kNone; }

std::optional<std::string> port_scope(std::string_view plain_id) {
  const auto hash = plain_id.find('#', at_sign(plain_id));
  if (hash == kNone) return std::nullopt;
  const auto behind = plain_id.substr(hash + 1);
  const auto scope = behind.substr(0, behind.find('-'));

  const auto tilde = scope.find('~');
  const auto port = scope.substr(0, tilde);
  if (!is_digits(port) || !parse_number<std::uint16_t>(port)) return std::nullopt;
  if (tilde != kNone && !is_digits(scope.substr(tilde + 1))) return std::nullopt;
  return std::string(scope);
}

}  // namespace

std::optional<std::string> ssh_connection_id_port_scope(std::string_view id) {
  constexpr std::string_view kWrapped = "workspace-host-";
  id = trim(id);
  if (!id.starts_with(kWrapped)) return port_scope(id);
  const auto plain_id = percent_decode(id.substr(kWrapped.size()));
  return plain_id ? port_scope(*plain_id) : std::nullopt;
}

std::string ssh_workspace_identity_host(std::string_view host,
                                        std::optional<std::string_view> connection_id) {
  const auto scope = connection_id ? ssh_connection_id_port_scope(*connection_id) : std::nullopt;
  return scope ? std::string(trim(host)) + '#' + *scope : std::string(host);
}

}  // namespace brask
