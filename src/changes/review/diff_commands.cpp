/*
 * Compares two texts, applies a patch to a text and saves a merged one. Only saving writes
 * anything; the other two just answer. Files are read and written on the machine that the routing
 * finds for the call, or else locally, and those that aren't in UTF-8 are refused.
 */
#include <cerrno>

#include "base/json/path_text.h"
#include "base/json/text_of.h"
#include "base/text/apply_patch.h"
#include "base/text/fill_in.h"
#include "base/text/line_diff.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "base/text/utf8_fault.h"
#include "changes/review/review_commands.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

// Whoever asks in a way that isn't known gets the usual diff.
LineDiffOptions read_options(const Json& given) {
  LineDiffOptions options;
  // Each fallback is the value that `options` already has, so the defaults stand in
  // LineDiffOptions alone.
  options.ignore_white_space = first_boolean(given, {"ignoreWhitespace", "ignore_whitespace"})
                                   .value_or(options.ignore_white_space);
  options.context =
      first_natural(given, {"contextLines", "context_lines"}).value_or(options.context);
  return options;
}

// One of the texts, as it is or from a file.
std::string read_side(const FileRouting& routing, const Json& params, const char* side,
                      MemberNames content, MemberNames path) {
  // A text that is given wins, and the path beside it isn't looked at.
  if (const auto text = deciding_text(params, content)) return std::string(*text);
  const auto file = deciding_path(params, path);
  if (!file) {
    // The first name of each list is the one shown, so a missing old side reads "Missing
    // 'oldContent' or 'oldPath' parameter".
    throw Failure(fill_in("Missing '{}' or '{}' parameter", *content.begin(), *path.begin()));
  }
  std::string fault;
  try {
    const auto machine = routing.machine_of(params);
    auto bytes = machine ? machine->read(*file) : read_regular_file(*file);
    if (bytes && is_utf8(*bytes)) return *std::move(bytes);
    // No bytes means that there is no such file, which is told in the system's words for ENOENT.
    fault = bytes ? utf8_fault(*bytes) : os_error(ENOENT);
  } catch (const Failure& failure) {
    // Caught only to be thrown again below with the side and the path, so the user knows which of
    // the two files it was. Other exceptions pass as they are.
    fault = failure.what();
  }
  throw Failure(fill_in("Failed to read {} file '{}': {}", side, *file, fault));
}

Json shown(const LineDiff& diff) {
  JsonArray hunks;
  for (const DiffHunk& hunk : diff.hunks) {
    JsonArray lines;
    for (const DiffLine& line : hunk.lines) {
      // Indexed by the number of the line's kind, so the order has to match that enumeration.
      constexpr const char* kTypes[] = {"context", "delete", "add"};
      lines.push_back({{"line_type", kTypes[static_cast<int>(line.kind)]},
                       {"content", line.text},
                       {"old_line_number", line.old_number},
                       {"new_line_number", line.new_number}});
    }
    hunks.push_back({{"old_start", hunk.old_start},
                     {"old_lines", hunk.old_lines},
                     {"new_start", hunk.new_start},
                     {"new_lines", hunk.new_lines},
                     {"lines", std::move(lines)}});
  }
  // A replaced line counts as one deletion and one addition, so it makes 2 changes.
  return {{"hunks", std::move(hunks)},
          {"additions", diff.additions},
          {"deletions", diff.deletions},
          {"changes", diff.additions + diff.deletions}};
}

}  // namespace

// The handlers hold `routing` by reference, so it has to outlive the router.
void add_diff_commands(Router& router, const FileRouting& routing) {
  router.add("compute_diff", [&](Call& call) {
    const Json& params = call.params();
    const std::string before =
        read_side(routing, params, "old", {"oldContent", "old_content"}, {"oldPath", "old_path"});
    const std::string after =
        read_side(routing, params, "new", {"newContent", "new_content"}, {"newPath", "new_path"});
    return shown(line_diff(before, after, read_options(params["options"])));
  });
  router.add("apply_patch", [](Call& call) -> Json {
    const std::string content = call.text("content"), patch = call.text("patch");
    return apply_patch(content, patch,
                       first_boolean(call.params(), {"reverse", "revert"}).value_or(false));
  });
  router.add("save_merged_diff_content", saves_files({"filePath", "file_path"}), [&](Call& call) {
    const Json& params = call.params();
    const std::string path = required_path(params, {"filePath", "file_path"});
    const std::string content = call.text("content");
    const auto hash = text_of(params, {"expectedHash", "expected_hash"});
    const auto machine = routing.machine_of(params);
    // The user has seen a text in UTF-8 all the same.
    const auto there = machine ? machine->read(path) : read_regular_file(path);
    // Checked before anything is written. A file that doesn't exist yet passes and is created.
    if (there && !is_utf8(*there)) {
      throw Failure(fill_in("'{}' isn't in UTF-8, and its encoding would be lost", path));
    }
    // The expected hash goes along on both ways and isn't compared here.
    if (machine) {
      machine->write(path, content, hash);
    } else {
      const auto file = routing.file_to_write(path);
      // This has to keep its name: as a temporary it would end before the file is written.
      const auto writing = routing.note_writing({file});
      write_file_checked(file, content, hash);
    }
    // Names the path as the caller gave it, not the one that the routing made of it.
    call.events().emit("diff://saved", {{"filePath", path}});
    return Json();
  });
}

}  // namespace brask
