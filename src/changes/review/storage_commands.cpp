#include <algorithm>
#include <limits>
#include <system_error>

#include "base/json/record_code.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "changes/review/review_commands.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// A session whose records may go.
struct SnapshotCandidate {
  std::string session_id;
  std::string name;
  std::uint64_t active_at = 0;
  std::string revision;  // another one as soon as the session records more
  bool removed = false;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("name", it.name, required);
    f("activeAt", it.active_at, required);
    f("revision", it.revision, required);
    f("removed", it.removed);
  }
};

struct WorkspaceStorageUsage {
  std::string workspace_id;
  std::string name;
  std::string location;
  std::uint64_t bytes = 0;
  std::uint64_t shared_bytes = 0;  // this one and the next are always 0
  std::uint64_t removed_estimated_bytes = 0;
  std::uint64_t estimated_bytes = 0;  // that the candidates take up
  std::uint64_t skipped_sessions = 0;
  std::vector<SnapshotCandidate> candidates;
  std::optional<std::string> warning;
  bool unverified_references = false;

  static void fields(auto& f, auto& it) {
    f("workspaceId", it.workspace_id);
    f("name", it.name);
    f("location", it.location);
    f("bytes", it.bytes);
    f("sharedBytes", it.shared_bytes);
    f("estimatedBytes", it.estimated_bytes);
    f("removedEstimatedBytes", it.removed_estimated_bytes);
    f("skippedSessions", it.skipped_sessions);
    f("candidates", it.candidates);
    f("warning", it.warning, null_when_absent);
    f("unverifiedReferences", it.unverified_references);
  }
};

// Whether a session hasn't been touched for as long as the caller says.
class Period {
 public:
  explicit Period(const Call& call) {
    constexpr std::uint64_t kDay = 24 * 60 * 60 * 1000;
    const std::string name = call.optional_deciding_text("period").value_or("");
    const std::uint64_t days = name == "sevenDays" || name == "seven_days"     ? 7
                               : name == "thirtyDays" || name == "thirty_days" ? 30
                                                                               : 0;
    const auto now = static_cast<std::uint64_t>(unix_milliseconds());
    if (days > 0) limit_ = now - std::min(now, days * kDay);
  }
  bool covers(const SessionEdits& session) const { return session.updated_at_ms < limit_; }

 private:
  std::uint64_t limit_ = std::numeric_limits<std::uint64_t>::max();
};

std::string revision_of(const SessionEdits& session) {
  return "ops-" + std::to_string(session.operations.size());
}

WorkspaceStorageUsage usage_of(const fs::path& directory, const ReviewIndex& index,
                               std::uint64_t bytes, const Period& period) {
  WorkspaceStorageUsage usage{.workspace_id = index.workspace_id, .bytes = bytes};
  const std::string name = fs::path(index.workspace_path).filename();
  usage.name = name.empty() ? index.workspace_id : name;
  usage.location =
      index.workspace_path.empty() ? to_utf8(directory.native()) : index.workspace_path;
  for (const auto& [id, session] : index.sessions) {
    if (!period.covers(session)) continue;
    usage.candidates.push_back({.session_id = id,
                                .name = id,
                                .active_at = session.updated_at_ms,
                                .revision = revision_of(session)});
  }
  const std::size_t sessions = index.sessions.size();
  usage.skipped_sessions = sessions - usage.candidates.size();
  if (sessions > 0) usage.estimated_bytes = bytes * usage.candidates.size() / sessions;
  return usage;
}

// Takes no hold: a look at all that is kept may take long, and each index is replaced at once.
Json inspect(const ReviewStore& reviews, const Period& period) {
  std::uint64_t total = 0, unidentified = 0;
  std::vector<WorkspaceStorageUsage> workspaces;
  std::error_code error;
  for (fs::directory_iterator entry(reviews.directory(), error), end; !error && entry != end;
       entry.increment(error)) {
    std::error_code ignored;
    if (!entry->is_directory(ignored)) continue;
    const std::uint64_t bytes = directory_size(entry->path());
    total += bytes;
    ReviewFiles files(entry->path());
    try {
      files.read();
    } catch (const Failure&) {
      // Nobody can say whose it is.
    }
    if (files.index.workspace_id.empty()) {
      unidentified += bytes;
    } else {
      workspaces.push_back(usage_of(entry->path(), files.index, bytes, period));
    }
  }
  std::ranges::sort(workspaces, [](const auto& a, const auto& b) {
    return a.bytes != b.bytes ? a.bytes > b.bytes : a.name < b.name;
  });
  return {{"totalBytes", total},
          {"unidentifiedBytes", unidentified},
          {"workspaces", to_json(workspaces)},
          {"scanErrors", JsonArray()}};
}

std::vector<SnapshotCandidate> candidates_of(const Call& call) {
  const Json* const given = call.params().find("candidates");
  std::vector<SnapshotCandidate> candidates;
  if (!given) return candidates;
  try {
    if (!given->array()) throw JsonError("expected a sequence");
    for (const Json& it : *given->array()) candidates.push_back(from_json<SnapshotCandidate>(it));
  } catch (const JsonError& error) {
    throw Failure(std::string("Invalid 'candidates' parameter: ") + error.what());
  }
  return candidates;
}

}  // namespace

void add_storage_commands(Router& router, ReviewStore& reviews, IsBusy is_busy) {
  router.add("inspect_snapshot_storage",
             [&](Call& call) { return inspect(reviews, Period(call)); });
  router.add("clean_snapshot_storage", [&reviews, is_busy = std::move(is_busy)](Call& call) {
    const ReviewScope scope{.workspace_id = call.deciding_text("workspaceId", "workspace_id")};
    const Period period(call);
    const auto candidates = candidates_of(call);

    OpenReview review = reviews.open(scope);
    const std::uint64_t before = directory_size(review.directory());
    std::uint64_t removed = 0;
    for (const SnapshotCandidate& candidate : candidates) {
      const auto& sessions = review.index().sessions;
      const auto session = sessions.find(candidate.session_id);
      if (session == sessions.end() || is_busy(candidate.session_id) ||
          candidate.revision != revision_of(session->second) || !period.covers(session->second)) {
        continue;
      }
      review.forget(candidate.session_id);
      ++removed;
    }
    if (removed > 0) review.save_and_clean();
    const std::uint64_t after = directory_size(review.directory());
    return Json{{"removedSessions", removed},
                {"skippedSessions", candidates.size() - removed},
                {"freedBytes", before - std::min(before, after)},
                {"errors", JsonArray()}};
  });
}

}  // namespace brask
