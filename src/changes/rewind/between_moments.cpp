/*
 * Compares the checkpoints of one workspace and tells what has changed between any two. The
 * constructor indexes the records and omissions of each moment by path, as views and pointers into
 * the moments. differences() has git compare the trees of two moments, leaves out files that
 * either says nothing of, and stores the answer under that pair. moves() then matches what has
 * gone with what has come in such an answer.
 */
#include "changes/rewind/between_moments.h"

#include <algorithm>
#include <filesystem>

#include "base/files/change_time.h"
#include "base/git/raw_change.h"
#include "changes/checkpoints/on_disk.h"

namespace brask {

namespace fs = std::filesystem;

BetweenMoments::BetweenMoments(const RetiredWork& work) : work_(work) {
  for (const CheckpointSnapshot& moment : work_.moments) {
    Told& it = told_.emplace_back();
    for (const CheckpointOmission& omission : moment.omissions) {
      it.left_out.insert(omission.path);
      // What isn't a link may be a folder, so "build" is kept as "build/" too. leaves_out() finds
      // the files below it by that form.
      if (!omission.is_link()) it.left_out.insert(omission.path + "/");
    }
    for (const CheckpointFileRecord& file : moment.files) it.files.emplace(file.path, &file);
  }
}

const CheckpointFileRecord* BetweenMoments::record(std::size_t moment,
                                                   const std::string& path) const {
  const auto& files = told_[moment].files;
  const auto file = files.find(path);
  return file == files.end() ? nullptr : file->second;
}

bool BetweenMoments::leaves_out(std::size_t moment, const std::string& path) const {
  const FilePaths& paths = told_[moment].left_out;
  if (paths.empty() || record(moment, path)) return false;
  // For the last moment the workspace itself can still be asked: a file that isn't there wasn't
  // skipped, it's missing.
  if (moment == last() && !is_there_itself(work_.workspace, path)) return false;
  // Tries each folder above the file and then the file: for "a/b/c.txt" that's "a/", "a/b/" and
  // "a/b/c.txt".
  for (std::size_t end = 0; end != path.npos;) {
    end = path.find('/', end + 1);
    if (paths.contains(path.substr(0, end == path.npos ? end : end + 1))) return true;
  }
  return false;
}

const Differences& BetweenMoments::differences(std::size_t at, std::size_t next) {
  const auto [found, is_new] = differences_.try_emplace({at, next});
  Differences& known = found->second;
  if (!is_new) return known;
  if (!trees_) {
    std::vector<const CheckpointSnapshot*> all;
    for (const CheckpointSnapshot& it : work_.moments) all.push_back(&it);
    trees_.emplace(work_.workspace, all);
  }
  // What others have committed may have come and gone between the two.
  const CheckpointSnapshot &before = work_.moments[at], &after = work_.moments[next];
  for (const CheckpointFileRecord& file : after.files) {
    if (file.deleted && before.git_head != after.git_head && work_.brought.contains(file.path) &&
        !record(at, file.path)) {
      // "?" is no id of git's, so moves() takes this neither for a file that has come nor for the
      // source of one. If git finds a difference for the path below, that replaces it.
      known.emplace(file.path, MomentChange{.before = "?"});
    }
  }
  const std::string &from = trees_->ids()[at], &to = trees_->ids()[next];
  if (from == to) return known;
  const std::string text =
      trees_->git({"diff-tree", "-r", "-z", "--raw", "--no-abbrev", "--no-renames", "--no-ext-diff",
                   "--end-of-options", from, to, "--"});
  for (const RawChange& it : raw_changes(text)) {
    MomentChange change{std::string(it.before()), std::string(it.after())};
    // The later mode wins: from 120000 to 100644 gives "120000", but from 120000 to 160000 gives
    // "160000".
    for (const std::string_view mode : {it.old_mode, it.mode}) {
      if (mode != "100644" && mode != "100755" && mode != RawChange::kNone) {
        change.odd_mode = mode;
      }
    }
    const std::string path(it.path);
    if (leaves_out(at, path) || leaves_out(next, path)) continue;
    if (next > at + 1 && !leaves_out(at + 1, path)) continue;
    known.insert_or_assign(path, std::move(change));
  }
  return known;
}

std::vector<FileMove> BetweenMoments::moves(std::size_t at) {
  std::vector<FileMove> moves;
  std::multimap<std::string_view, std::string_view> gone;  // by their texts
  const Differences& all = differences(at, at + 1);
  for (const auto& [path, change] : all) {
    if (change.after.empty()) gone.emplace(change.before, path);
  }
  for (const auto& [path, change] : all) {
    if (!change.before.empty()) continue;
    const auto [first, end] = gone.equal_range(change.after);
    auto old = std::find_if(first, end, [&](const auto& it) {
      return fs::path(it.second).filename() == fs::path(path).filename();
    });
    // Without a matching name, only a sole candidate is taken. If a/x and b/y have gone with one
    // text, c/y takes b/y, which leaves a/x as the only one for c/z.
    if (old == end && std::distance(first, end) == 1) old = first;
    if (old == end) continue;
    moves.emplace_back(old->second, path);
    gone.erase(old);
  }
  return moves;
}

std::optional<std::uint64_t> BetweenMoments::changed_at(const std::string& path,
                                                        std::size_t moment) const {
  const CheckpointFileRecord* const file = record(moment, path);
  if (file && file->changed_at_ms > 0) return file->changed_at_ms;
  const std::uint64_t now = change_time(work_.workspace / path);
  // The file on disk can only speak for that moment if it hasn't changed since, give or take a
  // clock tick.
  if (now == 0 || now > time(moment) + kClockTick) return std::nullopt;
  return now;
}

}  // namespace brask
