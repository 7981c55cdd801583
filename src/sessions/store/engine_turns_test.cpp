/*
 * Checks how turns are read from an engine's history, and how stored chats and copies of chats
 * take them over. The fixture writes the history in the wire form of each service; hold_turn lays
 * down a whole turn with a message, two calls, their results, an answer and a receipt. The tests
 * then change one circumstance, such as a missing receipt, a lock that is held or a turn the
 * application has stored, and read again. Some ask the reading functions directly, others go
 * through SessionTurns or branch_session.
 */
#include "sessions/store/engine_turns.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/history/session_tree.h"
#include "agent/history/unfinished_answer.h"
#include "agent/turn/session_meta.h"
#include "base/files/temporary_directory.h"
#include "models/wire/model_call.h"
#include "models/wire/wire_items.h"
#include "sessions/store/session_branch.h"
#include "sessions/store/session_store.h"
#include "sessions/store/turn_files.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

using testing::ElementsAre;

constexpr auto kProviders = {ProviderKind::openai_responses, ProviderKind::openai_chat,
                             ProviderKind::anthropic, ProviderKind::gemini};

// Calls of tools as each service writes them, with one id for both.
Json two_calls(ProviderKind provider) {
  switch (provider) {
    case ProviderKind::openai_chat:
      return parse_json(R"({"role":"assistant","content":"Looking","tool_calls":[
        {"id":"c1","type":"function","function":{"name":"Read","arguments":"{\"path\":\"a\"}"}},
        {"id":"c2","type":"function","function":{"name":"Read","arguments":"{\"path\":\"b\"}"}}]})");
    case ProviderKind::anthropic:
      return parse_json(R"({"role":"assistant","content":[{"type":"text","text":"Looking"},
        {"type":"tool_use","id":"c1","name":"Read","input":{"path":"a"}},
        {"type":"tool_use","id":"c2","name":"Read","input":{"path":"b"}}]})");
    // No ids here, so results can be assigned only by the tool's name and their order.
    case ProviderKind::gemini:
      return parse_json(R"({"role":"model","parts":[{"text":"Looking"},
        {"functionCall":{"name":"Read","args":{"path":"a"}}},
        {"functionCall":{"name":"Read","args":{"path":"b"}}}]})");
    // For openai_responses there is no single item with both calls; hold_turn adds them as entries
    // of their own.
    default:
      return nullptr;
  }
}

struct EngineTurns : testing::Test {
  // The preview matters for messages of the user: reading begins at the paragraph that starts with
  // it.
  void say(ProviderKind provider, const std::string& turn, Json item, const char* role,
           const std::string& preview, std::optional<std::string> tool = {}, bool failed = false) {
    tree.append(
        WireItem{provider, std::move(item), DisplayHint{role, preview, std::move(tool), failed}},
        turn);
  }

  void hold_turn(ProviderKind provider, const std::string& turn) {
    const WireFormat& format = wire_format(provider);
    // The preview belongs to the second part, so "Remember: tabs" must not show up in the user's
    // message.
    say(provider, turn,
        format.user_message({{{"type", "input_text"}, {"text", "Remember: tabs"}},
                             {{"type", "input_text"}, {"text", "Compare a and b"}}}),
        "user", "Compare a");
    if (provider == ProviderKind::openai_responses) {
      say(provider, turn, assistant_message(provider, "Looking"), "assistant", "Looking");
      for (const char* path : {"a", "b"}) {
        say(provider, turn,
            {{"type", "function_call"},
             {"call_id", "c-" + std::string(path)},
             {"name", "Read"},
             {"arguments", write_json({{"path", path}})}},
            "assistant", "");
      }
    } else {
      say(provider, turn, two_calls(provider), "assistant", "Looking");
    }
    for (const std::string text : {"one", "two"}) {
      // Both results come with the same id, "Read::", so only the order tells them apart: "one"
      // belongs to the path a, "two" to b, and the second has failed.
      say(provider, turn, format.tool_result("Read::", text), "tool", text, "Read", text == "two");
    }
    say(provider, turn, assistant_message(provider, "They differ"), "assistant", "They differ");
    // With this receipt on disk, a turn counts as completed without a look at its last words.
    // Tests about those words remove it first.
    TurnReceipt::of("chat", turn, {TerminalStatus::completed, "They differ"}).save(engine);
  }

  // Ends the turn as the daemon's side sees it, which stores what the history tells of it.
  void end(const std::string& turn) {
    turns.end(TurnReceipt::of("chat", turn, {TerminalStatus::completed, "They differ"}), tree, {},
              events);
  }

  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const EngineSession engine = EngineSessions::below(files.path()).of("chat");
  // Making the directory for notes creates the engine's directory above it too. Both have to exist
  // before the history is opened and before a receipt or lock is put there.
  SessionTree tree = [&] {
    std::filesystem::create_directories(engine.notes());
    return SessionTree::open(engine.history(), {.preset_id = "standard"});
  }();
  const EventBus events{64};
  const WorkspaceStore workspaces{roots};
  SessionStore store{workspaces};
  SessionTurns turns{store};
};

TEST_F(EngineTurns, TellWhatWasSaidAndDoneWithEveryKindOfService) {
  for (const ProviderKind provider : kProviders)
    hold_turn(provider, std::string(to_word(provider)));
  const auto turns = read_engine_turns(engine, "chat");
  ASSERT_EQ(turns.size(), 4);
  for (const DialogTurnData& turn : turns) {
    SCOPED_TRACE(turn.turn_id);
    EXPECT_EQ(turn.user_message.content, "Compare a and b");
    EXPECT_EQ(turn.status, TurnStatus::completed);
    // The text and both calls make round 0. Their results end it, so the answer stands in round 1,
    // with each kind of service.
    ASSERT_EQ(turn.model_rounds.size(), 2);
    const ModelRoundData& work = turn.model_rounds[0];
    EXPECT_EQ(work.text_items.at(0).content, "Looking");
    ASSERT_EQ(work.tool_items.size(), 2);
    EXPECT_EQ(work.tool_items[0].tool_call.input["path"], "a");
    EXPECT_EQ(work.tool_items[0].tool_result.value().result, "one");
    EXPECT_EQ(work.tool_items[1].tool_result.value().result, "two");
    EXPECT_EQ(work.tool_items[0].status, "completed");
    EXPECT_EQ(work.tool_items[1].status, "error");
    EXPECT_EQ(turn.model_rounds[1].text_items.at(0).content, "They differ");
  }
}

// As when a schedule speaks at night, and the user opens the chat in the morning.
TEST_F(EngineTurns, AreStoredWhereNobodyElseDidAndGiveWayToTheApplication) {
  const auto said = [&] {
    std::vector<std::string> all;
    for (const DialogTurnData& turn : turns.load("chat", {})) {
      all.push_back(turn.user_message.content);
    }
    return all;
  };
  // The engine tells of "t1" in other words than the application has stored. The stored ones must
  // win, while "t2", which only the engine knows, is added.
  DialogTurnData first{.turn_id = "t1", .session_id = "chat"};
  first.user_message.content = "By the application";
  turns.save(first, {}, events);
  hold_turn(ProviderKind::openai_chat, "t1");
  hold_turn(ProviderKind::openai_chat, "t2");
  EXPECT_THAT(said(), ElementsAre("By the application", "Compare a and b"));

  hold_turn(ProviderKind::openai_chat, "t3");
  end("t3");
  // One turn came from the application and two only from the engine; all of them are counted.
  EXPECT_EQ(store.find_metadata("chat")->turn_count, 3);

  // The same id and place as the turn that the engine has told: saving replaces that one instead
  // of adding a fourth.
  DialogTurnData shown{.turn_id = "t3", .turn_index = 2, .session_id = "chat"};
  shown.user_message.content = "As it was shown";
  turns.save(shown, {}, events);
  EXPECT_THAT(said(), ElementsAre("By the application", "Compare a and b", "As it was shown"));
}

TEST_F(EngineTurns, HaveWhatTheUserSaidWhileTheyRanWhereHeSaidIt) {
  // All eight combinations go into the same chat, one after another, so each check looks at the
  // last turn.
  for (const ProviderKind provider : kProviders) {
    for (const bool is_shown : {true, false}) {
      const std::string id = std::string(to_word(provider)) + (is_shown ? " shown" : "");
      DialogTurnData shown{.turn_id = id, .session_id = "chat", .status = TurnStatus::inprogress};
      shown.user_message.content = "Compare them";
      // Where the turn was begun by the application, its "Compare them" stays; otherwise the
      // message comes from the history.
      if (is_shown) turns.begin(shown, tree, {}, events);
      hold_turn(provider, id);
      // Both are messages of the user on the wire. The remark of the program must not appear at
      // all, and the hint must appear as a quotation.
      for (const auto& [text, preview] :
           {std::pair("[harness] Go on", "[harness]"), {"[Hint] Quickly", "[Hint] Quickly"}}) {
        say(provider, id,
            wire_format(provider).user_message({{{"type", "input_text"}, {"text", text}}}), "user",
            preview);
      }
      say(provider, id, assistant_message(provider, "Very well"), "assistant", "Very well");
      end(id);
      const DialogTurnData turn = turns.load("chat", {}).back();
      EXPECT_EQ(turn.user_message.content, is_shown ? "Compare them" : "Compare a and b");
      // The calls, the first answer, and then the quoted hint together with "Very well". The hint
      // opens the third round, so the second keeps its one text.
      ASSERT_EQ(turn.model_rounds.size(), 3) << id;
      EXPECT_EQ(turn.model_rounds[1].text_items.size(), 1);
      const auto& last = turn.model_rounds[2].text_items;
      ASSERT_EQ(last.size(), 2);
      EXPECT_EQ(last[0].content, "> [Hint] Quickly");
      EXPECT_EQ(last[1].content, "Very well");
    }
  }
}

TEST_F(EngineTurns, HaveWhatTheModelThought) {
  // The last reply consists of a thought alone, without the "Yes" of the others. Therefore only
  // the thought is compared below, and that there is one round.
  const std::pair<ProviderKind, const char*> replies[] = {
      {ProviderKind::openai_chat,
       R"({"role":"assistant","content":"Yes","reasoning_content":"Hm"})"},
      {ProviderKind::anthropic, R"({"role":"assistant","content":[
        {"type":"thinking","thinking":"Hm"},{"type":"text","text":"Yes"}]})"},
      {ProviderKind::gemini,
       R"({"role":"model","parts":[{"thought":true,"text":"Hm"},{"text":"Yes"}]})"},
      {ProviderKind::openai_responses,
       R"({"type":"reasoning","summary":[{"type":"summary_text","text":"Hm"}]})"}};
  for (const auto& [provider, reply] : replies) {
    const std::string id(to_word(provider));
    say(provider, id, wire_format(provider).user_message({{{"type", "input_text"}, {"text", "?"}}}),
        "user", "?");
    say(provider, id, parse_json(reply), "assistant", "Yes");
    // The history also holds the turns of the services before; asking for the one id makes it the
    // only turn, at 0.
    const EngineTurn turn = ended_engine_turns(tree, engine, "chat", id).at(0);
    ASSERT_EQ(turn.model_rounds.size(), 1) << id;
    EXPECT_EQ(turn.model_rounds[0].thinking_items.at(0).content, "Hm") << id;
  }
}

// The engine could add the answer to its history, and nobody could write another file.
TEST_F(EngineTurns, HaveEndedWithTheirAnswerAlsoWhereTheDiskIsFull) {
  const auto provider = ProviderKind::openai_chat;
  // In the first case nothing is stored but the beginning, in the second a part of the answer, and
  // in the third the model has called tools again after its answer.
  for (const char* id : {"not shown", "half shown", "interrupted"}) {
    SCOPED_TRACE(id);
    DialogTurnData turn{.turn_id = id, .session_id = "chat", .status = TurnStatus::inprogress};
    {
      SessionStore other(workspaces);  // as of a process that dies
      SessionTurns earlier(other);
      turn.turn_index = earlier.begin(turn, tree, {}, events);
      if (id == std::string("half shown")) {
        // Both sides have two rounds, but "They di" doesn't end with "They differ". So the last
        // stored round is replaced by the told one, and the count stays at 2.
        turn.model_rounds.resize(2);
        turn.model_rounds[1].text_items = {{.content = "They di"}};
        earlier.save(turn, {}, events);
      }
    }
    hold_turn(provider, id);
    // Without the receipt, only the last words in the history can tell how the turn ended.
    std::filesystem::remove(TurnReceipt::path(engine, id));
    const bool is_interrupted = id == std::string("interrupted");
    // The calls take away the receipt that the answer would have given, so the turn counts as
    // cancelled. No result lies between, so they join the round of the answer and there are still
    // 2 rounds.
    if (is_interrupted) say(provider, id, two_calls(provider), "assistant", "Looking");

    const DialogTurnData ended = turns.load("chat", {}).back();
    EXPECT_EQ(ended.turn_id, id);
    EXPECT_EQ(ended.status, is_interrupted ? TurnStatus::cancelled : TurnStatus::completed);
    ASSERT_EQ(ended.model_rounds.size(), 2);
    EXPECT_EQ(ended.model_rounds[1].text_items.at(0).content, "They differ");
  }
}

// The engine has taken such a turn over when somebody went on with the chat.
TEST_F(EngineTurns, OfVeryOldVersionsAreKnownByTheirPlaceAlsoInACopy) {
  store.create_session({}, {.session_id = "chat"}, events);
  // The id is empty, and the index 3 makes it "legacy_turn_3" for the engine. The turn must be
  // recognised as the same one, so one is loaded and not two.
  DialogTurnData old{.turn_index = 3, .session_id = "chat"};
  write_session_turn(*store.find_directory("chat", {}), old);
  hold_turn(ProviderKind::openai_chat, "legacy_turn_3");
  EXPECT_EQ(turns.load("chat", {}).size(), 1);

  const auto copy = branch_session(store, turns, "chat", {}, {}, events);
  // The history is copied only when one of the stored turns is found in it, so its being there
  // shows that the made-up id was used for the search too.
  EXPECT_TRUE(std::filesystem::exists(store.engine_sessions().of(copy.session_id).history()));
  EXPECT_EQ(turns.load(copy.session_id, {}).size(), 1);
}

TEST_F(EngineTurns, BringAChatAboutThatNobodyHasCreated) {
  hold_turn(ProviderKind::anthropic, "t1");
  // Subscribed before the turn begins, since the event that is expected comes during that call.
  auto heard = events.subscribe();
  turns.begin({.turn_id = "t2", .session_id = "chat"}, tree, {}, events);
  EXPECT_EQ(std::get<0>(heard.try_take().value())->payload["sessionId"], "chat");
  // "t2" has no words of its own; the name comes from "t1", of which only the engine knows.
  EXPECT_EQ(store.list_sessions({}).at(0).session_name, "Compare a and b");
}

// With pictures and whole results, which the application doesn't store.
TEST_F(EngineTurns, GoAlongToACopyUpToItsLastTurn) {
  store.create_session({}, {.session_id = "chat"}, events);
  for (const char* turn : {"t1", "t2", "t3"}) hold_turn(ProviderKind::openai_chat, turn);
  const auto copy = branch_session(store, turns, "chat", {}, "t2", events);
  const auto lines = [&](const std::string& id) {
    const auto history = files / "kernel_sessions" / id / "session.jsonl";
    return SessionTree::open(history, {}).active_context(ProviderKind::openai_chat).items;
  };
  WireItems expected = lines("chat");
  // Three turns of the same five items make 15, and the copy up to "t2" must have the first 10.
  expected.resize(expected.size() / 3 * 2);
  EXPECT_EQ(lines(copy.session_id), expected);

  // The engine knows nothing of this one.
  turns.save({.turn_id = "usage",
              .turn_index = 3,
              .session_id = "chat",
              .kind = DialogTurnKind::local_command},
             {}, events);
  // The last stored turn isn't in the history, so the copy ends with the latest one that is, "t3",
  // and nothing is cut off.
  EXPECT_EQ(lines(branch_session(store, turns, "chat", {}, {}, events).session_id), lines("chat"));
}

// What follows stays for the next time.
TEST_F(EngineTurns, LeaveOutATurnThatStillGoesOn) {
  hold_turn(ProviderKind::gemini, "t1");
  say(ProviderKind::gemini, "t2",
      wire_format(ProviderKind::gemini).user_message({{{"type", "input_text"}, {"text", "Go on"}}}),
      "user", "Go on");
  // Held to the end of the test. That the lock can't be had is what marks "t2" as going on;
  // otherwise, without a receipt, it would be settled as interrupted.
  const auto turn_lock = FileLock::acquire(engine.notes() / "turn.lock");
  const auto told = read_engine_turns(engine, "chat");
  ASSERT_EQ(told.size(), 2);
  EXPECT_EQ(told[1].status, TurnStatus::inprogress);
  EXPECT_EQ(told[1].user_message.content, "Go on");
  store.create_session({}, {.session_id = "chat"}, events);
  // "t2" was told above as far as it has got, but loading the chat must not take it in yet.
  EXPECT_EQ(turns.load("chat", {}).size(), 1);
}

TEST_F(EngineTurns, HaveThePartOfAnAnswerThatAKilledProcessHasLeft) {
  hold_turn(ProviderKind::gemini, "t1");
  // The receipt would make the turn completed whatever else was left behind.
  std::filesystem::remove(TurnReceipt::path(engine, "t1"));
  // Reads the files again with each call, so the lines below see what the unfinished answer has
  // changed in the meantime.
  const auto turn = [&] { return read_engine_turns(engine, "chat").back(); };
  const auto last = [&] { return turn().model_rounds.back(); };
  const std::size_t before = last().text_items.size();
  // It belongs to the turn that is already there, and no result lies between, so its text joins
  // the last round behind "They differ".
  UnfinishedAnswer answer(engine, "t1");
  answer.add("Half an ");
  answer.add("ans");
  ASSERT_EQ(last().text_items.size(), before + 1);
  EXPECT_EQ(last().text_items.back().content, "Half an ans");
  // The piece is a text of the assistant and stands last, yet it must not count as an answer that
  // ended the turn.
  EXPECT_EQ(turn().status, TurnStatus::cancelled);
  // With the piece forgotten, reading gives the history alone again.
  answer.forget();
  EXPECT_EQ(last().text_items.size(), before);
}

}  // namespace
}  // namespace brask
