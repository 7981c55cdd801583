// What clients ask of `quarrix`: the methods and their parameters.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json/record.h"
#include "search/files/path_filter.h"
#include "search/protocol/call.h"

namespace brask::search::protocol {

// The notifications that a connection gets once its client has sent "initialized".
struct ClientCapabilities {
  bool progress = false;
  bool status_notifications = false;
  bool task_notifications = false;

  static void fields(auto& f, auto& it) {
    f("progress", it.progress);
    f("status_notifications", it.status_notifications);
    f("task_notifications", it.task_notifications);
  }
};

struct ClientInfo {
  std::string name;
  std::optional<std::string> version;

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("version", it.version, null_when_absent);
  }
};

struct InitializeParams {
  std::optional<ClientInfo> client_info;
  ClientCapabilities capabilities;

  static void fields(auto& f, auto& it) {
    f("client_info", it.client_info, null_when_absent);
    f("capabilities", it.capabilities);
  }
};

struct RepoRef {
  std::string repo_id;

  static void fields(auto& f, auto& it) { f("repo_id", it.repo_id, required); }
};

struct TaskRef {
  std::string task_id;

  static void fields(auto& f, auto& it) { f("task_id", it.task_id, required); }
};

struct RefreshRepoParams {
  std::string repo_id;
  bool force = false;  // also when nothing seems to have changed

  static void fields(auto& f, auto& it) {
    f("repo_id", it.repo_id, required);
    f("force", it.force);
  }
};

enum class TokenizerModeConfig { trigram, sparse_ngram };
constexpr auto words(TokenizerModeConfig) { return std::array{"trigram", "sparse_ngram"}; }

enum class CorpusModeConfig { respect_ignore, no_ignore };
constexpr auto words(CorpusModeConfig) { return std::array{"respect_ignore", "no_ignore"}; }

// How the index of a repository is built.
struct RepoConfig {
  TokenizerModeConfig tokenizer = TokenizerModeConfig::sparse_ngram;
  CorpusModeConfig corpus_mode = CorpusModeConfig::respect_ignore;
  bool include_hidden = false;
  std::uint64_t max_file_size = 8 << 20;  // in bytes; larger files are left out
  std::uint64_t min_sparse_len = 3;
  std::uint64_t max_sparse_len = 8;

  bool operator==(const RepoConfig&) const = default;

  static void fields(auto& f, auto& it) {
    f("tokenizer", it.tokenizer);
    f("corpus_mode", it.corpus_mode);
    f("include_hidden", it.include_hidden);
    f("max_file_size", it.max_file_size);
    f("min_sparse_len", it.min_sparse_len, usize);
    f("max_sparse_len", it.max_sparse_len, usize);
  }
};

// How the index is kept up to date.
struct RefreshPolicyConfig {
  // Beyond any of these three the deltas of the base snapshot are folded together. The
  // ratio is that of their bytes to the foundation's.
  std::uint64_t base_delta_max_segments = 8;
  std::uint64_t base_delta_max_delete_segments = 8;
  double base_delta_max_bytes_ratio = 0.1;
  std::uint64_t base_head_cache_entries = 4;
  std::uint64_t overlay_auto_checkpoint_max_uncommitted_ops = 256;
  std::uint64_t overlay_merge_min_delay_ms = 2000;
  std::uint64_t overlay_merge_retry_delay_ms = 10000;

  bool operator==(const RefreshPolicyConfig&) const = default;

  static void fields(auto& f, auto& it) {
    f("base_delta_max_segments", it.base_delta_max_segments, usize);
    f("base_delta_max_delete_segments", it.base_delta_max_delete_segments, usize);
    f("base_delta_max_bytes_ratio", it.base_delta_max_bytes_ratio);
    f("base_head_cache_entries", it.base_head_cache_entries, usize);
    f("overlay_auto_checkpoint_max_uncommitted_ops",
      it.overlay_auto_checkpoint_max_uncommitted_ops);
    f("overlay_merge_min_delay_ms", it.overlay_merge_min_delay_ms);
    f("overlay_merge_retry_delay_ms", it.overlay_merge_retry_delay_ms);
  }
};

struct OpenRepoParams {
  std::filesystem::path repo_path;  // anywhere in the working tree
  std::optional<std::filesystem::path> storage_root;
  RepoConfig config;
  RefreshPolicyConfig refresh;

  static void fields(auto& f, auto& it) {
    f("repo_path", it.repo_path, required);
    f("storage_root", it.storage_root, null_when_absent);
    f("config", it.config);
    f("refresh", it.refresh);
  }
};

struct EnsureRepoParams : OpenRepoParams {};

enum class SearchModeConfig { files_with_matches, line_matches, count_only, count_matches };
constexpr auto words(SearchModeConfig) {
  return std::array{"files_with_matches", "line_matches", "count_only", "count_matches"};
}

struct QuerySpec {
  std::string pattern;
  std::vector<std::string> patterns;  // if there are any, they are searched for instead
  bool case_insensitive = false;
  bool multiline = false;
  bool dot_matches_new_line = false;
  bool fixed_strings = false;
  bool word_regexp = false;
  bool line_regexp = false;
  std::uint64_t top_k_tokens = 6;
  std::optional<std::uint64_t> max_count;           // matching lines of one file
  std::optional<std::uint64_t> global_max_results;  // of all files
  SearchModeConfig search_mode = SearchModeConfig::line_matches;

  static void fields(auto& f, auto& it) {
    f("pattern", it.pattern, required);
    f("patterns", it.patterns);
    f("case_insensitive", it.case_insensitive);
    f("multiline", it.multiline);
    f("dot_matches_new_line", it.dot_matches_new_line);
    f("fixed_strings", it.fixed_strings);
    f("word_regexp", it.word_regexp);
    f("line_regexp", it.line_regexp);
    f("top_k_tokens", it.top_k_tokens, usize);
    f("max_count", it.max_count, usize, null_when_absent);
    f("global_max_results", it.global_max_results, usize, null_when_absent);
    f("search_mode", it.search_mode);
  }
};

using search::PathScope;

struct SearchParams {
  std::string repo_id;
  QuerySpec query;
  PathScope scope;

  static void fields(auto& f, auto& it) {
    f("repo_id", it.repo_id, required);
    f("query", it.query, required);
    f("scope", it.scope);
  }
};

struct GlobParams {
  std::string repo_id;
  PathScope scope;

  static void fields(auto& f, auto& it) {
    f("repo_id", it.repo_id, required);
    f("scope", it.scope);
  }
};

// The two that begin with "base_snapshot/" answer at once with a task; those that end
// so answer when the work is done.
namespace request {
using Initialize = Call<"initialize", InitializeParams>;
using Initialized = Call<"initialized">;
using Ping = Call<"ping">;
using BaseSnapshotBuild = Call<"base_snapshot/build", RepoRef>;
using BaseSnapshotRebuild = Call<"base_snapshot/rebuild", RepoRef>;
using TaskStatus = Call<"task/status", TaskRef>;
using TaskCancel = Call<"task/cancel", TaskRef>;
using OpenRepo = Call<"open_repo", OpenRepoParams>;
using EnsureRepo = Call<"ensure_repo", EnsureRepoParams>;
using GetRepoStatus = Call<"get_repo_status", RepoRef>;
using RefreshRepo = Call<"refresh_repo", RefreshRepoParams>;
using BuildBaseSnapshot = Call<"build_base_snapshot", RepoRef>;
using RebuildBaseSnapshot = Call<"rebuild_base_snapshot", RepoRef>;
using Search = Call<"search", SearchParams>;
using SearchGroupedLineMatches = Call<"search/grouped_line_matches", SearchParams>;
using SearchLineMatchesCompact = Call<"search/line_matches_compact", SearchParams>;
using Glob = Call<"glob", GlobParams>;
using CloseRepo = Call<"close_repo", RepoRef>;
using Shutdown = Call<"shutdown">;
using Exit = Call<"exit">;
}  // namespace request

using Request =
    std::variant<request::Initialize, request::Initialized, request::Ping,
                 request::BaseSnapshotBuild, request::BaseSnapshotRebuild, request::TaskStatus,
                 request::TaskCancel, request::OpenRepo, request::EnsureRepo,
                 request::GetRepoStatus, request::RefreshRepo, request::BuildBaseSnapshot,
                 request::RebuildBaseSnapshot, request::Search, request::SearchGroupedLineMatches,
                 request::SearchLineMatchesCompact, request::Glob, request::CloseRepo,
                 request::Shutdown, request::Exit>;

struct RequestEnvelope {
  std::string jsonrpc = "2.0";      // what the client claims; reading takes any
  std::optional<std::uint64_t> id;  // without one there is no answer
  Request request;

  static void fields(auto& f, auto& it) {
    f("jsonrpc", it.jsonrpc);
    f("id", it.id);
  }
};

// Whether it calls one of these methods.
template <class... Methods>
bool asks_for(const RequestEnvelope& envelope) {
  return (std::holds_alternative<Methods>(envelope.request) || ...);
}

// Both throw Failure: "protocol error: invalid daemon request: {}" and "protocol error:
// failed to encode request: {}", which only a path that is no UTF-8 can cause.
RequestEnvelope read_request(std::string_view text);
std::string write_request(const RequestEnvelope& envelope);

}  // namespace brask::search::protocol
