/*
 * Runs a whole errand against a scripted conversation that ends at once, to see that the watcher
 * hears its own agent's words in full and nobody else's.
 */
#include "work/workers/watched_errand.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "chat/queues/scripted_conversation.h"

namespace brask {
namespace {

// The turn may end while the one who listens looks at its first words.
TEST(WatchedErrand, TellsAllThatItsOwnAgentSays) {
  // Emits all its events and sets the result within start(), so the end of the task competes with
  // events that the loop hasn't read yet.
  struct QuickConversation : ScriptedConversation {
    const EventBus events{32};
    void start(ConversationPrompt prompt) override {
      const auto tell = [&](const char* event, const std::string& turn, const char* text) {
        events.emit(event, {{"sessionId", "s"}, {"turnId", turn}, {"text", text}});
      };
      for (const char* text : {"a", "b"}) {
        tell("agentic://model-round-started", prompt.turn_id, "");
        tell("agentic://text-chunk", prompt.turn_id, text);
        // Same session but another turn, so this must not reach the watcher.
        tell("agentic://text-chunk", "another", "!");
      }
      // No new round has started, so "c" follows "b" without a line break.
      tell("agentic://text-chunk", prompt.turn_id, "c");
      prompt.result->set(TurnResult{TurnResult::End::completed, "bc"});
    }
  };
  const auto chat = std::make_shared<QuickConversation>();
  const FindConversation find([&](auto&, auto&) { return chat; });
  const TemporaryDirectory files;
  TurnQueue queue(files / "queue.json", find, chat->events);
  Errands errands(find, queue);
  // Which comes first, the end or the last events, differs from run to run; a single one could
  // pass by luck.
  for (int turn = 0; turn < 2000; ++turn) {
    std::string said;
    run_watched(errands, chat->events, "s", {.turn_id = "t"},
                {.said = [&](std::string_view text) { said += text; }});
    // The line break comes from the second round. The result's "bc" isn't added, since chunks were
    // heard.
    ASSERT_EQ(said, "a\nbc") << turn;
  }
}

}  // namespace
}  // namespace brask
