#include "base/git/brought_programs.h"

#include <re2/re2.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/process/find_program.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What people and tools have in the settings of a repository, and what starts no program, or not
// with that value. Git has many others, and gets new ones.
constexpr std::string_view kHarmless =
    " advice.* alias.* apply.whitespace author.* blame.ignorerevsfile branch.* "
    "checkout.defaultremote checkout.guess checkout.workers color.* commit.cleanup "
    "commit.gpgsign commit.template=.gitmessage commit.verbose committer.* core.attributesfile "
    "core.autocrlf core.bare "
    "core.commentchar core.commitgraph core.compression core.editor=nano core.editor=vi "
    "core.editor=vim core.eol core.excludesfile core.filemode core.fscache core.fsmonitor=false "
    "core.fsmonitor=true core.hookspath=/dev/null core.ignorecase core.logallrefupdates "
    "core.longpaths core.multipackindex core.pager core.precomposeunicode core.preloadindex "
    "core.quotepath core.repositoryformatversion core.safecrlf core.sharedrepository "
    "core.sparsecheckout core.sparsecheckoutcone core.symlinks core.trustctime "
    "core.untrackedcache core.whitespace core.worktree credential.helper=cache "
    "credential.usehttppath diff.algorithm diff.binary diff.cachetextconv diff.colormoved "
    "diff.context diff.guitool diff.ignoresubmodules diff.indentheuristic diff.mnemonicprefix "
    "diff.noprefix diff.renamelimit diff.renames diff.submodule=log diff.submodule=short "
    "diff.tool diff.wordregex diff.xfuncname "
    "extensions.* feature.* fetch.fsckobjects fetch.parallel fetch.prune "
    "fetch.prunetags fetch.recursesubmodules fetch.writecommitgraph "
    "filter.clean=git-lfs clean -- %f filter.process=git-lfs filter-process filter.required "
    "filter.smudge=git-lfs smudge -- %f format.pretty gc.auto "
    "gc.packrefs gc.pruneexpire gc.reflogexpire git-town.* gitflow.* github.* gpg.format gui.* "
    "http.postbuffer http.version hub.* i18n.* index.* init.defaultbranch lfs.access "
    "lfs.concurrenttransfers lfs.locksverify lfs.repositoryformatversion log.* maintenance.* "
    "merge.conflictstyle merge.ff merge.log merge.name merge.renamelimit merge.renames "
    "merge.renormalize merge.tool pack.* pager.branch=false pager.diff=false pager.log=false "
    "protocol.version pull.* push.* rebase.autosquash rebase.autostash "
    "rebase.updaterefs receive.denycurrentbranch receive.denynonfastforwards remote.fetch "
    "remote.followremotehead remote.gh-resolved remote.mirror remote.partialclonefilter "
    "remote.promisor remote.prune remote.push remote.pushdefault remote.pushurl remote.tagopt "
    "remote.url rerere.* status.* submodule.active submodule.branch submodule.fetchjobs "
    "submodule.ignore submodule.recurse submodule.update=checkout submodule.update=merge "
    "submodule.update=none submodule.update=rebase submodule.url tag.* transfer.fsckobjects "
    "user.* worktree.guessremote ";

std::string section_of(const GitSetting& it) { return it.name.substr(0, it.name.find('.')); }
// Without what is between, such as "origin".
std::string short_name_of(const GitSetting& it) {
  return section_of(it) + it.name.substr(it.name.rfind('.'));
}

bool is_harmless(const GitSetting& it) {
  const std::string name = short_name_of(it);
  const auto is_listed = [](const std::string& setting) {
    return kHarmless.find(" " + setting + " ") != kHarmless.npos;
  };
  return is_listed(name) || is_listed(name + "=" + it.value) ||
         // These may have git commit any file of the user's.
         (is_listed(section_of(it) + ".*") && name != "branch.mergeoptions" &&
          // By such names git looks for the programs that reach a server, or keep passwords.
          !it.name.starts_with("alias.remote-") && !it.name.starts_with("alias.credential-"));
}

// Git knows their names, also in a folder that nobody can list.
bool has_hooks(const fs::path& folder, ItsPrograms runs) {
  std::error_code error;
  if (runs == ItsPrograms::for_looks) {
    // The others never hear of who looks, nor of what git fetches for him.
    constexpr const char* kHear[] = {"post-index-change", "pre-auto-gc", "reference-transaction"};
    return std::ranges::any_of(kHear,
                               [&](const char* it) { return fs::exists(folder / it, error); });
  }
  return runs == ItsPrograms::all &&
         ((fs::exists(folder, error) && ::access(folder.c_str(), R_OK) != 0) ||
          std::ranges::any_of(entries_in(folder), [&](const fs::path& hook) {
            return hook.extension() != ".sample" && is_program(hook) && !is_of_lfs(hook);
          }));
}

// Whether there are any for that tree in these directories of its repository, of which git reads
// the settings together. What these include counts as well: only git itself knows where it is.
bool has_any(const std::vector<fs::path>& directories, const fs::path& top, ItsPrograms runs) {
  std::vector<GitSetting> all;
  for (const fs::path& directory : directories) {
    if (has_hooks(directory / "hooks", runs)) return true;
    for (const char* file : {"config", "config.worktree"}) {
      std::error_code error;
      const bool is_there = fs::exists(directory / file, error);
      const auto found = is_there ? settings_in(directory / file) : std::vector<GitSetting>();
      if (error || !found) return true;
      all.insert(all.end(), found->begin(), found->end());
    }
  }
  const bool looks = runs == ItsPrograms::for_looks;
  const bool is_partial = std::ranges::any_of(all, [](const GitSetting& it) {
    return it.name.ends_with(".promisor") || it.name.ends_with(".partialclonefilter") ||
           it.name == "extensions.partialclone";
  });
  return std::ranges::any_of(all, [&](const GitSetting& it) {
    const std::string name = short_name_of(it);
    if (name == "core.hookspath" && runs != ItsPrograms::all) {
      // Only git knows where it finds some.
      return looks && (it.value.find_first_of("~%:") == 0 || has_hooks(top / it.value, runs));
    }
    // Git gets another one (run_git.cpp), and who looks needs one only for what a clone lacks.
    const bool is_needless = (name == "core.sshcommand" &&
                              (runs == ItsPrograms::all_but_hooks || (looks && !is_partial))) ||
                             // Only who looks has differences shown by programs.
                             (section_of(it) == "diff" && runs != ItsPrograms::filters && !looks);
    return !is_needless && !is_harmless(it);
  });
}

// Whether there is more in a repository than it has for all, wherever it lies. Git keeps submodules
// there, and takes them up again with a branch that has them. And it writes behind links, such as
// the name of a branch into a log: one that leads out may have it write anywhere.
bool hides_any(const GitDirectories& git, ItsPrograms runs) {
  std::error_code is_gone;
  const fs::path repository = fs::weakly_canonical(git.shared, is_gone);
  // Git takes up none of the other trees, and those that are set apart keep settings for longer.
  const fs::path apart = repository / kApart, trees = repository / "worktrees";
  std::vector<fs::path> folders = {repository};
  if (git.is_apart()) folders.push_back(settings_directory(git.own));
  while (!folders.empty()) {
    const fs::path folder = std::move(folders.back());
    folders.pop_back();
    std::error_code error;
    // A folder itself says which of its entries are links. There may be a file for each branch.
    for (fs::directory_iterator it(folder, error), end; !error && it != end; it.increment(error)) {
      const fs::path &place = it->path(), name = place.filename();
      const bool is_link = it->is_symlink(is_gone);
      const bool is_note = name == "commondir" && folder.parent_path() != trees;
      if ((is_note || name == "objects") && has_any({folder}, folder, runs)) return true;
      if (is_link || is_note) {
        const fs::path target =
            is_link ? folder / fs::read_symlink(place, is_gone) : settings_directory(folder);
        const fs::path real = fs::weakly_canonical(target, is_gone);
        if (!is_within(real, repository) || is_within(real, apart)) return true;
      } else if (place != apart && it->is_directory(is_gone)) {
        folders.push_back(place);
      }
    }
    if (error == std::errc::permission_denied) return true;  // git knows what is in there
  }
  return false;
}

// Whether a command that runs there would start what lies there: as its program, by one such as
// "sh", or by "npx", which prefers the packages of the project.
bool starts_any_in(const fs::path& top, const std::string& command) {
  static const RE2 kWord(R"re(([^\s'"`;|&()<>!]+))re"),
      kPackage(R"re(\bnpx(?:\s+-\S+)*\s+(@?[^\s'"@]+))re");
  std::error_code error;
  std::string word;
  if (RE2::PartialMatch(command, kPackage, &word)) {
    for (const char* place : {"node_modules", "node_modules/.bin"}) {
      if (fs::exists(top / place / word, error)) return true;
    }
  }
  re2::StringPiece rest = command;
  for (bool is_first = true; RE2::FindAndConsume(&rest, kWord, &word); is_first = false) {
    // The second word of "gh auth" means no file, though the tree may have one of that name.
    const fs::path named = word;
    const bool is_there = is_first ? named.has_parent_path() && is_program(top / named)
                                   : (named.has_parent_path() || named.has_extension()) &&
                                         fs::is_regular_file(top / named, error);
    if (is_there && !named.is_absolute()) return true;
  }
  return false;
}

}  // namespace

bool is_of_lfs(const fs::path& hook) {
  static const RE2 kText(
      R"re(#!/bin/sh\ncommand -v git-lfs >/dev/null 2>&1 \|\| \{ (echo|printf) >&2)re"
      R"re(( "([^"$`\\]|\\n)*")+; exit \d; \}\ngit lfs [a-z-]+ "\$@"\n*)re");
  return RE2::FullMatch(readable_file(hook, 4096).value_or(""), kText);
}

bool brings_programs(const GitDirectories& git, ItsPrograms runs) {
  return has_any({settings_directory(git.own), git.own}, git.top, runs) ||
         (runs != ItsPrograms::filters && hides_any(git, runs));
}

bool user_names_any(const GitDirectories& git, ItsPrograms runs, std::vector<GitSetting>& known) {
  if (runs == ItsPrograms::filters) return false;
  const auto is_for_some = [](const GitSetting& it) { return it.name.starts_with("includeif."); };
  if (known.empty() || std::ranges::any_of(known, is_for_some)) known = settings_that_hold(git.own);
  return std::ranges::any_of(known, [&](const GitSetting& it) {
    if (is_harmless(it)) return false;
    if (it.name != "core.hookspath") return starts_any_in(git.top, it.value);
    const bool is_whole = it.value.starts_with('/') || it.value.starts_with('~');
    return !is_whole && has_hooks(git.top / it.value, runs);
  });
}

}  // namespace brask
