#include "base/git/brought_programs.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <set>
#include <string>
#include <string_view>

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
    " advice.* alias.* apply.* author.* blame.* branch.* checkout.* clean.* color.* column.* "
    "commit.* committer.* core.abbrev core.attributesfile core.autocrlf core.bare "
    "core.bigfilethreshold core.commentchar core.commitgraph core.compression core.editor=emacs "
    "core.editor=nano core.editor=vi core.editor=vim core.eol core.excludesfile core.filemode "
    "core.fscache core.fsmonitor=false core.fsmonitor=true core.hookspath=/dev/null "
    "core.ignorecase core.logallrefupdates core.longpaths core.multipackindex core.notesref "
    "core.pager core.precomposeunicode core.preloadindex core.protecthfs core.protectntfs "
    "core.quotepath core.repositoryformatversion core.safecrlf core.sharedrepository "
    "core.sparsecheckout core.sparsecheckoutcone core.splitindex core.symlinks core.trustctime "
    "core.untrackedcache core.whitespace core.worktree credential.helper= "
    "credential.helper=cache credential.usehttppath credential.username "
    "diff.algorithm diff.colormoved diff.renamelimit diff.renames diff.tool extensions.* "
    "feature.* fetch.* filter.clean=git-lfs clean -- %f filter.process=git-lfs filter-process "
    "filter.process=git-lfs filter-process --skip filter.required filter.smudge=git-lfs smudge "
    "-- %f filter.smudge=git-lfs smudge --skip -- %f format.* fsck.* gc.auto gc.autodetach "
    "gc.autopacklimit gc.packrefs gc.pruneexpire gc.reflogexpire gc.reflogexpireunreachable "
    "gc.worktreepruneexpire gitflow.* gpg.format gui.* http.lowspeedlimit http.lowspeedtime "
    "http.postbuffer http.version i18n.* index.* init.defaultbranch lfs.access lfs.fetchexclude "
    "lfs.fetchinclude lfs.locksverify lfs.repositoryformatversion lfs.url log.* maintenance.* "
    "merge.autostash merge.conflictstyle merge.ff merge.log merge.name merge.renamelimit "
    "merge.renames merge.renormalize merge.stat merge.tool notes.* pack.* pager.* "
    "protocol.version pull.* push.* rebase.* receive.* remote.fetch remote.followremotehead "
    "remote.gh-resolved remote.mirror remote.partialclonefilter remote.promisor remote.prune "
    "remote.prunetags remote.push remote.pushdefault remote.pushurl remote.skipdefaultupdate "
    "remote.skipfetchall remote.tagopt remote.url repack.* rerere.* revert.* sendemail.* "
    "stash.* status.* submodule.active submodule.branch submodule.fetchjobs "
    "submodule.fetchrecursesubmodules submodule.ignore submodule.recurse "
    "submodule.update=checkout submodule.update=merge submodule.update=none "
    "submodule.update=rebase submodule.url tag.* transfer.* uploadpack.* user.* versionsort.* ";

bool is_harmless(const std::string& setting) {
  return kHarmless.find(" " + setting + " ") != kHarmless.npos;
}

// Whether a link leads out of a repository, by its real path. Git writes behind links, such as the
// name of a branch into a log, and that may be any file of the user's.
bool leads_out(const fs::path& repository, const fs::path& folder) {
  return std::ranges::any_of(entries_in(folder), [&](const fs::path& it) {
    std::error_code is_gone;
    const fs::file_type type = fs::symlink_status(it, is_gone).type();
    if (type == fs::file_type::symlink) {
      const fs::path target = folder / fs::read_symlink(it, is_gone);
      return !is_within(fs::weakly_canonical(target, is_gone), repository);
    }
    // Below that all files are named by what they hold, or belong to a submodule.
    static const std::set<fs::path> kMany = {"annex", "lfs", "modules", "objects"};
    const bool is_read = kMany.contains(folder.filename()) && folder.parent_path() == repository;
    return type == fs::file_type::directory && !is_read && leads_out(repository, it);
  });
}

// Each of them may name a server by its address.
const std::set<std::string_view> kServers = {"branch.pushremote", "branch.remote",
                                             "remote.pushdefault", "remote.pushurl", "remote.url"};

class Reader {
 public:
  Reader(const GitDirectories& git, ItsPrograms runs) : top_(git.top), runs_(runs) {}

  void read(const fs::path& file) {
    std::error_code error;
    if (!fs::exists(file, error) && !error) return;
    if (!seen_.insert(fs::weakly_canonical(file, error)).second) return;
    found.any |= error || !readable_file(file, kLargestSettings);
    for (const GitSetting& it : settings_in(file)) {
      const std::string section =
          to_lower(it.section.substr(0, it.section.find_first_of(". \t\"")));
      const std::string name = section + "." + to_lower(it.name);
      const std::string value = it.value.value_or("true");
      if (name == "include.path" || name == "includeif.path") {
        // "~jo", and what later versions of git read there.
        const bool is_plain = value.find_first_of("%:") != 0 && !value.starts_with('~');
        const bool is_at_home = value.starts_with("~/");
        const char* const home = std::getenv("HOME");
        found.any |= !is_plain && !(is_at_home && home);
        if (is_plain) read(file.parent_path() / value);
        if (is_at_home && home) read(home + value.substr(1));
        continue;
      }
      if (kServers.contains(name)) add_server(value);
      // Only who looks has differences shown by programs.
      const bool is_needless = (name == "core.hookspath" && runs_ != ItsPrograms::all) ||
                               (section == "diff" && runs_ != ItsPrograms::filters);
      found.any |= !is_needless && !is_harmless(name) && !is_harmless(section + ".*") &&
                   !is_harmless(name + "=" + value);
    }
  }

  BroughtPrograms found;

 private:
  void add_server(const std::string& address) {
    const std::size_t end = address.find("://");
    const std::string scheme = end == address.npos ? "" : address.substr(0, end);
    const bool is_here =
        scheme == "file" || (scheme.empty() && address.find(':') >= address.find('/'));
    // "helper::x" names a program, and "~/x" and "file:///%78" mean more to git than to us.
    found.any |=
        !std::set<std::string_view>{"", "file", "git", "http", "https", "ssh"}.contains(scheme) ||
        address.find("::") != address.npos ||
        (is_here && address.find_first_of("~%") != address.npos);
    if (!is_here) return;
    for (const char* ending : {"", ".git"}) {
      const fs::path place = top_ / (address.substr(scheme.empty() ? 0 : end + 3) + ending);
      std::error_code error;
      if (fs::exists(place, error)) found.servers.push_back(place);
    }
  }

  const fs::path top_;
  const ItsPrograms runs_;
  std::set<fs::path> seen_;
};

}  // namespace

BroughtPrograms programs_brought_by(const GitDirectories& git, ItsPrograms runs) {
  Reader reader(git, runs);
  // A tree that is set apart has settings of its own, and links to the rest.
  for (const fs::path& it : std::set{git.shared, settings_directory(git.own)}) {
    reader.read(it / "config");
    reader.read(it / "config.worktree");
    const bool has_hooks = std::ranges::any_of(entries_in(it / "hooks"), [](const fs::path& hook) {
      std::error_code error;
      return hook.extension() != ".sample" && !fs::is_directory(hook, error) &&
             ::access(hook.c_str(), X_OK) == 0;
    });
    reader.found.any |= runs == ItsPrograms::all && has_hooks;
    // Git still reads what its first versions wrote of servers.
    for (const char* old : {"remotes", "branches"}) {
      reader.found.any |= !entries_in(it / old).empty();
    }
  }
  reader.read(git.own / "config.worktree");
  std::error_code is_gone;
  const fs::path repository = fs::weakly_canonical(git.shared, is_gone);
  reader.found.any |= runs != ItsPrograms::filters && leads_out(repository, repository);
  return std::move(reader.found);
}

}  // namespace brask
