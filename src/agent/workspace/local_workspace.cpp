/*
 * Carries out file, search and command requests directly on this machine's disk. A path from the
 * caller is first joined to the root and matched to the name on disk; where content is read or
 * changed, it is then checked against the secret places, and only the outcome reaches the system
 * calls. Writes and removals are handed to staged_write, searches to the file search. Most
 * operations run inside reported(), which gives callers one kind of error for what the system
 * refuses. Unconditional writes and commands also need the root to be where it was when the object
 * was made.
 */
#include "agent/workspace/local_workspace.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <span>
#include <system_error>

#include "agent/workspace/exec_command.h"
#include "agent/workspace/file_search.h"
#include "agent/workspace/glob_pattern.h"
#include "agent/workspace/staged_write.h"
#include "agent/workspace/written_path.h"
#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/files/alike_name.h"
#include "base/files/change_time.h"
#include "base/files/is_within.h"
#include "base/text/utf8.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;

// Callers hand over errno as the argument, so it is read before anything else can change it.
[[noreturn]] void fail(int error) { throw std::system_error(error, std::generic_category()); }

// What the system refuses becomes an error of the workspace, with the system's text alone.
auto reported(const auto& work) {
  // Errors of std::filesystem are system errors too, and their what() would name paths; only the
  // text and number of the code go on. A WorkspaceError or a cancellation passes through as it is.
  try {
    return work();
  } catch (const std::system_error& error) {
    throw WorkspaceError(WorkspaceError::Kind::io, error.code().message(), error.code().value());
  }
}

// How much of a text is there without a last character that isn't whole yet.
std::size_t whole_characters(std::string_view text) {
  // A UTF-8 character has at most four bytes, so an unfinished one leaves at most three. The
  // leading one bits tell the length: in "a\xE2\x82" the last byte has one and is skipped, the
  // next has three but only two bytes are there, so 1 is returned. Bytes that fit no character are
  // left in, for is_utf8() to reject.
  for (std::size_t back = 1; back <= std::min<std::size_t>(3, text.size()); ++back) {
    const auto byte = static_cast<unsigned char>(text[text.size() - back]);
    const auto length = static_cast<std::size_t>(std::countl_one(byte));
    if (length == 1) continue;  // not the first byte of its character
    return length > back ? text.size() - back : text.size();
  }
  return text.size();
}

// The error code keeps this from throwing: a directory that can't be examined counts as not there.
bool is_there(const path& directory) {
  std::error_code error;
  return std::filesystem::is_directory(directory, error);
}

// 256 MiB, the most that read_file() takes into memory.
constexpr off_t kLargestFile = 256 << 20;

// Only of a regular file the end is ever seen. Reading a directory fails by itself.
Descriptor open_text(const path& path) {
  // Without O_NONBLOCK, opening a pipe that nobody writes to would hang here, before its type can
  // be seen. The type is asked of the open descriptor, so it belongs to the very file that is read
  // later.
  Descriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (!file || ::fstat(file.get(), &status) != 0) fail(errno);
  if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) {
    throw WorkspaceError(WorkspaceError::Kind::io, "not a regular file", EINVAL);
  }
  return file;
}

}  // namespace

// was_there_ is worked out from root_, so root_ has to stay declared before it in the class.
LocalWorkspacePort::LocalWorkspacePort(path root, RequireFolder require_folder)
    : root_(std::move(root)),
      was_there_(is_there(root_)),
      require_folder_(std::move(require_folder)) {}

// Refuses only if the root existed at construction, is missing now and the path lies in it. With
// /p renamed to /q, a write to /p/src/a fails while one to /q/src/a goes on. A root that was never
// there may still be made.
void LocalWorkspacePort::require_root_of(const path& path) const {
  require_folder_(path);
  if (!was_there_ || is_there(root_) || !is_within(path, root_)) return;
  throw WorkspaceError(WorkspaceError::Kind::io,
                       "the directory " + to_utf8(root_.native()) + " is gone", ENOENT);
}

path LocalWorkspacePort::resolve(const std::string& path) const {
  // The system would read it as a shorter path than the one that was allowed.
  if (path.find('\0') != path.npos) {
    throw WorkspaceError(WorkspaceError::Kind::io, "file name contained an unexpected NUL byte",
                         EINVAL);
  }
  return named_on_disk(written_path(root_, path));
}

// The check needs the resolved path, since the same file can be written in many ways.
path LocalWorkspacePort::resolve_content(const std::string& path) const {
  const std::filesystem::path resolved = resolve(path);
  if (SecretPlaces().hold(resolved)) {
    throw WorkspaceError(WorkspaceError::Kind::io,
                         "this file holds keys or passwords, which agents don't get to see",
                         EACCES);
  }
  return resolved;
}

std::string LocalWorkspacePort::read_file(const std::string& path) {
  return reported([&] {
    const Descriptor file = open_text(resolve_content(path));
    struct stat status;
    if (::fstat(file.get(), &status) != 0) fail(errno);
    // Refuses a large file before memory is set aside for it. The check in the loop is still
    // needed, as a file may grow meanwhile or report a size of 0, as those in /proc do.
    if (status.st_size > kLargestFile) fail(EFBIG);
    constexpr std::size_t kChunk = 64 * 1024;
    std::string content;
    // The round that finds the end also needs a whole chunk of room. For 10 bytes 65546 are
    // reserved: the second round grows the text to just that, reads nothing and cuts it back to
    // 10.
    content.reserve(static_cast<std::size_t>(status.st_size) + kChunk);
    for (;;) {
      throw_if_cancelled();
      const std::size_t size = content.size();
      content.resize(size + kChunk);
      const std::size_t count = read_some(file.get(), std::span(content).subspan(size));
      content.resize(size + count);
      if (count == 0) return content;
      if (content.size() > kLargestFile) fail(EFBIG);
    }
  });
}

void LocalWorkspacePort::write_file(const std::string& path, std::string_view content) {
  const auto resolved = resolve_content(path);
  // Has to come before the replacement, which makes missing folders and so would bring back a root
  // that is gone.
  require_root_of(resolved);
  reported([&] { return staged_write::replace(resolved, content); });
}

bool LocalWorkspacePort::write_file_if_unchanged(const std::string& path, std::string_view expected,
                                                 std::string_view content) {
  return atomic_write_file_if_unchanged(path, expected, content);
}

bool LocalWorkspacePort::atomic_write_file_if_unchanged(const std::string& path,
                                                        std::string_view expected,
                                                        std::string_view content) {
  // False means that the file holds something else or is missing. A missing folder is an error and
  // isn't made, so the root needs no check here.
  return reported([&] { return staged_write::replace(resolve_content(path), content, expected); });
}

void LocalWorkspacePort::remove_file(const std::string& path) {
  reported([&] { staged_write::remove(resolve_content(path)); });
}

WorkspaceStat LocalWorkspacePort::stat(const std::string& path) {
  return reported([&]() -> WorkspaceStat {
    struct stat status;
    if (::stat(resolve(path).c_str(), &status) != 0) {
      // Nothing there is an answer, with exists false, and so is a link that leads nowhere,
      // because stat() follows links. Other errors, such as a file used as a folder, are thrown.
      if (errno == ENOENT) return {};
      fail(errno);
    }
    return {.exists = true,
            .is_dir = S_ISDIR(status.st_mode),
            .is_file = S_ISREG(status.st_mode),
            .size_bytes = static_cast<std::uint64_t>(status.st_size),
            .mode = status.st_mode & 07777,
            .changed_at_ms = change_time(status)};
  });
}

std::vector<WorkspaceDirEntry> LocalWorkspacePort::read_dir(const std::string& path) {
  return reported([&] {
    std::vector<WorkspaceDirEntry> entries;
    for (const auto& entry : std::filesystem::directory_iterator(resolve(path))) {
      throw_if_cancelled();
      // lstat() doesn't follow links, so a link to a directory is listed with is_dir false, unlike
      // in stat().
      struct stat status = {};  // stays so when it is gone again
      ::lstat(entry.path().c_str(), &status);
      entries.push_back({.name = to_utf8(entry.path().filename().native()),
                         .path = to_utf8(entry.path().native()),
                         .is_dir = S_ISDIR(status.st_mode),
                         .size_bytes = static_cast<std::uint64_t>(status.st_size)});
    }
    // The system lists in no particular order. Names are compared by bytes, so "A" comes before
    // "a".
    std::ranges::stable_sort(entries, {}, &WorkspaceDirEntry::name);
    return entries;
  });
}

std::vector<std::string> LocalWorkspacePort::real_paths(const std::vector<std::string>& paths) {
  std::vector<std::string> real;
  for (const std::string& path : paths) {
    const std::filesystem::path whole = resolve(path);
    std::error_code error;
    const auto found = std::filesystem::weakly_canonical(whole, error);
    // Parts that don't exist yet are kept as written. If links can't be followed, the path is only
    // tidied, so that each path still has its answer at the same place.
    real.push_back(error ? whole.lexically_normal() : found);
  }
  return real;
}

WorkspaceLineRead LocalWorkspacePort::read_lines(const std::string& path, LineWindow window,
                                                 std::size_t budget) {
  return reported([&] {
    const Descriptor file = open_text(resolve_content(path));
    WorkspaceLineRead read;
    std::uint64_t lines = 0;  // that have ended
    bool in_line = false;
    constexpr std::size_t kChunk = 8192;
    // Room for a chunk behind the up to three bytes carried over from the one before.
    std::array<char, kChunk + 3> buffer;
    std::size_t carried = 0;  // bytes of a character that wasn't whole
    for (;;) {
      throw_if_cancelled();
      // One character more tells whether this was the end of the text.
      const bool done = read.truncated || lines >= window.last;
      const std::size_t count =
          read_some(file.get(), std::span(buffer).subspan(carried, done ? 1 : kChunk));
      const std::string_view bytes(buffer.data(), carried + count);
      const std::string_view text = bytes.substr(0, whole_characters(bytes));
      // At the end of the file, bytes still carried are a character that was cut off; the empty
      // text alone would pass as valid.
      if (!is_utf8(text) || (count == 0 && text.size() < bytes.size())) {
        throw WorkspaceError(WorkspaceError::Kind::io, "file is not valid UTF-8", EILSEQ);
      }
      if (count == 0) {
        read.total_lines = lines + in_line;
        return read;
      }
      if (done && !text.empty()) return read;

      // The window as seen from the line that this text begins or goes on with.
      const LineWindow here{.first = std::max(window.first, lines + 1) - lines,
                            .last = done ? 0 : window.last - lines};
      const auto part = WorkspaceLineRead::from_text(text, here, budget);
      read.content += part.content;
      read.truncated |= part.truncated;
      budget -= count_characters(part.content);
      lines += *part.total_lines;
      // The count includes a last line without its end, which goes on in the next chunk and would
      // be counted twice: "a\nb" adds 2 and takes 1 back. An empty text leaves in_line as it was.
      if (!text.empty()) {
        in_line = !text.ends_with('\n');
        lines -= in_line;
      }
      carried = bytes.size() - text.size();
      std::ranges::copy(bytes.substr(text.size()), buffer.begin());
    }
  });
}

GlobResult LocalWorkspacePort::glob(const std::string& pattern,
                                    const std::optional<std::string>& path, std::size_t limit,
                                    BashPermissionPolicy policy) {
  if (const auto refusal = validate_glob_pattern(pattern)) {
    throw WorkspaceError(WorkspaceError::Kind::invalid_path, *refusal);
  }
  return reported([&] {
    const auto start = resolve(path.value_or(""));
    // Without a path the search starts at the root, so there is nothing to check; with all
    // commands allowed it may start anywhere.
    if (!path || policy == BashPermissionPolicy::auto_approve) {
      return GlobResult{find_files(root_, start, pattern, limit)};
    }
    // As written, and again when links have been followed.
    if (root_.empty() || path->find_first_of("\\:") != path->npos ||
        std::ranges::count(std::filesystem::path(*path), "..") > 0 ||
        (root_.is_absolute() && !path_below(root_, start))) {
      throw glob_denied();
    }
    // A link in the workspace may lead out of it, which only the real paths show. Both are made
    // real, so that they compare and results can be named from the root. A missing start fails
    // here.
    const auto root = std::filesystem::canonical(root_);
    const auto inside = std::filesystem::canonical(start);
    if (!path_below(root, inside)) throw glob_denied();
    return GlobResult{find_files(root, inside, pattern, limit)};
  });
}

GrepResult LocalWorkspacePort::grep(const std::string& pattern,
                                    const std::optional<std::string>& path, std::size_t limit) {
  // The plain resolve() is enough, as find_lines() itself refuses a secret file and passes over
  // those below a directory.
  return reported([&] { return find_lines(root_, resolve(path.value_or("")), pattern, limit); });
}

ExecResult LocalWorkspacePort::exec_command(const ExecRequest& request) {
  // The working directory is checked like a file to be written, since a command may put things
  // there.
  require_root_of(written_path(root_, request.workdir));
  return run_exec_command(root_, request);
}

}  // namespace brask
