/*
 * Reads the stash from the log that git keeps for it, and puts lost entries back by writing that
 * log and its reference directly. Entries stay plain lines of the log, and are told apart by their
 * commits alone. Reading takes no lock; the stash is changed through write_reference(), which
 * holds a lock file while its callback reads the log anew. spare_parked() instead copies entries
 * into the log of another reference, so that git keeps their commits after they are dropped.
 */
#include "base/git/parked.h"

#include <algorithm>
#include <fstream>
#include <set>
#include <system_error>

#include "base/async/wait.h"
#include "base/failure.h"
#include "base/files/change_time.h"
#include "base/files/own_place.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/git/linked_tree.h"
#include "base/git/log_entry.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// A tree that is set apart has a line there that names no commit.
bool is_parked(const std::string& entry) {
  return parked_commit(entry).find_first_not_of('0') != std::string::npos;
}

// Where git looks for the stash and other references of a working tree.
std::optional<fs::path> references_of(const fs::path& directory) {
  std::error_code error;
  const auto git = fs::exists(directory, error) ? git_around(directory) : std::nullopt;
  return git ? std::optional(settings_directory(git->own)) : std::nullopt;
}

// Without damaged lines, which git passes over as well.
Parked entries_of(const std::optional<std::string>& log) {
  const auto lines = split_lines(log ? *log : std::string_view());
  Parked entries(lines.begin(), lines.end());
  std::erase_if(entries, [](const std::string& it) { return LogEntry(it).time.empty(); });
  return entries;
}

// Has somebody add to the log of the stash, and git find the newest entry of that.
void add_to_log(const fs::path& directory, const std::function<void(Parked&)>& add) {
  const auto at = references_of(directory);
  if (!at) throw Failure("There is no Git repository in " + directory.string());
  const fs::path log = *at / "logs/refs/stash", stash = *at / "refs/stash";
  fs::create_directories(log.parent_path());
  std::optional<std::string> before;
  bool is_written = false;
  // Runs under the lock, so nobody who respects that changes the log between reading and replacing
  // it. `add` has to leave at least one entry, for front() and back() below.
  const auto write = [&]() -> std::optional<std::string> {
    before = read_file(log);
    Parked all = entries_of(before);
    add(all);
    // Each line gets the commit of the line above as its first field, and the first line gets
    // zeros of the same length. With B put between A and C, the lines begin "0 A", "A B" and "B
    // C".
    std::string text, commit(parked_commit(all.front()).size(), '0');
    for (const std::string& it : all) {
      text.append(commit).append(it.substr(it.find(' '))) += '\n';
      commit = parked_commit(it);
    }
    replace_file(log, text);
    is_written = true;
    // Where the newest line names no commit, the reference stays as it is.
    return is_parked(all.back()) ? std::optional(commit) : std::nullopt;
  };
  try {
    // These are 21 tries with 20 pauses of 50 ms, about a second. A try that finds the lock taken
    // hasn't called `write`, so waiting doesn't run `add` twice.
    for (int tries = 20; !write_reference(stash, write); --tries) {
      if (tries == 0) throw Failure("Git is at work on the stash of " + directory.string());
      sleep_for(std::chrono::milliseconds(50));
    }
  } catch (const std::system_error&) {
    // The log had the last room on the disk, and the reference has none.
    if (is_written && before) replace_file(log, *before);
    if (is_written && !before) fs::remove(log);
    throw;
  }
}

// The same entry of the log as if it had been parked at that time.
std::string at_time(std::string_view entry, std::int64_t seconds) {
  // LogEntry gives a view into `entry`, so the distance between the pointers is where the time
  // begins.
  const std::string_view time = LogEntry(entry).time;
  if (time.empty()) return std::string(entry);
  return std::string(entry).replace(time.data() - entry.data(), time.size(),
                                    std::to_string(seconds));
}

// Git keeps what is in the log of a reference. "git gc" takes whatever that leads to for a commit,
// and calls others damaged when it's their tree. This commit is the same for all, and so old that
// it stands at the end of each list.
void lead_to_commit(const fs::path& directory, const std::string& reference) {
  const std::string text = "Brask keeps what was parked by git stash";
  // --force lets the new commit, which has no parent, take the place of what the reference named.
  // With --done git fails on input that ends before "done".
  git_bytes(directory, {"fast-import", "--quiet", "--force", "--done"},
            {.changes = true,
             .input = "commit " + reference + "\ncommitter Brask <> 0 +0000\ndata " +
                      std::to_string(text.size()) + "\n" + text + "\ndone\n"});
}

}  // namespace

std::string parked_commit(std::string_view entry) { return std::string(LogEntry(entry).commit); }

Parked parked_in(const fs::path& directory) {
  const auto at = references_of(directory);
  return at ? parked_by(*at / "logs/refs/stash") : Parked();
}

Parked parked_by(const fs::path& log) {
  Parked all = entries_of(readable_file(log));
  std::erase_if(all, std::not_fn(is_parked));
  for (std::string& it : all) it = to_utf8(it);  // as records can have it
  return all;
}

void find_newest_parked(const fs::path& shared) {
  // Asked first without the lock, to see whether there is anything to do, and then under it, as
  // the log may have changed since.
  const auto newest = [&] {
    const Parked parked = parked_by(shared / "logs/refs/stash");
    return parked.empty() ? std::nullopt : std::optional(parked_commit(parked.back()));
  };
  const auto last = newest();
  std::string known(trim(readable_file(shared / "refs/stash").value_or("")));
  // Git may have packed the reference, which then has no file of its own, so git is asked before
  // it counts as missing.
  if (last && known.empty()) {
    known = trim(run_git(shared, {"rev-parse", "--verify", "--quiet", "refs/stash"}).text);
  }
  if (!last || known == *last) return;
  write_reference(own_place(shared, "refs/stash"), newest);
}

Parked parked_now(const Parked& entries) {
  Parked all;
  for (const std::string& it : entries) all.push_back(at_time(it, unix_seconds()));
  return all;
}

std::uint64_t parked_at(const fs::path& directory) {
  const auto at = references_of(directory);
  if (!at) return 0;
  // Git removes the log with the last entry.
  const std::uint64_t changed = change_time(*at / "logs/refs/stash");
  // Removing a file changes the time of its directory, so that tells when the log went.
  return changed > 0 ? changed : change_time(*at / "logs/refs");
}

Parked without_parked(Parked all, const Parked& others) {
  std::set<std::string> commits;
  for (const std::string& it : others) commits.insert(parked_commit(it));
  std::erase_if(all, [&](const std::string& it) { return commits.contains(parked_commit(it)); });
  return all;
}

void spare_parked(const fs::path& directory, const std::string& reference) {
  const auto at = references_of(directory);
  const Parked parked = parked_in(directory);
  // This also covers a directory without a repository, so `at` has a value below.
  if (parked.empty()) return;
  const fs::path log = *at / "logs" / reference;
  const Parked fresh = without_parked(parked, entries_of(readable_file(log)));
  if (fresh.empty()) return;
  lead_to_commit(directory, reference);
  std::string lines;
  for (const std::string& it : fresh) lines += it + "\n";
  fs::create_directories(log.parent_path());
  std::ofstream file(log, std::ios::app);
  if (!(file << lasting(lines) << std::flush)) throw Failure("Can't write " + log.string());
}

void mend_spared(const fs::path& directory) {
  const auto at = references_of(directory);
  if (!at || !fs::exists(*at / "logs/refs/brask")) return;
  attempt("git", "\"git gc\" may complain in " + directory.string(), [&] {
    const std::string all = git_bytes(
        directory,
        {"for-each-ref", "--format=%(objecttype) %(refname)", "refs/brask/checkpoints/*/parked"});
    for (std::string_view line : split_lines(all)) {
      // take_until() has left the name of the reference in `line`. References that name a commit
      // are left alone.
      if (take_until(' ', line) == "tree") lead_to_commit(directory, std::string(line));
    }
  });
}

Parked park_again(const fs::path& directory, const Parked& entries) {
  Parked gone = without_parked(entries, parked_in(directory));
  if (gone.empty()) return {};
  std::string names;
  for (const std::string& it : gone) names += parked_commit(it) + "\n";
  const std::string known = git_bytes(directory, {"cat-file", "--batch-check"}, {.input = names});
  // Git answers "{id} commit {size}" for a commit that it has and "{id} missing" for one that it
  // has pruned, which can't be parked again.
  std::erase_if(gone, [&](const std::string& it) {
    return known.find(parked_commit(it) + " commit ") == known.npos;
  });
  if (gone.empty()) return {};
  Parked added;
  add_to_log(directory, [&](Parked& all) {
    for (const std::string& it : gone) {
      // Somebody may have parked it since the look above, which had no lock.
      if (std::ranges::count(all, parked_commit(it), parked_commit) > 0) continue;
      // Each begins with the commit below it.
      auto place = std::ranges::find(all, LogEntry(it).before, parked_commit);
      // With A and C in the log, an entry that begins with A goes between them. Where the commit
      // below isn't there or is all zeros, it goes before the first entry of the same time or
      // later, else to the end. Entries put in here count for those that follow, so a cleared
      // stash comes back in order.
      place =
          place != all.end() && is_parked(*place)
              ? place + 1
              : std::ranges::find_if(all, [&](const std::string& other) {
                  return is_parked(other) && LogEntry(other).seconds() >= LogEntry(it).seconds();
                });
      all.insert(place, it);
      added.push_back(it);
    }
  });
  return added;
}

bool write_reference(const fs::path& file,
                     const std::function<std::optional<std::string>()>& find_commit) {
  const fs::path lock = file.native() + ".lock";
  if (!create_file(lock, "")) return false;
  try {
    if (const std::optional<std::string> commit = find_commit()) {
      replace_file(lock, *commit + "\n");
      // The rename puts the commit in place and gives up the lock in one step, so readers find the
      // old commit or the new one, not half of it.
      fs::rename(lock, file);
      return true;
    }
  } catch (...) {
    fs::remove(lock);
    throw;
  }
  // No commit was given, so the reference stays. The lock was held all the same, and the answer is
  // still true.
  fs::remove(lock);
  return true;
}

std::string lasting(const std::string& entries) {
  constexpr std::int64_t kFarAway = 4102444800;
  std::string all;
  for (const std::string_view line : split_lines(entries)) all += at_time(line, kFarAway) + "\n";
  return all;
}

}  // namespace brask
