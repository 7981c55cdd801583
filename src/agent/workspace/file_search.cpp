#include "agent/workspace/file_search.h"

#include <fcntl.h>
#include <re2/re2.h>
#include <sys/stat.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <iterator>
#include <memory>
#include <ranges>
#include <tuple>

#include "agent/workspace/glob_pattern.h"
#include "agent/workspace/ignore_walk.h"
#include "base/async/descriptor.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

using re2::StringPiece;
using std::filesystem::path;

std::vector<std::string> names_of(const path& path) {
  std::vector<std::string> names;
  for (const auto& name : path) {
    if (!name.empty() && name != ".") names.push_back(name);
  }
  return names;
}

// How results name the files of one search.
class ResultNames {
 public:
  ResultNames(const path& root, const path& start)
      : start_(path_below(root, start).value_or(start.string())),
        start_is_file_(!std::filesystem::is_directory(start)) {}

  std::string of(const WalkedFile& file) const {
    std::string name = start_;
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
  const auto [end, rest] = std::ranges::mismatch(above, names);
  if (end != above.end()) return std::nullopt;
  std::string below;
  for (auto name = rest; name != names.end(); ++name) below += (below.empty() ? "" : "/") + *name;
  return below;
}

std::vector<std::string> find_files(const path& root, const path& start, const std::string& pattern,
                                    std::size_t limit) {
  RE2::Options options(RE2::Quiet);
  options.set_dot_nl(true);
  const RE2 regex(glob_to_regex(pattern, GlobDialect::search), options);
  if (!regex.ok()) throw WorkspaceError(WorkspaceError::Kind::invalid_path, regex.error());

  const ResultNames names(root, start);
  std::vector<std::string> found;
  const FileVisitor visitor = [&](const WalkedFile& file) {
    if (!RE2::FullMatch(to_utf8(file.below), regex)) return true;
    found.push_back(names.of(file));
    return found.size() < limit;
  };
  walk_files(start, {&visitor, 1});
  return found;
}

namespace {

RE2::Options line_options() {
  RE2::Options options(RE2::Quiet);
  options.set_never_nl(true);  // so that no match reaches into the next line
  options.set_max_mem(100 << 20);
  return options;
}

[[noreturn]] void refuse(const std::string& pattern) {
  const RE2 regex(pattern, line_options());
  std::string text = regex.error();
  for (const char* group : {"(?=", "(?!", "(?<=", "(?<!"}) {
    if (!regex.error_arg().starts_with("(?") || pattern.find(group) == pattern.npos) continue;
    text +=
        " (look-around such as \"(?=...)\" or \"(?!...)\" is not supported: simplify the pattern, "
        "or filter the matches afterwards)";
    break;
  }
  throw WorkspaceError(WorkspaceError::Kind::invalid_pattern, text);
}

// What all tasks of one search share.
struct LineSearch {
  const RE2 regex;
  const bool line_by_line;  // the pattern asks where the text begins or ends
  const std::size_t limit;
  const ResultNames names;
  std::atomic<std::size_t> found = 0;
};

// Searches one file after the other, with one buffer for all.
class FileSearcher {
 public:
  explicit FileSearcher(LineSearch& search) : search_(search) {}

  // False when there are enough matches.
  bool visit(const WalkedFile& file) {
    if (const auto text = read(file.path)) search(file, *text);
    return search_.found < search_.limit;
  }

  GrepResult result;

 private:
  static constexpr std::size_t kMostBytes = 8 << 20;

  static bool has_zero(std::string_view bytes) {
    return std::memchr(bytes.data(), 0, bytes.size()) != nullptr;
  }

  // Nothing for what is no text at first sight, too large, or can't be read.
  std::optional<std::string_view> read(const std::string& path) {
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    struct stat status;
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) ||
        status.st_size > static_cast<off_t>(kMostBytes)) {
      return std::nullopt;
    }
    std::size_t size = 0;
    for (std::size_t most = 8192;; most = kMostBytes + 1 - size) {
      const ssize_t count = ::read(file.get(), buffer_.get() + size, most);
      if (count < 0) return std::nullopt;
      const std::string_view chunk(buffer_.get() + size, static_cast<std::size_t>(count));
      if (size == 0 && has_zero(chunk)) return std::nullopt;
      size += chunk.size();
      if (size > kMostBytes) return std::nullopt;
      if (chunk.empty()) return std::string_view(buffer_.get(), size);
    }
  }

  void search(const WalkedFile& file, std::string_view text) {
    std::string name;
    std::uint64_t line_number = 1;
    std::size_t counted = 0;  // up to here
    for (std::size_t at = 0; at < text.size() && search_.found < search_.limit;) {
      const std::size_t until =
          search_.line_by_line ? std::min(text.find('\n', at), text.size()) : text.size();
      const StringPiece rest(text.data() + at, until - at);
      StringPiece match;
      if (!search_.regex.Match(rest, 0, rest.size(), RE2::UNANCHORED, &match, 1)) {
        at = until + 1;
        continue;
      }
      const auto begin = static_cast<std::size_t>(match.data() - text.data());
      // There is no line behind the last line end.
      if (begin == text.size() && text.ends_with('\n')) return;
      if (name.empty()) {
        // Most files have no match, and need not be looked at as a whole for this.
        if (has_zero(text) || !is_utf8(text)) return;
        name = search_.names.of(file);
      }
      const std::size_t start = begin == 0 ? 0 : text.rfind('\n', begin - 1) + 1;
      const std::size_t end = std::min(text.find('\n', begin), text.size());
      line_number += static_cast<std::uint64_t>(
          std::count(text.begin() + counted, text.begin() + start, '\n'));
      counted = start;
      add(name, line_number, text.substr(start, end - start));
      at = end + 1;
    }
  }

  void add(const std::string& name, std::uint64_t line_number, std::string_view line) {
    line = line.substr(0, line.find_last_not_of('\r') + 1);
    result.matches.push_back({name, line_number, GrepMatch::preview(line)});
    result.line_truncated |= result.matches.back().line_text != line;
    ++search_.found;
  }

  LineSearch& search_;
  // The system gives the memory only as far as it is used.
  const std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(kMostBytes + 1);
};

}  // namespace

GrepResult find_lines(const path& root, const path& start, const std::string& pattern,
                      std::size_t limit) {
  const bool line_by_line =
      pattern.find("\\A") != pattern.npos || pattern.find("\\z") != pattern.npos;
  LineSearch search{RE2("(?m)" + pattern, line_options()), line_by_line, limit, {root, start}};
  if (!search.regex.ok()) refuse(pattern);

  std::deque<FileSearcher> searchers;
  std::vector<FileVisitor> visitors;
  for (int i = 0; i < std::clamp(::get_nprocs(), 1, 8); ++i) {
    visitors.push_back([&searcher = searchers.emplace_back(search)](const WalkedFile& file) {
      return searcher.visit(file);
    });
  }
  walk_files(start, visitors);

  GrepResult all;
  for (GrepResult& part : searchers | std::views::transform(&FileSearcher::result)) {
    std::ranges::move(part.matches, std::back_inserter(all.matches));
    all.line_truncated |= part.line_truncated;
  }
  std::ranges::stable_sort(all.matches, {}, [](const GrepMatch& match) {
    return std::tie(match.path, match.line_number);
  });
  if (all.matches.size() > limit) all.matches.resize(limit);
  return all;
}

}  // namespace brask
