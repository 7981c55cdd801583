/*
 * Warns of newly added files whose names look like secrets; what they contain isn't read. For a
 * command line it follows the git calls in order, without running them: names that would be added
 * wait until a commit takes them, and a push moves them on to the published ones. What was staged
 * or committed before the line is asked of git itself. For one given commit there is no line to
 * follow, so git is asked directly.
 */
#include "agent/permission/published_secrets.h"

#include <algorithm>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "base/git/run_git.h"
#include "base/text/joined_briefly.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;

// Which files come with these commits that no remote has.
std::vector<std::string> question_of_pushed(const std::vector<std::string>& commits) {
  // Without renames a file that got a new name counts as added under it. Commits that git doesn't
  // know are passed over instead of failing the whole question.
  std::vector<std::string> question = {
      "log",         "-z",           "--ignore-missing", "--format=",
      "--name-only", "--no-renames", "--diff-filter=A"};
  question.insert(question.end(), commits.begin(), commits.end());
  // This leaves out what the remote-tracking branches reach, so the answer is as fresh as the last
  // fetch or push. The final "--" keeps git from taking a commit's name for a path.
  question.insert(question.end(), {"--not", "--remotes", "--"});
  return question;
}

// What "git push" sends. What isn't there yet the line makes of the last commit.
std::vector<std::string> commits_pushed(const GitCall& git, const LineWalk& walk,
                                        const Surroundings& around) {
  // Skips "git" and "push"; `taken_by` has checked that both are there.
  std::vector<ShellWord> words(git.command.words.begin() + 2, git.command.words.end());
  std::erase_if(words, [](const ShellWord& word) { return word.text.starts_with('-'); });
  if (words.size() < 2) return {"HEAD"};  // the first one is the remote
  std::vector<std::string> commits;
  for (const ShellWord& word : std::span(words).subspan(1)) {
    for (const std::string& text : walk.texts_of(word, git.directory)) {
      // Of "+a:b" the begin is 1 and the colon at 2, so one letter is taken: "a". Without a colon
      // the rest of the text is taken.
      const std::size_t begin = text.starts_with('+');
      std::string commit = text.substr(begin, text.find(':') - begin);
      // It removes a branch, or would be an option to git.
      if (commit.empty() || commit.starts_with('-')) continue;
      // "^{commit}" follows a tag to its commit, and fails for names of anything else.
      const auto known =
          around.git(git.directory, {"rev-parse", "--verify", "--quiet", commit + "^{commit}"});
      // An empty answer means that there is no such commit yet, as for v2 in "git tag v2 && git
      // push origin v2". Without any answer the name stays.
      commits.push_back(known == "" ? "HEAD" : std::move(commit));
    }
  }
  return commits;
}

std::string named(const std::set<std::string>& files) {
  return joined_briefly({files.begin(), files.end()}) + ", which may hold keys or passwords";
}

void add_secrets(std::string_view names, std::set<std::string>& secrets) {
  for (const std::string_view name : split_records(names)) {
    if (looks_secret(name)) secrets.emplace(name);
  }
}

// A quick look before the walk, which has to ask git. It finds the word in other places too, as in
// "git stash push"; `taken_by` then tells by the subcommand.
bool has_word(const ExecShellIntent& line, std::string_view word) {
  return std::ranges::any_of(read_line(line.command).commands, [&](const ShellCommand& command) {
    return std::ranges::find(command.words, word, &ShellWord::text) != command.words.end();
  });
}

// Names move from the first set to the second when the line pushes. `is_all` turns false once git
// fails to answer where it matters, and stays so.
struct SecretsTaken {
  std::set<std::string> committed;  // and not published
  std::set<std::string> published;
  bool is_all = true;
};

// Which new files called like secrets a line gets into git.
SecretsTaken taken_by(const ExecShellIntent& whole, RealPaths& paths) {
  const auto surroundings = surroundings_of(paths.workspace());
  const Surroundings& around = *surroundings;
  const ShellLine line = read_line(whole.command);
  std::set<std::string> added;
  SecretsTaken taken;
  const bool makes_repository = has_word(whole, "init");
  LineWalk walk(line, around.directory_of(whole.workdir, paths.root()), around);
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto git = walk.git_call(command, place);
    if (!git || !git->is_there || git->command.words.size() < 2) return false;
    // In "git init && git add ." the repository doesn't exist while the line is judged, so git
    // can't be asked about its index or commits.
    const bool is_coming = makes_repository && !around.top_of_tree(git->directory);
    // Git names files from the top of the working tree.
    const auto add_to = [&](std::set<std::string>& secrets, std::vector<std::string> question) {
      const auto names = around.git(git->directory, std::move(question));
      // Elsewhere than in a repository nothing is published.
      taken.is_all &= names || (!is_coming && !around.top_of_tree(git->directory));
      add_secrets(names.value_or(""), secrets);
    };
    const auto given = std::span(git->command.words).subspan(2);
    const std::string_view name = git->subcommand();
    if (auto question = git->question_of_added(is_coming); !question.empty()) {
      add_to(added, std::move(question));
    } else if (name == "commit") {
      if (!is_coming) {
        // Compares the index with the last commit, which finds files that were staged before this
        // line.
        add_to(added, {"diff", "-z", "--cached", "--name-only", "--no-renames", "--diff-filter=A"});
      }
      // merge moves the names that the target doesn't have yet, here and at the push. So after
      // "git commit -m x && git push" they are told as published and not as committed.
      taken.committed.merge(added);
    } else if (name == "push" && !has_option(given, "nd", {"dry-run", "delete"})) {
      const std::vector<std::string> commits = commits_pushed(*git, walk, around);
      // A push like "origin :old" only removes a branch, so what was committed stays unpublished.
      if (commits.empty()) return false;
      taken.published.merge(taken.committed);
      if (!is_coming) add_to(taken.published, question_of_pushed(commits));
    }
    return false;
  });
  return taken;
}

}  // namespace

std::string said_of_published_secrets(const ExecShellIntent& command, RealPaths& paths) {
  if (!has_word(command, "push")) return "";
  const SecretsTaken taken = taken_by(command, paths);
  // Names that were found go before the doubt whether there are others.
  if (!taken.published.empty()) return "it publishes " + named(taken.published);
  return taken.is_all ? ""
                      : "it publishes files, and nobody could look whether secrets are among them";
}

bool may_commit(const ExecShellIntent& command) { return has_word(command, "commit"); }

std::string said_of_committed_secrets(const ExecShellIntent& command, RealPaths& paths) {
  const SecretsTaken taken = may_commit(command) ? taken_by(command, paths) : SecretsTaken();
  return taken.committed.empty() ? "" : "commits " + named(taken.committed);
}

std::string said_of_pushed_secrets(const std::string& commit, const path& directory) {
  const auto names = surroundings_here()->git(directory, question_of_pushed({commit}));
  std::set<std::string> secrets;
  add_secrets(names.value_or(""), secrets);
  if (secrets.empty()) return "";
  // Who has heard of them and deletes them by one more commit would publish them all the same.
  std::vector<std::string> question = {"ls-tree", "-z", "--name-only", "--full-tree", commit};
  // ls-tree lists those of the given paths that the commit still has. Of two secrets with one
  // deleted since, it names one, and 1 != 2 adds the hint about earlier commits.
  question.insert(question.end(), secrets.begin(), secrets.end());
  const auto left = surroundings_here()->git(directory, std::move(question));
  const bool are_left = left && split_records(*left).size() == secrets.size();
  return "it publishes " + named(secrets) + (are_left ? "" : ", since earlier commits have them");
}

}  // namespace brask
