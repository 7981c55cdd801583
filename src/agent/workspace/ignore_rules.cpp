#include "agent/workspace/ignore_rules.h"

#include <re2/set.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <system_error>
#include <vector>

#include "agent/workspace/glob_pattern.h"
#include "base/files/read_file.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using std::filesystem::path;

// Nothing when there is none, or none that can be read.
std::optional<std::string> text_of(const path& file) {
  try {
    return read_file(file);
  } catch (const std::system_error&) {
    return std::nullopt;
  }
}

// Calls `each` for every line, without its end.
void for_lines(std::string_view text, const auto& each) {
  if (text.starts_with("\uFEFF")) text.remove_prefix(3);
  std::ranges::for_each(split_lines(text), each);
}

RE2::Options regex_options() {
  // Names are bytes to git.
  RE2::Options options(RE2::Latin1);
  options.set_dot_nl(true);
  options.set_log_errors(false);
  options.set_max_mem(64 << 20);
  return options;
}

}  // namespace

// All rules of a file are matched in one go; the last that matches decides.
struct IgnoreFile {
  struct Rule {
    bool ignores;
    bool only_directories;
  };

  // The rules are for names in `directory`.
  IgnoreFile(std::string_view text, const std::string& directory,
             std::shared_ptr<const IgnoreFile> next)
      : start(directory.size() + 1), next(std::move(next)) {
    for_lines(text, [&](std::string_view line) { add(line); });
    patterns.Compile();
  }

  void add(std::string_view line) {
    if (line.starts_with('#')) return;
    while (line.ends_with(' ') && !line.ends_with("\\ ")) line.remove_suffix(1);
    Rule rule{.ignores = !line.starts_with('!')};
    if (!rule.ignores) line.remove_prefix(1);
    rule.only_directories = line.ends_with('/');
    if (rule.only_directories) line.remove_suffix(1);
    // Without a slash inside, a name is meant wherever it is.
    const bool anywhere = line.find('/') == line.npos;
    if (line.starts_with('/')) line.remove_prefix(1);
    if (line.empty()) return;
    try {
      const std::string regex = glob_to_regex(line, GlobDialect::ignore);
      if (patterns.Add(anywhere ? "(?:.*/)?" + regex : regex, nullptr) >= 0) rules.push_back(rule);
    } catch (const WorkspaceError&) {  // git passes over broken rules as well
    }
  }

  std::optional<bool> ignores(std::string_view path, bool is_directory) const {
    if (rules.empty()) return std::nullopt;
    path.remove_prefix(start);
    std::vector<int> matching;
    patterns.Match(re2::StringPiece(path.data(), path.size()), &matching);
    int last = -1;
    for (const int rule : matching) {
      if (is_directory || !rules[rule].only_directories) last = std::max(last, rule);
    }
    if (last < 0) return std::nullopt;
    return rules[last].ignores;
  }

  const std::size_t start;
  const std::shared_ptr<const IgnoreFile> next;
  std::vector<Rule> rules;
  RE2::Set patterns{regex_options(), RE2::ANCHOR_BOTH};
};

namespace {

// Where a repository keeps what its working trees share. In all but the first of them, and
// in submodules, ".git" is a file that names a directory.
path git_directory(const path& top) {
  path directory = top / ".git";
  constexpr std::string_view kNamed = "gitdir: ";
  if (const auto link = text_of(directory); link && link->starts_with(kNamed)) {
    directory = top / trim(std::string_view(*link).substr(kNamed.size()));
  }
  if (const auto common = text_of(directory / "commondir")) directory /= trim(*common);
  return directory;
}

path in_home(std::string_view name) {
  const char* home = std::getenv("HOME");
  return path(home ? home : "/") / name;
}

// The ignore file that the user has for all repositories.
path users_ignore_file() {
  const char* configured = std::getenv("XDG_CONFIG_HOME");
  const path settings = (configured && *configured ? path(configured) : in_home(".config")) / "git";
  path file = settings / "ignore";
  for (const path& config : {settings / "config", in_home(".gitconfig")}) {
    bool in_core = false;
    for_lines(text_of(config).value_or(""), [&](std::string_view line) {
      line = trim(line);
      if (line.starts_with('[')) in_core = equal_ignoring_case(line, "[core]");
      const std::size_t equals = line.find('=');
      if (!in_core || equals == line.npos) return;
      if (!equal_ignoring_case(trim(line.substr(0, equals)), "excludesfile")) return;
      std::string_view value = trim(line.substr(equals + 1));
      if (value.size() > 1 && value.starts_with('"') && value.ends_with('"')) {
        value = value.substr(1, value.size() - 2);
      }
      file = value.starts_with("~/") ? in_home(value.substr(2)) : path(value);
    });
  }
  return file;
}

}  // namespace

IgnoreRules IgnoreRules::enter(const std::string& directory) const {
  IgnoreRules rules = *this;
  const auto add = [&](const path& file, Files& before) {
    if (const auto text = text_of(file)) {
      before = std::make_shared<const IgnoreFile>(*text, directory, std::move(before));
    }
  };
  const path here = directory + "/";
  std::error_code error;
  if (std::filesystem::exists(here / ".git", error)) {
    // What holds in a repository around this one says nothing about its files.
    rules.in_repository_ = true;
    rules.git_ = nullptr;
    add(users_ignore_file(), rules.git_);
    add(git_directory(here) / "info/exclude", rules.git_);
  }
  if (rules.in_repository_) add(here / ".gitignore", rules.git_);
  add(here / ".ignore", rules.everywhere_);
  return rules;
}

IgnoreRules IgnoreRules::around(const std::string& directory) {
  if (directory.empty()) return {};
  const std::string above = directory.substr(0, directory.rfind('/'));
  return around(above).enter(above);
}

bool IgnoreRules::ignores(const std::string& path, bool is_directory) const {
  for (const Files& nearest : {everywhere_, git_}) {
    for (const IgnoreFile* file = nearest.get(); file; file = file->next.get()) {
      if (const auto ignored = file->ignores(path, is_directory)) return *ignored;
    }
  }
  return false;
}

}  // namespace brask
