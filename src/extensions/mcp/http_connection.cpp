/*
 * Talks to a remote MCP server by HTTP, with one POST for each message. The answer to a request
 * comes as a JSON body or as an event stream, and either is searched for the message with the
 * request's id. What the server asks in between goes into a channel, from which one long-running
 * task answers it; the same task sends withdrawals. The session id and protocol version that the
 * server gives are shared by all threads and sent with later messages. If the server has forgotten
 * the session, one thread greets it again and the message is sent once more.
 */
#include <atomic>

#include "base/async/channel.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/net/event_stream.h"
#include "base/net/http_client.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "extensions/mcp/connection.h"

namespace brask {

namespace {

constexpr std::size_t kLargestBody = 64 * 1024 * 1024;
constexpr std::size_t kMostQuestions = 32;  // of the server, at once
constexpr auto kReplyTime = std::chrono::seconds(30);
constexpr int kUnknownSession = 404;
constexpr const char* kSessionOver = "The MCP server has ended the session";

// A URL that can't be split has no origin in common with any, not even with itself.
bool same_origin(const std::string& a, const std::string& b) {
  const auto first = split_url(a);
  const auto second = split_url(b);
  return first && second && first->scheme == second->scheme && first->host == second->host &&
         first->port == second->port;
}

// What an error page says, as far as people want to read it.
std::string excerpt(const HttpReply& reply) {
  try {
    const std::string body = to_utf8(reply.read_all(1024 * 1024));
    return std::string(first_characters(trim(body), 400));
  } catch (const HttpError&) {
    return "";
  }
}

class HttpConnection final : public McpConnection {
 public:
  HttpConnection(const McpServerEntry& server, Handlers handlers)
      : McpConnection(std::move(handlers)), url_(*server.url), headers_(server.headers) {
    // A header without a name can't be sent. The other names are trimmed when they are used.
    std::erase_if(headers_, [](const auto& header) { return is_blank(header.first); });
    const CancelShield shield;
    answering_ = spawn([this] { answer_questions(); });
  }

  // The exchange is a task, so that its time can stand still.
  Json request(const std::string& method, Params params, Duration limit) override {
    if (!is_open()) throw failed("MCP HTTP connection is closed");
    // Kept because a new session has to begin with the same greeting.
    if (method == kGreeting) *greeting_.lock() = params;
    const std::uint64_t id = ++last_id_;
    // The task borrows the locals of this method, so it mustn't outlast the call.
    auto exchange =
        spawn([&] { return ask(method, json_rpc_request(id, method, std::move(params)), id); });
    const auto withdraw = [&] {
      // A greeting isn't withdrawn. Other withdrawals go through the channel, as this caller is
      // about to leave and can't wait for them to be sent.
      if (method != kGreeting) withdrawn_.send(withdrawal(id));
    };
    try {
      // A value means that the exchange has ended, and join gives its result or throws its error.
      // Without one the time has run out.
      if (wait_for_server(exchange.end(), limit)) return exchange.join();
    } catch (const Cancelled&) {
      withdraw();
      throw;
    }
    withdraw();
    throw failed(fill_in("Remote MCP request '{}' timed out after {}ms", method,
                         limit / std::chrono::milliseconds(1)));
  }

  void notify(const std::string& method, Duration limit) override {
    try {
      // The time runs on here even while the server waits for an answer of ours, unlike that of a
      // request.
      const bool in_time = within(limit, [&] { tell(method); });
      if (!in_time) throw failed(fill_in("Remote MCP notification '{}' timed out", method));
    } catch (const HttpError& error) {
      throw failed(fill_in("Failed sending MCP notification '{}': {}", method, error.what()));
    }
  }

  void close() override {
    // Comes first: it wakes whoever waits for an answer and turns new requests away. It is end and
    // not lose, so nobody is told of a loss. The task that answers questions is then given up with
    // the local it is moved into.
    end("MCP HTTP connection closed");
    const Task<> last = std::move(answering_);
  }

 private:
  struct Answered {
    HttpReply reply;
    HttpHead head;
  };
  struct Session {
    std::optional<std::string> id;
    std::optional<std::string> protocol;
  };

  // What the user has set for the server, and the session with it, are for nobody else.
  HttpHeaders headers_for(const std::string& url, bool in_session) const {
    // These two go to every address, including one that a redirect leads to elsewhere.
    HttpHeaders headers = {{"Content-Type", "application/json"},
                           {"Accept", "application/json, text/event-stream"}};
    if (!same_origin(url, url_)) return headers;
    for (const auto& [name, value] : headers_) headers.emplace_back(trim(name), value);
    // Left out when a new session is asked for, since the old id is what the server has refused.
    if (!in_session) return headers;
    const auto session = session_.lock();
    if (session->id) headers.emplace_back("Mcp-Session-Id", *session->id);
    if (session->protocol) headers.emplace_back("MCP-Protocol-Version", *session->protocol);
    return headers;
  }

  // Gives the head of the answer, and what follows it. Throws HttpError.
  Answered post(const Json& message, bool in_session = true) {
    constexpr int kMostRedirects = 5;
    std::string url = url_;
    // Follows five redirects at the most; a sixth is returned as it is, and its status becomes an
    // error further up. Headers are worked out again for each address.
    for (int redirects = 0;; ++redirects) {
      HttpReply reply = client_.send({.url = url,
                                      .method = "POST",
                                      .headers = headers_for(url, in_session),
                                      .body = write_json(message)});
      HttpHead head = wait_for(reply.head());
      const auto location = head.header("location");
      // 307 and 308 ask for the same method and body again. Other redirects aren't followed, as
      // they may turn a POST into a GET.
      const bool leads_on = (head.status == 307 || head.status == 308) && location;
      const auto next = leads_on ? resolve_url(url, std::string(*location)) : std::nullopt;
      if (next && redirects < kMostRedirects) {
        url = *next;
        continue;
      }
      // Another origin that a redirect led to can't set the session.
      if (same_origin(url, url_)) note_session(head);
      return {std::move(reply), std::move(head)};
    }
  }

  void note_session(const HttpHead& head) {
    const std::string_view session = trim(head.header("mcp-session-id").value_or(""));
    // The id will be sent back as a header, so one that isn't fit for that is ignored.
    if (!session.empty() && is_header({"Mcp-Session-Id", std::string(session)})) {
      session_.lock()->id = session;
    }
  }

  // Whether the server doesn't know the session. Some say so with a status that may mean anything;
  // any other refusal of that kind is an error, and the session stays.
  static bool has_forgotten_session(const Answered& answered) {
    if (answered.head.status == kUnknownSession) return true;
    if (answered.head.status != 400) return false;
    const std::string why = excerpt(answered.reply);
    if (to_lower(why).find("session") != why.npos) return true;
    throw refusal(400, why);
  }

  // The same for a server that may have forgotten the session, as after a restart of its own: it
  // gets the message again in a new one.
  Answered post_in_a_session(const Json& message) {
    // Read before the message is sent, so that begin_anew_after can tell whether another thread
    // has changed it since.
    const auto session = session_.lock()->id;
    Answered answered = post(message);
    // Without a session nothing can have been forgotten, so even a 404 is an ordinary refusal.
    if (!session || !has_forgotten_session(answered)) return answered;
    begin_anew_after(*session);
    Answered again = post(message);
    // It knows the new one: whatever else it refuses is up to the message.
    if (again.head.status == kUnknownSession) lose(kSessionOver);
    return again;
  }

  void begin_anew_after(const std::string& session) {
    // Of several requests that fail together, the first greets the server and the others wait.
    // They then find another id, and just send their messages again.
    const auto turn = greeting_again_.lock();
    if (session_.lock()->id != session) return;  // somebody else has
    try {
      const std::uint64_t id = ++last_id_;
      const Params greeting = *greeting_.lock();
      // Goes through read for its checks and for the protocol version, while post notes the new
      // session id.
      read(post(json_rpc_request(id, kGreeting, greeting), false), kGreeting, id);
      // It may do without sessions by now.
      if (const auto now = session_.lock(); now->id == session) now->id = std::nullopt;
      // Part of the greeting, so it has to be sent before the waiting messages are.
      tell("notifications/initialized");
    } catch (const JsonRpcError&) {
      lose(kSessionOver);
      throw;
    } catch (const HttpError&) {
      lose(kSessionOver);
      throw;
    }
  }

  void tell(const std::string& method) {
    const Answered answered = post(json_rpc_request({}, method, {}));
    if (answered.head.status / 100 != 2) {
      throw refusal(answered.head.status, excerpt(answered.reply), " for '" + method + "'");
    }
  }

  static JsonRpcError refusal(long status, const std::string& why, const std::string& what = "") {
    // A 503 with the page "busy" gives "Remote MCP server returned HTTP 503: busy".
    return failed(fill_in("Remote MCP server returned HTTP {}{}{}", status, what,
                          why.empty() ? "" : ": " + why));
  }

  Json ask(const std::string& method, const Json& message, std::uint64_t id) {
    std::optional<Answered> answered;
    try {
      // The first greeting has no session to lose, so it is sent just once.
      answered.emplace(method == kGreeting ? post(message) : post_in_a_session(message));
    } catch (const HttpError& error) {
      throw failed(fill_in("Could not reach MCP server '{}': {}", public_url(url_).value_or(""),
                           error.what()));
    }
    return read(*answered, method, id);
  }

  Json read(const Answered& answered, const std::string& method, std::uint64_t id) {
    if (answered.head.status / 100 != 2) {
      const JsonRpcError error = refusal(answered.head.status, excerpt(answered.reply));
      // The login has run out: until the user has another one, nobody gets anywhere.
      if (answered.head.status == 401 && method != kGreeting) lose(error.what());
      throw error;
    }
    const std::string_view type = answered.head.header("content-type").value_or("");
    // Cuts off parameters, so "Text/Event-Stream; charset=utf-8" counts as a stream.
    const bool streams = to_lower(trim(type.substr(0, type.find(';')))) == "text/event-stream";
    Json result = streams ? read_stream(answered.reply, id) : read_body(answered.reply, method, id);
    if (method == kGreeting) {
      // From here on headers_for sends this version along.
      if (const auto version = result["protocolVersion"].text())
        session_.lock()->protocol = *version;
    }
    return result;
  }

  Json read_stream(const HttpReply& reply, std::uint64_t id) {
    try {
      EventStream events(reply, EventStreamRules::lenient);
      // Events without the wanted answer, such as questions or progress, are passed over. The rest
      // of the stream isn't read once the answer is there.
      while (const auto event = wait_for(events)) {
        if (auto result = find_answer(event->data, id)) return *std::move(result);
      }
    } catch (const HttpError& error) {
      throw failed(std::string("Failed reading MCP SSE stream: ") + error.what());
    } catch (const EventStreamError& error) {
      throw failed(std::string("Failed reading MCP SSE stream: ") + error.what());
    }
    throw failed("MCP SSE stream ended without a matching JSON-RPC response");
  }

  Json read_body(const HttpReply& reply, const std::string& method, std::uint64_t id) {
    std::string body;
    try {
      body = reply.read_all(kLargestBody);
    } catch (const HttpError& error) {
      throw failed(std::string("Failed reading MCP HTTP response: ") + error.what());
    }
    if (is_blank(body)) {
      throw failed(fill_in("Remote MCP server returned empty response for '{}'", method));
    }
    // Text that isn't JSON gives nothing here instead of an error, which leaves it to be tried as
    // events.
    if (auto result = find_answer(body, id)) return *std::move(result);
    // Some servers send events and don't say so.
    EventStreamParser events(EventStreamRules::lenient);
    events.feed(trim(body));
    events.finish();
    while (const auto event = events.next()) {
      if (auto result = find_answer(event->data, id)) return *std::move(result);
    }
    throw failed(fill_in("Remote MCP response for '{}' did not contain matching JSON-RPC id {}",
                         method, id));
  }

  // The answer with that id, if it is in the text. What the server asks there is noted.
  std::optional<Json> find_answer(std::string_view text, std::uint64_t id) {
    Json message;
    try {
      message = parse_json(text);
    } catch (const JsonError&) {
      // Lenient on purpose: both readers go on to the next event, and complain only when none had
      // the answer.
      return std::nullopt;
    }
    // A single message is handled as a batch of one.
    if (!message.array()) message = JsonArray{std::move(message)};
    for (Json& each : *message.array()) {
      if (auto response = read_json_rpc_response(each)) {
        // Ids are compared as text: request 7 matches "7".
        if (response->id != std::to_string(id)) continue;
        // Thrown with the server's own code, by which callers can tell a method it doesn't know
        // from other errors.
        if (const auto* error = std::get_if<JsonRpcError>(&response->outcome)) throw *error;
        return std::get<Json>(std::move(response->outcome));
      }
      // A question has a method and an id. Notifications have no id and are dropped.
      if (std::as_const(each)["method"].text() && std::as_const(each).find("id")) {
        questions_.send(std::move(each));
      }
    }
    return std::nullopt;
  }

  // Also tells the server what isn't wanted any more, which nobody waits for.
  void answer_questions() {
    TaskGroup<> answers;
    for (;;) {
      auto won = wait_any(answers.next(), questions_, withdrawn_);
      // An answer has been finished and is out of the group by now; there is nothing else to do.
      if (won.index() == 0) continue;
      if (won.index() == 2) {
        answers.spawn([this, withdrawn = *std::get<2>(std::move(won))] { send(withdrawn); });
        continue;
      }
      const Json question = *std::get<1>(std::move(won));
      // With 32 tasks under way a further question is dropped without a reply. Withdrawals count
      // towards that number but are sent in any case.
      if (answers.size() < kMostQuestions) {
        answers.spawn([this, question] { reply_to(question); });
      }
    }
  }

  void reply_to(const Json& question) {
    // Turns the handler's result or its error into an outcome, so that the server hears of either.
    // Time stands still for requests only while `answer` runs, not while the reply is sent.
    const auto outcome = json_rpc_outcome([&] {
      const Json* params = question.find("params");
      // The method is a text for certain, as find_answer queues nothing else.
      return answer(std::string(*question["method"].text()), params ? Params(*params) : Params());
    });
    send(json_rpc_response(question["id"], outcome));
  }

  void send(const Json& message) {
    try {
      // Running out of time is ignored like an error, and so is the status of the reply.
      within(kReplyTime, [&] { post(message); });
    } catch (const HttpError&) {
      // The server will miss an answer, and say so to the request that it asked for.
    }
  }

  const std::string url_;
  HttpHeaders headers_;
  const HttpClient client_{{.user_agent = "brask-daemon/1.2.0"}};
  // Locked just to read or to set a value, and not while a message is on its way.
  Guarded<Session> session_;
  Guarded<Params> greeting_;  // what the server was greeted with
  FairMutex greeting_again_;
  // Shared by requests and repeated greetings, so no two of them have the same id on this
  // connection.
  std::atomic<std::uint64_t> last_id_ = 0;
  Channel<Json> questions_;
  Channel<Json> withdrawn_;
  // Has to stay the last member: members are destroyed in reverse order, and this task uses the
  // others.
  Task<> answering_;
};

}  // namespace

std::shared_ptr<McpConnection> connect_by_http(const McpServerEntry& server,
                                               McpConnection::Handlers handlers) {
  return std::make_shared<HttpConnection>(server, std::move(handlers));
}

}  // namespace brask
