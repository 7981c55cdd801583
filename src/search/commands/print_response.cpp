#include "search/commands/print_response.h"

#include <unistd.h>

#include <concepts>
#include <iostream>
#include <optional>
#include <string>

#include "base/async/descriptor.h"
#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "search/index/app_error.h"

namespace brask::search {

namespace {

AppError protocol_error(const std::string& message) { return {AppError::Kind::protocol, message}; }

std::string shown(const std::string& text) { return text; }
std::string shown(bool value) { return value ? "true" : "false"; }
std::string shown(std::unsigned_integral auto number) { return std::to_string(number); }
template <class T>
std::string shown(const std::optional<T>& value) {
  return value ? shown(*value) : "-";
}

std::string lines_of(const protocol::RepoStatus& status) {
  std::string text, indent;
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
    indent = "  ";
    const auto overlay_line = [&](std::string_view name, const auto& value, auto...) {
      if (name != "base_manifest_id") line(name, value);  // it stands above
    };
    protocol::WorkspaceOverlayStatus::fields(overlay_line, *status.overlay);
  }
  return text;
}

struct AnsweredError {
  std::string message;
  static void fields(auto& f, auto& it) { f("message", it.message, required); }
};

// An answer of which only the error matters.
struct AnyAnswer {
  std::optional<AnsweredError> error;
  static void fields(auto& f, auto& it) { f("error", it.error); }
};

struct CompactLineMatchResult {
  protocol::CompactLineMatchResults results;
  static void fields(auto& f, auto& it) { f("r", it.results, required); }
};

struct CompactAnswer : AnyAnswer {
  std::optional<CompactLineMatchResult> result;
  static void fields(auto& f, auto& it) {
    AnyAnswer::fields(f, it);
    f("result", it.result);
  }
};

template <class Answer>
Answer read_answer(std::string_view text) {
  Answer answer;
  try {
    answer = parse_record<Answer>(text);
  } catch (const JsonError& error) {
    throw protocol_error("failed to decode compact line-match response: " +
                         std::string(error.what()));
  }
  if (answer.error) throw protocol::server_failure(answer.error->message);
  return answer;
}

}  // namespace

void print(std::string_view text) {
  with_io_errors([&] { write_all(STDOUT_FILENO, text); });
}

void print_daemon_response(const protocol::Response& response) {
  print(write_record(response) + "\n");
}

void print_daemon_status_response(const protocol::Response& response) {
  if (const auto* status = response.as<protocol::response::RepoStatus>()) {
    print(lines_of(status->status));
  } else {
    print_daemon_response(response);
  }
}

void print_daemon_compact_line_matches(std::string_view answer) {
  const auto result = read_answer<CompactAnswer>(answer).result;
  if (!result) throw protocol_error("compact line-match response missing result");
  // Large results needn't stand in memory a second time.
  constexpr std::size_t kTogether = 64 * 1024;
  std::string lines;
  std::size_t printed = 0;
  for (const protocol::LineMatchFile& file : result->results.files) {
    printed += file.line_numbers.size();
    for (const std::uint64_t number : file.line_numbers) {
      lines.append(file.path).append(":").append(std::to_string(number)) += '\n';
      if (lines.size() < kTogether) continue;
      print(lines);
      lines.clear();
    }
  }
  print(lines);
  if (result->results.limit_reached) {
    std::cerr << fill_in("These are the first {} lines. There may be more.\n", printed);
  }
}

void print_daemon_counts(std::string_view answer) {
  read_answer<AnyAnswer>(answer);
  print(std::string(answer) + "\n");
}

}  // namespace brask::search
