// What the built-in tools may do. Everybody who has to know asks here: guards, permissions, going
// back, lists for the user. Whoever adds a tool adds its row.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace brask {

enum class ToolEffect {
  lists_files,  // tells what files in the workspace are called, and how large they are
  reads_files,  // shows what is in them
  reads,        // looks at anything else: the web, memories, plans
  neither,      // asks the user, or notes something for the session itself
  limited,      // may run in modes that only read, and keeps to them: it writes its own reports and
                // plans, or starts agents that only read as well
  edits,        // changes files, and tells of each
  notes,        // writes into the project's list of items, which sets nobody to work
  changes,      // all else
  directs,      // sets agents to work who needn't ask
  runs_commands,
};

// Any name will do by which people, settings or older sessions know the tool, in small or capital
// letters. What isn't built in counts as something that changes files.
ToolEffect effect_of(std::string_view tool);

constexpr bool reads_workspace(ToolEffect effect) { return effect <= ToolEffect::reads_files; }
// Also in modes that only read.
constexpr bool may_run_anywhere(ToolEffect effect) { return effect <= ToolEffect::limited; }
constexpr bool changes_no_files(ToolEffect effect) { return effect <= ToolEffect::neither; }
// Nobody but the tool knows which files.
constexpr bool may_change_unseen(ToolEffect effect) { return effect >= ToolEffect::changes; }
constexpr bool may_do_anything(ToolEffect effect) { return effect >= ToolEffect::directs; }

bool is_builtin_tool(std::string_view tool);
std::vector<std::string> tools_that_may_do_anything();
// Whether a pattern, in which "*" stands for anything, means one of them.
bool means_builtin_tool(std::string_view pattern);
// Whether it means this tool, by any of its names.
bool means_tool(std::string_view pattern, std::string_view tool);

// Who calls the daemon's tools without being one of our own sessions.
enum class OutsideCaller { shell_command, other_agent };
// Whether such a call passes for one that only reads. `tool` is its name to the letter.
bool reads_from_outside(std::string_view tool, OutsideCaller by);

// Whether the application shows the tool among those that only read.
bool is_shown_as_reading(std::string_view tool);

// Whether both names mean one tool. "bash" and "ExecCommand" count as one.
bool is_same_tool(std::string_view name, std::string_view other);
// A tool of a server is meant by its name without the hash as well.
bool lists_tool(const std::vector<std::string>& names, std::string_view tool);

// Where the plain name of a server's tool may be that of another one as well, a hash stands behind
// it: "mcp__box__run--1f2e3d4c". Gives the plain name.
std::string_view without_hash(std::string_view tool);
std::string with_hash(std::string_view plain_name, std::string_view server, std::string_view tool);

}  // namespace brask
