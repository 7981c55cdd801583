#include "changes/checkpoints/file_lists.h"

#include <map>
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

struct FileList {
  std::vector<CheckpointFileRecord> files;
  std::optional<FilePermissions> permissions;
  std::map<std::string, std::string> branches = {}, tags = {};

  static void fields(auto& f, auto& it) {
    f("files", it.files, required);
    f("permissions", it.permissions);
    f("branches", it.branches, omit_if(it.branches.empty()));
    f("tags", it.tags, omit_if(it.tags.empty()));
  }
};

// A checkpoint that is made again has another time.
std::string name_of(const TurnCheckpointRecord& record) {
  return record.checkpoint_id + "-" + std::to_string(record.snapshot.captured_at_ms) + ".json";
}

}  // namespace

template struct RecordCode<FileList>;

void put_files_aside(const fs::path& directory, TurnCheckpointRecord& record) {
  constexpr std::size_t kFew = 20;
  CheckpointSnapshot& snapshot = record.snapshot;
  const std::size_t others = snapshot.permissions ? snapshot.permissions->others.size() : 0;
  const std::size_t names = snapshot.branches.size() + snapshot.tags.size();
  if (snapshot.files.size() + others + names <= kFew) return;
  write_json_file(
      directory / "files" / name_of(record),
      FileList{std::exchange(snapshot.files, {}), std::exchange(snapshot.permissions, {}),
               std::exchange(snapshot.branches, {}), std::exchange(snapshot.tags, {})},
      {kOwnerOnly});
  snapshot.has_files_aside = true;
}

void load_files(const fs::path& directory, TurnCheckpointRecord& record) {
  CheckpointSnapshot& snapshot = record.snapshot;
  if (!snapshot.files.empty() || snapshot.permissions) return;
  const fs::path path = directory / "files" / name_of(record);
  if (auto list = read_json_file<FileList>(path)) {
    snapshot.files = std::move(list->files);
    snapshot.permissions = std::move(list->permissions);
    snapshot.branches = std::move(list->branches);
    snapshot.tags = std::move(list->tags);
    snapshot.has_files_aside = false;
  } else if (snapshot.has_files_aside) {
    throw Failure("The files of a checkpoint are lost: " + path.string() + " is gone");
  }
}

bool has_files(const fs::path& directory, TurnCheckpointRecord& record) {
  return attempt<Failure>("changes", "", [&] { load_files(directory, record); });
}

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
