/*
 * Checks how agents' answers and errors become failures or token counts. Each test passes literal
 * messages or JSON-RPC errors to one of the three functions and compares the counts, the
 * exception's type or its text. Tables hold ordinary answers beside real complaints, so that a
 * looser match shows up as well as a missed one.
 */
#include "external_agents/turns/turn_outcome.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "external_agents/client/agent_failure.h"
#include "models/ai_error.h"

namespace brask {
namespace {

TEST(TurnOutcome, TellsWhetherAContextWasCompacted) {
  // Folds the outcomes into one string: "done" for success without counts, "before > after" with
  // them, else the failure's text.
  const auto read = [](const char* answer) {
    std::string result = "done";
    const std::string failure = failure_of([&] {
      if (const auto counts = read_compaction(answer)) {
        result = std::to_string(counts->before) + " > " + std::to_string(counts->after);
      }
    });
    return failure.empty() ? result : failure;
  };
  const std::string unconfirmed =
      "Service error: OMP did not confirm that /compact ran; check the external agent output";
  EXPECT_EQ(read(" Compaction complete.\n"), "done");
  EXPECT_EQ(read("Compaction complete. Tokens: 1200 -> 300 (saved 900)"), "1200 > 300");
  EXPECT_EQ(read("Compaction complete. Tokens: 1200 -> 300"), unconfirmed);
  EXPECT_EQ(read("Compaction complete. Tokens: -1 -> 300 (saved 900)"), unconfirmed);
  EXPECT_EQ(read(""), unconfirmed);
  EXPECT_EQ(read("Compaction failed: no model"), "Service error: Compaction failed: no model");
}

TEST(TurnOutcome, KnowsFailuresThatAreToldAsAnswers) {
  // The false rows each meet another guard: "Sorry" stands before the phrase without a mark,
  // "means" can't go on a complaint, 4031 has a digit attached, and the quota with four numbers
  // below it fills five lines, one too many.
  const std::pair<const char*, bool> cases[] = {
      {"⚠️ Error: you have exceeded your current quota", true},
      {"API error: sorry, rate limit exceeded", true},
      {"Sorry, rate limit exceeded is what it says", false},
      {"HTTP 429 from the server", true},
      {"HTTP 429 Too Many Requests", true},
      {"Login required.", true},
      {"Invalid API key provided: sk-1", true},
      {"Not logged in · Please run /login", true},
      {"You've hit your limit today, sorry", true},
      {"Login required pages now redirect to /login.", false},
      {"Rate limit exceeded errors are retried three times.", false},
      {"⚠️ Two pages with \"login required\" have no test yet.", false},
      {"HTTP 403 means Forbidden", false},
      {"HTTP 4031 is no status.", false},
      {"The quota is fine.", false},
      {"Quota reached\n1\n2\n3\n4", false},
      {"", false},
  };
  for (const auto& [words, is_failure] : cases) {
    bool failed = false;
    try {
      refuse_told_failure(words, "codex");
    } catch (const AgentFailure&) {
      failed = true;
    }
    EXPECT_EQ(failed, is_failure) << words;
  }
}

TEST(TurnOutcome, FindsWhatTheProviderHasSaid) {
  // Two spaces in `told` mean that there is no provider code, and 0 that there is no status. The
  // same NOT_FOUND is a 404 for one client and an error of the protocol for the other; a
  // providerCode is enough without a status.
  const struct {
    JsonRpcError error;
    const char* client;
    const char* told;  // provider, code and status; empty for an error of the protocol
  } cases[] = {
      {{-32603, "Internal", parse_json(R"({"code":429,"message":"slow"})")}, "a", "acp:a  429"},
      {{503, "Down"}, "a", "acp:a  503"},
      {{-32603, "x", parse_json(R"({"code":"NOT_FOUND"})")},
       "antigravity",
       "acp:antigravity NOT_FOUND 404"},
      {{-32603, "x", parse_json(R"({"code":"NOT_FOUND"})")}, "a", ""},
      {{-32603, "x", parse_json(R"({"error":{"providerCode":"quota"}})")}, "a", "acp:a quota 0"},
  };
  for (const auto& [error, client, told] : cases) {
    // The call can't return, so one of the handlers must run; an exception of another type fails
    // the test.
    try {
      throw_prompt_failure(error, client);
    } catch (const AiFailure& failure) {
      const AiErrorDetail& detail = failure.detail;
      EXPECT_EQ(detail.provider.value_or("") + ' ' + detail.provider_code.value_or("") + ' ' +
                    std::to_string(detail.http_status.value_or(0)),
                told);
    } catch (const AgentFailure&) {
      EXPECT_STREQ(told, "");
    }
  }
}

TEST(TurnOutcome, SaysHowToSignIn) {
  // The first way is shown by its instruction, the second, which has none, by its name.
  const std::vector<acp::AuthMethod> ways{{"login", "Log in", "Run `lively login`"},
                                          {"key", "Set a key"}};
  try {
    throw_prompt_failure({-32000, "Authentication required"}, "lively", ways);
  } catch (const AiFailure& failure) {
    EXPECT_STREQ(failure.what(), "Authentication required. Run `lively login`, or: Set a key");
    EXPECT_EQ(failure.detail.category, ErrorCategory::auth);
  }
  // This error doesn't ask for a sign-in, so the ways are left out although they were passed. The
  // text in its data leads the message.
  EXPECT_EQ(failure_of([&] {
              throw_prompt_failure({-32603, "Internal error", "Out of order"}, "lively", ways);
            }),
            "Out of order (Service error: ACP protocol error: Internal error)");
}

}  // namespace
}  // namespace brask
