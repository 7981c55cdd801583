#include "base/git/trusted.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <regex>
#include <set>
#include <system_error>

#include "base/async/deadline.h"
#include "base/async/guarded.h"
#include "base/crypto/hash.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/files/leads_through_process.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/read_once.h"
#include "base/files/replace_file.h"
#include "base/git/git_index.h"
#include "base/git/git_setting.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path& notes() {
  static auto& directory = *new fs::path;
  return directory;
}

// Whether ".git" leads to a repository that has another working tree, or somebody has put a file
// into one that leads git on to the settings of another.
bool is_of_another_tree(const GitDirectories& git) {
  if (git.own == git.shared) {
    const auto named = git_setting(git.own / "config", "core", "worktree");
    const fs::path tree = first_tree(git.own).value_or(git.top);
    return (git.own != git.top && tree != git.top) ||
           (named && fs::weakly_canonical(git.own / *named) != tree);
  }
  const auto linked = linked_top(git.own);
  const auto named = git_setting(git.own / "config.worktree", "core", "worktree");
  return !linked || git.own.parent_path() != git.shared / "worktrees" ||
         (named && fs::weakly_canonical(git.own / *named) != git.top) ||
         (git.own != git.top && fs::weakly_canonical(*linked) != git.top && fs::exists(*linked));
}

// Whether it is on the disk with the user's data.
bool is_on_own_disk(const Facts& file) {
  const Facts data = look_at(notes());
  return data.stx_mode == 0 ||
         (file.stx_dev_major == data.stx_dev_major && file.stx_dev_minor == data.stx_dev_minor);
}

// Another one at the same place has another, but not one that is renamed. On a disk that doesn't
// know when it was made it has one by its place. Whoever brings a disk of his own has written all
// of that himself.
std::string identity_of(const fs::path& folder) {
  const Facts found = look_at(folder);
  const std::string disk = is_on_own_disk(found) ? ""
                                                 : std::to_string(found.stx_dev_major) + ':' +
                                                       std::to_string(found.stx_dev_minor) + ' ';
  const bool has_birth = (found.stx_mask & STATX_BTIME) != 0;
  return disk + std::to_string(found.stx_ino) + ' ' + std::to_string(found.stx_btime.tv_sec) + ' ' +
         (has_birth ? std::to_string(found.stx_btime.tv_nsec) : folder.native());
}

std::string name_of(const GitDirectories& git) {
  // A linked tree may have gone, and another folder name its repository since.
  const bool says_its_tree = git.own == git.top || (git.own == git.shared && first_tree(git.own));
  return sha256_hex((says_its_tree ? "" : identity_of(git.top)) + '\n' + identity_of(git.own));
}

auto& known = *new Guarded<std::set<std::string>>;

bool is_noted(const GitDirectories& git) {
  const std::string name = name_of(git);
  return known.lock()->contains(name) || (!notes().empty() && fs::exists(notes() / name));
}

void note(const GitDirectories& git) {
  const std::string name = name_of(git);
  known.lock()->insert(name);
  if (notes().empty()) return;
  attempt("git", "Somebody may be asked again whether he trusts " + git.top.native(), [&] {
    // Each checkpoint asks for it, and a new file waits for the disk.
    if (!fs::exists(notes() / name)) create_file(notes() / name, "", kOwnerOnly);
  });
}

// Git also works in the folder that all working trees share.
GitDirectories all_of(const fs::path& repository) { return {repository, repository, repository}; }

// Whether git has written that file where it lies, for the user. What was unpacked has an older
// time than that, or one that is still to come.
bool is_written_here(const Facts& file) {
  return S_ISREG(file.stx_mode) && file.stx_nlink == 1 && file.stx_uid == ::geteuid() &&
         std::ranges::is_sorted(std::array{moment_of(file.stx_btime), moment_of(file.stx_mtime),
                                           moment_of(file.stx_ctime)});
}

// Whether its settings say no more than how files lie, who the user is and where a server is.
bool has_plain_settings(const fs::path& repository) {
  const std::string rest = R"([^\\\x00-\x1f]*\n)";
  const std::string own =
      R"(\[(core|user|commit|extensions|gc|pull|push|receive|uploadpack)\]\n|)"
      R"(\t(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|)"
      R"(symlinks|autocrlf|gpgsign|rebase|ff|sharedrepository|objectformat|auto|autosetupremote|)"
      R"(default|denydeletes|denynonfastforwards|allow\w+) = \w+\n)";
  const std::string server =
      R"(\[remote "\w+"\]\n\turl = (https?://|ssh://|file:///|\w+@[\w.-]+:|\.{0,2}/))" + rest +
      R"((\tfetch = )" + rest +
      R"()?(\tmirror = true\n)?)"
      R"((\[branch "[\w./-]+"\]\n\tremote = origin\n\tmerge = refs/heads/[\w./-]+\n)?)";
  static const auto& plain =
      *new std::regex("(" + own + R"(|\t(name|email|signingkey) = )" + rest + "|" + server + ")*",
                      std::regex::icase);
  const auto settings = readable_file(repository / "config", 1 << 12);
  return settings && std::regex_match(*settings, plain);
}

// Whether git starts nothing there that the repository brings, nor opens any other place: it has no
// more than what "git init" makes, and commits.
bool starts_nothing(const fs::path& repository) try {
  static const auto& known = *new std::regex(
      R"((([A-Z]+_)*(HEAD|EDITMSG|MERGE|MSG)|config|index|packed-refs)(\.lock)?|description|branches|hooks(/[^/]+\.sample)?|)"
      R"(info(/exclude)?|(objects|refs|logs)(/.*)?)");
  if (!has_plain_settings(repository) || fs::exists(repository / "objects/info/alternates")) {
    return false;
  }
  // Who may enter a folder and not list it starts what is in there, so that one is an error.
  for (fs::recursive_directory_iterator part(repository), end; part != end; ++part) {
    const std::string name = part->path().lexically_relative(repository);
    if (name.starts_with("objects/")) part.disable_recursion_pending();
    const Facts facts = look_at(part->path());
    const bool is_own =
        S_ISDIR(facts.stx_mode) || (S_ISREG(facts.stx_mode) && facts.stx_nlink == 1);
    if (!is_own || !std::regex_match(name, known)) return false;
  }
  return true;
} catch (const fs::filesystem_error&) {
  return false;
}

// Whether git says that it has committed or checked out something there after the repository got to
// that place, and before it wrote that down.
bool has_noted_work(const fs::path& own, std::uint32_t made) {
  const Facts file = look_at(own / "logs/HEAD");
  const std::string all = readable_file(own / "logs/HEAD", 16 << 20).value_or("");
  const auto lines = split_lines(all);  // "{ids} {name} <{mail}> {seconds} {zone}\t{what}"
  std::string_view last = lines.empty() ? "" : lines.back();
  last = last.substr(0, last.find('\t'));
  const auto said = std::strtoul(last.data() + last.rfind('>') + 1, nullptr, 10);
  return is_written_here(file) && made > 0 && made < said &&
         said <= moment_of(file.stx_mtime).seconds;
}

enum class Work { none, likely, certain };

// Whether git has worked with the files there, on this machine: the index has their numbers on the
// disk, and the moments at which they got there. Whoever packs a repository doesn't know these, but
// for the files of somebody who once gave him a copy: those are older than the repository. Numbers
// alone, or the moment of a commit, somebody could guess.
Work work_in(const GitDirectories& git) {
  static auto& found = *new ReadOnce<Work>(1000);
  return found.get(name_of(git), json_file_stamp(git.own / "index"), [&] {
    const auto made = std::max(moment_of(look_at(git.own).stx_btime),
                               moment_of(look_at(git.own / "objects").stx_btime));
    // A link to the index of another repository is older.
    const auto is_own = [&](const fs::path& index) {
      const Facts file = look_at(index);
      return is_written_here(file) && made <= moment_of(file.stx_btime);
    };
    if (!std::ranges::all_of(index_files(git.own), is_own)) return Work::none;
    // Mostly the first file tells. Whoever packs an index can name millions, deep down in folders.
    const Deadline latest = after(std::chrono::seconds(5));
    const auto written = moment_of(look_at(git.own / "index").stx_mtime);
    // Any folder may name a repository in which the user has worked elsewhere.
    const bool is_here = git.own == git.top / ".git";
    Work work = is_here && has_noted_work(git.own, made.seconds) ? Work::likely : Work::none;
    bool has_any = false, has_others = false;
    const bool is_all = visit_index(git.own, [&](const IndexedFile& it) {
      const fs::path place = git.top.native() + '/' + it.name, folder = place.parent_path();
      const Facts file = look_at(place);
      if (!S_ISREG(file.stx_mode)) return Clock::now() < latest;
      std::error_code error;
      // A new file may get the number of one that is gone. No index knows what is still to come.
      const bool is_same =
          file.stx_nlink == 1 && static_cast<std::uint32_t>(file.stx_ino) == it.inode &&
          std::ranges::is_sorted(std::array{moment_of(file.stx_btime), it.changed, written}) &&
          fs::canonical(folder, error) == folder;  // a link may lead to another tree
      has_any = true;
      has_others |= !is_same || it.changed < made;
      if (is_same && file.stx_ctime.tv_nsec != 0 && moment_of(file.stx_ctime) == it.changed) {
        work = made <= it.changed ? Work::certain : Work::likely;
      }
      return work != Work::certain && Clock::now() < latest;
    });
    // He may have edited all of them since, or changed whose they are.
    return is_all && has_any && !has_others ? Work::certain : work;
  });
}

// Whether it is as "git init" has made it here, or "git clone" where there was nothing yet, and git
// starts nothing there.
bool is_new(const fs::path& repository) {
  // Else git would look for one further up, or write the first commit to where the name leads.
  static const auto& branch = *new std::regex(R"(ref: refs/heads/[\w/-]+(\.[\w/-]+)*\n)");
  return std::regex_match(readable_file(repository / "HEAD", 1 << 10).value_or(""), branch) &&
         fs::exists(repository / "objects/pack") &&  // no commit of others brings empty folders
         fs::is_empty(repository / "refs/heads") && !fs::exists(repository / "packed-refs") &&
         !fs::exists(repository / "index") && is_written_here(look_at(repository / "HEAD")) &&
         is_written_here(look_at(repository / "config")) && starts_nothing(repository);
}

bool is_of_the_user(const fs::path& place) { return look_at(place).stx_uid == ::geteuid(); }

// That list is about owners alone: it says nothing of what he unpacks there.
bool is_refused_by_git(const GitDirectories& git) {
  return !(is_of_the_user(git.top) && is_of_the_user(git.own)) && !is_listed_as_safe("*") &&
         !is_listed_as_safe(git.top.native());
}

GitDirectories without_links(const GitDirectories& git) {
  return {fs::canonical(git.top), fs::canonical(git.own), fs::canonical(git.shared)};
}

std::vector<GitDirectories> submodules_there(const GitDirectories& git) {
  std::vector<GitDirectories> found;
  for (const std::string& name : submodules_in(git.own)) {
    std::error_code error;
    const fs::path named = fs::canonical(git.top, error).native() + '/' + name;
    const fs::path place = fs::canonical(named, error);  // git goes behind no link
    const auto inner = place == named ? named_directories(place) : std::nullopt;
    if (inner && inner->top == place && fs::exists(inner->own, error)) found.push_back(*inner);
  }
  return found;
}

// With its linked trees, and those submodules that lie in there and not in folders of their own.
void note_with_parts(const GitDirectories& git) {
  note(git);
  note(all_of(git.shared));
  for (const fs::path& own : entries_in(git.shared / "worktrees")) {
    if (const auto top = linked_top(own)) note({fs::weakly_canonical(*top), own, git.shared});
  }
  for (const GitDirectories& named : submodules_there(git)) {
    const GitDirectories inner = without_links(named);
    if (is_within(inner.own, git.shared / "modules")) note_with_parts(inner);
  }
}

}  // namespace

bool is_trusted(const GitDirectories& named) try {
  GitDirectories git = without_links(named);
  if (git.own == git.top) git.top = first_tree(git.own).value_or(git.top);
  if (is_of_another_tree(git) || is_refused_by_git(git)) return false;
  if (is_noted(git)) return true;
  // On another disk git may have worked for somebody else.
  const bool is_at_home = is_on_own_disk(look_at(git.own)) || is_noted(all_of(git.shared));
  const Work work = is_at_home ? work_in(git) : Work::none;
  if (work == Work::certain) {
    note(git);
    note(all_of(git.shared));
    return true;
  }
  // More may come there, as long as somebody unpacks it. And a link may lead elsewhere by then.
  if (work == Work::likely && starts_nothing(settings_directory(git.own))) return true;
  const bool is_there = git.own == git.top || git.own == git.top / ".git";
  return is_there && is_new(git.own);
} catch (const std::exception&) {
  return false;  // it can't be read, and so git can do nothing there either
}

void begin_work(const GitDirectories& git) {
  // Another disk may come back with something else on it.
  if (is_trusted(git) && is_on_own_disk(look_at(git.own))) note(without_links(git));
}

std::optional<fs::path> strange_part(const fs::path& directory) {
  const auto git = nearest_repository(directory);
  if (!git || !is_trusted(*git)) return git ? std::optional(git->top) : std::nullopt;
  for (const GitDirectories& inner : submodules_there(*git)) {
    if (auto strange = strange_part(inner.top)) return strange;
  }
  return std::nullopt;
}

std::string why_untrusted(const fs::path& directory) {
  const auto git = nearest_repository(directory);
  if (!git || is_trusted(*git)) return "";
  return fill_in("Git refuses '{}' until it is trusted in the Git panel",
                 to_utf8(git->top.native()));
}

std::optional<fs::path> strange_server(std::string_view address, const fs::path& from) {
  const bool is_url = address.starts_with("file://");
  const bool is_plain = address.find_first_of("[%") == address.npos;
  if (!is_url && address.find(':') < address.find('/')) return std::nullopt;  // on another machine
  // Git takes no notice of the name of a machine there.
  if (is_url) address.remove_prefix(std::min(address.find('/', 7), address.size()));
  const fs::path name = from / directory_without_slashes(address);
  // Git may take these for somebody's home, a machine or any character, and a process is another
  // one for it.
  if (!is_plain || address.starts_with('~') || leads_through_process(name)) return name;
  bool is_any = false;
  // Git opens the first of these that it takes for a repository.
  for (const std::string ending : {"/.git", "", ".git/.git", ".git"}) {
    const fs::path place = name.native() + ending;
    std::error_code error;
    const fs::path at = fs::canonical(place, error);
    if (error || (fs::is_directory(at) && !fs::exists(fs::symlink_status(at / "HEAD")))) continue;
    const fs::path top = ending.ends_with("/.git") ? fs::canonical(place.parent_path()) : at;
    const GitDirectories git = top == at ? all_of(at) : *named_directories(top);
    begin_work(git);
    if (!is_trusted(git) && !starts_nothing(at)) return top;
    is_any = true;
  }
  return is_any ? std::nullopt : std::optional(name);
}

void keep_trust_in(const fs::path& directory) {
  attempt("git", "Nobody notes which repositories are trusted", [&] {
    make_private_directory(directory);
    notes() = directory;
  });
}

bool trust(const fs::path& directory) {
  bool is_opened = true;
  attempt("git", "Somebody may be asked whether he trusts " + directory.native(), [&] {
    const auto meant = nearest_repository(strange_part(directory).value_or(directory));
    if (!meant) return;
    const GitDirectories git = without_links(*meant);
    const bool is_known = is_noted(all_of(git.shared));
    // One that lies elsewhere and is in use is another folder's.
    const bool is_taken =
        is_known && git.own == git.shared && !is_within(git.own, git.top) && !is_trusted(git);
    is_opened = !is_taken && !is_of_another_tree(git);
    if (!is_opened) return;
    // A trusted repository has one more tree now, and may have others by a stranger.
    is_known ? note(git) : note_with_parts(git);
  });
  return is_opened;
}

}  // namespace brask
