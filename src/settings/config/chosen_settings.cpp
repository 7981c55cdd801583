/*
 * Picks out of the raw settings document what the user has set, without filling in defaults for
 * what he left out. The constructor goes through the document once and hands the parts that come
 * in several forms to a helper each: the title model, the models of subagents and compaction. A
 * missing or unusable entry mostly ends as an empty optional, false or an absent map entry.
 * Compaction differs, since a broken section switches it off and is logged.
 */
#include "settings/config/chosen_settings.h"

#include "base/json/first_member.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "settings/config/load_config.h"

namespace brask {

namespace {

// Better none than one that takes away what the user wants to keep.
CompactionConfig compaction_in(const Json& settings) {
  CompactionConfig config;
  try {
    if (!settings.is_null()) config = from_json<CompactionConfig>(without_unset(settings));
    // Left out means on, though CompactionConfig itself starts as off. With {"reserve_tokens":
    // 1000} the line above gives enabled = false, boolean() here is empty, empty != false holds,
    // and enabled becomes true. When from_json throws, this line is skipped and the config stays
    // off.
    config.enabled = settings["enabled"].boolean() != false;
  } catch (const JsonError& error) {
    log_warning("config", std::string("Invalid ai.compaction configuration: ") + error.what() +
                              "; automatic compaction disabled");
  }
  return config;
}

std::optional<std::string> title_model_in(const Json& choice) {
  auto model = choice.text() ? trimmed_text(choice)
                             : trimmed_text(first_member(choice, {"model_id", "modelId"}));
  const auto inherits = [](std::string_view word) { return equal_ignoring_case(word, "inherit"); };
  // Either place can say "inherit", in any case of letters, and it wins over a model named beside
  // it: {"mode": "Inherit", "model_id": "x"} gives nothing.
  if (inherits(model.value_or("")) || inherits(choice["mode"].text().value_or(""))) model.reset();
  return model;
}

std::map<std::string, std::string> subagent_models_in(const Json& selections) {
  std::map<std::string, std::string> models;
  const JsonObject* const chosen = selections["subagents"]["builtin"].object();
  if (!chosen) return models;
  for (const auto& [agent, selection] : *chosen) {
    const Json& kind = selection["kind"];
    // A selection is either bare text or an object with a "kind". For "inherit" the kind's own
    // text becomes the entry. An unknown kind gives nullopt, and the agent gets no entry.
    const auto model = selection.text()    ? selection.text()
                       : kind == "inherit" ? kind.text()
                       : kind == "model"   ? deciding_text(selection, {"model_ref", "modelRef"})
                       : kind == "fixed"   ? deciding_text(selection, {"model_id", "modelId"})
                                           : std::nullopt;
    if (model) models.emplace(std::string_view(agent), *model);
  }
  return models;
}

}  // namespace

ChosenSettings::ChosenSettings(const Json& document) {
  const Json& ai = document["ai"];
  const Json& permissions = document["tool_permissions"];
  language = trimmed_text(document["app"]["language"]);
  title_model = title_model_in(ai["task_models"]["session_title"]);
  subagent_models = subagent_models_in(ai["agent_model_selections"]);
  max_rounds = ai["max_rounds"].natural();
  stream_idle_timeout_secs = ai["stream_idle_timeout_secs"].natural();
  stream_ttft_timeout_secs = ai["stream_ttft_timeout_secs"].natural();
  permission_preset = to_lower(trim(permissions["policy"]["preset"].text().value_or("")));
  questions_are_for_programs =
      permissions["interaction"]["auto_approve_ask"].boolean() == true ||
      equal_ignoring_case(permissions["approval"]["strategy"].text().value_or(""), "model");
  compaction = compaction_in(ai["compaction"]);
  progress_updates = ai["progress_updates"] == true;
  batch_read_files = ai["batch_read_files"] == true;
  // Only an explicit false drops the hooks; a missing switch counts as on.
  if (document["app"]["hooks"]["enabled"] != false) shell_hooks = ai["shell_hooks"];
}

}  // namespace brask
