/*
 * Walks the files below a starting point and collects either paths that match a glob or lines that
 * match a regular expression. Both searches share the choice of directories to leave out and the
 * naming of results, and hand the walk to walk_files with visitors that return false once there is
 * enough. The glob search uses one visitor and keeps its order. The line search gives each visitor
 * its own FileSearcher, with a buffer and a partial result, and shares just the limit, the names
 * and a counter. Afterwards the parts are joined, sorted and cut to the limit.
 */
#include "agent/workspace/file_search.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <deque>
#include <iterator>
#include <memory>
#include <ranges>
#include <tuple>

#include "agent/workspace/glob_pattern.h"
#include "base/async/descriptor.h"
#include "base/text/composed.h"
#include "base/text/lines.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "search/files/document.h"
#include "search/files/glob.h"
#include "search/files/walk_files.h"
#include "search/text/matcher.h"
#include "search/text/regex_parser.h"
#include "settings/secret_places.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

using search::FileVisitor;
using search::WalkedFile;
using std::filesystem::path;

// Splits a path so that different spellings compare equal: "/a//b/./c/" becomes "/", "a", "b",
// "c". The leading "/" stays a name, which keeps absolute and relative paths apart. ".." is kept
// and not resolved.
std::vector<std::string> names_of(const path& path) {
  std::vector<std::string> names;
  for (const auto& name : path) {
    if (!name.empty() && name != ".") names.push_back(name);
  }
  return names;
}

search::WalkOptions walk_from(const path& start) {
  // The daemon's directories are looked up once for the whole walk and kept in the closure, which
  // outlives this function.
  return {.leaves_out = [own = own_directories_below(start)](const WalkedFile& file,
                                                             bool is_directory) {
    // Takes the last name of the path. Without a slash, rfind gives npos, and adding 1 wraps to 0,
    // so the whole path is the name.
    return is_directory && (skip_search_dir(file.below.substr(file.below.rfind('/') + 1)) ||
                            std::ranges::find(own, file.below) != own.end());
  }};
}

// How results name the files of one search.
class ResultNames {
 public:
  // When `start` is the root itself, path_below gives an empty string and results get no prefix.
  // That differs from nullopt, for a start outside the root, where the whole path is used.
  ResultNames(const path& root, const path& start)
      : start_(path_below(root, start).value_or(start.string())),
        start_is_file_(!std::filesystem::is_directory(start)) {}

  std::string of(const WalkedFile& file) const {
    std::string name = start_;
    // A start that is a file is already the full name. For a directory "src" and the file
    // "a/lib.rs" below it, the result is "src/a/lib.rs"; no slash is added after "/" or an empty
    // start.
    if (!start_is_file_) {
      if (!name.empty() && !name.ends_with('/')) name += '/';
      name += file.below;
    }
    std::ranges::replace(name, '\\', '/');
    return to_utf8(name);
  }

 private:
  const std::string start_;
  const bool start_is_file_;
};

}  // namespace

std::optional<std::string> path_below(const path& root, const path& path) {
  const auto above = names_of(root);
  const auto names = names_of(path);
  // Whole names are compared, so "/work2" isn't below "/work". If all names of the root were
  // matched, `rest` points to what remains; for the root itself that is nothing, and the result is
  // an empty string.
  const auto [end, rest] = std::ranges::mismatch(above, names);
  if (end != above.end()) return std::nullopt;
  std::string below;
  for (auto name = rest; name != names.end(); ++name) below += (below.empty() ? "" : "/") + *name;
  return below;
}

std::vector<std::string> find_files(const path& root, const path& start, const std::string& pattern,
                                    std::size_t limit) {
  std::optional<search::Glob> glob;
  try {
    // Pattern and paths both go through composed(), so that a letter with an accent matches
    // whether it is stored as one character or as two.
    glob.emplace(composed(pattern), search::GlobOptions{.wildcards_match_slash = true});
  } catch (const search::BadGlob& fault) {
    throw WorkspaceError(WorkspaceError::Kind::invalid_path, fault.what());
  }

  const ResultNames names(root, start);
  std::vector<std::string> found;
  const FileVisitor visitor = [&](const WalkedFile& file) {
    if (!glob->matches(composed(file.below))) return true;
    found.push_back(names.of(file));
    return found.size() < limit;
  };
  // A single visitor means that `found` needs no lock and keeps the order of the walk.
  walk_files(start, {&visitor, 1}, walk_from(start));
  return found;
}

namespace {

// The hint depends on the words "look-around" in the parser's message. If they change there, it
// silently disappears.
[[noreturn]] void refuse(const search::BadPattern& fault) {
  std::string text = fault.what();
  if (text.find("look-around") != text.npos) {
    text +=
        " (look-around such as \"(?=...)\" or \"(?!...)\" is not supported: simplify the pattern, "
        "or filter the matches afterwards)";
  }
  throw WorkspaceError(WorkspaceError::Kind::invalid_pattern, text);
}

// A function of its own, so that the const matcher in LineSearch can be initialized from it while
// a bad pattern still becomes a WorkspaceError.
search::Matcher matcher_of(const std::string& pattern) {
  try {
    return search::Matcher(composed(pattern));
  } catch (const search::BadPattern& fault) {
    refuse(fault);
  }
}

// What all tasks of one search share.
struct LineSearch {
  const search::Matcher matcher;
  // True when the pattern is pure ASCII. Files are then searched as they are, without being
  // composed first.
  const bool is_for_ascii;  // which other encodings have as well
  const std::size_t limit;
  const ResultNames names;
  // Atomic because every searcher adds to it and reads it to know when to stop.
  std::atomic<std::size_t> found = 0;
};

// Searches one file after the other, with one buffer for all.
class FileSearcher {
 public:
  // Copies the matcher, so next_line isn't called on an object that other searchers use too.
  explicit FileSearcher(LineSearch& search) : search_(search), matcher_(search.matcher) {}

  // False when there are enough matches.
  bool visit(const WalkedFile& file) {
    passed_over.clear();
    has_words_ = false;
    if (const auto text = read(file.path)) search(file, *text);
    // Only files that may contain words are reported. Pictures, other binary files and those that
    // can't be opened would just be noise in a search of a directory.
    if (has_words_ && !passed_over.empty()) {
      result.passed_over.push_back(search_.names.of(file));
    }
    return search_.found < search_.limit;
  }

  GrepResult result;
  std::string passed_over = {};  // why the last file was that; empty if it wasn't

 private:
  static constexpr std::size_t kMostBytes = 8 << 20;
  static constexpr const char* kTooLarge = "it is larger than 8 MB";
  static constexpr const char* kNoText = "it is no UTF-8 text";

  static bool has_zero(std::string_view bytes) {
    return std::memchr(bytes.data(), 0, bytes.size()) != nullptr;
  }

  std::nullopt_t pass_over(const std::string& why) {
    passed_over = why;
    return std::nullopt;
  }

  // Nothing for what is no text at first sight, too large, or can't be read.
  std::optional<std::string_view> read(const std::string& path) {
    // Without O_NONBLOCK, opening a named pipe would hang until somebody writes to it. Such files
    // are turned away below, once fstat has told what they are.
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    struct stat status;
    if (!file || ::fstat(file.get(), &status) != 0) return pass_over(os_error(errno));
    if (!S_ISREG(status.st_mode)) return pass_over("it is no regular file");
    std::size_t size = 0;
    // The first 8192 bytes are enough to turn away most binary files. Later reads ask for what is
    // left of the buffer, which has one byte more than the limit: that byte tells a file of
    // exactly 8 MiB from a larger one.
    for (std::size_t most = 8192;; most = kMostBytes + 1 - size) {
      const ssize_t count = ::read(file.get(), buffer_.get() + size, most);
      if (count < 0) return pass_over(os_error(errno));
      const std::string_view chunk(buffer_.get() + size, static_cast<std::size_t>(count));
      if (size == 0) {
        // UTF-16 text and documents do hold words, so they are passed over but reported, while
        // other files with a zero byte near the start are not.
        const bool is_utf16 = chunk.starts_with("\xFF\xFE") || chunk.starts_with("\xFE\xFF");
        const bool is_document = search::is_document(path, chunk);
        has_words_ = is_utf16 || is_document || !has_zero(chunk);
        if (is_utf16 || is_document || !has_words_) return pass_over(kNoText);
      }
      size += chunk.size();
      // The size from fstat spares reading a large file to its end; the count covers one that
      // grows meanwhile or reports too small a size.
      if (size > kMostBytes || status.st_size > static_cast<off_t>(kMostBytes)) {
        return pass_over(kTooLarge);
      }
      // The view points into the buffer and is good only until the next file is read.
      if (chunk.empty()) return std::string_view(buffer_.get(), size);
    }
  }

  void search(const WalkedFile& file, std::string_view written) {
    const std::string alike = search_.is_for_ascii ? "" : composed(written);
    const std::string_view text = search_.is_for_ascii ? written : alike;
    // Equal length is taken as a sign that composing changed nothing.
    const bool is_as_written = text.size() == written.size();
    std::vector<std::string_view> lines;  // as they are written, where that makes a difference
    std::string name;
    std::uint64_t line_number = 1;
    std::size_t counted = 0;  // up to here
    for (std::size_t at = 0; at < text.size() && search_.found < search_.limit;) {
      const auto line = matcher_.next_line(text, at);
      if (!line) {
        // A pattern beyond ASCII may well occur in this file in another encoding, so silence would
        // mislead. For an ASCII pattern, finding nothing is a real answer.
        if (!search_.is_for_ascii && name.empty() && !is_utf8(text)) pass_over(kNoText);
        return;
      }
      if (name.empty()) {
        // Most files have no match, and need not be looked at as a whole for this.
        if (has_zero(text) || !is_utf8(text)) return void(pass_over(kNoText));
        // From here on `name` also tells that the file has passed the check above, so it is made
        // just once.
        name = search_.names.of(file);
        if (!is_as_written) lines = split_lines(written);
      }
      line_number += static_cast<std::uint64_t>(
          std::count(text.begin() + counted, text.begin() + line->start, '\n'));
      counted = line->start;
      // Who edits the line has to know it as it is.
      add(name, line_number,
          is_as_written ? text.substr(line->start, line->end - line->start)
                        : lines[line_number - 1]);
      at = line->end;
    }
  }

  void add(const std::string& name, std::uint64_t line_number, std::string_view line) {
    // If there is nothing but line breaks, find_last_not_of gives npos, and adding 1 makes the
    // length 0.
    line = line.substr(0, line.find_last_not_of("\r\n") + 1);
    result.matches.push_back({name, line_number, GrepMatch::preview(line)});
    result.line_truncated |= result.matches.back().line_text != line;
    ++search_.found;
  }

  LineSearch& search_;
  search::Matcher matcher_;
  bool has_words_ = false;  // the last file, at first sight
  // The system gives the memory only as far as it is used.
  const std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(kMostBytes + 1);
};

}  // namespace

GrepResult find_lines(const path& root, const path& start, const std::string& pattern,
                      std::size_t limit) {
  // With a signed char, the bytes of characters beyond ASCII are negative.
  const bool is_ascii = std::ranges::all_of(pattern, [](char c) { return c >= 0; });
  LineSearch search{matcher_of(pattern), is_ascii, limit, {root, start}};

  // A deque, since the visitors hold references to its elements and growing it at the end doesn't
  // move them.
  std::deque<FileSearcher> searchers;
  std::vector<FileVisitor> visitors;
  for (std::size_t i = 0; i < search::useful_visitors(); ++i) {
    visitors.push_back([&searcher = searchers.emplace_back(search)](const WalkedFile& file) {
      return searcher.visit(file);
    });
  }
  // Whoever names a file himself would take silence for an answer.
  const auto check = [&](const std::string& why) {
    if (why.empty() || std::filesystem::is_directory(start)) return;
    throw WorkspaceError(WorkspaceError::Kind::io,
                         "the file " + to_utf8(start.string()) + " wasn't searched: " + why);
  };
  const SecretPlaces secrets;
  search::WalkOptions walk = walk_from(start);
  // An error for a file that was named, but just an empty result for a directory.
  if (secrets.hold(start)) {
    check("it holds keys or passwords, which agents don't get to see");
    return {};
  }
  if (secrets.lie_below(start)) {
    // `usual` is a copy of the former rule. Calling walk.leaves_out from in here would be calling
    // this very function.
    walk.leaves_out = [&, usual = walk.leaves_out](const WalkedFile& file, bool is_directory) {
      return usual(file, is_directory) || secrets.hold_real(file.path);
    };
  }
  walk_files(start, visitors, walk);

  // When `start` is a file, at most one searcher has seen it, and the others have no reason to
  // give.
  for (const FileSearcher& searcher : searchers) check(searcher.passed_over);
  GrepResult all;
  for (GrepResult& part : searchers | std::views::transform(&FileSearcher::result)) {
    std::ranges::move(part.matches, std::back_inserter(all.matches));
    std::ranges::move(part.passed_over, std::back_inserter(all.passed_over));
    all.line_truncated |= part.line_truncated;
  }
  // Which searcher got which file depends on timing, so this sort is what makes the order the same
  // each time.
  std::ranges::stable_sort(all.matches, {}, [](const GrepMatch& match) {
    return std::tie(match.path, match.line_number);
  });
  std::ranges::sort(all.passed_over);
  // Several searchers can each add a line before they notice that the limit is reached, so there
  // may be a few too many.
  if (all.matches.size() > limit) all.matches.resize(limit);
  return all;
}

}  // namespace brask
