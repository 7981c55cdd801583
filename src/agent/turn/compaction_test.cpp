/*
 * Checks when a conversation gets summed up, what of it stays word for word, and what happens when
 * a summary fails, is refused or gains nothing. The tests queue answers for the model and, apart
 * from these, for the requests for a summary; with an empty queue the model says "done" and the
 * summary is "SUMMARY". They then run turns with texts of known size and look at what was sent,
 * stored and told as events. Settings have to be in `config` before open(), or go to an open
 * session through set_config().
 */
#include "agent/turn/compaction.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "agent/turn/test_session.h"

namespace brask {
namespace {

using testing::ElementsAre;

// The message says nothing of the cause, so the code alone has to tell that the request was too
// long.
const Json kTooLong{{"error", {{"message", "no"}, {"code", "context_length_exceeded"}}}};

// A model with so small a context that a few long messages fill it.
struct CompactionTest : KernelSessionTest {
  // With room for some 3,300 tokens, three long texts of 1,000 each still fit and a fourth
  // doesn't. Many of the counts below rest on that.
  CompactionTest() {
    config.compaction.enabled = true;
    config.context_window = 4300;  // some 3,300 for a request
    tells_usage = false;
  }

  // 1,000 tokens.
  static std::string long_text(const std::string& begin) {
    // `begin` counts towards the 4,000 characters, so the size is the same for each text. It must
    // not be longer than that, or the subtraction wraps around, and must have no 'Z', as outline()
    // cuts there.
    return begin + std::string(4000 - begin.size(), 'Z');
  }
  // The conversation as the model saw it last, without what fills it.
  std::vector<std::string> outline() {
    // Cuts each message at its first 'Z', so that a text of 4,000 characters shows up as "user
    // one". A message that brings a summary is reduced to that summary and the words behind it.
    std::vector<std::string> all;
    for (std::string it : conversation()) {
      const std::size_t filling = it.find('Z');
      it = it.substr(0, filling);
      if (!it.starts_with("user The conversation history before this point was compacted")) {
        all.push_back(it);
        continue;
      }
      // The 9 is the length of the tag. The line break behind the tag stays in, which is why the
      // tests expect "summary\nSUMMARY".
      const std::size_t begin = it.find("<summary>") + 9;
      all.push_back("summary" + it.substr(begin, it.find("\n</summary>") - begin));
      // What the user has said behind it stands in the same message.
      const std::string last = it.substr(it.rfind("\n\n") + 2);
      // Only words with filling behind them are listed: "three" and its filling behind the last
      // blank line give "user three". A short text there leaves no entry, and neither does a
      // paragraph that begins with "What ".
      if (filling != it.npos && !last.starts_with("What ")) all.push_back("user " + last);
    }
    return all;
  }
  // What the model was given to sum up.
  std::vector<std::string> summed_up() {
    std::vector<std::string> all;
    // The lock is held for the whole loop. Requests of both kinds are in one list, so those for
    // the model's own answers are skipped.
    for (const auto now = requests.lock(); const Json& request : *now) {
      if (!is_for_summary(request)) continue;
      all.emplace_back((*request["messages"].array())[1]["content"].text().value());
    }
    return all;
  }
  std::vector<std::string> events_seen() { return *events->seen.lock(); }
};

// Four texts make 4,000 tokens, more than the 3,300 that fit, so the older two are summed up. The
// block closes the session, and the second one has to get the summary from the stored history.
TEST_F(CompactionTest, GoesOnWithASummaryAndTheRecentTurns) {
  {
    auto session = open();
    for (const char* text : {"one", "two", "three", "four"}) run(session, long_text(text));
  }
  EXPECT_THAT(outline(), ElementsAre("system prompt", "summary\nSUMMARY", "user three",
                                     "assistant done", "user four"));
  ASSERT_EQ(summed_up().size(), 1u);
  EXPECT_THAT(summed_up()[0], testing::HasSubstr("[User]: one"));
  EXPECT_THAT(summed_up()[0], testing::HasSubstr("[User]: two"));
  EXPECT_THAT(summed_up()[0], testing::Not(testing::HasSubstr("three")));
  // The stored history still has the full text: a compaction changes what the model is sent, and
  // removes nothing from the file.
  EXPECT_THAT(history(), testing::HasSubstr("\"oneZZ"));
  const auto compaction = events->compactions.lock()->at(0);
  EXPECT_EQ(compaction.count, 1u);
  EXPECT_GT(compaction.tokens_before, 3300u);
  EXPECT_LT(compaction.receipt.tokens_after, 2500u);

  // Opened again, and compacted again.
  auto session = open();
  run(session, "five");
  // System prompt, summary, "three" and "four" with an answer each, and "five" make 1 + 1 + 4 + 1
  // = 7. More would mean that old messages came back on opening.
  EXPECT_EQ(outline().size(), 7u);
  EXPECT_EQ(outline()[1], "summary\nSUMMARY");
  summaries.lock()->push_back([](const Json&) { return says("NEWER"); });
  run(session, long_text("six"));
  run(session, long_text("seven"));
  ASSERT_EQ(summed_up().size(), 2u);
  // The second summary replaces the first, so its request has to carry the first one along, or
  // what "one" and "two" said would be lost.
  EXPECT_THAT(summed_up()[1],
              testing::HasSubstr("<previous-summary>\nSUMMARY\n</previous-summary>"));
  EXPECT_EQ(outline()[1], "summary\nNEWER");
  EXPECT_EQ(outline().back(), "user seven");
}

// Cutting 10 bytes off the history leaves its last record incomplete, as when the process dies
// while writing. The conversation must then be the whole old one, and with the full record the
// compacted one, but never a mixture.
TEST_F(CompactionTest, HasHappenedOrHasNotWhenTheProcessDies) {
  {
    auto session = open();
    for (const char* text : {"one", "two", "three"}) run(session, long_text(text));
    EXPECT_EQ(session.compact("c", 0).status, TerminalStatus::completed);
  }
  const std::string whole = history();
  const auto reopened = [&](const std::string& history) {
    std::ofstream(directory / "s" / "session.jsonl") << history;
    // Without this the turn that follows could sum up the conversation by itself and hide what was
    // read from the file.
    config.compaction.enabled = false;
    auto session = open();
    run(session, "on");
    return outline();
  };
  EXPECT_THAT(reopened(whole.substr(0, whole.size() - 10)),
              ElementsAre("system prompt", "user one", "assistant done", "user two",
                          "assistant done", "user three", "assistant done", "user on"));
  EXPECT_THAT(reopened(whole),
              ElementsAre("system prompt", "summary\nSUMMARY", "user two", "assistant done",
                          "user three", "assistant done", "user on"));
}

// Five outputs of 1,000 tokens don't fit into 3,300, so room has to be made before the turn ends.
// What is kept begins with a call and not with an output, since a tool's output without its call
// isn't a valid request.
TEST_F(CompactionTest, HappensBetweenTheRoundsOfATurn) {
  int reads = 0;
  tool("Read", [&] { return long_text("text " + std::to_string(++reads)); });
  for (int round = 0; round < 5; ++round) answer(calls({{"Read", "{}"}}));
  auto session = open();
  EXPECT_EQ(run(session, "go").text, "done");
  EXPECT_EQ(events->compactions.lock()->size(), 1u);
  EXPECT_THAT(summed_up()[0], testing::HasSubstr("[User]: go\n\n[Assistant tool call]: Read({})"));
  EXPECT_THAT(outline(),
              ElementsAre("system prompt", "summary\nSUMMARY", "assistant ", "tool text 3",
                          "assistant ", "tool text 4", "assistant ", "tool text 5"));
}

// As far as the window holds it: an answer about a text that the model has never seen is a guess.
TEST_F(CompactionTest, ShowsWhatToolsHaveJustAnswered) {
  int reads = 0;
  tool("Read", [&] {
    const std::string name = std::to_string(++reads);
    return "begin " + name + "\n" + std::string(12'000, 'Z') + "\nend " + name;
  });
  std::vector<std::string> seen;
  // That is 12,900 bytes, while a single output has over 12,000 and there are twelve of them. Each
  // has to be shortened, and the older ones have to go.
  std::size_t most = 3 * 4300;  // bytes that the service takes
  const auto read_on = [&](const Json& request) {
    // A refused request isn't noted in `seen`. When it is sent again in a smaller form, the output
    // counts once, so twelve reads give exactly twelve entries.
    if (write_json(request["messages"]).size() > most) return kTooLong;
    const Json& last = request["messages"].array()->back();
    if (last["role"] == "tool") seen.emplace_back(*last["content"].text());
    return reads < 12 ? calls({{"Read", "{}"}}) : says("done");
  };
  // Refusals use up answers too, so there are far more than the thirteen requests that each of the
  // two turns needs at least.
  answers.lock()->assign(100, read_on);
  auto session = open();
  for (const std::size_t bytes : {most, std::size_t{4000}}) {  // then fewer than the settings say
    most = bytes;
    reads = 0;
    seen.clear();
    EXPECT_EQ(run(session, "go").status, TerminalStatus::completed);
    ASSERT_EQ(seen.size(), 12u) << bytes;
    for (std::size_t at = 0; at < seen.size(); ++at) {
      const std::string name = std::to_string(at + 1);
      // Output number `at` + 1 has to arrive in its turn, with its beginning, its end and a note
      // of where the whole is. Only the middle may be missing.
      EXPECT_THAT(seen[at], testing::HasSubstr("begin " + name + "\n"));
      EXPECT_THAT(seen[at], testing::HasSubstr(" truncated; full output: /"));
      EXPECT_TRUE(seen[at].ends_with("\nend " + name)) << seen[at];
    }
  }
}

// However often it is summed up, and whatever the summaries say.
TEST_F(CompactionTest, KeepsTheWordsAndPicturesThatTheTurnAnswers) {
  // Gives its text with each turn, and again after a compaction when `holds` says that the
  // conversation has lost it. Where the text is still there it returns nothing, so that it doesn't
  // stand there twice.
  struct Reminder : KernelExtension {
    std::string_view id() const override { return "reminder"; }
    void before_turn(BeforeTurnCtx& turn) override { turn.extra_context = {"It rains."}; }
    std::string after_compaction(const HoldsText& holds) override {
      return holds("It rains.") ? "" : "It rains.";
    }
  };
  extensions = {std::make_shared<Reminder>()};
  config.context_window = 9000;
  // The tool is set up before the session exists but has to reach its queue, so it goes through
  // this pointer, which is set before the first turn.
  KernelSession* running = nullptr;
  int reads = 0;
  tool("Read", [&] {
    // The hint arrives in the middle of the turn, at the third read, and so belongs to the words
    // that the turn answers.
    if (++reads == 3) running->queue()->try_push_steering("[Hint] Not the tests.");
    return long_text("text " + std::to_string(reads));
  });
  auto session = open();
  running = &session;
  session.run({.text = "What is this?",
               .images = {{{"type", "input_image"}, {"image_url", "data:image/png;base64,AAAA"}}}},
              0);
  // These outputs have some 24,000 tokens in a window of 9,000, which takes several compactions
  // within one turn. Words that survive only the first would be missed in a later request.
  for (int round = 0; round < 24; ++round) answer(calls({{"Read", "{}"}}));
  run(session, "Rename Foo to Bar, and answer in Dutch");
  EXPECT_GT(events->compactions.lock()->size(), 2u);
  const std::vector<Json> seen = *requests.lock();
  // Request 0 belongs to the turn with the picture and can't have the later words. From 1 on, each
  // request that isn't for a summary must have the words, the picture and the reminder.
  for (std::size_t at = 1; at < seen.size(); ++at) {
    if (is_for_summary(seen[at])) continue;
    const std::string text = write_json(seen[at]);
    EXPECT_NE(text.find("Rename Foo to Bar, and answer in Dutch"), text.npos) << at;
    EXPECT_NE(text.find("base64,AAAA"), text.npos) << at;
    EXPECT_NE(text.find("It rains."), text.npos) << at;
  }
  const std::string last = write_json(seen.back());
  // The hint is kept behind the words that began the turn, inside the same tag. The backslashes
  // are doubled because the search is in JSON text, where a line break is written as \n.
  EXPECT_NE(last.find("answer in Dutch\\n\\n[Hint] Not the tests.\\n</user-message>"), last.npos)
      << last;
}

// Requests carry old outputs shortened; whole ones would make several requests of a summary.
TEST_F(CompactionTest, TakesOneRequestForWhatFitsIntoOne) {
  config.context_window = 40'000;
  int reads = 0;
  tool("Read", [&] { return "text " + std::to_string(++reads) + std::string(9000, 'Z'); });
  for (int round = 0; round < 30; ++round) answer(calls({{"Read", "{}"}}));
  auto session = open();
  EXPECT_EQ(run(session, "go").text, "done");
  run(session, "on");
  EXPECT_EQ(session.compact("c", 0).status, TerminalStatus::completed);
  // A summary made in parts would take more than one request for a compaction, and the first
  // number would be the larger.
  EXPECT_EQ(summed_up().size(), events->compactions.lock()->size());
}

// The summary here is just "SUMMARY", so rules and file changes that the model still sees
// afterwards can't come from it.
TEST_F(CompactionTest, TellsWordForWordWhatMustNotGetLost) {
  struct EditTool : TestTool {
    ToolOutput execute(const Json&, const ToolCtx& context) const override {
      context.changed_file({"a.c", {}, {.exists = true, .content = "x"}});
      return {.text = long_text("edited")};
    }
  };
  auto edit = std::make_shared<EditTool>();
  edit->name_ = "Edit";
  tools.push_back(edit);
  auto session = open();
  answer(calls({{"Edit", "{}"}}));
  run(session, "Never push.");
  EXPECT_THAT(*mutations->seen.lock(), ElementsAre("s 1 Edit a.c"));
  run(session, "[urgent] Only test.");
  for (const char* text : {"one", "two", "three"}) run(session, long_text(text));
  session.compact("c", 0);
  run(session, "go on");
  const std::string seen = conversation()[1];
  EXPECT_THAT(seen, testing::HasSubstr(R"("hard_constraints":{"Never push.":"e_)"));
  EXPECT_THAT(seen, testing::HasSubstr(R"("[urgent] Only test.":"e_)"));
  // The tool gave no earlier content for the file, so the hash before the change is null, and only
  // the new content has one.
  EXPECT_THAT(seen, testing::HasSubstr(R"("value":{"before_sha":null,"after_sha":"2d711642b726)"));
  // One compaction came by itself and one was asked for, so the facts have to outlast a second
  // summary as well.
  EXPECT_EQ(events->compactions.lock()->size(), 2u);
}

// However many there are: the model is told that these count, and not what the summary says.
TEST_F(CompactionTest, KeepsEveryRuleOfTheUser) {
  std::string rules = "Rules:";
  for (int at = 0; at < 160; ++at)
    rules += "\n- keep file" + std::to_string(at) + ".txt as it is, with all its lines";
  config.context_window = 40'000;
  auto session = open();
  run(session, rules);
  for (const char* text : {"one", "two", "three"}) run(session, long_text(text));
  session.compact("c", 0);
  run(session, "go on");
  // The last of the 160 rules is looked for, since a limit on their number or length would drop it
  // first.
  EXPECT_THAT(conversation()[1],
              testing::HasSubstr("keep file159.txt as it is, with all its lines"));
}

// No window is set and automatic compaction is off, so only the refusal can start one. The first
// request for a summary gets a 503 and is made again; the turn then goes on as if nothing had
// happened.
TEST_F(CompactionTest, IsTheAnswerToAModelThatTakesLess) {
  config.context_window.reset();
  config.compaction.enabled = false;  // that is only for what we do before we have to
  auto session = open();
  for (const char* text : {"one", "two", "three"}) run(session, long_text(text));
  answer(kTooLong);
  summaries.lock()->push_back([](const Json&) { return Json{{"error", "Busy"}, {"status", 503}}; });
  EXPECT_EQ(run(session, "four").status, TerminalStatus::completed);
  EXPECT_THAT(events_seen(), testing::Contains("HTTP 503: Busy"));
  EXPECT_THAT(outline(),
              ElementsAre("system prompt", "summary\nSUMMARY", "user two", "assistant done",
                          "user three", "assistant done", "user four"));

  // Two refusals in one turn end it as context_full, so that it doesn't shorten and ask forever.
  // The session stays usable: the next turn is answered.
  answer(kTooLong);
  answer(kTooLong);
  EXPECT_EQ(run(session, "five").status, TerminalStatus::context_full);
  EXPECT_EQ(events_seen().back(), "context_full");
  EXPECT_EQ(run(session, "six").status, TerminalStatus::completed);
}

// A chat that is full would be at its end.
TEST_F(CompactionTest, TakesAnExcerptWhereTheServiceRefusesEverySummary) {
  const Json filtered = {{"error", {{"message", "This text isn't allowed"}}}};
  const Json passing = {{"error", {{"message", "Try later"}}}, {"status", 402}};
  for (const Json& answer : {says(""), filtered, passing}) {
    // Each attempt gets the same answer, however often a summary is asked for, so trying again
    // can't hide the case.
    summaries.lock()->assign(99, [&](const Json&) { return answer; });
    auto session = open();
    int failed = 0;
    for (int turn = 0; turn < 8; ++turn) {
      const TurnOutcome end = run(session, long_text("words " + std::to_string(turn)));
      failed += end.status != TerminalStatus::completed;
    }
    // An empty summary or a text that isn't allowed would come again each time, so an excerpt
    // takes its place and no turn fails. With status 402 turns do fail and no excerpt is made, as
    // a later try may still get a real summary.
    EXPECT_EQ(failed > 0, answer == passing) << write_json(answer);
    EXPECT_EQ(conversation()[1].find("This is an excerpt") != std::string::npos, answer != passing);
    // The next answer has to start with an empty history, since the session has the same name each
    // time.
    std::filesystem::remove_all(directory / "s");
  }
}

TEST_F(CompactionTest, MakesRoomForWordsBehindAMessageThatIsTooLong) {
  // The rules below have 28,890 bytes, and more as JSON, so that one message alone is over the
  // 24,000 taken here. Leaving out older turns can't be enough; the message itself has to get
  // shorter.
  const Answer kSmall = [](const Json& request) {
    return write_json(request["messages"]).size() > 24'000 ? kTooLong : says("done");
  };
  for (const bool is_automatic : {true, false}) {
    config.compaction.enabled = is_automatic;
    answers.lock()->assign(9, kSmall);
    auto session = open();
    run(session, "hello");
    std::string rules;
    for (int at = 0; at < 1000; ++at)
      rules += "Line " + std::to_string(at) + " must stay as it is.\n";
    EXPECT_EQ(run(session, rules).status, TerminalStatus::completed);
    EXPECT_EQ(run(session, "go on").status, TerminalStatus::completed);
    EXPECT_EQ(outline().back(), "user go on");
  }
}

TEST_F(CompactionTest, LosesNothingWhenItFailsAndIsNotTriedAgainAtOnce) {
  auto session = open();
  for (const char* text : {"one", "two", "three"}) run(session, long_text(text));
  // A blank summary counts as none. The turn "four" must still be answered, with the full
  // conversation.
  summaries.lock()->push_back([](const Json&) { return says(" "); });
  run(session, long_text("four"));
  run(session, "five");
  // "five" must not lead to a second request, although the chat is still too full. The outline has
  // all its entries: the system prompt, four texts with their answers, and "five", which is 1 + 8
  // + 1 = 10.
  EXPECT_EQ(summed_up().size(), 1u);
  EXPECT_EQ(outline().size(), 10u);
  EXPECT_THAT(
      events_seen(),
      ElementsAre("completed", "completed", "completed", "threshold compaction",
                  "Compaction summarizer returned no usable summary", "completed", "completed"));
}

// Else a model that is given too little would be asked for a summary in every round.
TEST_F(CompactionTest, IsNotRepeatedWhenItDoesNotHelp) {
  tool("Read", [&] { return long_text("text"); });
  for (int round = 0; round < 4; ++round) answer(calls({{"Read", "{}"}}));
  // Even a compacted chat is above 10 tokens, so each of the five requests of this turn would be a
  // reason for another summary.
  config.compaction.threshold_tokens = 10;
  auto session = open();
  run(session, "go");
  EXPECT_EQ(summed_up().size(), 1u);
}

TEST_F(CompactionTest, SumsUpInPartsWhatIsTooLongForOneRequest) {
  auto session = open();
  // Switched off so that four texts, 4,000 tokens, can pile up without being summed up on the way.
  // An open session gets the change only through set_config().
  config.compaction.enabled = false;
  session.set_config(config);
  for (const char* text : {"one", "two", "three", "four"}) run(session, long_text(text));
  for (const char* text : {"FIRST", "SECOND"}) {
    summaries.lock()->push_back([=](const Json&) { return says(text); });
  }
  // The model takes even less than we think.
  summaries.lock()->push_front([](const Json&) { return kTooLong; });
  EXPECT_EQ(session.compact("c", 0).status, TerminalStatus::completed);
  const auto parts = summed_up();
  // The refused request counts as well: the whole, then a smaller first part, then the rest
  // together with the summary of the first part. The last summary covers everything and is the one
  // that stays.
  ASSERT_EQ(parts.size(), 3u);
  EXPECT_LT(parts[1].size(), parts[0].size());
  EXPECT_THAT(parts[2], testing::HasSubstr("<previous-summary>\nFIRST\n"));
  run(session, "five");
  EXPECT_EQ(outline()[1], "summary\nSECOND");
}

// Where prompt and tools alone take what a chat may have, no summary makes enough room.
TEST_F(CompactionTest, AsksForNoSummaryThatCantWinAnything) {
  // The name of the tool goes along with each request and has some 3,500 tokens, more than the
  // 3,300 that there are. No summary of the messages could change that.
  tool(std::string(14'000, 'T'), [] { return std::string("text"); });
  auto session = open();
  for (const char* text : {"one", "two", "three"}) run(session, text);
  EXPECT_THAT(summed_up(), testing::IsEmpty());
  EXPECT_THAT(events_seen(), ElementsAre("completed", "completed", "completed"));
}

// What was shortened stays short, so what is left is worth a summary.
TEST_F(CompactionTest, HelpsWhereOldOutputsWereShortened) {
  config.context_window = 40'000;
  tool("Read", [] { return std::string(9000, 'Z'); });
  auto session = open();
  for (int round = 0; round < 12; ++round) answer(calls({{"Read", "{}"}}));
  run(session, "go");
  for (const char* text : {"one", "two", "three", "four", "five"}) run(session, long_text(text));
  const auto size = [&] { return write_json(requests.lock()->back()["messages"]).size(); };
  // Has to be taken before compact(), whose own request for a summary would then be the last in
  // the list.
  const std::size_t before = size();
  // An empty text means that it worked; a compaction that would gain nothing gives its reason
  // here.
  EXPECT_EQ(session.compact("c", 0).text, "");
  run(session, "on");
  EXPECT_LT(size(), before * 3 / 4);
}

// The paste has 15,000 tokens and the other messages little more than 1,000. It is recent, but
// keeping it would leave next to nothing to sum up, so it has to go while the text after it stays
// whole.
TEST_F(CompactionTest, DoesNotKeepAPasteThatIsMostOfTheChat) {
  config.context_window = 40'000;
  auto session = open();
  for (const std::string& text : {std::string("one"), std::string(60'000, 'Z'), long_text("two")}) {
    run(session, text);
  }
  EXPECT_EQ(session.compact("c", 0).text, "");
  run(session, "on");
  const std::string sent = write_json(requests.lock()->back()["messages"]);
  EXPECT_THAT(sent, testing::Not(testing::HasSubstr(std::string(30'000, 'Z'))));
  EXPECT_THAT(sent, testing::HasSubstr(long_text("two")));
}

TEST_F(CompactionTest, EndsInOrderWhenItIsCancelledOrPointless) {
  auto session = open();
  EXPECT_EQ(session.compact("c", 0).text, "Not enough compressible history");
  for (const char* text : {"one", "two"}) run(session, long_text(text));
  const std::string before = history();
  // The cancellation comes while the summary is being made. The summary that arrives all the same
  // must not be used, so the history has to be the same to the byte.
  summaries.lock()->push_back([&](const Json&) {
    session.queue()->cancel();
    return says("late");
  });
  EXPECT_EQ(session.compact("c", 0).status, TerminalStatus::cancelled);
  EXPECT_EQ(history(), before);
  // 20,000 characters are some 5,000 tokens, more than the two texts of 1,000 that they would
  // replace.
  summaries.lock()->push_back([&](const Json&) { return says(std::string(20000, 'x')); });
  EXPECT_EQ(session.compact("c", 1).text,
            "Summary would not reduce context; original history preserved");
  EXPECT_EQ(history(), before);
}

}  // namespace
}  // namespace brask
