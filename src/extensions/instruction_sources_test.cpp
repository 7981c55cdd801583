/*
 * Runs the catalog command on real files in one directory that is home and project at once, and
 * compares names, scopes and patterns in the order of the entries.
 */
#include "base/files/replace_file.h"
#include "extensions/commands.h"
#include "extensions/extensions_test.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

using InstructionSourcesTest = ExtensionsTest;

TEST_F(InstructionSourcesTest, AreListedOnceWithTheFilesTheyAreAbout) {
  // Makes .claude/CLAUDE.md reachable from both tables; home comes first, so it is expected once,
  // as "user".
  places_.home = project_;
  add_instruction_commands(router_, places_, projects_);

  const auto put = [&](const fs::path& path, const std::string& text) {
    fs::create_directories((project_ / path).parent_path());
    replace_file(project_ / path, text);
  };
  put("AGENTS.md", "x");
  // Leads to AGENTS.md, which is listed before it, so no entry is expected for the link.
  fs::create_symlink("AGENTS.md", project_ / "CLAUDE.md");
  put(".claude/CLAUDE.md", "x");
  put(".claude/rules/Style.MD", "---\npaths: a, ,b\nglobs: [c]\n---\n");
  // Expected to be missing, as .mdc counts only for cursor.
  put(".claude/rules/b.mdc", "x");
  put(".cursor/rules/b.mdc", "---\nglobs: src/**/*.ts, , tests/**\n---\n");
  const Json catalog = call("get_instruction_source_catalog");
  std::string found;
  for (const Json& entry : *catalog["entries"].array()) {
    found += std::string(*entry["name"].text()) + " " + std::string(*entry["scope"].text()) + " " +
             write_json(entry["pathPatterns"]) + "\n";
  }
  EXPECT_EQ(found,
            "CLAUDE.md user []\n"
            "AGENTS.md project []\n"
            ".claude/rules/Style.MD project [\"c\"]\n"
            ".cursor/rules/b.mdc project [\"src/**/*.ts\",\"tests/**\"]\n");
}

}  // namespace
}  // namespace brask
