/*
 * Checks how a queue request is read from JSON and written back: each case goes through parser,
 * typed record and writer and is compared as text, so key order and defaults count too.
 */
#include "chat/queues/dialog_queue_records.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

TEST(DialogQueue, ARequestIsOneFlatObject) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"sessionId":"s","action":"promote","turnId":"t","operationId":"o"})",
       R"({"action":"promote","expectedActiveTurnId":null,"operationId":"o","queueEpoch":null,)"
       R"("sessionId":"s","turnId":"t"})"},
      {R"({"sessionId":"s","queueEpoch":"e","action":"submit","message":{"turnId":"t",)"
       R"("content":"c","agentType":"a"}})",
       R"({"action":"submit","message":{"agentType":"a","attachments":[],"content":"c",)"
       R"("displayContent":null,"metadata":{},"turnId":"t"},"queueEpoch":"e","sessionId":"s"})"},
  };
  // Keys come out in alphabetical order and absent optional fields as null: the promote request
  // gains expectedActiveTurnId and queueEpoch.
  for (const auto& [request, written] : cases) {
    EXPECT_EQ(write_json(to_json(from_json<DialogQueueRequest>(parse_json(request)))), written);
  }
  // Which fields are required depends on the action: reorder fails for want of expectedRevision,
  // while promote above passes without it.
  const std::pair<const char*, const char*> faults[] = {
      {R"({"sessionId":"s"})", "missing field `action`"},
      {R"({"action":"list"})", "missing field `sessionId`"},
      {R"({"sessionId":"s","action":"reorder","turnId":"t","operationId":"o"})",
       "missing field `expectedRevision`"},
  };
  for (const auto& [request, why] : faults) {
    EXPECT_EQ(failure_of([&] { from_json<DialogQueueRequest>(parse_json(request)); }), why);
  }
}

}  // namespace
}  // namespace brask
