/*
 * Turns answers into text and writes it to standard output. A response that was already decoded is
 * printed as JSON, or as lines when it is a status. Raw answers to searches go through `result_in`
 * first, which throws the error they tell, so that nothing is printed for a failed search. All
 * output ends in `print`, which writes to the descriptor itself.
 */
#include "search/commands/print_response.h"

#include <unistd.h>

#include <concepts>
#include <iostream>
#include <optional>
#include <string>

#include "base/async/descriptor.h"
#include "base/json/record_code.h"
#include "base/json/text_of.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "search/index/app_error.h"

namespace brask::search {

namespace {

std::string shown(const std::string& text) { return text; }
std::string shown(bool value) { return value ? "true" : "false"; }
// `bool` is an unsigned integral type too, but the plain function above is preferred for it, so
// true isn't shown as 1.
std::string shown(std::unsigned_integral auto number) { return std::to_string(number); }
// A value that is absent still has its line, with "-" in it.
template <class T>
std::string shown(const std::optional<T>& value) {
  return value ? shown(*value) : "-";
}

std::string lines_of(const protocol::RepoStatus& status) {
  std::string text, indent;
  // Reads `indent` by reference, so setting it later moves all lines that follow. The unnamed
  // arguments at the end take whatever else `fields` may pass along with a name and a value.
  const auto line = [&](std::string_view name, const auto& value, auto...) {
    text.append(indent).append(name).append(": ").append(shown(value)) += '\n';
  };
  line("repo_id", status.repo_id);
  line("repo_path", status.repo_path);
  line("storage_root", status.storage_root);
  line("base_snapshot_root", status.base_snapshot_root);
  line("workspace_overlay_root", status.workspace_overlay_root);
  line("phase", protocol::readable_name(to_word(status.phase)));
  line("snapshot_key", status.snapshot_key);
  line("base_head_commit", status.base_head_commit);
  line("workspace_head_commit", status.workspace_head_commit);
  line("overlay_head_commit", status.overlay_head_commit);
  line("overlay_base_manifest_id", status.overlay_base_manifest_id);
  line("base_manifest_id", status.base_manifest_id);
  line("base_advance_target_head", status.base_advance_target_head);
  line("base_delta_depth", status.base_delta_depth);
  line("base_delta_bytes", status.base_delta_bytes);
  line("cached_head_count", status.cached_head_count);
  line("base_compaction_recommended", status.base_compaction_recommended);
  // Unlike `last_error`, this line is left out when there is nothing to tell, and so is that of
  // the files that are too large.
  if (status.last_maintenance_error) line("last_maintenance_error", *status.last_maintenance_error);
  line("last_probe_unix_secs", status.last_probe_unix_secs);
  line("last_rebuild_unix_secs", status.last_rebuild_unix_secs);
  const protocol::DirtyFileStats& dirty = status.dirty_files;
  line("dirty_files",
       fill_in("modified={} deleted={} new={}", dirty.modified, dirty.deleted, dirty.new_files));
  if (const auto& files = status.too_large_files) {
    line("too_large_files", fill_in("{}, the first is {}", files->count, files->first));
  }
  line("active_task_id", status.active_task_id);
  line("probe_healthy", status.probe_healthy);
  line("last_error", status.last_error);
  if (status.overlay) {
    text += "overlay:\n";
    // From here on the lines belong to the overlay and stand two spaces in.
    indent = "  ";
    const auto overlay_line = [&](std::string_view name, const auto& value, auto...) {
      if (name != "base_manifest_id") line(name, value);  // it stands above
    };
    protocol::WorkspaceOverlayStatus::fields(overlay_line, *status.overlay);
  }
  return text;
}

constexpr const char* kUnreadable = "protocol error: failed to decode compact line-match response";

// The result in an answer. Throws the error that it may tell instead.
Json result_in(std::string_view answer) {
  Json all = or_say(kUnreadable, [&] { return parse_json(answer); });
  // Looked at before the result, so an answer that has both counts as a failure.
  if (const Json& error = all["error"]; !error.is_null()) {
    throw protocol::server_failure(text_or(error["message"]));
  }
  return all.take("result");
}

}  // namespace

void print(std::string_view text) {
  // Without a buffer of the stream library in between, a failed write is noticed here and not when
  // the program ends.
  with_io_errors([&] { write_all(STDOUT_FILENO, text); });
}

void print_daemon_response(const protocol::Response& response) {
  print(write_record(response) + "\n");
}

void print_daemon_status_response(const protocol::Response& response) {
  // Null when the response is of another kind, such as an error, which is then printed as JSON.
  if (const auto* status = response.as<protocol::response::RepoStatus>()) {
    print(lines_of(status->status));
  } else {
    print_daemon_response(response);
  }
}

void print_daemon_compact_line_matches(std::string_view answer) {
  const Json result = result_in(answer);
  // An answer with neither an error nor a result gets a message of its own, before its content is
  // decoded.
  if (result.is_null()) {
    throw AppError(AppError::Kind::protocol, "compact line-match response missing result");
  }
  const auto found = or_say(
      kUnreadable, [&] { return from_json<protocol::CompactLineMatchResults>(result["r"]); });
  // Large results needn't stand in memory a second time.
  constexpr std::size_t kTogether = 64 * 1024;
  std::string lines;
  std::size_t printed = 0;
  for (const protocol::LineMatchFile& file : found.files) {
    // Counts across all files for the note at the end: files with 3 and 4 lines give 7.
    printed += file.line_numbers.size();
    for (const std::uint64_t number : file.line_numbers) {
      lines.append(file.path).append(":").append(std::to_string(number)) += '\n';
      // The check follows the append, so a piece is 64 KiB or up to one line longer, and no line
      // is split between two writes.
      if (lines.size() < kTogether) continue;
      print(lines);
      lines.clear();
    }
  }
  // What is left after the last full piece; it may be empty.
  print(lines);
  if (found.limit_reached) {
    // Goes to standard error, so that programs reading the output find nothing but matches there.
    std::cerr << fill_in("These are the first {} lines. There may be more.\n", printed);
  }
}

void print_daemon_counts(std::string_view answer) {
  // Called only for what it throws. The answer is then printed unchanged, without being written
  // anew from the parsed JSON.
  result_in(answer);
  print(std::string(answer) + "\n");
}

}  // namespace brask::search
