/*
 * Answers two commands: one measures the records of each workspace and lists the sessions that may
 * go, the other forgets those that a caller names. Both take their time limit from `limit_of` and
 * their revisions from `revision_of`, so what the first lists can be checked by the second in the
 * same terms. A listing takes no hold and may be out of date when it comes back, so cleaning tests
 * each candidate again with the review open. Sizes are taken from the directories on disk, before
 * and after.
 */
#include <algorithm>
#include <limits>

#include "base/files/directory_size.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/text/utf8.h"
#include "changes/review/review_commands.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// A session whose records may go.
struct SnapshotCandidate {
  std::string session_id;
  std::string name;
  // The session's `updated_at_ms`, in milliseconds.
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

// Only sessions that weren't touched since then are meant.
std::uint64_t limit_of(const Call& call) {
  // Being 64 bits wide matters: thirty days are 2,592,000,000 ms, more than a signed 32-bit number
  // holds. At 1,700,000,000,000 a period of seven days gives 1,699,395,200,000. Without a period,
  // or with an unknown one, the limit is the greatest number, so no session is too recent.
  constexpr std::uint64_t kDay = 24 * 60 * 60 * 1000;
  const std::string period = call.optional_deciding_text("period").value_or("");
  if (period == "sevenDays" || period == "seven_days") return now_ms() - 7 * kDay;
  if (period == "thirtyDays" || period == "thirty_days") return now_ms() - 30 * kDay;
  return std::numeric_limits<std::uint64_t>::max();
}

// Three operations give "ops-3"; a fourth makes it "ops-4", and a candidate that was listed before
// doesn't match any more.
std::string revision_of(const SessionEdits& session) {
  return "ops-" + std::to_string(session.operations.size());
}

Json usage_of(const fs::path& directory, const ReviewIndex& index, std::uint64_t bytes,
              std::uint64_t limit) {
  std::vector<SnapshotCandidate> candidates;
  for (const auto& [id, session] : index.sessions) {
    // A session touched exactly at the limit stays, as it does when cleaning.
    if (session.updated_at_ms >= limit) continue;
    candidates.push_back({.session_id = id,
                          .name = id,
                          .active_at = session.updated_at_ms,
                          .revision = revision_of(session)});
  }
  // Only `path` is a reference; `name` is a string of its own. It is empty if the path is, or ends
  // with a slash, and then the workspace's id stands in for it.
  const std::string &path = index.workspace_path, name = fs::path(path).filename();
  const std::size_t sessions = index.sessions.size(), old = candidates.size();
  // The estimate takes all sessions to be equally large: 1000 bytes with one old session of four
  // make 250. It multiplies first, so that rounding down comes last, and never divides by zero
  // sessions.
  return {{"workspaceId", index.workspace_id},
          {"name", name.empty() ? index.workspace_id : name},
          {"location", path.empty() ? to_utf8(directory.native()) : path},
          {"bytes", bytes},
          {"sharedBytes", 0},
          {"estimatedBytes", sessions > 0 ? bytes * old / sessions : 0},  // of the candidates
          {"removedEstimatedBytes", 0},
          {"skippedSessions", sessions - old},
          {"candidates", to_json(candidates)},
          {"warning", nullptr},
          {"unverifiedReferences", false}};
}

// Takes no hold: a look at all that is kept may take long, and each index is replaced at once.
Json inspect(const ReviewStore& reviews, std::uint64_t limit) {
  std::uint64_t total = 0, unidentified = 0;
  JsonArray workspaces;
  for (const fs::path& records : reviews.all_records()) {
    const std::uint64_t bytes = directory_size(records);
    total += bytes;
    ReviewFiles files(records);
    attempt<Failure>("changes", "Nobody can say whose records these are", [&] { files.read(); });
    // Without an id there is no workspace to list them under, but their bytes still count in the
    // total.
    if (files.index.workspace_id.empty()) {
      unidentified += bytes;
    } else {
      workspaces.push_back(usage_of(records, files.index, bytes, limit));
    }
  }
  // The largest come first, and equal ones by name: `a` and `b` change sides for the bytes only.
  // So 500 "b", 500 "a" and 900 "c" become "c", "a", "b".
  std::ranges::sort(workspaces, [](const Json& a, const Json& b) {
    return std::pair(b["bytes"].natural(), a["name"].text()) <
           std::pair(a["bytes"].natural(), b["name"].text());
  });
  return {{"totalBytes", total},
          {"unidentifiedBytes", unidentified},
          {"workspaces", std::move(workspaces)},
          {"scanErrors", JsonArray()}};
}

std::vector<SnapshotCandidate> candidates_of(const Call& call) {
  // Who names no candidates has nothing removed; that isn't an error.
  const Json* const given = call.params().find("candidates");
  if (!given) return {};
  return or_say("Invalid 'candidates' parameter",
                [&] { return from_json<std::vector<SnapshotCandidate>>(*given); });
}

}  // namespace

// The handlers keep a reference to `reviews`, which therefore has to outlive them. `is_busy` moves
// into the second, the only one that asks it.
void add_storage_commands(Router& router, ReviewStore& reviews, IsBusy is_busy) {
  router.add("inspect_snapshot_storage",
             [&](Call& call) { return inspect(reviews, limit_of(call)); });
  router.add("clean_snapshot_storage", [&reviews, is_busy = std::move(is_busy)](Call& call) {
    const ReviewScope scope{.workspace_id = call.deciding_text("workspaceId", "workspace_id")};
    const std::uint64_t limit = limit_of(call);
    const auto candidates = candidates_of(call);

    OpenReview review = reviews.open(scope);
    const std::uint64_t before = directory_size(review.directory());
    std::uint64_t removed = 0;
    for (const SnapshotCandidate& candidate : candidates) {
      // Looked up anew for each candidate, since forgetting the one before may have changed the
      // map.
      const auto& sessions = review.index().sessions;
      const auto session = sessions.find(candidate.session_id);
      // The test for the end comes first, since the later ones read the session. One that is gone,
      // at work, or has recorded more since it was listed is skipped, not reported as an error.
      if (session == sessions.end() || is_busy(candidate.session_id) ||
          candidate.revision != revision_of(session->second) ||
          session->second.updated_at_ms >= limit) {
        continue;
      }
      review.forget(candidate.session_id);
      ++removed;
    }
    // Saved once for all of them, and not at all if none went. The size is measured only after
    // that.
    if (removed > 0) review.save_and_clean();
    const std::uint64_t after = directory_size(review.directory());
    // The size may have grown meanwhile. With 100 bytes before and 120 after, `min` makes this 0,
    // where a plain unsigned difference would wrap to a huge number.
    return Json{{"removedSessions", removed},
                {"skippedSessions", candidates.size() - removed},
                {"freedBytes", before - std::min(before, after)},
                {"errors", JsonArray()}};
  });
}

}  // namespace brask
