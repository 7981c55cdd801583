#include "changes/checkpoints/file_lists.h"

#include <set>
#include <system_error>

#include "base/files/json_file.h"
#include "base/json/record_code.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

struct FileList {
  std::vector<CheckpointFileRecord> files;

  static void fields(auto& f, auto& it) { f("files", it.files, required); }
};

// A checkpoint that is made again has another time.
std::string name_of(const TurnCheckpointRecord& record) {
  return record.checkpoint_id + "-" + std::to_string(record.snapshot.captured_at_ms) + ".json";
}

}  // namespace

template struct RecordCode<FileList>;

void put_files_aside(const fs::path& directory, TurnCheckpointRecord& record) {
  constexpr std::size_t kFew = 20;
  auto& files = record.snapshot.files;
  if (files.size() <= kFew) return;
  write_json_file(directory / "files" / name_of(record), FileList{std::move(files)}, {kOwnerOnly});
  files.clear();
}

void load_files(const fs::path& directory, TurnCheckpointRecord& record) {
  if (!record.snapshot.files.empty()) return;
  if (auto list = read_json_file<FileList>(directory / "files" / name_of(record))) {
    record.snapshot.files = std::move(list->files);
  }
}

void forget_other_files(const fs::path& directory,
                        const std::vector<TurnCheckpointRecord>& records) {
  std::set<std::string> names;
  for (const TurnCheckpointRecord& it : records) names.insert(name_of(it));
  std::error_code error;
  for (fs::directory_iterator it(directory / "files", error), end; !error && it != end;
       it.increment(error)) {
    std::error_code ignored;
    if (!names.contains(it->path().filename())) fs::remove(it->path(), ignored);
  }
}

}  // namespace brask
