#include "changes/review/moved_files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <limits>
#include <system_error>
#include <vector>

#include "base/text/letters.h"
#include "changes/review/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

struct Identity {
  std::string text;
  std::uint64_t born_ms = 0;  // or when it was written last, where the disk doesn't tell
  std::uint64_t size = 0;     // many files are alike that have nothing in them
};

Identity look_at(const fs::path& place) {
  struct statx file;
  if (::statx(AT_FDCWD, place.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME,
              &file) != 0 ||
      !S_ISREG(file.stx_mode)) {
    return {};
  }
  const bool tells = (file.stx_mask & STATX_BTIME) != 0;
  const auto& born = tells ? file.stx_btime : file.stx_ctime;
  std::string text = std::to_string(file.stx_ino);
  // Another file may get the number of one that is gone.
  if (tells) text += "-" + std::to_string(born.tv_sec) + "." + std::to_string(born.tv_nsec);
  return {std::move(text),
          static_cast<std::uint64_t>(born.tv_sec) * 1000 + born.tv_nsec / 1'000'000, file.stx_size};
}

struct NewFile {
  fs::path place;
  std::uint64_t born_ms;
  std::uint64_t size;
};

std::set<std::string_view> words_of(std::string_view text) {
  const auto is_in_word = [](char c) {
    return is_letter_or_digit(c) || c == '_' || (c & 0x80) != 0;
  };
  std::set<std::string_view> words;
  for (auto at = text.begin(); at != text.end();) {
    const auto begin = std::find_if(at, text.end(), is_in_word);
    at = std::find_if_not(begin, text.end(), is_in_word);
    if (begin != at) words.emplace(begin, at);
  }
  return words;
}

// Many files may have the same name, such as "index.js". Whoever goes on with one may add a lot,
// and a formatter leaves no line as it was.
bool has_most_words(const std::string& now, const std::string& old) {
  const auto words = words_of(old), present = words_of(now);
  const auto shared = std::ranges::count_if(
      words, [&](const std::string_view word) { return present.contains(word); });
  return 2 * static_cast<std::size_t>(shared) > words.size();
}

}  // namespace

std::string file_identity(const fs::path& place) { return look_at(place).text; }

std::map<fs::path, fs::path> find_moved(const fs::path& root, std::map<fs::path, LostFile> lost,
                                        const std::set<fs::path>& made) {
  std::map<fs::path, fs::path> moved;
  std::map<std::string, fs::path> known;
  std::uint64_t earliest = std::numeric_limits<std::uint64_t>::max();
  for (const auto& [place, file] : lost) {
    if (!file.last.identity.empty()) known.emplace(file.last.identity, place);
    earliest = std::min(earliest, file.last.ended_at_ms);
  }
  std::vector<NewFile> since;
  std::error_code error;
  for (fs::recursive_directory_iterator
           it(root, fs::directory_options::skip_permission_denied, error),
       end;
       !lost.empty() && !error && it != end; it.increment(error)) {
    std::error_code gone;
    if (fs::is_directory(it->symlink_status(gone))) {
      const bool is_gits = it->path().filename() == ".git" || fs::exists(it->path() / ".git", gone);
      if (is_gits) it.disable_recursion_pending();
      continue;
    }
    const Identity file = look_at(it->path());
    if (const auto same = known.find(file.text); same != known.end()) {
      moved.emplace(same->second, it->path());
      lost.erase(same->second);
    } else if (file.born_ms + kClockTick >= earliest && file.size > 0 &&
               !made.contains(it->path())) {
      since.push_back({it->path(), file.born_ms, file.size});
    }
  }
  for (const auto& [place, file] : lost) {
    const auto is_it = [&](const NewFile& it) {
      if (it.born_ms + kClockTick < file.last.ended_at_ms) return false;
      const bool has_name = it.place.filename() == place.filename();
      const auto& left = file.left.content;
      const bool may_be_same =
          it.place.extension() == place.extension() && (!left || left->size() == it.size);
      if (!has_name && !may_be_same) return false;
      const FileState now = look(it.place);
      const bool is_same = has_same_content(now, file.left);
      return (is_same ||
              (has_name && left && now.content && has_most_words(*now.content, *left))) &&
             file.may_have_edits(now);
    };
    const auto found = std::ranges::find_if(since, is_it);
    if (found == since.end()) continue;
    moved.emplace(place, found->place);
    since.erase(found);
  }
  return moved;
}

}  // namespace brask
