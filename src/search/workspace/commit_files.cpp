#include "search/workspace/commit_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <utility>

#include "base/async/descriptor.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/workspace/file_clock.h"
#include "search/workspace/git_head.h"
#include "search/workspace/git_queries.h"

namespace brask::search {

namespace {

// False at an early end, or when the system refuses.
bool read_whole(int file, std::span<char> into) {
  while (!into.empty()) {
    const ssize_t count = ::read(file, into.data(), into.size());
    if (count <= 0) return false;
    into = into.subspan(static_cast<std::size_t>(count));
  }
  return true;
}

constexpr std::size_t kBeginning = 8192;

}  // namespace

bool is_indexed_path(const BuildConfig& config, std::string_view path) {
  const bool hidden = path.starts_with('.') || path.find("/.") != path.npos;
  if ((hidden && !config.include_hidden) || is_workspace_internal_path(path)) return false;
  const auto storage = path_within(config.repo_path.native(), config.storage_root.native());
  return !storage || storage->empty() || !path_within(*storage, path);
}

bool is_binary(std::string_view bytes) {
  return bytes.substr(0, kBeginning).find('\0') != bytes.npos;
}

CommitFiles::CommitFiles(const BuildConfig& config, std::string commit)
    : root_(config.repo_path),
      commit_(std::move(commit)),
      started_(file_clock_now()),
      blobs_(config.repo_path) {
  const auto changed = dirty_tracked_paths(root_);
  const bool is_head = resolve_git_head(root_) == commit_;  // else git has compared with another
  for (GitHeadPathEntry& entry : head_tracked_entries(root_, commit_)) {
    if (entry.mode == "120000" || entry.size > config.max_file_size ||
        !is_indexed_path(config, entry.path)) {
      continue;
    }
    const bool is_changed = !is_head || changed.contains(entry.path);
    files_.push_back({std::move(entry.path), std::move(entry.object_id), entry.size, is_changed});
  }
}

std::optional<std::string> CommitFiles::read_text(const CommitFile& file) {
  std::string text;
  if (file.changed || !read_from_worktree(file, text)) {
    text = blobs_.read_blob(commit_, file.path);
    // Of a path that isn't UTF-8 nobody knows the real name any more.
    if (text.size() != file.size) return std::nullopt;
  }
  if (is_binary(text)) return std::nullopt;
  return text;
}

// False when the working tree may have something else than the commit: a text that git converts
// or doesn't check out, or one that somebody has touched since git looked at it. Of what is
// binary only the beginning is read.
bool CommitFiles::read_from_worktree(const CommitFile& file, std::string& text) const {
  const Descriptor opened(
      ::open((root_ / file.path).c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (!opened || ::fstat(opened.get(), &status) != 0 || !S_ISREG(status.st_mode) ||
      static_cast<std::uint64_t>(status.st_size) != file.size) {
    return false;
  }
  text.resize(file.size);
  const std::size_t beginning = std::min(text.size(), kBeginning);
  if (!read_whole(opened.get(), {text.data(), beginning})) return false;
  if (is_binary({text.data(), beginning})) {
    text.resize(beginning);
  } else if (!read_whole(opened.get(), std::span(text).subspan(beginning))) {
    return false;
  }
  return ::fstat(opened.get(), &status) == 0 && changed_at(status) < started_;
}

}  // namespace brask::search
