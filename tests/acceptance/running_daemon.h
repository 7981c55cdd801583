// RunningDaemon: the program itself, spoken to as the desktop shell does.
#pragma once

#include <signal.h>

#include <array>
#include <deque>
#include <filesystem>
#include <map>
#include <string>

#include "base/async/cancel.h"
#include "base/files/temporary_directory.h"
#include "base/json/json.h"
#include "base/process/run.h"

namespace brask {

class RunningDaemon {
 public:
  explicit RunningDaemon(std::map<std::string, std::string> environment = {})
      : RunningDaemon(std::move(environment), "") {}
  // On a machine that is changed first by a line of shell, which may mount. Only this daemon sees
  // that. The system has to allow it: see can_change_machine().
  RunningDaemon(std::map<std::string, std::string> environment, const std::string& machine)
      : child_(on_machine(machine, command(std::move(environment)))) {}
  // As by a crash: who wants it to end well closes its input, and waits.
  ~RunningDaemon() { ::kill(-child_.id(), SIGKILL); }

  static bool can_change_machine() {
    return run(on_machine("true", {.program = "true"})).status.success();
  }
  // Once more, while the daemon runs. Its directory is the one with all the daemon's files.
  void change_machine(const std::string& line) const {
    const Output done =
        run({.program = "nsenter",
             .arguments = {"-t", std::to_string(id()), "-U", "-m", "--preserve-credentials", "sh",
                           "-ec", "cd \"$0\"; " + line, files_.path()}});
    if (!done.status.success()) throw Failure(done.errors);
  }

  pid_t id() const { return child_.id(); }
  const TemporaryDirectory& files() const { return files_; }

  void send(const std::string& lines) { write_all(child_.input.get(), lines); }

  // Sends a request, and gives its id.
  std::string call(const std::string& method, const Json& params = {}) {
    const std::string id = std::to_string(++last_id_);
    send(write_json({{"jsonrpc", "2.0"}, {"id", id}, {"method", method}, {"params", params}}) +
         "\n");
    return id;
  }

  // The next line; null when the daemon writes no more.
  Json next() {
    for (;;) {
      if (const auto end = received_.find('\n', begin_); end != std::string::npos) {
        const std::string_view line(received_.data() + begin_, end - begin_);
        begin_ = end + 1;
        return parse_json(line);
      }
      received_.erase(0, std::exchange(begin_, 0));
      std::array<char, 64 * 1024> buffer;
      std::size_t size = 0;
      if (!within(std::chrono::seconds(60),
                  [&] { size = read_some(child_.output.get(), buffer); })) {
        throw Failure("The daemon says nothing");
      }
      if (size == 0) return {};
      received_.append(buffer.data(), size);
    }
  }

  // The answer to a request. What comes before it is there for `event`, or for who asks for another
  // answer.
  Json answer(const std::string& id) {
    for (;;) {
      if (auto known = answers_.extract(id)) return std::move(known.mapped());
      Json line = next();
      if (line.is_null()) return line;
      if (!line["params"]["event"].is_null()) {
        unheard_.push_back(line.take("params"));
      } else if (const auto answered = line["id"].text()) {
        answers_.insert_or_assign(std::string(*answered), std::move(line));
      }
    }
  }
  Json result(const std::string& method, const Json& params = {}) {
    return answer(call(method, params))["result"];
  }

  // The next "event", with its "payload". Throws Failure when the daemon writes no more.
  Json next_event() {
    if (!unheard_.empty()) {
      Json event = std::move(unheard_.front());
      unheard_.pop_front();
      return event;
    }
    for (;;) {
      Json line = next();
      if (line.is_null()) throw Failure("The daemon is gone");
      if (!line["params"]["event"].is_null()) return line["params"];
    }
  }
  // What the next event of that name says.
  Json event(std::string_view name) {
    for (;;) {
      const Json event = next_event();
      if (event["event"].text() == name) return event["payload"];
    }
  }

  void close_input() { child_.input.close(); }
  void stop_reading() { child_.output.close(); }
  ExitStatus wait() { return child_.wait(); }

 private:
  static Command on_machine(const std::string& line, Command command) {
    if (line.empty()) return command;
    command.arguments = {"-rm", "sh", "-ec", line + "\nexec \"$0\"", command.program};
    command.program = "unshare";
    return command;
  }

  Command command(std::map<std::string, std::string> environment) {
    environment.emplace("BRASK_DATA_DIR", files_ / "data");
    environment.emplace("BRASK_HOME_DIR", files_ / "home");
    environment.emplace("MARIVEX_MODELS_DEV_URL", "http://127.0.0.1:1");  // nothing from outside
    // What the developer's own shell does when it starts takes its time, and may be left half done
    // by a test that kills.
    environment.emplace("HOME", files_.path());
    const auto bin = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    return {.program = bin / "brask-daemon",
            .environment = std::move(environment),
            .pipe_input = true,
            .pipe_output = true};
  }

  const TemporaryDirectory files_;
  Child child_;
  std::string received_;
  std::size_t begin_ = 0;  // of what next() hasn't given yet
  std::deque<Json> unheard_;
  std::map<std::string, Json> answers_;  // that nobody has asked for yet
  int last_id_ = 0;
};

}  // namespace brask
