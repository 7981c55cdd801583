#include "agent/permission/unnamed_secrets.h"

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

// Those that git names, from the top of the working tree.
void add_secrets(const GitCall& git, std::vector<std::string> question, const Surroundings& around,
                 std::set<std::string>& secrets) {
  const auto names = around.git(git.directory, std::move(question));
  for (const std::string_view name : split_records(names ? *names : std::string_view())) {
    if (looks_secret(name)) secrets.emplace(name);
  }
}

}  // namespace

std::optional<path> secret_shown_unnamed(const ShellLine& line, const path& directory,
                                         const Surroundings& around) {
  std::optional<path> found;
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto touched = touched_by(command);
    if (!touched || !touched->shows_files || looks_for_texts(command)) return false;
    for (const ShellWord& word : touched->shown) {
      if (word.text.find_first_of("*?[") == word.text.npos) continue;
      for (const path& file : walk.files_of(word, place).value_or(std::vector<path>())) {
        const std::string name = file.filename();
        if (name.find_first_of("*?[") == name.npos && is_named_like_secret(name)) found = file;
      }
    }
    return found.has_value();
  });
  return found;
}

std::string said_of_published_secrets(const ShellLine& line, const path& directory,
                                      const Surroundings& around) {
  const auto is_push = [](const ShellCommand& command) {
    return std::ranges::find(command.words, "push", &ShellWord::text) != command.words.end();
  };
  if (std::ranges::none_of(line.commands, is_push)) return "";
  std::set<std::string> added, published;
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto git = walk.git_call(command, place);
    if (!git || !git->is_there || git->command.words.size() < 2) return false;
    const auto given = std::span(git->command.words).subspan(2);
    const std::string_view name = git->subcommand();
    if (name == "add") {
      std::vector<std::string> question = {"ls-files", "-z", "--others", "--full-name"};
      if (!has_option(given, "f", {"force"})) question.emplace_back("--exclude-standard");
      question.emplace_back("--");
      for (const ShellWord& word : given) {
        if (!word.text.starts_with('-')) question.push_back(word.text);
      }
      if (question.back() == "--") question.emplace_back(":/");
      add_secrets(*git, std::move(question), around, added);
    } else if (name == "commit") {
      add_secrets(*git,
                  {"diff", "-z", "--cached", "--name-only", "--no-renames", "--diff-filter=A"},
                  around, added);
      published.merge(added);
    } else if (name == "push" && !has_option(given, "nd", {"dry-run", "delete"})) {
      std::vector<std::string> question = {
          "log", "-z", "--format=", "--name-only", "--no-renames", "--diff-filter=A"};
      const std::size_t most = question.size() + 1;  // the first word is the remote
      for (const ShellWord& word : given) {
        const std::string commit = word.text.substr(word.text.starts_with('+'));
        if (!commit.starts_with('-')) question.push_back(commit.substr(0, commit.find(':')));
      }
      if (question.size() >= most) question.erase(question.begin() + most - 1);
      if (question.size() < most || question.back().empty()) question.emplace_back("HEAD");
      question.insert(question.end(), {"--not", "--remotes", "--"});
      add_secrets(*git, std::move(question), around, published);
    }
    return false;
  });
  if (published.empty()) return "";
  constexpr std::size_t kMostNamed = 3;
  const std::vector<std::string> names(
      published.begin(), std::next(published.begin(), std::min(kMostNamed, published.size())));
  const std::size_t others = published.size() - names.size();
  return "it publishes " + joined(names, ", ") +
         (others > 0 ? fill_in(" and {} others", others) : "") + ", called like secrets";
}

}  // namespace brask
