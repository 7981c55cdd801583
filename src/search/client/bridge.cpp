#include "search/client/bridge.h"

#include <sys/socket.h>

#include <exception>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/async/descriptor.h"
#include "base/async/fair_mutex.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/net/sockets/connect.h"
#include "base/time/wall_clock.h"
#include "search/client/managed_daemon.h"
#include "search/index/app_error.h"
#include "search/protocol/message_reader.h"
#include "search/protocol/responses.h"
#include "search/server/handshake.h"

namespace brask::search {

namespace {

namespace request = protocol::request;
namespace response = protocol::response;
using protocol::Framing;
using protocol::MessageReader;
using protocol::RequestEnvelope;
using protocol::ResponseEnvelope;

// The one on the other side of the pipes.
class Client {
 public:
  Client(int input, int output) : messages(input, Framing::headers), output_(output) {}

  // Nothing at the end.
  std::optional<RequestEnvelope> next_request() { return request_in(wait_for(messages)); }
  static std::optional<RequestEnvelope> request_in(const MessageReader::Message& message) {
    const auto* text = std::get_if<std::string>(&message);
    return text ? std::optional(protocol::read_request(*text)) : std::nullopt;
  }

  // For any task.
  void tell(std::string_view message) {
    const auto turn = writing_.lock();
    write_all(output_, protocol::framed(message, Framing::headers));
  }
  void answer(const RequestEnvelope& to, protocol::Response result) {
    if (to.id) tell(write_record(ResponseEnvelope::success(to.id, std::move(result))));
  }
  void refuse(std::uint64_t request_id, const std::string& why) {
    tell(write_record(
        ResponseEnvelope{.id = request_id, .error = protocol::ErrorResponse{-32000, why, {}}}));
  }

  MessageReader messages;
  std::vector<RequestEnvelope> greetings;  // that every server has to hear

 private:
  const int output_;
  FairMutex writing_;
};

void refuse_everything(Client& client, std::optional<RequestEnvelope> next,
                       const std::string& why) {
  for (; next && !protocol::asks_for<request::Exit>(*next); next = client.next_request()) {
    if (protocol::asks_for<request::Shutdown>(*next)) {
      client.answer(*next, response::ShutdownAck());
    } else if (next->id && !protocol::asks_for<request::Initialized>(*next)) {
      client.refuse(*next->id, why);
    }
  }
}

// Between the client and one server.
class Relay {
 public:
  Relay(Client& client, const std::string& address)
      : client_(client), server_(connect_to(address)) {
    for (RequestEnvelope greeting : client.greetings) {
      greeting.id.reset();  // the client has its answer
      send(greeting);
    }
    passing_ = spawn([this] { return pass_answers(); });
  }

  // True when the client has had enough, and all that it asked for is answered. False when the
  // server is lost; what it has left unanswered is refused.
  bool serve(std::optional<RequestEnvelope> next) {
    for (;; next.reset()) {
      if (!next) {
        const auto event = wait_any(passing_.end(), client_.messages);
        if (event.index() == 0) return refuse_unanswered(), false;
        next = Client::request_in(std::get<1>(event));
      }
      if (!next || protocol::asks_for<request::Shutdown, request::Exit>(*next)) break;
      if (protocol::asks_for<request::Initialized>(*next)) client_.greetings.push_back(*next);
      if (next->id) unanswered_.update([&](auto& ids) { ids.insert(*next->id); });
      send(*next);
    }
    // The server would do the same: first what was asked before.
    const auto all_answered = unanswered_.until([](const auto& ids) { return ids.empty(); });
    if (wait_any(all_answered, passing_.end()).index() == 1) refuse_unanswered();
    if (next && protocol::asks_for<request::Shutdown>(*next))
      client_.answer(*next, response::ShutdownAck());
    return true;
  }

 private:
  struct HangUp {
    const int socket;
    ~HangUp() { ::shutdown(socket, SHUT_RDWR); }
  };

  void send(const RequestEnvelope& request) try {
    write_all(server_.get(), protocol::framed(protocol::write_request(request), Framing::lines));
  } catch (const std::system_error&) {
    // The connection is broken, and pass_answers() is about to find out why.
  }

  // Gives the reason why no more will come.
  std::string pass_answers() {
    // A server that isn't listened to takes no more requests, and send() would wait for ever.
    const HangUp at_the_end{server_.get()};
    for (;;) {
      MessageReader::Message next;
      try {
        next = wait_for(answers_);
      } catch (const std::exception& error) {
        return error.what();
      }
      const auto* answer = std::get_if<std::string>(&next);
      if (!answer) return "the daemon has closed the connection";
      client_.tell(*answer);
      if (const auto id = protocol::answer_id(*answer)) {
        unanswered_.update([&](auto& ids) { ids.extract(*id); });
      }
    }
  }

  void refuse_unanswered() {
    const std::string why = passing_.join();
    for (const std::uint64_t id : unanswered_.get()) client_.refuse(id, why);
  }

  Client& client_;
  const Descriptor server_;
  MessageReader answers_{server_.get(), Framing::lines};
  Watched<std::multiset<std::uint64_t>> unanswered_;
  Task<std::string> passing_;  // the answers
};

}  // namespace

void serve_managed_stdio_bridge(const protocol::OpenRepoParams& params, int input, int output) {
  Client client(input, output);
  auto next = client.next_request();
  for (; next && protocol::asks_for<request::Ping>(*next); next = client.next_request()) {
    client.answer(*next, response::Pong{static_cast<std::uint64_t>(unix_seconds())});
  }
  if (!next) return;
  if (protocol::asks_for<request::Initialize>(*next)) {
    client.answer(*next, handshake());
    client.greetings.push_back(*std::exchange(next, std::nullopt));
  }

  for (;;) {
    std::optional<Relay> relay;
    try {
      const ManagedRepo repo = open_managed_repo(params);
      with_io_errors([&] { relay.emplace(client, repo.addr); });
    } catch (const std::exception& error) {
      if (!next) next = client.next_request();
      return refuse_everything(client, std::move(next), error.what());
    }
    if (relay->serve(std::move(next))) return;
    // Another server is for the client to ask for.
    next = client.next_request();
    if (!next) return;
  }
}

}  // namespace brask::search
