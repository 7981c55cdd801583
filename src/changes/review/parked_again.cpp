/*
 * Finds the stash entries that commands took without having parked them, and keeps a note of those
 * that an undo has parked again. Each exchange turns the note round: what was parked is taken out,
 * what was taken out is parked, and the note for the opposite step goes to the other directory.
 */
#include "changes/review/parked_again.h"

#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "changes/review/noted_path.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

struct ParkedAgain {
  NotedPath workspace;
  Parked entries;
  bool is_parked = true;  // or was taken out again

  static void fields(auto& f, auto& it) {
    f("workspacePath", it.workspace, required);
    f("entries", it.entries, required);
    f("isParked", it.is_parked, required);
  }
};

constexpr const char* kNote = "parked.json";

}  // namespace

template struct RecordCode<ParkedAgain>;

Parked taken_from_stash(const std::vector<TurnStep>& steps,
                        const std::function<bool(const TurnStep&)>& is_meant) {
  Parked own, taken;
  for (const TurnStep& it : steps) {
    if ((it.parked.empty() && it.unparked.empty()) || !is_meant(it)) continue;
    // Only what earlier steps have parked is left out, so the steps must come in the order in
    // which they ran.
    const Parked others = without_parked(it.unparked, own);
    taken.insert(taken.end(), others.begin(), others.end());
    own.insert(own.end(), it.parked.begin(), it.parked.end());
  }
  return taken;
}

void note_parked_again(const fs::path& undo, const fs::path& workspace, const Parked& entries) {
  if (!entries.empty()) {
    write_json_file(undo / kNote, ParkedAgain{workspace, entries}, {kOwnerOnly});
  }
}

void exchange_parked(const fs::path& kept, const fs::path& other) {
  auto note = read_json_file<ParkedAgain>(kept / kNote);
  if (!note) return;
  // The entries that come back replace the old ones, as the next exchange works with them.
  note->entries = note->is_parked ? unpark(note->workspace, note->entries)
                                  : park_again(note->workspace, note->entries);
  note->is_parked = !note->is_parked;
  write_json_file(other / kNote, *note, {kOwnerOnly});
}

}  // namespace brask
