/*
 * Checks how the parameters of two requests are read through Call: from an object with named
 * fields or from an array by position, and with which error a malformed one is refused.
 */
#include "chat/kernel_requests.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

TEST(KernelRequests, AreObjectsOrArrays) {
  const auto open = [](const char* params) {
    return Call(parse_json(params), EventBus(64)).read<OpenKernelSessionRequest>();
  };
  EXPECT_EQ(open(R"({"request":{"session_id":"s","reasoning_effort":"low"}})").reasoning_effort,
            "low");
  // Nulls hold the places of fields that are left out, so the fifth element still lands in
  // preset_id.
  EXPECT_EQ(open(R"(["s",null,null,null,"plan"])").preset_id, "plan");

  const auto submit = [](const char* params) {
    return failure_of(
        [&] { Call(parse_json(params), EventBus(64)).read<KernelSubmitTurnRequest>(); });
  };
  // An empty second member means that reading succeeds. An empty text passes where a missing one
  // fails, and both spellings of the session id count as the same field.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"sessionId":"s","text":""})", ""},
      {R"(["s","hello"])", ""},
      {R"({"sessionId":"s"})", "missing field `text`"},
      {R"({"sessionId":"a","session_id":"b","text":"t"})", "duplicate field `sessionId`"},
      {R"(["s"])", "invalid length 1, expected struct KernelSubmitTurnRequest with 3 elements"},
      {R"("s")", "invalid type: string \"s\", expected struct KernelSubmitTurnRequest"},
  };
  for (const auto& [params, error] : cases) {
    const std::string said = submit(params);
    EXPECT_EQ(said, *error ? "Invalid request parameters: " + std::string(error) : "") << params;
  }
}

}  // namespace
}  // namespace brask
