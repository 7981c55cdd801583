/*
 * Tests how events are matched and keyed, how runs are pruned, and how automations and cron jobs
 * behave behind their commands. The first tests work on plain values. The others share a fixture
 * with a fresh directory, an item ledger, both stores and a router, and mostly talk to it in JSON
 * through ask(). An error comes back from ask() as its text, so refusals are compared as strings.
 */
#include "work/schedules/automations.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "work/commands.h"
#include "work/schedules/check_automation.h"
#include "work/schedules/cron_jobs.h"
#include "work/schedules/event_matching.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

TEST(EventMatching, LooksIntoEvents) {
  const AutomationEvent event{
      .kind = "pr_event",
      .source = "github",
      .action = "opened",
      .repository = "acme/tool",
      .payload = parse_json(
          R"({"action":"other","count":1,"none":null,"labels":[{"id":"x"},"bug"],"by":{"a.b":1,"name":"Ann"}})")};
  // One condition per case, all on the event above. A plain path finds the event's own field
  // first, so "action" is "opened" while "body.action" is "other"; "by.name" isn't a field of the
  // event and is found in the body. An index may be written "+0" but not "-0". A null exists, yet
  // nothing lies below it.
  const struct {
    const char* path;
    ConditionOp op;
    std::optional<Json> value;
    // Numbers are compared by kind too, so 1 doesn't equal 1.0. A missing value is unequal to
    // anything. What contains looks for depends on the value: an element of an array, a part of a
    // string or a key of an object; a number contains nothing.
    bool expected;
  } cases[] = {{"action", ConditionOp::equal, "opened", true},
               {"body.action", ConditionOp::equal, "other", true},
               {"by.name", ConditionOp::equal, "Ann", true},
               {"body.labels.+0.id", ConditionOp::equal, "x", true},
               {"body.labels.-0.id", ConditionOp::exists, {}, false},
               {"labels.2", ConditionOp::exists, {}, false},
               {"delivery_id", ConditionOp::lacks, {}, true},
               {"none", ConditionOp::exists, {}, true},
               {"none.more", ConditionOp::exists, {}, false},
               {"count", ConditionOp::equal, 1.0, false},
               {"count", ConditionOp::unequal, 1.0, true},
               {"gone", ConditionOp::unequal, 1, true},
               {"count", ConditionOp::in, JsonArray{2, 1}, true},
               {"count", ConditionOp::in, JsonArray(), false},
               {"body.labels", ConditionOp::contains, "bug", true},
               {"repository", ConditionOp::contains, "me/to", true},
               {"body", ConditionOp::contains, "count", true},
               {"count", ConditionOp::contains, "1", false}};
  const MatchableEvent matchable(event);
  for (const auto& it : cases) {
    // Written in other letters than the event's "acme/tool", so each expected match also shows
    // that case doesn't matter.
    const GithubTrigger trigger{.repository = "Acme/Tool",
                                .events = {GithubEvent::pull_request},
                                .where = {{it.path, it.op, it.value}}};
    EXPECT_EQ(matchable.matches(trigger), it.expected) << it.path << " " << to_word(it.op);
  }
  // The repository fits, but the event is about a pull request.
  EXPECT_FALSE(matchable.matches(GithubTrigger{"acme/tool", {GithubEvent::check_suite}}));
  EXPECT_FALSE(matchable.matches(WebhookTrigger{"/x"}));
  // The deadline has long passed, and still no event sets off a wait.
  EXPECT_FALSE(matchable.matches(WaitTrigger{"2020-01-01T00:00:00Z"}));
}

TEST(AutomationEvent, IsTheSameInWhateverOrderItsBodyComes) {
  AutomationEvent event{.kind = "webhook", .source = "webhook", .path = "/a"};
  event.payload = parse_json(R"({"b":{"y":1,"x":2},"a":1})");
  const std::string key = event.dedupe_key();
  EXPECT_THAT(key, StartsWith("payload:"));
  // The same body with its members swapped on both levels. A key that followed the order of the
  // text would take a repeated event for a new one.
  event.payload = parse_json(R"({"a":1,"b":{"x":2,"y":1}})");
  EXPECT_EQ(event.dedupe_key(), key);
  // The path is part of the key, so equal bodies sent to two webhooks stay apart.
  event.path = "/b";
  EXPECT_NE(event.dedupe_key(), key);
  event.delivery_id = " d ";
  // A delivery id, trimmed, takes the place of the payload in the key.
  EXPECT_EQ(event.dedupe_key(), "delivery:d");
}

TEST(AutomationsPersistedState, KeepsTheLatestRunsOfEach) {
  AutomationsPersistedState state;
  for (int run = 0; run < 250; ++run) {
    // Runs 0, 25 and so on up to 225 go to "b", which makes 10; the other 240 go to "a".
    AutomationRun next{.automation_id = run % 25 == 0 ? "b" : "a"};
    state.add(next);
  }
  state.prune_bounds();
  // 100 of "a" and all 10 of "b". The bound holds for each automation by itself, so a busy one
  // can't push out the runs of a quiet one.
  ASSERT_EQ(state.runs.size(), 110U);
  // The very first run belongs to "b" and is still there; a cut across all 250 would have dropped
  // it.
  EXPECT_EQ(state.runs.front().id, 1);
  EXPECT_TRUE(std::ranges::is_sorted(state.runs, {}, &AutomationRun::id));
}

// The order of the members matters: the directory comes first and so goes last, after everything
// that has files in it, and the items outlive the automations that refer to them.
struct AutomationsTest : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{64};
  const ItemLedger items{files / "items.db"};
  CronJobs jobs{files / "cron" / "jobs.json", events};
  Automations automations{files / "automations.json", items, events};
  Router router;

  AutomationsTest() {
    add_cron_commands(router, jobs);
    add_automation_commands(router, automations);
  }
  std::string ask(const std::string& command, const std::string& params) {
    return answer_of(router, command, params, events);
  }
  // Throws when the answer is an error text instead of an object, so a failed command ends the
  // test right there.
  std::string id_in(const std::string& answer) {
    return std::string(parse_json(answer)["id"].text().value());
  }
};

// A member without braces, to be put into a larger object.
constexpr const char* kTarget =
    R"("target":{"kind":"workspace","workspace":{"workspacePath":"/w"}})";

// Leaves the outer object open: callers add further members and the closing brace. The name has
// spaces around it to show that they are trimmed.
std::string webhook(const std::string& path, const std::string& secret) {
  return R"({"name":" Hook ","prompt":"Look","trigger":{"kind":"event","event":{"kind":"webhook",)"
         R"("path":")" +
         path + R"(","secret":")" + secret + "\"}}," + kTarget;
}

TEST_F(AutomationsTest, KeepNoSecret) {
  const std::string made = ask("brask_automations_create", webhook(" /hook ", " open ") + "}");
  EXPECT_THAT(made, HasSubstr(R"("hasWebhookSecret":true,)"));
  EXPECT_THAT(made, HasSubstr(R"("path":"/hook","secret":"********")"));
  // Compared with a fixed value, because a change in the hashing would leave the hashes in
  // existing files without a match.
  const auto hash = automations.get(id_in(made)).webhook_secret_hash;
  EXPECT_EQ(hash, "2348f998744212575d85959674f9607ab26f67708a917157472832386337c904");
  const std::string id = R"(,"id":")" + id_in(made) + "\"}";
  // The application sends back the mask it was shown, which has to keep the old hash rather than
  // become the new secret.
  ask("brask_automations_update", webhook("/hook", "********") + id);
  EXPECT_EQ(automations.get(id_in(made)).webhook_secret_hash, hash);
  EXPECT_THAT(read_file(files / "automations.json").value(), Not(HasSubstr("open")));
  // Another secret doesn't help: the path alone has to be unique.
  EXPECT_EQ(ask("brask_automations_create", webhook("/hook", "x") + "}"),
            "webhook_path_conflict: webhook path is already used by another automation: /hook");
}

TEST_F(AutomationsTest, TellEachItemOfAnEventOnce) {
  const std::string item = items.create({.title = "Paint"}, "owner").item.id;
  std::vector<std::string> ids;
  // Both automations belong to the same item, so their comments could be taken for repeats of each
  // other.
  for (const char* path : {"/a", "/b"}) {
    ids.push_back(id_in(
        ask("brask_automations_create", webhook(path, "x") + R"(,"itemId":")" + item + "\"}")));
  }
  // The delivery id is the same each time. The source is padded and in mixed case to show that
  // neither matters.
  const auto send = [&](const std::string& path) {
    return *parse_json(ask("brask_automations_test_event",
                           R"({"source":" WebHook ","deliveryId":"d","path":")" + path + "\"}"))
                .array();
  };
  ASSERT_EQ(send("/a").size(), 1U);
  // The claim from the first call is still there, so nothing runs.
  EXPECT_TRUE(send("/a").empty());
  // The same delivery means something else to the other one.
  const JsonArray runs = send("/b");
  ASSERT_EQ(runs.size(), 1U);
  // Numbers run across all automations, and the repeated event used none up.
  EXPECT_EQ(runs[0]["id"], 2);
  EXPECT_EQ(runs[0]["status"], "succeeded");
  EXPECT_EQ(runs[0]["event"]["payload"], nullptr);
  const auto history = items.get(ItemKey(item)).events;
  // The creation and one comment from each automation. With the bare delivery id as request id,
  // the second comment would be missing.
  ASSERT_EQ(history.size(), 3U);
  EXPECT_EQ(history[2].body, "[Automation " + ids[1] + "] webhook /b\n\nLook");

  // Whose item is gone says so in a new one.
  ask("brask_automations_update",
      webhook("/a", "x") + R"(,"itemId":"gone","id":")" + ids[0] + "\"}");
  // There is no delivery id this time, so the key comes from the body and the event is new. The
  // quotes are escaped because the detail is a string within JSON.
  EXPECT_THAT(
      ask("brask_automations_test_event", R"({"source":"webhook","path":"/a","payload":1})"),
      HasSubstr(R"(wake failed: Item not found: Id(\"gone\"); failure item created)"));
  EXPECT_EQ(items.list(false).back().title, "Automation failed: Hook");
  EXPECT_EQ(ask("brask_automations_delete", R"({"id":")" + ids[0] + "\"}"), R"({"deleted":true})");
  // An error rather than an empty list, as the runs went with the automation.
  EXPECT_EQ(ask("brask_automations_runs", R"({"id":")" + ids[0] + "\"}"),
            "not_found: automation not found: " + ids[0]);
}

TEST_F(AutomationsTest, AreRefusedWhenTheyCantWork) {
  // Everything but the trigger is valid, so a refusal can only come from what a case sets.
  const auto input = [](AutomationTrigger trigger) {
    return AutomationInput{.name = "n",
                           .prompt = "p",
                           .target = SessionTarget{"s", {}},
                           .trigger = std::move(trigger)};
  };
  const auto event = [&](EventTrigger trigger) { return input(EventAutomationTrigger{trigger}); };
  // Path and secret are fine here, which leaves the condition as the only thing to refuse.
  const auto where = [&](const char* path, ConditionOp op, std::optional<Json> value) {
    return event(WebhookTrigger{.path = "/", .secret = "x", .where = {{path, op, value}}});
  };
  // The copy is made before the name grows, so each of the two breaks one rule only.
  AutomationInput long_name = event(WaitTrigger{"2100-01-01T00:00:00Z"}), padded = long_name;
  for (int count = 0; count < 121; ++count) long_name.name += "é";
  // 19,990 letters and 11 spaces make 20,001, one too many. The length therefore counts before
  // trimming.
  padded.prompt = std::string(19'990, 'x') + std::string(11, ' ');
  AutomationInput blank_item = event(WaitTrigger{"2100-01-01T00:00:00Z"});
  // A blank id is refused rather than taken for no item at all.
  blank_item.item_id = " ";
  const struct {
    AutomationInput input;
    // Empty when the input has to be accepted.
    const char* expected;
  } cases[] = {
      {event(WaitTrigger{"2100-01-01T00:00:00Z"}), ""},
      {event(WaitTrigger{"1970-01-01T00:00:01Z"}),
       "invalid_trigger: wait deadline must be in the future"},
      {long_name, "invalid_automation: automation name must be at most 120 characters"},
      {padded, "invalid_automation: automation prompt must be at most 20000 characters"},
      {blank_item, "invalid_automation: bound item id must not be empty"},
      {event(WebhookTrigger{" /a b"}),
       "invalid_trigger: webhook path must start with `/` and contain no whitespace"},
      {event(WebhookTrigger{" /a "}), "invalid_trigger: webhook secret is required"},
      {event(GithubTrigger{" acme/tool ", {GithubEvent::check_suite}}), ""},
      {event(GithubTrigger{"acme/tool"}), "invalid_trigger: select at least one GitHub event"},
      {event(GithubTrigger{"acme/tool/x"}),
       "invalid_trigger: GitHub repository must be `owner/name`"},
      {event(GithubTrigger{"/tool"}), "invalid_trigger: GitHub repository must be `owner/name`"},
      {where("a. .b", ConditionOp::exists, {}),
       "invalid_condition: condition path must be a dotted path without empty segments"},
      {where("a.", ConditionOp::exists, {}),
       "invalid_condition: condition path must be a dotted path without empty segments"},
      {where(" a ", ConditionOp::equal, {}), "invalid_condition: condition `a` requires a value"},
      {where("a", ConditionOp::in, "x"),
       "invalid_condition: condition `in` requires an array value"},
      {where("a", ConditionOp::in, JsonArray()), ""},
      {input(ClockAutomationTrigger{IntervalSchedule{}}),
       "invalid_trigger: schedule interval must be greater than zero"}};
  for (const auto& it : cases) {
    // Now is 1000 ms, exactly the deadline 1970-01-01T00:00:01Z, so a wait has to end later than
    // now and not at it. No earlier hash is given, which is why a webhook without a secret fails.
    EXPECT_EQ(failure_of([&] { validate_automation_input(it.input, 1000, {}); }), it.expected);
  }
}

TEST_F(AutomationsTest, StandBesideCronJobs) {
  const std::string job = std::string(R"({"name":" Daily ","payload":{"text":" Look "},)") +
                          R"("schedule":{"kind":"every","everyMs":60000},)" + kTarget + "}";
  const std::string id = id_in(ask("create_cron_job", job));
  EXPECT_EQ(ask("list_cron_jobs", R"({"workspacePath":"\\w\\"})").find(R"([{"configUpdatedAtMs")"),
            0U);
  EXPECT_EQ(ask("list_cron_jobs", R"({"targetKind":"session"})"), "[]");
  // Parameters that aren't an object count as no filter instead of an error.
  EXPECT_NE(ask("list_cron_jobs", "7"), "[]");
  const std::string file = read_file(files / "cron" / "jobs.json").value();
  EXPECT_LT(file.find("configUpdatedAtMs"), file.find("\"id\""));

  EXPECT_EQ(ask("update_cron_job", R"({"jobId":")" + id + R"(","name":" "})"),
            "Scheduled job name must not be empty");
  // The refused update has changed nothing, and the name was trimmed at creation.
  EXPECT_EQ(jobs.list({})[0].name, "Daily");
  // A disabled job has no next time, and the member is left out rather than null.
  EXPECT_THAT(ask("update_cron_job", R"({"jobId":")" + id + R"(","enabled":false})"),
              Not(HasSubstr("nextRunAtMs")));
  EXPECT_THAT(ask("update_cron_job", R"({"job_id":"x"})"), HasSubstr("missing field `jobId`"));
  EXPECT_EQ(ask("delete_cron_job", R"({"jobId":")" + id + "\"}"), "true");
  // Deleting again is no error, just false.
  EXPECT_EQ(ask("delete_cron_job", R"({"jobId":")" + id + "\"}"), "false");
}

}  // namespace
}  // namespace brask
