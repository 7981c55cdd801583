/*
 * Tells what a commit would take up, as a list of files with their counts of lines and as a text
 * of diffs for a model. Both go by what is staged, and turn to the other changes when nothing is.
 * For the text, the changed names are fetched first and sorted into files to show and files to
 * name only; git is then asked for the diffs of the former. In the end the text is cut to its
 * limit and masked.
 */
#include "changes/commits/commit_changes.h"

#include <algorithm>
#include <filesystem>
#include <map>

#include "base/git/git_error.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/git/status_entry.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/first_bytes.h"
#include "base/text/line_diff.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/providers/mask_secrets.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

// Shows no text of files that are too large to be told to a model anyway.
std::vector<std::string> short_diff(std::vector<std::string> arguments) {
  arguments = plain_diff(std::move(arguments));
  // git takes "-c" only in front of its command, so this goes to the beginning after plain_diff
  // has done its part.
  arguments.insert(arguments.begin(), {"-c", "core.bigFileThreshold=1m"});
  return arguments;
}

// Of what is staged, or of all the rest. Nothing when git fails.
std::string diff(const std::string& repository, bool staged, std::vector<std::string> arguments,
                 std::vector<std::string> paths = {}) {
  if (staged) arguments.emplace_back("--cached");
  try {
    return git_bytes(repository, std::move(arguments), {.paths = std::move(paths)});
  } catch (const GitError&) {
    return "";
  }
}

// What of some changed files goes to a model.
struct Shareable {
  std::vector<std::string> shown;
  std::string names;  // of the others, a line each
};
Shareable shareable(const std::filesystem::path& top, std::string_view names,
                    const PermissionPort::FileTest& kept) {
  constexpr std::size_t kMost = 1000;  // the rest would be cut
  Shareable all;
  for (const std::string_view name : split_records(names)) {
    const std::filesystem::path file(name);
    if (looks_secret(file) || (kept && kept(top / file))) {
      all.names.append(name) += " has changed, and isn't shown\n";
    } else if (all.shown.size() < kMost) {
      // The limit is for shown files only: those that are held back are named however many there
      // are.
      all.shown.emplace_back(name);
    }
  }
  return all;
}

std::string shared_diff(const std::string& top, bool staged, const PermissionPort::FileTest& kept) {
  // Without renames a moved file is listed by its old name and by its new one, and each is tested
  // by itself.
  const auto changed = diff(top, staged, plain_diff({"--name-only", "--no-renames", "-z"}));
  const auto [shown, names] = shareable(top, changed, kept);
  // An empty list must not reach git: without paths it would show the diff of all files, also of
  // those held back.
  return (shown.empty() ? "" : diff(top, staged, short_diff({"--unified=2"}), shown)) + names;
}

// Files that git doesn't know yet, as it shows added ones; a little more than `most` bytes of them.
std::string new_files(const std::string& repository, std::size_t most,
                      const PermissionPort::FileTest& kept) {
  std::string text;
  try {
    const auto [shown, names] = shareable(
        repository, git_bytes(repository, {"ls-files", "-z", "--others", "--exclude-standard"}),
        kept);
    // Taken over before the loop, so the names are still given when a later call of git throws.
    text = names;
    for (const std::string& name : shown) {
      // With --no-index git ends with 1 when the files differ, which is what is expected here. So
      // the text is taken whatever the status.
      text += run_git(repository, short_diff({"--no-index", "--", "/dev/null", name})).text;
      if (text.size() > most) break;
    }
  } catch (const std::exception&) {
    // What there is will do.
  }
  return text;
}

// "3\t1\tpath\0", or "3\t1\t\0old\0new\0" for a rename. Files without lines have "-".
void count_lines(std::string_view output, std::map<std::string, LineCounts, std::less<>>& counts) {
  while (!output.empty()) {
    std::string_view path = take_until('\0', output);
    const std::string_view added = take_until('\t', path), removed = take_until('\t', path);
    // In a rename the first part ends after the second tab. The old name is then skipped, and the
    // counts go to the new one.
    if (path.empty()) {
      take_until('\0', output);
      path = take_until('\0', output);
    }
    LineCounts& lines = counts[std::string(path)];
    // The "-" of a file without lines is no number and counts as 0.
    lines.additions += parse_number<std::uint64_t>(added).value_or(0);
    lines.deletions += parse_number<std::uint64_t>(removed).value_or(0);
  }
}

FileChangeType change_type(std::string_view letters) {
  const auto has = [&](char letter) { return letters.find(letter) != letters.npos; };
  // The order decides when there are two letters: "RM" is a rename, "AD" a deletion, and "AM" an
  // added file.
  if (has('R')) return FileChangeType::renamed;
  if (has('D')) return FileChangeType::deleted;
  return has('A') || letters == "??" ? FileChangeType::added : FileChangeType::modified;
}

}  // namespace

std::vector<StagedChange> commit_changes(const std::string& repository) {
  const Output status = or_say("Failed to invoke git status", [&] {
    return run_git(repository, {"status", "--porcelain", "-z"});
  });
  if (!status.status.success()) throw Failure("git status failed: " + git_complaint(status));
  const auto entries = status_entries(status.text);
  // The first letter tells of the index, the second of the files.
  const auto is_staged = [](const GitStatusEntry& it) {
    return it.letters.find_first_of(" ?") != 0;
  };
  const bool is_chosen = std::ranges::any_of(entries, is_staged);
  std::map<std::string, LineCounts, std::less<>> counts;
  const auto numbers = plain_diff({"--numstat", "-z"});
  count_lines(diff(repository, is_chosen, numbers), counts);
  std::vector<StagedChange> changes;
  for (const GitStatusEntry& entry : entries) {
    const auto& [letters, path] = entry;
    if (is_chosen && !is_staged(entry)) continue;
    // Files that git doesn't know yet are missing in the diff, and get counts of 0 here.
    const LineCounts& lines = counts[std::string(path)];
    // The extension comes with its dot: "A.PNG" gives "png", while "Makefile" and ".env" have none
    // and become "file".
    std::string extension = to_lower(std::filesystem::path(path).extension().string());
    changes.push_back({.path = to_utf8(path),
                       .change_type = change_type(is_chosen ? letters.substr(0, 1) : letters),
                       .additions = lines.additions,
                       .deletions = lines.deletions,
                       .file_type = extension.size() > 1 ? to_utf8(extension.substr(1)) : "file"});
  }
  return changes;
}

std::string diff_for_commit(const std::string& repository, const PermissionPort::FileTest& kept) {
  constexpr std::size_t kMostBytes = 20'000;
  const auto tree = git_around(repository);
  if (!tree) return "";
  // git names changed files from the top of the tree, so the diffs of these names are asked for
  // there.
  const std::string top = tree->top;
  std::string text = to_utf8(shared_diff(top, true, kept));
  if (is_blank(text)) text = to_utf8(shared_diff(top, false, kept));
  // ls-files lists only what is below the folder it runs in, with paths from there, so this one
  // gets `repository` and not the top.
  if (is_blank(text)) text = to_utf8(new_files(repository, kMostBytes, kept));
  if (text.size() > kMostBytes) {
    // The size is that of the whole text, as it is read before the shorter one takes its place:
    // 50000 bytes leave the first 20000 and a note of 50000.
    text = std::string(first_bytes(text, kMostBytes)) + "\n... [diff truncated, " +
           std::to_string(text.size()) + " total bytes]";
  }
  return mask_secrets(text, {});  // which may also stand where no name tells of them
}

}  // namespace brask
