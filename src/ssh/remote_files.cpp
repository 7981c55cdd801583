#include "ssh/remote_files.h"

#include <algorithm>
#include <sstream>
#include <tuple>

#include "base/async/fair_mutex.h"
#include "base/files/directory_tree.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/shell_quote.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

// The shell there knows what "~" is.
std::string in_shell(const std::string& path) {
  if (path == "~") return path;
  return path.starts_with("~/") ? "~/" + shell_quote(path.substr(2)) : shell_quote(path);
}

std::string said(const Output& output) { return complaint_in(output.status.code, output.errors); }

std::string about(const char* what, const std::string& path) {
  return std::string("Failed to ") + what + " '" + path + "'";
}

// Defines "some", which prints what is known of paths: "l" for a link, the type of what it names,
// size, time, permissions and name. Only GNU's find can tell all that at once. Elsewhere one "stat"
// looks at all files, since a thousand of them would take half a minute. It tells nothing when one
// is removed meanwhile.
constexpr std::string_view kPrint = R"sh(
gnu() { find . -maxdepth 0 -printf '' 2>/dev/null; }
print() { find -L "$@" \( -xtype l -printf l -o -printf - \) -printf '\t%y\t%s\t%T@\t%m\t%f\0'; }
some() {
  if stat -c '' . >/dev/null 2>&1; then c=-c; form='%s %Y %a'; else c=-f; form='%z %m %Lp'; fi
  facts=$(stat $c "$form" "$@" 2>/dev/null) || facts=
  for f; do
    read -r size time mode
    if [ -d "$f" ]; then k=d; elif [ -f "$f" ]; then k=f; else k=o; fi
    l=-
    if [ -L "$f" ]; then
      l=l
      [ ! -e "$f" ] || read -r size time mode <<EOF
$(stat -L $c "$form" "$f" 2>/dev/null)
EOF
    fi
    printf '%s\t%s\t%s\t%s\t%s\t%s\0' "$l" "$k" "$size" "$time" "$mode" "${f##*/}"
  done <<EOF
$facts
EOF
}
)sh";

// What follows the last entry: a listing without it was cut.
constexpr std::string_view kWhole = "whole";

// Of those that have arrived whole.
std::vector<RemoteFileEntry> entries_in(std::string_view rest, const std::string& directory) {
  std::vector<RemoteFileEntry> all;
  while (rest.find('\0') != rest.npos) {
    const std::string_view link = take_until('\t', rest), type = take_until('\t', rest),
                           size = take_until('\t', rest), time = take_until('\t', rest),
                           mode = take_until('\t', rest);
    const std::string name = to_utf8(take_until('\0', rest));
    all.push_back({.name = name,
                   .path = path_in(directory, name),
                   .is_dir = type == "d",
                   .is_file = type == "f",
                   .is_symlink = link == "l",
                   .size = parse_number<std::uint64_t>(size),
                   .modified = parse_number<std::uint64_t>(time.substr(0, time.find('.'))),
                   .mode = parse_number<std::uint32_t>(mode, 8)});
  }
  return all;
}

// How a script says that a file isn't what its writer has read.
constexpr int kRemoved = 65, kExists = 66, kChanged = 67;

}  // namespace

std::string RemoteFiles::read(const std::string& path) const {
  return target_.read(about("read remote file", path), "exec cat -- " + in_shell(path));
}

std::string write_script(const std::string& path, const WriteRules& rules) {
  // Beside its place first, with the old file's mode and owner. Where that can't be, such as for a
  // file of somebody else, the old file itself gets the content once all of it is there, and its
  // own again when that fails. Who speaks to somebody who has gone is killed, so that comes last.
  // Every window has a daemon that writes there, so the directory is locked meanwhile, as by
  // lock_directory(). Not every machine can do that.
  return "p=" + in_shell(path) + "\nn=" + std::to_string(rules.size) +
         "\nh=" + shell_quote(rules.expected_hash.value_or("any")) +
         "\nm=" + (rules.make_parents ? "y" : "n") + "\no=" + (rules.owner_only ? "y" : "n") + R"sh(
case "$p" in */*) ;; *) p="./$p" ;; esac
r=$(readlink -f -- "$p" 2>/dev/null && echo .) && p=${r%??}
[ ! -d "$p" ] || { echo 'Is a directory' >&2; exit 21; }
[ ! -e "$p" ] || [ -f "$p" ] || { echo 'Not a regular file' >&2; exit 1; }
d=${p%/*}
[ $o = n ] || umask 077
[ $m = n ] || mkdir -p -- "${d:-/}" || exit
if [ $o = n ] && [ -f "$p" ] && [ ! -w "$d/" ]; then
  into=y; t=$(mktemp)
else
  into=n; t=$(mktemp "$d/.brask-transfer.XXXXXXXX")
fi || exit
leave() { rm -f -- "$t"; [ -z "$2" ] || echo "$2" >&2; exit "$1"; }
trap 'leave 1' HUP INT TERM PIPE
owner() { ls -nd -- "$1" | { read -r _ _ u g _; echo "$u:$g"; }; }
if [ $o = y ]; then
  chmod 600 "$t"
elif [ $into = y ]; then
  :
elif [ -e "$p" ]; then
  cp -p --attributes-only -- "$p" "$t" 2>/dev/null || cp -p -- "$p" "$t" || leave 1
  [ "$(owner "$p")" = "$(owner "$t")" ] || { into=y; chmod 600 "$t"; }
else
  chmod =rw "$t"
fi || leave 1
cat > "$t" && [ "$(wc -c < "$t")" -eq "$n" ] || leave 1 'The file did not arrive whole'
if [ -r "$d/" ]; then exec 9<"$d/"; flock -w 10 9 2>/dev/null; fi
if [ "$h" != any ]; then
  if [ ! -e "$p" ]; then [ -z "$h" ] || leave 65
  elif [ -z "$h" ]; then leave 66
  elif now=$( (sha256sum < "$p" || shasum -a 256 < "$p") 2>/dev/null); then
    [ "${now%% *}" = "$h" ] || leave 67
  else
    leave 1 'Nobody can tell whether the file has changed: sha256sum is missing'
  fi
fi
if [ $into = n ]; then
  why=$(mv -f -- "$t" "$p" 2>&1) && exit
  [ $o = n ] && [ -f "$p" ] && [ -f "$t" ] || leave 1 "$why"
fi
[ -w "$p" ] || leave 1 'Permission denied'
old=$(mktemp) && cat < "$p" > "$old" || { rm -f -- "$old"; leave 1; }
trap '' HUP INT TERM PIPE
if cat < "$t" > "$p"; then
  rm -f -- "$old"
  leave 0
fi
cat < "$old" > "$p" || { echo "The old content is in $old, the new one in $t" >&2; exit 1; }
rm -f -- "$old"
leave 1
)sh";
}

void RemoteFiles::write(const std::string& path, const std::string& content,
                        const std::optional<std::string>& expected_hash) const {
  put(path, content,
      {.size = content.size(), .expected_hash = expected_hash, .make_parents = true});
}

void RemoteFiles::write_secret(const std::string& path, const std::string& content,
                               const std::optional<std::string>& expected_hash) const {
  put(path, content,
      {.size = content.size(),
       .expected_hash = expected_hash,
       .make_parents = true,
       .owner_only = true});
}

void RemoteFiles::put(const std::string& path, const std::string& content,
                      const WriteRules& rules) const {
  const std::string script = write_script(path, rules);
  // Others who have read the same text wait, and are refused then.
  static auto& writers = *new KeyedMutex<std::string>();
  std::string place;
  if (const auto& ssh = target_.ssh) {
    place = ssh->username + "@" + ssh->host + ":" + std::to_string(ssh->port);
  }
  if (target_.container) place += "/" + target_.container->name;
  const auto turn = writers.lock(place + ":" + path);
  const Output output = target_.run(script, content, std::chrono::seconds(120));
  switch (output.status.code) {
    case 0:
      return;
    case kRemoved:
      throw FileConflict(FileConflict::Kind::removed);
    case kExists:
      throw FileConflict(FileConflict::Kind::exists);
    case kChanged:
      throw FileConflict(FileConflict::Kind::changed);
    default:
      throw Failure(about("write remote file", path) + ": " + said(output));
  }
}

void RemoteFiles::set_mode(const std::string& path, std::uint32_t mode) const {
  std::ostringstream octal;
  octal << std::oct << mode;
  target_.read(about("change the permissions of", path),
               "chmod " + octal.str() + " -- " + in_shell(path));
}

void RemoteFiles::create(const std::string& path, const std::string& content) const {
  try {
    write(path, content, "");
  } catch (const FileConflict&) {
    throw Failure("File already exists: '" + path + "'");
  }
}

// Programs for that aren't the same everywhere, and most want the file to be there.
std::vector<std::string> RemoteFiles::real_paths(const std::vector<std::string>& paths) const {
  constexpr const char* kFailure = "Failed to follow links there";
  std::string script = "set --";
  for (const std::string& path : paths) script += " " + in_shell(path);
  script += R"sh(
for rest; do
  real= links=0
  while [ -n "$rest" ]; do
    name=${rest%%/*}
    case "$rest" in */*) rest=${rest#*/} ;; *) rest= ;; esac
    case "$name" in
      ''|.) ;;
      ..) real=${real%/*} ;;
      *)
        if [ -L "$real/$name" ] && [ $links -lt 40 ]; then
          links=$((links + 1))
          to=$(readlink "$real/$name" && echo .) || exit
          case "$to" in /*) real= ;; esac
          rest=${to%??}/$rest
        else
          real=$real/$name
        fi
    esac
  done
  printf '%s\0' "${real:-/}"
done)sh";
  const std::string found = target_.read(kFailure, script);
  std::vector<std::string> real;
  for (std::string_view rest = found; !rest.empty();) real.emplace_back(take_until('\0', rest));
  if (real.size() != paths.size()) throw Failure(kFailure);
  return real;
}

bool RemoteFiles::exists(const std::string& path) const {
  const std::string answer =
      target_.read(about("look for", path), "test -e " + in_shell(path) + " && echo y || echo n");
  return answer == "y\n";
}

std::optional<RemoteFileEntry> RemoteFiles::look_at(const std::string& path) const {
  const Output output = target_.run("p=" + in_shell(path) + R"sh(
case "$p" in -*) p="./$p" ;; esac
[ -e "$p" ] || [ -L "$p" ] || exit 44)sh" +
                                    std::string(kPrint) +
                                    "if gnu; then print \"$p\" -maxdepth 0; else some \"$p\"; fi");
  if (output.status.code == 44) return std::nullopt;
  auto found = entries_in(output.text, "");
  if (found.size() != 1) throw Failure(about("inspect remote path", path) + ": " + said(output));
  found[0].path = path;
  return std::move(found[0]);
}

std::vector<RemoteFileEntry> RemoteFiles::list(const std::string& path) const {
  const Output output = target_.run("cd -- " + in_shell(path) + " || exit" + std::string(kPrint) +
                                    R"sh(
if gnu; then
  print . -mindepth 1 -maxdepth 1
else
  for hidden in . ''; do
    set -- ./$hidden*
    [ -e "$1" ] || [ -L "$1" ] || shift
    some "$@"
  done
fi
status=$?
printf )sh" + std::string(kWhole) + "\nexit $status");
  auto all = entries_in(output.text, path);
  std::erase_if(all, [](const auto& it) { return it.name == "." || it.name == ".."; });
  // Single entries may be hidden from us.
  if (!output.text.ends_with(kWhole) || (!output.status.success() && all.empty())) {
    throw Failure(about("list remote dir", path) + ": " + said(output));
  }
  std::ranges::sort(all, {},
                    [](const auto& entry) { return std::tuple(!entry.is_dir, entry.name); });
  return all;
}

void RemoteFiles::make_directory(const std::string& path, bool parents) const {
  target_.read(about("create remote dir", path),
               "mkdir " + std::string(parents ? "-p " : "") + "-- " + in_shell(path));
}

void RemoteFiles::remove_file(const std::string& path) const {
  target_.read(about("remove file", path), "p=" + in_shell(path) + R"sh(
if [ -d "$p" ] && [ ! -L "$p" ]; then echo 'Is a directory' >&2; exit 1; fi
rm -- "$p" < /dev/null)sh");
}

void RemoteFiles::remove_directory(const std::string& path, bool recursive) const {
  const std::string there(without_slashes_at_end(path));
  if (!recursive) {
    return void(target_.read(about("remove directory", path), "rmdir -- " + in_shell(there)));
  }
  const std::string name = there.substr(there.rfind('/') + 1);
  if (!there.starts_with('/') || name == "." || name == "..") {
    throw Failure("Recursive deletion requires an absolute non-root directory path");
  }
  target_.read(about("remove remote directory", there), "p=" + in_shell(there) + R"sh(
if [ -L "$p" ] || [ -d "$p" ]; then exec rm -rf -- "$p"; fi
if [ -e "$p" ]; then echo 'Not a directory'; else echo 'No such directory'; fi >&2
exit 1)sh");
}

void RemoteFiles::remove(const std::string& path, bool recursive) const {
  const bool is_at_home = path.starts_with('~');
  if (recursive && path.find_first_not_of('/', is_at_home) == path.npos) {
    throw Failure(about("remove", path) + ": it is " +
                  (is_at_home ? "the user's home" : "the root of the machine"));
  }
  const std::string there = in_shell(path);
  // A name that isn't UTF-8 was shown with replacements. Such a path leads nowhere, and the file is
  // still there.
  const std::string remove = path.find("\uFFFD") == path.npos ? "rm -f " : "rm ";
  // Also a directory that is empty goes without its content.
  target_.read(about("remove", path), recursive ? remove + "-r -- " + there
                                                : "if [ -d " + there + " ] && [ ! -L " + there +
                                                      " ]; then rmdir -- " + there + "; else " +
                                                      remove + "-- " + there + "; fi");
}

// "-n" is for who makes the new name in between. Two names of one file, as where case doesn't
// count, are no obstacle.
void RemoteFiles::rename(const std::string& from, const std::string& to) const {
  target_.read(about("rename", from), "f=" + in_shell(from) + "\nt=" + in_shell(to) + R"sh(
if [ "$f" -ef "$t" ] && [ ! -L "$f" ] && [ ! -L "$t" ]; then exec mv -f -- "$f" "$t"; fi
if [ -d "$t" ]; then echo 'The target is a directory' >&2; exit 1; fi
if [ ! -e "$t" ] && [ ! -L "$t" ]; then
  mv -n -- "$f" "$t" || exit
  [ -e "$f" ] || [ -L "$f" ] || exit 0
fi
echo 'The target exists already' >&2
exit 1)sh");
}

}  // namespace brask
