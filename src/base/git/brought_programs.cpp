#include "base/git/brought_programs.h"

#include <unistd.h>

#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/git_setting.h"
#include "base/text/ascii.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Settings that start no program, or not with that value. Git has many others, and gets new ones.
constexpr std::string_view kHarmless =
    " advice.* alias.* author.* blame.* branch.* checkout.* clean.* color.* commit.* committer.* "
    "core.attributesfile core.autocrlf core.bare core.commentchar core.commitgraph "
    "core.compression core.editor=emacs core.editor=nano core.editor=vi core.editor=vim core.eol "
    "core.excludesfile core.filemode core.fsmonitor=false core.fsmonitor=true "
    "core.hookspath=/dev/null core.ignorecase core.logallrefupdates core.multipackindex "
    "core.pager core.precomposeunicode core.preloadindex core.quotepath "
    "core.repositoryformatversion core.safecrlf core.sharedrepository core.sparsecheckout "
    "core.sparsecheckoutcone core.symlinks core.untrackedcache core.whitespace core.worktree "
    "credential.helper= credential.helper=cache credential.usehttppath credential.username "
    "diff.algorithm diff.colormoved diff.renamelimit diff.renames diff.tool extensions.* "
    "feature.* fetch.* filter.clean=git-lfs clean -- %f filter.process=git-lfs filter-process "
    "filter.process=git-lfs filter-process --skip filter.required filter.smudge=git-lfs smudge -- "
    "%f filter.smudge=git-lfs smudge --skip -- %f format.* gc.auto gc.pruneexpire gc.reflogexpire "
    "gitflow.* gpg.format gui.* http.postbuffer http.version i18n.* index.* init.defaultbranch "
    "lfs.access lfs.fetchexclude lfs.fetchinclude lfs.locksverify lfs.repositoryformatversion "
    "lfs.url log.* maintenance.* merge.autostash merge.conflictstyle merge.ff merge.log "
    "merge.name merge.renamelimit merge.renames merge.renormalize merge.stat merge.tool notes.* "
    "pack.* pager.* protocol.version pull.* push.* rebase.* receive.* remote.fetch "
    "remote.followremotehead remote.gh-resolved remote.mirror remote.partialclonefilter "
    "remote.promisor remote.prune remote.prunetags remote.push remote.pushdefault remote.pushurl "
    "remote.tagopt remote.url repack.* rerere.* revert.* stash.* status.* submodule.active "
    "submodule.branch submodule.fetchjobs submodule.fetchrecursesubmodules submodule.ignore "
    "submodule.recurse submodule.update=checkout submodule.update=merge submodule.update=none "
    "submodule.update=rebase submodule.url tag.* uploadpack.* user.* ";

bool is_harmless(const std::string& setting) {
  return kHarmless.find(" " + setting + " ") != kHarmless.npos;
}

// Whether a link leads out of a repository, by its real path. Git writes behind links, such as the
// name of a branch into a log, and that may be any file of the user's.
bool leads_out(const fs::path& repository) {
  // Below these, and "objects/12", all files are named by what they hold, or belong to a submodule.
  static const std::set<fs::path> kMany = {"annex/objects", "lfs/objects", "modules"};
  std::vector<fs::path> folders = {repository};
  while (!folders.empty()) {
    const fs::path folder = std::move(folders.back());
    folders.pop_back();
    const bool has_objects = folder == repository / "objects";
    std::error_code error, is_gone;
    // A folder itself says which of its entries are links. There may be a file for each branch.
    for (fs::directory_iterator it(folder, error), end; !error && it != end; it.increment(error)) {
      const fs::path& place = it->path();
      if (it->is_symlink(is_gone)) {
        const fs::path target = folder / fs::read_symlink(place, is_gone);
        if (!is_within(fs::weakly_canonical(target, is_gone), repository)) return true;
      } else if (it->is_directory(is_gone) &&
                 !(has_objects && place.filename().native().size() == 2) &&
                 !kMany.contains(place.lexically_relative(repository))) {
        folders.push_back(place);
      }
    }
  }
  return false;
}

bool has_hooks(const fs::path& directory) {
  return std::ranges::any_of(entries_in(directory / "hooks"), [](const fs::path& hook) {
    std::error_code error;
    return hook.extension() != ".sample" && !fs::is_directory(hook, error) &&
           ::access(hook.c_str(), X_OK) == 0;
  });
}

// Whether any in these files starts a program, or in those that they include.
bool have_programs(std::vector<fs::path> files, ItsPrograms runs) {
  std::set<fs::path> seen;
  while (!files.empty()) {
    const fs::path file = std::move(files.back());
    files.pop_back();
    std::error_code error;
    if (!fs::exists(file, error) && !error) continue;
    if (!seen.insert(fs::weakly_canonical(file, error)).second) continue;
    if (error || !readable_file(file, kLargestSettings)) return true;
    for (const GitSetting& it : settings_in(file)) {
      const std::string section =
          to_lower(it.section.substr(0, it.section.find_first_of(". \t\"")));
      const std::string name = section + "." + to_lower(it.name);
      const std::string value = it.value.value_or("true");
      if (name == "include.path" || name == "includeif.path") {
        // "~/x", and what later versions of git read there.
        if (value.find_first_of("%:~") == 0) return true;
        files.push_back(file.parent_path() / value);
        continue;
      }
      // Only who looks has differences shown by programs.
      const bool is_needless = (name == "core.hookspath" && runs != ItsPrograms::all) ||
                               // Git gets another one (run_git.cpp).
                               (name == "core.sshcommand" && runs == ItsPrograms::all_but_hooks) ||
                               (section == "diff" && runs != ItsPrograms::filters);
      if (!is_needless && !is_harmless(name) && !is_harmless(section + ".*") &&
          !is_harmless(name + "=" + value)) {
        return true;
      }
    }
  }
  return false;
}

}  // namespace

bool brings_programs(const GitDirectories& git, ItsPrograms runs) {
  std::vector<fs::path> settings;
  // A tree that is set apart has settings of its own, and links to the rest.
  for (const fs::path& it : std::set{git.shared, settings_directory(git.own), git.own}) {
    if (runs == ItsPrograms::all && has_hooks(it)) return true;
    settings.insert(settings.end(), {it / "config", it / "config.worktree"});
  }
  std::error_code is_gone;
  return have_programs(std::move(settings), runs) ||
         (runs != ItsPrograms::filters && leads_out(fs::weakly_canonical(git.shared, is_gone)));
}

}  // namespace brask
