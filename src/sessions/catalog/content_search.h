// Finding sessions by what was said in them, and by their names.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "sessions/store/session_store.h"

namespace brask {

enum class SessionSearchHitKind { session, message };
constexpr auto words(SessionSearchHitKind) { return std::array{"session", "message"}; }

enum class SessionSearchMatchField { title, tags, user_message, assistant_message };
constexpr auto words(SessionSearchMatchField) {
  return std::array{"title", "tags", "user_message", "assistant_message"};
}

struct SessionSearchHit {
  SessionSearchHitKind kind{};
  SessionSearchMatchField matched_field{};
  std::string session_id;
  std::string session_title;
  std::optional<std::string> turn_id;
  std::optional<std::uint64_t> turn_index;  // its place in the session
  std::string snippet;
  bool archived = false;
  std::uint64_t updated_at_ms = 0;
  double score = 0;

  static void fields(auto& f, auto& it) {
    f("kind", it.kind);
    f("matchedField", it.matched_field);
    f("sessionId", it.session_id);
    f("sessionTitle", it.session_title);
    f("turnId", it.turn_id);
    f("turnIndex", it.turn_index);
    f("snippet", it.snippet);
    f("archived", it.archived);
    f("updatedAtMs", it.updated_at_ms);
    f("score", it.score);
  }
};

struct SessionContentSearchResponse {
  std::vector<SessionSearchHit> hits;  // the best first
  bool truncated = false;              // there were more

  static void fields(auto& f, auto& it) {
    f("hits", it.hits);
    f("truncated", it.truncated);
  }
};

// Reads every turn of all sessions that users get to see, without regard to case. A blank query
// finds nothing.
SessionContentSearchResponse search_session_content(const std::vector<SessionCatalog>& catalogs,
                                                    std::string_view query, std::size_t limit,
                                                    bool include_archived);

// A session that the user may refer to in another.
struct SessionReferenceCandidate {
  std::string session_id;
  std::string session_name;
  std::string workspace_id;
  std::string workspace_path;
  std::optional<std::string> remote_connection_id;
  std::optional<std::string> remote_ssh_host;
  std::string workspace_label;
  std::uint64_t last_activity_at = 0;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id);
    f("sessionName", it.session_name);
    f("workspaceId", it.workspace_id);
    f("workspacePath", it.workspace_path);
    f("remoteConnectionId", it.remote_connection_id);
    f("remoteSshHost", it.remote_ssh_host);
    f("workspaceLabel", it.workspace_label);
    f("lastActivityAt", it.last_activity_at);
  }
};

// Those whose names hold the query, the latest first. Without a query all are given.
std::vector<SessionReferenceCandidate> find_referenceable_sessions(
    const std::vector<SessionCatalog>& catalogs, const std::optional<std::string>& query,
    std::size_t limit);

}  // namespace brask
