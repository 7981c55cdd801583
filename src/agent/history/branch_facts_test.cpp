/*
 * Checks which lines of a message count as rules or decisions, and what is left when the facts of
 * several entries are added up. The first test gives each text by itself to UserFacts::in(); the
 * others feed one BranchFacts step by step, so what they expect rests on the order of the steps.
 */
#include "agent/history/branch_facts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace brask {
namespace {

using testing::ElementsAre;

// As a compiler writes it, in paragraphs of six lines.
std::string log(int paragraphs, const char* between = "\n") {
  std::string text;
  for (int at = 0; at < paragraphs; ++at) {
    // Four of these six lines look like a log to is_of_log(), among them those with "must" and
    // "only". By default no blank line parts the rounds, so 70 of them make one paragraph of 420
    // lines.
    text +=
        "[12%] Building a.o\n[13%] Building b.o\na.c:3: error: must be const\n  int x;\n"
        "      ^\nnote: only here" +
        std::string(between);
  }
  return text;
}

TEST(UserFacts, AreFoundInWhatPeopleWrite) {
  struct Case {
    std::string text;
    std::vector<std::string> constraints;
    std::vector<DecisionUpdate> decisions = {};
  };
  std::string errors;
  // "cannot" would make each line a rule, but ".c:" with a number behind it marks the line as part
  // of a log.
  for (int at = 0; at < 50; ++at) errors += "src/a.c:" + std::to_string(at) + ": cannot convert\n";
  const Case kCases[] = {
      {"Please only edit src/main.c", {"Please only edit src/main.c"}},
      {"Some mustard, commonly", {}},
      {"It's off limits.\r\nMUSTN'T\nnotes", {"It's off limits.", "MUSTN'T"}},
      {"- Keep the API\nplease keep it", {"- Keep the API"}},
      {"请不要修改这个文件", {"请不要修改这个文件"}},
      {"## Hard constraints\n\n- no network access\n  - the API stays\n\nThanks",
       {"## Hard constraints\n- no network access\n  - the API stays"}},
      {"**Rules:**\n# Next\nnever push", {"**Rules:**", "never push"}},
      {"Do not touch:\n  a.c\n```\n\n# b\n```", {"Do not touch:\n  a.c\n```\n\n# b\n```"}},
      {"```\nyou must\n~~~\n```\n> you must\nhello", {}},
      {"- [ ] choose the schema", {}, {{"choose the schema", false}}},
      {"* [X] choose the schema\n已完成：迁移", {}, {{"choose the schema", true}, {"迁移", true}}},
      {"TODO: we must ship", {"TODO: we must ship"}, {{"we must ship", false}}},
      {"-[ ] x", {}},
      {"Never change api.h.\n\n" + log(70) + "Thanks", {"Never change api.h."}},
      {"Never push. Look at this\n\n" + errors, {"Never push. Look at this"}},
      {"Never change api.h:\n" + log(1), {"Never change api.h:\n" + log(1, "")}},
      {"You may change api.h now. Look:\n" + log(700) + "\nand only then push",
       {"You may change api.h now. Look:", "and only then push"}},
  };
  for (const Case& it : kCases) {
    const UserFacts facts = UserFacts::in(it.text);
    EXPECT_EQ(facts.hard_constraints, it.constraints) << it.text;
    EXPECT_EQ(facts.decisions, it.decisions) << it.text;
  }
}

TEST(BranchFacts, KeepWhatHoldsNow) {
  BranchFacts facts;
  // "e2" settles "name" and repeats the rule, so only "color" stays open and the rule names "e2"
  // as its source.
  facts.add("e1", UserFacts{{"never push"}, {{"name", false}, {"color", false}}});
  facts.add("e2", UserFacts{{"never push"}, {{"name", true}}});
  facts.add("e3", ToolFacts{{{"a.c", {std::nullopt, "1"}}}, std::vector<TodoItem>{{"1", "x"}}});
  // Sets no list, so the one from "e3" must stay while the file's version is replaced.
  facts.add("e4", ToolFacts{{{"a.c", {"1", "2"}}}, std::nullopt});
  EXPECT_EQ(write_record(CompactionManifest{{"e0", "e4"}, facts}),
            R"({"archive_ref":{"after_entry_id":"e0","through_entry_id":"e4"},)"
            R"("hard_constraints":{"never push":"e2"},)"
            R"("changed_files":{"a.c":{"source_entry_id":"e4",)"
            R"("value":{"before_sha":"1","after_sha":"2"}}},"failed_checks":{},)"
            R"("pending_items":{"source_entry_id":"e3",)"
            R"("value":[{"id":"1","content":"x","status":"pending"}]},)"
            R"("pending_decisions":{"color":"e1"}})");
}

TEST(BranchFacts, KnowWhichChecksFail) {
  const auto intent = [](const char* command, const char* call = "c1") {
    return Json{{"phase", "intent"},
                {"tool", "ExecCommand"},
                {"callId", call},
                {"data", {{"command", command}}}};
  };
  const auto result = [](const char* command, const Json& exit_code, bool timed_out = false) {
    return Json{{"phase", "result"},
                {"tool", "ExecCommand"},
                {"callId", "c1"},
                {"data",
                 {{"checkId", command},
                  {"outputRef", "o1"},
                  {"generation", 1},
                  {"exitCode", exit_code},
                  {"timedOut", timed_out},
                  {"cancelled", false},
                  {"toolError", false}}}};
  };
  // `fails` tells of "make" after the step, whatever command the step ran. The first two pairs
  // don't fit and leave nothing, a good "ls" doesn't clear "make", and exit code 0 still fails
  // when the time ran out.
  const struct {
    const char* what;
    Json intent, result;
    bool fails;
  } kSteps[] = {
      {"another call", intent("make", "c2"), result("make", 1), false},
      {"another command", intent("ls"), result("make", 1), false},
      {"failure", intent("make"), result("make", 1), true},
      {"another check", intent("ls"), result("ls", 0), true},
      {"success", intent("make"), result("make", 0), false},
      {"too late", intent("make"), result("make", 0, true), true},
      {"success again", intent("make"), result("make", 0), false},
      {"no end", intent("make"), result("make", nullptr), true},
  };
  BranchFacts facts;
  for (const auto& it : kSteps) {
    facts.add_check("e1", it.intent, it.result);
    EXPECT_EQ(facts.failed_checks.contains("make"), it.fails) << it.what;
  }
}

}  // namespace
}  // namespace brask
