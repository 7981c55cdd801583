/*
 * Keeps the records of a decision on edits, so that it can be undone and redone. note_decided()
 * writes the edits, steps and contents into an undo's directory. exchange_decided() reads such a
 * note, turns it round, writes it to the other directory for the way back, and then moves the
 * edits into the review or out of it. The same call thus serves both directions, and `are_back`
 * says which one is next.
 */
#include "changes/review/kept_records.h"

#include <algorithm>
#include <utility>

#include "base/files/copy_file.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "changes/undo/file_state.h"
#include "changes/undo/turn_steps.h"

namespace brask {

namespace fs = std::filesystem;

struct DecidedRecords {
  bool are_back = false;  // the edits are up for review, and go from there
  std::vector<OperationRecord> edits = {};
  std::vector<TurnStep> steps = {};

  static void fields(auto& f, auto& it) {
    f("areBack", it.are_back);
    f("edits", it.edits, required);
    f("steps", it.steps, required);
  }
};

template struct RecordCode<DecidedRecords>;

namespace {

constexpr const char* kDecided = "decided.json";

// The contents lie at both places then, unless one is lost.
void save(const OpenReview& review, const DecidedRecords& decided, const fs::path& directory) {
  // The contents go first: when copying one throws, no note is written that counts on it.
  for (const std::string& it : contents_of(decided.edits)) {
    const fs::path from = review.blob_path(it), to = directory / it;
    if (fs::exists(from) && !fs::exists(to)) keep_file_at(from, to);
  }
  write_json_file(directory / kDecided, decided, {kOwnerOnly});
}

}  // namespace

void note_decided(const OpenReview& review, std::vector<OperationRecord> edits,
                  std::vector<TurnStep> steps, const fs::path& directory) {
  save(review, {.edits = std::move(edits), .steps = std::move(steps)}, directory);
}

std::vector<OperationRecord> exchange_decided(OpenReview& review, const std::string& session_id,
                                              const std::set<fs::path>& files, const fs::path& kept,
                                              const fs::path& other) {
  auto decided = read_json_file<DecidedRecords>(kept / kDecided);
  if (!decided) return {};
  const auto is_back = [&](const std::string& path) {  // a link may lead to the workspace
    const fs::path place = review.place_of(path);
    return files.contains(place) || files.contains(without_links(place));
  };
  SessionEdits& session = review.edit(session_id);
  auto& all = session.operations;
  const auto is_open = [&](const OperationRecord& it) {
    return std::ranges::count(all, it.operation_id, &OperationRecord::operation_id) > 0;
  };
  // Drops edits whose state isn't the noted one. When `are_back` is false an edit that is already
  // open is left out, or it would be in the review twice. When it's true, one that is no longer
  // open has nothing to be taken away.
  std::erase_if(decided->edits, [&](const OperationRecord& it) {
    return !is_back(it.file_path) || is_open(it) != decided->are_back;
  });
  // Steps that name no file stay, whichever files were asked for.
  std::erase_if(decided->steps,
                [&](const TurnStep& it) { return it.file_path && !is_back(*it.file_path); });
  // The contents are in place before the review lists edits that need them. What it already has
  // isn't copied again.
  for (const std::string& it : contents_of(decided->edits)) {
    const fs::path place = ReviewFiles::content_apart(review.directory(), it);
    if (!fs::exists(kept / it) || fs::exists(place)) continue;
    fs::create_directories(place.parent_path());
    keep_file_at(kept / it, place);
  }
  // Turned before it's saved, as the note in `other` has to describe the state that this call
  // brings about.
  decided->are_back = !decided->are_back;
  save(review, *decided, other);
  if (decided->are_back) {
    all.insert(all.end(), decided->edits.begin(), decided->edits.end());
    // The returning edits were put at the end and go back among the others by time. Equal times
    // keep the order they have.
    std::ranges::stable_sort(all, {}, &OperationRecord::time);
  } else {
    std::erase_if(all, [&](const OperationRecord& it) {
      return std::ranges::count(decided->edits, it.operation_id, &OperationRecord::operation_id) >
             0;
    });
  }
  TurnSteps noted = TurnSteps::read(review.directory(), session_id);
  for (TurnStep& step : noted.steps) {
    for (const TurnStep& it : decided->steps) {
      const bool is_same = it.ended_at_ms == step.ended_at_ms && it.file_path == step.file_path;
      if (is_same) step.is_gone = !decided->are_back;
    }
  }
  // See reject(): nothing that is up for review may count as gone.
  if (decided->are_back) noted.save(review.directory());
  // The next undo starts from the note that was just written.
  session.undo_id = other.filename();
  review.save();
  // Going out, the review is saved first. If it stops in between, the edits are neither up for
  // review nor marked as gone, which keeps to the rule above.
  if (!decided->are_back) {
    attempt("changes", "What was rejected counts as the turns'",
            [&] { noted.save(review.directory()); });
  }
  return decided->are_back ? std::move(decided->edits) : std::vector<OperationRecord>();
}

}  // namespace brask
