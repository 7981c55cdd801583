#include "external_agents/turns/edit_recorder.h"

#include <algorithm>
#include <optional>
#include <system_error>

#include "base/files/read_file.h"
#include "base/json/first_member.h"
#include "base/log/log.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

FileState state_of(const fs::path& path) {
  constexpr std::uintmax_t kLargest = 16 * 1024 * 1024;
  std::error_code error;
  const fs::file_status status = fs::status(path, error);
  FileState state{.exists = fs::exists(status)};
  if (!state.exists) return state;
  state.is_executable = (status.permissions() & fs::perms::owner_exec) != fs::perms::none;
  if (!fs::is_regular_file(status) || fs::file_size(path, error) > kLargest || error) return state;
  try {
    state.content = read_file(path);
  } catch (const std::system_error&) {
    // Nobody can say what it holds.
  }
  return state;
}

bool is_same(const FileState& a, const FileState& b) {
  return a.exists == b.exists && a.content == b.content;
}

Json diff_in(const Json& result) {
  const JsonArray* items = result["content"].array();
  if (!items) return nullptr;
  const auto found =
      std::ranges::find_if(*items, [](const Json& item) { return item["type"].text() == "diff"; });
  return found == items->end() ? Json() : *found;
}

// What the file was like before, as the diff tells it, which may be about the whole file, or about
// the lines that have changed.
std::optional<FileState> state_before(const Json& diff, const FileState& after) {
  const auto old_text = first_member(diff, {"oldText", "old_text"}).text();
  const std::string new_text(first_member(diff, {"newText", "new_text"}).text().value_or(""));
  const std::size_t at = after.content ? after.content->find(new_text) : std::string::npos;
  if (diff.is_null() || at == std::string::npos) return std::nullopt;
  if (after.content == new_text) {
    if (!old_text) return FileState();
  } else if (new_text.empty() || after.content->find(new_text, at + 1) != std::string::npos) {
    return std::nullopt;  // nobody can say where the lines were
  }
  FileState before = after;
  before.content->replace(at, new_text.size(), old_text.value_or(""));
  return before;
}

// What a file was like is kept until its edit ends. An agent has few of them at once.
constexpr std::size_t kMostBegun = 32;

}  // namespace

void EditRecorder::see(ToolEventData& step) {
  const ToolEventIdentity tool = step.tool();
  if (tool.tool_name != "Edit" && tool.tool_name != "Write" && tool.tool_name != "Delete") return;
  if (const auto* started = step.as<tool_events::Started>()) {
    const auto path =
        first_text(started->params, {"file_path", "filePath", "target_file", "targetFile",
                                     "TargetFile", "path", "Path", "filename"});
    if (!path || begun_.contains(tool.tool_id) || begun_.size() >= kMostBegun) return;
    const fs::path file = (root_ / *path).lexically_normal();
    begun_.emplace(tool.tool_id, Begun{file, state_of(file)});
  } else if (auto* done = std::get_if<tool_events::Completed>(&step)) {
    const auto begun = begun_.extract(tool.tool_id);
    try {
      end(*done, begun ? &begun.mapped() : nullptr);
    } catch (const std::exception& failure) {
      log_warning("acp", std::string("Failed to record an agent's edit: ") + failure.what());
    }
  } else if (step.as<tool_events::Failed>()) {
    begun_.erase(tool.tool_id);
  }
}

void EditRecorder::end(tool_events::Completed& step, const Begun* begun) {
  const Json diff = diff_in(step.result);
  auto told = first_text(diff, {"path"});
  if (!told) told = first_text(step.result, {"file_path", "filePath", "path"});
  if (!told && !begun) return;
  const fs::path path = told ? (root_ / *told).lexically_normal() : begun->path;
  const FileState after = state_of(path);
  FileState before = begun && begun->path == path ? begun->before : after;
  // We may have heard of it when it was done already, or when the file was emptied to be written.
  const bool came_late = is_same(before, after);
  if (came_late || before.content == "") {
    if (auto told = state_before(diff, after)) {
      before = *std::move(told);
    } else if (came_late) {
      return;
    }
    if (is_same(before, after)) return;
  }
  turn_.tool = step.tool.tool_name;
  port_->record(turn_, {path.native(), before, after});
  if (!step.result.object()) {
    step.result =
        step.result.is_null() ? Json(JsonObject()) : Json({{"rawOutput", std::move(step.result)}});
  }
  step.result.set("snapshot_recorded", true);
  if (!step.result.find("file_path")) step.result.set("file_path", path.native());
}

}  // namespace brask
