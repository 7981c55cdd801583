#include "agent/permission/shown_files.h"

#include <re2/re2.h>

#include <algorithm>
#include <iterator>
#include <span>
#include <system_error>
#include <utility>
#include <vector>

#include "agent/permission/git_call.h"
#include "agent/permission/programs.h"
#include "agent/workspace/shell.h"
#include "agent/workspace/written_path.h"
#include "base/async/cancel.h"
#include "base/git/linked_tree.h"
#include "base/process/environment.h"
#include "base/text/escaped.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "search/files/path_filter.h"
#include "search/files/walk_files.h"

namespace brask {

namespace {

using std::filesystem::path;
using Found = std::optional<path>;

const Found kNobodyKnows = path();

bool changes_directory(const ShellCommand& command) {
  if (command.words.empty()) return false;
  const std::string name = program_name(command.words[0].text);
  return name == "cd" || name == "pushd" || name == "popd" || name == "set-location";
}

// Braces within and behind each other can stand for more names than there is memory for, and the
// system expands them all, however deep they are.
bool may_stand_for_too_many(std::string_view text) {
  constexpr int kMostBraces = 4, kMostCommas = 32;
  const auto braces = std::ranges::count(text, '{');
  return braces > kMostBraces || (braces > 0 && std::ranges::count(text, ',') > kMostCommas);
}

// A text with the values of its variables, as the environment has them. Nothing where only the
// shell knows, unless what it lacks is `gone`.
std::optional<std::string> with_values(std::string_view text, const path& directory,
                                       const Environment& environment, bool gone = false) {
  std::string known;
  while (!text.empty()) {
    const std::size_t dollar = text.find('$');
    known += text.substr(0, dollar);
    if (dollar == text.npos) break;
    text.remove_prefix(dollar + 1);
    const auto end =
        std::ranges::find_if_not(text, [](char c) { return is_letter_or_digit(c) || c == '_'; });
    const std::string name(text.begin(), end);
    text.remove_prefix(name.size());
    const auto variable = environment.find(name);
    // Shells give these two other values while the line runs.
    const bool changes = name == "OLDPWD" || name == "_";
    if (name == "PWD") {
      known += directory.native();
    } else if (variable != environment.end() && !changes &&
               variable->second.find_first_of(" \t\n*?[{") == std::string::npos) {
      known += variable->second;
    } else if (!gone) {
      return std::nullopt;
    }
  }
  return known;
}

// Goes through the commands of a line with the directories in which each may run.
class LineWalk {
 public:
  LineWalk(const ShellLine& line, path start, const Surroundings& around)
      : line_(line), around_(around), directories_({std::move(start)}) {}

  // `visit` gets each command with each directory, and ends the walk when it gives true.
  void run(const auto& visit) {
    for (const ShellCommand& command : line_.commands) {
      if (changes_directory(command)) {
        enter(command);
        continue;
      }
      for (const path& place : directories_) {
        if (visit(command, place)) return;
      }
    }
  }

  // Since a change of the directory that only the shell understands.
  bool is_anywhere() const { return is_anywhere_; }

  // What a word may stand for. Nothing when only the shell knows, unless somebody takes variables
  // for what they most `likely` hold.
  std::optional<std::vector<path>> files_of(const ShellWord& word, const path& directory,
                                            bool likely = false) const {
    std::string text = word.text;
    if (word.is_unknown) {
      // Any other line may set the variable itself.
      auto known =
          line_.is_plain || likely ? with_values(text, directory, environment()) : std::nullopt;
      if (!known) return std::nullopt;
      // The command may lack what we have, such as keys.
      const std::string bare = *with_values(text, directory, {{"HOME", home()}}, true);
      if (bare != *known && !bare.empty()) {
        auto files = files_of({.text = bare}, directory);
        auto others = files_of({.text = *known}, directory);
        if (!files || !others) return std::nullopt;
        std::ranges::move(*others, std::back_inserter(*files));
        return files;
      }
      text = *std::move(known);
    }
    const std::size_t brace = text.find('{');
    const bool has_sequence = brace != text.npos && text.find("..", brace) != text.npos &&
                              text.find(',', brace) == text.npos;  // "{1..9}"
    if (has_sequence || may_stand_for_too_many(text)) return std::nullopt;
    std::vector<path> files = {directory / text};
    // In quotes these would be names like any other.
    if (begins_at_home(text)) files.emplace_back(home() + text.substr(1));
    const bool begins_here = text == "~+" || text.starts_with("~+/");
    const std::string below = begins_here ? text.substr(text.size() > 2 ? 3 : 2) : text;
    if (begins_here) files.push_back(directory / below);
    if (text.find_first_of("*?[{") == text.npos && !text.starts_with('~')) return files;
    const path pattern = below.starts_with('~')
                             ? path(below)
                             : path(escaped(directory.native(), "*?[]{}~\\,")) / below;
    // For some shells "**/" means any number of directories, for others one.
    const std::string& whole = pattern.native();
    const std::size_t stars = whole.find("**/");
    constexpr int kDeepest = 8;
    std::vector<std::string> patterns;
    std::string levels;
    for (int depth = 0; depth <= (stars == whole.npos ? 0 : kDeepest); ++depth, levels += "*/") {
      patterns.push_back(whole);
      if (stars != whole.npos) patterns.back().replace(stars, 3, levels);
    }
    auto found = around_.matching(patterns);
    // "~-" and "~2" are directories that the shell has been in, and for zsh a variable can be one.
    const bool is_of_shell = text.starts_with('~') && !begins_at_home(text) && !begins_here;
    if (!found || (is_of_shell && found->empty())) return std::nullopt;
    std::ranges::move(*found, std::back_inserter(files));
    return files;
  }

  // A call to git as it comes from the shell: git itself knows no "~".
  std::optional<GitCall> git_call(ShellCommand command, const path& directory) const {
    for (ShellWord& word : command.words) {
      if (begins_at_home(word.text)) word.text = home() + word.text.substr(1);
    }
    return read_git_call(std::move(command), directory);
  }

  // Whether the shell may make options of a word that isn't one as it stands: files can be called
  // like them.
  bool may_become_option(const ShellWord& word, const path& directory) const {
    const std::string& text = word.text;
    if (!word.may_be_more || text.empty()) return false;
    if (text[0] == '{') return text.find('-') != text.npos;
    if (text.starts_with("-{")) return true;
    if (std::string_view("*?[-").find(text[0]) == std::string_view::npos) return false;
    const auto meant = files_of(word, directory);
    return !meant || std::ranges::any_of(*meant, [&](const path& file) {
      return file != directory / text &&
             file.lexically_relative(directory).native().starts_with('-');
    });
  }

 private:
  void enter(const ShellCommand& command) {
    constexpr std::size_t kMostDirectories = 16;
    const auto& words = command.words;
    const ShellWord target = words.size() == 2 ? words[1] : ShellWord{.text = "~"};
    is_anywhere_ |= program_name(words[0].text) == "popd" || words.size() > 2 ||
                    target.text.starts_with('-') || target.text.starts_with('+') ||
                    directories_.size() > kMostDirectories;
    std::vector<path> entered;
    for (const path& from : directories_) {
      const auto meant = files_of(target, from);
      is_anywhere_ |= !meant;
      for (const auto& to : around_.look_at(meant.value_or(std::vector<path>()), from)) {
        if (!to.is_directory) continue;
        is_anywhere_ |= to.is_of_process;
        entered.push_back(to.file);
        // For ".." shells take the last name off, whereas the system leaves the directory that a
        // link has led to.
        const path plain = to.file.lexically_normal();
        if (plain != to.file && around_.look_at(plain, from).real != to.real) {
          entered.push_back(plain);
        }
      }
    }
    if (command.runs_for_all && !entered.empty()) directories_.clear();
    std::ranges::move(entered, std::back_inserter(directories_));
  }

  // Most lines need none.
  const Environment& environment() const {
    if (!environment_) environment_ = around_.environment();
    return *environment_;
  }
  std::string home() const {
    const auto found = environment().find("HOME");
    return found == environment().end() ? "" : found->second;
  }

  const ShellLine& line_;
  const Surroundings& around_;
  mutable std::optional<Environment> environment_;
  std::vector<path> directories_;
  bool is_anywhere_ = false;
};

// Below a directory, among the files that a search looks into.
class ShownSearch {
 public:
  // `from` is where the command runs.
  ShownSearch(const Touched& touched, path from, const Surroundings& around)
      : around_(around),
        options_{
            .respect_ignore = !touched.ignored, .hidden = touched.hidden, .links = touched.follows},
        from_(std::move(from)) {
    const auto& scope = touched.scope;
    names_directories_ = std::ranges::any_of(scope.globs, [](std::string_view glob) {
      return glob.substr(0, glob.size() - glob.ends_with('/')).find('/') != glob.npos;
    });
    if (scope.globs.empty() && scope.types.empty() && scope.type_not.empty()) return;
    try {
      filter_.emplace(scope, from_);
    } catch (const Failure&) {
      // Nobody knows what the program makes of it: so it may look into all.
    }
  }

  // A blank path when there are too many files to look at.
  Found find(const path& directory, const KeptFiles& kept, int depth = 0) {
    constexpr int kMostFiles = 50'000, kMostLinks = 8;
    // Links lead anywhere.
    const bool may_leave_out = !options_.links && kept.may_lie_below;
    if (may_leave_out && !kept.may_lie_below(directory)) return std::nullopt;
    if (depth > kMostLinks) return kNobodyKnows;
    // Patterns that name directories begin where the search runs, and say nothing of files
    // elsewhere.
    const path from_here = directory.lexically_relative(from_);
    is_elsewhere_ = std::ranges::find(from_here, path("..")) != from_here.end();
    Found found;
    std::vector<path> linked;
    const bool is_whole = around_.walk(
        directory, options_, [&](const search::WalkedFile& file, const Surroundings::Link* link) {
          if (link && link->is_directory) {
            linked.push_back(link->target);
          } else if (is_wanted(directory, file)) {
            const path written = file.path;
            const path& real = link ? link->target : written;
            if (kept.note_real && !real.empty()) kept.note_real(written, real);
            if (kept.hold(written)) found = written;
          }
          if (++seen_ == kMostFiles && !found) found = kNobodyKnows;
          return !found;
        });
    if (!is_whole && !found) found = kNobodyKnows;
    for (auto link = linked.begin(); !found && link != linked.end(); ++link) {
      found = find(*link, kept, depth + 1);
    }
    return found;
  }

 private:
  bool is_wanted(const path& directory, const search::WalkedFile& file) const {
    if (!filter_ || (is_elsewhere_ && names_directories_)) return true;
    const path seen = (directory / file.below).lexically_normal().lexically_relative(from_);
    // Patterns leave out nothing that is named itself, as in "rg -g '!src' x src".
    return filter_->matches_file(file.below) ||
           (!seen.native().starts_with("..") && filter_->matches_file(seen.native()));
  }

  const Surroundings& around_;
  const search::WalkOptions options_;
  const path from_;
  std::optional<search::PathFilter> filter_;
  bool names_directories_ = false, is_elsewhere_ = false;
  int seen_ = 0;
};

// As look_at() has them. They are looked at together, since another machine takes its time.
std::vector<Surroundings::Place> places_of(const std::vector<path>& files, const path& directory,
                                           const KeptFiles& kept, const Surroundings& around) {
  auto places = around.look_at(files, directory);
  for (const auto& place : places) {
    if (kept.note_real && !place.real.empty()) kept.note_real(place.file, place.real);
  }
  return places;
}

Found kept_in_git(const GitCall& git, bool gets_more, const KeptFiles& kept,
                  const Surroundings& around) {
  // The address of a remote may have a login in it.
  const bool tells_settings = git.subcommand() == "remote" || git.subcommand() == "config";
  if (tells_settings && git.is_there && around.are_here()) {
    const auto repository = git_directories(git.directory.lexically_normal());
    const path settings = repository ? settings_directory(repository->own) / "config" : path();
    if (repository && kept.hold(settings)) return settings;
  }
  if (!git.may_show_text()) return std::nullopt;
  // Whoever keeps a directory back keeps what git knows of it.
  if (git.is_there && kept.hold(git.directory)) return git.directory;
  // To find out takes a while.
  if (git.is_there && kept.may_lie_below && !kept.may_lie_below(git.directory)) return std::nullopt;
  if (gets_more) return kNobodyKnows;
  const auto shown = git.files_shown(around);
  if (!around.are_here()) places_of(shown.files, git.directory, kept, around);
  const auto found = std::ranges::find_if(shown.files, kept.hold);
  if (found != shown.files.end()) return *found;
  return shown.is_all ? std::nullopt : kNobodyKnows;
}

// Whether git takes its words for any files and directories, as "diff" does by itself where one of
// them lies outside of the working tree.
bool compares_any_files(const GitCall& git, const LineWalk& walk, const Surroundings& around) {
  const auto& words = git.command.words;
  if (std::ranges::find(words, "--no-index", &ShellWord::text) != words.end()) return true;
  if (git.subcommand() != "diff" || !git.is_there) return false;
  const auto top = around.top_of_tree(git.directory);
  return !top || std::ranges::any_of(std::span(words).subspan(2), [&](const ShellWord& word) {
    const auto leads_out = [&](const path& file) {
      return file.lexically_normal().lexically_relative(*top).native().starts_with("..");
    };
    if (word.text.starts_with('-') || !leads_out(git.directory / word.text)) return false;
    const auto meant = walk.files_of(word, git.directory);
    return !meant || std::ranges::any_of(around.look_at(*meant, git.directory),
                                         [](const auto& place) { return !place.real.empty(); });
  });
}

Found kept_in(const ShellCommand& command, const path& directory, const LineWalk& walk,
              const KeptFiles& kept, const Surroundings& around) {
  auto git = walk.git_call(command, directory);
  const bool compares_files = git && compares_any_files(*git, walk, around);
  const bool asks_git = git && !compares_files;
  const path& from = compares_files ? git->directory : directory;

  const auto may_be_option = [&](const ShellWord& word) {
    return walk.may_become_option(word, directory);
  };
  if (!asks_git && std::ranges::any_of(command.words, may_be_option)) return kNobodyKnows;

  ShellCommand plain = command;
  if (compares_files) {
    plain.words.assign(git->command.words.begin() + 1, git->command.words.end());
    if (git->subcommand() == "grep") plain.words.insert(plain.words.begin() + 1, {.text = "-r"});
  }
  const Touched touched = touched_by(plain).value_or(Touched());
  if (command.gets_more && touched.shows_files) return kNobodyKnows;
  Found found = asks_git ? kept_in_git(*git, command.gets_more, kept, around) : std::nullopt;
  if (found && !found->empty()) return found;
  ShownSearch search(touched, from, around);
  for (const auto& [word, is_searched, is_copied] : words_shown(command, touched)) {
    const auto meant = walk.files_of(word, from);
    if (!meant) found = kNobodyKnows;
    for (const auto& place : places_of(meant.value_or(std::vector<path>()), from, kept, around)) {
      if (place.is_of_process) found = kNobodyKnows;
      // A directory that isn't searched shows nothing.
      if (place.is_directory && !is_copied) {
        const Found below = is_searched ? search.find(place.file, kept) : std::nullopt;
        if (below) found = below;
      } else if (kept.hold(place.file)) {
        found = place.file;
      }
      if (found && !found->empty()) return found;
    }
  }
  return found;
}

bool command_reads(const ShellCommand& command) {
  if (command.words.empty() || !command.outputs.empty() ||
      system_program(command.words[0].text).empty()) {
    return false;
  }
  if (const auto git = read_git_call(command, {})) return git->only_reads();
  const auto touched = touched_by(command);
  return touched && touched->only_reads;
}

// The names of the variables in a word.
std::vector<std::string> variables_in(const ShellWord& word) {
  static const RE2 kName("\\$\\{?([A-Za-z_][A-Za-z0-9_]*)");
  std::vector<std::string> names;
  if (!word.is_unknown) return names;
  re2::StringPiece rest(word.text);
  for (std::string name; RE2::FindAndConsume(&rest, kName, &name);) names.push_back(name);
  return names;
}

}  // namespace

bool only_reads(const ShellLine& line) {
  if (!line.is_plain || line.commands.empty()) return false;
  const ShellCommand& first = line.commands[0];
  const std::string name = first.words.empty() ? "" : program_name(first.words[0].text);
  const bool enters = (name == "cd" || name == "set-location") && first.runs_for_all &&
                      first.words.size() <= 2 && first.inputs.empty();
  return std::ranges::all_of(std::span(line.commands).subspan(enters ? 1 : 0), command_reads);
}

bool only_reads(std::string_view line, bool powershell) {
  // Without quotes and escapes every shell finds the same words.
  static const RE2 same_everywhere(R"((?:[\w .,:/*?$&>|=+~-]|\\\w)*)");
  return (!powershell || RE2::FullMatch(trim(line), same_everywhere)) &&
         only_reads(read_line(line));
}

bool may_shift(const ShellLine& line) {
  return std::ranges::any_of(line.commands, [](const ShellCommand& command) {
    return touched_by(command).value_or(Touched()).may_shift;
  });
}

Found kept_file_shown(const ShellLine& line, const path& directory, const KeptFiles& kept,
                      const Surroundings& around) {
  Found found;
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    const Found shown = kept_in(command, place, walk, kept, around);
    if (shown) found = shown;
    const bool shows = walk.is_anywhere() && touched_by(command).value_or(Touched()).shows_files;
    if (!found && shows) found = kNobodyKnows;
    return found && !found->empty();
  });
  return found;
}

void for_each_file_meant(std::string_view text, const path& directory,
                         const std::function<void(const path& file)>& visit) {
  const KeptFiles all{.hold = [&](const path& file) {
    visit(file);
    return false;
  }};
  const ShellLine line = read_line(text);
  kept_file_shown(line, directory, all);
  LineWalk walk(line, directory, surroundings_here());
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto look_at = [&](const ShellWord& word) {
      for (const char* marks : {"", "=,:@()[]{}<>"}) {
        for (std::string_view rest = word.text; !rest.empty();) {
          const std::size_t end = std::min(rest.find_first_of(marks), rest.size());
          std::error_code error;
          const path file = written_path(place, std::string(rest.substr(0, end)));
          if (end > 0 && std::filesystem::is_regular_file(file, error)) visit(file);
          rest.remove_prefix(std::min(end + 1, rest.size()));
        }
      }
    };
    throw_if_cancelled();
    std::ranges::for_each(command.words, look_at);
    std::ranges::for_each(command.inputs, look_at);
    return false;
  });
}

Found kept_file_changed(const ShellLine& line, const path& directory, const KeptFiles& from_writing,
                        const KeptFiles& from_removing, const Surroundings& around) {
  Found found;
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto touched = touched_by(command).value_or(Touched());
    const auto git = walk.git_call(command, place);
    const auto places = [&](const std::vector<ShellWord>& words, const path& from,
                            const KeptFiles& kept) {
      std::vector<path> all;
      for (const ShellWord& word : words) {
        std::ranges::move(walk.files_of(word, from, true).value_or(std::vector<path>()),
                          std::back_inserter(all));
      }
      return places_of(all, place, kept, around);
    };
    const auto write = [&](const std::vector<ShellWord>& words, const path& from) {
      for (const auto& written : places(words, from, from_writing)) {
        if (!found && from_writing.hold(written.file)) found = written.file;
      }
    };
    const auto remove = [&](const std::vector<ShellWord>& words, const path& from) {
      for (const auto& it : places(words, from, from_removing)) {
        if (from_removing.hold(it.file)) found = it.file;
        if (found || !it.is_directory || (!touched.removes_below && !git)) continue;
        found = ShownSearch(touched, place, around).find(it.file, from_removing);
        if (found && found->empty()) found.reset();
      }
    };
    write(command.outputs, place);
    write(touched.changed, place);
    remove(touched.removed, place);
    if (git && git->is_there) {
      const auto changed = git->files_changed();
      write(changed.written, git->directory);
      remove(changed.removed, git->directory);
    }
    return found.has_value();
  });
  return found;
}

std::vector<GitRun> runs_of_git(const ShellLine& line, const path& directory,
                                const Surroundings& around) {
  std::vector<GitRun> runs;
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    if (const auto git = walk.git_call(command, place)) {
      const bool is_known = git->is_there && !walk.is_anywhere();
      runs.push_back({std::string(git->subcommand()), is_known ? git->directory : path()});
    }
    return false;
  });
  return runs;
}

bool tells_keys(const ShellLine& line, bool is_here) {
  constexpr std::string_view kOfEveryLogin[] = {"HOME", "PWD", "PATH", "SHELL", "USER", "LOGNAME"};
  const Environment ours = own_environment(), harmless = without_keys(ours);
  const auto holds_key = [&](const std::string& name) {
    if (!is_here) return !contains(kOfEveryLogin, name);
    return ours.contains(name) ? !harmless.contains(name) : without_keys({{name, ""}}).empty();
  };
  return std::ranges::any_of(line.commands, [&](const ShellCommand& command) {
    return touched_by(command).value_or(Touched()).tells_keys ||
           std::ranges::any_of(command.words, [&](const ShellWord& word) {
             return std::ranges::any_of(variables_in(word), holds_key);
           });
  });
}

}  // namespace brask
