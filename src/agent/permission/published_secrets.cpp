#include "agent/permission/published_secrets.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "base/git/run_git.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;

// Which new files "git add" takes up.
std::vector<std::string> question_of_added(std::span<const ShellWord> given) {
  std::vector<std::string> question = {"ls-files", "-z", "--others", "--full-name"};
  if (!has_option(given, "f", {"force"})) question.emplace_back("--exclude-standard");
  question.emplace_back("--");
  for (const ShellWord& word : given) {
    if (!word.text.starts_with('-')) question.push_back(word.text);
  }
  if (question.back() == "--") question.emplace_back(":/");
  return question;
}

// Which files come with these commits that no remote has.
std::vector<std::string> question_of_pushed(const std::vector<std::string>& commits) {
  std::vector<std::string> question = {
      "log",         "-z",           "--ignore-missing", "--format=",
      "--name-only", "--no-renames", "--diff-filter=A"};
  question.insert(question.end(), commits.begin(), commits.end());
  question.insert(question.end(), {"--not", "--remotes", "--"});
  return question;
}

// What "git push" sends. What isn't there yet the line makes of the last commit.
std::vector<std::string> commits_pushed(const GitCall& git, const LineWalk& walk,
                                        const Surroundings& around) {
  std::vector<ShellWord> words(git.command.words.begin() + 2, git.command.words.end());
  std::erase_if(words, [](const ShellWord& word) { return word.text.starts_with('-'); });
  if (words.size() < 2) return {"HEAD"};  // the first one is the remote
  std::vector<std::string> commits;
  for (const ShellWord& word : std::span(words).subspan(1)) {
    for (const std::string& text : walk.texts_of(word, git.directory)) {
      const std::size_t begin = text.starts_with('+');
      std::string commit = text.substr(begin, text.find(':') - begin);
      // It removes a branch, or would be an option to git.
      if (commit.empty() || commit.starts_with('-')) continue;
      const auto known =
          around.git(git.directory, {"rev-parse", "--verify", "--quiet", commit + "^{commit}"});
      commits.push_back(known == "" ? "HEAD" : std::move(commit));
    }
  }
  return commits;
}

std::string named(const std::set<std::string>& files) {
  constexpr std::size_t kMostNamed = 3;
  const std::vector<std::string> names(
      files.begin(), std::next(files.begin(), std::min(kMostNamed, files.size())));
  const std::size_t others = files.size() - names.size();
  return joined(names, ", ") + (others > 0 ? fill_in(" and {} others", others) : "") +
         ", called like secrets";
}

void add_secrets(std::string_view names, std::set<std::string>& secrets) {
  for (const std::string_view name : split_records(names)) {
    if (looks_secret(name)) secrets.emplace(name);
  }
}

struct SecretsTaken {
  std::set<std::string> committed;  // and not published
  std::set<std::string> published;
  bool publishes = false, is_all = true;
};

// Which new files called like secrets a line gets into git.
SecretsTaken taken_by(const ShellLine& line, const path& directory, const Surroundings& around) {
  std::set<std::string> added;
  SecretsTaken taken;
  bool makes_repository = false;
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto git = walk.git_call(command, place);
    if (!git || !git->is_there || git->command.words.size() < 2) return false;
    // Git names files from the top of the working tree.
    const auto add_to = [&](std::set<std::string>& secrets, std::vector<std::string> question) {
      const auto names = around.git(git->directory, std::move(question));
      // Elsewhere than in a repository nothing is published.
      taken.is_all &= names || (!makes_repository && !around.top_of_tree(git->directory));
      add_secrets(names.value_or(""), secrets);
    };
    const auto given = std::span(git->command.words).subspan(2);
    const std::string_view name = git->subcommand();
    makes_repository |= name == "init";
    if (name == "add") {
      add_to(added, question_of_added(given));
    } else if (name == "commit") {
      add_to(added, {"diff", "-z", "--cached", "--name-only", "--no-renames", "--diff-filter=A"});
      taken.committed.merge(added);
    } else if (name == "push" && !has_option(given, "nd", {"dry-run", "delete"})) {
      const std::vector<std::string> commits = commits_pushed(*git, walk, around);
      if (commits.empty()) return false;
      taken.publishes = true;
      taken.published.merge(taken.committed);
      add_to(taken.published, question_of_pushed(commits));
    }
    return false;
  });
  return taken;
}

bool has_word(const ShellLine& line, std::string_view word) {
  return std::ranges::any_of(line.commands, [&](const ShellCommand& command) {
    return std::ranges::find(command.words, word, &ShellWord::text) != command.words.end();
  });
}

}  // namespace

std::string said_of_published_secrets(const ShellLine& line, const path& directory,
                                      const Surroundings& around) {
  if (!has_word(line, "push")) return "";
  const SecretsTaken taken = taken_by(line, directory, around);
  if (!taken.published.empty()) return "it publishes " + named(taken.published);
  return taken.publishes && !taken.is_all
             ? "it publishes files, and nobody could look whether secrets are among them"
             : "";
}

std::string said_of_committed_secrets(const ShellLine& line, const path& directory,
                                      const Surroundings& around) {
  if (!has_word(line, "commit")) return "";
  const SecretsTaken taken = taken_by(line, directory, around);
  return taken.committed.empty() ? "" : "commits " + named(taken.committed);
}

std::string said_of_pushed_secrets(const std::string& commit, const path& directory) {
  const auto names = surroundings_here().git(directory, question_of_pushed({commit}));
  std::set<std::string> secrets;
  add_secrets(names.value_or(""), secrets);
  return secrets.empty() ? "" : "it publishes " + named(secrets);
}

}  // namespace brask
