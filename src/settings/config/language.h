// Language: those that the application comes in. What the daemon says to the user it says in the
// one that he has chosen.
//
//   constexpr Wording kDone = {"Done", "完成", "完成"};
//   kDone.in();
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

enum class Language { simplified_chinese, english, traditional_chinese };

// What a code such as "ZH_hant" stands for. Nothing for languages that the application lacks.
std::optional<Language> language_named(std::string_view code);

// English, where there is nothing in the language that is set; Chinese, where none is.
Language chosen_language(const std::optional<std::string>& code);

// What a text is written in. English stands for all that isn't Chinese, even if it names something
// in Chinese.
Language language_of(std::string_view text);

// What holds now, as chosen_language() has it. Whoever reads the settings sets it.
Language user_language();
void set_user_language(Language language);

struct Wording {
  const char *english, *simplified, *traditional;

  const char* in(Language language = user_language()) const {
    if (language == Language::english) return english;
    return language == Language::simplified_chinese ? simplified : traditional;
  }
};

}  // namespace brask
