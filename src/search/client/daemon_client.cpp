/*
 * Sends a request as one line over a TCP connection and takes the next line as its answer. Both
 * public calls go through ask(), which numbers the request and holds the lock on the connection
 * until the answer is there, so requests never overlap. A connection is kept for the next request
 * only after an answer with the right id.
 */
#include "search/client/daemon_client.h"

#include <system_error>
#include <utility>
#include <variant>

#include "base/net/sockets/connect.h"
#include "search/protocol/message_reader.h"

namespace brask::search {

struct DaemonClient::Connection {
  explicit Connection(const std::string& address) : socket(connect_to(address)) {}

  std::string exchange(std::string_view line) {
    write_all(socket.get(), line);
    auto answer = wait_for(answers);
    if (auto* text = std::get_if<std::string>(&answer)) return std::move(*text);
    throw NoAnswer(AppError::Kind::protocol, "daemon closed connection without a response");
  }

  const Descriptor socket;
  // Must stay below socket: members are initialized in the order of declaration, and the reader
  // takes the descriptor.
  protocol::MessageReader answers{socket.get(), protocol::Framing::lines};
};

DaemonClient::DaemonClient(std::string address) : address_(std::move(address)) {}
DaemonClient::~DaemonClient() = default;

protocol::Response DaemonClient::send(protocol::Request request) {
  const Answer answer = ask(std::move(request));
  return protocol::result_of(protocol::read_response(answer.line), answer.request_id);
}

std::string DaemonClient::send_raw_json_line(protocol::Request request) {
  Answer answer = ask(std::move(request));
  const auto id = protocol::answer_id(answer.line);
  // With 6 for request 1 this ends in "expected 1, got Some(6)".
  if (id != answer.request_id) protocol::result_of({.id = id}, answer.request_id);  // throws
  return std::move(answer.line);
}

DaemonClient::Answer DaemonClient::ask(protocol::Request request) {
  const std::uint64_t id = next_id_++;
  const std::string line = protocol::framed(
      protocol::write_request({.id = id, .request = std::move(request)}), protocol::Framing::lines);

  const auto kept = connection_.lock();
  // It comes back only with its answer: a late one must not reach the next who asks.
  std::unique_ptr<Connection> connection = std::move(*kept);
  const auto attempt = [&] {
    try {
      if (!connection) connection = std::make_unique<Connection>(address_);
      return connection->exchange(line);
    } catch (const std::system_error& error) {
      // As a NoAnswer, a failed connect or write gets the same second try as a hang-up.
      throw NoAnswer(AppError::Kind::io, error.what());
    }
  };
  Answer answer{.request_id = id};
  try {
    answer.line = attempt();
  } catch (const NoAnswer&) {
    // The server may have closed it long ago, or be another one by now.
    connection.reset();
    // connection is null here, so this attempt connects anew; what it throws goes to the caller.
    answer.line = attempt();
  }
  if (protocol::answer_id(answer.line) == id) *kept = std::move(connection);
  return answer;
}

}  // namespace brask::search
