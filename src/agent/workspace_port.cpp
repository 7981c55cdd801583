/*
 * Gives WorkspacePort its default operations, built on the virtual read_file() and write_file(),
 * and makes the texts of errors and of long lines. read_lines() reads the whole file and leaves it
 * to from_text() to cut out the window; the conditional write reads, compares and writes under a
 * lock on the path. A workspace can override these.
 */
#include "agent/workspace_port.h"

#include <cerrno>

#include "base/async/fair_mutex.h"
#include "base/json/record_code.h"
#include "base/text/utf8.h"

namespace brask {

template struct RecordCode<WorkspaceStat>;
template struct RecordCode<WorkspaceDirEntry>;
template struct RecordCode<GrepMatch>;

std::string WorkspaceError::prefix(Kind kind) {
  switch (kind) {
    case Kind::io:
      return "I/O error: ";
    case Kind::invalid_path:
      return "invalid path: ";
    case Kind::invalid_pattern:
      return "invalid regex pattern: ";
    case Kind::remote:
      return "remote workspace error: ";
  }
  return "";
}

std::string GrepMatch::preview(std::string_view line) {
  constexpr std::size_t kMost = 500;
  constexpr std::string_view kCut = "… [line truncated]";
  if (first_characters(line, kMost) == line) return std::string(line);
  // The mark has 18 characters but 20 bytes, so its size() would be wrong here; 482 + 18 gives 500
  // again.
  return std::string(first_characters(line, kMost - 18)) + std::string(kCut);
}

WorkspaceLineRead WorkspaceLineRead::from_text(std::string_view text, LineWindow window,
                                               std::size_t budget) {
  WorkspaceLineRead read;
  std::uint64_t number = 0;
  while (!text.empty()) {
    const std::size_t end = text.find('\n');
    const std::string_view line = text.substr(0, end == text.npos ? end : end + 1);
    text.remove_prefix(line.size());
    ++number;
    // Lines are still counted after the cut, so that total_lines holds for the whole text.
    if (read.truncated || number < window.first || number > window.last) continue;
    const std::string_view kept = first_characters(line, budget);
    read.content += kept;
    // With a budget of 3, "éé\n" fits whole; a further line in the window then keeps nothing and
    // sets this.
    read.truncated = kept.size() < line.size();
    budget -= count_characters(kept);
  }
  read.total_lines = number;
  return read;
}

bool WorkspacePort::write_file_if_unchanged(const std::string& path, std::string_view expected,
                                            std::string_view content) {
  static KeyedMutex<std::string> paths;
  // Held until the write is done: of two callers that expect the same content, the second compares
  // with what the first wrote.
  const auto held = paths.lock(path);
  try {
    if (read_file(path) != expected) return false;
  } catch (const WorkspaceError& error) {
    if (error.system_error == ENOENT) return false;
    throw;
  }
  write_file(path, content);
  return true;
}

bool WorkspacePort::atomic_write_file_if_unchanged(const std::string&, std::string_view,
                                                   std::string_view) {
  throw WorkspaceError(WorkspaceError::Kind::io,
                       "this workspace does not support atomic conditional writes", ENOTSUP);
}

WorkspaceLineRead WorkspacePort::read_lines(const std::string& path, LineWindow window,
                                            std::size_t budget) {
  const std::string text = read_file(path);
  // Looks at the whole text, so a bad byte outside the window fails too.
  if (!is_utf8(text)) {
    throw WorkspaceError(WorkspaceError::Kind::io, "file is not valid UTF-8", EILSEQ);
  }
  return WorkspaceLineRead::from_text(text, window, budget);
}

}  // namespace brask
