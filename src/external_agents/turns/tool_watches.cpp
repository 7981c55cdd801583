#include "external_agents/turns/tool_watches.h"

#include <algorithm>
#include <utility>

#include "agent/tool_effects.h"
#include "base/async/cancel.h"
#include "base/containers/add_once.h"
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/json/text_of.h"
#include "base/log/attempt.h"
#include "external_agents/client/file_arguments.h"

namespace brask {

namespace {

// An agent may begin to edit so long before we hear of it. Its commands hardly run before that:
// what somebody has saved until then is his.
constexpr std::uint64_t kLongestDelay = 2000, kOnItsWay = 200;

// Stands for old lines that nobody knows, as it does for bytes that are no text.
constexpr const char* kUnknown = "\uFFFD";

// What was told before that moment, the agent had done by then. It may have gone on since, while we
// were still at work on that.
std::uint64_t came_at(const ToldWith& told) {
  return told.came_at_ms > 0 ? told.came_at_ms : change_time_from_now();
}

bool edits_files(const std::string& tool) {
  return tool == "Edit" || tool == "Write" || tool == "Delete";
}

// What the agent tells of its edits: whole files, or the lines that have changed.
std::vector<ToldEdit> told_edits(const Json& result) {
  std::vector<ToldEdit> told;
  for (const Json& item : elements(result["content"])) {
    const auto path = path_text(item["path"]);
    if (!path || item["type"].text() != "diff") continue;
    told.push_back({*path, text_of(first_member(item, {"oldText", "old_text"})),
                    text_or(first_member(item, {"newText", "new_text"}))});
  }
  return told;
}

// What the arguments of a tool say of its edit. Some agents tell it in no other way.
std::optional<ToldEdit> edit_in(const Json& arguments) {
  const auto path = path_text(arguments["file_path"]);
  const auto old_text = arguments["old_string"].text();
  const auto new_text = arguments["new_string"].text();
  if (!path || !old_text || !new_text) return std::nullopt;
  ToldEdit edit{.path = *path, .new_text = std::string(*new_text)};
  if (!old_text->empty()) edit.old_text = *old_text;  // else it makes the file
  return edit;
}

// An agent has often written a file by the time that we hear of it. What it says it has edited
// counts as changed, also where we have seen nothing happen.
std::vector<ToldEdit> untold_edits(const std::vector<std::string>& files,
                                   const std::optional<ToldEdit>& edit) {
  if (edit) return {*edit};
  std::vector<ToldEdit> edits;
  for (const std::string& file : files) {
    edits.push_back({.path = file, .old_text = kUnknown, .new_text = ""});
  }
  return edits;
}

void mark(Json& result, const std::string& changed_file) {
  if (!result.object()) {
    result = result.is_null() ? Json(JsonObject()) : Json({{"rawOutput", std::move(result)}});
  }
  result.set("snapshot_recorded", true);
  if (!result.find("file_path")) result.set("file_path", changed_file);
}

}  // namespace

ToolWatches::ToolWatches(std::shared_ptr<FileMutationPort> port, TurnOfTool turn)
    : port_(std::move(port)), turn_(std::move(turn)), last_step_at_ms_(begun_at_ms_) {}

ToolWatches::Watch ToolWatches::watch(const std::string& name,
                                      const std::vector<std::string>& files,
                                      std::uint64_t begun_at_ms) const {
  const CancelShield shield;
  TurnOfTool by = turn_;
  by.tool = name;
  by.begun_at_ms = begun_at_ms;
  Watch watch;
  const bool is_watched = attempt("acp", "Can't watch what " + name + " changes", [&] {
    watch = port_->watch(by);
    for (const std::string& file : files) {
      if (watch) watch->name(file);
    }
  });
  return is_watched ? watch : nullptr;
}

void ToolWatches::see(ToolStep& step, const ToldWith& told) {
  if (step.kind == ToolStep::Kind::started) return begin(step, told);
  const bool completed = step.kind == ToolStep::Kind::completed;
  Tool tool;
  if (auto ended = tools_.lock()->extract(step.id)) tool = std::move(ended.mapped());
  // What a tool has changed before it failed is there all the same.
  tool.lost.clear();
  if (tool.watch) {
    std::vector<ToldEdit> edits;
    if (completed && edits_files(tool.name)) edits = told_edits(step.said);
    // Of one that was asked about first we have seen what it found.
    const bool was_quick = !tool.was_asked && (tool.name == "Edit" || tool.name == "Write");
    if (completed && was_quick && edits.empty()) edits = untold_edits(tool.files, tool.edit);
    const auto changed = tool.watch->end(edits);
    if (changed && completed) mark(step.said, *changed);
  }
  *last_step_at_ms_.lock() = came_at(told);
}

void ToolWatches::begin(const ToolStep& step, const ToldWith& told) {
  std::vector<std::string> files = told.files;
  // An edit may be told of in a way that nobody can record.
  if (effect_of(step.name) < ToolEffect::edits) return;
  if (!edits_files(step.name)) {
    files.clear();
  } else if (const auto path = first_path(step.said, kFileArguments)) {
    files.insert(files.begin(), *path);
  }
  Watch known;
  {
    const auto tools = tools_.lock();
    const auto [found, is_new] = tools->try_emplace(step.id, Tool{step.name});
    found->second.name = step.name;
    found->second.edit = edit_in(step.said);
    for (const std::string& file : files) add_once(found->second.files, file);
    if (found->second.is_paused) return;
    known = found->second.watch;
  }
  if (known) {
    for (const std::string& file : files) known->name(file);
    return;
  }
  const std::uint64_t now = came_at(told);
  const std::uint64_t last = std::exchange(*last_step_at_ms_.lock(), now);
  // On a busy machine both messages may come late, when the command has run already.
  const std::uint64_t begun = told.is_over             ? last
                              : edits_files(step.name) ? std::max(last, now - kLongestDelay)
                                                       : std::max(begun_at_ms_, now - kOnItsWay);
  Watch watch = this->watch(step.name, files, begun);
  const auto tools = tools_.lock();
  const auto found = tools->find(step.id);
  if (found != tools->end() && !found->second.is_paused) found->second.watch.swap(watch);
}

std::string ToolWatches::lost(const std::string& tool_id) const {
  const auto tools = tools_.lock();
  const auto known = tools->find(tool_id);
  return known == tools->end() || !known->second.watch ? "" : known->second.watch->lost();
}

std::shared_ptr<void> ToolWatches::pause(const std::string& tool_id,
                                         std::vector<ExecShellIntent> commands) {
  Watch ended;
  {
    const auto tools = tools_.lock();
    const auto known = tools->find(tool_id);
    if (known == tools->end()) return nullptr;
    Tool& tool = known->second;
    tool.is_paused = tool.was_asked = true;
    ended = std::move(tool.watch);
  }
  if (ended) ended->unname();
  ended = nullptr;
  return std::shared_ptr<void>(nullptr, [this, tool_id, commands = std::move(commands)](void*) {
    std::string name;
    std::vector<std::string> files;
    {
      const auto tools = tools_.lock();
      const auto known = tools->find(tool_id);
      if (known == tools->end()) return;
      name = known->second.name;
      files = known->second.files;
    }
    auto watch = this->watch(name, files, 0);
    std::vector<Watch> lost;
    for (const ExecShellIntent& command : commands) {
      const CancelShield shield;
      TurnOfTool by = turn_;
      by.tool = name;
      attempt("acp", "Can't keep what " + name + " destroys",
              [&] { lost.push_back(port_->keep_lost_by(by, command)); });
    }
    const auto tools = tools_.lock();
    const auto known = tools->find(tool_id);
    if (known == tools->end()) return;
    known->second.is_paused = false;
    known->second.watch.swap(watch);
    known->second.lost.swap(lost);
  });
}

void ToolWatches::end() {
  Tools ended;
  tools_.lock()->swap(ended);
}

}  // namespace brask
