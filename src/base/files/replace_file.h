// replace_file: how every file is written that people trust us with. After a
// crash at any moment the file is there whole, with its old content or the new.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <string_view>
#include <system_error>

namespace brask {

// The system's error. The file and its content are as they were.
struct ReplaceError : std::system_error {
  // What failed: writing the new content beside the file, or putting it in place.
  enum class Step { write, place };

  // "Can't write {path}: {the system's text}". The text alone is code().message().
  ReplaceError(Step step, const std::filesystem::path& path, int error)
      : std::system_error(error, std::generic_category(), "Can't write " + path.string()),
        step(step) {}

  const Step step;
};

// The permission bits of a file that may hold secrets.
inline constexpr mode_t kOwnerOnly = 0600;

struct ReplaceOptions {
  // The permission bits of the file, whatever the umask. Without them it keeps
  // those it has, and a new file gets what the umask leaves of 0666.
  std::optional<mode_t> mode;

  // Fail with ELOOP when the path names a symbolic link. Otherwise the file
  // takes the place of the link, and what the link named stays as it is.
  bool refuse_link = false;

  // For what can be made anew, and is written often: the system decides when it gets to the
  // disk. After a power failure, though no other, the file may be damaged.
  bool may_be_lost = false;
};

// Gives the file `bytes` as its whole content, and makes it when it is missing;
// its directory must exist. Readers see the old content or the new, never a
// part. Of several writers at once the last wins. Replacing is tried again for
// up to a second when the system refuses it for a reason that may pass; when
// that wait is cancelled, the file is as it was.
void replace_file(const std::filesystem::path& path, std::string_view bytes,
                  ReplaceOptions options = {});

// The same for a file that must not replace any other, such as a key. False when
// the path is taken, by whatever.
bool create_file(const std::filesystem::path& path, std::string_view bytes,
                 std::optional<mode_t> mode = {});

// A crash may leave new content that never got into its place. Removes all such files in a
// directory and below it, but for young ones, which somebody may be writing. What can't be
// removed stays.
void remove_unfinished_files(const std::filesystem::path& directory);

}  // namespace brask
