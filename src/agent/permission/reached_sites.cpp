#include "agent/permission/reached_sites.h"

#include <algorithm>
#include <optional>
#include <span>

#include "agent/permission/git_call.h"
#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "base/text/lines.h"

namespace brask {

namespace {

using std::filesystem::path;

bool is_address(std::string_view text) {
  if (text.starts_with("git+")) text.remove_prefix(4);  // as package managers want it
  return text.starts_with("http://") || text.starts_with("https://");
}

// What git takes for an address, as one for the web: "me@site.example:path" has a host as well.
// Blank for a path.
std::string address_for_git(std::string text) {
  if (is_address(text)) return text;
  const std::size_t scheme = text.find("://"), login = text.find('@');
  if (scheme == text.npos && (login == text.npos || text.find(':', login) == text.npos)) return "";
  text.erase(0, login == text.npos ? scheme + 3 : login + 1);
  text.resize(std::min(text.find_first_of(":/"), text.size()));
  return text.empty() ? "" : "https://" + text;
}

bool updates_remotes(const GitCall& git) {
  const auto& words = git.command.words;
  return git.subcommand() == "remote" && words.size() > 2 && words[2].text == "update";
}

// Whether a command that has addresses among its words goes there. Those that read, print or note
// texts don't.
bool may_reach(const std::optional<GitCall>& git, const std::optional<Touched>& touched) {
  constexpr std::string_view kReach[] = {"archive", "clone",  "config",    "fetch",    "pull",
                                         "push",    "remote", "ls-remote", "submodule"};
  return git ? contains(kReach, git->subcommand()) : !touched || !touched->only_reads;
}

// The addresses that a project has for the remotes that a call names, or for all when it leaves
// that to git. Nothing when nobody can tell.
std::optional<std::vector<std::string>> remotes_meant(const GitCall& git,
                                                      const Surroundings& around) {
  constexpr std::string_view kUse[] = {"fetch", "pull", "push", "ls-remote"};
  std::vector<std::string> meant;
  if (!git.is_there || (!contains(kUse, git.subcommand()) && !updates_remotes(git))) return meant;
  const auto told = around.git(git.directory, {"remote", "-v"});
  if (!told) return std::nullopt;
  const auto given = std::span(git.command.words).subspan(updates_remotes(git) ? 3 : 2);
  const bool leaves_it =
      std::ranges::all_of(given, [](const ShellWord& word) { return word.text.starts_with('-'); });
  for (std::string_view rest = *told; !rest.empty();) {
    std::string_view line = take_until('\n', rest);
    const std::string_view name = take_until('\t', line);
    const bool is_named = std::ranges::find(given, name, &ShellWord::text) != given.end();
    if (is_named || leaves_it) meant.emplace_back(take_until(' ', line));
  }
  return meant;
}

}  // namespace

ReachedSites sites_reached(const ShellLine& line, const path& directory,
                           const Surroundings& around) {
  ReachedSites sites;
  LineWalk walk(line, directory, around);
  const auto add = [&](const ShellWord& word, const path& place) {
    for (std::string address : walk.texts_of(word, place)) {
      if (address.find("://") == address.npos) address.insert(0, "https://");
      const std::size_t host = address.find("://") + 3;
      // Whose login and which port doesn't matter, and often only the shell knows.
      const std::size_t login = address.substr(0, address.find_first_of("/?#", host)).rfind('@');
      if (login != address.npos && login > host) address.erase(host, login + 1 - host);
      const std::size_t name = address[host] == '[' ? address.find(']', host) : host;
      const std::size_t end_of_host = address.find_first_of(":/?#", name);
      // Of "{a,b}" and "[1-9]" curl makes several; but "[::1]" is a host.
      const std::size_t several = address.find_first_of("{[", host + (address[host] == '['));
      const std::size_t unknown = std::min(address.find('$'), several);
      sites.is_all &= unknown == address.npos || end_of_host < unknown;
      address.resize(std::min(unknown, address.size()));
      if (address.ends_with(':')) address.pop_back();
      sites.addresses.push_back(std::move(address));
    }
  };
  bool reaches_any = false;
  const auto look_at = [&](const ShellCommand& command, const path& place) {
    const auto touched = touched_by(command);
    const auto git = walk.git_call(command, place);
    for (const ShellWord& word : touched.value_or(Touched()).reached) add(word, place);
    if (!may_reach(git, touched)) return;
    reaches_any = true;
    for (const ShellWord& word : command.words) {
      for (ShellWord value : is_address(word.text) ? std::vector{word} : values_in(word)) {
        if (git) value.text = address_for_git(value.text);
        if (is_address(value.text)) add(value, place);
      }
    }
    const auto remotes = git ? remotes_meant(*git, around) : std::vector<std::string>();
    sites.is_all &= remotes.has_value();
    for (const std::string& remote : remotes.value_or(std::vector<std::string>())) {
      if (const std::string address = address_for_git(remote); !address.empty()) {
        sites.addresses.push_back(address);
      }
    }
  };
  walk.run([&](const ShellCommand& command, const path& place) {
    // Finding out which words it gets takes a while, so first some word stands for them.
    ShellCommand more = command;
    more.words.push_back({.text = "x"});
    const bool gets_sites =
        command.gets_more && !touched_by(more).value_or(Touched()).reached.empty();
    const auto whole = gets_sites ? walk.with_more(command, place) : std::vector{command};
    sites.is_all &= whole.has_value();
    for (const ShellCommand& it : whole.value_or(std::vector<ShellCommand>())) look_at(it, place);
    return false;
  });
  for (const ShellVariable& variable : line.variables) {
    if (reaches_any && is_address(variable.value.text)) add(variable.value, directory);
  }
  return sites;
}

}  // namespace brask
