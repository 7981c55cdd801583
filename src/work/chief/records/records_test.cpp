/*
 * Checks the rules that the Chief's records share, mostly through tables of cases with the result
 * wanted for each. The first tests cover how JSON is read: which names count, what is refused, and
 * which values are corrected instead. The others cover who may delegate to whom, the note about
 * waiting jobs, the choice of a session to go on with, and the text of the Chief's prompt. The
 * tests share no state, so each can run alone.
 */
#include <gmock/gmock.h>

#include "work/chief/records/chief_prompt.h"
#include "work/chief/records/session_choice.h"
#include "work/chief/records/tier_rules.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(Mandate, SpeaksTheWordsOfTheEngine) {
  // Tier and fast mode fill each other in: a fast tier sets the flag, and the flag without a tier
  // gives "priority". "flex" stays although fast is true, because a tier that was named wins.
  // Blank counts as absent, and an unknown word such as "Scale" keeps its capitals.
  const struct {
    std::optional<std::string> tier;
    std::optional<bool> fast;
    std::optional<std::string> wanted_tier;
    std::optional<bool> wanted_fast;
  } kCases[] = {
      {" Ultra-Fast ", {}, "priority", true},
      {"FLEX", true, "flex", true},
      {{}, true, "priority", true},
      {{}, false, {}, false},
      {" ", {}, {}, {}},
      {"Scale", {}, "Scale", {}},
      {"auto", {}, "auto", {}},
      {"STANDARD", {}, "default", false},
  };
  for (const auto& it : kCases) {
    const ExecutionWish wish =
        ExecutionWish{.service_tier = it.tier, .fast_mode = it.fast}.normalized();
    EXPECT_EQ(wish.service_tier, it.wanted_tier);
    EXPECT_EQ(wish.fast_mode, it.wanted_fast);
  }
}

TEST(Mandate, IsReadByAllItsNamesAndWrittenByOne) {
  // reasoning_preset is a second name for the effort. It is read, but written below as
  // reasoningEffort.
  const auto mandate = parse_worker_mandate(
      R"( {"goal":"G","reasoning_preset":"high","chiefDeliveryClaimed":true})");
  EXPECT_EQ(mandate.wish.reasoning_effort, "high");
  // The whole text is compared, so the order of the fields counts as well. Empty texts and lists
  // are written, absent optional values are not, and chiefDeliveryClaimed does not come back.
  EXPECT_EQ(write_record(mandate),
            R"({"goal":"G","summary":"","allowedPaths":[],"forbiddenPaths":[],"doneMeans":"",)"
            R"("isolateWorktree":false,"readonly":false,"reasoningEffort":"high"})");
  EXPECT_THROW(parse_worker_mandate("[]"), Failure);
  // Two names with different values throw, so neither silently wins.
  EXPECT_THROW(parse_worker_mandate(R"({"presetId":"a","harnessPreset":"b"})"), Failure);
}

TEST(Requests, TellWhatIsMissing) {
  // Returns the message of the JsonError, or "" when nothing was thrown. That is why a message
  // that is not empty proves a refusal below. Any other exception leaves the lambda and fails the
  // test.
  const auto complaint = [](auto read) -> std::string {
    try {
      read();
      return "";
    } catch (const JsonError& error) {
      return error.what();
    }
  };
  EXPECT_THAT(complaint([] {
                from_json<ReinforceSquadRequest>({{"missionId", "m"}});
              }),
              HasSubstr("templateId"));
  // A request may also come as an array of its members in order. Two elements are too few for this
  // one, and the message tells how many it wants.
  EXPECT_THAT(complaint([] {
                from_json<ReinforceSquadRequest>(JsonArray{"m", "t"});
              }),
              HasSubstr("4 elements"));
  // A title that is null is refused, though the last check of this test reads a request that has
  // no title at all.
  EXPECT_THAT(complaint([] {
                from_json<DispatchMissionRequest>({{"title", Json()}});
              }),
              Not(testing::IsEmpty()));
  EXPECT_THAT(complaint([] {
                from_json<ChiefConfigPatch>({{"maxConcurrentWriteWorkers", -1}});
              }),
              Not(testing::IsEmpty()));
  // Only the JSON name counts: the key in snake case is passed over without an error, and the
  // member stays empty.
  EXPECT_EQ(from_json<DispatchMissionRequest>({{"lead_assistant_id", "a"}}).lead_assistant_id, "");
}

TEST(ChiefConfig, TakesTheNearestValueThatMakesSense) {
  ChiefConfig config;
  // Set beforehand, so that the blank modelId has something to clear.
  config.model_id = "m";
  from_json<ChiefConfigPatch>({{"engine", " "},
                               {"modelId", " "},
                               {"patrolCooldownSecs", -5},
                               {"stallThresholdSecs", 10},
                               {"maxConcurrentWriteWorkers", 100},
                               {"maxRetryRounds", 9}})
      .apply_to(config);
  EXPECT_EQ(config.engine, "Standard");
  EXPECT_EQ(config.model_id, std::nullopt);
  // The two times are raised to their lower bounds, and the two counts below are cut to their
  // upper ones.
  EXPECT_EQ(config.patrol_cooldown_secs, 30);
  EXPECT_EQ(config.stall_threshold_secs, 60);
  EXPECT_EQ(config.max_concurrent_write_workers, 32U);
  EXPECT_EQ(config.max_retry_rounds, 5U);
}

TEST(TierRules, LetTheChiefWorkThroughAssistantsOnly) {
  constexpr AgentTier kTiers[] = {AgentTier::chief, AgentTier::assistant, AgentTier::worker};
  // Collects the allowed pairs in the order of the loops. All nine are tried, so a pair allowed by
  // mistake shows up in the text as surely as one that is lost.
  std::string allowed;
  for (const AgentTier from : kTiers) {
    for (const AgentTier to : kTiers) {
      // The catch has to take ChiefFailure as well, which some of the forbidden pairs throw.
      try {
        validate_delegation_edge(from, to);
        allowed += std::string(to_word(from)) + ">" + to_word(to).data() + " ";
      } catch (const Failure&) {
      }
    }
  }
  EXPECT_EQ(allowed, "chief>assistant assistant>worker ");
}

TEST(TierRules, TakeBackTheNoteOfWaiting) {
  // The blanks and the line break after "Done." go before the note is added, so just one line
  // break stands between them.
  const std::string waiting = deferred_waiting_report("Done.  \n", {"a", "b"});
  EXPECT_EQ(waiting,
            "Done.\n[brask: turn ended; waiting for wake_on_complete background job(s): a, b]");
  // With the note there twice, the cut is made at the first, which takes the second report along.
  EXPECT_EQ(strip_deferred_waiting_suffix(waiting + waiting), "Done.");
  EXPECT_EQ(first_engine_candidate({"  ", "ReadOnly", " acp:codex "}), "acp:codex");
  EXPECT_EQ(item_claim_key(" 42 ", "wrk_1"), "item:42");
  EXPECT_EQ(item_claim_key(" ", "wrk_1"), "worker:wrk_1");
}

TEST(SessionChoice, FindsTheSessionOnTheSubject) {
  // The title doubles as the id. By default a session is active and has one turn, so only its
  // title and time decide.
  const auto session = [](const char* title, std::uint64_t active, std::uint64_t turns = 1,
                          const char* status = "active") {
    return AssistantSessionSummary{.session_id = title,
                                   .title = title,
                                   .status = status,
                                   .turn_count = turns,
                                   .last_active_at = active};
  };
  // In the first two cases both sessions rank 3: one shared subject, as "server" is a common word,
  // and 2 for the whole title. The later activity then decides. "服务器价格表" makes five pairs of
  // ideographs and shares two; twice 2 is not more than 5, so it is not chosen.
  const struct {
    std::vector<AssistantSessionSummary> sessions;
    std::string title, summary, chosen;
  } kCases[] = {
      {{session("Relay server", 1), session("deploy", 2)}, "Relay server deploy", "", "deploy"},
      {{session("Relay server", 3), session("deploy", 2)},
       "Relay server deploy",
       "",
       "Relay server"},
      {{session("Relay", 1, 121), session("relay", 1, 1, "archived")}, "relay", "", ""},
      {{session("Update ", 1), session("新对话", 1)}, "update 新对话", "", ""},
      {{session("API", 1)}, "api", "", ""},
      {{session("支付网关", 1)}, "修复支付网关", "", "支付网关"},
      {{session("please check", 1)}, "please check", "this", ""},
      // One word in common, which may be a common one.
      {{session("Passwort ändern", 1)}, "Preise ändern", "", ""},
      {{session("Preise für die Webseite ändern", 1)}, "Passwort für die Datenbank ändern", "", ""},
      {{session("비밀번호 업데이트", 1)}, "가격 업데이트", "", ""},
      {{session("サイトのアップデート", 1)}, "アプリのアップデート", "", ""},
      {{session("服务器价格表", 1)}, "服务器密码重置", "", ""},
      // The same subject.
      {{session("Datenbank sichern", 1)}, "Die Datenbank nachts SICHERN", "", "Datenbank sichern"},
      {{session("تحديث الأسعار", 1)}, "تحديث الأسعار", "", "تحديث الأسعار"},
      {{session("Цены обновить", 1)}, "Обновить цены", "", "Цены обновить"},
      {{session("가격 변경", 1)}, "가격 변경", "", "가격 변경"},
      {{session("かいもの", 1)}, "かいものリスト", "", "かいもの"},
  };
  for (const auto& it : kCases) {
    // The result points into it.sessions, so it is valid only as long as the case is.
    const auto* chosen = select_reusable_assistant_session(it.sessions, it.title, it.summary);
    // An empty text stands for no session, and the title tells which case failed.
    EXPECT_EQ(chosen ? chosen->title : "", it.chosen) << it.title;
  }
}

TEST(ChiefPrompt, ShowsWhoIsThereAndWhatGoesOn) {
  // The Chief's own card does not make him a peer, so the prompt still says that there are none.
  AssistantProfileCard chief{.assistant_id = std::string(kChiefId)};
  EXPECT_THAT(build_chief_orchestration_prompt({chief}, {}, {}, {}, 0),
              HasSubstr("(Dynamic Profiles)\n- No peer L1 assistants registered yet.\n"));

  const AssistantProfileCard ann{.assistant_id = "ann",
                                 .display_name = "Ann",
                                 .engine = " ",
                                 .model_id = "m",
                                 .specialties = {"ui", "css"},
                                 .total_failed = 2,
                                 .notes = " {} "};
  // All six are Ann's, but the one that waits for approval does not keep her busy, hence busy:5
  // below.
  std::vector<MissionRecord> missions(6);
  for (auto& mission : missions) mission.lead_assistant_id = "ann";
  missions[0].status = MissionStatus::needs_approval;
  const std::string text = build_chief_orchestration_prompt(
      {ann}, {.active_write_workers = 1, .max_concurrent_write_workers = 4}, missions,
      std::vector<ApprovalItem>(4), 2);
  // The blank engine shows as Standard, and the braces in the notes come through as plain text.
  EXPECT_THAT(text, HasSubstr("- **Ann** (`id=ann`, Standard / m, busy:5) | specialties=[ui, css]; "
                              "notes=\"{}\"; track=0✓/2✗\n"));
  EXPECT_THAT(text, HasSubstr("- Active missions: 6 | Pending approvals: 4 | Active alerts: 2 | "
                              "Write slots: 1/4\n  - [needs_approval]"));
  // One line for the counts, six missions and four approvals would make 11 line breaks. Only 9 are
  // wanted, so the lists are cut short.
  EXPECT_EQ(std::ranges::count(text.substr(text.find("Write slots")), '\n'), 1 + 5 + 3);
}

}  // namespace
}  // namespace brask
