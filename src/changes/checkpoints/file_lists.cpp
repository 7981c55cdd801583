/*
 * Moves the long lists of a checkpoint record to a JSON file of their own and brings them back
 * when needed. put_files_aside() and load_files() find that file by name_of(), so a record's id
 * and time must stay the same in between. The flag has_files_aside tells a record whose lists are
 * elsewhere from one that is short.
 */
#include "changes/checkpoints/file_lists.h"

#include <set>
#include <system_error>
#include <utility>

#include "base/files/entries_in.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// A checkpoint that is made again has another time.
std::string name_of(const TurnCheckpointRecord& record) {
  return record.checkpoint_id + "-" + std::to_string(record.snapshot.captured_at_ms) + ".json";
}

}  // namespace

template struct RecordCode<CheckpointLists>;

void put_files_aside(const fs::path& directory, TurnCheckpointRecord& record) {
  constexpr std::size_t kFew = 20;
  CheckpointLists& lists = record.snapshot;
  const std::size_t others = lists.permissions ? lists.permissions->others.size() : 0;
  // Twenty entries in all stay in the record; 12 files, 5 branches and 4 tags make 21 and go
  // aside.
  if (lists.files.size() + others + lists.branches.size() + lists.tags.size() <= kFew) return;
  write_json_file(directory / "files" / name_of(record), std::exchange(lists, {}), {kOwnerOnly});
  record.snapshot.has_files_aside = true;
}

void load_files(const fs::path& directory, TurnCheckpointRecord& record) {
  CheckpointLists& lists = record.snapshot;
  // Lists that are already here are kept, so loading twice does no harm.
  if (!lists.files.empty() || lists.permissions) return;
  const fs::path path = directory / "files" / name_of(record);
  if (auto aside = read_json_file<CheckpointLists>(path)) {
    lists = *std::move(aside);
    record.snapshot.has_files_aside = false;
  } else if (record.snapshot.has_files_aside) {
    // Without the flag a missing file is no failure: the record was short and still has
    // everything.
    throw Failure("The files of a checkpoint are lost: " + path.string() + " is gone");
  }
}

bool has_files(const fs::path& directory, TurnCheckpointRecord& record) {
  return attempt<Failure>("changes", "", [&] { load_files(directory, record); });
}

// Needs all records of the session: with an empty vector every file goes. One that can't be
// removed stays for a later call.
void forget_other_files(const fs::path& directory,
                        const std::vector<TurnCheckpointRecord>& records) {
  std::set<std::string> names;
  for (const TurnCheckpointRecord& it : records) names.insert(name_of(it));
  std::error_code ignored;
  for (const fs::path& it : entries_in(directory / "files")) {
    if (!names.contains(it.filename())) fs::remove(it, ignored);
  }
}

}  // namespace brask
