/*
 * Lists the regular files of some roots with their sizes, and tells text from other content.
 * scan_paths makes each root plain, then takes it as a single file or has scan walk it with
 * several visitors, whose separate lists are joined and sorted. Paths are compared as text, which
 * is why roots and the excluded directory are normalized before anything is matched.
 */
#include "search/files/repository_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <iterator>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/files/read_file.h"
#include "base/text/utf8.h"
#include "search/files/repository_paths.h"
#include "search/files/walk_files.h"

namespace brask::search {

namespace {

using std::filesystem::path;

// Takes the reason from errno, so it has to follow the failed call directly.
[[noreturn]] void fail(const path& path) {
  throw std::system_error(errno, std::generic_category(), "Can't read " + path.string());
}

// Nothing for what is no regular file, or larger. Throws std::system_error when nothing is there.
std::optional<RepositoryFile> repository_file(const std::string& path,
                                              std::uint64_t max_file_size) {
  struct stat status;
  // Follows links: a link to a file counts with the size of its target but under its own path, and
  // one to a directory is no regular file.
  if (::stat(path.c_str(), &status) != 0) fail(path);
  const auto size = static_cast<std::uint64_t>(status.st_size);
  if (!S_ISREG(status.st_mode) || size > max_file_size) return std::nullopt;
  return RepositoryFile{normalize_lexical_path(path), size};
}

// All files of one root.
std::vector<RepositoryFile> scan(const std::string& root, const ScanOptions& options,
                                 const PathFilter* filter) {
  // Results keep the root as it was given, not the resolved path of the walk: "src" and "a.c" give
  // "src/a.c". An empty root, the current directory, adds nothing.
  const std::string start = root.empty() || root.ends_with('/') ? root : root + "/";
  const std::string excluded =
      options.excluded ? normalize_lexical_path(options.excluded->native()) : "";
  // The walk never asks leaves_out about its start, so a root within the excluded directory has to
  // be caught here.
  if (!excluded.empty() && path_within(excluded, root)) return {};

  const WalkOptions walk{
      .respect_ignore = options.respect_ignore,
      .hidden = options.include_hidden,
      .links = options.links,
      .leaves_out =
          [&](const WalkedFile& file, bool) {
            // The last name is enough, since nothing below a directory that was left out is
            // visited. Without a slash, npos + 1 is 0 and the whole text is the name.
            const std::string_view name = file.below.substr(file.below.rfind('/') + 1);
            return name == ".git" || is_workspace_internal_path(name) ||
                   (!excluded.empty() && start + std::string(file.below) == excluded);
          },
      .must_read_all = true,
  };
  // One list for each visitor, so they need no lock. The visitors hold references into it, so it
  // mustn't grow from here on.
  std::vector<std::vector<RepositoryFile>> found(useful_visitors());
  std::vector<FileVisitor> visitors;
  for (auto& files : found) {
    visitors.push_back([&](const WalkedFile& walked) {
      const std::string path = start + std::string(walked.below);
      if (filter && !filter->matches_file(path)) return true;
      try {
        if (auto file = repository_file(path, options.max_file_size)) {
          files.push_back(*std::move(file));
        }
      } catch (const std::system_error& error) {
        // A link that leads nowhere, or a file that has gone just now, is no reason to fail.
        if (error.code() != std::errc::no_such_file_or_directory &&
            error.code() != std::errc::too_many_symbolic_link_levels &&
            error.code() != std::errc::permission_denied) {
          throw;
        }
      }
      return true;
    });
  }
  walk_files(root.empty() ? "." : root, visitors, walk);

  std::vector<RepositoryFile> all;
  for (auto& files : found) std::ranges::move(files, std::back_inserter(all));
  // By bytes, so "b.c" comes before "b/1".
  std::ranges::sort(all, {}, &RepositoryFile::path);
  return all;
}

}  // namespace

std::vector<RepositoryFile> scan_paths(std::span<const path> roots, const ScanOptions& options,
                                       const PathFilter* filter) {
  std::vector<RepositoryFile> all;
  for (const path& given : roots) {
    const std::string root = normalize_lexical_path(given.native());
    if (is_workspace_internal_path(root)) continue;
    std::error_code error;
    // A root that isn't there is no regular file either, and goes on to scan, where the walk
    // throws.
    if (std::filesystem::is_regular_file(root, error)) {
      auto file = repository_file(root, options.max_file_size);
      // A file named as a root skips the ignore rules and the exclusion, but not the filter or the
      // size limit. It is listed again if another root contains it.
      if (file && (!filter || filter->matches_file(root))) all.push_back(*std::move(file));
    } else {
      std::ranges::move(scan(root, options, filter), std::back_inserter(all));
    }
  }
  return all;
}

bool is_workspace_internal_path(std::string_view path) {
  constexpr std::array<std::string_view, 3> kInternal = {kIndexDirectory, ".quarrix-index",
                                                         ".quarrix-bench"};
  for (std::size_t at = 0; at < path.size();) {
    // The last name has no slash after it and ends with the path. Whole names are compared, so
    // ".quarrix-index-old" doesn't count.
    const std::size_t end = std::min(path.find('/', at), path.size());
    if (std::ranges::count(kInternal, path.substr(at, end - at)) > 0) return true;
    at = end + 1;
  }
  return false;
}

bool begins_as_text(std::string_view bytes) {
  return bytes.substr(0, kBeginning).find('\0') == bytes.npos;
}

bool is_corpus_text_file(const path& path) {
  // O_NONBLOCK keeps the opening of a named pipe from waiting for a writer.
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  std::array<char, kBeginning> bytes;
  const ssize_t count = file ? ::read(file.get(), bytes.data(), bytes.size()) : -1;
  return count >= 0 && begins_as_text({bytes.data(), static_cast<std::size_t>(count)});
}

std::optional<std::string> read_text_file(const path& path) {
  auto text = read_file(path);
  if (!text) {
    // fail reads errno, so a file that gives no content is reported as missing.
    errno = ENOENT;
    fail(path);
  }
  if (!begins_as_text(*text) || !is_utf8(*text)) return std::nullopt;
  return text;
}

}  // namespace brask::search
