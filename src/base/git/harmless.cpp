/*
 * Walks a repository on disk and refuses it at the first entry or settings line that it doesn't
 * expect. A Look starts at the repository's own folder, checks that git would take it for one at
 * all, and goes down through submodules, linked trees and object folders, with all_in carrying
 * each step and a predicate judging the entries. Settings files go through SettingsReader line by
 * line; what it can read is then judged by name, or by value where the name isn't enough. Two
 * flags gather on the way and are weighed only after the walk. Addresses of servers are sorted by
 * place_of_server, here as well as for other callers.
 */
#include "base/git/harmless.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <system_error>

#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/git_index.h"
#include "base/git/git_setting.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What git writes beside the folders of a repository. What holds commands to go on with, as in a
// rebase, isn't among it.
constexpr std::string_view kFiles =
    " HEAD config config.worktree description index packed-refs shallow ORIG_HEAD FETCH_HEAD "
    "COMMIT_EDITMSG TAG_EDITMSG MERGE_HEAD MERGE_MSG MERGE_MODE MERGE_RR MERGE_AUTOSTASH "
    "AUTO_MERGE SQUASH_MSG REBASE_HEAD CHERRY_PICK_HEAD REVERT_HEAD gc.log gc.pid ";
// These pass only in a folder under "worktrees"; beside the main HEAD a file of such a name is
// refused.
constexpr std::string_view kFilesOfLinkedTree = " gitdir locked ";
constexpr std::string_view kInfo = " attributes exclude refs sparse-checkout ";
// Folders in which names don't matter: is_data asks only what kind of entry lies there, at any
// depth.
constexpr std::string_view kData = " lfs logs refs reftable rr-cache ";

// Settings that only say how files lie, who the user is, and with which branches and servers he
// works. What stands in quotes in a section is a "*" here.
constexpr std::string_view kSettings =
    " branch.*.description branch.*.merge branch.*.rebase branch.*.vscode-merge-base "
    "checkout.guess color.ui commit.gpgsign commit.verbose core.abbrev core.autocrlf core.bare "
    "core.bigfilethreshold core.checkstat core.commitgraph core.compression core.eol "
    "core.filemode core.ignorecase core.logallrefupdates core.longpaths core.multipackindex "
    "core.precomposeunicode core.preloadindex core.quotepath core.repositoryformatversion "
    "core.safecrlf core.sparsecheckout core.sparsecheckoutcone core.splitindex core.symlinks "
    "core.trustctime core.untrackedcache core.whitespace diff.algorithm diff.renames "
    "extensions.objectformat extensions.refstorage extensions.worktreeconfig feature.manyfiles "
    "fetch.parallel fetch.prune fetch.prunetags fetch.writecommitgraph gc.auto http.postbuffer "
    "index.skiphash index.sparse index.threads index.version init.defaultbranch lfs.*.access "
    "lfs.*.locksverify lfs.repositoryformatversion maintenance.auto maintenance.strategy "
    "merge.conflictstyle merge.ff merge.renames pull.ff pull.rebase push.autosetupremote "
    "push.default push.followtags rebase.autosquash rebase.autostash rebase.updaterefs "
    "remote.*.gh-resolved remote.*.partialclonefilter remote.*.prune remote.*.skipdefaultupdate "
    "remote.*.tagopt rerere.enabled submodule.*.active submodule.*.branch submodule.*.ignore "
    "submodule.active submodule.recurse tag.gpgsign user.email user.name user.signingkey "
    "user.useconfigonly ";

// The blanks around the word keep parts of words from matching, so a list must begin and end with
// one: "refs" is found in kInfo, "ref" isn't.
bool has(std::string_view words, std::string_view word) {
  return words.find(" " + std::string(word) + " ") != words.npos;
}

// What isn't there any more is fine: git may be at work. But a folder that can't be read may have
// in it what git finds by name.
template <class IsFine>
bool all_in(const fs::path& folder, const IsFine& is_fine) {
  // Opening and each step set the same error, so a failure midway ends the loop and is judged like
  // one at the start. Links are refused before is_fine is asked, since is_directory would follow
  // them.
  std::error_code error;
  for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
    if (at->is_symlink() || !is_fine(*at)) return false;
  }
  return !error || error == std::errc::no_such_file_or_directory;
}

// Git writes into some without making them anew, and so into whatever they are a second name of.
bool is_own_file(const fs::directory_entry& it) {
  if (it.is_directory()) return false;
  const Facts file = look_at(it.path());
  // A link count of 1 means that no other name leads to this file. Pipes, sockets and devices fail
  // S_ISREG.
  return file.stx_mode == 0 || (S_ISREG(file.stx_mode) && file.stx_nlink == 1);
}

// Hands itself to all_in, so one rule holds for the whole tree below.
bool is_data(const fs::directory_entry& it) {
  return it.is_directory() ? all_in(it.path(), is_data) : is_own_file(it);
}

bool is_object(const fs::directory_entry& it) {  // clones on one disk share them
  return it.is_directory() ? all_in(it.path(), is_object) : it.is_regular_file() || !it.exists();
}

// Git knows no others here than these.
std::string_view without_blanks(std::string_view text) {
  constexpr std::string_view kBlanks = " \t";
  // Where all is blank, the search gives npos, which min cuts down to the size, so nothing is
  // left.
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  // For an empty text npos + 1 wraps to 0, and the result is empty too.
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

// Reads a file of settings line by line, as git does.
class SettingsReader {
 public:
  // The value is a view into the line given to read, so the text of the file must outlive it. The
  // name is put together from section and key and owns its characters.
  struct Setting {
    std::string name;  // such as "core.filemode" or "remote.*.url"
    std::string_view value;
  };

  // Whether nothing in the line could mean something else to git. `setting` is empty where there is
  // none.
  bool read(std::string_view line, Setting& setting) {
    const auto is_word = [](std::string_view text) {
      return !text.empty() && std::ranges::all_of(text, [](unsigned char c) {
        return c < 0x80 && (std::isalnum(c) || c == '-');
      });
    };
    // The caller uses one Setting for all lines; a comment or header mustn't leave the last one in
    // it.
    setting = {};
    if (std::ranges::any_of(line, [](unsigned char c) { return c < ' ' && c != '\t'; })) {
      return false;
    }
    line = without_blanks(line);
    if (line.empty() || line[0] == '#' || line[0] == ';') return true;
    // A header must have its line to itself. "[core] bare = true" goes on to the settings below,
    // where the bracket keeps its name from being a word.
    if (line.starts_with('[') && line.ends_with(']')) {
      line.remove_prefix(1);
      // From [remote "origin"] this leaves remote "origin, of which the part before the quote
      // becomes the section "remote.*."; a "url" after it is then "remote.*.url". A plain [core]
      // gives "core.".
      const bool is_divided = line.ends_with("\"]");
      line.remove_suffix(is_divided ? 2 : 1);
      const std::string_view name = is_divided ? take_until('"', line) : line;
      section_ = to_lower(without_blanks(name)) + (is_divided ? ".*." : ".");
      // A quote or backslash in the quoted part would be an escape to git, so it is refused rather
      // than read.
      return is_word(without_blanks(name)) &&
             (!is_divided || line.find_first_of("\"\\") == line.npos);
    }
    const std::string_view name = without_blanks(take_until('=', line));
    setting = {section_ + to_lower(name), without_blanks(line)};
    // After a backslash at the end git would go on with the next line, which this reader would
    // take for one of its own.
    return is_word(name) && !setting.value.empty() && !setting.value.ends_with('\\');
  }

 private:
  std::string section_;
};

// One check of one repository: the flags and the set of folders gather over all its settings files
// and submodules, so another check needs a new Look.
class Look {
 public:
  explicit Look(const GitDirectories& git) : git_(git) {}

  // The walk must come first, as it sets both flags. They needn't be from the same server: one
  // partial clone and one folder as a server anywhere in it are enough to refuse.
  bool is_harmless() { return is_harmless_repository(git_.own) && !(is_partial_ && has_folder_); }

 private:
  bool is_harmless_repository(const fs::path& repository) {
    // Git would look for another one around what it doesn't take for a repository.
    const std::string head = readable_file(repository / "HEAD", 1 << 12).value_or("");
    // A HEAD that can't be read counts as empty and fits neither form.
    const bool is_whole = (head.starts_with("ref: refs/") || is_id(trim_end(head))) &&
                          fs::is_directory(repository / "objects") &&
                          fs::is_directory(repository / "refs");
    return is_whole && has_only_harmless(repository, false);
  }

  // Fits ids of SHA-1, with 40 digits, and of SHA-256, with 64.
  static bool is_id(std::string_view text) {
    return text.size() >= 40 && text.find_first_not_of("0123456789abcdef") == text.npos;
  }

  bool has_only_harmless(const fs::path& folder, bool is_linked) {
    return all_in(folder, [&](const fs::directory_entry& it) {
      const std::string full_name = it.path().filename();
      std::string_view name = full_name;
      if (!it.is_directory()) {
        // Git writes the new version of a file under this name and then renames it, so it is
        // judged by the name it will get: "index.lock" as "index", while "config.lock" has its
        // settings read.
        if (name.ends_with(".lock")) name.remove_suffix(5);
        if (!is_own_file(it)) return false;
        // Goes by the start of the name, so "config.worktree" or a copy like "config.bak" passes
        // by its content alone.
        if (name.starts_with("config")) return has_harmless_settings(it.path());
        if (is_linked && name == "commondir") return readable_file(it.path()) == "../..\n";
        return has(kFiles, name) || name.starts_with("sharedindex.") ||
               (is_linked && has(kFilesOfLinkedTree, name));
      }
      if (name == "objects") return has_harmless_objects(it.path());
      if (has(kData, name)) return is_data(it);
      if (name == "modules") return has_harmless_modules(it.path());
      if (name == "worktrees" && !is_linked) {
        return all_in(it.path(), [&](const fs::directory_entry& linked) {
          return linked.is_directory() && has_only_harmless(linked.path(), true);
        });
      }
      // Folders of all other names end here, and unless they are "hooks" or "info" they pass only
      // when empty. Git runs hooks by their exact names, so "pre-commit.sample" may stay, but
      // "pre-commit" is refused.
      return all_in(it.path(), [&](const fs::directory_entry& inner) {
        const fs::path file = inner.path().filename();
        return is_own_file(inner) && ((name == "hooks" && file.extension() == ".sample") ||
                                      (name == "info" && has(kInfo, file.native())));
      });
    });
  }

  // Names of submodules may have slashes: for "libs/zip" the folder "libs" has no HEAD, so the
  // search goes on inside it.
  bool has_harmless_modules(const fs::path& folder) {
    return all_in(folder, [&](const fs::directory_entry& it) {
      if (!it.is_directory()) return false;
      return fs::exists(it.path() / "HEAD") ? is_harmless_repository(it.path())
                                            : has_harmless_modules(it.path());
    });
  }

  bool has_harmless_objects(const fs::path& folder) {
    // Noted before it is looked at, so that folders which name each other don't go round forever.
    // True is right for a second visit, since a refusal at the first ends the whole check.
    if (!objects_.insert(folder).second) return true;
    if (!all_in(folder, is_object)) return false;
    const auto others = readable_file(folder / "info/alternates");
    return std::ranges::all_of(split_lines(others.value_or("")), [&](std::string_view line) {
      if (line.empty() || line.starts_with('#')) return true;
      // A relative line counts from this folder, and an absolute one replaces it. Git would take a
      // quoted line apart first, so that is refused.
      return !line.starts_with('"') && has_harmless_objects(fs::weakly_canonical(folder / line));
    });
  }

  bool has_harmless_settings(const fs::path& file) {
    const auto text = readable_file(file, 4 << 20);
    if (!text) return !fs::exists(file);
    SettingsReader reader;
    SettingsReader::Setting setting;
    return std::ranges::all_of(split_lines(*text), [&](std::string_view line) {
      // The flag is for one section: a "promisor" passes only below a "url" under the same header,
      // not above it.
      if (line.starts_with('[')) has_address_ = false;
      return reader.read(line, setting) && (setting.name.empty() || has(kSettings, setting.name) ||
                                            is_harmless(setting, file.parent_path()));
    });
  }

  bool is_harmless(const SettingsReader::Setting& setting, const fs::path& repository) {
    const auto& [name, value] = setting;
    if (name.starts_with("advice.")) return true;
    // Git would unquote such a value or cut it at a comment, and so use another than the one
    // compared here: "/srv/a#b" is "/srv/a" to it.
    if (value.find_first_of("\"\\#;") != value.npos) return false;
    if (name == "core.worktree") {
      // With the top at /w, the settings in /w/.git/modules/x may say "../../../x", which is /w/x:
      // inside the working tree, but not inside /w/.git.
      const fs::path place = fs::weakly_canonical(repository / value);
      return (is_within(place, git_.top) && !is_within(place, git_.own)) ||
             first_tree(repository) == place;
    }
    if (name == "remote.*.fetch") {  // the user's own branches stay
      return value.find(":refs/remotes/") != value.npos || value.find(":refs/tags/") != value.npos;
    }
    // Git also takes "!" with a command here, which is none of these words.
    if (name == "submodule.*.update") {
      return has(" checkout merge none rebase ", value);
    }
    if (name == "remote.*.promisor") {
      is_partial_ = true;
      return has_address_;  // else its name would be one
    }
    constexpr std::string_view kServers =
        " branch.*.pushremote branch.*.remote remote.*.pushurl remote.*.url remote.pushdefault "
        "submodule.*.url ";
    // A mere name like "origin" comes out as a folder below the top. That is no matter for
    // branch.*.remote, as only remote.*.url sets has_folder_.
    const auto place = place_of_server(value, git_.top);
    if (name == "remote.*.url") {
      has_address_ = true;
      has_folder_ |= place && !place->empty();
    }
    // Whatever no case above knows is refused here, even if its value is a fine address.
    return has(kServers, name) && place;
  }

  // Only referred to, so it must outlive the Look.
  const GitDirectories& git_;
  // Git fetches unbidden what a partial clone lacks, and works in the folder that is its server.
  bool is_partial_ = false, has_folder_ = false, has_address_ = false;
  std::set<fs::path> objects_;
};

}  // namespace

bool is_harmless(const GitDirectories& git) { return Look(git).is_harmless(); }

std::optional<fs::path> place_of_server(std::string_view address, const fs::path& from) {
  constexpr std::array kElsewhere = {"https://", "http://", "ssh://", "git://"};
  constexpr std::string_view kFile = "file://";
  if (std::ranges::any_of(kElsewhere, [&](auto it) { return address.starts_with(it); })) return "";
  if (address.starts_with(kFile)) {
    address.remove_prefix(kFile.size());
    // The path goes on below like one without a scheme. Git would decode a "%", and a name before
    // the first slash would be a host.
    if (!address.starts_with('/') || address.find('%') != address.npos) return std::nullopt;
  }
  // What is before it names a program.
  if (address.find("::") != address.npos || address.find("://") != address.npos ||
      address.starts_with('~') || address.starts_with('-')) {
    return std::nullopt;
  }
  // In "./a:b" the slash comes first, so that is a folder. Without either, both searches give npos
  // and it is a folder as well.
  if (address.find(':') < address.find('/')) return "";  // "git@host:path"
  return fs::weakly_canonical(from / address);
}

}  // namespace brask
