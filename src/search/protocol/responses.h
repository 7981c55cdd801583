// What `quarrix` sends: an answer to each request that has an id, and notifications.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json/record.h"
#include "search/protocol/call.h"
#include "search/protocol/search_results.h"
#include "search/protocol/status.h"

namespace brask::search::protocol {

namespace response {

template <TagName kTag>
struct Ack {
  static constexpr std::string_view tag = kTag;

  static void fields(auto&, auto&) {}
};

struct InitializeResult {
  static constexpr std::string_view tag = "initialize_result";
  std::uint32_t protocol_version = 0;
  ServerInfo server_info;
  ServerCapabilities capabilities;
  SearchProtocolCapabilities search;

  static void fields(auto& f, auto& it) {
    f("protocol_version", it.protocol_version, required);
    f("server_info", it.server_info, required);
    f("capabilities", it.capabilities, required);
    f("search", it.search, required);
  }
};

using InitializedAck = Ack<"initialized_ack">;

struct Pong {
  static constexpr std::string_view tag = "pong";
  std::uint64_t now_unix_secs = 0;

  static void fields(auto& f, auto& it) { f("now_unix_secs", it.now_unix_secs, required); }
};

struct RepoOpened {
  static constexpr std::string_view tag = "repo_opened";
  std::string repo_id;
  protocol::RepoStatus status;

  static void fields(auto& f, auto& it) {
    f("repo_id", it.repo_id, required);
    f("status", it.status, required);
  }
};

struct RepoEnsured {
  static constexpr std::string_view tag = "repo_ensured";
  std::string repo_id;
  protocol::RepoStatus status;
  std::optional<std::uint64_t> indexed_docs;  // when a base snapshot was built for this

  static void fields(auto& f, auto& it) {
    f("repo_id", it.repo_id, required);
    f("status", it.status, required);
    f("indexed_docs", it.indexed_docs, null_when_absent);
  }
};

struct RepoStatus {
  static constexpr std::string_view tag = "repo_status";
  protocol::RepoStatus status;

  static void fields(auto& f, auto& it) { f("status", it.status, required); }
};

struct TaskStarted {
  static constexpr std::string_view tag = "task_started";
  protocol::TaskStatus task;

  static void fields(auto& f, auto& it) { f("task", it.task, required); }
};

struct TaskStatus {
  static constexpr std::string_view tag = "task_status";
  protocol::TaskStatus task;

  static void fields(auto& f, auto& it) { f("task", it.task, required); }
};

struct TaskCancelled {
  static constexpr std::string_view tag = "task_cancelled";
  std::string task_id;
  bool accepted = false;

  static void fields(auto& f, auto& it) {
    f("task_id", it.task_id, required);
    f("accepted", it.accepted, required);
  }
};

struct RepoBaseSnapshotBuilt {
  static constexpr std::string_view tag = "repo_base_snapshot_built";
  std::uint64_t indexed_docs = 0;
  protocol::RepoStatus status;

  static void fields(auto& f, auto& it) {
    f("indexed_docs", it.indexed_docs, required);
    f("status", it.status, required);
  }
};

struct RepoBaseSnapshotRebuilt : RepoBaseSnapshotBuilt {
  static constexpr std::string_view tag = "repo_base_snapshot_rebuilt";
};

struct SearchCompleted {
  static constexpr std::string_view tag = "search_completed";
  std::string repo_id;
  SearchBackend backend{};
  protocol::RepoStatus status;
  SearchResults results;

  static void fields(auto& f, auto& it) {
    f("repo_id", it.repo_id, required);
    f("backend", it.backend, required);
    f("status", it.status, required);
    f("results", it.results, required);
  }
};

struct SearchGroupedLineMatchesCompleted {
  static constexpr std::string_view tag = "search_grouped_line_matches_completed";
  std::string repo_id;
  SearchBackend backend{};
  protocol::RepoStatus status;
  GroupedLineMatchResults results;

  static void fields(auto& f, auto& it) { SearchCompleted::fields(f, it); }
};

struct SearchLineMatchesCompactCompleted {
  static constexpr std::string_view tag = "search_line_matches_compact_completed";
  CompactLineMatchResults results;

  static void fields(auto& f, auto& it) { f("r", it.results, required); }
};

struct GlobCompleted {
  static constexpr std::string_view tag = "glob_completed";
  std::string repo_id;
  protocol::RepoStatus status;
  std::vector<std::string> paths;  // absolute, in their order

  static void fields(auto& f, auto& it) {
    f("repo_id", it.repo_id, required);
    f("status", it.status, required);
    f("paths", it.paths, required);
  }
};

struct RepoClosed {
  static constexpr std::string_view tag = "repo_closed";
  std::string repo_id;

  static void fields(auto& f, auto& it) { f("repo_id", it.repo_id, required); }
};

using ShutdownAck = Ack<"shutdown_ack">;
using ExitAck = Ack<"exit_ack">;

}  // namespace response

struct Response
    : Tagged<"kind", response::InitializeResult, response::InitializedAck, response::Pong,
             response::RepoOpened, response::RepoEnsured, response::RepoStatus,
             response::TaskStarted, response::TaskStatus, response::TaskCancelled,
             response::RepoBaseSnapshotBuilt, response::RepoBaseSnapshotRebuilt,
             response::SearchCompleted, response::SearchGroupedLineMatchesCompleted,
             response::SearchLineMatchesCompactCompleted, response::GlobCompleted,
             response::RepoClosed, response::ShutdownAck, response::ExitAck> {
  using Tagged::Tagged;
  static constexpr bool object_only = true;
};

struct ErrorResponse {
  std::int64_t code = 0;
  std::string message;
  std::optional<Json> data;

  static void fields(auto& f, auto& it) {
    f("code", it.code, required);
    f("message", it.message, required);
    f("data", it.data);
  }
};

// We write either a result or an error, and read any combination. No other member is
// let through: that tells a notification from a response.
struct ResponseEnvelope {
  static constexpr bool closed = true;
  static constexpr bool object_only = true;
  std::string jsonrpc = "2.0";
  std::optional<std::uint64_t> id;
  std::optional<Response> result;
  std::optional<ErrorResponse> error;

  static void fields(auto& f, auto& it) {
    f("jsonrpc", it.jsonrpc);
    f("id", it.id);
    f("result", it.result);
    f("error", it.error);
  }

  static ResponseEnvelope success(std::optional<std::uint64_t> id, Response result) {
    return {.id = id, .result = std::move(result)};
  }
};

// Some of what is known of the task.
struct ProgressNotificationParams : TaskStatus {
  static void fields(auto& f, auto& it) {
    f("task_id", it.task_id, required);
    f("workspace_id", it.workspace_id, required);
    f("kind", it.kind, required);
    f("phase", it.phase, null_when_absent);
    f("message", it.message, required);
    f("processed", it.processed, required);
    f("total", it.total, null_when_absent);
  }
};

struct WorkspaceStatusChangedParams {
  std::string workspace_id;  // the repo_id of the status
  RepoStatus status;

  static void fields(auto& f, auto& it) {
    f("workspace_id", it.workspace_id, required);
    f("status", it.status, required);
  }
};

struct TaskFinishedParams {
  TaskStatus task;

  static void fields(auto& f, auto& it) { f("task", it.task, required); }
};

namespace notification {
using Progress = Call<"$/progress", ProgressNotificationParams>;
using WorkspaceStatusChanged = Call<"workspace/statusChanged", WorkspaceStatusChangedParams>;
using TaskFinished = Call<"task/finished", TaskFinishedParams>;
}  // namespace notification

using Notification = std::variant<notification::Progress, notification::WorkspaceStatusChanged,
                                  notification::TaskFinished>;

struct NotificationEnvelope {
  std::string jsonrpc = "2.0";
  Notification notification;

  static void fields(auto& f, auto& it) { f("jsonrpc", it.jsonrpc); }
};

using ServerMessage = std::variant<ResponseEnvelope, NotificationEnvelope>;

std::string write_server_message(const ServerMessage& message);

// The readers throw Failure, "protocol error: failed to decode …: {}".

// For a client that gets nothing but responses.
ResponseEnvelope read_response(std::string_view text);

// Which request a message answers. Reads no further than it has to: answers are long, and begin
// with their id. Nothing for notifications, and for what is no message at all.
std::optional<std::uint64_t> answer_id(std::string_view message);

// What a server has said went wrong, as our own errors say it.
Failure server_failure(const std::string& message);

// The result in the response to the request of that id. Throws Failure when the request
// failed, with its message, or when this is no response to it.
Response result_of(ResponseEnvelope response, std::uint64_t request_id);

// For people: `RepoClosed {"repo_id":"r"}`.
std::string describe(const Response& response);
// The same for the word of an enum: `ready_dirty` is `ReadyDirty`.
std::string readable_name(std::string_view word);

}  // namespace brask::search::protocol
