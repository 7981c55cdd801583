#include <cstdlib>
#include <deque>
#include <system_error>

#include "base/async/task.h"
#include "base/log/log.h"
#include "base/process/child.h"
#include "base/process/tools.h"
#include "base/rpc/json_rpc_peer.h"
#include "base/rpc/line_reader.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "extensions/mcp/connection.h"

namespace brask {

namespace {

constexpr auto kPatience = std::chrono::milliseconds(500);

// The last that a program has said to people.
class LastWords {
 public:
  void add(std::string_view line) {
    constexpr std::size_t kMostLines = 40;
    constexpr std::size_t kLongest = 512;
    std::string kept(first_characters(to_utf8(line), kLongest));
    const auto lines = lines_.lock();
    if (lines->size() == kMostLines) lines->pop_front();
    lines->push_back(std::move(kept));
  }

  // For the end of an error text; empty when there are none.
  std::string text() const {
    constexpr std::size_t kMost = 1500;
    std::string all;
    for (const auto now = lines_.lock(); const std::string& line : *now) all += line + "\n";
    const std::string_view words = trim(all);
    return words.empty() ? "" : "; stderr:\n" + std::string(last_characters(words, kMost));
  }

 private:
  Guarded<std::deque<std::string>> lines_;
};

// What is to be installed for the programs by which most servers start.
std::string source_of(std::string_view program) {
  for (const auto& [name, source] :
       {std::pair("npx", "Node.js"), {"node", "Node.js"}, {"uvx", "uv"}}) {
    if (program == name)
      return fill_in("; `{}` comes with {}, so install that first", name, source);
  }
  return "";
}

Child start(const McpServerEntry& server) {
  Command command = tool(*server.command, server.arguments);
  if (!server.inherit_environment) command.environment.clear();
  for (const auto& [name, value] : server.environment) command.environment[name] = value;
  command.inherit_environment = server.inherit_environment;
  // Ours may be any project, whose settings programs such as npx would obey.
  const char* home = std::getenv("HOME");
  command.directory = !server.directory.empty() ? server.directory : home && *home ? home : "/";
  command.pipe_input = command.pipe_output = command.pipe_errors = true;
  command.never_outlives_us = true;
  try {
    return Child(command);
  } catch (const std::system_error& error) {
    const bool is_missing = error.code() == std::errc::no_such_file_or_directory;
    throw Failure(fill_in("Failed to spawn MCP server '{}': {}{}", *server.command,
                          os_error(error.code()), is_missing ? source_of(*server.command) : ""));
  }
}

class StdioConnection final : public McpConnection {
 public:
  StdioConnection(const McpServerEntry& server, Handlers handlers)
      : McpConnection(std::move(handlers)),
        child_(start(server)),
        peer_(std::move(child_.output), std::move(child_.input),
              {.answer = [this](const std::string& method,
                                const Params& params) { return answer(method, params); },
               .stray = [this](std::string_view line) { last_words_.add(line); }}) {
    // It serves whoever comes, and not only the task that it was made in.
    const CancelShield shield;
    attendant_ = spawn([this] { attend(); });
  }

  Json request(const std::string& method, Params params, Duration limit) override {
    const auto milliseconds = limit / std::chrono::milliseconds(1);
    try {
      auto answer = peer_.start(method, std::move(params));
      const auto withdraw = [&] {
        if (method != kGreeting) peer_.send(withdrawal(answer.id()));
      };
      try {
        if (auto result = wait_for_server(answer, limit)) return *std::move(result);
      } catch (const Cancelled&) {
        withdraw();
        throw;
      }
      withdraw();
    } catch (const JsonRpcEnded&) {
      throw failed(wait_for_end());  // which comes at once, and says more
    }
    // A server that is downloaded first may need minutes.
    const char* const hint =
        method == kGreeting ? " (`timeouts.startupMs` of the server gives it more time)" : "";
    throw failed(fill_in("MCP stdio request '{}' timed out after {}ms{}{}", method, milliseconds,
                         hint, last_words_.text()));
  }

  void notify(const std::string& method, Duration) override { peer_.notify(method); }

  void close() override {
    closing_.set(true);
    wait_for(attendant_.end());
  }

 private:
  // Hears what the program says to people, and is alone with it when it ends.
  void attend() {
    LineReader errors(child_.errors.get(), kLongestLine);
    listen(errors, closing_.until(true), peer_.ended());
    if (wait_any(closing_.until(true), peer_.ended()).index() == 0) {
      peer_.close_output();
      listen(errors, at(after(kPatience)), child_.end());
      wait_any(at(after(kPatience)), child_.end());
      stop();
      end("MCP stdio connection stopped");
      return;
    }
    // Its last words may still be on their way.
    listen(errors, at(after(kPatience)), at(kNever));
    const std::string why = wait_for(peer_.ended());
    const std::string reason = "MCP stdio connection closed" +
                               (why == JsonRpcPeer::kClosed ? "" : ": " + why) + last_words_.text();
    stop();
    lose(reason);
  }

  // Until one of the two is ready, or the program has closed its errors.
  template <class First, class Second>
  void listen(LineReader& errors, First first, Second second) {
    for (;;) {
      const auto won = wait_any(first, second, errors);
      if (won.index() != 2) return;
      const auto& line = std::get<2>(won);
      if (std::holds_alternative<LineReader::End>(line)) return;
      const auto* text = std::get_if<std::string>(&line);
      last_words_.add(text ? *text : "(a line that is too long)");
    }
  }

  void stop() {
    try {
      child_.terminate(kPatience);
    } catch (const std::system_error& error) {
      log_warning("mcp", fill_in("Failed to terminate MCP stdio process tree: {}", error.what()));
    }
  }

  static constexpr std::size_t kLongestLine = 64 * 1024;

  LastWords last_words_;
  Watched<bool> closing_;
  Child child_;
  JsonRpcPeer peer_;
  Task<> attendant_;
};

}  // namespace

std::shared_ptr<McpConnection> connect_by_stdio(const McpServerEntry& server,
                                                McpConnection::Handlers handlers) {
  return std::make_shared<StdioConnection>(server, std::move(handlers));
}

}  // namespace brask
