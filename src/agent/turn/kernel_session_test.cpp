/*
 * Runs whole turns of a KernelSession against a scripted model and checks what the model was sent,
 * what the events told and what was left on disk. A test sets tools, config and ports on the
 * fixture, queues answers, then opens a session and runs it; where no answer is queued, the
 * expectations rely on the model saying "done". conversation() gives the messages of the latest
 * request, so the last answer isn't among them. Opening a session again on the same directory
 * stands for a restart or another process.
 */
#include "agent/turn/kernel_session.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <ranges>

#include "agent/turn/late_words.h"
#include "agent/turn/test_session.h"
#include "agent/turn/turn_lock.h"
#include "agent/working_time.h"
#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/async/watched.h"
#include "base/time/wall_clock.h"
#include "models/wire/test_model.h"

namespace brask {
namespace {

using testing::ElementsAre;

// The first two calls must run at once: together() returns when two have been counted, so one
// after the other they would hang. Slow sleeps 30 ms longer and ends last, yet its result stands
// first. Messages 0 to 2 are the prompt, "go" and the calls, so the five results are at 3 to 7.
TEST_F(KernelSessionTest, KeepsResultsInTheOrderOfTheCalls) {
  Watched<int> running;
  const auto together = [&] {
    running.update([](int& count) { ++count; });
    wait_for(running.until([](int count) { return count >= 2; }));
    return std::string("together");
  };
  tool("Slow", [&] {
    together();
    sleep_for(std::chrono::milliseconds(30));
    return std::string("slow");
  });
  tool("Fast", together);
  // Gives 2 when it starts after both others were counted. The last call of Fast has broken JSON
  // and doesn't run, so it adds nothing.
  tool(
      "Alone", [&] { return std::to_string(running.get()); }, false);
  answer(calls({{"Slow", "{}"}, {"Fast", "{}"}, {"Alone", "{}"}, {"Gone", "{}"}, {"Fast", "{"}}));
  auto session = open();
  const TurnOutcome outcome = run(session, "go");
  EXPECT_EQ(outcome.status, TerminalStatus::completed);
  EXPECT_EQ(outcome.text, "done");
  const auto messages = conversation();
  ASSERT_EQ(messages.size(), 8u);
  EXPECT_EQ(messages[3], "tool slow");
  EXPECT_EQ(messages[4], "tool together");
  EXPECT_EQ(messages[5], "tool 2");
  EXPECT_EQ(messages[6], "tool [harness] unknown tool: Gone");
  EXPECT_NE(messages[7].find("[harness] "), std::string::npos);
  // All five calls count, also the unknown tool and the broken arguments, which are the two
  // errors.
  EXPECT_EQ(session.counters().tool_calls, 5u);
  EXPECT_EQ(session.counters().tool_errors, 2u);
}

// What nobody was asked about can only look. When that wasn't enough, the user is asked.
TEST_F(KernelSessionTest, TellsToolsThatNobodyWasAsked) {
  struct Port : AllowAll {
    Guarded<std::vector<bool>> in_vain;

    ApprovalDecision authorize(const PermissionRequest& request) override {
      in_vain.lock()->push_back(request.looked_in_vain);
      // Approving with true lets the tool run unasked, which it sees in its context; false stands
      // for a user who was asked.
      return ApprovalDecision::approve(!request.looked_in_vain);
    }
  };
  struct Looker : TestTool {
    Looker() { name_ = "look"; }
    Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
      return {ExecShellIntent{std::string(*arguments["command"].text()), ""}};
    }
    ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
      return {.text = "", .looked_in_vain = context.unasked && arguments["command"] == "touch x"};
    }
  };
  const auto port = std::make_shared<Port>();
  permissions = port;
  tools = {std::make_shared<Looker>()};
  for (const char* command : {"ls", "ls", "touch x", "touch x"}) {
    const std::string arguments = write_json({{"command", command}});
    answer(calls({{"look", arguments}}));
  }
  auto session = open();
  run(session, "Look around");
  // There is one request for each call. The first "touch x" runs unasked and says that it has
  // looked in vain, so the same call made again comes with the flag set. The repeated "ls" shows
  // that repetition alone doesn't set it.
  EXPECT_EQ(*port->in_vain.lock(), (std::vector<bool>{false, false, false, true}));
}

TEST_F(KernelSessionTest, KnowsBeforeTheUserIsAskedWhatWouldFail) {
  struct Port : AllowAll {
    ApprovalDecision authorize(const PermissionRequest& request) override {
      if (request.fails_anyway()) return ApprovalDecision::deny("it would fail");
      return ApprovalDecision::deny("asked");
    }
  };
  struct Editor : TestTool {
    Editor() { name_ = "Edit"; }
    Intents permission_intents(const Json&, const EngineSettings&) const override {
      return {WritePathIntent{"a"}};
    }
    ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
      if (arguments["fits"] != true) return ToolOutput::error("not found");
      context.workspace.write_file("a", "b");
      return {.text = "written"};
    }
  };
  // A workspace that notes writes. The call that fits would write "a" if its trial reached this,
  // so `is_written` has to stay false.
  struct Elsewhere : NoWorkspace {
    bool is_written = false;

    WorkingDirectory root() const override { return {"/there", true}; }
    WorkspaceStat stat(const std::string&) override { return {}; }
    void write_file(const std::string&, std::string_view) override { is_written = true; }
  };
  const auto elsewhere = std::make_shared<Elsewhere>();
  permissions = std::make_shared<Port>();
  tools = {std::make_shared<Editor>()};
  for (const bool is_here : {true, false}) {
    if (!is_here) workspace = elsewhere;
    answer(calls({{"Edit", R"({"fits": false})"}, {"Edit", R"({"fits": true})"}}));
    auto session = open();
    run(session, "go");
    const auto messages = conversation();
    ASSERT_GE(messages.size(), 5u);
    // The first call gets the tool's own error instead of the port's words, so the tool was tried
    // before the answer was settled. For the second the trial went well, and the port's "asked"
    // comes through. Only the last two messages are looked at, since the second session goes on
    // with the history of the first.
    EXPECT_EQ(messages[messages.size() - 2], "tool not found");
    EXPECT_EQ(messages.back(), "tool [permission denied] asked");
  }
  EXPECT_FALSE(elsewhere->is_written);
}

TEST_F(KernelSessionTest, StopsToolsAfterTheTimeThatTheUserGivesThem) {
  tool("Slow", [] {
    sleep_for(std::chrono::minutes(1));
    return std::string();
  });
  tool("Ask", [] {
    // The call takes 1.2 s, longer than the limit of 1 s, but the time spent waiting for the user
    // isn't counted. Without this object it would be stopped as Slow is.
    const WaitingForUser waiting;
    sleep_for(std::chrono::milliseconds(1200));
    return std::string("yes");
  });
  tool_seconds = 1;
  answer(calls({{"Slow", "{}"}, {"Ask", "{}"}}));
  auto session = open();
  EXPECT_EQ(run(session, "go").text, "done");
  const auto messages = conversation();
  ASSERT_EQ(messages.size(), 5u);
  EXPECT_THAT(messages[3], testing::HasSubstr("stopped after 1 s"));
  EXPECT_EQ(messages[4], "tool yes");
}

// In a large workspace that takes a while.
TEST_F(KernelSessionTest, MakesItsFirstCheckpointWhileTheModelThinks) {
  struct Slow : CheckpointPort {
    Watched<bool> model_asked;
    std::atomic<bool> made = false;
    std::optional<std::string> capture_boundary(const std::string&, const std::string&,
                                                std::uint64_t, Boundary) override {
      // If the turn waited for the checkpoint before it asked the model, this would give up after
      // 20 s and note false. The bound makes that a failed test instead of one that hangs.
      wait_any(model_asked.until(true), at(after(std::chrono::seconds(20))));
      sleep_for(std::chrono::milliseconds(20));
      made = model_asked.get();
      return "c";
    }
  };
  const auto slow = std::make_shared<Slow>();
  checkpoints = slow;
  answers.lock()->push_back([&](const Json&) {
    slow->model_asked.set(true);
    return calls({{"Change", "{}"}});
  });
  bool was_made = false;
  tool("Change", [&] {
    // The tool may change something, so the checkpoint has to be complete before it starts. The 20
    // ms above make it late enough to notice when nobody waits for it.
    was_made = slow->made;
    return std::string("changed");
  });
  auto session = open();
  run(session, "go");
  EXPECT_TRUE(was_made);
}

TEST_F(KernelSessionTest, AsksAnotherModelWhereTheFirstCannotBeAsked) {
  const std::string address = config.api_base;
  config.api_base = "http://127.0.0.1:1/v1";
  config.request_max_retries = 0;
  config.stand_ins = {[](EngineSettings& it) { it.model = "also gone"; },
                      [&](EngineSettings& it) { it.api_base = address, it.model = "third"; },
                      [](EngineSettings& it) { it.model = "fourth"; }};
  auto session = open();
  answer({{"error", {{"message", "Request too large"}}}, {"status", 429}});
  EXPECT_EQ(run(session, "Well?").text, "done");
  // The replacement stays in the settings of the session after the turn, and the history notes it.
  EXPECT_EQ(session.config().model, "fourth");
  EXPECT_THAT(history(), testing::HasSubstr("fourth"));
}

TEST_F(KernelSessionTest, ShowsWhatAServiceHasSealedToThatServiceOnly) {
  // Each seals its thoughts with a word of its own, and notes the seals that it gets to see.
  struct Service {
    std::string word;
    Guarded<std::string> seen;
    std::atomic<bool> refuses = false;
    TestServer server{[this](TestServer::Connection& connection) {
      for (std::string request; !(request = connection.request()).empty();) {
        const Json body = parse_json(request.substr(request.find("\r\n\r\n") + 4));
        // Only the seals of the latest request are held, so a request without any leaves this
        // empty.
        seen.lock()->clear();
        for (const Json& item : *body["input"].array()) {
          *seen.lock() += item["encrypted_content"].text().value_or("");
        }
        if (refuses && !seen.lock()->empty()) {
          connection.send("HTTP/1.1 400 No\r\nContent-Length: 0\r\n\r\n");
          continue;
        }
        const Json thought = {
            {"type", "reasoning"}, {"summary", JsonArray()}, {"encrypted_content", word}};
        const Json message = {{"type", "message"},
                              {"role", "assistant"},
                              {"content", JsonArray{{{"type", "output_text"}, {"text", "Yes"}}}}};
        connection.answer(
            write_json({{"status", "completed"}, {"output", JsonArray{thought, message}}}),
            "Content-Type: application/json\r\n");
      }
    }};
  };
  Service first{.word = "A"};
  Service second{.word = "B"};
  config.provider = ProviderKind::openai_responses;
  auto session = open();
  std::string seen;
  for (Service* service : {&first, &first, &second, &first, &second}) {
    config.api_base = service->server.url("/v1");
    session.set_config(config);
    EXPECT_EQ(run(session, "Well?").status, TerminalStatus::completed);
    seen += *service->seen.lock() + " ";
  }
  // Turn by turn: the first service sees nothing, then its own A; the second sees nothing of the
  // As; the first then gets two thoughts of its own, AA; the second at last sees its B. Each part
  // ends with a space, and an empty one is just that space.
  EXPECT_EQ(seen, " A  AA B ");
  // It may have changed its mind about its own.
  second.refuses = true;
  // The request still brings seals of B and is refused with 400. The turn completes all the same,
  // so it was sent again without them.
  EXPECT_EQ(run(session, "Well?").status, TerminalStatus::completed);
  second.refuses = false;
  EXPECT_EQ(run(session, "Well?").status, TerminalStatus::completed);
  // There is one B, not three: the older seals were given up with the refusal, and this one came
  // with the answer that followed it.
  EXPECT_EQ(*second.seen.lock(), "B");
}

TEST_F(KernelSessionTest, LetsTheModelLookUpAndCallDeferredTools) {
  struct DeferredTool : TestTool {
    bool is_deferred() const override { return true; }
    Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
      return {NetworkIntent{write_json(arguments)}};
    }
    ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
      return {.text = "got " + write_json(arguments)};
    }
  };
  struct Box : KernelExtension {
    std::vector<ToolSet::Tool> tools;
    bool is_ruled_out = false;
    std::string_view id() const override { return "box"; }
    bool rules_out(std::string_view) const override { return is_ruled_out; }
    // Gives the tools anew for each turn, so a change of `tools` between two runs is like a server
    // that comes or goes.
    void before_turn(BeforeTurnCtx& turn) override { turn.tools = tools; }
  };
  const auto made = std::make_shared<DeferredTool>();
  made->name_ = "box_get";
  const auto box = std::make_shared<Box>();
  box->tools = {made};
  extensions = {box};
  auto session = open();
  answer(calls({{"GetToolSpec", R"({"names":["box_get"]})"}}));
  // The first two calls can run, with arguments and without. The third names no known tool, the
  // fourth has a list where an object belongs, and the fifth puts its argument beside `arguments`.
  answer(calls({{"CallDeferredTool", R"({"name":"box_get","arguments":{"a":1}})"},
                {"CallDeferredTool", R"({"name":"box_get"})"},
                {"CallDeferredTool", R"({"name":"gone"})"},
                // Nobody could say of these what they ask permission for.
                {"CallDeferredTool", R"({"name":"box_get","arguments":["a",1]})"},
                {"CallDeferredTool", R"({"name":"box_get","a":1})"}}));
  run(session, "go");
  const auto messages = conversation();
  ASSERT_EQ(messages.size(), 10u);
  EXPECT_THAT(messages[3], testing::HasSubstr(R"("description": "For tests.")"));
  EXPECT_EQ(messages[5], R"(tool got {"a":1})");
  EXPECT_EQ(messages[6], "tool got {}");
  EXPECT_EQ(messages[7], "tool [harness] unknown tool: gone");
  EXPECT_EQ(messages[8], "tool [harness] invalid tool call: `arguments` must be an object");
  EXPECT_EQ(messages[9], messages[8]);
  // The three bad calls are turned down before permission is asked, so only two requests arrive
  // here, under the tool's own name. The list of events below has no line for the bad ones either.
  EXPECT_THAT(*permissions->asked.lock(),
              testing::UnorderedElementsAre(R"(box_get {"a":1})", "box_get {}"));
  EXPECT_THAT(*events->seen.lock(), ElementsAre("GetToolSpec done", "CallDeferredTool box_get done",
                                                "CallDeferredTool box_get done", "completed"));
  const auto tools_told = [&] {
    const auto seen = requests.lock();
    const JsonArray* told = seen->back()["tools"].array();
    return told ? told->size() : 0;
  };
  // These are GetToolSpec and CallDeferredTool. box_get isn't a tool of the request itself and is
  // reached through the second.
  EXPECT_EQ(tools_told(), 2u);

  box->tools = {};
  run(session, "go on");
  EXPECT_EQ(tools_told(), 2u);  // these stand in front of all that was said
  EXPECT_THAT(conversation().back(), testing::ContainsRegex("gone.*\n- box_get\n\ngo on"));

  box->tools = {made};
  box->is_ruled_out = true;
  run(session, "once more");
  // The tool is offered again but ruled out, so the model isn't told that it has come.
  EXPECT_EQ(conversation().back(), "user once more");
}

// The cancel meets the first call in its sleep, and the second hasn't begun. Both have a result in
// the next request, in different words, since a call must not stand in the history without one.
// The events tell of just one finished call.
TEST_F(KernelSessionTest, AnswersEveryCallOfACancelledTurn) {
  Watched<bool> sleeping;
  tool(
      "Sleep",
      [&] {
        sleeping.set(true);
        sleep_for(std::chrono::hours(1));
        return std::string();
      },
      false);
  answer(calls({{"Sleep", "{}"}, {"Sleep", "{}"}}));
  auto session = open();
  auto turn = spawn([&] { return run(session, "go"); });
  // Without this wait the cancel could come before the tool runs, and the results would read
  // differently.
  wait_for(sleeping.until(true));
  session.queue()->cancel();
  EXPECT_EQ(turn.join().status, TerminalStatus::cancelled);

  run(session, "again");
  EXPECT_THAT(conversation(),
              ElementsAre("system prompt", "user go", "assistant ", "tool tool execution cancelled",
                          "tool [interrupted by the user before this finished]", "user again"));
  EXPECT_THAT(*events->seen.lock(), ElementsAre("Sleep done", "cancelled", "completed"));
}

TEST_F(KernelSessionTest, GoesOnAfterACrash) {
  tool("Read", [] { return std::string("text"); });
  answer(calls({{"Read", "{}"}}));
  {
    auto session = open();
    run(session, "go");
  }
  // Cut the file behind the call, as if the process had died then.
  const auto path = directory / "s" / "session.jsonl";
  std::string history = read_file(path).value();
  // This ends the file in the middle of the line that holds the result: the call stands there
  // unanswered, and the last line is torn. The "done" behind it is gone too, which leaves five
  // messages in the next request.
  history.resize(history.find("\"toolName\":\"Read\""));
  std::ofstream(path) << history;

  auto session = open();
  run(session, "go on");
  const auto messages = conversation();
  ASSERT_EQ(messages.size(), 5u);
  // The history can't show whether the tool did its work before the end, so the model reads that
  // it may have run instead of a plain failure.
  EXPECT_NE(messages[3].find("tool [harness] this tool may have run"), std::string::npos);
  EXPECT_EQ(messages[4], "user go on");
}

TEST_F(KernelSessionTest, TakesInputWhileItWorks) {
  auto session = open();
  // The push comes while the model is being asked, when the turn takes input. "first" alone would
  // have ended the turn, but the waiting words make it ask once more, and the outcome is the
  // second answer.
  answers.lock()->push_back([&](const Json&) {
    session.queue()->try_push_steering("also");
    return says("first");
  });
  EXPECT_EQ(run(session, "go").text, "done");
  EXPECT_THAT(conversation(),
              ElementsAre("system prompt", "user go", "assistant first", "user also"));
  EXPECT_THAT(*events->seen.lock(), ElementsAre("steered also", "completed"));
}

TEST_F(KernelSessionTest, KeepsWhatWasSaidToATurnThatFailsOrIsStopped) {
  // The model answers with an error in both passes, but in the second the cancel comes before it
  // and decides the status. The second session goes on with the history of the first, whose final
  // answer keeps the words of the two passes apart.
  for (const bool fails : {true, false}) {
    auto session = open();
    events->seen.lock()->clear();
    answers.lock()->push_back([&](const Json&) -> Json {
      session.queue()->try_push_steering("also");
      if (!fails) session.queue()->cancel();
      return {{"error", {{"message", "no such model"}}}};
    });
    run(session, "go");
    run(session, "again");
    // No answer came after "go" and "also", so the next request joins them with "again" into one
    // user message.
    EXPECT_EQ(conversation().back(), "user go\n\nalso\n\nagain");
    EXPECT_THAT(*events->seen.lock(),
                ElementsAre("steered also", fails ? "error" : "cancelled", "completed"));
  }
}

// "Commit all and push" was written while the code was being changed.
TEST_F(KernelSessionTest, TellsThatAMessageHasWaitedForWorkThatIsntDone) {
  struct Case {
    const char* end;
    const char* told;  // nothing when the work is done, or the user knows that it isn't
    bool is_written_later = false;
  };
  const Case cases[] = {{"done", nullptr},
                        {"stopped", "was stopped"},
                        {"stopped", nullptr, true},
                        {"failed", "has failed"},
                        {"killed", "was cut off"}};
  for (const auto& [end, told, is_written_later] : cases) {
    SCOPED_TRACE(end);
    auto session = open();
    const std::string how = end;
    std::uint64_t written = 0;
    answers.lock()->push_back([&](const Json&) -> Json {
      // Taken while the turn works. The 5 ms put the end of the turn clearly later, so the message
      // below counts as written before that end.
      written = now_ms();
      sleep_for(std::chrono::milliseconds(5));
      if (how == "stopped") session.queue()->cancel();
      return how == "failed" ? Json({{"error", "no"}}) : says("half");
    });
    // Each case needs a turn id of its own, because the receipts are found by it and all cases
    // share one directory. The third would otherwise have the id of the second.
    const std::string work = std::string("write ") + end + (is_written_later ? "later" : "");
    session.run({.text = "write", .turn_id = work}, session.queue()->cancel_epoch());
    // Without its receipt the turn looks as if the program had died in the middle of it.
    if (how == "killed") std::filesystem::remove(TurnReceipt::path(directory / "s", work));
    if (is_written_later) {
      sleep_for(std::chrono::milliseconds(5));
      written = now_ms();
    }
    session.run({.text = "check", .written_at = written}, session.queue()->cancel_epoch());
    const std::string heard = conversation().back();
    EXPECT_EQ(heard.find(kLookFirst) != heard.npos, told != nullptr) << heard;
    EXPECT_TRUE(!told || heard.find(told) != heard.npos) << heard;
    // The user gets a notice in just those cases in which the model gets the hint. It is cleared
    // afterwards so that the next case starts without one.
    EXPECT_EQ(events->notice.lock()->empty(), !told);
    events->notice.lock()->clear();
    // That turn has run to its end, and "the turn before" is that one now.
    session.run({.text = "push", .written_at = written}, session.queue()->cancel_epoch());
    EXPECT_EQ(conversation().back(), "user push");
  }
}

TEST_F(KernelSessionTest, TellsAModelThatRepeatsItself) {
  tool("Read", [] { return std::string("text"); });
  auto session = open();
  // Three equal results in a row bring the hint, which is then the last message of the fourth
  // request.
  for (int round = 0; round < 3; ++round) answer(calls({{"Read", "{}"}}));
  run(session, "go");
  EXPECT_TRUE(conversation().back().starts_with("user Recent read-only tool calls returned"));

  // What the user says is a new beginning, and so is a turn.
  for (int round = 0; round < 4; ++round) {
    // The words pushed in round 1 split the four equal reads into two and two, so neither part
    // gets to three. The three reads of the turn before don't count on either, and the number of
    // interventions stays at 1.
    answers.lock()->push_back([&, round](const Json&) {
      if (round == 1) session.queue()->try_push_steering("look again");
      return calls({{"Read", "{}"}});
    });
  }
  run(session, "go on");
  EXPECT_EQ(conversation().back(), "tool text");
  const Json meta = parse_json(read_file(directory / "s" / ".state" / "meta.json").value());
  EXPECT_EQ(meta["loop_interventions"], 1);
}

TEST_F(KernelSessionTest, FoldsOldOutputsWhenTheContextIsNearlyFull) {
  int reads = 0;
  tool("Read", [&] { return std::to_string(++reads) + std::string(5000, 'x'); });
  // With a threshold of one token, whatever the conversation holds counts as too much, so the test
  // needs no large context to see folding.
  config.compaction.threshold_tokens = 1;
  for (int round = 0; round < 5; ++round) answer(calls({{"Read", "{}"}}));
  {
    auto session = open();
    run(session, "go");
  }
  // The results stand at 3, 5, 7 and so on, each behind its call. The oldest is folded, and the
  // second is still whole.
  const std::string folded = conversation()[3];
  EXPECT_TRUE(folded.starts_with("tool [epistemic-decay: ")) << folded;
  EXPECT_TRUE(conversation()[5].starts_with("tool 2xxx"));

  // Else the cache of the service would be of no use.
  config.compaction.threshold_tokens.reset();
  auto session = open();
  run(session, "go on");
  // The threshold is no longer low, yet the folded output reads exactly as before the restart, and
  // the second hasn't been folded meanwhile. Both matter for the part that requests have in
  // common.
  EXPECT_EQ(conversation()[3], folded);
  EXPECT_TRUE(conversation()[5].starts_with("tool 2xxx"));
}

// The user may ask for something else in a picture, and what a request has in common with the one
// before comes from the cache of the service.
TEST_F(KernelSessionTest, SendsImagesAsLongAsThereIsRoom) {
  const auto look = std::make_shared<TestTool>();
  look->name_ = "Look";
  look->run = [] { return std::string("Attached."); };
  look->images = {{{"type", "input_image"}, {"image_url", "data:image/png;base64,AAAA"}}};
  tools.push_back(look);
  auto session = open();
  // The queue was never cancelled, so its epoch is still 0.
  session.run({.text = "look", .images = look->images}, 0);
  // The number in the arguments makes each call differ from the one before.
  for (int round = 0; round < 44; ++round) {
    answer(calls({{"Look", R"({"at": )" + std::to_string(round) + "}"}}));
  }
  run(session, "and at these");
  auto later = open();  // after a restart
  run(later, "again");

  const std::vector<Json> seen = *requests.lock();
  // There is one request for the first turn, 44 that get a call and one that ends the second turn,
  // and one after the restart.
  ASSERT_EQ(seen.size(), 47u);
  int changed = 0;
  std::size_t most = 0;
  for (std::size_t at = 1; at < seen.size(); ++at) {
    const JsonArray& before = *seen[at - 1]["messages"].array();
    const JsonArray& now = *seen[at]["messages"].array();
    // Counts the requests that don't begin with all the messages of the one before. With 45 images
    // and room for 20, leaving out one for each new one would change 25 requests; only three
    // changes show that several are left out at a time.
    changed += !std::ranges::equal(before, now | std::views::take(before.size()));
    const std::string text = write_json(now);
    std::size_t images = 0;
    // The data of an image is exactly AAAA, closed by a quote, so each image is found once even
    // though the search moves on by a single character.
    for (std::size_t place = 0; (place = text.find("AAAA", place)) != text.npos; ++place) ++images;
    most = std::max(most, images);
  }
  EXPECT_EQ(changed, 3);
  EXPECT_EQ(most, 20u);
}

TEST_F(KernelSessionTest, SaysWhichImagesTheModelDoesntSee) {
  struct PictureTool : TestTool {
    ToolOutput execute(const Json&, const ToolCtx&) const override {
      const Json image{{"type", "input_image"}, {"image_url", "data:image/png;base64,AAAA"}};
      return {.text = "a picture", .images = {image, image}};
    }
  };
  const auto made = std::make_shared<PictureTool>();
  made->name_ = "Look";
  tools.push_back(made);
  // Eleven calls bring two images each, 22 in all, where a request has room for 20. The first ten
  // results, at 3 to 12, use that up, so the eleventh has to say that neither of its two is shown.
  answer(calls(std::vector<std::pair<std::string, std::string>>(11, {"Look", "{}"})));
  auto session = open();
  run(session, "go");
  const auto messages = conversation();
  EXPECT_EQ(messages.at(12), "tool a picture");
  EXPECT_THAT(messages.at(13), testing::HasSubstr("0 of 2 image(s) shown"));
}

// It would refuse all that comes later as well. What it has taken before stays.
TEST_F(KernelSessionTest, LeavesOutOnlyImagesThatTheServiceHasRefused) {
  const auto image = [](int at) {
    return Json{{"type", "input_image"},
                {"image_url", "data:image/png;base64,AAA" + std::to_string(at)}};
  };
  // Gives the digits of the images that the latest request had, such as "12345" when the sixth was
  // left out.
  const auto shown = [&] {
    const std::string request = write_json(requests.lock()->back());
    std::string all;
    for (char at = '1'; at <= '6'; ++at) {
      if (request.find(std::string("base64,AAA") + at) != request.npos) all += at;
    }
    return all;
  };
  struct Case {
    int status;
    const char* message;
    int refusals;  // of the message that has the sixth, and of those that come later
    const char* shown;
    bool is_told = false;
  };
  // Where the status or the words point to images, one refusal is enough to leave out the sixth.
  // Another 400 is put to the test in the next turn: the request goes out with the image and, if
  // it is refused again, once more without it. The image is blamed only if that last try is
  // answered. 401 and 403 aren't blamed on it.
  const Case kCases[] = {
      {400, "messages.9.content.1.image: image exceeds 5 MB maximum", 1, "12345", true},
      {413, "Request Entity Too Large", 1, "12345", true},
      {415, "Unsupported", 1, "12345", true},
      {404, "No endpoints found that support image input", 1, "12345", true},
      {400, "Your credit balance is too low", 1, "123456"},
      {400, "Your credit balance is too low", 3, "123456"},  // the same without it
      {400, "Invalid request", 2, "12345"},                  // but not without it
      {401, "Who are you?", 2, "123456"},
      {403, "Not in your country", 1, "123456"}};
  const auto refuse = [&](const Case& it) {
    answer({{"error", {{"message", it.message}}}, {"status", it.status}});
  };
  for (const Case& it : kCases) {
    std::filesystem::remove_all(directory / "s");
    config.model = "one";
    auto session = open();
    const auto show = [&](int at) {
      return session.run({.text = "look", .images = {image(at)}}, session.queue()->cancel_epoch());
    };
    for (int at = 1; at <= 5; ++at) show(at);
    refuse(it);
    // The sixth image meets the first refusal here. The turn fails in each case, but only where
    // images are clearly the reason does the text say that the model doesn't see them.
    const TurnOutcome outcome = show(6);
    EXPECT_EQ(outcome.status, TerminalStatus::error) << it.message;
    EXPECT_EQ(outcome.text.find("doesn't see the images") != std::string::npos, it.is_told);
    // Queues the refusals that remain. With three in all, "go on" is refused both with the image
    // and without it, and the second "go on" is answered. With two, a 400 has its retry answered,
    // while a 401 ends the turn and leaves the answer to the second "go on".
    for (int refusal = 1; refusal < it.refusals; ++refusal) refuse(it);
    run(session, "go on");
    if (it.refusals > 1) run(session, "go on");
    EXPECT_EQ(shown(), it.shown) << it.message;
    // A refusal left over would mean that the session made fewer requests than the case describes.
    EXPECT_TRUE(answers.lock()->empty());

    // Another model may take it, or none at all; that says nothing of the first.
    config.model = "two";
    auto other = open();
    run(other, "go on");
    EXPECT_EQ(shown(), "123456") << it.message;
    config.model = "blind";
    auto blind = open();
    // This model has not taken a single image yet, so its refusal leaves out all six at once, and
    // the same turn still completes.
    answer({{"error", {{"message", "This model takes text only"}}}});
    EXPECT_EQ(run(blind, "go on").status, TerminalStatus::completed);
    EXPECT_EQ(shown(), "");
    config.model = "one";
    auto again = open();
    run(again, "go on");
    // What was noted for "one" has outlived the turns of two other models and the opening of new
    // sessions.
    EXPECT_EQ(shown(), it.shown) << it.message;
  }
}

// Else one look at a picture would end the turn of a model that sees none.
TEST_F(KernelSessionTest, GoesOnWithoutImagesOfToolsThatTheServiceRefuses) {
  auto look = std::make_shared<TestTool>();
  look->name_ = "Look";
  look->run = [] { return std::string("Attached."); };
  look->images = {{{"type", "input_image"}, {"image_url", "data:image/png;base64,AAAA"}}};
  tools.push_back(look);
  answer(calls({{"Look", "{}"}}));
  answer({{"error", {{"message", "This model takes text only"}}}});
  auto session = open();
  EXPECT_EQ(run(session, "look").status, TerminalStatus::completed);
  const std::vector<Json> seen = *requests.lock();
  // The first request gets the call, the second has the image and is refused, and the third goes
  // without it, with a word on why.
  ASSERT_EQ(seen.size(), 3u);
  EXPECT_NE(write_json(seen[1]).find("base64,AAAA"), std::string::npos);
  EXPECT_EQ(write_json(seen[2]).find("base64,AAAA"), std::string::npos);
  EXPECT_NE(write_json(seen[2]).find("has refused the images"), std::string::npos);

  // Nor do they count as a part of the conversation.
  session.switch_branch(session.history().active_leaf(), "");
  // switch_branch counts the context anew from what the model would read, even when the leaf stays
  // the same. So this number shows whether the refused image is still a part of it.
  const Json meta = parse_json(read_file(directory / "s" / ".state" / "meta.json").value());
  EXPECT_LT(meta["last_context_tokens"].natural(), 500u);
}

TEST_F(KernelSessionTest, StopsAtItsLimits) {
  tool("Read", [] { return std::string("text"); });
  // Despite its name the setting limits the rounds within one turn. The third answer isn't asked
  // for, and two calls with 10 input tokens each make the 20 below.
  config.max_turns = 2;
  for (int round = 0; round < 3; ++round) answer(calls({{"Read", "{}"}}));
  auto session = open();
  const TurnOutcome outcome = run(session, "go");
  EXPECT_EQ(outcome.status, TerminalStatus::stopped_max_turns);
  EXPECT_EQ(outcome.text, "reached max rounds (2)");

  const Json meta = parse_json(read_file(directory / "s" / ".state" / "meta.json").value());
  EXPECT_EQ(meta["model_calls"], 2);
  EXPECT_EQ(meta["input_tokens"], 20);
  EXPECT_EQ(meta["status"], "stopped_max_turns");
}

TEST_F(KernelSessionTest, StopsWhenItHasUsedUpItsTokens) {
  tool("Read", [] { return std::string("text"); });
  // Each round uses 11 tokens: after two it is 22, below the limit, and after the third 33, which
  // ends the turn with the fourth answer unused. The second turn stops at 33 as well, so the count
  // begins anew with each turn.
  config.max_turn_tokens = 30;
  auto session = open();
  for (int turn = 0; turn < 2; ++turn) {
    for (int round = 0; round < 4; ++round) answer(calls({{"Read", "{}"}}));
    const TurnOutcome outcome = run(session, "go");
    EXPECT_EQ(outcome.status, TerminalStatus::stopped_max_cost);
    EXPECT_EQ(outcome.text, "the turn has used 33 tokens, and max_turn_tokens is 30");
    // Takes away the answer that wasn't asked for, else the next turn would begin with it.
    answers.lock()->clear();
  }
}

TEST_F(KernelSessionTest, CountsBrokenAnswersAmongTheTokensOfATurn) {
  const std::string half = TestModel::delta({{"content", "Half"}});
  const std::string usage =
      TestModel::event(R"({"usage":{"prompt_tokens":2000,"completion_tokens":1}})");
  config.stream = true;
  config.max_turn_tokens = 3000;
  // Where the service hasn't told yet, the size of the request counts.
  for (const std::string& broken : {half + usage, half}) {
    // Both streams break off without an end, so the answer is asked for again. With usage, one try
    // counts 2001 tokens and two 4002, more than the 3000 allowed. Without it, the 8000 characters
    // of the request have to be taken for some 1500 to 3000 tokens to give the same two requests.
    TestModel model({TestModel::streams(broken)});
    config.api_base = model.config().api_base;
    std::filesystem::remove_all(directory / "s");
    auto session = open();
    EXPECT_EQ(run(session, std::string(8000, 'x')).status, TerminalStatus::stopped_max_cost);
    EXPECT_EQ(model.requests().size(), 2u);
  }
}

// Such as a model whose answers are too short for the file that it wants to write.
TEST_F(KernelSessionTest, EndsATurnThatGetsNowhere) {
  int reads = 0;
  // The calls are well formed and the tool itself fails, each time with another text. Twelve such
  // rounds must not end the turn.
  tool("Read", [&]() -> std::string { throw Failure("not yet " + std::to_string(++reads)); });
  auto session = open();
  // Somebody may wait for a server by calls that fail.
  for (int round = 0; round < 12; ++round) answer(calls({{"Read", "{}"}}));
  EXPECT_EQ(run(session, "wait").status, TerminalStatus::completed);
  // Neither call can run: the arguments of one are cut off, and the other names a tool that isn't
  // there. The turn gives up after ten such answers, so two of the twelve are left.
  for (int round = 0; round < 12; ++round) answer(calls({{"Read", "{\"a\""}, {"Write", "{}"}}));
  const TurnOutcome outcome = run(session, "go");
  EXPECT_EQ(outcome.status, TerminalStatus::error);
  EXPECT_THAT(outcome.text, testing::HasSubstr("10 answers in a row"));
  EXPECT_EQ(answers.lock()->size(), 2u);
}

TEST_F(KernelSessionTest, AsksAgainWhenTheAnswerIsEmpty) {
  auto session = open();
  // The empty answer is asked for once more, which makes two requests.
  answer(says(""));
  EXPECT_EQ(run(session, "go").text, "done");
  EXPECT_EQ(requests.lock()->size(), 2u);
  // Reasoning without words counts as empty, and so does a lone space. Two empty answers in a row
  // end the turn with an error, but the session can go on, as the last run shows.
  answer({{"role", "assistant"}, {"content", nullptr}, {"reasoning_content", "Hm."}});
  answer(says(" "));
  EXPECT_EQ(run(session, "go").status, TerminalStatus::error);
  EXPECT_EQ(run(session, "go").text, "done");
}

TEST_F(KernelSessionTest, AsksAnotherModelWhereOneAnswersNothing) {
  config.stand_ins = {[](EngineSettings& now) { now.model = "other"; }};
  auto session = open();
  for (int at = 0; at < 2; ++at) answer(says(""));
  EXPECT_EQ(run(session, "go").text, "done");
  EXPECT_EQ(requests.lock()->back()["model"], "other");

  // The next turn doesn't wait for the first one again, unless that may be reached by now.
  session.set_config(config);
  EXPECT_EQ(run(session, "on").text, "done");
  EXPECT_EQ(requests.lock()->size(), 4u);
  EXPECT_EQ(requests.lock()->back()["model"], "other");
  config.api_key = "another key";
  session.set_config(config);
  EXPECT_EQ(run(session, "on").text, "done");
  EXPECT_EQ(requests.lock()->back()["model"], config.model);
}

TEST_F(KernelSessionTest, TellsThatACallInWordsWasNotRun) {
  int reads = 0;
  tool("Read", [&] { return std::to_string(++reads); });
  auto session = open();
  // Several ways to write a call as text: bare JSON, JSON in a fence behind some words, JSON with
  // other names for its fields, and tags, the last of them cut off before they close.
  const char* const kCalls[] = {
      R"({"name": "Read", "arguments": {"path": "a"}})",
      "I'll look.\n```json\n{\"name\": \"Read\", \"parameters\": {}}\n```",
      "```json\n{\"tool\": \"Read\", \"path\": \"a\"}\n```",
      "<tool_call>\n<function=Read>\n</tool_call>",
      "I'll look.\n<function=Read>\n<parameter=path>a"};
  for (const char* text : kCalls) {
    answer(says(text));
    EXPECT_EQ(run(session, "go").text, "done") << text;
    EXPECT_THAT(conversation().back(), testing::StartsWith("user [harness] Nothing was run"))
        << text;
    // The model is told once. If it then writes a call in words again, it isn't asked a third
    // time, and the outcome itself says that nothing was run.
    answer(says(text));
    answer(says(text));
    EXPECT_THAT(run(session, "go").text, testing::HasSubstr("nothing was run")) << text;
  }
  // Whoever waits for that would take the work for done.
  for (int i = 0; i < 2; ++i) answer(says(kCalls[0]));
  // For a program that waits, a note in the text isn't enough, so the status has to be an error.
  const TurnOutcome end =
      session.run({.text = "go", .is_awaited = true}, session.queue()->cancel_epoch());
  EXPECT_EQ(end.status, TerminalStatus::error);
  // These only resemble calls: a name that no tool has, an empty object, and tags inside ordinary
  // sentences. They are answers, and come out word for word.
  for (const char* text : {R"({"name": "Anna", "arguments": {}})", "```json\n{}\n```",
                           "Some models write <tool_call>x</tool_call> for that.",
                           "Look for <tool_call> in the answer."}) {
    answer(says(text));
    EXPECT_EQ(run(session, "go").text, text);
  }
  EXPECT_EQ(reads, 0);
}

TEST_F(KernelSessionTest, TellsWhereTheServiceDropsTheBeginning) {
  auto session = open();
  // At roughly four characters to a token the text has about 10'000 tokens. A service that tells
  // 9000 may just count differently, but one that tells 2048 can't have read all of it.
  const std::string text(40'000, 'x');
  for (const int tokens : {9000, 2048}) {
    usage = {{"prompt_tokens", tokens}, {"completion_tokens", 1}};
    const std::string said = run(session, text).text;
    EXPECT_EQ(said.find("has read only 2048 of about") != said.npos, tokens == 2048) << said;
  }
}

// These count only what they had to read anew.
TEST_F(KernelSessionTest, KnowsServersThatLeaveOutWhatIsInTheirCache) {
  auto session = open();
  const std::string text(8'000, 'x');
  for (int turn = 1; turn < 9; ++turn) {
    // Each turn adds 8000 characters, roughly 2000 tokens, while the service keeps telling 1900
    // after the first. Taken as the size of the whole context, that would stand still; after the
    // eighth turn the session has to know of more than 15'200.
    usage = {{"prompt_tokens", turn == 1 ? 2100 : 1900}, {"completion_tokens", 1}};
    EXPECT_EQ(run(session, text).text, "done");
    const Json meta = parse_json(read_file(directory / "s" / ".state" / "meta.json").value());
    EXPECT_GT(meta["last_context_tokens"].natural(), turn * 1900u);
  }
}

// The user has read it, and his next words may mean it.
TEST_F(KernelSessionTest, KeepsThePartOfAnAnswerThatWasStopped) {
  struct Stopping : Events {
    std::shared_ptr<DualInputQueue> queue;
    std::filesystem::path session, killed;
    void emit(KernelEvent event) override {
      const auto* told = std::get_if<StreamEvent>(&event);
      if (told && told->text == "Half an ans") {
        // The copy is made before the cancel, so that it holds what a killed program would leave
        // and nothing of an orderly end. The part of the answer has to be on disk by the time its
        // event is told.
        std::filesystem::copy(session, killed, std::filesystem::copy_options::recursive);
        queue->cancel();
      }
      Events::emit(std::move(event));
    }
  };
  TestModel model(
      {[](auto& connection) {
         TestModel::begin_stream(connection, TestModel::delta({{"content", "Half an ans"}}));
       },
       TestModel::says({"Good"})});
  config.api_base = model.config().api_base;
  config.stream = true;
  const auto stopping = std::make_shared<Stopping>();
  events = stopping;
  auto session = open();
  // The session brings its own queue, so the events can get it only after the session is open.
  stopping->queue = session.queue();
  stopping->session = directory / "s";
  stopping->killed = directory / "killed";
  EXPECT_EQ(run(session, "go").status, TerminalStatus::cancelled);
  EXPECT_EQ(run(session, "on").text, "Good");

  // The same where the program was killed at that moment.
  std::filesystem::remove_all(directory / "s");
  std::filesystem::rename(directory / "killed", directory / "s");
  auto later = open();
  EXPECT_EQ(run(later, "on").text, "Good");
  // Request 0 was stopped. Request 1 follows the cancel and request 2 the copy, and both have four
  // messages: the prompt, "go", the half answer and "on".
  for (const int request : {1, 2}) {
    const Json messages = model.asked(request)["messages"];
    ASSERT_EQ(messages.array()->size(), 4u);
    EXPECT_EQ((*messages.array())[2]["content"], "Half an ans");
  }
  EXPECT_THAT(write_json(model.asked(2)["messages"]),
              testing::HasSubstr("The program ended in the middle of this answer"));
}

// Whoever waits for a helper would take its work for done.
TEST_F(KernelSessionTest, FailsForWhoeverWaitsWhereTheServiceRefusesToGoOn) {
  TestModel model({TestModel::streams(TestModel::delta({{"content", "I begin"}}) +
                                      TestModel::end("content_filter"))});
  config.api_base = model.config().api_base;
  config.stream = true;
  // The text tells of the refusal in both cases. A person can read it, but a waiting program goes
  // by the status, so only there is the turn an error.
  for (const bool is_awaited : {false, true}) {
    auto session = open();
    const TurnOutcome end =
        session.run({.text = "go", .is_awaited = is_awaited}, session.queue()->cancel_epoch());
    EXPECT_EQ(end.status, is_awaited ? TerminalStatus::error : TerminalStatus::completed);
    EXPECT_THAT(end.text, testing::HasSubstr("refused to go on"));
  }
}

TEST_F(KernelSessionTest, NamesAModeThatFitsIntoASmallWindow) {
  config.context_window = 4000;
  config.compaction.enabled = true;
  auto session = open();
  // At roughly four characters to a token, the first prompt takes about 2500 of the 4000 tokens
  // and leaves little room to work, and the second takes about 5000. In both cases the text has to
  // name the mode from `for_small_windows`.
  for (const std::size_t size : {10'000, 20'000}) {  // the second prompt alone is too long
    session.set_mode({.id = std::to_string(size),
                      .system_prompt = std::string(size, 'x'),
                      .for_small_windows = "Small"});
    EXPECT_THAT(run(session, "go").text, testing::HasSubstr("mode \"Small\"")) << size;
  }
}

// With the answers of a server that comes and goes, all that stands behind the list of its tools
// would have to be read anew.
TEST_F(KernelSessionTest, KeepsTheListOfToolsThatAConversationBeganWith) {
  struct DeferredTool : TestTool {
    bool is_deferred() const override { return true; }
  };
  struct Server : KernelExtension {
    std::vector<ToolSet::Tool> offered;
    std::string_view id() const override { return "server"; }
    void before_turn(BeforeTurnCtx& turn) override { turn.tools = offered; }
  };
  const auto deferred = [](const char* name) {
    const auto made = std::make_shared<DeferredTool>();
    made->name_ = name;
    made->run = [] { return std::string("It works."); };
    return made;
  };
  tools = {deferred("Own")};
  const auto server = std::make_shared<Server>();
  extensions = {server};
  auto session = open();
  run(session, "one");
  server->offered = {deferred("Later")};
  run(session, "two");
  // The new tool is told in front of the user's words, while the list in the request stays as it
  // was.
  EXPECT_THAT(conversation().back(), testing::ContainsRegex("come.*\n- Later: For tests.\n\ntwo"));
  answer(calls({{"CallDeferredTool", R"({"name":"Later"})"}}));
  run(session, "three");
  // The model can call the tool although the list of the request doesn't name it.
  EXPECT_EQ(conversation().back(), "tool It works.");

  // As after a restart, when the server isn't there yet.
  server->offered = {};
  auto later = open();
  run(later, "four");
  EXPECT_THAT(conversation().back(), testing::ContainsRegex("gone.*\n- Later\n\nfour"));
  run(later, "five");
  // The loss was told with "four" and is in the history by now, so the next message has just the
  // user's words.
  EXPECT_EQ(conversation().back(), "user five");
  const std::vector<Json> seen = *requests.lock();
  for (const Json& request : seen) EXPECT_EQ(request["tools"], seen[0]["tools"]);

  // What was told of them is summed up as well.
  server->offered = {deferred("Later")};
  tells_usage = false;  // it wouldn't be true
  // These turns add 12'000 characters, so that there is an older part to sum up. An empty text
  // from compact() means that it has worked.
  for (int turn = 0; turn < 3; ++turn) run(later, std::string(4000, 'x'));
  EXPECT_EQ(later.compact("c", 0).text, "");
  run(later, "seven");
  // After the summary the list may be made anew. It names Later itself now, so the message needs
  // no word about the tool.
  EXPECT_EQ(conversation().back(), "user seven");
  EXPECT_THAT(write_json(requests.lock()->back()["tools"]), testing::HasSubstr("- Later: "));
}

TEST_F(KernelSessionTest, EstimatesTheContextWhenAServiceDoesNotTellIt) {
  auto session = open();
  run(session, "go");
  // The service tells no numbers from here on. The count still has to go beyond the 10 input
  // tokens told for the first call, and the usage is marked as estimated.
  tells_usage = false;
  run(session, "go on");
  const Json meta = parse_json(read_file(directory / "s" / ".state" / "meta.json").value());
  EXPECT_EQ(meta["model_calls"], 2);
  EXPECT_GT(meta["last_context_tokens"].natural(), 10u);
  EXPECT_EQ(meta["last_model_usage"]["estimated"], true);
}

// Two processes have the session open.
TEST_F(KernelSessionTest, GoesOnWithWhatAnotherHasSaid) {
  auto one = open();
  auto other = open();
  std::vector<std::string> expected = {"system prompt"};
  for (int turn = 0; turn < 4; ++turn) {
    const std::string text = std::to_string(turn);
    expected.push_back("user " + text);
    // The two sessions take turns by even and odd numbers. Each has to read what the other has
    // written since, or its request would lack a message; the counter at the end covers the turns
    // of both.
    run(turn % 2 == 0 ? one : other, text);
    EXPECT_EQ(conversation(), expected);
    expected.push_back("assistant done");
  }
  EXPECT_EQ(parse_json(read_file(directory / "s" / ".state" / "meta.json").value())["turn"], 4);

  // Their turns wait for each other, since services want a result right behind its call.
  Watched<bool> reading;
  tool("Read", [&] {
    reading.set(true);
    sleep_for(std::chrono::milliseconds(50));
    return std::string("text");
  });
  auto third = open();
  answer(calls({{"Read", "{}"}}));
  auto slow = spawn([&] { return run(third, "slow"); });
  // Makes sure that the slow turn is at work before "late" begins. Its words must then stand
  // behind the last answer of that turn, not between the call and its result.
  wait_for(reading.until(true));
  run(one, "late");
  slow.join();
  const auto last = conversation();
  EXPECT_THAT(std::vector(last.end() - 5, last.end()),
              ElementsAre("user slow", "assistant ", "tool text", "assistant done", "user late"));
}

// It may have many of its own to run.
TEST_F(KernelSessionTest, LetsTheTurnOfAnotherProcessGoFirstThatWaitsForIt) {
  auto one = open();
  auto other = open();
  // While this holds the lock of the turns, "first" has to wait in line.
  std::optional busy = try_lock_turns(directory / "s");  // the turn of "one"
  auto waiting = spawn([&] { return run(other, "first"); });
  const auto place = directory / "s" / ".state" / "turn.next.lock";
  // Whoever is next in line holds turn.next.lock. As long as it can be had here nobody waits yet;
  // it is given back at once and tried again a millisecond later, for a minute at most.
  ASSERT_TRUE(within(std::chrono::seconds(60), [&] {
    while (FileLock::try_acquire(place)) sleep_for(std::chrono::milliseconds(1));
  }));
  busy.reset();
  // This turn asks for the lock just after it is free, and must still let the one in line go
  // first.
  run(one, "second");
  waiting.join();
  EXPECT_THAT(conversation(),
              ElementsAre("system prompt", "user first", "assistant done", "user second"));
}

TEST_F(KernelSessionTest, LosesNothingThatItHasAccepted) {
  auto session = open();
  const auto waiting = [&] {
    const auto folder = directory / "s" / ".state" / "accepted";
    std::string all;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
      all += read_file(file.path()).value();
    }
    return all;
  };
  for (const char* text : {"first", "second", "third"}) {
    session.accepted().add({.text = text, .turn_id = text});
  }
  session.accepted().remove("third");
  // What is left still has "first" and "second", and is used below as the file of a process that
  // died.
  const std::string left = waiting();

  // What another process waits for is none of ours.
  auto other = open();
  run(other, "hello");
  EXPECT_THAT(conversation(), ElementsAre("system prompt", "user hello"));

  // It died, after a turn of its own had written the first, and as the second began.
  session.run({.text = "first", .turn_id = "first"}, 0);
  // Adds an entry for the turn "second" to the history, but not its words: that turn had begun and
  // the model hasn't heard it.
  SessionTree::open(directory / "s" / "session.jsonl", {}).append(CheckpointRef{}, "second");
  // The last line breaks off in the middle, as when a process dies while it writes. The whole
  // lines before it must still count.
  std::ofstream(directory / "s" / ".state" / "accepted" / "dead.jsonl") << left << R"({"turn":"fo)";
  // The words in the dead file are looked through here. "first" is in the history already and
  // isn't said twice; "second" is put in front of "again".
  run(other, "again");
  EXPECT_THAT(conversation(), ElementsAre("system prompt", "user hello", "assistant done",
                                          "user first", "assistant done", "user second\n\nagain"));
  session.accepted().remove("second");
  // Nothing of the dead file is left either, now that its words have found their way into the
  // history.
  EXPECT_EQ(waiting(), "");
}

// The model is asked once more when the program was killed before any answer, and reads the words
// once. If that ends in the same way, they may be the reason.
TEST_F(KernelSessionTest, BeginsATurnWithoutAnAnswerAgainButNotForEver) {
  std::vector<std::string> would_begin;
  // Runs while the model is being asked, or inside the tool, and notes which turns would be begun
  // again if the program died at that moment.
  const auto look = [&](const Json&) {
    for (const char* turn : {"think", "work"}) {
      if (AcceptedInputs::keeps(directory / "s", turn)) would_begin.emplace_back(turn);
    }
    return Json({{"error", "killed"}});
  };
  tool("Look", [&] {
    look({});
    return std::string("seen");
  });
  const auto begin = [&](const std::string& text) {
    auto session = open();
    session.accepted().add({.text = text, .turn_id = text});
    session.run({.text = text, .turn_id = text}, 0);
    EXPECT_FALSE(session.accepted().has(text)) << "it has told its end";
  };
  // Both attempts at "think" end without an answer from the model. The first one must still be
  // kept while it is asked.
  answers.lock()->assign({look, look});
  begin("think");
  EXPECT_THAT(std::exchange(would_begin, {}), ElementsAre("think"));
  // The second try has the same id. This time it isn't kept for another, so the list stays empty
  // up to the check at the end, and the words stand in the request once.
  begin("think");
  EXPECT_THAT(conversation(), ElementsAre("system prompt", "user think"));
  // Here the model has answered with a call before the tool looks, so the turn wouldn't be begun
  // again even if the program died in the tool.
  answer(calls({{"Look", "{}"}}));
  begin("work");
  EXPECT_THAT(would_begin, ElementsAre());
}

TEST_F(KernelSessionTest, LetsExtensionsHaveTheirSay) {
  struct Extension : KernelExtension {
    ToolSet::Tool brought;
    std::vector<std::string> heard;
    int ends = 0;

    std::string_view id() const override { return "test"; }
    void on_mount(ExtensionMountCtx& session) override {
      session.append_system_prompt("Be kind.");
      // A blank text is dropped by append_system_prompt, so the system message below has only the
      // one addition. The blank line in `extra_context` is there for the same reason.
      session.append_system_prompt(" ");
      session.tools = {brought};
    }
    void before_turn(BeforeTurnCtx& turn) override {
      if (turn.input == "stop") turn.abort_reason = "not today";
      turn.extra_context = {" ", "It rains."};
    }
    void transform_context(TransformContextCtx& request) override {
      // The added message meets the scripted error in round 2. The turn goes on without it, and
      // message 5 tells that the edit was rejected.
      if (request.round == 2) request.items.push_back(says("edited"));
    }
    ToolCallDecision before_tool_call(std::string_view tool, std::string_view,
                                      const Json& arguments) override {
      if (arguments["forbidden"].boolean()) return {.blocked = "no " + std::string(tool)};
      return {.rewritten_arguments = Json{{"rewritten", true}}};
    }
    void after_tool_execution(std::string_view tool, std::string_view, const Json& arguments, bool,
                              const ToolOutput& output) override {
      heard.push_back(std::string(tool) + write_json(arguments) + output.text);
    }
    SettlementDecision after_turn(const AfterTurnContext& turn) override {
      // `ends` counts the answers that were meant to be the last. At 1 the model is sent back to
      // work, 2 is accepted, and 3, which comes in the run after the aborted one, is turned down
      // by validate_settlement.
      if (++ends == 1) return {SettlementDecision::Kind::go_on, "Check it."};
      heard.push_back(turn.reply);
      return {};
    }
    std::optional<std::string> validate_settlement() override {
      return ends == 3 ? std::optional<std::string>("unchecked") : std::nullopt;
    }
  };
  tool("Read", [] { return std::string("text"); });
  auto extension = std::make_shared<Extension>();
  // Takes Read away from the fixture, so that the session can have it only through the extension.
  extension->brought = std::exchange(tools, {}).front();
  extensions = {extension};
  auto session = open();
  answer(calls({{"Read", "{}"}, {"Read", R"({"forbidden":true})"}}));
  answer({{"error", {{"message", "no such role"}}}});
  EXPECT_EQ(run(session, "go").status, TerminalStatus::completed);
  EXPECT_EQ(conversation()[0], "system prompt\n\nBe kind.");
  EXPECT_THAT(write_json((*requests.lock()->back()["messages"].array())[1]),
              testing::HasSubstr("It rains."));
  const auto messages = conversation();
  EXPECT_EQ(messages[3], "tool text");
  EXPECT_EQ(messages[4], "tool [blocked by hook] no Read");
  EXPECT_THAT(messages[5], testing::HasSubstr("the API rejected your edited transcript (HTTP 400"));
  EXPECT_EQ(messages.back(), "user Check it.");
  // The blocked call isn't reported, since it didn't run, and the other is reported with the
  // rewritten arguments. "done" is the reply that was accepted.
  EXPECT_THAT(extension->heard, ElementsAre(R"(Read{"rewritten":true}text)", "done"));

  EXPECT_EQ(run(session, "stop").text, "not today");
  EXPECT_EQ(run(session, "go").text, "unchecked");

  // Another mode may lack what this one has, and a mode that can't be had changes nothing.
  struct Broken : KernelExtension {
    std::string_view id() const override { return "broken"; }
    void on_mount(ExtensionMountCtx&) override { throw Failure("no"); }
  };
  EXPECT_THROW(session.set_mode({"plan", "other", {}, {std::make_shared<Broken>()}}), Failure);
  EXPECT_EQ(session.mode().id, "standard");
  // The new mode brings a copy of the extension beside the one that the session has from the
  // start, so the prompt has the sentence twice.
  session.set_mode({"plan", "other", {}, {std::make_shared<Extension>(*extension)}});
  run(session, "go");
  EXPECT_EQ(conversation()[0], "system other\n\nBe kind.\n\nBe kind.");
  EXPECT_THAT(history(), testing::HasSubstr(R"("from_preset":"standard","to_preset":"plan")"));
}

// What joins all other modes may fail, or be cancelled, when the model is no longer on its own.
TEST_F(KernelSessionTest, TakesAModeWholeOrNotAtAll) {
  struct Host : KernelExtension {
    bool fails = false;
    std::string_view id() const override { return "host"; }
    void on_mount(ExtensionMountCtx& session) override {
      if (fails) throw Failure("no");
      session.append_system_prompt("Be kind.");
    }
  };
  const auto host = std::make_shared<Host>();
  extensions = {host};
  tool("Read", [] { return std::string(); });
  tool("Write", [] { return std::string(); });
  const std::vector<ToolSet::Tool> read = {tools[0]}, write = {tools[1]};
  tools = {};
  auto session = open();
  // A mode on its own lets go of the host's extensions, so "Be kind." is gone until another kind
  // of mode follows.
  session.set_mode({.id = "own", .system_prompt = "own", .tools = read, .on_its_own = true});
  run(session, "go");
  const Json before = requests.lock()->back()["tools"];

  const AgentMode other = {.id = "plan", .system_prompt = "other", .tools = write};
  // set_mode offers the new tools before it mounts the host, which throws here. Comparing the
  // tools of the next request with `before` shows that the offer was taken back.
  host->fails = true;
  EXPECT_THROW(session.set_mode(other), Failure);
  run(session, "go");
  EXPECT_EQ(conversation()[0], "system own");
  EXPECT_EQ(requests.lock()->back()["tools"], before);

  host->fails = false;
  session.set_mode(other);
  run(session, "go");
  EXPECT_EQ(conversation()[0], "system other\n\nBe kind.");
}

// Who goes back finds what was true then, and who opens the session again what is true now.
TEST_F(KernelSessionTest, GivesExtensionsTheStateThatTheConversationHas) {
  struct Counter : KernelExtension {
    std::string seen;
    std::string_view id() const override { return "counter"; }
    Json state() const override { return seen.empty() ? JsonObject() : JsonObject{{"seen", seen}}; }
    void restore(const Json& state) override { seen = state["seen"].text().value_or(""); }
    void before_turn(BeforeTurnCtx& turn) override { seen += turn.input; }
  };
  auto counter = std::make_shared<Counter>();
  extensions = {counter};
  std::string leaf;
  {
    auto session = open();
    // Remembers the place before the first turn, to go back there later.
    leaf = session.history().active_leaf();
    for (const char* input : {"a", "b"}) run(session, input);
    EXPECT_EQ(counter->seen, "ab");
  }
  extensions = {counter = std::make_shared<Counter>()};
  auto session = open();
  // The new object knows nothing by itself. It gets "ab" from the history through restore, before
  // before_turn adds "c".
  run(session, "c");
  EXPECT_EQ(counter->seen, "abc");
  session.switch_branch(leaf, "");
  run(session, "d");
  // At that early entry the conversation has no state yet, so "abc" is cleared and only "d" is
  // added.
  EXPECT_EQ(counter->seen, "d");
}

// The disk may be full when a turn is about to write its first line.
TEST_F(KernelSessionTest, TellsInTheNextTurnWhatOneThatFailedHadNoRoomFor) {
  struct FullDisk : KernelExtension {
    std::string_view id() const override { return "disk"; }
    void before_turn(BeforeTurnCtx& turn) override {
      if (turn.input == "lost") throw Failure("No space left on device");
    }
  };
  extensions = {std::make_shared<FullDisk>()};
  auto session = open();
  for (const char* text : {"lost", "waits"}) {
    session.accepted().add({.text = text, .turn_id = text});
  }
  EXPECT_EQ(session.run({.text = "lost", .turn_id = "lost"}, 0).status, TerminalStatus::error);
  // The words of the failed turn are put in front of "go", and aren't repeated with "on". "waits"
  // stays out, since its own turn may still come.
  for (const char* input : {"go", "on"}) run(session, input);
  EXPECT_THAT(conversation(),
              ElementsAre("system prompt", "user lost\n\ngo", "assistant done", "user on"));
}

// A hook of the user may keep a turn from beginning.
TEST_F(KernelSessionTest, TellsNewsInTheNextTurnThatTheModelReads) {
  struct Helper : KernelExtension {
    std::string found = "It is in a.c";
    std::string_view id() const override { return "helper"; }
    void before_turn(BeforeTurnCtx& turn) override {
      if (turn.input == "refused") turn.abort_reason = "No";
    }
    // Gives the text away once, so whoever asks for it has to see that it reaches the model.
    std::string news() override { return std::exchange(found, ""); }
  };
  extensions = {std::make_shared<Helper>()};
  auto session = open();
  // "refused" is aborted before the model reads anything, so the news has to come with "go", and
  // not again with "go on".
  for (const char* input : {"refused", "go", "go on"}) run(session, input);
  EXPECT_THAT(conversation(), ElementsAre("system prompt", testing::ContainsRegex("a.c\n+go"),
                                          "assistant done", "user go on"));
}

// What an extension runs by itself may take an hour.
TEST_F(KernelSessionTest, LeavesWhatExtensionsRunWhenTheUserSaysSomething) {
  struct Checker : KernelExtension {
    std::vector<std::string> heard;
    std::string_view id() const override { return "checker"; }
    void on_steering(const std::string& text) override { heard.push_back(text); }
    SettlementDecision after_turn(const AfterTurnContext& turn) override {
      const auto made = turn.run_tool({.id = "c", .name = "Check", .arguments = "{}"});
      heard.emplace_back(made.is_left ? "left" : made.output.text);
      return {.text = "[checked]"};
    }
  };
  const auto checker = std::make_shared<Checker>();
  extensions = {checker};
  std::shared_ptr<DualInputQueue> queue;
  std::function<void()> user = [&] { queue->try_push_steering("no, wait"); };
  tool("Check", [&]() -> std::string {
    if (!user) return "good";
    // Clears `user` before it calls it, so that the user speaks during the first check only, and
    // the second returns "good" at once.
    std::exchange(user, nullptr)();
    sleep_for(std::chrono::minutes(1));
    return "never";
  });
  auto session = open();
  queue = session.queue();
  // The first check is left for the user's words, the model answers them, and the second check
  // runs to its end. Its text is put below that later answer.
  EXPECT_EQ(run(session, "go").text, "done\n\n[checked]");
  EXPECT_THAT(checker->heard, ElementsAre("left", "no, wait", "good"));
  // The calls of Check are missing here, because the model isn't shown what an extension runs by
  // itself.
  EXPECT_THAT(conversation(),
              ElementsAre("system prompt", "user go", "assistant done", "user no, wait"));

  // A cancel during such a call ends the whole turn, where words of the user only end the call.
  user = [&] { queue->cancel(); };
  EXPECT_EQ(run(session, "go").status, TerminalStatus::cancelled);
}

TEST_F(KernelSessionTest, HasAHelperSayWhatItKnowsInItsLastRound) {
  int reads = 0;
  tool("Read", [&] { return std::to_string(++reads); });
  config.is_subagent = true;
  config.max_turns = 3;
  auto session = open();
  for (int round = 0; round < 2; ++round) answer(calls({{"Read", "{}"}}));
  // In the last round the helper is to say what it knows, but this answer has both words and a
  // call. The words become the outcome and the call isn't run, so `reads` stays at 2.
  Json disobeys = calls({{"Read", "{}"}});
  disobeys.set("content", "It is in a.c");
  answer(disobeys);
  const TurnOutcome outcome = run(session, "Where is it?");
  EXPECT_EQ(outcome.text, "It is in a.c");
  EXPECT_EQ(outcome.status, TerminalStatus::stopped_max_turns);
  EXPECT_EQ(reads, 2);
  EXPECT_THAT(conversation().back(), testing::HasSubstr("This is your last round"));
  EXPECT_TRUE(requests.lock()->back().find("tools"));  // some services need them for the history
}

// Nobody keeps the sessions of helpers, for example: these count by themselves.
TEST_F(KernelSessionTest, HasTheNumberOfATurnFromWhoeverKeepsTheChat) {
  struct Keeper : TurnsPort {
    std::optional<std::uint64_t> place;
    std::vector<std::string> ends;
    std::optional<std::uint64_t> begin(const kernel::TurnStarted&, const SessionTree&) override {
      return place;
    }
    void end(const TurnReceipt& turn, const SessionTree&) override { ends.push_back(turn.status); }
  };
  const auto keeper = std::make_shared<Keeper>();
  turns = keeper;
  auto session = open();
  // Places count from 0 and turns from 1, so 6 gives 7. The keeper's word holds even where it
  // leads back, from 7 to 2. Without a place the session goes on from its own number, from 2 to 3.
  const std::pair<std::optional<std::uint64_t>, std::uint64_t> cases[] = {{6, 7}, {1, 2}, {{}, 3}};
  for (const auto& [place, number] : cases) {
    keeper->place = place;
    run(session, "go");
    EXPECT_EQ(session.counters().turn, number);
  }
  answer({{"error", {{"message", "no"}}}});
  run(session, "go");
  // The keeper hears of the end of a failed turn as well.
  EXPECT_THAT(keeper->ends, ElementsAre("completed", "completed", "completed", "error"));
}

}  // namespace
}  // namespace brask
