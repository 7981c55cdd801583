#include "agent/workspace/kept_files.h"

#include <dirent.h>
#include <glob.h>
#include <sys/stat.h>

#include <algorithm>
#include <iterator>
#include <span>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "agent/workspace/command_safety.h"
#include "agent/workspace/reading_git.h"
#include "agent/workspace/reading_programs.h"
#include "agent/workspace/rough_commands.h"
#include "base/async/cancel.h"
#include "base/text/escaped.h"
#include "base/text/shell_quote.h"
#include "base/text/wildcard.h"
#include "search/files/walk_files.h"

namespace brask {

namespace {

using std::filesystem::path;
using Words = std::span<const CommandWord>;
using Found = std::optional<path>;

const Found kNobodyKnows = path();

// Braces within and behind each other can stand for more names than there is memory for, and the
// system expands them all, however deep they are.
bool may_stand_for_too_many(std::string_view text) {
  constexpr int kMostBraces = 4, kMostCommas = 32;
  const auto braces = std::ranges::count(text, '{');
  return braces > kMostBraces || (braces > 0 && std::ranges::count(text, ',') > kMostCommas);
}

// Looks at no more entries of directories than that, and ends with its task.
class BoundedGlob {
 public:
  explicit BoundedGlob(const path& pattern) {
    left = 100'000;
    found_.gl_opendir = [](const char* name) -> void* { return ::opendir(name); };
    found_.gl_closedir = [](void* directory) { ::closedir(static_cast<DIR*>(directory)); };
    found_.gl_readdir = [](void* directory) -> dirent* {
      const bool goes_on = --left > 0 && !CancelToken::current().cancelled();
      return goes_on ? ::readdir(static_cast<DIR*>(directory)) : nullptr;
    };
    found_.gl_stat = ::stat;
    found_.gl_lstat = ::lstat;
    constexpr int kFlags = GLOB_BRACE | GLOB_TILDE | GLOB_ALTDIRFUNC;
    has_found_ = ::glob(pattern.c_str(), kFlags, nullptr, &found_) == 0;
  }
  ~BoundedGlob() { ::globfree(&found_); }
  BoundedGlob(const BoundedGlob&) = delete;
  BoundedGlob& operator=(const BoundedGlob&) = delete;

  std::span<char* const> paths() const {
    return {found_.gl_pathv, has_found_ ? found_.gl_pathc : 0};
  }

 private:
  static thread_local int left;
  glob_t found_ = {};
  bool has_found_ = false;
};
thread_local int BoundedGlob::left = 0;

// What a word may stand for. Nothing when only the shell knows.
std::optional<std::vector<path>> files_of(const CommandWord& word, const path& directory) {
  const std::string& text = word.text;
  if (word.expands || may_stand_for_too_many(text)) return std::nullopt;
  std::vector<path> files = {directory / text};
  if (text.find_first_of("*?[{~") == text.npos) return files;
  const path pattern =
      text.starts_with('~') ? path(text) : path(escaped(directory.native(), "*?[]{}~\\,")) / text;
  const BoundedGlob found(pattern);
  files.insert(files.end(), found.paths().begin(), found.paths().end());
  throw_if_cancelled();
  return files;
}

// Which files a search in directories looks into, by their names.
class Choice {
 public:
  Choice(Words words, bool is_rg) {
    for (std::size_t i = 0; i < words.size(); ++i) {
      const std::string_view text = words[i].text;
      const std::size_t equals = text.find('=');
      const std::string_view option = text.substr(0, equals);
      const bool chooses =
          option == "--include" || (is_rg && (option == "-g" || option == "--glob"));
      if (!chooses && option != "--exclude" && option != "--exclude-dir") continue;
      std::string_view name = equals != text.npos    ? text.substr(equals + 1)
                              : i + 1 < words.size() ? std::string_view(words[i + 1].text)
                                                     : "";
      const bool leaves_out = !chooses || name.starts_with('!');
      if (name.starts_with('!')) name.remove_prefix(1);
      (leaves_out ? left_out_ : chosen_).emplace_back(name);
    }
  }

  bool has(const search::WalkedFile& file) const {
    const path below(file.below);
    const auto is = [](const path& name) {
      return [&](const std::string& it) { return matches_wildcard(it, name.native()); };
    };
    return (chosen_.empty() || std::ranges::any_of(chosen_, is(below.filename()))) &&
           std::ranges::none_of(
               below, [&](const path& name) { return std::ranges::any_of(left_out_, is(name)); });
  }

 private:
  std::vector<std::string> chosen_, left_out_;
};

Found find_below(const path& directory, const search::WalkOptions& options, const Choice& choice,
                 const KeptFiles& kept) {
  constexpr int kMostFiles = 50'000;
  if (kept.may_lie_below && !kept.may_lie_below(directory)) return std::nullopt;
  Found found;
  int seen = 0;
  const search::FileVisitor visitor = [&](const search::WalkedFile& file) {
    if (choice.has(file) && kept.hold(file.path)) found = file.path;
    return !found && ++seen < kMostFiles;
  };
  try {
    walk_files(directory, {&visitor, 1}, options);
  } catch (const std::system_error&) {
    // The directory has just gone, and the command won't find it either.
  }
  return found;
}

// Whether the program is there for showing what is in files.
bool shows_files(const SimpleCommand& command) {
  constexpr std::string_view kShow[] = {
      "awk",  "tac",   "xxd",   "od",   "hexdump", "strings", "base64", "diff",
      "comm", "paste", "fold",  "fmt",  "pr",      "column",  "expand", "unexpand",
      "join", "shuf",  "iconv", "look", "sdiff",   "rev"};
  constexpr std::string_view kTellOfFiles[] = {"find", "du", "wc", "file", "tree", "test"};
  if (command.words.empty()) return false;
  if (const auto git = read_git_call(command, {})) return git->may_show_text();
  const std::string name = program_name(command.words[0].text);
  if (only_tells_names(name) || contains(kTellOfFiles, name)) return false;
  if (contains(kShow, name)) return true;
  std::string line;
  for (const CommandWord& word : command.words) line += shell_quote(word.text) + " ";
  return classify_command_safety(line) == CommandSafety::read_only;
}

// The file that an option has in the same word: "--from-file=a", "-fa". Empty when it has none.
std::string_view file_in(std::string_view option) {
  const bool is_long = option.starts_with("--");
  if (is_long && !option.starts_with("--f") && !option.starts_with("--to")) return {};
  const std::size_t before = option.find(is_long ? '=' : 'f');
  return before == option.npos ? std::string_view() : option.substr(before + 1);
}

Found kept_file_of(const RoughCommand& rough, const path& directory, const KeptFiles& kept) {
  const SimpleCommand& command = rough.command;
  const auto git = read_git_call(command, directory);
  const bool compares_files = git && contains_word(command.words, "--no-index");
  if (git && !compares_files) {
    // To find out takes a while.
    if (kept.may_lie_below && !kept.may_lie_below(git->directory)) return std::nullopt;
    if (rough.gets_more && git->may_show_text()) return kNobodyKnows;
    const auto shown = git->files_shown();
    const auto found = std::ranges::find_if(shown.files, kept.hold);
    if (found != shown.files.end()) return *found;
    return shown.is_all ? std::nullopt : kNobodyKnows;
  }
  if (!shows_files(command)) {
    // Whatever the program is for, the shell opens these.
    for (const CommandWord& input : command.inputs) {
      const auto meant = files_of(input, directory).value_or(std::vector<path>());
      const auto found = std::ranges::find_if(meant, kept.hold);
      if (found != meant.end()) return *found;
    }
    return std::nullopt;
  }
  if (rough.gets_more) return kNobodyKnows;

  const Words words = Words(command.words).subspan(1);
  const ReadingProgram reader = reading_program(program_name(command.words[0].text));
  const bool is_rg = reader.name == "rg";
  const bool searches = compares_files || reader.searches_directories_with(words);
  bool is_pattern_next = reader.is_pattern_first(words);
  std::vector<path> files;
  bool is_known = true;
  const auto add = [&](const CommandWord& word) {
    auto meant = files_of(word, directory);
    is_known &= meant.has_value();
    if (meant) std::ranges::move(*meant, std::back_inserter(files));
  };
  std::ranges::for_each(command.inputs, add);
  for (const CommandWord& word : words) {
    if (word.text.starts_with('-')) {
      const path file = directory / file_in(word.text);
      std::error_code error;
      if (std::filesystem::is_regular_file(file, error) && kept.hold(file)) return file;
      is_known &= !word.expands || file_in(word.text).empty();
    } else if (!std::exchange(is_pattern_next, false)) {
      add(word);
    }
  }
  if (files.empty() && searches) files.push_back(directory);
  const search::WalkOptions walk{
      .respect_ignore = is_rg && !has_option(words, "u", {"no-ignore", "unrestricted"}),
      .hidden = !is_rg || has_option(words, "u.", {"hidden", "unrestricted"}),
      .links = reader.follows_links_with(words)};
  for (const path& file : files) {
    std::error_code error;
    const auto type = std::filesystem::status(file, error).type();
    if (type == std::filesystem::file_type::regular && kept.hold(file)) return file;
    if (type != std::filesystem::file_type::directory || !searches) continue;
    if (auto found = find_below(file, walk, Choice(words, is_rg), kept)) return found;
  }
  return is_known ? std::nullopt : kNobodyKnows;
}

}  // namespace

std::optional<path> kept_file_read_by(std::string_view line, const path& directory,
                                      const KeptFiles& kept) {
  constexpr std::size_t kMostDirectories = 16;
  std::vector<path> directories = {directory};  // where the next command may run
  bool is_anywhere = false;
  Found found;
  for (const RoughCommand& rough : rough_commands(line)) {
    const auto& words = rough.command.words;
    const std::string name = words.empty() ? "" : program_name(words[0].text);
    if (name == "cd" || name == "pushd" || name == "popd") {
      const CommandWord target = words.size() == 2 ? words[1] : CommandWord{.text = "~"};
      is_anywhere |= name == "popd" || words.size() > 2 || target.text.starts_with('-') ||
                     directories.size() > kMostDirectories;
      std::vector<path> entered;
      for (const path& from : directories) {
        const auto meant = files_of(target, from);
        is_anywhere |= !meant;
        std::ranges::copy_if(meant.value_or(std::vector<path>()), std::back_inserter(entered),
                             [](const path& to) {
                               std::error_code error;
                               return std::filesystem::is_directory(to, error);
                             });
      }
      if (rough.runs_for_all && !entered.empty()) directories.clear();
      std::ranges::move(entered, std::back_inserter(directories));
      continue;
    }
    if (is_anywhere && shows_files(rough.command)) found = kNobodyKnows;
    for (const path& place : directories) {
      const Found shown = kept_file_of(rough, place, kept);
      if (shown && !shown->empty()) return shown;
      if (shown) found = shown;
    }
  }
  return found;
}

}  // namespace brask
