#include "changes/review/kept_records.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/files/copy_file.h"
#include "base/files/json_file.h"
#include "changes/review/file_state.h"
#include "changes/review/turn_steps.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kKeptSteps = "steps.json";
constexpr const char* kEdits = "edits.json";
constexpr const char* kLeft = "left";  // the folder with the same of what is left

// Whether a recorded path is that of one of the files. A link may lead to the workspace.
auto is_among(const OpenReview& review, const std::set<fs::path>& files) {
  return [&](const std::string& path) {
    const fs::path place = review.place_of(path);
    return files.contains(place) || files.contains(without_links(place));
  };
}

std::set<std::string> all_contents(const SessionEdits& edits, const TurnSteps& steps) {
  std::set<std::string> all = contents_of(edits.operations);
  all.merge(contents_of(steps.steps));
  return all;
}

std::set<std::string> ids_of(const std::vector<OperationRecord>& edits) {
  std::set<std::string> ids;
  for (const OperationRecord& it : edits) ids.insert(it.operation_id);
  return ids;
}

// The steps whose doing was taken back, by when they ended and their files.
auto gone_among(const TurnSteps& noted) {
  std::set<std::pair<std::uint64_t, std::string>> gone;
  for (const TurnStep& it : noted.steps) {
    if (it.is_gone) gone.emplace(it.ended_at_ms, it.file_path.value_or(""));
  }
  return gone;
}

// A content lies at both places then, unless it is lost.
void keep_content(const fs::path& from, const fs::path& to) {
  if (fs::exists(to) || !fs::exists(from)) return;
  fs::create_directories(to.parent_path());
  keep_file_at(from, to);
}

// What is on record of some files.
struct Records {
  SessionEdits edits;
  TurnSteps noted;

  Records(const OpenReview& review, const std::string& session_id, const std::set<fs::path>& files)
      : edits{session_id}, noted(TurnSteps::read(review.directory(), session_id)) {
    const auto is_meant = is_among(review, files);
    std::ranges::copy_if(review.edits_of(session_id), std::back_inserter(edits.operations),
                         is_meant, &OperationRecord::file_path);
    std::erase_if(noted.steps,
                  [&](const TurnStep& it) { return it.file_path && !is_meant(*it.file_path); });
  }

  void save(const fs::path& directory) const {
    write_json_file(directory / kKeptSteps, noted, {kOwnerOnly});
    write_json_file(directory / kEdits, edits, {kOwnerOnly});
  }
};

}  // namespace

void keep_records(const OpenReview& review, const std::string& session_id,
                  const std::set<fs::path>& files, const fs::path& directory) {
  const Records records(review, session_id, files);
  for (const std::string& it : all_contents(records.edits, records.noted)) {
    keep_content(review.blob_path(it), directory / it);
  }
  records.save(directory);
}

void note_left(const OpenReview& review, const std::string& session_id,
               const std::set<fs::path>& files, const fs::path& directory) {
  Records(review, session_id, files).save(directory / kLeft);
}

std::vector<OperationRecord> exchange_records(OpenReview& review, const std::string& session_id,
                                              const std::set<fs::path>& files, const fs::path& kept,
                                              const fs::path& other) {
  auto edits = read_json_file<SessionEdits>(kept / kEdits);
  const auto steps = read_json_file<TurnSteps>(kept / kKeptSteps);
  if (!edits || !steps) return {};
  keep_records(review, session_id, files, other);
  const auto is_back = is_among(review, files);
  // What has been done since stays on record.
  const std::uint64_t then = change_time(kept / kEdits) + kClockTick;
  const auto left = read_json_file<SessionEdits>(kept / kLeft / kEdits);
  const auto left_steps = read_json_file<TurnSteps>(kept / kLeft / kKeptSteps);
  const auto gone = gone_among(*steps), gone_since = gone_among(left_steps.value_or(TurnSteps()));
  TurnSteps noted = TurnSteps::read(review.directory(), session_id);
  for (TurnStep& it : noted.steps) {
    if (it.ended_at_ms > then || (it.file_path && !is_back(*it.file_path))) continue;
    const std::pair step(it.ended_at_ms, it.file_path.value_or(""));
    const bool was_gone = gone.contains(step);
    if (!left_steps || was_gone != gone_since.contains(step)) it.is_gone = was_gone;
  }
  std::erase_if(edits->operations,
                [&](const OperationRecord& it) { return !is_back(it.file_path); });
  for (const std::string& it : all_contents(*edits, *steps)) {
    keep_content(kept / it, ReviewFiles::content_apart(review.directory(), it));
  }
  auto& all = review.edit(session_id).operations;
  auto known = ids_of(left ? left->operations : all);
  const auto now = ids_of(all);
  std::erase_if(edits->operations, [&](const OperationRecord& it) {  // others have decided on it
    return left && known.contains(it.operation_id) && !now.contains(it.operation_id);
  });
  known.merge(ids_of(edits->operations));
  std::erase_if(all, [&](const OperationRecord& it) {
    return it.time_ms() <= then && is_back(it.file_path) && known.contains(it.operation_id);
  });
  all.insert(all.end(), edits->operations.begin(), edits->operations.end());
  std::ranges::stable_sort(all, {}, &OperationRecord::time);
  noted.save(review.directory());
  review.save();
  note_left(review, session_id, files, other);
  return std::move(edits->operations);
}

}  // namespace brask
