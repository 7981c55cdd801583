// What a model gets to see of its conversation.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>

#include "chat_fixture.h"
#include "saved_turn.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// It goes on with a summary, also after a restart.
TEST_F(ChatTest, AConversationOutgrowsItsModel) {
  // The window is small, so that a few messages of some 12,000 characters fill it.
  use_model(20'000);
  const auto message = [](int number) {
    return "message " + std::to_string(number) + " " + std::string(12'000, 'x');
  };
  // The daemon learns from the reported usage how full the window is, so a test can choose the
  // moment of the summary.
  const auto answer = [](const char* text, std::uint64_t tokens_so_far) {
    const Json usage = {{"prompt_tokens", tokens_so_far}, {"completion_tokens", 5}};
    return event_stream().delta({{"content", text}}).finish("stop", usage).end();
  };
  const auto say = [&](int number) {
    ask(message(number));
    daemon->event("agentic://dialog-turn-completed");
  };
  model.reply(text({"One."}));
  say(1);
  // That makes 15,505 of 20,000 tokens, which leaves fewer than 4,500. The third message then
  // crosses the threshold before it is sent.
  model.reply(answer("Two.", 15'500));
  say(2);
  // The first reply answers the request for a summary, the second the user's message. Their order
  // here is the order of the requests.
  model.reply(text({"THE ", "SUMMARY"}));
  model.reply(text({"Three."}));
  ask(message(3));
  const Json compression = daemon->event("agentic://context-compression-completed");
  EXPECT_EQ(compression["trigger"], "threshold");
  EXPECT_EQ(compression["summaryContent"], "THE SUMMARY");
  // The summary comes from the model as well, but must not show up as text of the turn.
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Three.");

  // From here on the daemon knows the summary only from what it has stored.
  start();
  model.reply(answer("Four.", 12'000));
  say(4);
  // Requests are taken in the order they came: messages 1 and 2, the summary, then messages 3 and
  // 4. These two are skipped to get to the summary's.
  for (int i = 0; i < 2; ++i) model.request();
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("[User]: message 1 "));
  model.request();
  const auto history = messages(model.request());
  // The six are the system prompt, the summary joined with message 2, "Two.", message 3, "Three."
  // and message 4. Only message 1 and its answer were replaced by the summary, and message 2 stays
  // word for word.
  ASSERT_EQ(history.size(), 6u);
  EXPECT_THAT(history[1], HasSubstr("<summary>\nTHE SUMMARY\n</summary>"));
  EXPECT_TRUE(history[1].ends_with("\n\n" + message(2)));
  EXPECT_EQ(history[4], "assistant: Three.");

  // The user may ask for it as well.
  const Json wish = {{"sessionId", session}, {"turnId", "compact-1"}};
  model.reply(text({"NEW SUMMARY"}));
  daemon->call("compact_session", wish);
  EXPECT_EQ(daemon->event("agentic://dialog-turn-started")["userInput"], "/compact");
  // The first compression happened before the restart, so the count must have been stored.
  EXPECT_EQ(daemon->event("agentic://context-compression-completed")["compressionCount"], 2);
  daemon->event("agentic://dialog-turn-completed");
  start();
  // The same turn id after a restart is recognized as done, so a repeated request doesn't compress
  // twice. No reply is prepared for it either.
  EXPECT_EQ(daemon->result("compact_session", wish)["alreadyApplied"], true);
}

// Whatever has happened to the history: another branch, another model, a summary, a crash.
TEST_F(ChatTest, ARequestCarriesExactlyTheChosenBranch) {
  Json models = daemon->result("get_config", {{"path", "ai.models"}});
  // A copy, so the second model shares the server of the first and differs in its id and name. The
  // name in a request tells which one was chosen.
  Json second = models.array()->front();
  second.set("id", "m2");
  second.set("model_name", "writer-1");
  models.array()->push_back(second);
  daemon->result("set_config", {{"path", "ai.models"}, {"value", models}});
  const Json here = {{"sessionId", session}};
  // Long enough to be worth a summary.
  const auto message = [](const std::string& text) { return text + std::string(3000, '.'); };
  const Json usage = {{"prompt_tokens", 12'000}, {"completion_tokens", 5}};
  // Runs one turn and returns what the model was sent, shortened to a list. After "a" and "b" that
  // is "a, About a, b, ".
  const auto say = [&](const std::string& text) {
    model.reply(event_stream().delta({{"content", "About " + text}}).finish("stop", usage).end());
    ask(message(text));
    daemon->event("agentic://dialog-turn-completed");
    const ServedRequest request = model.request();
    // Letters stand for order: "a" and "b" are said before the change of model, the others after
    // it. The choice belongs to the session, so "f" goes to the new model even on the old branch.
    EXPECT_EQ(request.body()["model"], text < "c" ? "coder-2" : "writer-1");
    std::string all;
    for (std::string line : messages(request)) {
      if (line.starts_with("system")) continue;
      // The opening tag and its line break are 10 characters. Only the summary is kept from such a
      // message; whatever else was joined to it is dropped.
      if (const auto summary = line.find("<summary>\n"); summary != line.npos) {
        line = "summary: " + line.substr(summary + 10, line.find("\n</summary>") - summary - 10);
      }
      // Takes the text between the role and the first dot. For "user: a..." the colon is at 4 and
      // the dot at 7, so one character from 6 on, "a". An answer has no dot; find() then gives
      // npos, the length becomes huge, and substr() stops at the end of the line.
      all += line.substr(line.find(": ") + 2, line.find('.') - line.find(": ") - 2) + ", ";
    }
    return all;
  };
  const auto leaf = [&] {
    const Json tree = daemon->result("brask_kernel_get_tree", here);
    for (const Json& node : *tree.array()) {
      if (node["isActiveLeaf"] == true) return std::string(*node["id"].text());
    }
    return std::string();
  };
  // Without a summary of the branch that is left, the active leaf is exactly the chosen entry.
  const auto go_to = [&](const std::string& entry) {
    const Json place = {{"sessionId", session}, {"targetEntryId", entry}};
    EXPECT_EQ(daemon->result("brask_kernel_switch_branch", place)["activeLeafId"], entry);
  };
  const auto die = [&] {
    ::kill(daemon->id(), SIGKILL);
    // The old process must be gone before the next one opens the same data.
    daemon->wait();
    start();
  };

  say("a");
  const std::string after_a = leaf();
  EXPECT_EQ(say("b"), "a, About a, b, ");
  const std::string after_b = leaf();
  // The next turn starts after the answer to "a", so "b" and its answer must be missing from it.
  go_to(after_a);
  EXPECT_EQ(daemon->result("update_session_model",
                           {{"sessionId", session}, {"modelId", "m2"}})["modelId"],
            "m2");
  EXPECT_EQ(say("c"), "a, About a, c, ");
  EXPECT_EQ(say("d"), "a, About a, c, About c, d, ");

  model.reply(text({"SUMMARY"}));
  daemon->call("compact_session", here);
  EXPECT_EQ(daemon->event("agentic://context-compression-completed")["summaryContent"], "SUMMARY");
  daemon->event("agentic://dialog-turn-completed");
  // Takes the summary's request away, or the next say() would read it instead of its own.
  model.request();
  // Read after the compression, so that going back to this entry brings the summary along.
  const std::string after_d = leaf();
  die();
  const std::string shortened = say("e");
  EXPECT_THAT(shortened, testing::StartsWith("SUMMARY, "));
  // The last exchange before the summary is kept as it was said.
  EXPECT_THAT(shortened, testing::EndsWith("d, About d, e, "));
  EXPECT_THAT(shortened, testing::Not(HasSubstr("b, ")));

  go_to(after_b);
  die();
  // The summary stands on the other branch and must not leak into this one, even when the daemon
  // dies right after the switch.
  EXPECT_EQ(say("f"), "a, About a, b, About b, f, ");
  go_to(after_d);
  // Back on the shortened branch the model gets the same as for "e", with "g" in its place: the
  // last three characters, "e, ", are cut off. "e" itself came after the chosen entry and isn't
  // part of this branch.
  EXPECT_EQ(say("g"), shortened.substr(0, shortened.size() - 3) + "g, ");
}

// Whoever stores its turns, and when; stopped, killed and taken back.
TEST_F(ChatTest, EachMessageStandsInAChatOnceAndTheModelKnowsTheSame) {
  const Json here = {{"sessionId", session}, {"workspacePath", workspace.string()}};
  std::string known;  // to the model
  // The application may store a turn as well as the daemon: early while it runs, late once it has
  // completed, both or not at all. None of these may double or lose a message.
  const auto say = [&](const std::string& said, bool early = false, bool late = false) {
    model.reply(text({"Yes"}));
    const std::string turn = ask(said);
    // The place comes from the daemon's own event, so that the saved turn claims the same position
    // as the one the daemon knows.
    const Json place = daemon->event("agentic://dialog-turn-started")["turnIndex"];
    const auto save = [&](const char* status) {
      Json shown = saved_turn(session, turn, static_cast<int>(place.natural().value()), said);
      shown.set("status", status);
      daemon->result("save_session_turn",
                     {{"turn_data", shown}, {"workspacePath", workspace.string()}});
    };
    if (early) save("inprogress");
    daemon->event("agentic://dialog-turn-completed");
    if (late) save("completed");
    std::vector<std::string> lines;
    while (lines.empty() || !lines.back().ends_with(said)) lines = messages(model.request());
    known.clear();
    for (std::string line : lines) {
      if (!line.starts_with("user: ")) continue;
      // Prompts without an answer between them reach the model as one message, joined by an empty
      // line. "user: stopped", an empty line and "killed" thus becomes "stopped killed ", in the
      // form that shown() gives.
      for (std::size_t at; (at = line.find("\n\n")) != line.npos;) line.replace(at, 2, " ");
      known += line.substr(6) + " ";
    }
  };
  // The prompts as the stored turns have them, in order. Each is followed by a space, so the
  // result can be compared directly with known.
  const auto shown = [&] {
    std::string all;
    const Json stored = daemon->result("load_session_turns", here);
    for (const Json& turn : *stored.array()) {
      all += std::string(turn["userMessage"]["content"].text().value_or("")) + " ";
    }
    return all;
  };
  say("never");
  say("early", true);
  say("late", false, true);
  say("both", true, true);
  // Cancelled at once, without an answer from the model. The prompt must still count in both
  // lists.
  daemon->call("start_dialog_turn", {{"sessionId", session},
                                     {"turnId", "stopped"},
                                     {"userInput", "stopped"},
                                     {"workspacePath", workspace.string()}});
  daemon->call("cancel_dialog_turn", {{"sessionId", session}, {"dialogTurnId", "stopped"}});
  daemon->event("agentic://dialog-turn-cancelled");
  // The model never finishes this reply, so the daemon is killed in the middle of the turn.
  model.reply(stall());
  const std::string killed = ask("killed");
  // Skips requests of earlier turns, and makes sure that this one was under way when the kill
  // comes.
  while (!messages(model.request()).back().ends_with("killed")) {
  }
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  // It has to be ready before the start, because the new daemon takes the turn up without being
  // asked.
  model.reply(text({"Yes"}));  // that turn begins again
  start();
  daemon->event("agentic://dialog-turn-completed");
  say("after", false, true);
  // "killed" was begun twice but must be listed once.
  EXPECT_EQ(shown(), "never early late both stopped killed after ");
  EXPECT_EQ(known, shown());

  Json back = here;
  back.set("targetTurnId", killed);
  back.set("workspaceScope", "conversation");
  // The chosen turn goes too, with everything after it: "killed" and "after" vanish, "stopped" is
  // now the last.
  daemon->result("rewind_session_to_turn", back);
  // This turn takes the freed place and is stored by both sides, so leftovers of the removed turns
  // would show here.
  say("again", true, true);
  EXPECT_EQ(shown(), "never early late both stopped again ");
  EXPECT_EQ(known, shown());
}

TEST_F(ChatTest, GoesOnFromAnEarlierPointInAnotherMode) {
  for (const char* said : {"one", "two"}) {
    model.reply(text({"Yes."}));
    ask(said);
    daemon->event("agentic://dialog-turn-completed");
    // Takes each request away, so that the one read after the restart is that of "three".
    model.request();
  }
  const Json here = {{"sessionId", session}};
  std::string first_answer;
  const Json tree = daemon->result("brask_kernel_get_tree", here);
  for (const Json& node : *tree.array()) {
    // Both answers read "Yes.", so the first match is kept and later ones are ignored.
    if (first_answer.empty() && node["preview"] == "Yes.") first_answer = *node["id"].text();
  }
  Json there = {{"sessionId", session}, {"targetEntryId", first_answer}};
  there.set("branchSummary", "It was about two.");
  // The summary becomes an entry of its own behind the chosen one, so the active leaf is not the
  // entry that was asked for.
  EXPECT_NE(daemon->result("brask_kernel_switch_branch", there)["activeLeafId"], first_answer);
  EXPECT_EQ(daemon->result("update_session_mode",
                           {{"sessionId", session}, {"modeId", "Architect"}})["presetId"],
            "plan");

  // Both the branch and the mode have to come back from storage.
  start();
  EXPECT_EQ((*daemon->result("brask_kernel_list_sessions").array())[0]["sessionId"], session);
  model.reply(text({"Yes."}));
  ask("three");
  const ServedRequest request = model.request();
  // "two" and its answer are gone; their summary stands in front of the new prompt, in the same
  // message.
  EXPECT_THAT(messages(request),
              ElementsAre(HasSubstr("You are Brask running in `plan`"), "user: one",
                          "assistant: Yes.", "user: [branch summary]\nIt was about two.\n\nthree"));
  std::string tools;
  const Json body = request.body();
  for (const Json& tool : *body["tools"].array()) {
    tools.append(*tool["function"]["name"].text()).append(" ");
  }
  EXPECT_THAT(tools, HasSubstr("SavePlan"));
  // No tool with "Edit" in its name may be offered in this mode.
  EXPECT_THAT(tools, testing::Not(HasSubstr("Edit")));
}

TEST_F(ChatTest, LetsAModelEditItsOwnMemory) {
  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "corvale"}});
  // With full access the commands run without a confirmation, which nobody here would give.
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  const std::string transcript = files / "data/kernel_sessions" / session / "transcript.json";
  const auto shell = [&](const char* id, const std::string& command) {
    return tool_call(id, "bash", {{"command", command}, {"description", "Edit my memory"}});
  };
  const auto tell = [&](const std::string& text) {
    ask(text);
    daemon->event("agentic://dialog-turn-completed");
  };
  model.reply(text({"I will remember the old word."}));
  tell("The word is cucumber");
  const ServedRequest first = model.request();
  EXPECT_THAT(messages(first)[0], HasSubstr("Your editable context is stored in " + transcript));
  EXPECT_EQ(first.body()["tools"].array()->size(), 1u);

  // The pattern describes the old word without spelling it out. Otherwise the command, which
  // becomes part of the conversation, would bring the word back and fail the last check. The
  // second expression shows that the model's own answers can be changed too.
  model.reply(
      shell("call_1", "sed -i 's/is [a-z]*ber/is SECRET/; s/old word/new word/' " + transcript));
  // This edit and the next are invalid: one leaves no items, the other a tool message without the
  // id of its call.
  model.reply(shell("call_2", "echo '{\"items\": []}' > " + transcript));
  model.reply(shell("call_3", "echo '{\"items\": [{\"role\": \"tool\"}]}' > " + transcript));
  model.reply(text({"Done."}));
  tell("Forget it");
  // The first request of this turn was made before any command ran, so it can't show the edit yet.
  model.request();
  const auto edited = messages(model.request());
  EXPECT_EQ(edited[1], "user: The word is SECRET");
  EXPECT_EQ(edited[2], "assistant: I will remember the new word.");
  EXPECT_THAT(edited.back(), HasSubstr("user: [harness] turn 2 | context "));
  const auto refused = messages(model.request());
  // The refused file changes nothing: the model still has its last valid edit, and the reason for
  // the refusal comes at the end.
  EXPECT_EQ(refused[1], edited[1]);
  EXPECT_THAT(refused.back(), HasSubstr("(`items` array cannot be empty)"));
  EXPECT_THAT(messages(model.request()).back(),
              HasSubstr("(item[0] `role=tool` message is missing `tool_call_id`)"));

  // An orderly end this time; the edit must outlast it.
  daemon->close_input();
  daemon->wait();
  start();
  model.reply(text({"No."}));
  tell("Do you remember?");
  const ServedRequest last = model.request();
  EXPECT_EQ(messages(last)[1], edited[1]);
  // Looks through the whole request, not only its messages, as the forgotten word must not remain
  // anywhere.
  EXPECT_THAT(last.bytes, testing::Not(HasSubstr("cucumber")));
}

}  // namespace
}  // namespace brask
