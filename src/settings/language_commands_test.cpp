/*
 * Runs the language commands through a Router against one temporary store and compares each answer
 * as text. Afterwards it checks that Wording, which is given no store, follows the language that
 * was set.
 */
#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "settings/commands.h"
#include "settings/config/config_store.h"
#include "settings/config/language.h"

namespace brask {
namespace {

TEST(LanguageCommands, KnowThreeLanguagesByManyNames) {
  const TemporaryDirectory files;
  const EventBus events(64);
  ConfigStore store(files / "app.json");
  Router router;
  add_language_commands(router, store);
  const auto call = [&](const std::string& method, const std::string& params) {
    return answer_of(router, method, params, events);
  };

  // Each row is a method, its parameters and the expected answer; a failure is expected as its
  // bare message. The rows share the store, so their order matters: "en-US" in the fourth is what
  // the second has set, since the third failed.
  const std::array<const char*, 3> steps[] = {
      {"i18n_get_config", "null",
       R"({"autoDetect":false,"currentLanguage":"zh-CN","fallbackLanguage":"en-US"})"},
      {"i18n_set_language", R"({"request":{"language":" EN_us"}})",
       R"("Language switched to: en-US")"},
      {"set_i18n_language", R"({"language":" fr"})", "Unsupported language:  fr"},
      {"i18n_get_current_language", "null", R"("en-US")"},
      {"i18n_set_config", R"({"config":{"autoDetect":"yes"}})",
       R"x("i18n config saved (no language change)")x"},
      {"i18n_set_config", R"({"autoDetect":true,"fallbackLanguage":"zh_hant"})",
       R"("i18n config saved")"},
      // The good half of a request stays.
      {"i18n_set_config", R"({"currentLanguage":"zh-HK","fallbackLanguage":"zh-SG"})",
       "Unsupported language: zh-SG"},
      {"get_i18n_config", "null",
       R"({"autoDetect":true,"currentLanguage":"zh-TW","fallbackLanguage":"zh-TW"})"},
  };
  for (const auto& [method, params, outcome] : steps) {
    EXPECT_EQ(call(method, params), outcome) << method << params;
  }
  constexpr Wording kYes = {"Yes", "是的", "對的"};
  EXPECT_STREQ(kYes.in(), "對的");
  // Goes past the commands, which would refuse "fr". Wording then gives English although the
  // fallback setting is "zh-TW", while the command reports its own default, "zh-CN".
  store.set("app.language", "fr", events);
  EXPECT_STREQ(kYes.in(), "Yes");
  EXPECT_EQ(call("i18n_get_current_language", "null"), R"("zh-CN")");
}

}  // namespace
}  // namespace brask
