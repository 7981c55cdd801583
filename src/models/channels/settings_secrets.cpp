/*
 * Collects the values in parsed settings that must not be shown. It walks through each document
 * and goes by names: those of members, of command-line flags, and of variables set inside a text.
 * The result is ordered for masking, with the longest first.
 */
#include "models/channels/settings_secrets.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "settings/config/redaction.h"

namespace brask {

namespace {

constexpr std::string_view kCapitals = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";

// Any header may carry a credential, so all of them count, whatever they are called. Key bindings
// don't, despite the "key" in their name.
bool names_a_secret(std::string_view name) {
  const std::string lower = to_lower(name);
  return (is_sensitive_config_key(name) && !contains_any(lower, {"keybind"})) ||
         contains_any(lower, {"header"});
}

class Secrets {
 public:
  // `name` is what the value is called.
  void look_at(const Json& value, std::string_view name, bool is_secret) {
    if (const JsonObject* members = value.object()) {
      for (const auto& [member, inner] : *members) {
        // Once a name is secret, all that lies below it is too, however harmless the inner names
        // are.
        look_at(inner, member, is_secret || names_a_secret(member));
      }
    } else if (const JsonArray* items = value.array()) {
      bool is_named = false;  // by the argument before
      for (const Json& item : *items) {
        const std::string_view text = item.text().value_or("");
        const std::size_t equals = text.find('=');
        // "--api-key=x" holds its secret itself, while "--token" makes the next item one. The flag
        // stays readable in both cases.
        const bool names = text.starts_with('-') && names_a_secret(text.substr(0, equals));
        if (names && equals != text.npos) add(text.substr(equals + 1));
        look_at(item, name, (is_secret || is_named) && !names);
        is_named = names && equals == text.npos;
      }
    } else if (const auto text = value.text()) {
      // Some settings only say which variable holds the secret.
      const bool is_variable =
          contains_any(to_lower(name), {"env"}) && text->find_first_not_of(kCapitals) == text->npos;
      if (is_secret && !is_variable) add(*text);
      look_for_variables(*text);
    }
  }

  std::vector<std::string> found;

 private:
  // "0123" of "docker run -e SERVICE_TOKEN=0123 image".
  void look_for_variables(std::string_view text) {
    constexpr std::string_view kSpace = " \t\r\n";
    std::size_t equals = text.find('=');
    for (; equals != text.npos; equals = text.find('=', equals + 1)) {
      // With no space before it, npos + 1 wraps to 0, the start of the text. In "-e
      // SERVICE_TOKEN=0123 image" the name starts at 3.
      const std::size_t start = text.find_last_of(kSpace, equals) + 1;
      if (!names_a_secret(text.substr(start, equals - start))) continue;
      const std::string_view value = text.substr(equals + 1);
      if (value.starts_with('"') || value.starts_with('\'')) {
        // Without a closing quote, the rest of the text is taken.
        add(value.substr(1, value.find(value.front(), 1) - 1));
      } else {
        // Where no word stands before it, it may be an argument by itself, with spaces in it.
        add(start == 0 ? value : value.substr(0, value.find_first_of(kSpace)));
      }
    }
  }

  void add(std::string_view text) {
    // Masking such common words would blot out harmless text all over the settings.
    if (!text.empty() && text != "true" && text != "false") found.emplace_back(text);
  }
};

}  // namespace

std::vector<std::string> secrets_in(const std::vector<Json>& settings) {
  Secrets secrets;
  for (const Json& document : settings) secrets.look_at(document, "", false);
  // A secret may contain a shorter one, which would leave its remainder readable if it were masked
  // first.
  std::ranges::stable_sort(secrets.found, std::ranges::greater(), &std::string::size);
  return std::move(secrets.found);
}

}  // namespace brask
