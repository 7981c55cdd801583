// ModelServer: a model service that says what the test tells it to, and remembers what
// it was asked.
//
//   ModelServer server;
//   server.reply(text({"Hel", "lo"}));
//   server.reply(tool_call("call_1", "Read", {{"path", "a.txt"}}));
//   server.reply(status(503));
//   server.reply(stall());
//
// Whatever else can happen on a connection is written step by step:
//
//   server.reply(event_stream().delta({{"content", "Hel"}}).pause(1s).reset());
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/async/deadline.h"
#include "base/files/temporary_directory.h"
#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/process/child.h"

namespace brask {

// What happens on the connection once a request is there. When all steps are done the
// connection serves the next request.
class ScriptedReply {
 public:
  // Exactly these bytes, in one write. It waits until the client has read the one
  // before, so that no two arrive as one.
  ScriptedReply& write(std::string_view bytes);
  ScriptedReply& pause(Duration length);
  // Until the test tells the server to go_on().
  ScriptedReply& wait();
  // The four last steps there are: say nothing more, or always the same, until the
  // client hangs up; or hang up, politely or not.
  ScriptedReply& hold();
  ScriptedReply& repeat(std::string_view bytes, Duration every);
  ScriptedReply& close();
  ScriptedReply& reset();

  // Parts of an HTTP reply; a body in chunks needs an end.
  ScriptedReply& head(int status, const HttpHeaders& headers);
  ScriptedReply& chunk(std::string_view bytes);
  ScriptedReply& end() { return write("0\r\n\r\n"); }

  // Parts of a streamed chat completion: an event with a piece of the message, and those
  // that follow the last, with the usage and "[DONE]".
  ScriptedReply& delta(const Json& piece);
  ScriptedReply& finish(std::string_view reason,
                        const Json& usage = {
                            {"prompt_tokens", 10}, {"completion_tokens", 5}, {"total_tokens", 15}});

  // Makes several of every write that is longer, wherever that cuts it.
  ScriptedReply& cut(std::size_t longest) {
    longest_write_ = longest;
    return *this;
  }

 private:
  friend class ModelServer;
  ScriptedReply& event(const Json& choices, const Json& usage);

  JsonArray steps_;
  std::size_t longest_write_ = 0;  // 0: any
};

// The head of a stream of events, which are its chunks.
ScriptedReply event_stream();
// Whole chat completions.
struct ScriptedCall {
  std::string id;
  std::string name;
  Json arguments;
};
ScriptedReply text(const std::vector<std::string>& pieces);
ScriptedReply tool_calls(const std::vector<ScriptedCall>& calls);
inline ScriptedReply tool_call(std::string id, std::string name, Json arguments) {
  return tool_calls({{std::move(id), std::move(name), std::move(arguments)}});
}
// A whole reply that is no stream.
ScriptedReply status(int status, const HttpHeaders& headers = {},
                     const Json& body = {{"error", {{"message", "as the test wants it"}}}});
// No answer at all.
ScriptedReply stall();

struct ServedRequest {
  std::string bytes;  // as they came, with the body
  int connection;     // from 1, in the order they were made
  Clock::time_point at;

  Json body() const;
};

// Serves any number of clients at once, but is itself used by one thread at a time. What
// it waits for has to happen within a minute, or Failure says what didn't.
class ModelServer {
 public:
  // As a proxy it asks for the login, "user:password", if there is one. It answers for
  // every host by itself, also inside of tunnels.
  explicit ModelServer(const std::string& proxy_login = "");

  std::string url(std::string_view path = "/v1") const;
  // The same service, with a certificate that nobody vouches for.
  std::string tls_url(std::string_view path = "/v1") const;
  // What a daemon's settings say of it: an element of "ai.models".
  Json entry(std::uint64_t context_window = 128'000) const;

  // Replies are used in order, each for one request; one that is meant for requests with
  // a certain text is left for those. A request that finds none gets a 500.
  void reply(const ScriptedReply& reply, std::string_view to = "");

  // Ends one wait of a reply, in the order in which they begin. It may come before the wait.
  void go_on() { ask({{"go_on", 1}}); }

  // The next request that this hasn't given yet.
  ServedRequest request();
  // How many there were so far.
  std::size_t requests();

  // When the text was first written. It has to have been in one write.
  Clock::time_point written(std::string_view text);
  // When the connection ended.
  Clock::time_point hung_up(int connection);

 private:
  Json ask(const Json& command);
  Json answer();

  const TemporaryDirectory files_;
  Child child_;
  Json ports_;
  std::size_t given_ = 0;
};

}  // namespace brask
