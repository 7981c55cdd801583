#include "agent/permission/shown_files.h"

#include <re2/re2.h>

#include <algorithm>
#include <iterator>
#include <set>
#include <span>
#include <system_error>
#include <utility>
#include <vector>

#include "agent/permission/foreign_programs.h"
#include "agent/permission/git_call.h"
#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "agent/workspace/written_path.h"
#include "base/async/cancel.h"
#include "base/files/is_within.h"
#include "base/git/linked_tree.h"
#include "base/process/environment.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "search/files/path_filter.h"
#include "search/files/walk_files.h"

namespace brask {

namespace {

using std::filesystem::path;
using Found = std::optional<path>;

const Found kNobodyKnows = path();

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
    constexpr int kMostLinks = 8;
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

// What leads through a process may be the environment of one.
void note_unsure(const Surroundings::Place& place, const KeptFiles& kept) {
  if (kept.note_unsure) kept.note_unsure(place.is_of_process ? "/proc/self/environ" : place.file);
}

// Most variables that nobody knows are blank, or hold the number of a process.
void note_likely(const ShellWord& word, const path& from, const LineWalk& walk,
                 const KeptFiles& kept, const Surroundings& around) {
  static const RE2 kUnknown("\\$+"),
      kOfShell("\\$\\{?(_|OLDPWD|DIRSTACK|\\w+_EXECUTION_STRING)\\b");
  if (!kept.note_unsure || !word.is_unknown) return;
  // What the line has said before may be any place.
  if (RE2::PartialMatch(word.text, kOfShell)) kept.note_unsure("/proc/self/environ");
  for (const char* value : {"", "self"}) {
    for (std::string text : walk.texts_of(word, from)) {
      RE2::GlobalReplace(&text, kUnknown, value);
      const auto files = walk.files_of({.text = text}, from).value_or(std::vector<path>());
      for (const auto& place : around.look_at(files, from)) note_unsure(place, kept);
    }
  }
}

Found kept_in_git(const GitCall& git, const LineWalk& walk, const KeptFiles& kept,
                  const Surroundings& around) {
  // The address of a remote may have a login in it.
  const bool tells_settings = git.subcommand() == "remote" || git.subcommand() == "config";
  if (tells_settings && git.is_there && around.are_here()) {
    const auto repository = named_directories(git.directory.lexically_normal());
    const path settings = repository ? settings_directory(repository->own) / "config" : path();
    if (repository && kept.hold(settings)) return settings;
  }
  // A message that comes from a file is there for all who look at the history.
  constexpr std::string_view kTakeMessages[] = {"commit", "tag", "merge", "notes"};
  const bool shows = git.may_show_text();
  if (!shows &&
      !(contains(kTakeMessages, git.subcommand()) &&
        has_option(std::span(git.command.words).subspan(2), "Ft", {"file", "template"}))) {
    return std::nullopt;
  }
  // Whoever keeps a directory back keeps what git knows of it.
  if (git.is_there && kept.hold(git.directory)) return git.directory;
  // Its words and options may name any files, wherever they lie. Of what it doesn't understand in
  // there git tells, too.
  const auto top = around.top_of_tree(git.directory);
  const bool has_no_index = std::ranges::find(git.command.words, "--no-index", &ShellWord::text) !=
                            git.command.words.end();
  std::vector<path> named;
  if (has_no_index && git.subcommand() == "grep") named = {git.directory};
  for (const ShellWord& word : std::span(git.command.words).subspan(1)) {
    for (const ShellWord& value : values_in(word)) {
      note_likely(value, git.directory, walk, kept, around);
      std::ranges::move(walk.files_of(value, git.directory).value_or(std::vector<path>()),
                        std::back_inserter(named));
    }
  }
  for (const auto& place : places_of(named, git.directory, kept, around)) {
    if (place.is_file && kept.hold(place.file)) return place.file;
    // Whatever lies in folders that it doesn't know "diff" shows as it is.
    const bool knows_files = top && !has_no_index && is_within(place.real, *top);
    if (!place.is_directory || knows_files) continue;
    const Found found = ShownSearch({}, git.directory, around).find(place.file, kept);
    if (found) return found;
  }
  if (!shows || (git.is_there && (!top || has_no_index))) return std::nullopt;
  // To find out takes a while.
  if (git.is_there && kept.may_lie_below && !kept.may_lie_below(git.directory)) return std::nullopt;
  const auto shown = git.files_shown(around);
  if (!around.are_here()) places_of(shown.files, git.directory, kept, around);
  const auto found = std::ranges::find_if(shown.files, kept.hold);
  if (found != shown.files.end()) return *found;
  return shown.is_all ? std::nullopt : kNobodyKnows;
}

Found kept_in(const ShellCommand& command, const path& from, const LineWalk& walk,
              const KeptFiles& kept, const Surroundings& around) {
  auto git = walk.git_call(command, from);
  if (git && git->subcommand() == "mv") {  // as without "git"
    ShellCommand plain = command;
    plain.words.assign(git->command.words.begin() + 1, git->command.words.end());
    return kept_in(plain, git->directory, walk, kept, around);
  }
  const Touched touched = touched_by(command).value_or(Touched());
  if (command.gets_more && (touched.shows_files || git)) {
    const bool shows = !git || git->may_show_text();
    const auto whole = shows ? walk.with_more(command, from) : std::nullopt;
    if (shows && !whole) return kNobodyKnows;
    Found found;
    for (const ShellCommand& it : whole.value_or(std::vector<ShellCommand>())) {
      if (const Found shown = kept_in(it, from, walk, kept, around)) found = shown;
      if (found && !found->empty()) break;
    }
    if (whole) return found;
  }
  Found found = git ? kept_in_git(*git, walk, kept, around) : std::nullopt;
  if (found && !found->empty()) return found;
  ShownSearch search(touched, from, around);
  for (const auto& [word, is_searched, is_copied, goal] : words_shown(command, touched)) {
    const auto meant = walk.all_files_of(word, from, false);
    if (!meant.is_all) {
      found = kNobodyKnows;
      note_likely(word, from, walk, kept, around);
    }
    for (const auto& place : places_of(meant.files, from, kept, around)) {
      if (place.is_of_process) {
        found = kNobodyKnows;
        note_unsure(place, kept);
      }
      // A directory that isn't searched shows nothing.
      if (place.is_directory && !is_copied) {
        const Found below = is_searched ? search.find(place.file, kept) : std::nullopt;
        if (below) found = below;
      } else if (kept.hold(place.file)) {
        found = place.file;
      }
      const bool may_free = place.is_directory && kept.are_freed && !found && !goal.text.empty();
      const auto goals = may_free ? walk.all_files_of(goal, from).files : std::vector<path>();
      if (!goals.empty()) {
        // A folder that isn't there yet is no place for it, but its new name.
        const path parent = goals.back().parent_path();
        const path to = around.look_at(parent, from).is_directory ? goals.back() : parent;
        const auto is_freed = [&](const path& file) {
          return kept.are_freed(
              file, to / file.lexically_normal().lexically_relative(place.file.lexically_normal()));
        };
        found = ShownSearch({}, from, around).find(place.file, {is_freed, nullptr, kept.note_real});
        if (found && found->empty()) found.reset();  // it is just very large
      }
      if (found && !found->empty()) return found;
    }
  }
  return found;
}

// Whether a command brings a folder to another place with a file in it that is kept.
bool copies_kept(const ShellCommand& command, const std::optional<GitCall>& git,
                 const path& directory, const LineWalk& walk, const KeptFiles& kept,
                 const Surroundings& around) {
  constexpr std::string_view kOfTree[] = {"worktree", "archive", "checkout-index"};
  const path& from = git ? git->directory : directory;
  std::vector<ShellWord> words = touched_by(command).value_or(Touched()).copied;
  if (git && git->subcommand() == "clone") words = git->command.words;
  if (git && contains(kOfTree, git->subcommand())) words = {{.text = "."}};
  ShownSearch search({.ignored = !git}, from, around);  // which git leaves behind
  const auto is_kept = [&](const path& file) { return kept.are_freed(file, {}); };
  for (const ShellWord& word : words) {
    for (const auto& place : around.look_at(walk.all_files_of(word, from).files, from)) {
      if (!place.is_directory) continue;
      const Found found = search.find(place.file, {is_kept, kept.may_lie_below, kept.note_real});
      if (found && !found->empty()) return true;
    }
  }
  return false;
}

// The files whose text a call to git takes into the repository, so that later calls may show it.
// Nothing when nobody can tell.
std::optional<std::vector<path>> files_taken(const GitCall& git, const Surroundings& around) {
  const auto questions = git.questions_of_taken(around);
  const auto top = questions.empty() ? std::nullopt : around.top_of_tree(git.directory);
  std::vector<path> files;
  if (!top) return files;
  // Elsewhere the filters of the repository would run.
  if (!around.are_here() && names_programs("diff", git.directory, GitRunner::ours, around)) {
    return std::nullopt;
  }
  for (const std::vector<std::string>& question : questions) {
    const std::string names = around.git(git.directory, question).value_or("");
    for (const std::string_view name : split_records(names)) files.push_back(*top / name);
  }
  return files;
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

// Whether its words name the files that it writes over or removes, if there are any.
bool says_what_it_changes(const ShellCommand& command) {
  constexpr std::string_view kSayIt[] = {
      "rm",    "rmdir", "unlink",  "mv",      "cp",       "ln",     "install", "tee",   "touch",
      "shred", "sed",   "sponge",  "mkdir",   "truncate", "chmod",  "chown",   "cd",    "for",
      "case",  "read",  "export",  "local",   "exit",     "return", "set",     "unset", "sleep",
      "wait",  "kill",  "pkill",   "curl",    "wget",     "git",    "sudo",    "xargs", "env",
      "find",  "nohup", "timeout", "command", "time",     "exec",   "eval"};
  if (command.words.empty() || contains(kSayIt, program_name(command))) return true;
  const auto touched = touched_by(command);
  return touched && touched->only_reads;
}

// The files that go to a program of which nobody knows what it does to them, by its words or by a
// script in them.
std::vector<path> files_given(const ShellCommand& command, const path& directory,
                              const LineWalk& walk) {
  std::vector<path> files;
  if (says_what_it_changes(command)) return files;
  const auto add = [&](const ShellWord& word, std::uintmax_t largest) {
    for (path& file : walk.all_files_of(word, directory).files) {
      std::error_code error;
      const bool is_file = std::filesystem::is_regular_file(file, error);
      if (is_file && std::filesystem::file_size(file, error) <= largest) {
        files.push_back(std::move(file));
      }
    }
  };
  const auto touched = touched_by(command).value_or(Touched{.runs_file = true});
  constexpr std::uintmax_t kMostForScript = 64 << 20;  // most only read
  for (const ShellWord& word : touched.shown) add(word, kMostForScript);
  for (std::size_t i = 1; touched.runs_file && i < command.words.size(); ++i) {
    for (const ShellWord& value : values_in(command.words[i])) add(value, UINTMAX_MAX);
  }
  return files;
}

// The folder that a word names before what only the shell knows, if there is one.
path known_folder(const ShellWord& word, const path& directory) {
  const std::string_view known = std::string_view(word.text).substr(0, word.text.find('$'));
  return known.empty() ? path() : written_path(directory, std::string(known)).parent_path();
}

// Whether it gives files a second name, by which anybody can write them.
bool makes_hard_links(const ShellCommand& command) {
  const std::string name = program_name(command);
  return (name == "ln" && !has_option(command.words, "s", {"symbolic"})) ||
         (name == "cp" && has_option(command.words, "l", {"link"}));
}

}  // namespace

bool only_reads(const ShellLine& line) {
  if (!line.is_clear || line.commands.empty()) return false;
  const ShellCommand& first = line.commands[0];
  const std::string name = program_name(first);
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

Found kept_file_shown(const ShellLine& line, const path& directory, const KeptFiles& kept,
                      const Surroundings& around) {
  Found found;
  LineWalk walk(line, directory, around);
  // What isn't there yet may be what the line has copied before.
  bool has_copied = false;
  // Likewise what git has taken into the repository. Most lines show none of that, so git is asked
  // only when one does.
  std::vector<GitCall> calls_before;
  std::vector<path> taken;
  std::set<path> there;  // to ask about each file once more takes long, above all elsewhere
  KeptFiles also_copies = kept;
  also_copies.note_real = [&](const path& file, const path& real) {
    if (has_copied) there.insert(file);
    if (kept.note_real) kept.note_real(file, real);
  };
  also_copies.hold = [&](const path& file) {
    // A pattern means what is in its folder.
    const bool is_pattern = file.native().find_first_of("*?[") != std::string::npos;
    const path place = is_pattern ? file.parent_path() : file;
    const bool may_be_copy = has_copied && !there.contains(file);
    if (may_be_copy && around.look_at(place, directory).real.empty()) found = kNobodyKnows;
    return kept.hold(file);
  };
  walk.run([&](const ShellCommand& command, const path& place) {
    const Found shown = kept_in(command, place, walk, also_copies, around);
    if (shown) found = shown;
    const auto bare = shown ? std::nullopt : walk.without_unknown(command, place);
    for (const ShellCommand& it : read_line(bare.value_or("")).commands) {
      if (kept_in(it, place, walk, also_copies, around)) found = kNobodyKnows;
    }
    if (line.commands.size() > 1) {
      const auto git = walk.git_call(command, place);
      if (git && git->may_show_text()) {
        for (const GitCall& call : std::exchange(calls_before, {})) {
          const auto files = files_taken(call, around);
          if (!files) found = kNobodyKnows;
          if (files) std::ranges::copy(*files, std::back_inserter(taken));
        }
        const auto shown_here = git->shown_among(taken, around);
        const auto kept_one = std::ranges::find_if(shown_here, kept.hold);
        if (kept_one != shown_here.end()) found = *kept_one;
      }
      if (git) calls_before.push_back(*git);
      has_copied =
          has_copied || (kept.are_freed && copies_kept(command, git, place, walk, kept, around));
    }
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
  const auto around = surroundings_here();
  kept_file_shown(line, directory, all, *around);
  LineWalk walk(line, directory, *around);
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
                        const KeptFiles& from_removing, const KeptFiles& from_moving,
                        const Surroundings& around) {
  Found found;
  bool is_unsure = false;
  bool is_guess = false;  // "rm out-$$" might be "rm out-", and that matters only where it is there
  LineWalk walk(line, directory, around);
  const auto from_taking_by = [&](const ShellCommand& command) -> const KeptFiles& {
    return program_name(command) == "mv" ? from_moving : from_removing;
  };
  const auto holds_named = [](const KeptFiles& kept, const Surroundings::Place& it) {
    // Old locks of git's are nobody's files.
    const bool is_lock =
        it.real.native().find("/.git/") != std::string::npos && it.real.extension() == ".lock";
    return kept.hold_named && it.is_file && !is_lock && kept.hold_named(it.file);
  };
  const auto look_at = [&](const ShellCommand& command, const path& place) {
    const auto touched = touched_by(command).value_or(Touched());
    const auto git = walk.git_call(command, place);
    const auto places = [&](const std::vector<ShellWord>& words, const path& from,
                            const KeptFiles& kept, bool removes) {
      std::vector<path> all;
      for (const ShellWord& word : words) {
        // What "find" puts there is looked at below, and "{}" itself would be the whole folder.
        if (removes && command.gets_more && word.text.find("{}") != word.text.npos) continue;
        auto meant = walk.all_files_of(word, from);
        // Git writes what it has itself, and who moves a file takes another away.
        const bool may_be_any = !meant.is_all && (removes || !git);
        const auto& note = (program_name(command) == "mv" ? from_removing : kept).note_unsure;
        if (may_be_any && note) note(known_folder(word, from));
        // What the environment may have in a variable is mostly a folder of builds.
        is_unsure |= removes && !walk.values_of(word, from);
        std::ranges::move(meant.files, std::back_inserter(all));
      }
      auto meant_by_all = places_of(all, place, kept, around);
      if (is_guess) std::erase_if(meant_by_all, [](const auto& it) { return it.real.empty(); });
      return meant_by_all;
    };
    const auto write = [&](const std::vector<ShellWord>& words, const path& from) {
      for (const auto& written : places(words, from, from_writing, false)) {
        if (!found && from_writing.hold(written.file)) found = written.file;
      }
    };
    const auto remove = [&](const std::vector<ShellWord>& words, const path& from,
                            const KeptFiles& kept) {
      for (const auto& it : places(words, from, kept, true)) {
        if (kept.hold(it.file)) found = it.file;
        if (found || !it.is_directory || (!touched.removes_below && !git)) continue;
        found = ShownSearch(touched, place, around).find(it.file, kept);
        if (found && found->empty()) found.reset();
      }
      if (found || !kept.hold_named) return;
      // "rm dist/*.js" is about a folder, and what another command has found stands nowhere.
      std::vector<ShellWord> named = words;
      std::erase_if(named, [&](const ShellWord& it) {
        return it.written.empty() || !it.lines.empty() ||
               std::ranges::any_of(walk.texts_of(it, from), [](const path& text) {
                 return text.filename().native().starts_with('*');
               });
      });
      for (const auto& it : places(named, from, kept, true)) {
        if (holds_named(kept, it)) found = it.file;
      }
    };
    const auto fill = [&](const std::vector<ShellWord>& words, const path& from) {
      // A patch changes what somebody has read, and not what he ignores.
      const bool is_patch = git || program_name(command) == "patch";
      if (from_writing.note_unsure && is_patch) return;
      for (const auto& it : places(words, from, from_writing, false)) {
        if (found || !it.is_directory) continue;
        if (from_writing.note_unsure) {
          from_writing.note_unsure(it.file);
          continue;
        }
        found = ShownSearch(touched, place, around).find(it.file, from_writing);
        if (found && found->empty()) found.reset();
      }
    };
    write(command.outputs, place);
    write(touched.changed, place);
    if (from_writing.note_unsure) {
      for (const path& file : files_given(command, place, walk)) from_writing.note_unsure(file);
    } else if (makes_hard_links(command)) {
      write(touched.copied, place);
    } else if (touched.script_writes || touched.script_removes) {
      std::vector<ShellWord> named = touched.shown;
      std::erase_if(named,
                    [&](const ShellWord& it) { return contains(touched.only_read, it.text); });
      for (const auto& it : places(named, place, from_writing, false)) {
        is_unsure |=
            (touched.script_writes && from_writing.hold(it.file)) ||
            (touched.script_removes &&
             (from_removing.hold(it.file) || holds_named(from_removing, it) ||
              (it.is_directory && ShownSearch({}, place, around).find(it.file, from_removing))));
      }
    }
    remove(touched.removed, place, from_taking_by(command));
    fill(touched.filled, place);
    if (git && git->is_there) {
      const auto changed = git->files_changed();
      write(changed.written, git->directory);
      remove(changed.removed, git->directory, from_removing);
      fill(changed.filled, git->directory);
      const auto cleared = git->files_cleared(around);
      is_unsure |= !cleared.is_all;
      for (const path& file : cleared.written) {
        if (!found && from_writing.hold(file)) found = file;
      }
      // A pull might replace any ignored file, and hardly ever does. One from a folder brings what
      // an agent may have put there for that.
      const auto is_from_here = [&](const ShellWord& word) {
        return std::ranges::any_of(walk.texts_of(word, git->directory), [](std::string_view it) {
          return it.find_first_of("./") == 0 || it.starts_with("file:");
        });
      };
      const bool only_might = git->subcommand() == "pull" && !from_removing.note_unsure &&
                              std::ranges::none_of(git->command.words, is_from_here);
      for (const path& file : cleared.removed) {
        if (!found && !only_might && from_removing.hold(file)) found = file;
      }
    }
  };
  const auto look_at_all = [&](const ShellCommand& command, const path& place) {
    look_at(command, place);
    if (found || !command.gets_more) return found.has_value();
    // Finding out which words it gets takes a while, so first some word stands for them.
    ShellCommand more = command;
    more.words.push_back({.text = "x"});
    const auto touched = touched_by(more).value_or(Touched());
    const auto git = walk.git_call(more, place);
    const bool removes = !touched.removed.empty() || (git && !git->files_changed().removed.empty());
    const bool writes = !touched.changed.empty() || (git && !git->files_changed().written.empty());
    const bool may_write = from_writing.note_unsure && !says_what_it_changes(more);
    if (!removes && !writes && !may_write) return false;
    const auto whole = walk.with_more(command, place);
    is_unsure |= removes && !whole;
    const auto& note = (removes ? from_taking_by(command) : from_writing).note_unsure;
    if (!whole && note && (removes || (writes && !git))) note({});
    for (const ShellCommand& it : whole.value_or(std::vector<ShellCommand>())) {
      if (!found) look_at(it, place);
    }
    return found.has_value();
  };
  walk.run([&](const ShellCommand& command, const path& place) {
    if (look_at_all(command, place)) return true;
    const auto bare =
        from_writing.note_unsure ? std::nullopt : walk.without_unknown(command, place);
    is_guess = true;
    for (const ShellCommand& it : read_line(bare.value_or("")).commands) {
      is_unsure |= look_at_all(it, place);
      found.reset();
    }
    is_guess = false;
    return false;
  });
  if (found) return found->lexically_normal();
  return is_unsure ? kNobodyKnows : std::nullopt;
}

bool may_change_any(const ShellLine& line) {
  return !std::ranges::all_of(line.commands, says_what_it_changes);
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
