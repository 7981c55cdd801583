/*
 * Keeps terminal sessions in a map by id, behind a lock, from their creation until they are closed
 * or have been over for long. create() turns a request into a plan, for a shell here or behind an
 * SSH connection, makes the session from it, stores it, tells of it and only then lets it begin.
 * The lock covers the map alone: methods take shared pointers out under it and work with the
 * sessions after letting it go, so a slow ending holds up nobody else. Old ones are cleared away
 * only when a new one is created.
 */
#include "terminals/terminals.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/json/path_text.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "terminals/terminal_events.h"

namespace brask {

namespace {

// How many terminals stay, and how long, when their shells have ended.
constexpr std::int64_t kLongestStay = 10 * 60 * 1000;
// Passing either limit is enough to go: the 33rd newest goes even if it ended a second ago, and
// the newest goes after 600000 ms.
constexpr std::size_t kMostEnded = 32;

// Zero counts as not asked: cols = 0 gives 80, cols = 120 gives 120.
std::uint16_t size_or(std::optional<std::uint16_t> asked, std::uint16_t otherwise) {
  return asked.value_or(0) == 0 ? otherwise : *asked;
}

// With an error code the check doesn't throw, so a path that is missing or can't be looked at is
// simply no directory.
bool is_directory(const std::string& path) {
  std::error_code error;
  return std::filesystem::is_directory(path, error);
}

constexpr std::pair<std::string_view, std::string_view> kRemoteFailures[] = {
    {"SSH_NOT_CONNECTED", "No authenticated SSH transport is active for this connection"},
    {"SSH_TARGET_MISMATCH", "Specify either an SSH connection or a host terminal target"},
    {"SSH_INVALID_CWD", "The remote working directory contains terminal control characters"},
    {"SSH_PTY_CAPTURE_UNSUPPORTED",
     "Use terminal_send_command or terminal_write on this SSH session"},
    {"SSH_PTY_CLOSED", "The SSH terminal is no longer accepting requests"}};

// The code has to be one from the table, since the entry found is used without asking whether
// there is one.
std::string_view remote_message(std::string_view code) {
  return std::ranges::find(kRemoteFailures, code,
                           &std::pair<std::string_view, std::string_view>::first)
      ->second;
}

// Tells the listeners first, as nothing after the throw would run. The event carries code and
// message apart, the Failure has them in one text.
[[noreturn]] void refuse_remote(std::string_view code, const std::string& id,
                                const EventBus& events) {
  emit_terminal_event(events, "Error",
                      {{"code", code}, {"message", remote_message(code)}, {"session_id", id}});
  throw remote_terminal_failure(code);
}

[[noreturn]] void refuse_taken(const std::string& id) {
  throw Failure("Terminal session '" + id + "' already exists");
}

[[noreturn]] void refuse_unknown(const std::string& id) {
  throw Failure("Terminal session '" + id + "' not found");
}

}  // namespace

Failure remote_terminal_failure(std::string_view code) {
  return Failure(std::string(code).append(": ").append(remote_message(code)));
}

// The shell must be settled before the name, which falls back to what that shell is called.
Terminals::Session Terminals::create(const CreateSessionRequest& request, const EventBus& events) {
  forget_ended();
  const std::string id = filled(request.session_id).value_or(new_uuid());
  // Spares making a session for an id that is taken. It decides nothing for good, as the lock is
  // free again until the session is stored.
  if (sessions_.lock()->contains(id)) refuse_taken(id);
  const std::string source = to_lower(filled(request.source).value_or(""));
  TerminalSession::Plan plan{
      .id = id,
      .name = {},
      .workspace_id = filled(request.workspace_id),
      .source = source == "agent" ? "agent" : "manual",
      .shell = {.type = ShellType::remote(), .path = {}},
      .directory = {},
      .environment = {},
      .size = {.columns = size_or(request.cols, 80), .rows = size_or(request.rows, 24)}};
  if (filled(request.connection_id)) {
    lead_to_other_machine(plan, request, events);
  } else {
    plan.shell = resolve_shell(request.shell_id, request.shell_type);
    plan.directory = directory_for(request);
    plan.environment = request.env.value_or(Environment());
    // Commands are noted only for terminals on this machine that no agent has asked for.
    if (source != "agent") plan.note_command = note_command_;
  }
  plan.name = filled(request.name).value_or(plan.shell.type.display_name());
  const auto session = std::make_shared<TerminalSession>(std::move(plan), events);
  // Two requests with the same id may both have passed the first check. The map takes one of them,
  // and the other session is dropped before it has begun.
  if (!sessions_.lock()->try_emplace(id, session).second) refuse_taken(id);

  const Json pid = session->describe()["pid"];
  // Both events go out before begin(), so listeners know the session before anything that begin()
  // sets off. Without a process here, "pid" is null in the first and 0 in the second.
  session->tell("SessionCreated", {{"cwd", session->plan().directory}, {"pid", pid}});
  session->tell("Ready", {{"cwd", session->plan().directory}, {"pid", pid.is_null() ? 0 : pid}});
  session->begin();
  return session;
}

void Terminals::lead_to_other_machine(TerminalSession::Plan& plan,
                                      const CreateSessionRequest& request,
                                      const EventBus& events) const {
  if (request.host_workspace_target) refuse_remote("SSH_TARGET_MISMATCH", plan.id, events);
  plan.connection_id = filled(request.connection_id);
  std::optional<SshConnections::Active> connection;
  try {
    connection = connections_.connected(*plan.connection_id);
  } catch (const Failure&) {
    refuse_remote("SSH_NOT_CONNECTED", plan.id, events);
  }
  const std::string directory = request.cwd.value_or("");
  const auto is_control = [](unsigned char c) { return c < 0x20 || c == 0x7F; };
  // The check is on unsigned bytes, so "é" (0xC3 0xA9) passes while a line feed (0x0A) is refused.
  // It has to come before the directory goes into the remote command.
  if (std::ranges::any_of(directory, is_control)) refuse_remote("SSH_INVALID_CWD", plan.id, events);
  plan.way = connection->target.terminal(connection->in_home(directory));
  plan.directory = !directory.empty()                    ? directory
                   : connection->server.home_dir.empty() ? "~"
                                                         : connection->server.home_dir;
  // Holds its own copy of the target, because the plan outlives `connection`.
  plan.is_reachable = [target = connection->target] { return target.has_connection(); };
}

// Tries the asked directory, then the root of the host target, then that of the workspace. A root
// that is no directory is passed over in silence, but an asked one that doesn't exist is an error.
std::string Terminals::directory_for(const CreateSessionRequest& request) const {
  if (!filled(request.cwd)) {
    if (request.host_workspace_target) {
      const auto root = path_text(std::optional(request.host_workspace_target->root_path));
      if (root && is_directory(*root)) return *root;
    }
    if (const auto id = filled(request.workspace_id)) {
      // The root of one on another machine only looks like a directory of ours.
      const auto workspace = workspaces_.find_workspace_any(*id);
      if (workspace && !workspace->has_remote_identity() && is_directory(workspace->root_path)) {
        return workspace->root_path;
      }
    }
  }
  return to_utf8(resolve_working_directory(request.cwd).native());
}

Terminals::Session Terminals::get(const std::string& id) const {
  const auto sessions = sessions_.lock();
  const auto found = sessions->find(id);
  if (found == sessions->end()) refuse_unknown(id);
  return found->second;
}

// The map goes by id, and the sort is stable, so sessions of the same millisecond stay in the
// order of their ids.
std::vector<Terminals::Session> Terminals::all() const {
  std::vector<Session> all;
  {
    const auto sessions = sessions_.lock();
    for (const auto& [id, session] : *sessions) all.push_back(session);
  }
  std::ranges::stable_sort(all, {}, [](const Session& it) { return it->created_at(); });
  return all;
}

void Terminals::close(const std::string& id) {
  // Finding and removing are one step under the lock, so of two callers one ends the session and
  // the other hears that there is none.
  const auto taken = sessions_.lock()->extract(id);
  if (!taken) refuse_unknown(id);
  taken.mapped()->end();
  taken.mapped()->tell("SessionDestroyed");
}

void Terminals::send_signal(const std::string& id, std::string_view signal) const {
  // These are the characters of Ctrl+C, Ctrl+D, Ctrl+Z and Ctrl+\. They are typed into the
  // terminal, so they act on what runs in its foreground, and not where a program has switched
  // them off.
  static constexpr std::pair<std::string_view, std::string_view> kKeys[] = {
      {"INT", "\x03"},     {"SIGINT", "\x03"}, {"EOF", "\x04"},    {"TSTP", "\x1A"},
      {"SIGTSTP", "\x1A"}, {"QUIT", "\x1C"},   {"SIGQUIT", "\x1C"}};
  const Session session = get(id);
  std::string name(trim(signal));
  std::ranges::transform(name, name.begin(), [](char c) { return to_upper(c); });
  // Asked before looking whether the shell has ended, so these names don't meet the refusal below.
  for (const char* ending : {"TERM", "SIGTERM", "KILL", "SIGKILL"}) {
    if (name == ending) return session->end();
  }
  if (session->ended_at() != 0) {
    throw session->takes_no_input();
  }
  for (const auto& [key_name, key] : kKeys) {
    if (name == key_name) return session->write(key);
  }
  throw Failure("Unsupported terminal signal: '" + std::string(trim(signal)) + "'");
}

void Terminals::close_all() {
  // Leaves an empty map behind at once. Each session then ends in a task of its own, so the wait
  // is about that for the slowest and not the sum of them all.
  const Sessions sessions = std::exchange(*sessions_.lock(), {});
  TaskGroup<> ending;
  for (const auto& [id, session] : sessions) {
    ending.spawn([session] {
      session->end();
      session->tell("SessionDestroyed");
    });
  }
  while (!ending.empty()) wait_for(ending.next()).join();
}

void Terminals::forget_ended() {
  std::vector<Session> ended = all();
  std::erase_if(ended, [](const Session& it) { return it->ended_at() == 0; });
  std::ranges::stable_sort(ended, std::greater(), [](const Session& it) { return it->ended_at(); });
  const std::int64_t now = unix_milliseconds();
  for (std::size_t at = 0; at < ended.size(); ++at) {
    // Newest first, so `at` is how many ended later. Of 40 that ended within the last minute,
    // those at 32 to 39 go.
    if (at < kMostEnded && now - ended[at]->ended_at() < kLongestStay) continue;
    auto sessions = sessions_.lock();
    const auto found = sessions->find(ended[at]->plan().id);
    // The id may have been closed and given to a new terminal since the copy was made, so only the
    // very same session is erased.
    if (found != sessions->end() && found->second == ended[at]) sessions->erase(found);
  }
}

}  // namespace brask
