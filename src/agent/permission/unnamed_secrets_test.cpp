/*
 * Checks which file, if any, a line would show through a pattern although nobody has named it, in
 * a repository with two names that look secret and two that don't.
 */
#include "agent/permission/unnamed_secrets.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "base/git/test_repository.h"

namespace brask {
namespace {

using Cases = std::vector<std::pair<std::string, std::string>>;

// What a pattern finds nobody has named.
TEST(UnnamedSecrets, AreShownByPatterns) {
  const TestRepository project;
  for (const char* file : {"passwords.txt", "a.txt", "b.md", "secrets/c.md"}) {
    project.write(file, "x\n");
  }
  for (const auto& [line, expected] : Cases{{"cat *.txt", "passwords.txt"},
                                            {"ls; head -5 *", "passwords.txt"},
                                            {"cat *.md; cat passwords.txt", ""},
                                            {"cat */*.md", "c.md"},
                                            {"cat secrets/*", ""},
                                            {"ls *.txt; grep -n x *", ""}}) {
    const auto found = secret_shown_unnamed(read_line(line), project.path(), *surroundings_here());
    // Compares the last part of the path; empty means that nothing was found.
    EXPECT_EQ(found.value_or("").filename(), expected) << line;
  }
}

}  // namespace
}  // namespace brask
