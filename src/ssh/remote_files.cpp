#include "ssh/remote_files.h"

#include <algorithm>
#include <tuple>

#include "base/text/numbers.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

std::string said(const Output& output) {
  const std::string errors(trim(to_utf8(output.errors)));
  return errors.empty() ? "exit " + std::to_string(output.status.code) : errors;
}

std::string about(const char* what, const std::string& path) {
  return std::string("Failed to ") + what + " '" + path + "'";
}

// Type, type behind a link, size, time and name, for as many as there are.
constexpr std::string_view kPrint = R"( -printf '%y\t%Y\t%s\t%T@\t%f\0')";

}  // namespace

std::string RemoteFiles::read(const std::string& path) const {
  return target_.read(about("read remote file", path), "cat -- " + shell_quote(path));
}

void RemoteFiles::write(const std::string& path, const std::string& content) const {
  // Beside its place first. A copy of the old file has the right mode.
  const std::string script =
      "p=" + shell_quote(path) + "\nn=" + std::to_string(content.size()) + R"sh(
case "$p" in */*) ;; *) p="./$p" ;; esac
r=$(readlink -f -- "$p" 2>/dev/null) && [ -n "$r" ] && p=$r
[ ! -d "$p" ] || { echo 'Is a directory' >&2; exit 21; }
d=${p%/*}
mkdir -p -- "${d:-/}" || exit
t="$d/.brask-transfer.$$"
if [ -e "$p" ]; then cp -p -- "$p" "$t"; else : > "$t"; fi || exit
cat > "$t" && [ "$(wc -c < "$t")" -eq "$n" ] && mv -f -- "$t" "$p" && exit
rm -f -- "$t"
echo 'The file did not arrive whole' >&2
exit 1
)sh";
  const Output output = target_.run(script, content, std::chrono::seconds(120));
  if (!output.status.success()) {
    throw Failure(about("write remote file", path) + ": " + said(output));
  }
}

bool RemoteFiles::exists(const std::string& path) const {
  return target_.run("test -e " + shell_quote(path)).status.success();
}

std::vector<RemoteFileEntry> RemoteFiles::entries(const Output& output,
                                                  const std::string& directory) const {
  std::vector<RemoteFileEntry> all;
  std::string_view rest = output.text;
  const auto field = [&](char end) {
    const std::size_t at = std::min(rest.find(end), rest.size());
    const std::string_view field = rest.substr(0, at);
    rest.remove_prefix(std::min(at + 1, rest.size()));
    return field;
  };
  while (!rest.empty()) {
    const std::string_view own = field('\t'), followed = field('\t'), size = field('\t'),
                           time = field('\t');
    const std::string name = to_utf8(field('\0'));
    RemoteFileEntry entry{.name = name,
                          .path = directory + (directory.ends_with('/') ? "" : "/") + name,
                          .is_dir = followed == "d",
                          .is_file = followed == "f",
                          .is_symlink = own == "l"};
    entry.size = parse_number<std::uint64_t>(size);
    entry.modified = parse_number<std::uint64_t>(time.substr(0, time.find('.')));
    all.push_back(std::move(entry));
  }
  return all;
}

std::optional<RemoteFileEntry> RemoteFiles::look_at(const std::string& path) const {
  const Output output =
      target_.run("p=" + shell_quote(path) + "\n[ -e \"$p\" ] || [ -L \"$p\" ] || " +
                  "exit 44\ncase \"$p\" in -*) p=\"./$p\" ;; esac\n" + "find \"$p\" -maxdepth 0" +
                  std::string(kPrint));
  if (output.status.code == 44) return std::nullopt;
  auto found = entries(output, "");
  if (found.size() != 1) throw Failure(about("inspect remote path", path) + ": " + said(output));
  found[0].path = path;
  return std::move(found[0]);
}

std::vector<RemoteFileEntry> RemoteFiles::list(const std::string& path) const {
  const Output output = target_.run("cd -- " + shell_quote(path) + " && find . -mindepth 1 " +
                                    "-maxdepth 1" + std::string(kPrint));
  // Single entries may be hidden from us.
  if (!output.status.success() && output.text.empty()) {
    throw Failure(about("list remote dir", path) + ": " + said(output));
  }
  auto all = entries(output, path);
  std::ranges::sort(all, {},
                    [](const auto& entry) { return std::tuple(!entry.is_dir, entry.name); });
  return all;
}

void RemoteFiles::make_directory(const std::string& path, bool parents) const {
  target_.read(about("create remote dir", path),
               "mkdir " + std::string(parents ? "-p " : "") + "-- " + shell_quote(path));
}

void RemoteFiles::remove(const std::string& path, bool recursive) const {
  if (recursive && std::string_view(path).find_first_not_of('/') == std::string_view::npos) {
    throw Failure(about("remove", path) + ": it is the root of the machine");
  }
  const std::string there = shell_quote(path);
  // Also a directory that is empty goes without its content.
  target_.read(about("remove", path), recursive ? "rm -rf -- " + there
                                                : "if [ -d " + there + " ] && [ ! -L " + there +
                                                      " ]; then rmdir -- " + there +
                                                      "; else rm -f -- " + there + "; fi");
}

void RemoteFiles::rename(const std::string& from, const std::string& to) const {
  target_.read(about("rename", from),
               "if [ -d " + shell_quote(to) +
                   " ]; then echo 'The target is a directory' >&2; exit 1; fi\n" + "mv -f -- " +
                   shell_quote(from) + " " + shell_quote(to));
}

}  // namespace brask
