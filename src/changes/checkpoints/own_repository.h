// The repositories of ours that have the files of checkpoints. In the user's own he would find them
// in every log, and publish what he has never committed.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file_lock.h"
#include "base/git/run_git.h"

namespace brask {

// The one in `directory` for projects with such ids, "sha1" or "sha256". It's made when it is
// missing, and stands alone: nothing in there needs an object of a project. Throws Failure.
std::filesystem::path own_repository(const std::filesystem::path& directory,
                                     const std::string& format);

// Whether git had refused that one, and takes it now: a power cut may have damaged it. It keeps its
// texts where they can still be read, and else is set aside for a new one. Throws Failure.
bool mend_own_repository(const std::filesystem::path& directory, const std::string& format);

// Checkpoints leave so much of a disk to its user, but for what is small.
inline constexpr std::uint64_t kLeftToUser = 256 << 20;

// Whoever writes there holds this from the moment when he looks at what is there already until a
// reference has it.
[[nodiscard]] FileLock lock_texts(const std::filesystem::path& repository);

// The references in these folders, such as "refs/a/", are about to go, for good: the user has
// deleted the chats. What nobody else has of them is removed by the next tidy_own_repositories().
// Throws Failure.
void forget_objects(const std::filesystem::path& repository,
                    const std::vector<std::string>& folders);

// Removes what was forgotten, and what no checkpoint has any more, if that hasn't been done for a
// day. The latter may be needed once more by who goes back, and stays for another day.
void tidy_own_repositories(const std::filesystem::path& directory);

// Each of them holds some room on the disk. This gives it up if the disk is full: else nobody could
// go back to before an agent has filled it.
void free_reserves(const std::filesystem::path& directory);

// Where an object of such a repository is that git hasn't packed.
std::filesystem::path object_file(const std::filesystem::path& repository, const std::string& id);

// What git says in a working tree, or in a repository without one. Throws GitError.
std::string git_in(const std::string& place, std::vector<std::string> arguments,
                   const GitOptions& options = {});

// What these objects of a place hold, in their order; nothing where it lacks one. Throws GitError.
class Blobs {
 public:
  Blobs(const std::string& place, const std::vector<std::string>& ids,
        const GitOptions& options = {});
  Blobs(const Blobs&) = delete;
  Blobs& operator=(const Blobs&) = delete;

  const std::vector<std::optional<std::string_view>>& texts() const { return texts_; }

 private:
  std::string all_;
  std::vector<std::optional<std::string_view>> texts_;
};

// Adds a text to what "fast-import" reads.
void add_data(std::string& stream, std::string_view bytes);

}  // namespace brask
