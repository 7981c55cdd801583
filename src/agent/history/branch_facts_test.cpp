#include "agent/history/branch_facts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace brask {
namespace {

using testing::ElementsAre;

TEST(UserFacts, AreFoundInWhatPeopleWrite) {
  struct Case {
    std::string text;
    std::vector<std::string> constraints;
    std::vector<DecisionUpdate> decisions = {};
  };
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
  };
  for (const Case& it : kCases) {
    const UserFacts facts = UserFacts::in(it.text);
    EXPECT_EQ(facts.hard_constraints, it.constraints) << it.text;
    EXPECT_EQ(facts.decisions, it.decisions) << it.text;
  }
}

TEST(BranchFacts, KeepWhatHoldsNow) {
  BranchFacts facts;
  facts.add("e1", UserFacts{{"never push"}, {{"name", false}, {"color", false}}});
  facts.add("e2", UserFacts{{"never push"}, {{"name", true}}});
  facts.add("e3", ToolFacts{{{"a.c", {std::nullopt, "1"}}}, std::vector<TodoItem>{{"1", "x"}}});
  facts.add("e4", ToolFacts{{{"a.c", {"1", "2"}}}, std::nullopt});
  EXPECT_EQ(write_record(CompactionManifest{{"e0", "e4"}, facts}),
            R"({"archive_ref":{"after_entry_id":"e0","through_entry_id":"e4"},)"
            R"("hard_constraints":{"never push":"e1"},)"
            R"("changed_files":{"a.c":{"source_entry_id":"e4",)"
            R"("value":{"before_sha":"1","after_sha":"2"}}},"failed_checks":{},)"
            R"("pending_items":{"source_entry_id":"e3",)"
            R"("value":[{"id":"1","content":"x","status":"pending"}]},)"
            R"("pending_decisions":{"color":"e1"}})");
}

// A pasted document is full of what looks like a rule.
TEST(BranchFacts, StayShort) {
  BranchFacts facts;
  facts.add("e1", UserFacts{{"never push"}, {}});
  for (int i = 100; i < 1000; ++i) {
    const std::string id = "e" + std::to_string(i);
    facts.add(id, UserFacts{{std::string(100, 'x') + id}, {{std::string(100, 'x') + id, false}}});
    facts.add(id, ToolFacts{{{id + ".c", {"1", "2"}}}, std::nullopt});
  }
  EXPECT_LT(write_record(CompactionManifest{{}, facts}).size(), 25'000u);
  EXPECT_TRUE(facts.hard_constraints.contains("never push"));
  EXPECT_TRUE(facts.changed_files.contains("e999.c"));
}

}  // namespace
}  // namespace brask
