#include "changes/checkpoints/moved_files.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <system_error>
#include <utility>

#include "base/git/git_index.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

struct Identity {
  std::string text;
  std::uint64_t born_ms = 0;  // or when it was written last, where the disk doesn't tell
};

Identity identify(const fs::path& place) {
  const Facts file = look_at(place);
  if (!S_ISREG(file.stx_mode) && !S_ISDIR(file.stx_mode)) return {};
  const bool tells = (file.stx_mask & STATX_BTIME) != 0;
  const auto& born = tells ? file.stx_btime : file.stx_ctime;
  const std::uint64_t born_ms =
      static_cast<std::uint64_t>(born.tv_sec) * 1000 + born.tv_nsec / 1'000'000;
  if (S_ISDIR(file.stx_mode)) return {.born_ms = born_ms};
  std::string text = std::to_string(file.stx_ino);
  // Another file may get the number of one that is gone.
  if (tells) text += "-" + std::to_string(born.tv_sec) + "." + std::to_string(born.tv_nsec);
  return {std::move(text), born_ms};
}

}  // namespace

std::string file_identity(const fs::path& place) { return identify(place).text; }
std::uint64_t born_at(const fs::path& place) { return identify(place).born_ms; }

std::map<fs::path, fs::path> find_moved(const fs::path& root,
                                        const std::map<std::string, fs::path>& known,
                                        std::uint64_t since_ms) {
  std::map<fs::path, fs::path> moved;
  if (known.empty() || known.rbegin()->first.empty()) return moved;  // nobody knows any
  std::error_code error;
  for (fs::recursive_directory_iterator
           it(root, fs::directory_options::skip_permission_denied, error),
       end;
       !error && it != end; it.increment(error)) {
    std::error_code gone;
    if (!fs::is_directory(it->symlink_status(gone))) {
      const std::string identity = file_identity(it->path());
      const auto same = known.find(identity);
      if (same != known.end() && !identity.empty()) moved.emplace(same->second, it->path());
    } else if (it->path().filename() == ".git" || fs::exists(it->path() / ".git", gone)) {
      it.disable_recursion_pending();
    }
  }
  if (moved.size() == known.size()) return moved;
  // Who has saved one since has mostly put another file in its place. But git may have moved it, as
  // by a pull. Its log knows only seconds, and that one may have come right then.
  const Output told = run_git(
      root,
      {"diff", "--cached", "--raw", "--find-renames", "--diff-filter=R", "--relative", "-z",
       "HEAD@{" + std::to_string(std::max<std::uint64_t>(since_ms / 1000, 1) - 1) + "}", "--"});
  const auto places = std::views::values(known);
  const std::set<fs::path> lost(places.begin(), places.end());
  for (const RawChange& it : raw_changes(told.text)) {
    const fs::path old = root / it.moved_from, now = root / it.path;
    if (lost.contains(old) && !fs::exists(old, error) && fs::exists(now, error)) {
      moved.emplace(old, now);
    }
  }
  return moved;
}

}  // namespace brask
