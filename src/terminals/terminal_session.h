// TerminalSession: a shell in a terminal of ours, and what it has shown.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/process/child.h"
#include "base/rpc/event_bus.h"
#include "terminals/replay_history.h"
#include "terminals/shell_integration.h"
#include "terminals/shells.h"

namespace brask {

// Hears in which folder the user may have written by what he has typed, and when.
using NoteCommand = std::function<void(const std::filesystem::path& folder, std::uint64_t begin_ms,
                                       std::uint64_t end_ms)>;

// For any number of tasks. It outlives its shell, so that what was shown can still be read.
class TerminalSession {
 public:
  struct Plan {
    std::string id;
    std::string name;
    std::optional<std::string> workspace_id;
    std::string source;
    Shell shell;
    std::string directory;
    Environment environment;
    TerminalSize size;
    // What leads to a shell on another machine, and the connection's id.
    std::optional<Command> way = {};
    std::optional<std::string> connection_id = {};
    // Whether that machine can still be reached the same way. It may take a moment.
    std::function<bool()> is_reachable = {};
    NoteCommand note_command = {};  // for shells of this machine in which he types himself
  };

  // Starts the shell. Throws Failure when it can't be started.
  TerminalSession(Plan plan, EventBus events);
  // Whatever still runs is killed.
  ~TerminalSession() = default;

  // Begins to tell what the shell shows and does.
  void begin();

  const Plan& plan() const { return plan_; }
  pid_t pid() const { return pid_; }
  std::int64_t created_at() const { return created_at_; }
  // As the application shows it.
  Json describe() const;
  // Where the shell is. Of one on another machine, what it has told of that.
  std::string directory() const;
  bool has_shell_integration() const { return has_shell_integration_; }

  // Gives the shell what somebody types. What is given at once stays together. A key that the
  // terminal turns into a signal, such as Ctrl-C, waits for nothing: what was typed before it and
  // nobody has read is gone. Throws Failure.
  void write(std::string_view bytes);
  // What who types hears when the shell has ended.
  Failure takes_no_input() const;
  void resize(TerminalSize size);
  // Notes that a command has changed the directory, and tells.
  void follow(const std::string& directory);

  // Has a full-screen program draw all again when its first picture is lost.
  Json history(std::optional<std::uint64_t> after) const;
  void clear_history() { state_.lock()->history.clear(); }
  // Notes output, and tells.
  void show(std::string text);

  // Sends an event of this terminal.
  void tell(std::string_view type, Json payload = {}) const;

  // Ends the shell, if it still runs, by taking its terminal away. Nothing is typed: whatever
  // stands there unsent would run. Waits for the end, but not for ever.
  void end();
  // When the shell ended, in milliseconds since 1970; 0 while it runs.
  std::int64_t ended_at() const { return ended_at_.get(); }

 private:
  enum class Status { running, stopped, exited };
  struct State {
    std::string directory;
    // Where the shell was when it was told to go to `directory`, and when that was.
    std::filesystem::path left;
    Deadline followed_at{};
    TerminalSize size;
    ReplayHistory history;
    Status status = Status::running;
    // Whoever uses the terminal keeps it open.
    std::shared_ptr<const Descriptor> terminal;
  };

  void serve();
  void show_all_until_end(const Descriptor& terminal);
  void take(std::string_view bytes);
  bool press(char key);
  void note_typing(std::string_view bytes, const Descriptor& terminal);
  void follow_command(const std::filesystem::path& folder, std::uint64_t begun,
                      const std::string& jobs);
  void note_directory(const std::string& directory);
  void draw_anew(TerminalSize size) const;

  const Plan plan_;
  const EventBus events_;
  Child child_;
  const pid_t pid_ = child_.id();
  const std::int64_t created_at_;
  Guarded<State> state_;
  std::atomic<bool> has_shell_integration_ = false;
  FairMutex writing_;
  // Of who writes: when a key was typed last that may begin something, and whether that is
  // followed.
  std::uint64_t typed_at_ = 0, noted_until_ = 0;
  bool is_followed_ = false;
  bool is_line_empty_ = true;
  Watched<std::uint64_t> interrupts_;
  Watched<bool> stopping_;  // somebody wants the shell to end
  Watched<bool> closed_;    // the terminal takes nothing more
  Watched<std::int64_t> ended_at_;

  // Only of the task that serves.
  std::string undecoded_;
  ShellIntegration integration_;
  Task<> serving_;
  Task<> following_;  // what he has typed; of who writes
};

}  // namespace brask
