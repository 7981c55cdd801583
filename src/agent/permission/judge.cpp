/*
 * Settles whether a tool call runs at once, is refused, or is put to the user. judge() takes the
 * intents of a call, adds the files it reads, the options that patterns turn into and the meanings
 * of git aliases, and asks the rules about them together. Shell lines, and searches written as
 * such, then pass through look_at(), which gives back a reason to refuse, a reason to ask, whether
 * keys would show and whether the line only looks. A rule's denial comes first, then those looks,
 * and last the mode and the question whether the allowing rules were meant that widely. Helpers
 * share one RealPaths and one Surroundings by reference, and look_at() notes in the former which
 * paths are real.
 */
#include "agent/permission/judge.h"

#include <algorithm>

#include "agent/permission/dangerous_command.h"
#include "agent/permission/foreign_programs.h"
#include "agent/permission/git_call.h"
#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "agent/permission/reached_sites.h"
#include "agent/permission/shown_files.h"
#include "agent/permission/surroundings.h"
#include "agent/permission/unnamed_secrets.h"
#include "agent/tool_effects.h"
#include "base/files/is_within.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/git/trusted.h"
#include "base/process/find_program.h"
#include "base/text/shell_quote.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;
using Intents = std::vector<PermissionIntent>;

bool has_rules_about(const PermissionRuleLists& lists, std::string_view tool,
                     const PermissionIntent& kind, bool also_asked) {
  return std::ranges::any_of(
      lists, [&](const auto& rules) { return has_rules_about(rules, tool, kind, also_asked); });
}

// Commands are looked at elsewhere: see look_at().
bool shows_users_keys(std::string_view tool, const Intents& intents, RealPaths& paths) {
  // Tools that list files are exempt even where keys lie. For others a single path that holds keys
  // is enough.
  return effect_of(tool) != ToolEffect::lists_files &&
         std::ranges::any_of(intents, [&](const PermissionIntent& intent) {
           const auto* read = intent.as<ReadPathIntent>();
           return read && holds_users_keys(read->path, paths);
         });
}

// Stands in where no certain reason is known: look_at() uses it when it can't tell which files are
// meant, and judge() when the look itself fails.
constexpr std::string_view kMayBeAsked = "a rule may be about what it reads, changes or reaches";

// What comes of a line.
struct Seen {
  // Blank means nothing forbids it; judge() takes any other text as a denial and shows it as the
  // reason.
  std::string forbidden = {};  // why it mustn't run, if so
  // A later note replaces an earlier one, so with several questions the last one found is named.
  std::string asked = {};      // what a rule asks about, or might
  bool shows_keys = false;
  // Starts as false, so a look that ends early or throws counts as doing more than looking.
  bool only_looks = false;
};

// An effect of "ask" with a blank site means that something may be reached that nobody can name.
struct SaidOfSites {
  std::optional<PermissionEffect> effect = {};
  std::string site = {};
};

// What rules about certain sites say of a line: an agent that gets no page by "WebFetch" tries
// "curl" next. They ask where nobody can tell which sites it reaches.
SaidOfSites said_of_sites(const ShellLine& line, const path& directory, PermissionRuleLists rules,
                          RealPaths& paths, const Surroundings& around) {
  using enum PermissionEffect;
  // The lists are a copy, so dropping rules here leaves the caller's alone. Rules for everything
  // aren't about certain sites and mustn't trigger the walk below.
  for (auto& list : rules) {
    std::erase_if(list, [](const PermissionRule& rule) { return means_all(rule.resource); });
  }
  if (!has_rules_about(rules, "WebFetch", NetworkIntent(), true)) return {};
  const ReachedSites reached = sites_reached(line, directory, around);
  SaidOfSites said;
  // An address that is asked about doesn't end the loop, as a later one may be denied: with "ask"
  // for the first and "deny" for the second, the second is returned. Among several asks the last
  // address stays.
  for (const std::string& address : reached.addresses) {
    const auto effect = effect_of(rules, "WebFetch", {NetworkIntent{address}}, paths);
    if (effect == ask || effect == deny) said = {effect, address};
    if (effect == deny) return said;
  }
  // Comes after the loop, so that a known denial wins over not knowing. The site found by an
  // earlier ask is kept; otherwise it stays blank.
  if (!reached.is_all) said.effect = ask;
  return said;
}

// "cat *" doesn't mean the user's keys, and "cat ~/.ssh/*" does.
bool names_keys(const PermissionRule& rule, RealPaths& paths) {
  const std::string named = rule.resource.substr(0, rule.resource.find('*'));
  return named == rule.resource || holds_users_keys(named.substr(named.rfind(' ') + 1), paths);
}

// Whether the repository has another meaning for an alias of the user's, by which it does more than
// look.
bool replaces_alias(const GitCall& git, const Surroundings& around) {
  if (!git.may_be_alias()) return false;
  const std::string alias = "alias." + std::string(git.subcommand());
  const auto found =
      around.git(git.directory, {"config", "-z", "--show-scope", "--get-all", alias});
  if (!found) return false;
  // The answer alternates between a scope and a value, so the loop goes in steps of two and skips
  // a last record without a partner. Values of the scopes "local" and "worktree" are the
  // repository's, others the user's, and of several the last one counts, as it does for git.
  const auto records = split_records(*found);
  std::string_view its, users;
  for (std::size_t i = 0; i + 1 < records.size(); i += 2) {
    (records[i] == "local" || records[i] == "worktree" ? its : users) = records[i + 1];
  }
  // All of it must hold: both have a meaning, the two differ, and the repository's does more than
  // read. If the user's is "status -s" and the repository's is "commit", this is true; if the
  // repository's is "status" too, it's false.
  return !its.empty() && !users.empty() && its != users &&
         !only_reads(git.as_aliased(std::string(its)));
}

// Whether it runs what another project may have of its own, there or by any of its words: a yes to
// "npm test" is none to a stranger's. Programs, pictures and databases elsewhere are only used.
bool runs_strange_scripts(const PermissionIntent& intent, bool may_commit, RealPaths& paths,
                          const Surroundings& around) {
  const auto* shell = intent.as<ExecShellIntent>();
  if (!shell) return false;
  const ShellLine line = read_line(shell->command);
  LineWalk walk(line, around.directory_of(shell->workdir, paths.root()), around);
  const auto is_strange = [&](const path& file) {
    return !allows("*", WritePathIntent{file}, paths);  // which means the workspace
  };
  const auto may_have_scripts = [&](const Surroundings::Place& it) {
    // "/" needs its own test, since it lies within none of these places and would otherwise count
    // as a directory with scripts.
    constexpr std::string_view kOfSystem[] = {"/usr", "/etc", "/opt"};
    const bool is_of_system = it.real == "/" || std::ranges::any_of(kOfSystem, [&](auto place) {
                                return is_within(it.real, place);
                              });
    // Files are only opened to tell text from other content where they are on this machine.
    // Elsewhere each file counts as a possible script.
    return !is_of_system && (it.is_directory || it.is_of_process ||
                             (it.is_file && (!around.are_here() || is_text_file(it.file))));
  };
  bool runs_any = false;
  // Who allows commits has git start what the project has for these, and so has a line in which
  // there is more than looks, such as "make".
  const bool runs_its_own =
      may_commit || std::ranges::any_of(line.commands, [&](const ShellCommand& command) {
        // The directory is left blank because only the words matter here, not the place.
        const auto git = read_git_call(command, {});
        return git ? !git->looks() && !git->only_reads() : may_change_any({.commands = {command}});
      });
  // Git starts what a repository brings along.
  const auto starts_strange_ones = [&](const GitCall& git) {
    // On another machine `there` stays empty, so the repository isn't examined and the answer is
    // no. Comparing `shared` makes several working trees of one repository count as the same
    // project.
    const auto there = around.are_here() ? nearest_repository(git.directory) : std::nullopt;
    const auto ours = nearest_repository(paths.root().here().value_or(""));
    const bool is_ours = ours && there && there->shared == ours->shared;
    if (!there || (is_ours && may_commit)) return false;
    // Has to come before the next line, which lets our own repository pass: that one too can give
    // the user's alias another meaning.
    if (!has_yes(*there) && replaces_alias(git, around)) return true;
    // Within our own repository only a line that does nothing but look is still examined, as in
    // other lines the project's own scripts are started anyway.
    if (is_ours && (runs_its_own || !git.looks())) return false;
    try {
      // A command that looks or reads is only asked about programs that matter to its subcommand.
      // For others anything strange in the repository is enough.
      return git.looks() || git.only_reads()
                 ? names_programs(git.subcommand(), git.directory, GitRunner::others, around)
                 : strange_part(git.directory).has_value();
    } catch (const Failure&) {
      return true;  // git can't read what is there, and so the user is asked
    }
  };
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto git = walk.git_call(command, place);
    runs_any = git && starts_strange_ones(*git);
    if (runs_any) return true;
    if (!does_more(command)) return false;
    // Working in a strange directory is already a yes, whatever the words are. The words only
    // matter for a command that may change any file and for which touched_by() has no answer.
    runs_any = is_strange(place);
    if (runs_any || touched_by(command) || !may_change_any({.commands = {command}}))
      return runs_any;
    // From here on each doubt counts as a yes: words that are only known when it runs, and words
    // whose values can't be found out.
    runs_any = command.gets_more;  // which may be any
    std::vector<path> named;
    for (const ShellWord& word : std::span(command.words).subspan(1)) {
      runs_any |= !walk.values_of(word, place);
      for (const ShellWord& value : values_in(word)) {
        std::ranges::move(walk.all_files_of(value, place).files, std::back_inserter(named));
      }
    }
    std::erase_if(named, [&](const path& file) { return !is_strange(file); });
    // The places are only looked up when nothing has settled it yet.
    runs_any = runs_any || std::ranges::any_of(around.look_at(named, place), may_have_scripts);
    return runs_any;
  });
  // The result leaves the walk through `runs_any`. When there was too much to follow, the answer
  // is yes as well.
  return runs_any || around.are_too_many();
}

// Whether the rules that allow a call also mean what people don't read in them: other projects'
// scripts only when they are for all commands, and keys when they name these.
bool are_meant_so(const PermissionRuleLists& rules, std::string_view tool, const Intents& intents,
                  bool shows_keys, RealPaths& paths, const Surroundings& around) {
  // Tries a sample commit against the rules to learn whether commits are allowed in general. A
  // rule for `git *` covers it, and one for `git status` doesn't.
  const bool may_commit = effect_of(rules, tool, {ExecShellIntent{"git commit -m x"}}, paths) ==
                          PermissionEffect::allow;
  const bool is_strange = std::ranges::any_of(intents, [&](const PermissionIntent& intent) {
    return runs_strange_scripts(intent, may_commit, paths, around);
  });
  if (!is_strange && !shows_keys) return true;
  PermissionRuleLists counting = rules;
  for (auto& list : counting) {
    std::erase_if(list, [&](const PermissionRule& it) {
      return it.effect == PermissionEffect::allow && !means_all(it.resource) &&
             (is_strange || !names_keys(it, paths));
    });
  }
  return effect_of(counting, tool, intents, paths) == PermissionEffect::allow;
}

// Goes through one line in stages: sites, files shown, files changed, and last whether it only
// looks. The first reason to forbid it ends the look. The callbacks below write into `seen`,
// `is_private` and `real` while the walks run, so these are only complete after a walk has
// returned.
Seen look_at(const ExecShellIntent& shell, const Standing& standing, bool is_allowed,
             RealPaths& paths, const Surroundings& around) {
  const auto root = paths.root().here();
  const auto& rules = standing.rules;
  const bool allows_all = standing.mode == DaemonPermissionMode::full_access;
  const bool is_kept_by_rules = has_rules_about(rules, "Read", ReadPathIntent(), true);
  const ShellLine line = read_line(shell.command);
  // `ours` are kept from agents in each mode, and `users` also has the user's keys, which don't
  // matter under full access.
  const SecretPlaces ours;
  const auto& also_kept = standing.also_kept;
  const SecretPlaces users(also_kept, SecretPlaces::Keys::users_too, root.value_or(""));
  Seen seen;
  bool is_private = false;
  const auto note_asked = [&](std::optional<PermissionEffect> said, const std::string& what) {
    if (said == PermissionEffect::ask) seen.asked = "a rule asks about " + what;
  };
  path real;  // the last one that is known to have no links
  const auto note_real = [&](const path& file, const path& end) {
    // Paths are compared by their parts, so "/a//b" equals "/a/b". Keeping `end` gives hold_real()
    // the spelling without the double slash.
    if (file == end) real = end;  // `file` is the same, but may have "//" in it
    paths.note_real(file, end);
  };
  const auto holds = [&](const SecretPlaces& places, const path& file) {
    return file == real ? places.hold_real(real.native()) : places.hold(file);
  };
  const auto note_private = [&](const path& file) {
    if (!allows_all) is_private |= root ? holds(users, file) : holds_users_keys(file, paths);
  };
  const auto said_of_reading = [&](const path& file) {
    return is_kept_by_rules ? effect_of(rules, "Read", {ReadPathIntent{file}}, paths)
                            : std::nullopt;
  };
  // Returns true only after it has set `forbidden`. What a rule asks about and what is private is
  // just noted, so that the walk goes on and can still find something forbidden.
  const auto hold = [&](const path& file) {
    if (root && holds(ours, file)) {
      seen.forbidden = "it would read " + file.string() + ", which no agent gets to see";
      return true;
    }
    const auto said = said_of_reading(file);
    if (said == PermissionEffect::deny) {
      seen.forbidden = "it would read " + file.string() + ", which a permission rule forbids";
      return true;
    }
    note_asked(said, "reading " + file.string());
    note_private(file);
    is_private |= also_kept && also_kept(file);
    return false;
  };
  // Tells whether a file leaves the reach of the rule that keeps it. If reading "a.key" is denied
  // and "b.txt" has no rule, taking one to the other is forbidden; if both are denied, nothing is
  // freed. A blank place only asks whether a rule keeps the file at all.
  const auto are_freed = [&](const path& file, const path& place) {
    const auto said = said_of_reading(file);
    if (place.empty()) return said == PermissionEffect::ask || said == PermissionEffect::deny;
    if (!said || said == PermissionEffect::allow || said_of_reading(place) == said) return false;
    note_asked(said, "reading " + file.string());
    if (said == PermissionEffect::ask) return false;
    seen.forbidden = "it would take " + file.string() + " to where no permission rule keeps it";
    return true;
  };
  // When this is false the last tests of this function are skipped, as the answer couldn't let the
  // line through.
  const bool may_look = standing.mode == DaemonPermissionMode::auto_approve ||
                        standing.mode == DaemonPermissionMode::read_only || is_allowed;
  const KeptFiles kept{.hold = hold,
                       .may_lie_below =
                           [&](const path& place) {
                             // A rule may keep a file in any directory, so none can be passed over
                             // once there are rules about reading.
                             if (is_kept_by_rules) return true;
                             if (root) return (allows_all ? ours : users).lie_below(place);
                             return !allows_all &&
                                    (also_kept || has_users_keys_below(place, paths));
                           },
                       .note_real = note_real,
                       .are_freed = are_freed,
                       .note_unsure = note_private};
  const PermissionRuleLists certain = about_certain_files(rules);
  // `tools` and `intent_for` are captured by value because the returned test is used after this
  // call has ended. Unlike `hold`, it doesn't set `forbidden`; the path comes from
  // kept_file_changed().
  const auto forbidden_to = [&](const std::vector<std::string_view>& tools, auto intent_for) {
    return KeptFiles{.hold =
                         [&, tools, intent_for](const path& file) {
                           return std::ranges::any_of(tools, [&](std::string_view tool) {
                             const auto said = effect_of(certain, tool, {intent_for(file)}, paths);
                             note_asked(said, "changing " + file.string());
                             return said == PermissionEffect::deny;
                           });
                         },
                     .note_real = note_real};
  };
  const auto write = [](const path& file) { return PermissionIntent(WritePathIntent{file}); };
  const auto remove = [](const path& file) { return PermissionIntent(DeletePathIntent{file}); };
  const bool keeps_changes = has_rules_about(certain, "Write", write({}), true) ||
                             has_rules_about(certain, "Edit", write({}), true) ||
                             has_rules_about(certain, "Delete", remove({}), true);
  const path directory = around.directory_of(shell.workdir, paths.root());
  const auto [said, site] = said_of_sites(line, directory, rules, paths, around);
  if (said == PermissionEffect::deny) {
    seen.forbidden = "it would reach " + site + ", which a permission rule forbids";
    return seen;
  }
  note_asked(said, "reaching " + (site.empty() ? "sites, and nobody can tell which" : site));
  // Another machine is asked nothing that doesn't matter.
  if (!root && !may_look && !is_kept_by_rules && !keeps_changes) return seen;

  // A result while `forbidden` is still blank means that nobody can tell whether a kept file is
  // shown. That rules out "only looks" and may lead to a question.
  const bool is_unsure = kept_file_shown(line, directory, kept, around).has_value();
  if (!seen.forbidden.empty()) return seen;
  seen.shows_keys = is_private;
  // Who only forbids to write in "dist" has nothing against "rm -r dist".
  KeptFiles from_removing = forbidden_to({"Delete"}, [](const path& file) {
    return PermissionIntent(DeletePathIntent{file, true});
  });
  // A path that the line names itself is tested without the flag that the intent above sets.
  from_removing.hold_named = forbidden_to({"Delete"}, remove).hold;
  const auto changed =
      keeps_changes ? kept_file_changed(line, directory, forbidden_to({"Write", "Edit"}, write),
                                        from_removing, from_removing, around)
                    : std::nullopt;
  // Three outcomes: no value when nothing kept is changed, a path when it is, and a blank path
  // when nobody can tell. The last isn't forbidden here but asked about further down.
  if (changed && !changed->empty()) {
    seen.forbidden = "it would change " + changed->string() + ", which a permission rule forbids";
    return seen;
  }
  const GitRunner runner = standing.is_other_program ? GitRunner::others : GitRunner::ours;
  // Commands of other programs have all keys of the user in their environment.
  const bool may_tell_keys = standing.is_other_program && tells_keys(line, root.has_value());
  // The order saves work: the tests that look at files and git only run once the plain conditions
  // and the words of the line have passed.
  seen.only_looks =
      may_look && !is_unsure && !is_private && !may_tell_keys &&
      only_reads(shell.command, shell.powershell) &&
      !secret_shown_unnamed(line, directory, around) &&
      is_held_to_looking(line, directory, runner, around, is_kept_by_rules || also_kept);
  // A reason that a rule gave is more exact, so this general one only fills a gap.
  const bool may_be_asked = changed || (is_unsure && is_kept_by_rules);
  if (may_be_asked && seen.asked.empty()) seen.asked = std::string(kMayBeAsked);
  return seen;
}

// What the aliases of git in these lines stand for.
Intents meant_by_aliases(const Intents& intents, const WorkingDirectory& root,
                         const Surroundings& around) {
  Intents meant;
  for (const PermissionIntent& intent : intents) {
    const auto* shell = intent.as<ExecShellIntent>();
    if (!shell) continue;
    const path directory = around.directory_of(shell->workdir, root);
    for (std::string& line : meant_by_aliases(shell->command, directory, around)) {
      // Directory and kind of shell are those of the original line, so that the meaning is judged
      // where it would run.
      meant.push_back(ExecShellIntent{std::move(line), shell->workdir, shell->powershell});
    }
  }
  return meant;
}

// What a shell makes of commands where a pattern stands for a file that is called like an option.
Intents with_options_found(const Intents& intents, const WorkingDirectory& root,
                           const Surroundings& around) {
  Intents found;
  for (const PermissionIntent& intent : intents) {
    const auto* shell = intent.as<ExecShellIntent>();
    if (!shell) continue;
    const ShellLine line = read_line(shell->command);
    try {
      LineWalk walk(line, around.directory_of(shell->workdir, root), around);
      walk.run([&](const ShellCommand& command, const path& place) {
        const auto meant = walk.with_options_found(command, place);
        // Takes `place` rather than the line's own directory: in "cd sub && rm *" the pattern is
        // about files in "sub".
        if (meant) found.push_back(ExecShellIntent{*meant, place, shell->powershell});
        return false;
      });
    } catch (const std::exception&) {
      // No line is refused for what nobody can look up.
    }
  }
  return found;
}

}  // namespace

PermissionRuleLists about_certain_files(PermissionRuleLists lists) {
  for (auto& rules : lists) {
    std::erase_if(rules, [](const PermissionRule& rule) {
      return rule.effect == PermissionEffect::ask && means_all(rule.resource);
    });
  }
  return lists;
}

PermissionPort::FileTest files_kept_by(const PermissionRuleLists& lists, std::string_view tool,
                                       const RealPaths& paths, bool also_asked) {
  std::vector<PermissionPort::FileTest> tests;
  for (const auto& rules : lists) {
    // A list that keeps nothing gives an empty test, and calling such a one would throw.
    if (auto kept = files_kept_by(rules, tool, paths, also_asked)) tests.push_back(std::move(kept));
  }
  return kept_by_any(std::move(tests));
}

PermissionPort::FileTest kept_by_any(std::vector<PermissionPort::FileTest> tests) {
  // An empty function rather than one that says no, so that callers can tell that nothing is kept
  // without trying files.
  if (tests.empty()) return {};
  return [tests = std::move(tests)](const path& file) {
    return std::ranges::any_of(tests, [&](const auto& keeps) { return keeps(file); });
  };
}

// Intents are gathered first, because each addition can make the rule's answer stricter. The
// answer has to be final before because_of() is called, as that reads `rule` by reference.
Verdict judge(const Standing& standing, std::string_view tool, const Intents& given,
              const std::vector<std::string>& reads, RealPaths& paths) {
  using enum PermissionEffect;
  using Mode = DaemonPermissionMode;
  Intents intents = given;
  for (const std::string& file : reads) intents.push_back(ReadPathIntent{file});
  const auto surroundings = surroundings_of(paths.workspace());
  const Surroundings& around = *surroundings;
  bool only_looks = true;
  auto rule = effect_of(standing.rules, tool, intents, paths);
  // Only looked for when the rules allow the call, since that is the answer such an option could
  // overturn.
  const Intents found =
      rule == allow ? with_options_found(intents, paths.root(), around) : Intents();
  intents.insert(intents.end(), found.begin(), found.end());
  if (!found.empty()) rule = effect_of(standing.rules, tool, intents, paths);
  const bool has_rules =
      std::ranges::any_of(standing.rules, [](const auto& rules) { return !rules.empty(); });
  if (has_rules && rule != deny) {
    const Intents meant = meant_by_aliases(intents, paths.root(), around);
    // The stricter of both answers counts: if "git st" is allowed but stands for something denied,
    // the call is denied.
    if (!meant.empty()) rule = stricter(rule, effect_of(standing.rules, tool, meant, paths));
    intents.insert(intents.end(), meant.begin(), meant.end());
    // It runs as it is written, and not in the way that keeps git from doing more than looking.
    only_looks = meant.empty();
  }
  // A rule's permission doesn't carry over to agents of other programs; they go on to a question
  // unless the mode lets them through.
  const bool is_allowed = rule == allow && !standing.is_other_program;
  // After a look in vain neither auto-approve nor an allowing rule brings another try, but
  // read-only mode still does.
  const bool may_look =
      standing.mode == Mode::read_only ||
      ((standing.mode == Mode::auto_approve || is_allowed) && !standing.looked_in_vain);
  const auto because_of = [&](std::string why) {
    if (!found.empty()) {
      return why + ", because a file is called like an option: `" + resource_of(found[0]) + "`";
    }
    for (const PermissionIntent& intent : intents) {
      const std::string command =
          command_with(rule, standing.rules, tool, intent, may_look && !rule, paths);
      if (!command.empty()) return why + ", because of " + command;
    }
    return why;
  };
  if (rule == deny) {
    return {deny, because_of("denied by permission rule for `" + std::string(tool) + "`")};
  }

  const bool is_private =
      standing.mode != Mode::full_access && shows_users_keys(tool, intents, paths);
  const bool asks = rule == ask || standing.needs_user || is_private;
  // A call without intents of its own has nothing to look at. What it reads has already been
  // weighed by the rules and the test for keys above.
  if (given.empty() && !asks) return {allow};

  bool shows_keys = false;
  // What a rule asks about, or might, since nobody can tell.
  std::string unsure, danger;
  // Adds one look to the state of the whole call and returns the reason to forbid, if any.
  // `only_looks` can only turn from true to false, so a single line that does more settles it for
  // all.
  const auto see = [&](const ExecShellIntent& command) {
    Seen seen;
    try {
      seen = look_at(command, standing, rule == allow, paths, around);
    } catch (const std::exception&) {  // no line is refused for what nobody can look up
      // A failed look leaves `seen` as it began: not forbidden, but not known to only look either.
      // It becomes a question of its own only if there are rules about files that the line might
      // touch.
      if (has_rules_about(standing.rules, "Read", ReadPathIntent(), true) ||
          has_rules_about(standing.rules, "Edit", WritePathIntent(), true) ||
          has_rules_about(standing.rules, "Delete", DeletePathIntent(), true)) {
        seen.asked = kMayBeAsked;
      }
    }
    only_looks &= seen.only_looks;
    if (!seen.asked.empty()) unsure = seen.asked;
    shows_keys |= seen.shows_keys;
    return seen.forbidden;
  };
  for (const PermissionIntent& intent : intents) {
    const auto* read = intent.as<ReadPathIntent>();
    if (const auto* shell = intent.as<ExecShellIntent>()) {
      const std::string forbidden = see(*shell);
      if (!forbidden.empty()) return {deny, forbidden};
      // The first danger found stays, while `unsure` is overwritten by later reasons.
      if (danger.empty()) danger = classify_dangerous_command(shell->command).value_or("");
      const auto may_forbid = [&](const auto& it) { return may_be_forbidden(it, tool, *shell); };
      if (std::ranges::any_of(standing.rules, may_forbid))
        unsure = "it may run what a rule forbids";
      // PowerShell has other quotes.
      const bool is_lost = !shell->powershell && read_line(shell->command).is_lost;
      if (is_lost || around.are_too_many()) unsure = "nobody can read it to its end";
    } else if (read && read->searches) {
      // Nobody knows how the tool searches: it may show what is in the files, also in hidden ones.
      const bool shows = !see({.command = "rg --hidden x -- " + shell_quote(read->path)}).empty();
      if (shows) unsure = "it may show what a rule forbids";
    } else {
      // A plain reading counts as looking. Custom intents do only when the call is known to be
      // harmless, and network access only for agents of other programs; other kinds, such as
      // writing, end it.
      only_looks &= read || (intent.as<CustomIntent>() && standing.is_harmless) ||
                    (intent.as<NetworkIntent>() && standing.is_other_program);
    }
  }
  // Has to wait for the end of the loop, since any of the intents may do more than look.
  if (standing.mode == Mode::read_only && !only_looks) {
    return {deny, "tool `" + std::string(tool) + "` blocked by read-only permission mode"};
  }
  const bool is_free = !asks && unsure.empty();
  // Under full access a dangerous command runs too; only a rule, a doubt or a call that needs the
  // user stops it here.
  if (is_free && standing.mode == Mode::full_access) return {allow};
  // are_meant_so() stands last because it walks the lines again and may ask git.
  const bool is_ruled = is_allowed && unsure.empty() && danger.empty() &&
                        are_meant_so(standing.rules, tool, intents, shows_keys, paths, around);
  if (is_free && may_look && only_looks) {
    // `unasked` marks a call that runs because it only looks: in read-only mode, or where no rule
    // would have let it through alone.
    return {.effect = allow, .unasked = standing.mode == Mode::read_only || !is_ruled};
  }
  if (is_ruled) return {allow};
  const std::string usual =
      may_look ? "it may do more than look, and no rule allows it" : "no rule allows it";
  // The first that applies is told, from a rule's own question down to the general case. The last
  // text is left for an allowed call of our own agent in which are_meant_so() found more than the
  // rule was made for.
  const std::string why = rule == ask                ? because_of("a rule asks about it")
                          : !unsure.empty()          ? unsure
                          : is_private || shows_keys ? "it shows keys, or what is hidden at home"
                          : !danger.empty()          ? danger
                          : rule != allow            ? because_of(usual)
                          : standing.is_other_program
                              ? "no rule allows anything to agents of other programs"
                              : "it may start what a project brings along, and only a rule for "
                                "`git *` or `*` allows that";
  // `is_usual` is only true for the bare text; once because_of() has added a command, the reason
  // is worth showing.
  return {.effect = ask, .why = why, .danger = danger, .is_usual = why == usual};
}

std::string with_reason(const Verdict& verdict, const std::string& text) {
  // A danger takes the place of the reason: the text gets "[HIGH RISK: ...]" in front and nothing
  // behind. Without one, a reason follows in brackets unless it is the usual one or blank.
  if (!verdict.danger.empty()) return "[HIGH RISK: " + verdict.danger + "] " + text;
  return verdict.is_usual || verdict.why.empty() ? text : text + " (" + verdict.why + ")";
}

std::string secret_shown_by(const ExecShellIntent& command, RealPaths& paths) {
  const auto around = surroundings_of(paths.workspace());
  const path directory = around->directory_of(command.workdir, paths.root());
  const auto secret = secret_shown_unnamed(read_line(command.command), directory, *around);
  // Gives the bare file name without its directory, and blank text when no such file is found.
  return secret ? secret->filename().string() : "";
}

bool only_looks(const ExecShellIntent& command, WorkspacePort& workspace,
                const PermissionPort::FileTest& kept) {
  // Settles most of it by the words alone, before anything is looked up in the workspace.
  if (!only_reads(command.command, command.powershell)) return false;  // asks nobody
  // The workspace outlives this call.
  RealPaths paths(std::shared_ptr<WorkspacePort>(std::shared_ptr<void>(), &workspace));
  const PermissionRuleLists none;
  const Standing looking{.mode = DaemonPermissionMode::read_only, .rules = none, .also_kept = kept};
  // Read-only mode is what makes look_at() go through its last tests, so it doesn't matter that no
  // rule allows the line. With no rules, `kept` and the secret places decide which files count.
  return look_at(command, looking, false, paths, *surroundings_of(workspace)).only_looks;
}

}  // namespace brask
