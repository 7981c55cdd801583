/*
 * Gives agents a workspace that lies on another machine: each operation resolves its path to one
 * over there, fetches the current target of the connection and does its work through RemoteFiles
 * or a shell command. Failures come out as WorkspaceError, so callers handle them as they do those
 * of a local workspace. Some reads first ask kept_here(), since outputs of the session are stored
 * on this machine even when the workspace isn't. The target is looked up anew for every operation,
 * so one port can outlast a reconnect.
 */
#include "chat/remote/remote_workspace.h"

#include <algorithm>
#include <cerrno>

#include "agent/workspace/exec_command.h"
#include "agent/workspace/posix_search.h"
#include "agent/workspace/shell.h"
#include "base/crypto/hash.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "ssh/remote_files.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

std::string posix_text(std::string_view path) {
  std::string text = to_utf8(path);
  std::ranges::replace(text, '\\', '/');
  return text;
}

// A root with nothing left after trimming becomes "/", which resolve() treats apart when it joins
// paths.
std::string normalized_root(std::string_view root) {
  const std::string posix = posix_text(trim(root));
  const std::string text(directory_without_slashes(posix));
  return text.empty() ? "/" : text;
}

// What fails there is told as it was said.
auto reported(auto&& work) {
  // A WorkspaceError passes unchanged, so that its kind and error number survive, such as EINVAL
  // from a resolve() inside the work. Other Failures become errors of kind remote.
  try {
    return work();
  } catch (const WorkspaceError&) {
    throw;
  } catch (const Failure& failure) {
    throw WorkspaceError(WorkspaceError::Kind::remote, failure.what());
  }
}

// A failing exit code throws nothing here. It is passed on with both outputs, for the posix_search
// checks to judge.
posix_search::Printed run(const CommandTarget& target, const std::string& command) {
  Output output = target.run(command, {}, std::chrono::minutes(2));
  return {to_utf8(output.text), to_utf8(output.errors), output.status.code};
}

// The line without what the profile has made of the places for programs and without the user's
// keys, and with the limit that commands have here when nobody was asked about them. Until it is
// held to that, the shell stays out of the directory.
std::string run_unasked(const std::string& directory, const std::string& line) {
  // The limit is in KiB, so 1048576 allows 1 GiB of data. BASH_ENV and ENV name files that a shell
  // reads as it starts, CDPATH changes where cd leads, and the rest set options or helpers for
  // less and rg. All this has to stand before the user's line to have an effect on it.
  return "ulimit -d 1048576 2>/dev/null" + std::string(kKeepWholePlaces) +
         "unset BASH_ENV ENV LESS LESSOPEN LESSCLOSE RIPGREP_CONFIG_PATH CDPATH\n" +
         std::string(forget_keys()) + line_in(directory, line);
}

}  // namespace

// root_ is computed from the members and not from the parameters, as connection has been moved
// from by then. Both connections_ and connection_ therefore have to be declared before root_.
RemoteWorkspacePort::RemoteWorkspacePort(const SshConnections& connections, std::string connection,
                                         std::string_view root, std::filesystem::path session)
    : connections_(connections),
      connection_(std::move(connection)),
      root_(connections_.connected(connection_).in_home(normalized_root(root))),
      session_(std::move(session)) {}

CommandTarget RemoteWorkspacePort::target() const {
  try {
    return connections_.target(connection_);
  } catch (const NotConnected& failure) {
    throw WorkspaceError(WorkspaceError::Kind::remote,
                         "SSH connection '" + connection_ + "' is no longer connected" +
                             (failure.why.empty() ? "" : ": " + failure.why));
  }
}

std::string RemoteWorkspacePort::resolve(std::string_view path) const {
  // The shell there would leave it out, and read another path than the one that was allowed.
  if (path.find('\0') != path.npos) {
    throw WorkspaceError(WorkspaceError::Kind::io, "file name contained an unexpected NUL byte",
                         EINVAL);
  }
  // With the root "/srv/app", "./src/a.cpp" gives "/srv/app/src/a.cpp", and "/etc/hosts" stays as
  // it is. A path at "~" needs the home directory of the other machine, so the connection is
  // asked.
  std::string text = posix_text(path);
  if (text.starts_with('/')) return text;
  if (text == "~" || text.starts_with("~/")) {
    return reported([&] { return connections_.connected(connection_).in_home(text); });
  }
  while (text.starts_with("./")) text.erase(0, 2);
  // Comes after "./" has been cut off, so that "./" means the root as well.
  if (text.empty() || text == ".") return root_;
  // With "/" as root the prefix is left out, or the path would begin with two slashes.
  return (root_ == "/" ? "" : root_) + "/" + text;
}

// Gives a local port for files directly in a directory "outputs" below the session. With the
// session "/data/s1", "/data/s1/outputs/7.txt" is one, but "/data/s1/outputs/../7.txt" isn't, as
// it differs from its normal form. Callers must ask before resolve() and with the path as given.
// Writing and removing don't ask and go to the other machine.
std::optional<LocalWorkspacePort> RemoteWorkspacePort::kept_here(std::string_view path) const {
  const std::filesystem::path file(path);
  const bool is_kept = !session_.empty() && path.starts_with(session_.native() + "/") &&
                       file == file.lexically_normal() &&
                       file.parent_path().filename() == "outputs";
  return is_kept ? std::optional<LocalWorkspacePort>(session_) : std::nullopt;
}

std::string RemoteWorkspacePort::read_file(const std::string& path) {
  if (auto here = kept_here(path)) return here->read_file(path);
  const RemoteFiles files(target());
  const std::string there = resolve(path);
  try {
    return files.read(there);
  } catch (const Failure& failure) {
    // The failure doesn't say whether the file is missing, so a second look decides between ENOENT
    // and 0. If that look fails too, its own error is thrown instead.
    const bool is_missing = reported([&] { return !files.look_at(there); });
    throw WorkspaceError(WorkspaceError::Kind::remote, failure.what(), is_missing ? ENOENT : 0);
  }
}

void RemoteWorkspacePort::write_file(const std::string& path, std::string_view content) {
  const RemoteFiles files(target());
  reported([&] { files.write(resolve(path), std::string(content)); });
}

// The other side compares, right before it puts the new file in its place.
bool RemoteWorkspacePort::write_file_if_unchanged(const std::string& path,
                                                  std::string_view expected,
                                                  std::string_view content) {
  const RemoteFiles files(target());
  return reported([&] {
    try {
      // Only the hash of the expected content is sent. A conflict is an answer, false, while every
      // other failure still throws.
      files.write(resolve(path), std::string(content), sha256_hex(expected));
      return true;
    } catch (const FileConflict&) {
      return false;
    }
  });
}

void RemoteWorkspacePort::remove_file(const std::string& path) {
  const std::string there = shell_quote(resolve(path));
  const CommandTarget machine = target();
  // Without -r, rm refuses directories. The message names the path as the caller wrote it, and the
  // command has the resolved one.
  reported([&] { machine.read("Failed to remove '" + path + "'", "rm -- " + there); });
}

WorkspaceStat RemoteWorkspacePort::stat(const std::string& path) {
  if (auto here = kept_here(path)) return here->stat(path);
  const RemoteFiles files(target());
  const auto entry = reported([&] { return files.look_at(resolve(path)); });
  // A missing file is no error here: the result keeps its defaults.
  if (!entry) return {};
  return {.exists = true,
          .is_dir = entry->is_dir,
          .is_file = entry->is_file,
          .size_bytes = entry->is_dir ? 0 : entry->size.value_or(0),
          .mode = entry->mode};
}

std::vector<WorkspaceDirEntry> RemoteWorkspacePort::read_dir(const std::string& path) {
  const RemoteFiles files(target());
  std::vector<WorkspaceDirEntry> entries;
  for (RemoteFileEntry& it : reported([&] { return files.list(resolve(path)); })) {
    entries.push_back({.name = std::move(it.name),
                       .path = std::move(it.path),
                       .is_dir = it.is_dir,
                       .size_bytes = it.is_dir ? 0 : it.size.value_or(0)});
  }
  std::ranges::stable_sort(entries, {}, &WorkspaceDirEntry::name);
  return entries;
}

std::vector<std::string> RemoteWorkspacePort::real_paths(const std::vector<std::string>& paths) {
  std::vector<std::string> there;
  // Resolves all paths before the connection is used, so that one request can ask for all of them
  // in the given order.
  for (const std::string& path : paths) there.push_back(resolve(path));
  const RemoteFiles files(target());
  return reported([&] { return files.real_paths(there); });
}

// One line more than wanted tells whether there are more.
WorkspaceLineRead RemoteWorkspacePort::read_lines(const std::string& path, LineWindow window,
                                                  std::size_t budget) {
  if (auto here = kept_here(path)) return here->read_lines(path, window, budget);
  // Counts the lines in the window, whose ends both belong to it and count from 1: 11 to 20 gives
  // 20 - 10 = 10. The min keeps a window that ends before it begins at 0 instead of wrapping
  // round.
  const std::uint64_t wanted = window.last - std::min(window.last, window.first - 1);
  // A character takes at most four bytes in UTF-8, so a budget of 100 allows 404 bytes, room for
  // one more character than that. The cap keeps a huge budget from overflowing.
  const std::size_t most = std::min<std::size_t>(budget, 1 << 24) * 4 + 4;
  const std::string there = resolve(path);
  const CommandTarget machine = target();
  std::string text = reported([&] {
    // A directory can be opened for reading, so it is refused first. The file is opened by exec
    // before the pipeline, whose status is that of its last head and would hide a failed open. The
    // inner head is left out when wanted + 1 could overflow or comes close to it.
    return machine.read(
        "Failed to read remote file '" + there + "'",
        "f=" + shell_quote(there) +
            "\n[ ! -d \"$f\" ] || { echo 'Is a directory' >&2; exit 1; }\n"
            "exec < \"$f\" || exit\ntail -n +" +
            std::to_string(window.first) +
            (wanted < UINT64_MAX - 1 ? " | head -n " + std::to_string(wanted + 1) : std::string()) +
            " | head -c " + std::to_string(most));
  });
  // Only the whole text tells how many lines there are before its end.
  if (text.empty() && window.first > 1) return WorkspacePort::read_lines(path, window, budget);
  // A text of exactly this size may have been cut within a character. Its unfinished bytes have to
  // go before the check below, or a valid file would be rejected as not UTF-8.
  const bool is_cut = text.size() == most;
  if (is_cut) text.resize(text.size() - unfinished_end(text));
  if (!is_utf8(text)) {
    throw WorkspaceError(WorkspaceError::Kind::io, "file is not valid UTF-8", EILSEQ);
  }
  // The text begins at the first wanted line already, so the window is counted from 1 again.
  WorkspaceLineRead read = WorkspaceLineRead::from_text(text, {.first = 1, .last = wanted}, budget);
  if (is_cut || *read.total_lines > wanted) {
    read.total_lines.reset();
  } else {
    *read.total_lines += window.first - 1;
  }
  return read;
}

GlobResult RemoteWorkspacePort::glob(const std::string& pattern,
                                     const std::optional<std::string>& path, std::size_t limit,
                                     BashPermissionPolicy policy) {
  // Only a given path is confined, and only if the policy doesn't approve everything. Without a
  // path the search begins at the root.
  const bool is_confined = path && policy != BashPermissionPolicy::auto_approve;
  const std::string start = resolve(trim(path.value_or("")));
  // A path at "~" goes on in its resolved form. Others stay as asked, since confined_glob() gets
  // the root along with them.
  const std::string asked = path && path->starts_with('~') ? start : path.value_or("");
  const auto [directory, command] =
      is_confined ? posix_search::confined_glob(root_, asked, pattern, limit)
                  : std::pair(start, posix_search::glob(start, pattern, limit));
  const CommandTarget machine = target();
  const auto printed = reported([&] { return run(machine, command); });
  const std::string text = is_confined ? posix_search::checked_confined_output(directory, printed)
                                       : posix_search::checked_output("glob", directory, printed);
  GlobResult found;
  for (std::string_view line : split_lines(text)) {
    line = trim(line);
    if (line.empty()) continue;
    // The limit is held here too, whatever number of lines the command has printed.
    if (found.paths.size() == limit) break;
    found.paths.push_back(posix_search::result_path(root_, directory, line));
  }
  return found;
}

GrepResult RemoteWorkspacePort::grep(const std::string& pattern,
                                     const std::optional<std::string>& path, std::size_t limit) {
  if (auto here = kept_here(path.value_or(""))) return here->grep(pattern, path, limit);
  const CommandTarget machine = target();
  const std::string directory = resolve(trim(path.value_or("")));
  const auto printed =
      reported([&] { return run(machine, posix_search::grep(directory, pattern, limit)); });
  const std::string text = posix_search::checked_output("grep", directory, printed);
  GrepResult result;
  for (const std::string_view line : split_lines(text)) {
    if (result.matches.size() == limit) break;
    // A line reads name, number and text: "a.cpp:12:x: y" gives "a.cpp", 12 and "x: y", because
    // only the first two colons divide. A line without a colon is skipped.
    const std::size_t name_end = std::min(line.find(':'), line.size());
    const std::size_t number_end = std::min(line.find(':', name_end + 1), line.size());
    if (name_end == line.size()) continue;
    const std::string_view place = trim(line.substr(name_end + 1, number_end - name_end - 1));
    std::string file = posix_search::result_path(root_, directory, line.substr(0, name_end));
    // In place of a number this mark says that the file wasn't searched. Such files are told apart
    // from matches and don't count towards the limit.
    if (place == posix_search::kLarger) {
      result.passed_over.push_back(std::move(file));
      continue;
    }
    const auto number = parse_number<std::uint64_t>(place);
    if (!number) continue;
    result.matches.push_back(
        {.path = std::move(file),
         .line_number = *number,
         .line_text = std::string(line.substr(std::min(number_end + 1, line.size())))});
  }
  return result;
}

ExecResult RemoteWorkspacePort::exec_command(const ExecRequest& request) {
  const CommandTarget machine = target();
  const std::string directory = resolve(trim(request.workdir));
  ExecResult result;
  // A login command runs as it is in its directory. Any other starts in "/" and enters the
  // directory through run_unasked(), after the limit is set. The callback fills result only if the
  // command has begun.
  const auto not_begun = machine.run_user_command(
      request.login ? request.command : run_unasked(directory, request.command),
      request.login ? directory : "/", request.env,
      [&](const Command& it) { result = run_exec_command_with(it, request); });
  // Told apart from a connection lost midway: here nothing has run, so trying again can't do the
  // work twice. In both cases the connection is marked as doubtful.
  if (not_begun) {
    connections_.doubt(connection_);
    throw WorkspaceError(WorkspaceError::Kind::remote,
                         "the command hasn't begun, since the machine of '" + connection_ +
                             "' can't be reached: " + *not_begun);
  }
  // A command may itself end with this code, and kOwnStatus in the output shows that it did. Only
  // without it is the connection taken for lost, and the error then carries the output so far.
  const bool may_be_lost = machine.ssh && result.exit_code == kLostConnection;
  if (may_be_lost && result.output.find(kOwnStatus) == std::string::npos) {
    connections_.doubt(connection_);
    throw WorkspaceError(WorkspaceError::Kind::remote, "the connection to '" + connection_ +
                                                           "' was lost while the command ran:\n" +
                                                           result.output);
  }
  return result;
}

std::optional<std::string> RemoteWorkspacePort::look_around(const std::string& script) {
  const CommandTarget machine = target();
  // As it is: not every name of a file is UTF-8.
  Output output = reported([&] { return machine.run(script, {}, std::chrono::minutes(2)); });
  // A script that fails gives nullopt, one that succeeds and prints nothing an empty string. An
  // unreachable machine throws instead.
  return output.status.success() ? std::optional(std::move(output.text)) : std::nullopt;
}

}  // namespace brask
