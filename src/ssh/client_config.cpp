#include "ssh/client_config.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <map>

#include "base/files/read_file.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/wildcard.h"

template struct brask::RecordCode<brask::SshConfigEntry>;

namespace brask {

namespace {

struct Block {
  std::vector<std::string> patterns;
  std::vector<std::pair<std::string, std::string_view>> options;  // keywords and values

  bool is_about(const std::string& name) const {
    bool named = false;
    for (std::string_view pattern : patterns) {
      const bool except = pattern.starts_with('!');
      if (except) pattern.remove_prefix(1);
      if (!matches_wildcard(to_lower(pattern), to_lower(name), false)) continue;
      if (except) return false;
      named = true;
    }
    return named;
  }
};

std::string unquoted(std::string_view text) {
  while (text.starts_with('"')) text.remove_prefix(1);
  while (text.ends_with('"')) text.remove_suffix(1);
  return std::string(text);
}

std::string in_home(std::string_view text) {
  const std::string path = unquoted(trim(text));
  const char* home = std::getenv("HOME");
  return home && path.starts_with("~/") ? std::string(home) + path.substr(1) : path;
}

// The first value for something is the one that counts.
void set(SshConfigEntry& options, const std::string& keyword, std::string_view value) {
  const auto first = [](auto& option, auto given) {
    if (!option) option = std::move(given);
  };
  if (keyword == "hostname") first(options.hostname, unquoted(value));
  if (keyword == "user") first(options.user, unquoted(value));
  if (keyword == "proxyjump") first(options.proxy_jump, unquoted(value));
  if (keyword == "identityfile") first(options.identity_file, in_home(value));
  if (keyword == "certificatefile") first(options.certificate_file, in_home(value));
  if (keyword == "port" && !options.port)
    options.port = parse_number<std::uint16_t>(unquoted(value));
  if (keyword == "forwardagent" || keyword == "addkeystoagent") {
    const std::string word = to_lower(unquoted(value));
    first(options.agent, word == "yes" || word == "true" || word == "1");
  }
}

std::vector<Block> blocks_in(std::string_view text) {
  std::vector<Block> blocks;
  bool in_block = false;  // not before the first, nor in one with other conditions
  for (std::string_view line : split_lines(text)) {
    line = trim(line);
    if (line.starts_with('#')) continue;
    line = trim(line.substr(0, line.find(" #")));
    const std::size_t end = std::min(line.find_first_of(" \t="), line.size());
    const std::string keyword = to_lower(line.substr(0, end));
    std::string_view value = trim(line.substr(end));
    if (value.starts_with('=')) value = trim(value.substr(1));
    if (keyword.empty() || value.empty()) continue;
    if (keyword == "host") {
      blocks.emplace_back();
      while (!value.empty()) {
        const std::size_t word = std::min(value.find_first_of(" \t"), value.size());
        if (auto name = unquoted(value.substr(0, word)); !name.empty()) {
          blocks.back().patterns.push_back(std::move(name));
        }
        value = trim(value.substr(word));
      }
      in_block = true;
    } else if (keyword == "match") {
      in_block = false;
    } else if (in_block) {
      blocks.back().options.emplace_back(keyword, value);
    }
  }
  return blocks;
}

// The marks that the client knows in a value: "%h", say.
using Marks = std::map<char, std::string>;

std::string with_marks_filled_in(std::string_view text, const Marks& marks) {
  std::string filled;
  for (std::size_t at = 0; at < text.size(); ++at) {
    const auto mark =
        text[at] == '%' && at + 1 < text.size() ? marks.find(text[at + 1]) : marks.end();
    if (mark == marks.end()) {
      filled += text[at];
    } else {
      filled += mark->second;
      ++at;
    }
  }
  return filled;
}

void fill_in_marks(SshConfigEntry& entry) {
  const auto fill = [](std::optional<std::string>& value, const Marks& marks) {
    if (value) value = with_marks_filled_in(*value, marks);
  };
  fill(entry.hostname, {{'%', "%"}, {'h', entry.host}});
  const passwd* const account = ::getpwuid(::getuid());
  const std::string own = account ? account->pw_name : "";
  const char* home = std::getenv("HOME");
  const Marks marks = {{'%', "%"},
                       {'d', home ? home : ""},
                       {'h', entry.hostname.value_or(entry.host)},
                       {'r', entry.user.value_or(own)},
                       {'u', own}};
  fill(entry.identity_file, marks);
  fill(entry.certificate_file, marks);
}

std::optional<SshConfigEntry> find(const std::vector<Block>& blocks, const std::string& name) {
  std::optional<SshConfigEntry> entry;
  for (const Block& block : blocks) {
    if (!block.is_about(name)) continue;
    if (!entry) entry = SshConfigEntry{.host = name};
    for (const auto& [keyword, value] : block.options) set(*entry, keyword, value);
  }
  if (entry) fill_in_marks(*entry);
  return entry;
}

}  // namespace

std::optional<std::filesystem::path> other_ssh_config() {
  const char* given = std::getenv("BRASK_SSH_CONFIG_PATH");
  if (!given || is_blank(given)) return std::nullopt;
  return std::filesystem::path(trim(given));
}

std::optional<std::string> read_ssh_config() {
  const char* home = std::getenv("HOME");
  auto path = other_ssh_config();
  if (!path && home && *home) path = std::filesystem::path(home) / ".ssh" / "config";
  if (!path) return std::nullopt;
  const auto text = readable_file(*path);  // without it names can't be offered; all else works
  return text && is_utf8(*text) ? text : std::nullopt;
}

std::vector<SshConfigEntry> ssh_config_hosts(std::string_view text) {
  const auto blocks = blocks_in(text);
  std::vector<SshConfigEntry> hosts;
  for (const Block& block : blocks) {
    for (const std::string& name : block.patterns) {
      const bool is_known = std::ranges::find(hosts, name, &SshConfigEntry::host) != hosts.end();
      if (is_known || name.find_first_of("*?!") != name.npos) continue;
      if (auto entry = find(blocks, name)) hosts.push_back(std::move(*entry));
    }
  }
  return hosts;
}

std::optional<SshConfigEntry> find_ssh_host(std::string_view text, const std::string& name) {
  return find(blocks_in(text), name);
}

}  // namespace brask
