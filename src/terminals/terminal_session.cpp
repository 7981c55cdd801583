#include "terminals/terminal_session.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <system_error>
#include <utility>

#include "base/failure.h"
#include "base/files/read_file.h"
#include "base/json/only_filled.h"
#include "base/json/text_of.h"
#include "base/or_say.h"
#include "base/process/terminal.h"
#include "base/rpc/make_room.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "terminals/terminal_events.h"
#include "terminals/terminals.h"

namespace brask {

namespace {

namespace fs = std::filesystem;
using std::chrono::milliseconds;

// How long output is listened to when the shell has ended, but not what it started.
constexpr milliseconds kLastWords(250);
// How long a shell may take to end when its terminal is gone.
constexpr milliseconds kHungUp(500);

// How often to look whether a client that leads to another machine has begun to listen.
constexpr milliseconds kNextLook(50);

// How long input waits for what was typed before it.
constexpr milliseconds kQueued(1000);

// How long after a key a program may still write files by it, and how often that is noted, in
// milliseconds.
constexpr std::uint64_t kTyping = 5000, kNextNote = 1000;

// What is told in one event.
constexpr std::size_t kMostAtOnce = 64 * 1024;
// A program that writes that much in one go has more to say.
constexpr std::size_t kFlood = 4096;
constexpr milliseconds kGather(2);
// How many events the application may still have before it. Whatever others tell comes behind them,
// so those that are large are few.
constexpr std::size_t kMostUnheard = 64;
constexpr std::size_t kMostLargeUnheard = 4;

// What a program needs to see that its terminal has another size.
constexpr milliseconds kSeesSize(100);

// How long a shell may take to obey a command.
constexpr milliseconds kOnItsWay(1000);

// Nothing when the process has ended, or its directory is gone.
fs::path directory_of(pid_t process) {
  std::error_code error;
  const fs::path link = "/proc/" + std::to_string(process) + "/cwd";
  const fs::path directory = fs::read_symlink(link, error);
  return fs::is_directory(directory, error) ? directory : fs::path();
}

// The processes that a shell has started, and that go on.
std::string jobs_of(pid_t shell) {
  const std::string process = std::to_string(shell);
  return readable_file("/proc/" + process + "/task/" + process + "/children").value_or("");
}

Child start_shell(const TerminalSession::Plan& plan) {
  if (plan.way) {
    Command command = *plan.way;
    command.environment["TERM"] = "xterm-256color";
    command.terminal = plan.size;
    return Child(command);
  }
  Command command{.program = plan.shell.path,
                  .arguments = plan.shell.type.interactive_arguments(),
                  .directory = plan.directory,
                  .environment = plan.environment,
                  .terminal = plan.size};
  // Who only looks, as by "git status", then writes nothing, and nobody asks whether it was he who
  // has changed files beside an agent.
  command.environment.merge(Environment{
      {"TERM", "xterm-256color"}, {"COLORTERM", "truecolor"}, {"GIT_OPTIONAL_LOCKS", "0"}});
  // Here the user starts the programs, and may have "./node_modules/.bin" among their places.
  if (const char* path = std::getenv("PATH")) command.environment.emplace("PATH", path);
  command.environment.merge(own_environment());
  // Full-screen programs believe these more than the terminal, which changes its size.
  for (const char* size : {"COLUMNS", "LINES"}) command.environment.erase(size);
  speak_utf8(command.environment);
  return or_say(
      "Failed to spawn shell '" + plan.shell.type.display_name() + "' (" + plan.shell.path + ")",
      [&] { return Child(command); });
}

// What is there now, and a little more from those who write much. False at the end.
bool read_output(const Descriptor& terminal, std::string& output) {
  output.clear();
  const ready more = ready::to_read(terminal.get());
  std::array<char, 4096> buffer;
  do {
    const std::size_t size = read_terminal(terminal, buffer);
    if (size == 0) return !output.empty();
    output.append(buffer.data(), size);
  } while (output.size() < kMostAtOnce &&
           (more.try_take() ||
            (output.size() >= kFlood && wait_any(more, at(after(kGather))).index() == 0)));
  return true;
}

}  // namespace

TerminalSession::TerminalSession(Plan plan, EventBus events)
    : plan_(std::move(plan)),
      events_(std::move(events)),
      child_(start_shell(plan_)),
      created_at_(unix_milliseconds()) {
  auto state = state_.lock();
  state->directory = plan_.directory;
  state->size = plan_.size;
  state->terminal = std::make_shared<const Descriptor>(std::move(child_.terminal));
}

void TerminalSession::begin() {
  // It outlives the request that wants it.
  const CancelShield shield;
  serving_ = spawn([this] { serve(); });
}

Json TerminalSession::describe() const {
  constexpr std::array kWords = {"Running", "Stopped", "Exited"};
  std::string cwd = directory();
  const auto state = state_.lock();
  JsonObject shown = only_filled({{"workspaceId", plan_.workspace_id},
                                  {"id", plan_.id},
                                  {"name", plan_.name},
                                  {"shellType", plan_.shell.type.wire_name()},
                                  {"cwd", std::move(cwd)},
                                  {"initialCwd", plan_.directory},
                                  {"status", kWords[static_cast<std::size_t>(state->status)]},
                                  {"cols", state->size.columns},
                                  {"rows", state->size.rows},
                                  {"connectionId", plan_.connection_id},
                                  {"source", plan_.source}});
  shown.set("pid", plan_.way ? Json() : Json(pid_));
  return shown;
}

void TerminalSession::write(std::string_view bytes) {
  if (bytes.empty()) return;
  const auto refuse = [&] { throw takes_no_input(); };
  if (bytes.size() == 1 && press(bytes.front())) return;
  const std::uint64_t before = interrupts_.get();
  // Behind one that nobody reads, requests would pile up until there is room for no others.
  const auto turn = within(kQueued, [&] { return writing_.lock(); });
  const auto terminal = state_.lock()->terminal;
  if (!turn || !terminal) refuse();
  note_typing(bytes, *terminal);
  while (!bytes.empty()) {
    // The shell may read nothing, and end.
    const auto interrupted =
        interrupts_.until([&](std::uint64_t count) { return count != before; });
    const auto won = wait_any(closed_.until(true), interrupted, ready::to_write(terminal->get()));
    if (won.index() == 0) refuse();
    if (won.index() == 1) {
      throw Failure("Terminal session '" + plan_.id + "' was interrupted before all was typed");
    }
    const ssize_t written = ::write(terminal->get(), bytes.data(), bytes.size());
    if (written >= 0) {
      bytes.remove_prefix(static_cast<std::size_t>(written));
    } else if (errno != EAGAIN && errno != EINTR) {
      throw Failure("Failed to write to terminal session '" + plan_.id +
                    "': " + std::strerror(errno));
    }
  }
}

// What is typed does nothing without a key such as Enter, nor does an Enter on an empty line of the
// shell.
void TerminalSession::note_typing(std::string_view bytes, const Descriptor& terminal) {
  const auto is_key = [](unsigned char c) { return c < 0x20; };
  const bool was_empty = std::exchange(is_line_empty_, bytes.ends_with('\r'));
  if (!plan_.note_command || std::ranges::none_of(bytes, is_key)) return;
  const bool is_at_prompt = !is_followed_ && ::tcgetpgrp(terminal.get()) == pid_;
  if (bytes == "\r" && was_empty && is_at_prompt) return;
  typed_at_ = unix_milliseconds();
  // Somebody may ask at once whose the files are that it has written.
  if (noted_until_ < typed_at_ + kOnItsWay.count() / 2) {
    noted_until_ = typed_at_ + kOnItsWay.count();
    plan_.note_command(directory(), typed_at_, noted_until_);
  }
  if (std::exchange(is_followed_, true)) return;
  const CancelShield shield;  // it outlives the request
  // The disk may not have taken yet what is noted of the command before. No key waits for that.
  following_ = spawn([this, before = std::move(following_), folder = directory(), at = typed_at_,
                      jobs = jobs_of(pid_)]() mutable {
    before = {};
    follow_command(folder, at, jobs);
  });
}

// What a command does is his for a while after each key, or until the shell waits for the next one.
// What lasts, such as a server, would make his what all others do meanwhile.
void TerminalSession::follow_command(const fs::path& folder, std::uint64_t begun,
                                     const std::string& jobs) {
  const CancelToken closed = CancelToken::current();
  const CancelShield shield;  // what was written last is his as well
  for (std::uint64_t noted = begun;;) {
    sleep_for(kNextLook);
    auto turn = std::optional(writing_.lock());  // so all is typed
    const auto terminal = state_.lock()->terminal;
    const std::uint64_t now = unix_milliseconds();
    const bool is_over =
        !terminal || closed.cancelled() || now >= typed_at_ + kTyping ||
        (now > typed_at_ + kOnItsWay.count() && ::tcgetpgrp(terminal->get()) == pid_ &&
         !echoes(*terminal) && !has_unread(*terminal) && jobs_of(pid_) == jobs);
    if (!is_over && now < noted + kNextNote) continue;
    is_followed_ = !is_over;
    turn.reset();
    plan_.note_command(folder, noted, now);
    if (is_over) return;
    noted = now;
  }
}

// Whether a key has reached the program that would have waited behind others.
bool TerminalSession::press(char key) {
  const auto terminal = state_.lock()->terminal;
  if (!terminal || !holds_up(*terminal, key)) return false;
  interrupts_.update([](std::uint64_t& count) { ++count; });
  const auto turn = within(kQueued, [&] { return writing_.lock(); });
  if (!turn) throw takes_no_input();
  or_say("Failed to interrupt terminal session '" + plan_.id + "'",
         [&] { interrupt(*terminal, key); });
  return true;
}

Failure TerminalSession::takes_no_input() const {
  if (plan_.way) return remote_terminal_failure("SSH_PTY_CLOSED");
  return Failure("Terminal session '" + plan_.id + "' is not accepting input");
}

void TerminalSession::resize(TerminalSize size) {
  if (const auto terminal = state_.lock()->terminal) {
    or_say("Failed to resize PTY for session '" + plan_.id + "'",
           [&] { resize_terminal(*terminal, size); });
  }
  {
    auto state = state_.lock();
    state->size = size;
    state->history.record_resize(size.columns, size.rows);
  }
  tell("Resized", {{"cols", size.columns}, {"rows", size.rows}});
}

std::string TerminalSession::directory() const {
  std::string told;
  fs::path left;
  Deadline followed_at;
  {
    const auto state = state_.lock();
    told = state->directory;
    if (plan_.way || state->status != Status::running) return told;
    // When zsh starts, it climbs to the root to find out where it is.
    if (state->history.has_not_begun()) return told;
    left = state->left;
    followed_at = state->followed_at;
  }
  // The shell tells nobody of most changes, but the system knows where it is. A disk that is slow
  // to say so keeps no output waiting.
  std::error_code error;
  const fs::path real = directory_of(pid_);
  if (real.empty() || fs::equivalent(real, told, error)) return told;
  const bool may_be_on_its_way = real == left && Clock::now() < followed_at + kOnItsWay;
  return may_be_on_its_way ? told : to_utf8(real.native());
}

void TerminalSession::follow(const std::string& directory) {
  fs::path left = plan_.way ? fs::path() : directory_of(pid_);
  {
    const auto state = state_.lock();
    state->left = std::move(left);
    state->followed_at = Clock::now();
  }
  note_directory(directory);
}

void TerminalSession::note_directory(const std::string& directory) {
  if (std::exchange(state_.lock()->directory, directory) == directory) return;
  tell("CwdChanged", {{"cwd", directory}});
}

Json TerminalSession::history(std::optional<std::uint64_t> after) const {
  constexpr std::size_t kPage = 64 * 1024;
  ReplayHistory::Page page;
  TerminalSize size;
  {
    const auto state = state_.lock();
    page = state->history.page(after.value_or(0), after ? kPage : ReplayHistory::kMostBytes);
    size = state->size;
  }
  if (page.truncated) draw_anew(size);
  Json answer{
      {"sessionId", plan_.id}, {"historySize", page.history_size}, {"nextOffset", page.next_offset},
      {"cursor", page.cursor}, {"truncated", page.truncated},      {"cols", size.columns},
      {"rows", size.rows}};
  answer.set("events", std::move(page.events));
  answer.set("data", std::move(page.data));
  return answer;
}

void TerminalSession::draw_anew(TerminalSize size) const {
  const auto terminal = state_.lock()->terminal;
  if (!terminal || size.rows < 2 || ::tcgetpgrp(terminal->get()) == pid_) return;
  const CancelShield shield;
  try {
    const TerminalSize other{.columns = size.columns,
                             .rows = static_cast<std::uint16_t>(size.rows - 1)};
    resize_terminal(*terminal, other);
    sleep_for(kSeesSize);
    resize_terminal(*terminal, state_.lock()->size);  // it may have changed meanwhile
  } catch (const std::system_error&) {
    // It has just ended.
  }
}

void TerminalSession::show(std::string text) {
  {
    auto state = state_.lock();
    state->history.record_output(state->size.columns, state->size.rows, text);
  }
  tell("Data", {{"data", text}});
}

void TerminalSession::end() {
  const auto ended = ended_at_.until([](std::int64_t time) { return time != 0; });
  if (ended.try_take()) return;
  stopping_.set(true);
  wait_any(ended, at(after(3 * kHungUp)));
}

void TerminalSession::serve() {
  {
    const auto terminal = state_.lock()->terminal;
    show_all_until_end(*terminal);
  }
  // A shell may give up its terminal and live on.
  wait_any(stopping_.until(true), child_.end());
  closed_.set(true);
  std::exchange(state_.lock()->terminal, nullptr);
  child_.hang_up(kHungUp);
  if (!undecoded_.empty()) show(to_utf8(undecoded_));

  const ExitStatus status = child_.wait();
  state_.lock()->status = stopping_.get() ? Status::stopped : Status::exited;
  Json code = status.signal == 0 ? Json(status.code) : Json();
  // So the SSH client says that it has lost the other side, unless the shell itself has ended so.
  if (plan_.way && status.code == 255 &&
      (stopping_.get() || !plan_.is_reachable || !plan_.is_reachable())) {
    code = {};
    if (!stopping_.get()) {
      tell("Error", {{"code", "SSH_PTY_DISCONNECTED"},
                     {"message", "The SSH terminal channel was disconnected"}});
    }
  }
  tell("Exit", {{"exit_code", std::move(code)}});
  ended_at_.set(unix_milliseconds());
}

void TerminalSession::show_all_until_end(const Descriptor& terminal) {
  const ready more = ready::to_read(terminal.get());
  ready end = child_.end();
  Deadline last_words = kNever;
  // A client tells the other machine how large the terminal is while it starts, and doesn't hear
  // yet when that changes. So it is made to look again.
  Deadline look_at_client = plan_.way ? Clock::now() : kNever;
  std::string output;
  for (;;) {
    const auto won = wait_any(stopping_.until(true), at(last_words), at(look_at_client), more, end);
    if (won.index() < 2) break;
    if (won.index() == 2) {
      look_at_client = echoes(terminal) ? after(kNextLook) : kNever;
      if (look_at_client == kNever) ::kill(-pid_, SIGWINCH);
      continue;
    }
    if (won.index() == 4) {
      end.descriptor = -1;
      last_words = after(kLastWords);
      continue;
    }
    if (!read_output(terminal, output)) return;
    take(output);
  }
  if (more.try_take() && read_output(terminal, output)) take(output);
}

void TerminalSession::take(std::string_view bytes) {
  undecoded_ += bytes;
  const std::size_t whole = undecoded_.size() - unfinished_end(undecoded_);
  const std::string text = to_utf8(std::string_view(undecoded_).substr(0, whole));
  undecoded_.erase(0, whole);
  if (text.empty()) return;

  auto news = integration_.feed(text);
  show(text);
  for (auto& [type, payload] : news) {
    if (type.empty()) {
      has_shell_integration_ = true;
    } else if (type == "CwdChanged") {
      // Anything that is shown may say so, but the system knows where a shell of this machine is.
      note_directory(plan_.way ? text_or(payload["cwd"]) : directory());
    } else {
      tell(type, std::move(payload));
    }
  }
  // The program that writes waits for us, as we do for an application that reads slowly.
  make_room(events_, text.size() < kFlood ? kMostUnheard : kMostLargeUnheard);
}

void TerminalSession::tell(std::string_view type, Json payload) const {
  payload.set("session_id", plan_.id);
  emit_terminal_event(events_, type, std::move(payload));
}

}  // namespace brask
