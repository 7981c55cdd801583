/*
 * Answers what a tool may do and which names mean the same tool, from one constant table. Nearly
 * every question first looks up the row for a name, by either of its names, and then reads the
 * effect or the exception noted there. Names without a row are taken for tools that change things,
 * and are compared as plain text. Names that begin with "mcp__" may end in a hash, which one
 * function appends and another takes off, so that lists can name such a tool without it.
 */
#include "agent/tool_effects.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/text/ascii.h"
#include "base/text/wildcard.h"

namespace brask {

namespace {

// Where somebody takes a tool for something else than its effect says.
enum class Taken {
  as_it_is,                 // but from outside our sessions it never passes for one that reads
  for_reading_by_all,       // also when agents of other programs call it, or a shell command
  for_reading_by_commands,  // also when a shell command calls it
  for_writing_in_lists,     // the application has always shown it so
};

struct BuiltinTool {
  std::string_view name;
  ToolEffect effect;
  Taken taken = Taken::as_it_is;
  std::string_view other_name = {};

  // Compares whole names and ignores case. Without the check for an empty other name, an empty
  // word would fit every tool that has just one.
  bool goes_by(std::string_view word) const {
    return equal_ignoring_case(name, word) ||
           (!other_name.empty() && equal_ignoring_case(other_name, word));
  }
  bool is_meant_by(std::string_view pattern) const {
    return matches_wildcard(pattern, name, true) ||
           (!other_name.empty() && matches_wildcard(pattern, other_name, true));
  }
};

using enum ToolEffect;
using enum Taken;
// A lookup takes the first row that fits, so no name may stand in two rows, in either column and
// whatever its case. Underscores do count: SuperAgentOverview and super_agent_overview are two
// tools with different exceptions. A tool that is left out here counts as one that changes things.
constexpr BuiltinTool kTools[] = {
    {"Ls", lists_files},
    {"Glob", lists_files},
    {"FileStats", lists_files},
    {"Read", reads_files},
    {"read_files", reads_files, for_writing_in_lists, "ReadFiles"},
    {"Grep", reads_files},
    {"GitInspect", reads},
    {"WebSearch", reads},
    {"WebFetch", reads},
    {"ReadPdf", reads},
    {"InspectImage", reads},
    {"ListPlans", reads},
    {"LoadSkill", reads, as_it_is, "Skill"},
    {"memory_search", reads, for_reading_by_all},
    {"job_status", reads, for_reading_by_all},
    {"job_list", reads, for_reading_by_all},
    {"worker_list", reads, for_reading_by_all},
    {"worker_read", reads, for_reading_by_all},
    {"item_show", reads, for_reading_by_all},
    {"item_list", reads, for_reading_by_all},
    {"fingerprint_browser_status", reads, for_reading_by_commands},
    {"fingerprint_browser_list_profiles", reads, for_reading_by_commands},
    {"spark_list_tools", reads},
    {"SuperAgentOverview", reads},
    {"super_agent_overview", reads, for_reading_by_all},
    {"super_agent_list_sessions", reads, for_reading_by_all},
    {"super_agent_chief_search", reads, for_reading_by_all},
    {"super_agent_patrol", reads, for_reading_by_all},
    {"ListSparks", reads},
    {"ListSparkTools", reads},
    {"GetToolSpec", neither},
    {"ContextCompression", neither},  // as the application notes that a session was compacted
    {"AskUserQuestion", neither},
    {"TodoWrite", neither, for_writing_in_lists},
    {"ConfigureAutopilotGoal", neither},
    {"UpdateAutopilotMilestone", neither},
    {"ConfigureVerifyChecks", neither},  // the checks themselves go through the shell
    {"AgentList", neither},
    {"AgentInterrupt", neither, as_it_is, "AgentControl"},
    {"AgentSpawn", limited},
    {"AgentWait", limited},  // for agents that may have changed something
    {"SavePlan", limited},
    {"SaveReviewVerdict", limited},
    {"ResearchNotebook", limited},
    {"Edit", edits},
    {"Write", edits},
    {"Delete", edits},
    {"ExecCommand", runs_commands, as_it_is, "bash"},
    {"job_start", runs_commands},
    {"job_cancel", changes},
    {"memory_remember", changes},
    {"memory_forget", changes},
    {"worker_start", directs},
    {"worker_send", directs},
    {"worker_stop", changes},
    {"item_add", notes},
    {"item_comment", notes},
    {"item_set", notes},
    {"item_done", notes},
    {"item_cancel", notes},
    {"new_chat", changes},
    {"board_post", changes},
    {"fingerprint_browser_launch", changes},
    {"fingerprint_browser_stop", changes},
    {"spark_invoke_tool", changes},
    {"super_agent_dispatch", directs},
    {"super_agent_reinforce", directs},
    {"super_agent_handoff", changes,
     for_reading_by_all},  // a worker reports to the Chief in any case
    {"super_agent_distill_cooldown", changes},
    {"super_agent_dismiss_alert", changes},
    {"super_agent_cancel_mission", changes},
    {"super_agent_propose_workflow", changes},
    {"InitSpark", changes},
    {"FinalizeSpark", changes},
    {"InvokeSparkTool", changes},
};

constexpr std::string_view kHashMark = "--";
// with_hash writes this many digits and without_hash expects exactly as many, so the two agree
// only while they share these constants.
constexpr std::size_t kHashDigits = 8;

const BuiltinTool* find(std::string_view name) {
  const auto* found =
      std::ranges::find_if(kTools, [&](const BuiltinTool& it) { return it.goes_by(name); });
  return found == std::end(kTools) ? nullptr : found;
}

}  // namespace

ToolEffect effect_of(std::string_view tool) {
  const BuiltinTool* found = find(tool);
  // An unknown tool gets the effect of one that changes things, so a new or foreign tool isn't
  // mistaken for one that reads.
  return found ? found->effect : changes;
}

bool is_builtin_tool(std::string_view tool) { return find(tool) != nullptr; }

std::vector<std::string> tools_that_may_do_anything() {
  std::vector<std::string> names;
  for (const BuiltinTool& tool : kTools) {
    // Gives the main names alone; a caller that compares them with other spellings needs
    // is_same_tool.
    if (may_do_anything(tool.effect)) names.emplace_back(tool.name);
  }
  return names;
}

bool means_builtin_tool(std::string_view pattern) {
  return std::ranges::any_of(kTools,
                             [&](const BuiltinTool& tool) { return tool.is_meant_by(pattern); });
}

// For a built-in tool the pattern may fit either name, whichever one the caller gave: "Skill*"
// means LoadSkill, because its other name is Skill.
bool means_tool(std::string_view pattern, std::string_view tool) {
  const BuiltinTool* found = find(tool);
  return found ? found->is_meant_by(pattern) : matches_wildcard(pattern, tool, true);
}

bool reads_from_outside(std::string_view tool, OutsideCaller by) {
  // Compares the main name exactly, unlike find: "Job_Status" or an other name gives false here.
  // The effect isn't consulted either, so Read gives false though it reads, and
  // super_agent_handoff gives true though it changes things.
  const auto* found = std::ranges::find(kTools, tool, &BuiltinTool::name);
  if (found == std::end(kTools)) return false;
  return found->taken == for_reading_by_all ||
         (found->taken == for_reading_by_commands && by == OutsideCaller::shell_command);
}

bool is_shown_as_reading(std::string_view tool) {
  const BuiltinTool* found = find(tool);
  return found && may_run_anywhere(found->effect) && found->taken != for_writing_in_lists;
}

bool is_same_tool(std::string_view name, std::string_view other) {
  const BuiltinTool* found = find(name);
  // The row is found by the first name, and the second is held against both names in it: "bash"
  // and "execcommand" are the same tool.
  return found ? found->goes_by(other) : equal_ignoring_case(name, other);
}

// An entry without a hash covers the tool with any hash: "mcp__a__b" lists "mcp__a__b--0123abcd".
// It doesn't work the other way round, since the hash is taken off the tool and not off the
// entries.
bool lists_tool(const std::vector<std::string>& names, std::string_view tool) {
  const std::string_view plain = without_hash(tool);
  return std::ranges::any_of(names, [&](const auto& name) {
    return is_same_tool(name, tool) || is_same_tool(name, plain);
  });
}

// Gives a view into the argument, which has to outlive the result.
std::string_view without_hash(std::string_view tool) {
  const std::size_t behind = kHashMark.size() + kHashDigits;
  // The check of the size also keeps the subtraction below from wrapping around, and leaves at
  // least one character of the name.
  if (!tool.starts_with("mcp__") || tool.size() <= behind) return tool;
  const std::string_view end = tool.substr(tool.size() - behind);
  // Just lowercase hex digits count. "mcp__a__b--0123abcd" has 19 characters, of which the last 10
  // are the mark and the hash, so the first 9 remain; "mcp__a__b--0123ABCD" stays whole.
  const bool is_hash = end.starts_with(kHashMark) &&
                       end.find_first_not_of("0123456789abcdef", kHashMark.size()) == end.npos;
  return is_hash ? tool.substr(0, tool.size() - behind) : tool;
}

std::string with_hash(std::string_view plain_name, std::string_view server, std::string_view tool) {
  // The zero character keeps the two names apart. Without it, server "a" with tool "bc" and server
  // "ab" with tool "c" would both be hashed as "abc" and get the same ending.
  const std::string whole = std::string(server) + '\0' + std::string(tool);
  return std::string(plain_name) + std::string(kHashMark) + sha256_hex(whole, kHashDigits);
}

}  // namespace brask
