/*
 * Turns the rules against writing, editing or deleting into path patterns, and asks git which
 * untracked, ignored files match them. Each rule is tested by itself, so one that forbids none of
 * these adds no pattern. The patterns gather behind "--".
 */
#include "agent/permission/protected_files.h"

#include <re2/re2.h>

#include <algorithm>
#include <ranges>

#include "agent/permission/surroundings.h"
#include "agent/workspace/written_path.h"
#include "base/files/is_within.h"
#include "base/git/run_git.h"
#include "base/text/trim.h"

namespace brask {

std::vector<std::string> protected_files(const PermissionRuleLists& rules,
                                         const std::filesystem::path& top) {
  constexpr std::ptrdiff_t kMost = 1'000;
  static const RE2 kBraces("\\{[^{}]*\\}");  // which git doesn't know
  std::vector<std::string> question = {"ls-files",           "-z", "--others", "--ignored",
                                       "--exclude-standard", "--"};
  for (const PermissionRule& rule : rules | std::views::join) {
    const auto protects = [&](std::string_view tool, const PermissionIntent& change) {
      return has_rules_about({rule}, tool, change, true);
    };
    const auto named = written_path(top, std::string(trim(rule.resource))).lexically_normal();
    // git refuses a question that has a path outside its working tree, so one such rule would
    // spoil the answer for the others.
    if (means_all(rule.resource) || !is_within(named, top)) continue;
    if (protects("Write", WritePathIntent()) || protects("Edit", WritePathIntent()) ||
        protects("Delete", DeletePathIntent())) {
      question.push_back(named.lexically_relative(top));
      RE2::GlobalReplace(&question.back(), kBraces, "*");
    }
  }
  // Without a pattern git would list every ignored file.
  if (question.back() == "--") return {};
  const std::string found = surroundings_here()->git(top, std::move(question)).value_or("");
  const auto files = split_records(found);
  return {files.begin(), files.begin() + std::min(std::ssize(files), kMost)};
}

}  // namespace brask
