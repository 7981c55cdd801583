/*
 * Finds commands again through a mark that their processes carry, so no list of them has to be
 * kept in memory. command_mark() writes the mark, RunningCommand::of() takes it apart, and the
 * functions that list, await and end commands go through the marked processes. For listing and for
 * ending what was left running, a mark counts only when its hash of the user's data root matches
 * ours.
 */
#include "agent/workspace/running_commands.h"

#include <signal.h>

#include <algorithm>

#include "base/async/task.h"
#include "base/crypto/hash.h"
#include "base/files/read_file.h"
#include "base/process/child.h"
#include "base/process/process_group.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

// Empty when the link can't be read, as when the process has ended meanwhile.
std::filesystem::path link_of(const std::filesystem::path& process, const char* name) {
  std::error_code gone;
  return std::filesystem::read_symlink(process / name, gone);
}

std::string our_data() {
  return std::to_string(fnv1a(StorageRoots::from_env().user_root.native()));
}

}  // namespace

// The result is a view into `shell`, which has to outlive it. A line without that piece comes back
// whole.
std::string_view line_run_by(std::string_view shell) {
  // What stands behind the name of the directory, in each line that begins by going there.
  static const std::string behind = line_in("", "").substr(std::string_view("cd ''").size());
  const std::size_t begin = shell.find(behind);
  return begin == shell.npos ? shell : shell.substr(begin + behind.size());
}

// A "/" is hashed between the parts, which keeps "ab", "c" apart from "a", "bc". The halves of the
// 64 bits are folded into 32 by XOR, so two calls could share an id.
std::uint32_t command_id(std::string_view session_id, std::string_view turn_id,
                         std::string_view call_id) {
  std::uint64_t hash = fnv1a(session_id);
  for (const std::string_view part : {turn_id, call_id}) hash = fnv1a(part, fnv1a("/", hash));
  return static_cast<std::uint32_t>(hash ^ (hash >> 32));
}

// Four fields with blanks between them: id, data, session and turn. RunningCommand::of() reads
// them in this order and gives the turn all that is left, so no field but the turn could hold a
// blank.
std::string command_mark(const std::string& session_id, const std::string& turn_id,
                         std::string_view call_id) {
  return std::to_string(command_id(session_id, turn_id, call_id)) + " " + our_data() + " " +
         session_id + " " + turn_id;
}

bool RunningCommand::is_ours() const { return data == our_data(); }

std::optional<RunningCommand> RunningCommand::of(std::string_view mark) {
  std::string_view rest = mark;
  const auto id = parse_number<std::uint32_t>(take_until(' ', rest));
  if (!id) return std::nullopt;
  const std::string data(take_until(' ', rest)), session(take_until(' ', rest));
  return RunningCommand{.mark = std::string(mark),
                        .id = *id,
                        .data = data,
                        .session_id = session,
                        .turn_id = std::string(rest)};
}

// Also returns when the time runs out, so the command may still be running afterwards.
void await_end_of_command(const std::string& mark) {
  constexpr auto kNextLook = std::chrono::milliseconds(20);
  // Some programs aren't ours to end, such as "sudo".
  for (const Deadline latest = after(kTidyUp + std::chrono::seconds(1)); Clock::now() < latest;) {
    const auto running = processes_with(kCommandMark);
    if (std::ranges::count(running, mark, &MarkedProcess::value) == 0) return;
    sleep_for(kNextLook);
  }
}

std::vector<RunningCommand> running_commands() {
  std::vector<RunningCommand> all;
  for (const auto& [process, parent, leader, value, started_at] : processes_with(kCommandMark)) {
    auto command = RunningCommand::of(value);
    if (!command || !command->is_ours()) continue;
    // Several processes can carry the same mark. The first one found stands for the command.
    if (std::ranges::count(all, command->id, &RunningCommand::id) > 0) continue;
    const std::filesystem::path place = "/proc/" + std::to_string(process);
    std::string line = readable_file(place / "cmdline").value_or("");
    // The system puts a null byte behind each argument here.
    std::ranges::replace(line, '\0', ' ');
    command->line = to_utf8(trim(line_run_by(line)));
    command->directory = to_utf8(link_of(place, "cwd").native());
    command->started_at = static_cast<std::int64_t>(started_at);
    command->output = link_of(place, "fd/1");
    all.push_back(*std::move(command));
  }
  return all;
}

std::optional<RunningCommand> find_running_command(std::uint64_t id) {
  for (RunningCommand& it : running_commands()) {
    if (it.id == id) return std::move(it);
  }
  return std::nullopt;
}

// With empty `turns`, all turns of the session count. A command stays while the process in
// `it.session` is alive.
std::optional<std::int64_t> end_left_running(const std::string& session_id,
                                             const std::set<std::string, std::less<>>& turns) {
  return end_marked(kCommandMark, [&](const MarkedProcess& it) {
    const auto of = RunningCommand::of(it.value);
    return of && of->is_ours() && of->session_id == session_id && !is_alive(it.session) &&
           (turns.empty() || turns.contains(of->turn_id));
  });
}

void RunningCommand::end(bool only_interrupt) const {
  if (only_interrupt) {
    for (const auto& it : processes_with(kCommandMark)) {
      if (it.value == mark) ::kill(it.id, SIGINT);
    }
    return;
  }
  const CancelShield shield;
  // The task gets its own copy of the mark because it can outlive this object: nobody waits for
  // it.
  spawn([mark = mark] {
    end_marked(kCommandMark, [&](const MarkedProcess& it) { return it.value == mark; });
  }).abandon();
}

}  // namespace brask
