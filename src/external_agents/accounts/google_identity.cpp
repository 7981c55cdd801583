#include "external_agents/accounts/google_identity.h"

#include "base/crypto/encoding.h"
#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

std::optional<std::string> email(const Json& value) {
  const auto text = value.text();
  if (!text || text->size() > 254 || !is_one_word(*text)) return std::nullopt;
  const std::size_t at = text->find('@');
  if (at == 0 || at == text->npos) return std::nullopt;
  const std::string_view host = text->substr(at + 1);
  if (host.find('@') != host.npos || host.find('.') == host.npos) return std::nullopt;
  return std::string(*text);
}

std::optional<std::string> display_name(const Json& value) {
  const auto text = value.text();
  if (!text || text->empty() || text->size() > 256 || has_control_character(*text)) {
    return std::nullopt;
  }
  return std::string(*text);
}

// What Google says of the user, in the middle of a signed token.
Json claims_in(std::string_view token) {
  const std::size_t first = token.find('.');
  const std::size_t last = token.rfind('.');
  if (first == 0 || first == token.npos || last == first || last + 1 == token.size()) return {};
  const auto bytes = from_base64url(token.substr(first + 1, last - first - 1));
  if (!bytes) return {};
  const Json claims = json_or_null(*bytes);
  const Json& issuer = claims["iss"];
  const bool is_google = issuer == "accounts.google.com" || issuer == "https://accounts.google.com";
  return is_google && !is_blank(claims["sub"].text().value_or("")) ? claims : Json();
}

// The agent keeps it as it is, or in a form of its library for key rings.
std::optional<std::string> unwrapped(std::string_view login) {
  constexpr std::string_view kBase64 = "go-keyring-base64:";
  constexpr std::string_view kHex = "go-keyring-encoded:";
  if (login.starts_with(kBase64)) return from_base64(login.substr(kBase64.size()));
  if (login.starts_with(kHex)) return from_hex(login.substr(kHex.size()));
  return std::string(login);
}

}  // namespace

bool is_one_word(std::string_view text) {
  return !text.empty() && !has_control_character(text) && text.find(' ') == text.npos &&
         one_line(text) == text;
}

std::optional<GoogleIdentity> read_google_identity(std::string_view login) {
  constexpr std::size_t kLargest = 64 * 1024;
  if (login.size() > kLargest || !is_utf8(login)) return std::nullopt;
  const auto text = unwrapped(trim(login));
  if (!text) return std::nullopt;
  const Json all = json_or_null(*text);
  if (!all.object()) return std::nullopt;
  const Json& own = all["id_token"];
  const Json claims =
      claims_in((own.is_null() ? all["token"]["id_token"] : own).text().value_or(""));
  GoogleIdentity found;
  if (claims["email_verified"] == true) found.email = email(claims["email"]);
  if (!found.email) found.email = email(all["id_token_email"]);
  if (!found.email) found.email = email(all["email"]);
  found.display_name = display_name(claims["name"]);
  if (!found.display_name)
    found.display_name = display_name(first_member(all, {"display_name", "name"}));
  return found;
}

}  // namespace brask
