#include "external_agents/turns/edit_recorder.h"

#include <optional>
#include <system_error>
#include <utility>

#include "base/files/read_file.h"
#include "base/json/first_member.h"
#include "base/log/log.h"
#include "base/text/trim.h"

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

// The same for a file that several diffs are about, one after the other.
std::optional<FileState> state_before(const std::vector<Json>& diffs, const FileState& after) {
  std::optional<FileState> state;
  for (auto diff = diffs.rbegin(); diff != diffs.rend(); ++diff) {
    state = state_before(*diff, state ? *state : after);
    if (!state) return std::nullopt;
  }
  return state;
}

// What files were like is kept until their edits end, as long as it's no more than that.
constexpr std::size_t kMostKept = std::size_t{256} << 20;
constexpr std::size_t kLeast = 4096;  // that a file counts

std::size_t size_of(const FileState& state) {
  return kLeast + (state.content ? state.content->size() : 0);
}

}  // namespace

fs::path EditRecorder::place_of(std::string_view path) const {
  return (root_ / path).lexically_normal();
}

void EditRecorder::see(ToolEventData& step, const std::vector<std::string>& files) {
  const ToolEventIdentity tool = step.tool();
  if (tool.tool_name != "Edit" && tool.tool_name != "Write" && tool.tool_name != "Delete") return;
  if (const auto* started = step.as<tool_events::Started>()) {
    const auto path =
        first_text(started->params, {"file_path", "filePath", "target_file", "targetFile",
                                     "TargetFile", "path", "Path", "filename"});
    if (path) begin(tool, *path);
    for (const std::string& file : files) begin(tool, file);
    return;
  }
  auto* done = std::get_if<tool_events::Completed>(&step);
  if (!done && !step.as<tool_events::Failed>()) return;
  Begun begun{.tool = tool.tool_name};
  if (auto known = begun_.extract(tool.tool_id)) begun.before = std::move(known.mapped().before);
  for (const auto& [path, state] : begun.before) kept_ -= size_of(state);
  // What a tool has changed before it failed is there all the same.
  done ? complete(*done, begun) : record_all(begun);
}

void EditRecorder::begin(const ToolEventIdentity& tool, std::string_view path) {
  if (is_blank(path) || kept_ > kMostKept) return;
  Begun& begun = begun_[tool.tool_id];
  begun.tool = tool.tool_name;
  const auto [file, is_new] = begun.before.try_emplace(place_of(path));
  if (!is_new) return;
  file->second = state_of(file->first);
  kept_ += size_of(file->second);
}

void EditRecorder::end() {
  for (const auto& [call, begun] : std::exchange(begun_, {})) record_all(begun);
  kept_ = 0;
}

void EditRecorder::record_all(const Begun& begun) {
  for (const auto& [path, before] : begun.before) record(begun.tool, path, &before, {});
}

void EditRecorder::complete(tool_events::Completed& step, const Begun& begun) {
  std::map<fs::path, std::vector<Json>> changes;  // as far as the agent tells them
  for (const auto& [path, before] : begun.before) changes[path];
  if (const JsonArray* items = std::as_const(step.result)["content"].array()) {
    for (const Json& item : *items) {
      const auto path = first_text(item, {"path"});
      if (path && item["type"].text() == "diff") changes[place_of(*path)].push_back(item);
    }
  }
  std::optional<fs::path> recorded;
  for (const auto& [path, diffs] : changes) {
    const auto known = begun.before.find(path);
    const FileState* before = known == begun.before.end() ? nullptr : &known->second;
    if (record(begun.tool, path, before, diffs) && !recorded) recorded = path;
  }
  if (!recorded) return;
  if (!step.result.object()) {
    step.result =
        step.result.is_null() ? Json(JsonObject()) : Json({{"rawOutput", std::move(step.result)}});
  }
  step.result.set("snapshot_recorded", true);
  if (!step.result.find("file_path")) step.result.set("file_path", recorded->native());
}

bool EditRecorder::record(const std::string& tool, const fs::path& path, const FileState* begun,
                          const std::vector<Json>& diffs) try {
  const FileState after = state_of(path);
  FileState before = begun ? *begun : after;
  // We may have heard of it when it was done already, or when the file was emptied to be written.
  const bool came_late = is_same(before, after);
  if (came_late || before.content == "") {
    if (auto told = state_before(diffs, after)) {
      before = *std::move(told);
    } else if (came_late) {
      return false;
    }
    if (is_same(before, after)) return false;
  }
  turn_.tool = tool;
  port_->record(turn_, {path.native(), before, after});
  return true;
} catch (const std::exception& failure) {
  log_warning("acp", std::string("Failed to record an agent's edit: ") + failure.what());
  return false;
}

}  // namespace brask
