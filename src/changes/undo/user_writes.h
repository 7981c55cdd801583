// UserWrites: what the user has written through the application, the last 500 files. No agent's
// turn takes back what is his.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <vector>

#include "base/files/saved_document.h"
#include "changes/undo/turn_steps.h"
#include "settings/storage_roots.h"

namespace brask {

// For any number of tasks and processes.
class UserWrites {
 public:
  explicit UserWrites(const std::filesystem::path& file)
      : saved_(file, {kOwnerOnly}),
        typing_(file.parent_path() / "typing.json", {.mode = kOwnerOnly, .may_be_lost = true}) {}
  explicit UserWrites(const StorageRoots& roots)
      : UserWrites(roots.user_root / "snapshots/written-by-user.json") {}

  const std::filesystem::path& file() const { return saved_.path(); }

  // He is about to write these files, or whatever is in these folders. That is on record until the
  // result is dropped, and stays so if anything has changed. Never throws: his text goes first.
  std::shared_ptr<void> begin(const std::vector<std::filesystem::path>& places);

  // What he has begun to write there since that moment has come to nothing: a crash has cut it
  // short, and the files are as they were. Never throws.
  void forget_half(const std::vector<std::filesystem::path>& places, std::uint64_t since);

  // These files are his as they are, or gone, whoever has written them. Never throws.
  void take(const std::vector<std::filesystem::path>& files);

  // He may have written anything meanwhile in the working tree around the folder, or in the folder
  // where there is none. An end that is still to come doesn't wait for the disk: the command begins
  // only when this is noted. Never throws.
  void add_command(const std::filesystem::path& folder, std::uint64_t begin_ms,
                   std::uint64_t end_ms);

  // What he has done since that moment. Paths are without links.
  TurnSteps since(std::uint64_t moment) const;

 private:
  struct Writing;
  SavedDocument<TurnSteps> saved_;
  SavedDocument<TurnSteps> typing_;  // commands that aren't over
};

}  // namespace brask
