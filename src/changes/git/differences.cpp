/*
 * Turns the panel's JSON options into git commands and reads their output back, as plain text or
 * as records with a path and a status. Both comparisons go through run_diff(), so the same options
 * pick the same two sides for the text and for the list of files. A list that involves the working
 * tree takes a second run, which sifts the first. The content of a single file comes from "git
 * show" instead.
 */
#include "changes/git/differences.h"

#include <set>

#include "base/containers/add_once.h"
#include "base/git/hide_no_texts.h"
#include "base/git/raw_change.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/json/record_code.h"
#include "base/json/texts_in.h"
#include "base/text/fill_in.h"
#include "changes/git/git_actions.h"

namespace brask {

template struct RecordCode<GitChangedFile>;

namespace {

std::optional<std::string> operand(const Json& options, const char* name) {
  auto text = trimmed_text(options[name]);
  if (text) check_operand(*text);
  return text;
}

// With source and target it compares these two. A single one, where source goes before target and
// target before commit, is compared with the working tree, or with the index when "staged" is set.
std::string run_diff(const PanelGit& git, const char* failure, const Json& options,
                     std::vector<std::string> form, std::vector<std::string> paths = {}) {
  std::vector<std::string> arguments = plain_diff(std::move(form));
  if (first_boolean(options, {"reviewSafe", "review_safe"}) == true) {
    arguments.emplace_back("--find-renames");
    arguments[0] = kWholeDiff;
    // Git runs the alias through a shell, with the rest of the arguments behind it. The command
    // name has to be replaced before the insertion, which moves it from index 0 to 2.
    const std::string alias = fill_in("alias.{}=!{}git diff", kWholeDiff, kHideNoTexts);
    arguments.insert(arguments.begin(), {"-c", alias});
  }
  if (options["staged"].boolean() == true) arguments.emplace_back("--cached");
  const auto commit = operand(options, "commit");
  const auto source = operand(options, "source"), target = operand(options, "target");
  const bool is_about_commits = source || target || commit;
  if (source && target) {
    arguments.push_back(git.branch_first(*source) + ".." + git.branch_first(*target));
  } else if (const auto& one = source ? source : target ? target : commit) {
    arguments.push_back(git.branch_first(*one));
  }
  // So that git takes no revision for a file.
  if (paths.empty()) arguments.emplace_back("--");
  return git.text(failure, std::move(arguments),
                  {.fetches = is_about_commits, .paths = std::move(paths)});
}

// The place in kLetters is the enum's value, so both must keep one order: "R100" gives 3, renamed.
// Letters not listed, such as the U of a conflict, and an empty text give unknown.
GitChangedFileStatus status_of(std::string_view letter) {
  constexpr std::string_view kLetters = "AMDRC";
  const std::size_t place = letter.empty() ? kLetters.npos : kLetters.find(letter[0]);
  return place == kLetters.npos ? GitChangedFileStatus::unknown
                                : static_cast<GitChangedFileStatus>(place);
}

}  // namespace

Json diff_text(const PanelGit& git, const Json& params) {
  const Json& options = git_options(params);
  std::vector<std::string> paths = texts_in(options["files"]);
  if (auto path = deciding_path(options, {"filePath", "file_path"})) {
    add_once(paths, *std::move(path));
  }
  std::vector<std::string> form;
  if (options["stat"].boolean() == true) form.emplace_back("--stat");
  return run_diff(git, "Failed to get Git diff", options, std::move(form), std::move(paths));
}

std::vector<GitChangedFile> changed_files(const PanelGit& git, const Json& params) {
  constexpr const char* kFailure = "Failed to get changed Git files";
  const Json& options = git_options(params);
  const std::string output = run_diff(git, kFailure, options, {"--raw", "-z"});
  std::vector<GitChangedFile> files;
  for (const RawChange& it : raw_changes(output)) {
    // Of a conflict git says first that there is one, and then what differs.
    if (!files.empty() && files.back().path == it.path &&
        files.back().status == GitChangedFileStatus::unknown) {
      // So U and then M for "a" leave one entry, modified.
      files.pop_back();
    }
    GitChangedFile& file =
        files.emplace_back(std::string(it.path), std::nullopt, status_of(it.how));
    if (!it.moved_from.empty()) file.old_path = it.moved_from;
  }
  // With only one of the two, the working tree still takes part, and the list has to be sifted.
  const bool is_of_commits = trimmed_text(options["source"]) && trimmed_text(options["target"]);
  if (files.empty() || is_of_commits || options["staged"].boolean() == true) return files;
  // Some may only have been touched.
  const std::string listed = run_diff(git, kFailure, options, {kListChanged, "--no-renames", "-z"});
  const auto records = split_changed(listed);
  // The set holds only views, so `listed` and `records` must outlive it.
  const std::set<std::string_view> changed(records.begin(), records.end());
  std::erase_if(files, [&](const GitChangedFile& it) { return !changed.contains(it.path); });
  return files;
}

Json file_content(const PanelGit& git, const Json& params) {
  std::string path = required_path(params, {"filePath", "file_path"});
  // After the colon git takes "./a" from the current directory, but "a" from the top of the
  // repository.
  if (path.starts_with("./")) path.erase(0, 2);
  const std::string commit = operand(params, "commit").value_or("HEAD");
  return git.text("Failed to get file content", {"show", git.branch_first(commit) + ":" + path},
                  {.fetches = true});
}

}  // namespace brask
