#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "base/files/change_time.h"
#include "base/git/commits_made.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/review/staged.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Those that aren't as the index has them.
FilePaths changed_files(const fs::path& top) {
  const std::string names =
      git_bytes(top, {"ls-files", "-z", "--modified", "--others", "--exclude-standard"});
  const auto paths = split_records(names);
  return {paths.begin(), paths.end()};
}

// What the index had of a file before those whose doing goes.
struct Before {
  std::string entry;                           // as Index::of() tells it
  const CheckpointFileRecord* file = nullptr;  // as it was then, unless that was as committed
  bool is_file_lost = false;                   // it was as committed right after that
  bool is_first = false;                       // nobody else has staged it since the first moment
  bool is_unclear = false;                     // what is there now others may have staged as well
};

struct Past {
  const Index& index;
  const std::vector<CheckpointSnapshot>& moments;
  const std::vector<Stager>& stagers;
  const fs::path top = without_links(index.top), objects = git_directories(index.top)->shared;
  // What each moment has of files; null where one was left out.
  std::vector<std::map<std::string_view, const CheckpointFileRecord*>> seen = {};
  std::map<std::string_view, int> texts = {};  // in how many files of the index each is
  std::set<std::string> paths = {};            // of all that was ever staged

  void look() {
    for (const CheckpointSnapshot& moment : moments) {
      auto& files = seen.emplace_back();
      for (const CheckpointFileRecord& it : moment.files) {
        files.emplace(it.path, &it);
        if (!it.in_index().empty()) paths.insert(it.path);
      }
      for (const CheckpointOmission& it : moment.omissions) files.emplace(it.path, nullptr);
    }
    for (const auto& [path, entry] : index.staged) {
      ++texts[id_of(entry)];
      paths.insert(path);
    }
  }

  // When others have staged it last, if anything tells: git notes when somebody needs a text, and
  // they may have named the file.
  std::uint64_t staged_by_others_at(const std::string& path, const std::string& now) const {
    std::uint64_t last = 0;
    if (has_text(now) && texts.at(id_of(now)) == 1) {
      last = change_time(object_file(objects, std::string(id_of(now))));
    }
    const fs::path place = top / path;
    const bool is_theirs = std::ranges::any_of(stagers, [&](const Stager& it) {
      return it.goes && it.when.on(place, last, last) && it.goes(path);
    });
    if (is_theirs) last = 0;
    for (const Stager& it : stagers) {
      if (!it.goes && it.when.folder == place) last = std::max(last, it.when.end);
    }
    return last;
  }

  // Goes back from moment to moment as long as nobody else has staged the file.
  Before before(const std::string& path) const {
    const std::string now = index.of(path);
    Before then{now};
    std::optional<std::uint64_t> others_at;
    std::size_t next = moments.size();  // the index had that by then
    for (std::size_t at = next; at-- > 0;) {
      const auto known = seen[at].find(path);
      const auto* const file = known == seen[at].end() ? nullptr : known->second;
      if (known != seen[at].end() && !file) continue;
      std::string earlier = file ? file->in_index() : "";
      if (earlier != then.entry) {
        if (!others_at) others_at = staged_by_others_at(path, now);
        if (*others_at > moments[at].whole_until()) return then;
        const bool is_last = next == moments.size();
        const std::uint64_t begin = moments[at].captured_at_ms + kClockTick + 1;
        const std::uint64_t end =
            is_last ? now_ms() : moments[next].captured_at_ms - kClockTick - 1;
        bool is_theirs = false, is_others = false;
        for (const Stager& it : stagers) {
          if (!it.when.on(top / path, begin, end)) continue;
          (it.goes && it.goes(path) ? is_theirs : is_others) = true;
        }
        then.is_unclear |= is_theirs && is_others && then.entry == now && !now.empty();
        if (!is_theirs || is_others) return then;
        then.entry = std::move(earlier);
        then.file = file;
        then.is_file_lost = !is_last && !seen[next].contains(path);
      }
      next = at;
    }
    then.is_first = next == 0;
    return then;
  }
};

// The project's git may have forgotten these texts. What it still has would seem to be staged now.
void give_back_texts(const Past& past, const std::string& store, const Staged& wanted) {
  std::vector<std::string> ids;
  for (const auto& [path, entry] : wanted) {
    if (has_text(entry)) ids.emplace_back(id_of(entry));
  }
  std::erase_if(ids, [&](const auto& id) { return is_there(object_file(past.objects, id)); });
  if (ids.empty()) return;
  std::string stream;
  const Blobs texts(store, ids);
  for (const auto& text : texts.texts()) {
    if (text) add_data(stream += "blob\n", *text);
  }
  git_in(past.index.top, {"fast-import", "--quiet", "--done"},
         {.changes = true, .input = stream + "done\n"});
}

}  // namespace

StagedThen staged_then(const Index& index, const std::vector<CheckpointSnapshot>& moments,
                       const std::vector<Stager>& stagers, EditsOfFiles& edits) {
  StagedThen then;
  if (moments.empty() || moments.front().index_of() != index.top) return then;
  Past past{index, moments, stagers};
  past.look();
  const CheckpointSnapshot& first = moments.front();
  // Git takes the second one for the only parent of the first, so it tells of all in between.
  const std::string since = first.git_head ? index.head + " " + *first.git_head + "\n" : "";
  std::optional<FilePaths> committed, changed;
  for (const std::string& path : past.paths) {
    const std::string now = index.of(path);
    Before before = past.before(path);
    if (before.is_unclear) then.unclear.insert(path);
    const auto gone = edits.find(path);
    if (before.is_first && gone != edits.end()) gone->second.clear();
    if (before.entry == now) continue;
    if (now == Index::kConflict && gone == edits.end()) continue;  // isn't settled
    if (now.empty()) {
      if (!committed) committed = files_in_commits(index.top, since);
      if (committed->contains(path)) continue;  // no commit goes back
      if (!changed) changed = changed_files(index.top);
      // What the file hasn't got any more is put away since, as by "git stash".
      const bool has_it =
          has_text(before.entry)
              ? changed->contains(path) && (!before.is_file_lost || gone != edits.end())
              : !before.file->deleted || !is_there(past.top / path);
      if (!has_it && before.is_file_lost) then.lost.insert(path);
      if (!has_it) continue;
    }
    then.files.emplace(path, std::move(before.entry));
  }
  if (first.store) give_back_texts(past, *first.store, then.files);
  return then;
}

}  // namespace brask
