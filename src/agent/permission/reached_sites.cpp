#include "agent/permission/reached_sites.h"

#include <algorithm>
#include <span>

#include "agent/permission/git_call.h"
#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/letters.h"

namespace brask {

namespace {

using std::filesystem::path;

bool is_address(std::string_view text) {
  if (text.starts_with("git+")) text.remove_prefix(4);  // as package managers want it
  return text.starts_with("http://") || text.starts_with("https://");
}

// "http_proxy", "--registry", "PIP_INDEX_URL" and the like, but for the sites that are reached
// without a proxy.
bool names_server(std::string_view setting) {
  const std::string name = to_lower(setting);
  return contains_any(name, {"proxy", "registry", "index-url", "index_url"}) &&
         !name.starts_with("no") && std::ranges::all_of(name, [](char c) {
           return is_letter_or_digit(c) ||
                  std::string_view("_-.").find(c) != std::string_view::npos;
         });
}

// Whether a command that has addresses among its words goes there. Those that read, print or note
// texts don't.
bool may_reach(const ShellCommand& command, const std::optional<Touched>& touched) {
  constexpr std::string_view kOfGit[] = {"clone",  "fetch",     "pull",     "push",
                                         "remote", "ls-remote", "submodule"};
  const auto git = read_git_call(command, {});
  return git ? contains(kOfGit, git->subcommand()) : !touched || !touched->only_reads;
}

std::vector<ShellWord> words_reached(const ShellCommand& command) {
  const auto touched = touched_by(command);
  std::vector<ShellWord> words = touched.value_or(Touched()).reached;
  const bool reaches = may_reach(command, touched);
  if (!reaches) return words;
  for (const ShellWord& word : command.words) {
    const std::size_t equals = word.text.find('=');
    if (equals != word.text.npos && names_server(word.text.substr(0, equals))) {
      words.push_back(word);
      words.back().text.erase(0, equals + 1);
    } else if (is_address(word.text)) {
      words.push_back(word);
    }
  }
  return words;
}

}  // namespace

ReachedSites sites_reached(const ShellLine& line, const path& directory,
                           const Surroundings& around) {
  ReachedSites sites;
  LineWalk walk(line, directory, around);
  const auto add = [&](const ShellWord& word, const path& place, bool leads_on) {
    for (std::string address : walk.texts_of(word, place)) {
      if (address.find("://") == address.npos) address.insert(0, "https://");
      const std::size_t end_of_host = address.find_first_of("/?#", address.find("://") + 3);
      const std::size_t unknown = address.find('$');
      sites.is_all &= unknown == address.npos || end_of_host < unknown;
      address.resize(std::min(unknown, address.size()));
      if (leads_on) sites.leading_on.push_back(address);
      sites.addresses.push_back(std::move(address));
    }
  };
  walk.run([&](const ShellCommand& command, const path& place) {
    ShellCommand whole = command;
    if (command.gets_more) {
      // To find out what it gets takes a while.
      whole.words.push_back({.text = "x"});
      if (words_reached(whole).empty()) return false;
      const auto found = walk.with_more(command, place);
      sites.is_all &= found.has_value();
      whole = found.value_or(command);
    }
    const bool leads_on = touched_by(whole).value_or(Touched()).follows;
    for (const ShellWord& word : words_reached(whole)) add(word, place, leads_on);
    return false;
  });
  for (const ShellVariable& variable : line.variables) {
    if (names_server(variable.name)) add(variable.value, directory, false);
  }
  return sites;
}

}  // namespace brask
