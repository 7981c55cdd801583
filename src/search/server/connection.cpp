/*
 * Runs one client's session: one loop reads framed requests, while a task of its own writes the
 * outbox to the output. Up to 32 searches and globs run in a task group; any other request first
 * waits until that group is empty and is then handled in the loop itself. The waits in the loop go
 * through next_of(), which also watches the writer and the size of the outbox, so a client that
 * has gone or doesn't read ends the session by an exception. After the loop, serve() finishes the
 * searches, closes the outbox and waits for the writer.
 */
#include "search/server/connection.h"

#include <cstddef>
#include <exception>
#include <memory>
#include <optional>
#include <utility>
#include <variant>

#include "base/async/task.h"

namespace brask::search {

namespace {

namespace request = protocol::request;
using protocol::Framing;
using protocol::MessageReader;
using protocol::RequestEnvelope;

constexpr std::size_t kMostSearches = 32;
constexpr const char* kUnread = "the client stopped reading";

class Connection {
 public:
  Connection(DaemonService& service, int input, int output, Framing framing)
      : service_(service),
        output_(output),
        framing_(framing),
        messages_(input, framing),
        outbox_(std::make_shared<Outbox>(framing)),
        writing_(spawn([this] { outbox_->write_to(output_); })) {
    service.add_client(outbox_);
  }

  void serve();

 private:
  // Waits for the first of `sources`, as long as the client reads what it gets.
  auto next_of(auto&&... sources) {
    // The sources come first in the index, then the writer's end, then the overflow. With one
    // source, 0 is the source, 1 means ClientGone and 2 the io error. The outbox isn't closed
    // before the last call of this, so a writer that has ended here has failed.
    auto won = wait_any(sources..., writing_.end(), outbox_->has_overflown());
    if (won.index() == sizeof...(sources)) throw ClientGone();
    if (won.index() > sizeof...(sources)) throw AppError(AppError::Kind::io, kUnread);
    return won;
  }

  // Nothing when there will be none.
  std::optional<RequestEnvelope> next_request() {
    // A request adds one search at most, so making room for one before reading keeps the group at
    // 32 or fewer.
    if (searches_.size() == kMostSearches) finish_search();
    next_of(outbox_->has_room());
    const auto won = next_of(service_.ending.until(true), messages_);
    if (won.index() == 0) return std::nullopt;
    const auto* text = std::get_if<std::string>(&std::get<1>(won));
    return text ? std::optional(protocol::read_request(*text)) : std::nullopt;
  }

  void handle(RequestEnvelope envelope) {
    if (protocol::asks_for<request::Search, request::SearchGroupedLineMatches,
                           request::SearchLineMatchesCompact, request::Glob>(envelope)) {
      return searches_.spawn(
          [this, envelope = std::move(envelope)] { service_.handle(envelope, *outbox_); });
    }
    // A CloseRepo sent after a Search thus can't take the repository away while that search runs.
    finish_searches();
    service_.handle(envelope, *outbox_);
    // Through pipes there is no other client.
    if (protocol::asks_for<request::Exit>(envelope) && framing_ != Framing::lines)
      service_.ending.set(true);
  }

  void finish_search() {
    // Asks for neither reading nor writing, just for the news that the other end is gone, so that
    // nobody waits for a search whose answer can't be delivered.
    const ready hung_up{output_, 0};
    auto won = next_of(searches_.next(), hung_up);
    if (won.index() == 1) throw ClientGone();
    std::get<0>(won).join();
  }
  void finish_searches() {
    while (!searches_.empty()) finish_search();
  }

  DaemonService& service_;
  const int output_;
  const Framing framing_;
  MessageReader messages_;
  const std::shared_ptr<Outbox> outbox_;
  // Starts in the initializer list, so it must stay below the outbox and the descriptor it uses.
  // As members are destroyed in reverse, searches_ goes first, then this, then the outbox.
  Task<> writing_;
  TaskGroup<> searches_;
};

void Connection::serve() {
  std::exception_ptr failure;
  try {
    while (auto next = next_request()) handle(*std::move(next));
  } catch (const std::exception&) {
    // Kept until the end, so that requests read before the bad one still get their answers
    // written.
    failure = std::current_exception();
  }
  // Who sends no more may still be reading, or be gone. The system knows only after a write.
  if (!searches_.empty()) outbox_->probe();
  finish_searches();
  // Without this the writer would wait for more messages and never end.
  outbox_->close();
  const auto won = wait_any(writing_.end(), outbox_->has_overflown());
  if (won.index() == 1) throw AppError(AppError::Kind::io, kUnread);
  writing_.join();
  if (failure) std::rethrow_exception(failure);
}

}  // namespace

ClientGone::ClientGone() : AppError(Kind::io, kUnread) {}

void serve_connection(DaemonService& service, int input, int output, Framing framing) {
  Connection(service, input, output, framing).serve();
}

}  // namespace brask::search
