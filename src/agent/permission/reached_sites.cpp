#include "agent/permission/reached_sites.h"

#include <algorithm>
#include <optional>
#include <span>

#include "agent/permission/git_call.h"
#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/lines.h"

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

bool may_reach(const GitCall& git) {
  constexpr std::string_view kReach[] = {"archive", "clone",  "config",    "fetch",    "pull",
                                         "push",    "remote", "ls-remote", "submodule"};
  return contains(kReach, git.subcommand());
}

bool updates_remotes(const GitCall& git) {
  const auto& words = git.command.words;
  return git.subcommand() == "remote" && words.size() > 2 && words[2].text == "update";
}

bool uses_remotes(const GitCall& git) {
  constexpr std::string_view kUse[] = {"fetch", "pull", "push", "ls-remote"};
  return git.is_there && (contains(kUse, git.subcommand()) || updates_remotes(git));
}

// Whether a command that has addresses among its words goes there. Those that read, print or note
// texts don't.
bool may_reach(const ShellCommand& command, const std::optional<Touched>& touched) {
  const auto git = read_git_call(command, {});
  return git ? may_reach(*git) : !touched || !touched->only_reads;
}

// Whether any of its words may be a server, as in "me@host:path".
bool names_hosts(const ShellCommand& command) {
  constexpr std::string_view kPrograms[] = {"ssh",  "scp",    "sftp",   "rsync", "nc",
                                            "ncat", "netcat", "telnet", "ftp",   "socat"};
  return contains(kPrograms, program_name(command));
}

// Which remote git takes by itself. Blank when that may be any.
std::string remote_taken(const GitCall& git, const Surroundings& around) {
  const auto is_all = [](const ShellWord& word) {
    return word.text == "--all" || word.text == "--multiple";
  };
  const bool pushes = git.subcommand() == "push";
  if (!git.is_plain || updates_remotes(git)) return "";
  if (!pushes && std::ranges::any_of(git.command.words, is_all)) return "";
  const std::string format =
      fill_in("--format=%(HEAD)%({}:remotename)", pushes ? "push" : "upstream");
  const std::string all =
      around.git(git.directory, {"for-each-ref", format, "refs/heads"}).value_or("");
  for (std::string_view rest = all; !rest.empty();) {
    const std::string_view line = take_until('\n', rest);
    if (line.size() > 1 && line.starts_with('*')) return std::string(line.substr(1));
  }
  return "origin";
}

// The addresses that a project has for the remotes that a call names, or for the one that git takes
// when the call leaves that to it. Nothing when nobody can tell.
std::optional<std::vector<std::string>> remotes_meant(const GitCall& git,
                                                      const Surroundings& around) {
  const auto told = around.git(git.directory, {"remote", "-v"});
  if (!told) return std::nullopt;
  const std::string& all = *told;
  const auto given = std::span(git.command.words).subspan(updates_remotes(git) ? 3 : 2);
  const bool leaves_it =
      std::ranges::all_of(given, [](const ShellWord& word) { return word.text.starts_with('-'); });
  const std::string taken = leaves_it && !all.empty() ? remote_taken(git, around) : "";
  std::vector<std::string> meant, any;
  for (std::string_view rest = all; !rest.empty();) {
    std::string_view line = take_until('\n', rest);
    const std::string_view name = take_until('\t', line);
    const bool is_named = std::ranges::find(given, name, &ShellWord::text) != given.end();
    any.emplace_back(take_until(' ', line));
    if (is_named || (leaves_it && name == taken)) meant.push_back(any.back());
  }
  // Where there is no "origin" it takes the only one that there is.
  return leaves_it && meant.empty() ? any : meant;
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
  // What is no address for the web counts by its host.
  const auto add_server = [&](std::string text) {
    if (!is_address(text)) {
      const std::size_t scheme = text.find("://");
      if (scheme != text.npos) text.erase(0, scheme + 3);
      text.resize(std::min(text.find_first_of(":/"), text.size()));
      text.insert(0, "https://");
    }
    sites.addresses.push_back(std::move(text));
  };
  // Such a word can hold more: "me@a.example:path", "ProxyJump=a.example", "TCP:a.example:80".
  const auto add_perhaps = [&](const std::string& text) {
    if (is_address(text)) return add_server(text);
    const std::size_t scheme = text.find("://");
    std::string_view rest = text;
    if (scheme != text.npos) rest.remove_prefix(scheme + 3);
    rest = rest.substr(0, rest.find('/'));
    while (!rest.empty()) {
      const std::size_t end = std::min(rest.find_first_of(":=,"), rest.size());
      if (end > 0) sites.perhaps.push_back("https://" + std::string(rest.substr(0, end)));
      rest.remove_prefix(std::min(end + 1, rest.size()));
    }
  };
  const auto add_connection = [&](const ShellWord& file, const path& place) {
    constexpr std::string_view kConnection = "/dev/tcp/";  // which only the shell has
    for (const std::string& text : walk.texts_of(file, place)) {
      if (text.starts_with(kConnection)) add_server(text.substr(kConnection.size()));
    }
  };
  walk.run([&](const ShellCommand& command, const path& place) {
    for (const ShellWord& file : command.inputs) add_connection(file, place);
    for (const ShellWord& file : command.outputs) add_connection(file, place);
    ShellCommand whole = command;
    if (command.gets_more) {
      // Finding out which words it gets takes a while, so first some word stands for them.
      whole.words.push_back({.text = "x"});
      if (words_reached(whole).empty()) return false;
      const auto found = walk.with_more(command, place);
      sites.is_all &= found.has_value();
      whole = command;
      if (found) whole.words.resize(1);
      for (const ShellCommand& it : found.value_or(std::vector<ShellCommand>())) {
        whole.words.insert(whole.words.end(), it.words.begin() + 1, it.words.end());
      }
    }
    for (const ShellWord& word : words_reached(whole)) add(word, place);
    const auto git = walk.git_call(whole, place);
    if (git && uses_remotes(*git)) {
      const auto remotes = remotes_meant(*git, around);
      sites.is_all &= remotes.has_value();
      std::ranges::for_each(remotes.value_or(std::vector<std::string>()), add_server);
    }
    // Settings of git hold people's addresses as well.
    const bool names_servers =
        git ? may_reach(*git) && git->subcommand() != "config" : names_hosts(whole);
    if (!names_servers) return false;
    // For these a word without a colon is a branch, a file or an option, whatever it's called.
    const bool needs_colon = git || program_name(whole) == "rsync";
    for (const ShellWord& word : std::span(whole.words).subspan(1)) {
      for (std::string text : walk.texts_of(word, place)) {
        const std::size_t colon = text.find(':');
        if (needs_colon && colon == text.npos) continue;
        if (needs_colon && !text.substr(colon).starts_with("://")) text.resize(colon);
        add_perhaps(text);
      }
    }
    return false;
  });
  for (const ShellVariable& variable : line.variables) {
    if (names_server(variable.name)) add(variable.value, directory);
  }
  return sites;
}

}  // namespace brask
