#include "settings/config/language.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(Language, IsThatOfTheWriter) {
  using enum Language;
  const std::pair<std::string_view, Language> cases[] = {
      {"修复登录页面的 bug", simplified_chinese},
      {"修復登入頁面的 bug", traditional_chinese},
      {"中文", simplified_chinese},
      {"Translate 你好 into English", english},
      {"登録画面を直す", english},
      {"Größe", english}};
  for (const auto& [text, language] : cases) EXPECT_EQ(language_of(text), language) << text;
}

}  // namespace
}  // namespace brask
