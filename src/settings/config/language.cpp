#include "settings/config/language.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace {

std::atomic<Language> chosen = Language::simplified_chinese;

}  // namespace

std::optional<Language> language_named(std::string_view code) {
  using enum Language;
  constexpr std::pair<std::string_view, Language> kCodes[] = {
      {"zh", simplified_chinese},
      {"zh-cn", simplified_chinese},
      {"zh-hans", simplified_chinese},
      {"en", english},
      {"en-us", english},
      {"zh-tw", traditional_chinese},
      {"zh-hk", traditional_chinese},
      {"zh-mo", traditional_chinese},
      {"zh-hant", traditional_chinese},
  };
  std::string wanted = to_lower(trim(code));
  std::ranges::replace(wanted, '_', '-');
  const auto* const found =
      std::ranges::find(kCodes, wanted, [](const auto& it) { return it.first; });
  return found == std::end(kCodes) ? std::nullopt : std::optional(found->second);
}

Language chosen_language(const std::optional<std::string>& code) {
  if (!code) return Language::simplified_chinese;
  const bool is_chinese = to_lower(trim(*code)).starts_with("zh");
  return language_named(*code).value_or(is_chinese ? Language::simplified_chinese
                                                   : Language::english);
}

Language user_language() { return chosen; }
void set_user_language(Language language) { chosen = language; }

}  // namespace brask
