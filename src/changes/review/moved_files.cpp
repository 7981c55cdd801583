/*
 * Finds where files have gone that no longer stand at their paths. find_lost() walks the tree and
 * first takes a file with the same identity, whatever is in it now. For the rest it compares young
 * enough files by content: equal texts first, then shared words. Checkpoints and the current
 * commit rule out files that stood beside the lost one, and the log tells which lost ones a commit
 * has removed. A candidate leaves the list once it's matched, so it can't stand for two lost
 * files.
 */
#include "changes/review/moved_files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <functional>
#include <limits>
#include <system_error>

#include "base/files/change_time.h"
#include "base/git/ignored.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/review/staged.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// An empty `text` means that there is nothing to recognise: no file, a link, or a folder, which
// has its time alone.
struct Identity {
  std::string text;
  std::uint64_t born_ms = 0;  // or when it was written last, where the disk doesn't tell
  std::uint64_t size = 0;     // many files are alike that have nothing in them
};

Identity look_at(const fs::path& place) {
  struct statx file;
  if (::statx(AT_FDCWD, place.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME,
              &file) != 0 ||
      (!S_ISREG(file.stx_mode) && !S_ISDIR(file.stx_mode))) {
    return {};
  }
  const bool tells = (file.stx_mask & STATX_BTIME) != 0;
  const auto& born = tells ? file.stx_btime : file.stx_ctime;
  const std::uint64_t born_ms =
      static_cast<std::uint64_t>(born.tv_sec) * 1000 + born.tv_nsec / 1'000'000;
  if (S_ISDIR(file.stx_mode)) return {.born_ms = born_ms};
  // The change time that stands in for a missing birth time stays out of the text. A rename may
  // alter it, and the file would no longer be recognised.
  std::string text = std::to_string(file.stx_ino);
  // Another file may get the number of one that is gone.
  if (tells) text += "-" + std::to_string(born.tv_sec) + "." + std::to_string(born.tv_nsec);
  return {std::move(text), born_ms, file.stx_size};
}

// Each word counts once, as a hash: "a = a + b" gives two. Spaces and punctuation don't count, so
// a new layout changes nothing.
std::set<std::size_t> words_of(std::string_view text) {
  const auto is_in_word = [](char c) {
    // Bytes above 127 belong to words, which keeps letters of several bytes in UTF-8 whole.
    return is_letter_or_digit(c) || c == '_' || (c & 0x80) != 0;
  };
  std::set<std::size_t> words;
  for (auto at = text.begin(); at != text.end();) {
    const auto begin = std::find_if(at, text.end(), is_in_word);
    at = std::find_if_not(begin, text.end(), is_in_word);
    if (begin != at) words.insert(std::hash<std::string_view>()({begin, at}));
  }
  return words;
}

// `now` and `words` are filled by likeness() when it first needs them, and serve for the other
// lost files after that.
struct NewFile {
  fs::path place;
  std::uint64_t born_ms;
  std::uint64_t size;
  std::optional<FileState> now = {};  // once somebody has looked
  std::set<std::size_t> words = {};
};

// How much of a lost file is in a new one, by words: a formatter leaves no line as it was. Whoever
// goes on with a file may add a lot; only its name tells that from another one. 0 when it's too
// little.
double likeness(const fs::path& place, const FileState& left, const std::set<std::size_t>& words,
                NewFile& it, bool by_words) {
  const bool has_name = it.place.filename() == place.filename();
  // When nobody knows the lost content, the candidate's own size is used, so that the checks of
  // size rule nothing out.
  const std::uint64_t size = left.content ? left.content->size() : it.size;
  if (!by_words && it.size != size) return 0;
  // Under another name a file may have between half and twice the size: for 100 bytes, 50 to 200.
  // This comes before the file is read.
  if (!has_name && (it.size > 2 * size || size > 2 * it.size)) return 0;
  if (!it.now) {
    it.now = look(it.place);
    it.words = words_of(it.now->content.value_or(""));
  }
  // The same text under the same name beats the same text under another one.
  if (!by_words) return !has_same_content(*it.now, left) ? 0 : has_name ? 2 : 1;
  // Without words there is nothing to compare, and the share below could be zero by zero.
  if (words.empty()) return 0;
  const auto shared = static_cast<double>(
      std::ranges::count_if(words, [&](std::size_t word) { return it.words.contains(word); }));
  // Say the lost file had 10 words, the new one has 30, and they share 8. Under the same name that
  // is 8 of 10, which is enough. Under another name it's 8 of 30, which isn't.
  const double share =
      shared /
      static_cast<double>(has_name ? words.size() : std::max(words.size(), it.words.size()));
  return share > (has_name ? 0.5 : 0.75) ? share : 0;
}

// Those of a working tree. The oldest is what is committed now.
std::vector<CheckpointSnapshot> moments_of(const fs::path& top,
                                           std::vector<CheckpointSnapshot> moments) {
  std::erase_if(moments, [&](const CheckpointSnapshot& it) {
    return !same_workspace_path(it.workspace_path, top);
  });
  attempt<std::system_error>("changes", "Git can't tell what is committed", [&] {
    // Time 0 puts it before all checkpoints, so the list stays in order.
    if (const auto head = current_commit(top)) {
      moments.insert(moments.begin(),
                     {.workspace_path = top, .checkpoint_commit = head, .captured_at_ms = 0});
    }
  });
  return moments;
}

// Files that commits have made or removed since that moment, and whether they are gone by the last.
std::map<fs::path, bool> removed_by_commits(const fs::path& top, std::uint64_t since_ms) {
  const std::string since = "--since=@" + std::to_string(since_ms / 1000);
  const Output log = run_git(top, {"log", "-z", since, "--no-renames", "--diff-filter=AD",
                                   "--name-status", "--format=", "HEAD", "--"});
  std::map<fs::path, bool> removed;
  // With -z, status and path take turns, each ended by a zero byte. The first entry for a path
  // stays: a file that was removed and then added again shows up as added first and counts as not
  // removed.
  for (std::string_view rest = log.text; !rest.empty();) {
    const bool is_removed = take_until('\0', rest) == "D";
    removed.emplace(top / take_until('\0', rest), is_removed);  // the youngest comes first
  }
  return removed;
}

}  // namespace

std::string file_identity(const fs::path& place) { return look_at(place).text; }
std::uint64_t born_at(const fs::path& place) { return look_at(place).born_ms; }

FoundFiles find_lost(const fs::path& root, std::map<fs::path, LostFile> lost,
                     const std::set<fs::path>& made, std::vector<CheckpointSnapshot> moments) {
  FoundFiles all;
  std::map<std::string, fs::path> known;
  std::uint64_t earliest = std::numeric_limits<std::uint64_t>::max();
  for (const auto& [place, file] : lost) {
    // An empty identity must not get in here, as links have an empty one too and would pass for
    // the lost file.
    if (!file.identity.empty()) known.emplace(file.identity, place);
    // The earliest time of all decides who is a candidate at all. Each lost file is held against
    // its own time later.
    earliest = std::min(earliest, file.seen_at_ms);
  }
  std::vector<NewFile> since;
  std::error_code error;
  for (fs::recursive_directory_iterator
           it(root, fs::directory_options::skip_permission_denied, error),
       end;
       !lost.empty() && !error && it != end; it.increment(error)) {
    // An error of its own, so that one file that vanishes during the walk doesn't end it.
    std::error_code gone;
    if (fs::is_directory(it->symlink_status(gone))) {
      // The root's own ".git" doesn't stop the walk, since it begins with what is inside the root.
      // Further down, a ".git" of either kind, file or folder, marks another checkout.
      const bool is_gits = it->path().filename() == ".git" || fs::exists(it->path() / ".git", gone);
      if (is_gits) it.disable_recursion_pending();
      continue;
    }
    const Identity file = look_at(it->path());
    if (const auto same = known.find(file.text); same != known.end()) {
      all.moved.emplace(same->second, it->path());
      lost.erase(same->second);
    } else if (file.born_ms + kClockTick >= earliest && file.size > 0 &&
               !made.contains(it->path())) {
      since.push_back({it->path(), file.born_ms, file.size});
    }
  }
  if (lost.empty()) return all;
  std::set<std::string, std::less<>> names;
  for (const NewFile& it : since) names.insert(it.place.lexically_relative(root));
  const auto ignored = ignored_among(root, names);  // such as what a program has made of the file
  // When git can't tell what is ignored, all candidates stay.
  std::erase_if(since, [&](const NewFile& it) {
    return ignored && ignored->contains(it.place.lexically_relative(root).native());
  });
  std::set<fs::path> places;
  for (const auto& [place, file] : lost) places.insert(place);
  moments = moments_of(root, std::move(moments));
  std::map<fs::path, bool> removed;
  if (!moments.empty()) removed = removed_by_commits(root, earliest);
  // The user may have committed a like one beside it before he removed it.
  for (const fs::path& place : places) names.insert(place.lexically_relative(root));
  const FilePaths committed =
      moments.empty() ? FilePaths() : files_among(moments.front(), std::move(names));
  // `names` has held both the candidates and the lost places, so one query answers for either.
  const auto is_committed = [&](const fs::path& place) {
    return committed.contains(place.lexically_relative(root).native());
  };
  const auto seen = last_seen(root, moments, std::move(places));
  for (const auto& [place, file] : lost) {
    const auto last = seen.find(place);
    const bool is_seen = last != seen.end();
    FileState left;
    if (file.edits && !file.edits->empty()) left = file.edits->back().after;
    // A checkpoint later than the last edit knows better what the file held in the end, so its
    // state replaces the one after the edits.
    if (is_seen && last->second.moment > file.seen_at_ms) {
      left = all.last[place] = last->second.state;
    }
    const auto words = words_of(left.content.value_or(""));
    auto found = since.end();
    double most = 0;
    const auto look_for = [&](bool by_words) {
      for (auto it = since.begin(); it != since.end(); ++it) {
        if (it->born_ms + kClockTick < file.seen_at_ms) continue;
        if (is_seen && last->second.had(it->place)) continue;
        // Two files that are both in the current commit stood side by side, so neither is the
        // other one moved.
        if (is_committed(place) && is_committed(it->place)) continue;
        const double like = likeness(place, left, words, *it, by_words);
        // The order matters: a likeness above `most` is above 0, so likeness() has read the file
        // and `now` is set. Of equals the first one stays. A file that clearly has none of the
        // edits is out, however alike.
        if (like <= most || (file.edits && has_any(*it->now, *file.edits) == false)) continue;
        most = like;
        found = it;
      }
    };
    look_for(false);  // the very same text, which takes less time
    if (found == since.end()) look_for(true);
    if (found == since.end()) {
      // Asked after the search has failed, so a rename that was committed counts as moved, not as
      // removed.
      if (removed[place]) all.removed.insert(place);
      continue;
    }
    all.moved.emplace(place, found->place);
    // Has to come after the place is read, as erasing moves the elements that `found` points to.
    since.erase(found);
  }
  return all;
}

}  // namespace brask
