/*
 * Tests the broker with real waits. Since `ask()` blocks until there is an answer, a test starts
 * it in a task, polls `pending()` until the request shows up, answers from its own thread and
 * joins the task to see what the asker got. The broker and the event bus belong to the fixture, so
 * a test starts with no requests or grants of another. The tests of modes at the end need neither
 * tasks nor events, as a mode is just set and read back.
 */
#include "chat/requests/permission_broker.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using Reply = PermissionReply;

struct PermissionBrokerTest : testing::Test {
  DaemonPermissionBroker broker;
  EventBus events{64};

  // Asks in a task of its own, and returns when the request is there.
  Task<std::string> ask(const std::string& session, const std::string& call,
                        const std::string& tool = "Edit", const std::string& round = "r") {
    // Waits for the count to change, so requests have to be started one after another and nothing
    // may be answered meanwhile. Tests may then rely on the order of asking.
    const std::uint64_t before = broker.pending().size();
    auto task = spawn([this, session, call, tool, round] {
      const auto decision = broker.ask(
          {.call_id = call, .session_id = session, .round_id = round, .tool_name = tool}, events);
      // Joining gives the reason of a refusal, or "approved", so that one string tells both
      // outcomes apart.
      return decision.denied.value_or("approved");
    });
    while (broker.pending().size() == before) sleep_for(std::chrono::milliseconds(1));
    return task;
  }
};

TEST_F(PermissionBrokerTest, AnswersEachRequestOnce) {
  auto first = ask("s", "a"), second = ask("s", "b");
  EXPECT_TRUE(broker.resolve({"a"}, Reply::once));
  // The first answer took the request out, so a second one finds nobody and can't turn the
  // approval round.
  EXPECT_FALSE(broker.resolve({"a"}, Reply::reject));
  // A session that doesn't fit leaves the request waiting, as the next line shows by answering it.
  EXPECT_FALSE(broker.resolve({"b", "other"}, Reply::once));
  EXPECT_TRUE(broker.resolve({"b"}, Reply::reject, "no"));
  EXPECT_EQ(first.join(), "approved");
  EXPECT_EQ(second.join(), "no");
  // `once` leaves no grant behind, so the next call of that tool is asked about again.
  EXPECT_TRUE(broker.grants("s").empty());
}

// Of two sessions, and of one that repeats itself: or the user would allow another call than he has
// seen.
TEST_F(PermissionBrokerTest, TellsCallsWithOneIdApart) {
  auto first = ask("s1", "x"), other = ask("s2", "x"), second = ask("s1", "x");
  // Kept from before the answers: the second "x" of s1 is the third request, thus `asked[2]`, and
  // its own name is needed below.
  const auto asked = broker.pending();
  EXPECT_THROW(broker.resolve({"x"}, Reply::once), Failure);  // a click in either session
  EXPECT_TRUE(broker.resolve({"x", "s2"}, Reply::reject, "no"));
  // With the flag set, "x" reaches the first request of that name. Said again it reaches nothing,
  // although the second "x" of s1 still waits.
  EXPECT_TRUE(broker.resolve({"x", "", true}, Reply::once));
  EXPECT_FALSE(broker.resolve({"x", "", true}, Reply::once));
  EXPECT_FALSE(broker.resolve({"x", "s1"}, Reply::once));
  EXPECT_FALSE(broker.resolve({"x"}, Reply::once));
  EXPECT_EQ(first.join(), "approved");
  EXPECT_EQ(other.join(), "no");
  EXPECT_EQ(asked[2].call_id, "x");
  // The broker gave the repeated call a `tool_call_id` of its own while `call_id` stayed "x". By
  // that name it can be answered without doubt.
  EXPECT_TRUE(broker.resolve({asked[2].tool_call_id}, Reply::reject, "never"));
  EXPECT_EQ(second.join(), "never");
}

TEST_F(PermissionBrokerTest, ShowsAllOfWhatIsAsked) {
  // The blanks would push the `rm` out of sight, and U+202E makes text after it run from right to
  // left, so the user might allow what he hasn't read.
  const std::string line = "ls" + std::string(3000, ' ') + "; rm \u202Ea";
  auto task = spawn([&] {
    broker.ask({.session_id = "s",
                .description = "Run " + line,
                .resources = {line},
                .intents = {ExecShellIntent{line, "/a"}}},
               events);
  });
  while (broker.pending().empty()) sleep_for(std::chrono::milliseconds(1));
  const auto asked = broker.pending()[0];
  const std::string shown = "ls [3000 blanks] ; rm \\u{202e}a";
  EXPECT_EQ(asked.description, "Run " + shown);
  EXPECT_EQ(asked.resources[0], shown);
  EXPECT_EQ(asked.intents[0], PermissionIntent(ExecShellIntent{shown, "/a"}));
  // The task holds references to locals and waits for an answer, so it has to be released before
  // it's joined.
  broker.cancel_session("s", "");
  task.join();
}

// Two windows, or one before and after a restart: a late click allows nothing that came later.
TEST_F(PermissionBrokerTest, GivesNoNameTwiceInOneDirectory) {
  const TemporaryDirectory files;
  // Two brokers on one file of names stand for two processes. The directory is declared first, so
  // it's removed after both are gone.
  DaemonPermissionBroker before(files / "names.db"), now(files / "names.db");
  const auto ask_in = [&](DaemonPermissionBroker& asked, const char* session) {
    auto task = spawn([&, session] {
      return asked.ask({.call_id = "x", .session_id = session}, events).approved();
    });
    while (asked.pending().empty()) sleep_for(std::chrono::milliseconds(1));
    return task;
  };
  // `ask_in` returns as soon as its broker has any request, so the one before has to be answered
  // by then.
  auto first = ask_in(before, "s1");
  EXPECT_TRUE(before.resolve({"x", "", true}, Reply::once));
  EXPECT_TRUE(first.join());
  for (const char* session : {"s1", "s2"}) {
    auto next = ask_in(now, session);
    EXPECT_FALSE(now.may_be_asked({"x", "", true}));
    EXPECT_FALSE(now.resolve({"x", "", true}, Reply::once));
    EXPECT_FALSE(now.resolve({"x", "s1"}, Reply::once));
    // The name "x" was used up by the other broker, but the request's own id still reaches it.
    EXPECT_TRUE(now.resolve({now.pending()[0].request_id}, Reply::reject));
    EXPECT_FALSE(next.join());
  }
  auto other = ask_in(now, "s3");
  // Just one request waits, yet "x" alone has been used in other sessions too. Together with s3
  // it's clear again.
  EXPECT_THROW(now.resolve({"x"}, Reply::once), Failure);  // whose?
  EXPECT_TRUE(now.resolve({"x", "s3"}, Reply::once));
  EXPECT_TRUE(other.join());
}

TEST_F(PermissionBrokerTest, AnswersTheWholeRound) {
  auto a = ask("s", "a"), b = ask("s", "b"), c = ask("s", "c", "Write"),
       d = ask("s", "d", "Write", "later");
  EXPECT_EQ(broker.resolve_batch({"a"}, Reply::always), (std::vector<std::string>{"a", "b", "c"}));
  // Two grants for three calls: "a" and "b" share the one for Edit, "c" has that for Write.
  ASSERT_EQ(broker.grants("s").size(), 2u);
  // Only "d" is left, a Write of a later round, so the count is 1.
  EXPECT_EQ(broker.cancel_session("s", "session closed"), 1u);
  EXPECT_EQ(d.join(), "session closed");
}

// Several calls of a round are asked about at once, and answered together.
TEST_F(PermissionBrokerTest, TellsOfNoRequestAfterItsAnswer) {
  auto heard = events.subscribe();
  // Asking and answering race here, so one pass could succeed by luck.
  for (int i = 0; i < 100; ++i) {
    const std::string call = std::to_string(i);
    auto asking = spawn([&] { broker.ask({.call_id = call, .session_id = "s"}, events); });
    while (!broker.resolve({call}, Reply::once)) std::this_thread::yield();
    asking.join();
    Json last;
    // Drained after the join, when both sides have told what they had to. Were the question told
    // after its answer, it would be the last event.
    while (const auto event = heard.try_take()) {
      last = std::get<std::shared_ptr<const HostEvent>>(*event)->payload["event"];
    }
    ASSERT_EQ(last, "replied") << i;
  }
}

TEST_F(PermissionBrokerTest, WithdrawsARequestThatNobodyWaitsForAnyMore) {
  auto heard = events.subscribe();
  auto task = ask("s", "a");
  // Dropping the task ends its wait. The request has to be gone by the next line, with no polling.
  task = {};
  EXPECT_TRUE(broker.pending().empty());
  std::string last;
  while (auto event = heard.try_take()) {
    last = write_json(std::get<std::shared_ptr<const HostEvent>>(*event)->payload);
  }
  EXPECT_EQ(last, R"({"event":"cancelled","reason":"Permission request ended","requestId":"a"})");
}

TEST(PermissionModes, GoFromTheTurnToTheSessionToThePolicy) {
  using enum DaemonPermissionMode;
  DaemonPermissionBroker broker;
  EXPECT_EQ(broker.effective_mode("s", "t", BashPermissionPolicy::always_ask), ask);
  broker.set_session_mode("s", read_only);
  EXPECT_EQ(broker.effective_mode("s", "t", BashPermissionPolicy::always_ask), read_only);
  broker.set_turn_mode("s", "t", full_access);
  EXPECT_EQ(broker.effective_mode("s", "t", BashPermissionPolicy::always_ask), full_access);
  EXPECT_EQ(broker.effective_mode("s", "next", BashPermissionPolicy::always_ask), read_only);
  // Taking back the mode of one turn leaves that of "t" alone.
  broker.set_turn_mode("s", "other", std::nullopt);
  EXPECT_EQ(broker.turn_mode("s", "t"), full_access);
  broker.clear_turn_modes("s");
  // With the turn's mode cleared the session's holds again, and it goes before the policy,
  // whichever that is.
  EXPECT_EQ(broker.effective_mode("s", "t", BashPermissionPolicy::smart), read_only);
  EXPECT_EQ(parse_permission_mode(" Full-Access"), full_access);
  EXPECT_EQ(parse_permission_mode("yes"), std::nullopt);
}

// As schedules and workers have them, beside the user's own turns. He may have chosen the mode of
// the session before they began, or while they run.
TEST(PermissionModes, GivenToATurnHoldForNoOtherAndGoBeforeNothingThatTheUserChose) {
  using enum DaemonPermissionMode;
  DaemonPermissionBroker broker;
  const auto mode_of = [&](const char* turn) {
    return broker.effective_mode("s", turn, BashPermissionPolicy::always_ask);
  };
  broker.give_turn_mode("s", "night", full_access);
  broker.give_turn_mode("s", "look", read_only);
  EXPECT_EQ(mode_of("night"), full_access);
  EXPECT_EQ(mode_of("mine"), ask);
  // Looser and stricter ones alike: "night" follows the session even from full access down to read
  // only, while "look" stays at read only even under full access.
  for (const auto chosen : {read_only, ask, auto_approve, full_access}) {
    broker.set_session_mode("s", chosen);
    EXPECT_EQ(mode_of("night"), chosen);
    EXPECT_EQ(mode_of("look"), read_only);
  }
  broker.set_turn_mode("s", "look", full_access);
  EXPECT_EQ(mode_of("look"), read_only);
  // The given mode was covered, not overwritten, so it's back once the user's choice is gone.
  broker.set_session_mode("s", std::nullopt);
  EXPECT_EQ(mode_of("night"), full_access);
  broker.end_turn("s", "night");
  EXPECT_EQ(mode_of("night"), ask);
}

}  // namespace
}  // namespace brask
