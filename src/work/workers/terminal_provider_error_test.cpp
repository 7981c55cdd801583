/*
 * Runs sample last words through the detector and compares its answer, with "none" standing for no
 * answer.
 */
#include "work/workers/terminal_provider_error.h"

#include <gtest/gtest.h>

#include <string>

namespace brask {
namespace {

TEST(TerminalProviderError, IsNoAnswerOfAnAgent) {
  // The last three rows set limits: three short lines may follow the message after a blank one, a
  // fourth makes it an agent's answer, and so does length, as 13 + 488 makes 501 bytes.
  const struct {
    std::string text;
    const char* expected;
  } cases[] = {{"Error: You have exceeded your current quota", "provider_quota_reached"},
               {" ⚠️ ❌ Error: sorry, quota exceeded", "provider_quota_reached"},
               {"HTTP 429 Too Many Requests", "provider_error_banner"},
               {"fatal: something failed: invalid API key", "provider_error_banner"},
               {"I hit your limit of patience", "none"},
               {"The tests fail with: invalid api key", "none"},
               {"warning:", "none"},
               {"Quota reached\n\n1\n2\n3", "provider_quota_reached"},
               {"Quota reached\n1\n2\n3\n4", "none"},
               {"Quota reached" + std::string(488, '.'), "none"}};
  for (const auto& it : cases) {
    EXPECT_EQ(detect_terminal_provider_error(it.text).value_or("none"), it.expected) << it.text;
  }
}

}  // namespace
}  // namespace brask
