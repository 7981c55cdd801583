/*
 * Turns requests into answers and passes on what the repositories report. handle() visits the
 * request with a short-lived Answering, which calls the RepoManager, and puts the result or the
 * error into the outbox of the client that asked. Notifications take the other way: the
 * RepoManager calls tell(), which offers them to the outboxes of all living clients. Connections
 * share the repositories, the client list and the `ending` flag.
 */
#include "search/server/daemon_service.h"

#include <exception>
#include <utility>
#include <variant>

#include "base/failure.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "search/index/app_error.h"
#include "search/repositories/repo_runtime.h"
#include "search/server/handshake.h"
#include "search/server/search_answers.h"

namespace brask::search {

namespace {

namespace request = protocol::request;
namespace response = protocol::response;
using protocol::Response;

// One code for whatever handle() catches; just the message tells the failures apart.
constexpr std::int64_t kFailed = -32001;

// One function for each method.
struct Answering {
  // References are enough, since an Answering is a temporary that lives for one std::visit in
  // handle().
  RepoManager& repos;
  Outbox& client;
  Watched<bool>& ending;

  Response operator()(const request::Initialize& it) const {
    // Stores the wishes only. Nothing is sent on their account until Initialized arrives, as
    // Outbox::wants() checks for both.
    client.set_wishes(it.params.capabilities);
    return handshake();
  }
  Response operator()(const request::Initialized&) const {
    client.start_notifications();
    return response::InitializedAck();
  }
  Response operator()(const request::Ping&) const {
    return response::Pong{static_cast<std::uint64_t>(unix_seconds())};
  }
  Response operator()(const request::Shutdown&) const {
    // The client still gets its ShutdownAck: handle() queues it after this returns, and the
    // connection writes out its outbox before it ends.
    ending.set(true);
    return response::ShutdownAck();
  }
  // Just the acknowledgement. Whether the server ends as well depends on the framing, which the
  // connection knows and this doesn't.
  Response operator()(const request::Exit&) const { return response::ExitAck(); }

  Response operator()(const request::OpenRepo& it) const {
    protocol::RepoStatus status = repos.open_repo(it.params);
    // Braces evaluate from left to right, so the id is read before `status` is moved from.
    return response::RepoOpened{status.repo_id, std::move(status)};
  }
  Response operator()(const request::EnsureRepo& it) const { return repos.ensure_repo(it.params); }
  Response operator()(const request::GetRepoStatus& it) const {
    return response::RepoStatus{repos.repo(it.params.repo_id)->status()};
  }
  Response operator()(const request::RefreshRepo& it) const {
    return response::RepoStatus{repos.repo(it.params.repo_id)->refresh(it.params.force)};
  }
  Response operator()(const request::CloseRepo& it) const {
    repos.close_repo(it.params.repo_id);
    return response::RepoClosed{it.params.repo_id};
  }

  Response operator()(const request::BuildBaseSnapshot& it) const {
    // The flag is all that sets this apart from the rebuild, which passes true; the two that start
    // a task differ in the same way.
    return repos.build_base_snapshot(it.params.repo_id, false);
  }
  Response operator()(const request::RebuildBaseSnapshot& it) const {
    return response::RepoBaseSnapshotRebuilt{repos.build_base_snapshot(it.params.repo_id, true)};
  }
  Response operator()(const request::BaseSnapshotBuild& it) const {
    return response::TaskStarted{repos.start_build_base_snapshot(it.params.repo_id, false)};
  }
  Response operator()(const request::BaseSnapshotRebuild& it) const {
    return response::TaskStarted{repos.start_build_base_snapshot(it.params.repo_id, true)};
  }
  Response operator()(const request::TaskStatus& it) const {
    return response::TaskStatus{repos.get_task_status(it.params.task_id)};
  }
  Response operator()(const request::TaskCancel& it) const {
    return response::TaskCancelled{it.params.task_id, repos.cancel_task(it.params.task_id)};
  }

  Response operator()(const request::Search& it) const {
    auto [repo_id, backend, status, results] = search(it.params);
    return response::SearchCompleted{std::move(repo_id), backend, std::move(status),
                                     single_line_matches(std::move(results))};
  }
  Response operator()(const request::SearchGroupedLineMatches& it) const {
    // search_lines() changes the mode in its own copy, so the query used for grouping below is
    // still as the client sent it.
    auto [repo_id, backend, status, results] = search_lines(it.params);
    return response::SearchGroupedLineMatchesCompleted{
        std::move(repo_id),
        backend,
        std::move(status),
        {grouped_line_matches(std::move(results), it.params.query)}};
  }
  Response operator()(const request::SearchLineMatchesCompact& it) const {
    // Takes the results alone; repository id, backend and status are dropped, which is what makes
    // this answer compact.
    return response::SearchLineMatchesCompactCompleted{
        {grouped_line_matches(search_lines(it.params).results, it.params.query)}};
  }
  Response operator()(const request::Glob& it) const {
    return repos.repo(it.params.repo_id)->glob(it.params);
  }

  RepoSearchResult search(const protocol::SearchParams& params) const {
    // Also when there are other patterns, which would be searched for instead.
    if (is_blank(params.query.pattern)) {
      throw AppError(AppError::Kind::invalid_pattern, "query pattern cannot be empty");
    }
    // Looked up after the check above, so a blank pattern is reported as such even when the
    // repository id is unknown.
    return repos.repo(params.repo_id)->search(params);
  }
  // Takes a copy, since the mode is overwritten and the request is const.
  RepoSearchResult search_lines(protocol::SearchParams params) const {
    params.query.search_mode = protocol::SearchModeConfig::line_matches;
    return search(params);
  }
};

}  // namespace

// The callback may come as soon as repos_ is being built. tell() needs clients_ and ended_tasks_,
// which therefore must stay declared before it.
DaemonService::DaemonService()
    : repos_([this](const protocol::Notification& notification) { tell(notification); }) {}

void DaemonService::add_client(const std::shared_ptr<Outbox>& client) {
  const auto clients = clients_.lock();
  // The one place where entries of gone clients are removed. Until the next client comes they stay
  // in the list, and tell() skips them.
  std::erase_if(*clients, [](const auto& it) { return it.expired(); });
  clients->push_back(client);
}

// A std::exception from a handler becomes an error answer and goes no further, so a failed search
// or an unknown repository doesn't end the connection.
void DaemonService::handle(const protocol::RequestEnvelope& envelope, Outbox& client) {
  protocol::ResponseEnvelope answer{.id = envelope.id};
  try {
    if (envelope.jsonrpc != "2.0") {
      throw AppError(AppError::Kind::protocol, "unsupported jsonrpc version: " + envelope.jsonrpc);
    }
    answer.result = std::visit(Answering{repos_, client, ending}, envelope.request);
  } catch (const std::exception& error) {
    answer.error = protocol::ErrorResponse{kFailed, Failure::chain_of(error), {}};
  }
  // A request without an id is carried out all the same, but neither its result nor its error is
  // sent.
  if (envelope.id) client.answer(answer);
}

void DaemonService::tell(const protocol::Notification& notification) {
  // Copies the list, and the lock is released at the end of this statement. So no client is
  // notified under the lock, and add_client() needn't wait for that.
  const auto clients = *clients_.lock();
  for (const auto& it : clients) {
    if (const auto client = it.lock()) client->notify(notification);
  }
  // Counted after the clients were told, so whoever wakes up on the new count finds the
  // notification already offered to them.
  if (std::holds_alternative<protocol::notification::TaskFinished>(notification)) {
    ended_tasks_.update([](std::uint64_t& count) { ++count; });
  }
}

}  // namespace brask::search
