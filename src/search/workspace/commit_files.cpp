/*
 * Lists the files of a commit that belong in an index and reads their texts. A text comes from the
 * working tree if that has the commit's version, and else from git's objects if the clone has them
 * all. Both ways end in the same check of size and form, so the source doesn't change what is
 * accepted.
 */
#include "search/workspace/commit_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <utility>

#include "base/async/descriptor.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/workspace/file_clock.h"
#include "search/workspace/git_head.h"

namespace brask::search {

namespace {

// False at an early end, or when the system refuses.
bool read_whole(int file, std::span<char> into) {
  // One read may give fewer bytes than asked for, so it goes on until the span is full. An empty
  // span succeeds at once.
  while (!into.empty()) {
    const ssize_t count = ::read(file, into.data(), into.size());
    if (count <= 0) return false;
    into = into.subspan(static_cast<std::size_t>(count));
  }
  return true;
}

}  // namespace

bool is_indexed_path(const BuildConfig& config, std::string_view path) {
  const bool hidden = path.starts_with('.') || path.find("/.") != path.npos;
  if ((hidden && !config.include_hidden) || is_workspace_internal_path(path)) return false;
  const auto storage = path_within(config.repo_path.native(), config.storage_root.native());
  // With the storage at tools/index in the repository, tools/index/x is refused. A storage root
  // equal to the repository gives an empty path, which is let through, as it would otherwise shut
  // out every file.
  return !storage || storage->empty() || !path_within(*storage, path);
}

FileForm form_of(std::string_view beginning) {
  if (beginning.starts_with("\xFF\xFE") || beginning.starts_with("\xFE\xFF")) {
    return FileForm::utf16;
  }
  return begins_as_text(beginning) ? FileForm::text : FileForm::binary;
}

FileForm form_of_file(const std::filesystem::path& path) {
  // O_NONBLOCK keeps the opening of a named pipe from waiting for a writer, and O_NOFOLLOW refuses
  // a link.
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  std::array<char, kBeginning> bytes;
  const ssize_t count = file ? ::read(file.get(), bytes.data(), bytes.size()) : -1;
  if (count < 0) return FileForm::binary;
  return form_of({bytes.data(), static_cast<std::size_t>(count)});
}

std::vector<CommitFile> commit_files(const BuildConfig& config, const std::string& commit) {
  std::vector<CommitFile> files = head_tracked_entries(config.repo_path, commit);
  std::erase_if(files, [&](const CommitFile& file) {
    return file.mode == "120000" || !is_indexed_path(config, file.path);
  });
  return files;
}

// Fields are set in the order of their declaration, and started_ has to come before changed_: a
// file touched while git compares then has a time that read_from_worktree refuses.
CommitTexts::CommitTexts(const BuildConfig& config, std::string commit)
    : root_(config.repo_path),
      max_size_(config.max_file_size),
      commit_(std::move(commit)),
      started_(file_clock_now()),
      changed_(dirty_tracked_paths(root_)),
      is_head_(resolve_git_head(root_) == commit_),
      has_blobs_(!is_partial_clone(root_)),
      blobs_(root_) {}

std::optional<std::string> CommitTexts::read(const std::string& path) {
  std::optional<std::string> text;
  if (is_head_ && !changed_.contains(path)) text = read_from_worktree(path);
  // One byte above the limit is enough to refuse: with a limit of 100, a blob of 5000 bytes is
  // known to be too large from 101.
  if (!text && has_blobs_) text = blobs_.read_blob(commit_, path, max_size_ + 1);
  if (!text || text->size() > max_size_ || form_of(*text) != FileForm::text) return std::nullopt;
  return text;
}

// Nothing when there is no such file, or when somebody has touched it since git looked at it.
// Of what is binary only the beginning is read.
std::optional<std::string> CommitTexts::read_from_worktree(const std::string& path) const {
  const Descriptor file(
      ::open((root_ / path).c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  // Asks the open file and not the path, so the answer holds for what is read below even if the
  // path is replaced.
  if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
  // One byte too many will do to see that a file is too large.
  std::string text(std::min(static_cast<std::uint64_t>(status.st_size), max_size_ + 1), '\0');
  const std::size_t beginning = std::min(text.size(), kBeginning);
  if (!read_whole(file.get(), {text.data(), beginning})) return std::nullopt;
  if (form_of({text.data(), beginning}) != FileForm::text) {
    // Gives the beginning instead of nothing, because nothing would send read() to git for the
    // blob; the beginning is refused there by its form.
    text.resize(beginning);
  } else if (!read_whole(file.get(), std::span(text).subspan(beginning))) {
    return std::nullopt;
  }
  // Looks again after reading, to catch a change made meanwhile. An equal time is refused too, as
  // the change may have come after git's look within the same tick.
  if (::fstat(file.get(), &status) != 0 || changed_at(status) >= started_) return std::nullopt;
  return text;
}

}  // namespace brask::search
