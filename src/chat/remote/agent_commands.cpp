/*
 * Finds and ends commands that agents have left running, here and on machines connected by SSH. On
 * another machine a shell script looks through /proc for processes that carry the mark in their
 * environment, and its output is parsed into AgentCommand values that keep the machine they came
 * from. AgentCommands asks all connected servers at once and gives their answers one by one to a
 * callback, on which both all() and find() are built.
 */
#include "chat/remote/agent_commands.h"

#include <algorithm>

#include "base/async/task.h"
#include "base/log/attempt.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

// Of each process: the mark, for how many seconds it has run, its line and its directory.
constexpr const char* kList = R"sh(
for it in $(grep -lsz '^BRASK_COMMAND=.' /proc/[0-9]*/environ); do
  it=${it%/environ}
  printf '%s\0' "$(tr '\0' '\n' <"$it/environ" | sed -n 's/^BRASK_COMMAND=//p')" \
    "$(ps -o etimes= -p "${it#/proc/}")" "$(tr '\0' ' ' <"$it/cmdline")" "$(readlink "$it/cwd")"
done 2>/dev/null
:)sh";

// Ends all that has one of these $marks, each in a line, but for what belongs to a session whose
// leader is still there.
constexpr const char* kEndAll = R"sh(
left() {
  for it in $(grep -lsxzF "$marks" /proc/[0-9]*/environ); do
    it=${it%/environ}
    stat=$(cat "$it/stat") || continue
    set -- ${stat##*) }
    [ "$1" = Z ] && continue
    leader=$(cat "/proc/$4/stat")
    leader=${leader##*) }
    case $leader in ''|Z*) echo "${it#/proc/}" ;; esac
  done 2>/dev/null
}
for signal in TERM KILL; do
  all=$(left)
  [ "$all" ] || exit 0
  kill "-$signal" $all 2>/dev/null
  for look in 1 2 3 4 5 6 7 8 9 10; do
    [ "$(left)" ] || exit 0
    sleep 0.2 2>/dev/null || sleep 1
  done
done
:)sh";

}  // namespace

std::vector<AgentCommand> agent_commands_on(const CommandTarget& machine) {
  const Output output = machine.run(kList, {}, std::chrono::seconds(3));
  const std::int64_t now = unix_seconds();
  std::vector<AgentCommand> all;
  // A record is four fields that each end in NUL. All four are taken before any check can skip the
  // record, or the next round would begin in the middle of it.
  for (std::string_view rest = output.text; !rest.empty();) {
    auto command = RunningCommand::of(take_until('\0', rest));
    const auto seconds = parse_number<std::int64_t>(trim(take_until('\0', rest)));
    const std::string_view line = trim(take_until('\0', rest)), directory = take_until('\0', rest);
    if (!command || !command->is_ours()) continue;
    if (line.empty()) continue;  // it has just ended
    command->line = to_utf8(line_run_by(line));
    command->directory = to_utf8(directory);
    // ps gives the age, so with now = 1000 and 40 seconds the start is 960. An age that can't be
    // read counts as 0.
    command->started_at = now - seconds.value_or(0);
    all.push_back({*std::move(command), machine});
  }
  std::ranges::stable_sort(all, {}, [](const auto& it) { return it.command.started_at; });
  return all;
}

// Collects the marks first and ends them all with one script: TERM, up to ten looks for survivors,
// then KILL. An empty set of turns means every turn of the session.
void end_left_running_on(const CommandTarget& machine, const std::string& session_id,
                         const std::set<std::string, std::less<>>& turns) {
  std::set<std::string> marks;
  for (const AgentCommand& it : agent_commands_on(machine)) {
    const RunningCommand& command = it.command;
    if (command.session_id != session_id) continue;
    if (!turns.empty() && !turns.contains(command.turn_id)) continue;
    marks.insert(std::string(kCommandMark) + "=" + command.mark);
  }
  if (marks.empty()) return;
  // grep takes each line of $marks as a pattern of its own and compares whole entries, so the mark
  // "a1" doesn't hit a process with "a12".
  machine.read("Can't end what was left running",
               "marks=" + shell_quote(joined(marks, "\n")) + kEndAll);
}

void AgentCommand::end(bool only_interrupt) const {
  if (!machine) return command.end(only_interrupt);
  const std::string mark = std::string(kCommandMark) + "=" + command.mark;
  // The path "/proc/42/environ" split at "/" gives "", "proc" and "42", hence the third field.
  // all() runs anew for KILL, so only processes that still have the mark are hit. That part goes
  // on in the background with its streams redirected, so the call needn't wait two seconds, and
  // the last ":" makes a kill that found nobody count as success.
  machine->read("Can't end the command",
                "all() { grep -lsxzF " + shell_quote(mark) +
                    " /proc/[0-9]*/environ | while IFS=/ read -r _ _ id _; do echo $id; done; }\n" +
                    (only_interrupt ? "kill -INT $(all)\n"
                                    : "kill -TERM $(all)\n{ sleep 2; kill -KILL $(all); } "
                                      "</dev/null >/dev/null 2>&1 &\n") +
                    ":");
}

void AgentCommands::ask_servers(const std::function<bool(AgentCommand&)>& has_enough) const {
  TaskGroup<std::vector<AgentCommand>> asked;
  for (const SavedConnection& saved : connections_.saved()) {
    const auto active = connections_.find(saved.id);
    if (!active || !active->target.ssh) continue;
    // The task has its own copies, since the loop goes on while it runs. A server that fails is
    // logged and counts as one with no commands.
    asked.spawn([id = saved.id, machine = active->target] {
      std::vector<AgentCommand> running;
      attempt<Failure>("chat", "Can't tell what runs on '" + id + "'",
                       [&] { running = agent_commands_on(machine); });
      return running;
    });
  }
  // Answers are taken as they come in, in the caller's thread. The callbacks can therefore change
  // the caller's variables without a lock.
  while (!asked.empty()) {
    for (AgentCommand& it : wait_for(asked.next()).join()) {
      // With an error code exists() doesn't throw, and a directory that can't be looked at counts
      // as missing. The check comes before has_enough(), which may move the command away.
      std::error_code none;
      if (std::filesystem::exists(sessions_.of(it.command.session_id).directory(), none) &&
          has_enough(it)) {
        return;
      }
    }
  }
}

std::vector<AgentCommand> AgentCommands::all() const {
  std::vector<AgentCommand> all;
  for (RunningCommand& it : running_commands()) all.push_back({std::move(it)});
  const auto here = std::ssize(all);
  ask_servers([&](AgentCommand& it) {
    const auto is_known = [&](const AgentCommand& other) {
      return other.command.id == it.command.id;
    };
    // A command whose id is in the list already is dropped. Returning false keeps on asking until
    // every server has answered.
    if (std::ranges::none_of(all, is_known)) all.push_back(std::move(it));
    return false;
  });
  // Sorts only what came from the servers, whose answers arrive in chance order. The commands of
  // this machine stay in front.
  std::ranges::stable_sort(all.begin() + here, all.end(), {},
                           [](const auto& it) { return it.command.started_at; });
  return all;
}

// Asks the servers only if this machine doesn't know the id, and stops at the first match.
std::optional<AgentCommand> AgentCommands::find(std::uint64_t id) const {
  if (auto here = find_running_command(id)) return AgentCommand{*std::move(here)};
  std::optional<AgentCommand> found;
  ask_servers([&](AgentCommand& it) {
    if (it.command.id == id) found = std::move(it);
    return found.has_value();
  });
  return found;
}

}  // namespace brask
