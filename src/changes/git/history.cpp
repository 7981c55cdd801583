/*
 * Turns the plain output of git for-each-ref and git log into JSON. Branches come as lines with
 * tabs and get their base in a second pass, once the list is complete. Commits go through
 * read_log, which cuts the output at zero bytes into records of strings that list_commits reads by
 * position. So the order of the formats and the order of reading have to change together.
 */
#include "changes/git/history.h"

#include <algorithm>
#include <array>

#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/git/status.h"

namespace brask {

namespace {

// The beginnings count with their slash, the main names only as a whole: "fix/login" is "hotfix",
// while "fixture" and "main-old" are "other".
std::string_view branch_type(std::string_view name) {
  constexpr std::array<std::pair<std::string_view, std::string_view>, 11> kTypes = {
      {{"feature/", "feature"},
       {"feat/", "feature"},
       {"hotfix/", "hotfix"},
       {"fix/", "hotfix"},
       {"release/", "release"},
       {"rel/", "release"},
       {"bugfix/", "bugfix"},
       {"bug/", "bugfix"},
       {"chore/", "chore"},
       {"docs/", "docs"},
       {"test/", "test"}}};
  for (const auto& [beginning, type] : kTypes) {
    if (name.starts_with(beginning)) return type;
  }
  constexpr std::array kMain = {"main", "master", "develop", "development"};
  return std::ranges::find(kMain, name) == kMain.end() ? "other" : "main";
}

Json unless_empty(std::string_view text) { return text.empty() ? Json() : Json(text); }

// The base is the first local candidate in the list; further candidates get no base and are no
// children. Of develop, main and topic, develop becomes the base and topic its only child, while
// main keeps its null.
void relate(JsonArray& branches) {
  const auto is_base = [](const Json& branch) {
    const auto name = branch["name"].text();
    return branch["remote"] == false && (name == "main" || name == "master" || name == "develop");
  };
  const auto base = std::ranges::find_if(branches, is_base);
  if (base == branches.end()) return;
  JsonArray children;
  for (Json& branch : branches) {
    if (branch["remote"] == true || is_base(branch)) continue;
    branch.set("base_branch", (*base)["name"]);
    children.push_back(branch["name"]);
  }
  if (!children.empty()) base->set("child_branches", std::move(children));
}

// " 2 files changed, 1 insertion(+), 3 deletions(-)"; merges have nothing of that.
void read_counts(std::string_view text, Json& commit) {
  if (is_blank(text)) return;
  // Git leaves out a part that would be zero, so "1 file changed, 2 insertions(+)" must still give
  // 0 deletions.
  commit.set("additions", 0);
  commit.set("deletions", 0);
  while (!text.empty()) {
    std::string_view part = trim(take_until(',', text));
    // Takes the number off the part: "3 deletions(-)" becomes 3 and "deletions(-)". Comparing
    // beginnings then covers singular and plural.
    const auto count = parse_number<std::int32_t>(take_until(' ', part));
    if (part.starts_with("file")) commit.set("files_changed", count);
    if (part.starts_with("insertion")) commit.set("additions", count);
    if (part.starts_with("deletion")) commit.set("deletions", count);
  }
}

}  // namespace

JsonArray list_branches(const PanelGit& git, bool with_remote, bool related) {
  std::vector<std::string> arguments = {
      "for-each-ref",
      "--format=%(HEAD)%09%(refname)%09%(refname:lstrip=2)%09%(upstream:short)%09"
      "%(upstream:track,nobracket)%09%(objectname)%09%(committerdate:iso-strict)",
      "refs/heads"};
  if (with_remote) arguments.emplace_back("refs/remotes");
  // The fields below are views into this text, so it has to outlive the loop.
  const std::string output = git.text("Failed to get Git branches", std::move(arguments));
  JsonArray branches;
  for (std::string_view line : split_lines(output)) {
    std::array<std::string_view, 7> fields;
    // Git allows no control characters in the names of refs, so no tab in a name can shift the
    // fields.
    for (auto& field : fields) field = take_until('\t', line);
    const auto [current, reference, name, upstream, distance, commit, date] = fields;
    // Another name for the main branch of a remote.
    if (reference.ends_with("/HEAD")) continue;
    const auto [ahead, behind] = read_distance(distance);
    Json& branch =
        branches.emplace_back(Json::Members{{"name", name},
                                            {"current", current == "*"},
                                            {"remote", reference.starts_with("refs/remotes/")},
                                            {"upstream", unless_empty(upstream)},
                                            {"ahead", ahead},
                                            {"behind", behind},
                                            {"last_commit", unless_empty(commit)},
                                            {"last_commit_date", unless_empty(date)},
                                            {"last_activity_at", unless_empty(date)},
                                            {"branch_type", branch_type(name)}});
    // The application has room for more than git tells.
    for (const char* unknown : {"base_branch", "child_branches", "merged_branches", "has_conflicts",
                                "can_merge", "is_stale", "merge_status", "stats", "created_at",
                                "tags", "description", "linked_issues"}) {
      branch.set(unknown, nullptr);
    }
  }
  // Runs last, as it needs the whole list and replaces nulls set in the loop.
  if (related) relate(branches);
  return branches;
}

JsonArray list_commits(const PanelGit& git, const CommitFilter& filter) {
  // Git takes a negative count for no limit, so it becomes 0, which gives no commits.
  std::vector<std::string> arguments = {"--max-count=" +
                                        std::to_string(std::max<std::int64_t>(filter.most, 0))};
  if (filter.skip > 0) arguments.push_back("--skip=" + std::to_string(filter.skip));
  arguments.insert(arguments.end(), filter.options.begin(), filter.options.end());
  if (filter.revision) arguments.push_back(git.resolve_commit(*filter.revision));
  // Has to stay the last argument, since the second try below replaces it by position.
  arguments.emplace_back(filter.count_changes ? "--shortstat" : "--no-patch");
  const auto read = [&] {
    return read_log(git, "Failed to get Git commits", {"%H", "%h", "%an", "%ae", "%ci", "%P", "%s"},
                    arguments);
  };
  std::vector<std::vector<std::string>> records;
  try {
    records = read();
  } catch (const Failure&) {
    if (!filter.count_changes) throw;
    // To count, git needs the files of all these commits, which a partial clone lacks.
    arguments.back() = "--no-patch";
    // If the cause was another one, this try fails too and the failure reaches the caller.
    // Otherwise the commits come with null counts.
    records = read();
  }
  JsonArray commits;
  for (const auto& fields : records) {
    const auto parents = split_words(fields[5]);
    Json& commit =
        commits.emplace_back(Json::Members{{"hash", fields[0]},
                                           {"short_hash", fields[1]},
                                           {"author", fields[2]},
                                           {"author_email", fields[3]},
                                           {"date", fields[4]},
                                           {"parents", JsonArray(parents.begin(), parents.end())},
                                           {"message", shown_of_message(fields[6], 1'000)},
                                           {"additions", nullptr},
                                           {"deletions", nullptr},
                                           {"files_changed", nullptr}});
    // Index 7 lies behind the seven formats: the line with the counts, or only white space, which
    // leaves them null.
    read_counts(fields[7], commit);
  }
  return commits;
}

std::vector<std::vector<std::string>> read_log(const PanelGit& git, const char* failure,
                                               std::initializer_list<std::string_view> formats,
                                               std::vector<std::string> arguments) {
  // Zero bytes stand in no commit. What the user has set must not add to the output.
  std::string format = "--format=%x00";
  for (const auto field : formats) format.append(field).append("%x00");
  arguments.insert(arguments.begin(), {"log", "--no-show-signature", "--encoding=UTF-8", format});
  arguments.emplace_back("--");
  const Output output = git.run(std::move(arguments));
  if (!output.status.success()) {
    // Git log fails in a repository without commits. Its message tells this case from other
    // failures, and the history counts as empty.
    if (output.errors.find("does not have any commits yet") != std::string::npos) return {};
    throw git.refusal(failure, output);
  }
  std::vector<std::vector<std::string>> records;
  std::string_view rest = output.text;
  // Drops the zero byte that opens the first record. With two formats, "\0a\0b\0\n\0c\0d\0\n" then
  // gives {a, b, line end} and {c, d, line end}: one piece more than there are formats.
  take_until('\0', rest);
  while (!rest.empty()) {
    auto& record = records.emplace_back();
    while (record.size() <= formats.size()) record.emplace_back(take_until('\0', rest));
  }
  return records;
}

std::string shown_of_message(std::string_view message, std::size_t characters) {
  // A character takes at most four bytes in UTF-8, so for 1000 characters the first 4000 bytes are
  // enough, and a huge message isn't converted as a whole. The cut may split a character, which is
  // why to_utf8 comes after it.
  return shortened(to_utf8(message.substr(0, 4 * characters)), characters);
}

std::vector<std::string> split_words(std::string_view text) {
  std::vector<std::string> words;
  while (!(text = trim(text)).empty()) {
    // The last word has no separator behind it; find_first_of then gives npos and substr takes the
    // rest.
    words.emplace_back(text.substr(0, text.find_first_of(" \n")));
    text.remove_prefix(words.back().size());
  }
  return words;
}

}  // namespace brask
