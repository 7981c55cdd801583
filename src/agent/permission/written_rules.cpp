/*
 * Judges permission rules by two questions: could the action mean a tool, and, where it is about
 * files, can the resource be read as a pattern. check_rule answers for one rule and throws at the
 * first fault. faults_in_rules walks the settings, hands the rules of the policy and of the agent
 * profiles to check_rule, and turns each Failure into a message in a list. That list also names
 * members beside the policy's rules that nobody reads.
 */
#include "agent/permission/written_rules.h"

#include <algorithm>
#include <initializer_list>

#include "agent/permission.h"
#include "agent/tool_effects.h"
#include "base/failure.h"
#include "base/json/elements.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/wildcard.h"
#include "search/files/glob.h"

namespace brask {

namespace {

template <class... Kinds>
bool means_kind(std::string_view pattern) {
  // The rule's pattern is tried on the tag of each kind, and one match is enough, so a wildcard
  // may mean several kinds.
  return (matches_wildcard(pattern, Kinds::tag, true) || ...);
}

// Agents of other programs have names with blanks and the like for what they do.
bool may_mean_tool(std::string_view pattern) {
  // A single character outside this set, such as the blanks in "Search the web", lets the pattern
  // pass without a look at the known tools. "ExecComand" is a word, so it has to match something
  // below.
  const bool is_word = std::ranges::all_of(
      pattern, [](char c) { return is_letter_or_digit(c) || c == '_' || c == '*' || c == '?'; });
  return !is_word || to_lower(pattern).starts_with("mcp") || means_builtin_tool(pattern) ||
         means_kind<ReadPathIntent, WritePathIntent, DeletePathIntent, ExecShellIntent,
                    NetworkIntent, SubagentIntent, CustomIntent>(pattern);
}

void note_rules(const Json& rules, std::vector<std::string>& faults) {
  for (const Json& rule : elements(rules)) {
    try {
      // A missing action or resource, or one that is no text, is checked as an empty text.
      check_rule(rule["action"].text().value_or(""), rule["resource"].text().value_or(""));
    } catch (const Failure& failure) {
      faults.push_back(failure.what());
    }
  }
}

void note_members(const Json& part, std::string_view place,
                  std::initializer_list<std::string_view> read, std::vector<std::string>& faults) {
  if (!part.object()) return;
  for (const auto& [name, value] : *part.object()) {
    if (std::ranges::find(read, std::string_view(name)) != read.end()) continue;
    faults.push_back(
        fill_in("Nobody reads `{}.{}` in the settings", place, std::string_view(name)));
  }
}

}  // namespace

void check_rule(std::string_view action, std::string_view resource) {
  if (!may_mean_tool(trim(action))) {
    throw Failure(fill_in("There is no tool `{}`, so a permission rule for it would do nothing",
                          trim(action)));
  }
  // Commands and addresses have patterns of another kind.
  const ToolEffect effect = effect_of(trim(action));
  const bool is_about_files =
      reads_workspace(effect) || effect == ToolEffect::edits ||
      means_kind<ReadPathIntent, WritePathIntent, DeletePathIntent>(trim(action));
  // A lone "*" covers commands too, so its resource needn't be a pattern for files.
  if (!is_about_files || trim(action) == "*") return;
  try {
    // Nobody keeps this Glob. Building it is the test, since it throws BadGlob for a pattern that
    // it can't read.
    search::Glob(trim(resource), {.wildcards_match_slash = true});
  } catch (const search::BadGlob& bad) {
    throw Failure(fill_in("A permission rule has a pattern that nobody can read: {}", bad.what()));
  }
}

std::vector<std::string> faults_in_rules(const Json& document) {
  std::vector<std::string> faults;
  const Json& permissions = document["tool_permissions"];
  note_members(permissions, "tool_permissions", {"policy", "interaction", "approval"}, faults);
  note_members(permissions["policy"], "tool_permissions.policy", {"preset", "rules"}, faults);
  note_rules(permissions["policy"]["rules"], faults);
  if (const JsonObject* profiles = document["ai"]["agent_profiles"].object()) {
    for (const auto& [name, profile] : *profiles) {
      note_rules(profile["tool_permission_rules"], faults);
    }
  }
  return faults;
}

}  // namespace brask
