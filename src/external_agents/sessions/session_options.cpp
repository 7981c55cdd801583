/*
 * Translates between what an agent offers in a session and the AcpSessionOptions that stands for
 * it in the application. session_options() flattens grouped choices and takes the models either
 * from the agent's own list or from the option that selects a model. told_before() goes back the
 * other way and relies on model_config_id to tell which of the two sources was used. The other
 * functions work on these records without keeping state: they recognise options for thinking, mode
 * and speed, match a wanted model to the offered ones, and drop options that leave nothing to
 * choose.
 */
#include "external_agents/sessions/session_options.h"

#include <algorithm>
#include <set>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

template struct brask::RecordCode<brask::AcpSessionOptions>;
template struct brask::RecordCode<brask::AcpSessionModelOption>;

namespace brask {

namespace {

using Text = std::optional<std::string>;

// "vendor" of "vendor/model".
Text provider_in(std::string_view id) {
  // Only the first slash counts, so "a/b/c" gives "a". Nothing comes back when either side is
  // blank, as in "a/" or " /b".
  const std::size_t slash = id.find('/');
  if (slash == id.npos || is_blank(id.substr(slash + 1))) return std::nullopt;
  const std::string_view provider = trim(id.substr(0, slash));
  return provider.empty() ? std::nullopt : Text(provider);
}

// A provider named in the description wins over one in the id.
Text provider_of(const Text& description, std::string_view id) {
  const Text described = description ? provider_in(*description) : std::nullopt;
  return described ? described : provider_in(id);
}

const acp::ConfigOption* model_option(const std::vector<acp::ConfigOption>& options) {
  const auto looks_so = [](const acp::ConfigOption& option) {
    const std::string id = to_lower(option.id);
    return id == "model" || id.ends_with("_model") ||
           to_lower(option.name).find("model") != id.npos;
  };
  // A category of "model" on any option beats a likely id or name, so the guess is made only when
  // no option has that category. Only the first match is looked at: when it isn't a select, the
  // answer is null. The pointer leads into `options` and lives no longer than that vector.
  auto found = std::ranges::find(options, Text("model"), &acp::ConfigOption::category);
  if (found == options.end()) found = std::ranges::find_if(options, looks_so);
  const bool selects = found != options.end() && found->kind == acp::ConfigKind::select;
  return selects ? &*found : nullptr;
}

// Calls `see(value, group)` for each choice, in whatever group it is.
void each_choice(const acp::ConfigOption& option, auto see) {
  for (const acp::ConfigValue& value : option.options) {
    // An entry that is neither marked as a group nor has inner options is a choice itself.
    // Anything else is a group of which only the inner values are passed on, so an empty group
    // gives no call.
    if (!value.group && value.options.empty()) {
      see(value, std::string_view());
    } else {
      for (const acp::ConfigValue& inner : value.options) see(inner, std::string_view(value.name));
    }
  }
}

AcpSessionConfigOption shown(const acp::ConfigOption& option) {
  AcpSessionConfigOption it{.id = option.id,
                            .name = option.name,
                            .description = option.description,
                            .category = option.category,
                            .kind = option.kind,
                            .current = option.current};
  // The group's name is dropped here, as the shown option has no place for it; session_options()
  // uses it for the provider of a model.
  each_choice(option, [&](const acp::ConfigValue& value, std::string_view) {
    it.options.push_back({value.value, value.name, value.description});
  });
  return it;
}

// Names of levels that mean the same.
std::string_view canonical_level(std::string_view level) {
  // Case counts here, and a level that isn't in the table comes back trimmed but otherwise
  // unchanged. That result is a view into the argument, which has to outlive it.
  constexpr std::array<std::pair<std::string_view, std::string_view>, 7> kOthers{
      {{"min", "minimal"},
       {"med", "medium"},
       {"none", "off"},
       {"disabled", "off"},
       {"maximum", "max"},
       {"very_high", "xhigh"},
       {"extra_high", "xhigh"}}};
  level = trim(level);
  const auto found = std::ranges::find(kOthers, level, [](const auto& it) { return it.first; });
  return found == kOthers.end() ? level : found->second;
}

std::ptrdiff_t level_rank(const AcpSessionConfigSelectOption& option) {
  constexpr std::array<std::string_view, 8> kOrder{"off",  "minimal", "low", "medium",
                                                   "high", "xhigh",   "max", "auto"};
  // A level that isn't listed, "default" among them, gets rank 8 and so sorts behind "auto".
  return std::ranges::find(kOrder, canonical_level(option.value)) - kOrder.begin();
}

// Whether a choice of how to think is left when it's tidy.
bool tidy_thinking(AcpSessionConfigOption& option) {
  auto& levels = option.options;
  // Stable, so that levels of equal rank, such as "min" and "minimal", stay in the order the agent
  // gave them.
  std::ranges::stable_sort(levels, {}, level_rank);
  std::set<std::string> known;
  // Duplicates are found by the exact value, not by its canonical name: a second "high" goes,
  // while "min" and "minimal" both stay. `known` ends up with the values that are left, which the
  // checks below use.
  std::erase_if(levels, [&](const auto& level) {
    return is_blank(level.value) || !known.insert(level.value).second;
  });
  const auto is_level = [](const auto& level) {
    const std::string_view name = canonical_level(level.value);
    return name != "default" && name != "auto" && name != "off";
  };
  // One level is no choice, and neither are "auto" and "off" without a real level beside them.
  if (std::ranges::none_of(levels, is_level) || levels.size() < 2) return false;
  // A current "default" that isn't among the choices couldn't be shown as selected. "auto" stands
  // in for it or else the lowest level, which is in front after the sorting: "high" and "low" give
  // "low".
  if (option.current.text() == "default" && !known.contains("default")) {
    option.current = known.contains("auto") ? "auto" : levels.front().value;
  }
  // An option whose current value is still not among its levels, such as "max" with only "low" and
  // "high", doesn't count as a choice.
  return option.offers(option.current.text().value_or(""));
}

}  // namespace

bool AcpSessionConfigOption::offers(std::string_view value) const {
  // False for a boolean option, whatever its list holds.
  return kind == acp::ConfigKind::select &&
         std::ranges::find(options, value, &AcpSessionConfigSelectOption::value) != options.end();
}

AcpSessionOptions session_options(const std::optional<acp::ModelState>& models,
                                  const std::vector<acp::ConfigOption>& options,
                                  bool prefer_options) {
  AcpSessionOptions it;
  std::ranges::transform(options, std::back_inserter(it.config_options), shown);
  const acp::ConfigOption* choice = model_option(options);
  // The agent's own list is used unless it is empty, or unless the caller prefers options and one
  // of them does select the model. With neither source the models stay empty and the current one
  // absent.
  if (models && !models->available.empty() && !(prefer_options && choice)) {
    it.current_model_id = models->current;
    for (const acp::ModelInfo& model : models->available) {
      it.available_models.push_back({.id = model.id,
                                     .name = model.name,
                                     .provider_name = provider_of(model.description, model.id),
                                     .description = model.description});
    }
  } else if (choice) {
    // Set only on this path; told_before() reads from it that the models came from an option.
    it.model_config_id = choice->id;
    it.current_model_id = std::string(choice->current.text().value_or(""));
    each_choice(*choice, [&](const acp::ConfigValue& value, std::string_view group) {
      // A named group is taken as the provider of its models. Without one, the description and
      // then the id are searched for it.
      group = trim(group);
      it.available_models.push_back(
          {.id = value.value,
           .name = value.name,
           .provider_name =
               group.empty() ? provider_of(value.description, value.value) : Text(group),
           .description = value.description});
    });
  }
  return it;
}

ToldOptions told_before(const AcpSessionOptions& known) {
  ToldOptions told;
  // When an option chose the model, no list is made: that option is among config_options, and
  // session_options() can derive the models from it again.
  if (!known.model_config_id && !known.available_models.empty()) {
    told.models.emplace();
    for (const AcpSessionModelOption& model : known.available_models) {
      told.models->available.push_back({model.id, model.name, model.description});
    }
  }
  for (const AcpSessionConfigOption& option : known.config_options) {
    // Without a model_config_id the comparison is false for each id, so then only the thinking
    // level is blanked.
    const bool is_unknown = option.id == known.model_config_id || is_thought_control(option);
    acp::ConfigOption& it =
        told.options.emplace_back(acp::ConfigOption{.id = option.id,
                                                    .name = option.name,
                                                    .kind = option.kind,
                                                    .current = is_unknown ? "" : option.current,
                                                    .description = option.description,
                                                    .category = option.category});
    for (const AcpSessionConfigSelectOption& choice : option.options) {
      it.options.push_back(
          {.name = choice.name, .value = choice.value, .description = choice.description});
    }
  }
  return told;
}

JsonArray available_commands(const std::vector<acp::AvailableCommand>& commands) {
  JsonArray all;
  for (const acp::AvailableCommand& it : commands) {
    all.push_back({{"name", it.name}, {"description", it.description}});
    if (it.input) all.back().set("inputHint", it.input->hint);
  }
  return all;
}

bool is_thought_control(const AcpSessionConfigOption& option) {
  // A category settles it alone: with another category, even an id of "thinking" doesn't count.
  // Without one, case, hyphens and underscores in the id are ignored, so "Reasoning-Effort"
  // matches.
  if (option.category) return *option.category == "thought_level";
  std::string id = to_lower(option.id);
  std::erase_if(id, [](char c) { return c == '-' || c == '_'; });
  return id == "thinking" || id == "reasoningeffort" || id == "thoughtlevel";
}

bool is_mode_control(const AcpSessionConfigOption& option) {
  return equal_ignoring_case(option.id, "mode") || option.category == "mode" ||
         option.id == "permission_policy";  // of Corvale
}

std::map<std::string, Json> modes_in(const AcpSessionOptions& options) {
  std::map<std::string, Json> modes;
  for (const AcpSessionConfigOption& option : options.config_options) {
    // emplace() keeps the first value when two mode options share an id.
    if (is_mode_control(option)) modes.emplace(option.id, option.current);
  }
  return modes;
}

std::optional<std::string> confirmed_thought(const AcpSessionOptions& options) {
  for (const AcpSessionConfigOption& option : options.config_options) {
    const auto current = option.current.text();
    // The current level has to be among the choices, so a level that told_before() blanked isn't
    // reported unless the agent offers an empty value. Boolean options never pass, because
    // offers() is false for them.
    if (current && is_thought_control(option) && option.offers(*current)) return Text(*current);
  }
  return std::nullopt;
}

std::string compatible_model(const std::vector<AcpSessionModelOption>& offered,
                             std::string_view wanted, const std::optional<std::string>& thought) {
  const std::string id(trim(wanted));
  const auto is_offered = [&](std::string_view model) {
    return std::ranges::find(offered, model, &AcpSessionModelOption::id) != offered.end();
  };
  // With nothing offered there is nothing to check against, so the wish comes back trimmed but
  // unchanged.
  if (id.empty() || offered.empty() || is_offered(id)) return id;
  // The order is the preference when the wanted thought isn't offered or isn't given. The thought
  // goes in front, in lower case; that it may then be listed twice only repeats a failed lookup.
  std::vector<std::string> levels{"high", "medium", "xhigh", "low"};
  if (thought && !is_blank(*thought)) levels.insert(levels.begin(), to_lower(trim(*thought)));
  for (const std::string& level : levels) {
    if (is_offered(id + '-' + level)) return id + '-' + level;
  }
  // The hyphen is part of the prefix, so "R" finds "R-fast" but not "R2".
  const auto variant = std::ranges::find_if(
      offered, [&](const auto& model) { return model.id.starts_with(id + '-'); });
  return variant == offered.end() ? id : variant->id;
}

std::optional<ConfigChoice> fast_mode_choice(const std::vector<acp::ConfigOption>& options,
                                             bool fast) {
  constexpr std::array<std::string_view, 3> kIds{"fast-mode", "fast_mode", "service_tier"};
  // Indexed by `fast`: the first row holds the words for off, the second those for on.
  constexpr std::array<std::array<std::string_view, 4>, 2> kValues{
      {{"off", "default", "standard", "false"}, {"on", "priority", "fast", "true"}}};
  for (const acp::ConfigOption& option : options) {
    if (std::ranges::find(kIds, to_lower(option.id)) == kIds.end()) continue;
    if (option.kind == acp::ConfigKind::boolean) return ConfigChoice{option.id, fast};
    // The order of these words decides, not the agent's: of "fast" and "on", "on" is taken. An
    // option with none of them is passed over for the next.
    for (const std::string_view wanted : kValues[fast]) {
      std::optional<ConfigChoice> found;
      each_choice(option, [&](const acp::ConfigValue& value, std::string_view) {
        // each_choice() can't be stopped early, so `found` guards the first match. The agent's own
        // spelling is returned, not the word from the table.
        if (!found && equal_ignoring_case(value.value, wanted)) found = {option.id, value.value};
      });
      if (found) return found;
    }
  }
  return std::nullopt;
}

void tidy_omp_options(std::vector<AcpSessionConfigOption>& options) {
  std::erase_if(options, [](AcpSessionConfigOption& option) {
    if (option.kind == acp::ConfigKind::boolean) return false;
    if (option.id == "mode") {
      return option.current.text() == "default" && option.options.size() == 1 &&
             option.offers("default");
    }
    // tidy_thinking() also changes the option in place, so one that stays is already sorted and
    // free of duplicates.
    return option.id == "thinking" && !tidy_thinking(option);
  });
}

}  // namespace brask
