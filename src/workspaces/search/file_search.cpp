/*
 * Searches a workspace for names or for lines of text. Both searches check the root and then let a
 * `Walk` visit the files in a fixed order; names are matched during the visit, while contents go
 * in shares to several reader tasks. Every file keeps its place in the walk, so the hits come out
 * in that order whichever reader is first. Finding more than the limit ends a search early and
 * marks it as cut off. The streamed and the answered form share this code but differ in what they
 * skip and how they cut lines.
 */
#include "workspaces/search/file_search.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <system_error>
#include <tuple>
#include <utility>

#include "base/async/cancel.h"
#include "base/async/channel.h"
#include "base/async/descriptor.h"
#include "base/async/guarded.h"
#include "base/async/parallel.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/failure.h"
#include "base/files/directory_tree.h"
#include "base/text/ascii.h"
#include "base/text/composed.h"
#include "base/text/utf8.h"
#include "search/files/document.h"
#include "search/files/ignore_rules.h"
#include "search/files/repository_files.h"
#include "search/workspace/commit_files.h"
#include "settings/storage_roots.h"
#include "workspaces/files/directory_listing.h"
#include "workspaces/files/without_text.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// 2,097,152 bytes. The readers' buffers have this size too, so `text_of` must not read more than
// that, the beginning of a larger file included.
constexpr std::uint64_t kLargestFile = 2 << 20;

// The two kinds of search don't agree on everything.
bool is_skipped(std::string_view directory, SearchForm form) {
  // "dist" and "build" are open to an answered search and closed to a streamed one. Other
  // directories filled by tools are closed to both.
  const bool is_output = directory == "dist" || directory == "build";
  return is_filled_by_tools(directory) && (form == SearchForm::streamed || !is_output);
}

bool has_binary_extension(const std::string& name, SearchForm form) {
  // "Photo.PNG" becomes "png": lower case, and without the dot that `extension` leaves in front.
  std::string extension = to_lower(fs::path(name).extension().native());
  if (!extension.empty()) extension.erase(0, 1);
  // Of documents the user hears that they weren't searched.
  return (is_binary_extension(extension) && extension != "pdf") ||
         (form == SearchForm::answered && extension == "lockb");
}

struct Directory;

// `directory` is set only for what the walk will go into, so it stays empty for files and links.
struct FoundFile {
  std::string path;  // no fs::path, which takes ten times the memory
  ListedEntry entry;
  bool is_ignored = false;  // by git
  std::shared_ptr<Directory> directory = {};
};

// Passes from `announce` to whoever takes it first, who fills `entries` and then sets `is_listed`.
// The entries may not be touched by others before that. It is shared because both the channel and
// the walk hold it.
struct Directory {
  std::string path;
  std::optional<search::IgnoreRules> around;  // of the one it is in; none where all is ignored
  std::atomic<bool> is_taken = false;         // by who lists it
  Watched<bool> is_listed = {};
  std::vector<FoundFile> entries = {};
};

// All files below a directory in the order of a search. Several tasks list what comes next.
class Walk {
 public:
  // Hits keep the path as it was given, while the ignore rules get the real one, as the root may
  // lie behind a link. `canonical` throws for a missing root, so `check_root` comes first.
  explicit Walk(const FileSearch& search)
      : search_(search), root_(search.root.native()), real_root_(fs::canonical(search.root)) {
    for (const std::string& below : own_directories_below(search.root)) {
      own_.push_back(path_in(root_, below));
    }
  }

  // Visits everything, until it is told to stop or `visit` gives false. What git ignores comes
  // last, such as the packages of a virtual environment. Links are never followed.
  void run(const std::atomic<bool>& stop, const std::function<bool(FoundFile&)>& visit) {
    TaskGroup<> ahead;  // they end with it
    // Counts from 1 because the calling task lists directories too. With one processor there are
    // no helpers, and the walk does everything itself.
    for (std::size_t at = 1; at < processor_count(); ++at) {
      ahead.spawn([&] {
        while (const auto next = next_.take()) list(**next);
      });
    }
    std::vector<std::shared_ptr<Directory>> directories = {
        announce(root_, search::IgnoreRules::around(real_root_))};
    std::vector<FoundFile> ignored;
    // `directories` is a stack whose back comes next. When it is empty, what was put off as
    // ignored is visited in one go, and the directories among it fill the stack again.
    while (!stop && !(directories.empty() && ignored.empty())) {
      throw_if_cancelled();
      std::vector<FoundFile> entries;
      if (directories.empty()) {
        entries.swap(ignored);
        // Without rules nothing below can count as ignored, so it isn't put off a second time.
        for (FoundFile& found : entries) find_directory(found, std::nullopt);
      } else {
        const auto directory = std::move(directories.back());
        directories.pop_back();
        // Returns at once when a helper has begun with this directory. The wait below then lasts
        // until that helper is done.
        list(*directory);
        wait_for(directory->is_listed.until(true));
        entries = std::move(directory->entries);
      }
      const auto next = static_cast<std::ptrdiff_t>(directories.size());
      for (FoundFile& found : entries) {
        // The mark is cleared as the entry is put off, so it is visited when it comes up again.
        if (std::exchange(found.is_ignored, false)) {
          ignored.push_back(std::move(found));
          continue;
        }
        if (found.directory) directories.push_back(std::move(found.directory));
        if (stop || !visit(found)) return;
      }
      // Subdirectories a, b, c were added in this order, and the back is taken first, so they are
      // turned round to c, b, a. Only those of this directory are, and the ones waiting below them
      // keep their places.
      std::reverse(directories.begin() + next, directories.end());
    }
  }

 private:
  // Offers the directory to the helpers and also gives it to the walk, which can list it itself if
  // no helper has come to it yet.
  std::shared_ptr<Directory> announce(const std::string& path,
                                      std::optional<search::IgnoreRules> around) {
    auto directory = std::make_shared<Directory>(path, std::move(around));
    next_.send(directory);
    return directory;
  }
  void find_directory(FoundFile& found, const std::optional<search::IgnoreRules>& rules) {
    if (found.entry.is_directory && !found.entry.is_link) {
      found.directory = announce(found.path, rules);
    }
  }

  // Does nothing where somebody else has begun.
  void list(Directory& directory) {
    // The exchange is atomic, so exactly one task gets past this line.
    if (directory.is_taken.exchange(true)) return;
    // Sets the mark on every way out, an exception included. Otherwise the walk would wait for
    // this directory forever.
    const struct End {
      Directory& directory;
      ~End() { directory.is_listed.set(true); }
    } end{directory};
    // Swaps the front of the path: with the root "/link" that leads to "/data/app", "/link/src"
    // becomes "/data/app/src".
    const auto real = [&](const std::string& path) {
      return real_root_ + path.substr(root_.size());
    };
    std::vector<ListedEntry> all;
    // A directory that can't be listed counts as empty, and the search goes on.
    try {
      all = DirectoryListing::read(directory.path).entries;
    } catch (const Failure&) {  // it can't be listed
    }
    const auto has = [&](std::string_view name) {
      return std::ranges::find(all, name, &ListedEntry::name) != all.end();
    };
    std::optional<search::IgnoreRules> rules;
    if (directory.around) {
      rules = directory.around->enter(real(directory.path),
                                      {.git = has(".git"), .gitignore = has(".gitignore")});
    }
    for (ListedEntry& entry : all) {
      // An answered search does show links as entries, though it doesn't go into them either.
      if (entry.is_link && search_.form == SearchForm::streamed) continue;
      std::string path = path_in(directory.path, entry.name);
      // Directories of tools are known by name anywhere, our own only by their full path.
      if (entry.is_directory &&
          (is_skipped(entry.name, search_.form) || std::ranges::count(own_, path) > 0)) {
        continue;
      }
      // Has to be worked out before the path and the entry are moved away below.
      const bool is_ignored =
          rules && rules->git_ignores(real(path), entry.is_directory).value_or(false);
      directory.entries.push_back({std::move(path), std::move(entry), is_ignored});
    }
    // Entries with the same folded name are ordered by the name itself, so the order doesn't
    // depend on how the system lists them.
    std::ranges::sort(directory.entries, [](const FoundFile& a, const FoundFile& b) {
      return std::tie(a.entry.folded, a.entry.name) < std::tie(b.entry.folded, b.entry.name);
    });
    // Done after sorting, so that helpers get the directories in the order in which the walk will
    // want them. Ignored ones aren't announced yet, as the search may well end before their turn.
    for (FoundFile& found : directory.entries) {
      if (!found.is_ignored) find_directory(found, rules);
    }
  }

  const FileSearch& search_;
  const std::string root_, real_root_;
  std::vector<std::string> own_;  // our own directories there
  Channel<std::shared_ptr<Directory>> next_;
};

// Only an answered search tells a missing root from one that isn't a directory. The streamed one
// gives the second message for both.
void check_root(const FileSearch& search) {
  std::error_code error;
  const fs::file_status status = fs::status(search.root, error);
  if (search.form == SearchForm::answered && !fs::exists(status)) {
    throw Failure("Search root does not exist: '" + search.root.string() + "'");
  }
  if (!fs::is_directory(status)) {
    throw Failure("Search root is not a directory: '" + search.root.string() + "'");
  }
}

LineHit line_hit(std::uint64_t number, std::string_view line, SearchMatcher::Match match,
                 SearchForm form) {
  const std::string_view before = line.substr(0, match.start);
  const std::string_view inside = line.substr(match.start, match.end - match.start);
  const std::string_view after = line.substr(match.end);
  const auto text = [](std::string_view part) { return std::string(part); };
  // Each part is cut by itself here, and the match is kept whole however long it is.
  if (form == SearchForm::streamed) {
    return {number, text(first_characters(line, 250)), text(last_characters(before, 26)),
            text(inside), text(first_characters(after, 120))};
  }
  // Here the three parts share 250 characters. With 40 before the match, the last 23 and the dots
  // make 26, which leaves 224; a match of 10 leaves 214 for what follows. `before` has at most 26,
  // so `room` can't fall below 0.
  const bool is_long = count_characters(before) > 26;
  LineHit hit{.number = number,
              .text = text(first_characters(line, 500)),
              .before = is_long ? "..." + text(last_characters(before, 23)) : text(before)};
  std::size_t room = 250 - count_characters(hit.before);
  hit.inside = first_characters(inside, room);
  room -= count_characters(hit.inside);
  hit.after = first_characters(after, room);
  return hit;
}

// There are three outcomes: a text to search, a text passed over that the user hears of, and
// neither for what is dropped in silence.
struct FileText {
  std::optional<std::string_view> searched;  // nothing for what isn't
  bool is_passed_over = false;               // though it is a text
};

// Reads into `buffer`, which has room for the largest.
FileText text_of(const std::string& path, SearchForm form, char* buffer) {
  // Opening a named pipe would block until somebody writes to it.
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  // Asks the open file and not the path, so the kind and the size belong to what is read below.
  if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
  const auto size = static_cast<std::uint64_t>(status.st_size);
  // A streamed search goes on with an empty text, which then counts as read.
  if (size == 0 && form == SearchForm::answered) return {};
  // Of a file that is too large, only enough is read to tell whether it is a text.
  const std::uint64_t wanted = size > kLargestFile ? search::kBeginning : size;
  std::size_t length = 0;
  // A read may give less than was asked for. 0 means that the file ended sooner than its size
  // said.
  while (length < wanted) {
    const ssize_t count = ::read(file.get(), buffer + length, wanted - length);
    if (count < 0) return {};
    if (count == 0) break;
    length += static_cast<std::size_t>(count);
  }
  const std::string_view text(buffer, length);
  const bool is_document = search::is_document(path, text);
  // Documents don't count as binary, whatever their bytes look like, so that they are reported as
  // passed over.
  const bool is_binary = search::form_of(text) == search::FileForm::binary && !is_document;
  const bool has_zero = form == SearchForm::answered && text.find('\0') != text.npos;
  if (size > kLargestFile || has_zero || is_document || !is_utf8(text))
    return {.is_passed_over = !is_binary};
  // The view points into `buffer` and holds only until the next file is read into it.
  return {.searched = text};
}

std::vector<LineHit> matching_lines(const FileSearch& search, const SearchMatcher& matcher,
                                    std::string_view text, const std::atomic<bool>& stop) {
  std::vector<LineHit> hits;
  const bool streamed = search.form == SearchForm::streamed;
  std::size_t start = 0, end = 0;
  // Goes on to one hit more than the limit, since that one shows that there are too many. A line
  // gives one hit, however often it matches.
  for (std::uint64_t number = 1; !stop && hits.size() <= search.limit; start = end + 1, ++number) {
    // Only one of the two forms has an empty line behind the last line end.
    if (start == text.size() && (streamed || text.empty())) break;
    const std::size_t candidate = matcher.find_candidate(text, start);
    if (candidate == text.npos) break;
    const std::string_view passed = text.substr(start, candidate - start);
    // Jumps over lines without a candidate but still counts them. In "a\nb\ncat" with the
    // candidate at 4, two line feeds are passed: the number goes from 1 to 3, and `start` moves to
    // 4, the beginning of "cat".
    number += static_cast<std::uint64_t>(std::ranges::count(passed, '\n'));
    start += passed.rfind('\n') + 1;  // by 0 when it is on this line

    end = text.find('\n', start);
    std::string_view line = text.substr(start, end - start);
    if (streamed && end != text.npos && line.ends_with('\r')) line.remove_suffix(1);
    while (!streamed && line.ends_with('\r')) line.remove_suffix(1);
    // A candidate is only a possible place. Whether the line matches is decided here, without its
    // line end.
    if (const auto match = matcher.find(line)) {
      hits.push_back(line_hit(number, line, *match, search.form));
    }
    // Without this, `end + 1` would wrap to 0 and the search would start over.
    if (end == text.npos) break;
  }
  return hits;
}

// Files on their way from who finds them to those who look into them.
class Contents {
 public:
  Contents(const FileSearch& search, const std::atomic<bool>& stop)
      : search_(search),
        matcher_(composed(search.pattern), search.rules),
        is_for_ascii_(std::ranges::all_of(search.pattern, [](char c) { return c >= 0; })),
        stop_(stop) {}

  // Only the walk calls this, so `next_` needs no lock. Sending 32 files at a time spares the
  // readers a trip to the channel for each.
  void add(std::string path) {
    constexpr std::size_t kShare = 32;
    next_.files.push_back(std::move(path));
    if (next_.files.size() == kShare) send();
  }
  // Sends what is left, even if that is nothing, and closes the channel. Readers that wait for a
  // share would otherwise never finish.
  void end() {
    send();
    shares_.close();
  }
  // Exactly as many lines as the limit isn't enough: the result would be complete and not cut off.
  bool has_enough() const { return lines_ > search_.limit; }

  // Files are taken in their order and looked at to the end. So whatever is among the first hits
  // has been found when there are enough.
  void look_into_files() {
    // Each reader has one buffer for all its files, left uninitialised because only the part that
    // was read is looked at.
    const auto buffer = std::make_unique_for_overwrite<char[]>(kLargestFile);
    while (!has_enough()) {
      const auto share = shares_.take();
      if (!share) return;
      for (std::size_t at = 0; at < share->files.size() && !stop_; ++at) {
        throw_if_cancelled();
        const std::string& path = share->files[at];
        const auto [text, is_passed_over] = text_of(path, search_.form, buffer.get());
        if (is_passed_over) passed_over_.lock()->emplace(share->first + at, path);
        if (!text) continue;
        ++read_;
        // The pattern was composed, so the text has to be too, or the same accented letter could
        // be written in two ways and not match. With a pattern of ASCII alone the text is searched
        // as it stands.
        auto lines = is_for_ascii_ ? matching_lines(search_, matcher_, *text, stop_)
                                   : matching_lines(search_, matcher_, composed(*text), stop_);
        if (lines.empty()) continue;
        lines_ += lines.size();
        const std::string_view name = std::string_view(path).substr(path.rfind('/') + 1);
        found_.lock()->emplace(share->first + at,
                               FileHit{to_utf8(path), to_utf8(name), false, std::move(lines)});
      }
    }
  }

  // To be called once, after the readers have ended, as it moves the results out. With a limit of
  // 5 and files of 3 and 4 lines, the second keeps 2, and the 7 lines found mark the result as cut
  // off.
  FileHits hits() {
    FileHits hits{.is_cut_off = has_enough(), .files_read = read_};
    std::size_t left = search_.limit;
    for (const auto found = found_.lock(); auto& [place, file] : *found) {
      if (left == 0) break;
      if (file.lines.size() > left) file.lines.resize(left);
      left -= file.lines.size();
      hits.files.push_back(std::move(file));
    }
    const auto passed_over = passed_over_.lock();
    hits.passed_over = passed_over->size();
    // The first by its place in the walk, not the one that a reader came upon first.
    if (!passed_over->empty()) hits.first_passed_over = to_utf8(passed_over->begin()->second);
    return hits;
  }

 private:
  struct Share {
    std::size_t first = 0;  // the place of the first among all
    std::vector<std::string> files;
  };
  void send() {
    // The next share starts where this one ends: after files 0 to 31 it begins at 32.
    const std::size_t end = next_.first + next_.files.size();
    shares_.send(std::exchange(next_, {.first = end, .files = {}}));
  }

  const FileSearch& search_;
  const SearchMatcher matcher_;
  const bool is_for_ascii_;
  const std::atomic<bool>& stop_;
  Share next_;
  Channel<Share> shares_;
  // Raised by the readers and, for `lines_`, also read by the walk while they run.
  std::atomic<std::size_t> lines_ = 0, read_ = 0;
  Guarded<std::map<std::size_t, FileHit>> found_;
  Guarded<std::map<std::size_t, std::string>> passed_over_;
};

}  // namespace

FileHits search_names(const FileSearch& search, const std::atomic<bool>& stop) {
  check_root(search);
  FileHits hits;
  if (search.pattern.empty()) return hits;
  const SearchMatcher matcher(composed(search.pattern), search.rules);
  // A plain pattern with a slash is compared with the path below the root, so "src/ma" finds
  // "src/main.cpp". In a regular expression a slash doesn't have this effect.
  const bool by_path = !search.rules.is_regex && search.pattern.find('/') != std::string::npos;
  // Adding an empty part puts a slash at the end, so for the root "/w" the first 3 characters of
  // "/w/src/main.cpp" are cut off.
  const std::size_t root = (search.root / "").native().size();
  Walk(search).run(stop, [&](FoundFile& found) {
    const std::string& path = found.path;
    const ListedEntry& entry = found.entry;
    if (entry.is_directory && !search.with_directories) return true;
    std::string name = to_utf8(entry.name);
    const std::string wanted = by_path ? to_utf8(std::string_view(path).substr(root)) : name;
    if (!matcher.find(composed(wanted))) return true;
    // Checked before adding, so it takes one match beyond the limit to cut the list off. With a
    // limit of 2 and just two matches it stays complete.
    hits.is_cut_off = hits.files.size() == search.limit;
    if (hits.is_cut_off) return false;
    hits.files.push_back({to_utf8(path), std::move(name), entry.is_directory, {}});
    return true;
  });
  return hits;
}

FileHits search_contents(const FileSearch& search, const std::atomic<bool>& stop) {
  check_root(search);
  if (search.pattern.empty()) return {};
  // Declared before the readers, which refer to it, so that it outlives them.
  Contents contents(search, stop);
  TaskGroup<> readers;
  for (std::size_t at = 0; at < processor_count(); ++at) {
    readers.spawn([&] { contents.look_into_files(); });
  }
  Walk(search).run(stop, [&](FoundFile& found) {
    // Names are sorted out here, before a reader has to open the file.
    const bool is_wanted =
        !found.entry.is_directory && !has_binary_extension(found.entry.name, search.form);
    if (is_wanted) contents.add(std::move(found.path));
    return !contents.has_enough();
  });
  // Has to come before the wait, since open shares keep the readers waiting. The hits are complete
  // only when the last reader is done.
  contents.end();
  while (!readers.empty()) wait_for(readers.next()).join();
  return contents.hits();
}

}  // namespace brask
