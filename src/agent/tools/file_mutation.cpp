/*
 * Keeps tools from overwriting what somebody else has saved. Reads are noted in SeenFiles under
 * the session's directory, and before a write the present content is compared with what was noted
 * there. The write itself is conditional on the content that was just checked, so a change between
 * the check and the write is noticed as well. Each write is then reported with the state before
 * and after it.
 */
#include "agent/tools/file_mutation.h"

#include "agent/seen_files.h"
#include "agent/tools/tool_arguments.h"
#include "base/files/change_time.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"

namespace brask {

std::vector<PermissionIntent> write_intent(const Json& arguments) {
  return {WritePathIntent{std::string(path_argument(arguments).value_or(""))}};
}

FileState file_state(const ToolCtx& context, const std::string& path) {
  FileState state;
  try {
    const WorkspaceStat found = context.workspace.stat(path);
    state = {.exists = found.exists, .mode = found.mode, .changed_at_ms = found.changed_at_ms};
    // No content can mean that there is no file or that it couldn't be read. After a failed read,
    // the mode and time from the first call are kept.
    if (found.exists) state.content = context.workspace.read_file(path);
  } catch (const WorkspaceError&) {
    state.exists = true;  // for all we know
  }
  return state;
}

void note_read(const ToolCtx& context, const std::string& path,
               std::optional<std::string_view> whole) {
  SeenFiles seen(context.session_directory, context.workspace.root());
  if (whole) return seen.saw(path, whole);
  const std::uint64_t moment = change_time_from_now();
  FileState present;
  if (!context.workspace.is_remote()) {
    const WorkspaceStat found = context.workspace.stat(path);
    if (seen.is_latest(path, found.changed_at_ms)) return;
    // Where it would take long to look at the whole, nobody is kept from writing.
    constexpr std::uint64_t kMost = 4 << 20;
    // A file that is larger, or remote, is noted without content.
    if (found.size_bytes <= kMost) present = file_state(context, path);
  }
  // What changes while it is read has a later time than it had before.
  seen.saw(path, present.content, present.changed_at_ms < moment ? present.changed_at_ms : 0);
}

void require_as_read(const ToolCtx& context, const std::string& path, const FileState& present,
                     bool only_known) {
  if (!present.content) return;
  const auto known =
      SeenFiles(context.session_directory, context.workspace.root()).knows(path, *present.content);
  // Content that was seen passes, and content that differs from it is refused. For a file with no
  // record the answer is missing, and `only_known` decides.
  if (known.value_or(!only_known)) return;
  throw ToolError(ToolError::Kind::failed,
                  path + (known ? ": the file changed since it was read. Re-read it and retry."
                                : ": there is such a file already, which this session hasn't read. "
                                  "Re-read it and retry, or choose another name."));
}

FileState write_and_tell(const ToolCtx& context, const std::string& path, std::string_view content,
                         bool only_known) {
  FileState before;
  bool is_written = false;
  // What others save while this is written would be gone, and nobody could take it back.
  constexpr int kMostAttempts = 3;  // some files never stand still
  for (int attempt = 0; !is_written && attempt < kMostAttempts; ++attempt) {
    before = file_state(context, path);
    // There is nothing to compare with, so the plain write below does the work.
    if (!before.content) break;
    require_as_read(context, path, before, only_known);
    if (!is_utf8(*before.content)) {
      throw ToolError(ToolError::Kind::failed,
                      path +
                          ": the file that is there isn't valid UTF-8, and its encoding would be "
                          "lost. Convert the new text with a command, or delete the file first if "
                          "it may become UTF-8.");
    }
    is_written = context.workspace.write_file_if_unchanged(path, *before.content, content);
  }
  // Also reached when the file changed during each of the three attempts; `before` is then the
  // state that the last of them found.
  if (!is_written) context.workspace.write_file(path, content);
  context.changed_file({path, before, {true, before.mode, std::string(content)}});
  return before;
}

void write_document(const ToolCtx& context, const std::string& path, std::string_view content) {
  // People may keep the directory of these files elsewhere.
  if (!context.workspace.real_paths({path}).front().ends_with("/" + path)) {
    throw ToolError(ToolError::Kind::permission_denied,
                    fill_in("`{}` is a link to another place, where nothing is written", path));
  }
  write_and_tell(context, path, content, true);
}

}  // namespace brask
