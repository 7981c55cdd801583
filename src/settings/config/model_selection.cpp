/*
 * Turns the older form of the agents' model choices into the present one, checks choices and pools
 * for faults, and finds a pool by its id. The two fault functions only return a message and leave
 * it to the caller to act on it; the lookups throw Failure. ModelPoolDocument::get checks the
 * schema version, lets read find and parse the one entry, and then applies
 * ModelPoolDefinition::fault to the result.
 */
#include "settings/config/model_selection.h"

#include <algorithm>
#include <set>

#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/text/trim.h"

namespace brask {

// Explicit instantiations: the code for these records is generated in this translation unit.
template struct RecordCode<AgentModelSelections>;
template struct RecordCode<AgentModelSelection>;
template struct RecordCode<AgentModelDefaultsConfig>;
template struct RecordCode<SubagentModelDefaultsConfig>;
template struct RecordCode<SubagentModelSelection>;
template struct RecordCode<ModelPoolDefinition>;
template struct RecordCode<ModelPoolDocument>;
template struct RecordCode<ModelSelection>;

namespace {

// Nothing when it names no model.
std::optional<AgentModelSelection> from_legacy(const SubagentModelSelection& legacy) {
  const auto* fixed = legacy.as<FixedModel>();
  if (!fixed) return InheritedModel();
  // Nothing is not the same as inheriting: the caller then keeps its default or drops the entry.
  if (is_blank(fixed->model_id)) return std::nullopt;
  return ModelChoice{fixed->model_id};
}

// The model or pool that a selection names, if it names one.
template <class Selection>
std::optional<std::string_view> reference_of(const Selection& selection) {
  if (const auto* model = selection.template as<ModelChoice>()) return model->model_ref;
  if (const auto* pool = selection.template as<PoolChoice>()) return pool->pool_id;
  return std::nullopt;
}

}  // namespace

// What names no model there is as it is by default, so that it costs none of the other choices.
AgentModelSelections AgentModelSelections::from_legacy(const AgentModelDefaultsConfig& legacy) {
  AgentModelSelections selections;
  if (!is_blank(legacy.mode)) selections.mode = ModelChoice{legacy.mode};
  // The names bind by the order in which SubagentModelSelections declares its members, and as
  // references, so assigning to them changes `selections`. Since standard and fork have the same
  // type, swapping their declarations would compile and exchange the two.
  auto& [standard, builtin, fork] = selections.subagents;
  // The qualifier is needed because the member function of the same name hides the helper. A fixed
  // model with a blank id leaves the default: standard stays ModelChoice{"fast"}.
  standard = brask::from_legacy(legacy.subagents.standard).value_or(standard);
  fork = brask::from_legacy(legacy.subagents.fork).value_or(fork);
  // The default entry for ResearchSpecialist goes first, so that the map holds just what the older
  // form lists; an empty older map gives an empty one here.
  builtin.clear();
  for (const auto& [name, selection] : legacy.subagents.builtin) {
    if (const auto chosen = brask::from_legacy(selection)) builtin.emplace(name, *chosen);
  }
  return selections;
}

std::optional<std::string> AgentModelSelections::fault() const {
  // Generic because mode has another type than the subagents' selections. An inherited model has
  // no reference at all and so passes.
  const auto names_nothing = [](const auto& selection) {
    const auto reference = reference_of(selection);
    return reference && is_blank(*reference);
  };
  if (names_nothing(mode) || names_nothing(subagents.standard) || names_nothing(subagents.fork) ||
      std::ranges::any_of(subagents.builtin,
                          [&](const auto& entry) { return names_nothing(entry.second); })) {
    return "Agent model selections must have non-empty model or pool references";
  }
  return std::nullopt;
}

std::optional<std::string> ModelPoolDefinition::fault() const {
  if (is_blank(id) || is_blank(name)) return "Model pool ID and name are required";
  if (strategy != "ordered" && strategy != "balanced") return "Unsupported model pool strategy";
  static const std::set<std::string_view> kAliases = {"fast", "auto", "primary", "default"};
  // The views point into member_model_ids, which outlives them.
  std::set<std::string_view> seen;
  for (const std::string_view member : member_model_ids) {
    if (is_blank(member) || kAliases.contains(member)) {
      return "Pool members must reference concrete model configurations";
    }
    // insert reports false for a value already there: of "m1", "m2", "m1" the third is refused.
    if (!seen.insert(member).second) return "A model configuration cannot appear twice in a pool";
  }
  return std::nullopt;
}

ModelPoolDefinition ModelPoolDocument::get(std::string_view id) const {
  // Comes before the lookup, so another version fails even if the pool exists. read has no such
  // check.
  if (version != 1) {
    throw Failure("Unsupported model pool schema version: " + std::to_string(version));
  }
  auto pool = read(id);
  if (const auto fault = pool.fault()) throw Failure(*fault);
  return pool;
}

ModelPoolDefinition ModelPoolDocument::read(std::string_view id) const {
  // An entry whose id isn't text compares as unequal and is passed over.
  const auto matches = [&](const Json& pool) { return pool["id"].text() == id; };
  const auto found = std::ranges::find_if(pools, matches);
  if (found == pools.end()) throw Failure("Model pool not found: " + std::string(id));
  // The search goes on behind the first match, so an ambiguous id is an error and the first
  // doesn't quietly win. `found + 1` is valid since `found` isn't the end.
  if (std::any_of(found + 1, pools.end(), matches)) {
    throw Failure("Duplicate model pool ID: " + std::string(id));
  }
  return or_say("Model pool needs repair: " + std::string(id),
                [&] { return from_json<ModelPoolDefinition>(*found); });
}

}  // namespace brask
