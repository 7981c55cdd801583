/*
 * Checks the stored form of the turn queue in memory, with no conversation and no disk: how
 * inserted job notes merge, whether a stored document comes back unchanged, which prompts pruning
 * drops and what settling does to a delivery's content. Each test builds its own queue or prompt
 * and calls the record's methods directly.
 */
#include "chat/queues/turn_queue_records.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace brask {
namespace {

using testing::ElementsAre;

TEST(TurnQueueRecords, NotesOfJobsBecomeOneUntilSomebodyReadsThem) {
  const auto note = [](const std::string& id, const std::string& text) {
    return BraskTurnQueuePrompt{.id = id,
                                .session_id = "s",
                                .content = text,
                                .mode = "queue",
                                .origin = "brask_bg_job",
                                .composer_draft = Json({{"value", id}}),
                                .bg_job_ids = {id}};
  };
  BraskTurnQueueFile queue;
  EXPECT_EQ(queue.insert(note("a", "A ended\n\nlog")), "a");
  // insert() answers with the id of the prompt that now holds the text, so b's note gives "a" too.
  // Of b's text only what stands before the blank line is taken over, while a's log stays.
  EXPECT_EQ(queue.insert(note("b", "B ended\ncode 0\n\nlog")), "a");
  ASSERT_EQ(queue.prompts.size(), 1u);
  const BraskTurnQueuePrompt& both = queue.prompts[0];
  EXPECT_EQ(both.content,
            "A ended\n\nlog\n\n---\n[Merged background job notification]\nB ended\ncode 0");
  EXPECT_EQ((*both.composer_draft)["value"], "a；b");
  EXPECT_THAT(both.bg_job_ids, ElementsAre("a", "b"));
  // Once dispatched, the prompt takes in no more notes, so c gets an entry of its own.
  queue.prompts[0].settle("dispatched");
  EXPECT_EQ(queue.insert(note("c", "C ended")), "c");
}

// What waits there has to go on as it was wanted, whatever version wrote it.
TEST(TurnQueueRecords, HoldsOnToTheTermsInStoredFiles) {
  const Json stored = parse_json(R"({"prompts": [{
      "content": "Build it", "createdAt": "2026-01-02T03:04:05Z", "errand": "t", "id": "t",
      "mode": "queue", "sessionId": "s", "status": "pending",
      "terms": {"agentType": "plan", "model": "large", "reasoningPreset": "high",
                "serviceTier": "flex", "fastMode": true, "permission": "read_only",
                "isAlone": true, "partOf": ["boss"]}}]})");
  const auto queue = from_json<BraskTurnQueueFile>(stored);
  EXPECT_EQ(queue.prompts.at(0).terms->permission, DaemonPermissionMode::read_only);
  EXPECT_EQ(to_json(queue), stored);
}

TEST(TurnQueueRecords, OnlyOldPromptsThatAreOverAreForgotten) {
  BraskTurnQueueFile queue;
  for (int i = 0; i < 205; ++i) {
    queue.prompts.push_back({.id = std::to_string(i), .status = i < 3 ? "pending" : "failed"});
  }
  queue.prune_terminal();
  // Of the 202 failed prompts 200 stay, so the two oldest, "3" and "4", go: 205 - 2 = 203. The
  // pending ones are older still and are kept.
  EXPECT_EQ(queue.prompts.size(), 203u);
  EXPECT_EQ(queue.prompts[2].id, "2");
  EXPECT_EQ(queue.prompts[3].id, "5");
}

TEST(TurnQueueRecords, ADeliveryIsNoTextForUsers) {
  BraskTurnQueuePrompt delivery{.content = "{\"result\": 1}",
                                .origin = "brask-super-agent-delivery",
                                .delivery_ids = Json(JsonArray{"dlg_1", "msn_1"}),
                                .composer_draft = Json({{"value", "  "}})};
  EXPECT_EQ(delivery.public_view().content, "「协作交付」");
  EXPECT_FALSE(delivery.public_view().delivery_ids);
  // With a blank draft, settling as pending leaves the content alone. Below, a draft with text
  // replaces it on dispatch, spaces included.
  delivery.settle("pending");
  EXPECT_EQ(delivery.content, "{\"result\": 1}");
  delivery.composer_draft = Json({{"value", " Done "}});
  delivery.settle("dispatched");
  EXPECT_EQ(delivery.content, " Done ");
}

}  // namespace
}  // namespace brask
