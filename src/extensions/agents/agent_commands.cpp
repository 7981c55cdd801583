#include <algorithm>
#include <system_error>

#include "agent/modes/agent_modes.h"
#include "agent/tool_effects.h"
#include "base/files/canonical_text.h"
#include "base/files/is_within.h"
#include "base/files/own_place.h"
#include "base/files/replace_file.h"
#include "base/json/texts_in.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/os_error.h"
#include "extensions/agents/subagent_list.h"
#include "extensions/commands.h"
#include "extensions/extension_call.h"
#include "extensions/mode_settings_path.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"
#include "settings/config/agent_identity.h"
#include "settings/config/config_store.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

using Texts = std::vector<std::string>;

// What a command works with during one call. The scan returns a fresh vector, so pointers into it
// last only as long as the caller keeps that vector.
struct Place : ExtensionCall {
  std::vector<CustomAgentDetail> agents() const {
    return scan_custom_agents(places.user_root, project());
  }
};

// Agents of users have two families of commands, which say the same in different words. The second
// one is about helpers only.
struct Family {
  // Names the parameter in calls and also the key under which events give the id.
  const char* id;
  // Accepted as another spelling of the same parameter.
  const char* older_id;
  const char* not_found;
  const char* bad_level;
  const char* taken;
  const char* write_fault;
  const char* delete_fault;
  // Put behind the action in events: "create" becomes "create_subagent" for the second family.
  const char* action_end;
  // If set, modes can't be found, and the kind, a separate id, the model and the context policy
  // aren't read from the call.
  bool only_helpers;
};
constexpr Family kAgents = {"agentId",
                            "agent_id",
                            "Custom agent '{}' not found",
                            "Invalid agent level '{}'",
                            "Id '{}' conflicts with an existing agent",
                            "Failed to write custom agent file: {}",
                            "Failed to delete custom agent file: {}",
                            "",
                            false};
constexpr Family kSubagents = {"subagentId",
                               "subagent_id",
                               "Custom subagent '{}' not found",
                               "Invalid subagent level '{}'",
                               "Name '{}' conflicts with existing mode or Sub Agent",
                               "Failed to write subagent file: {}",
                               "Failed to delete subagent file: {}",
                               "_subagent",
                               true};

// To be called only after the change is on disk, since listeners may read the agents again at
// once.
void tell_change(const Call& call, const Family& family, const std::string& action, Json about) {
  about.set("action", action + family.action_end);
  call.events().emit("extensions://agents-changed", std::move(about));
}

// Gives the text of a parameter, or ends the command with the message in missing.
std::string needed(const Call& call, const char* name, const char* missing) {
  const auto text = call.optional_filled_text(name);
  if (!text) throw Failure(missing);
  return *text;
}

// A new id becomes the name of a file and, for modes, part of a settings path, so separators and
// dots must stay out. The check for an empty id comes first because front() needs a character.
void validate_agent_id(const std::string& id) {
  if (id.empty() || !is_letter(id.front()) || !is_plain_word(id, "-_")) {
    throw Failure("Id must start with a letter and contain only letters, numbers, -, _");
  }
}

// One that reviews must not be able to change anything.
void check_review(const std::string& label, const CustomAgentDetail& agent) {
  // Has to run after take_choices: a call that only turns review on is judged by the tools the
  // agent already had.
  if (!agent.review) return;
  if (agent.is_mode()) throw Failure("Custom modes cannot enable review");
  std::string writing;
  // Gathers the offending tools before failing, so the user sees them in one message: Read and
  // Write give "Write".
  for (const std::string& tool : agent.tools) {
    if (changes_no_files(effect_of(tool))) continue;
    writing += (writing.empty() ? "" : ", ") + tool;
  }
  if (!writing.empty()) {
    throw Failure(
        fill_in("Review Sub-Agent '{}' can only use read-only tools; remove writable tools: {}",
                label, writing));
  }
}

// A slip of the pen would take a tool away. Those of servers come and go.
void check_names(const std::vector<std::string>& tools, const std::vector<std::string>& former) {
  // Names the agent already had are let through, so an agent with a tool that is gone by now can
  // still be saved. Names of servers' tools pass by their prefix alone.
  for (const std::string& tool : tools) {
    const bool is_known = is_builtin_tool(tool) || tool.starts_with("mcp__") ||
                          lists_tool(former, tool) ||
                          lists_tool(default_tools_for_kind("mode"), tool);
    if (!is_known) throw Failure(fill_in("There is no tool '{}'", tool));
  }
}

// What the call has of tools, review, rights, model and context.
void take_choices(const Call& call, const Family& family, CustomAgentDetail& agent) {
  // No tools, or an empty list, leaves the agent's tools alone. The names are checked before
  // choose_tools, while agent.tools still holds the former ones.
  if (auto tools = texts_in(call.value("tools")); !tools.empty()) {
    check_names(tools, agent.tools);
    choose_tools(agent, std::move(tools));
  }
  // What the call leaves out stays as it was. Review forces readonly, even if the same call says
  // readonly is false.
  agent.review = call.value("review").boolean().value_or(agent.review);
  agent.readonly = agent.review || call.value("readonly").boolean().value_or(agent.readonly);
  // A model or policy sent to the second family is passed over without a failure.
  if (family.only_helpers) return;
  if (auto model = call.optional_filled_text("model")) {
    agent.model = *std::move(model);
    // Tells a model that was chosen from one that is merely the default; choose_model clears it
    // again.
    agent.model_is_explicit = true;
  }
  const Json& policy = call.value("userContextPolicy", "user_context_policy");
  // Unlike with the tools, an empty list counts as a choice here.
  if (policy.array()) {
    agent.user_context_policy = known_user_context_policy(texts_in(policy));
  }
}

// Never overwrites. Whether the file exists is learnt from creating it, not asked beforehand, so a
// file that turns up in between is kept as well.
void write_new_file(const CustomAgentDetail& agent, const fs::path& path, const Family& family) {
  std::error_code error;
  fs::create_directories(path.parent_path(), error);
  if (error) throw Failure("Failed to create directory: " + os_error(error));
  bool is_new = false;
  try {
    is_new = create_file(path, render_custom_agent_markdown(agent));
  } catch (const std::system_error& refused) {
    throw Failure(fill_in(family.write_fault, os_error(refused.code())));
  }
  if (!is_new) throw Failure(fill_in("File '{}' already exists", path.string()));
}

// Where the file may be changed, or removed. Anybody may have put a link into the project.
fs::path own_file(const CustomAgentDetail& agent, const Place& place) {
  // Both sides have links resolved, so a file that is only linked into the project counts as
  // outside. The project can be dereferenced, as an agent of this level was found by scanning it.
  // Agents of the user's own level aren't checked.
  if (agent.level == "project" && !is_within(agent.path, canonical_text(*place.project()))) {
    throw Failure(agent.path + " isn't in the project, and stays as it is");
  }
  return agent.path;
}

// One in the form of an older version gets a new file, whatever names others have taken.
void write_changed_file(const CustomAgentDetail& agent, const Place& place, const char* fault) {
  // Stays outside the try block, as its refusal is a finished message and not an error of writing.
  const fs::path known = own_file(agent, place);
  const std::string text = render_custom_agent_markdown(agent);
  try {
    // A file that is Markdown already keeps its name, even if that differs from the id.
    if (to_lower(known.extension().native()) == ".md") return replace_file(known, text);
    const std::string name = to_lower(agent.agent_id);
    fs::path path = known.parent_path() / (name + ".md");
    // With old.md taken by another agent, old.json moves to old-2.md, then old-3.md and so on. The
    // name is built anew from the id each time, so the numbers don't pile up.
    for (int copy = 2; !create_file(path, text); ++copy) {
      path.replace_filename(fill_in("{}-{}.md", name, copy));
    }
    std::error_code ignored;
    // Only after the new file is written, so a failure before this leaves the old one in place. If
    // removing fails, the update still counts as done.
    fs::remove(known, ignored);
  } catch (const std::system_error& error) {
    throw Failure(fill_in(fault, os_error(error.code())));
  }
}

// Ignores case and returns the first match, or null. The pointer goes into the caller's vector,
// which must outlive it.
const CustomAgentDetail* find_agent(const std::vector<CustomAgentDetail>& agents,
                                    const std::string& id, const Family& family) {
  const auto found = std::ranges::find_if(agents, [&](const CustomAgentDetail& agent) {
    return equal_ignoring_case(agent.agent_id, id) && !(family.only_helpers && agent.is_mode());
  });
  return found == agents.end() ? nullptr : &*found;
}

// Returns a copy, because the scanned vector ends with this function.
CustomAgentDetail agent_with_id(const std::string& id, const Family& family, const Place& place) {
  const auto agents = place.agents();
  const CustomAgentDetail* agent = find_agent(agents, id, family);
  if (!agent) throw Failure(fill_in(family.not_found, id));
  return *agent;
}

// Checks the whole call before anything is written. The order matters: kind and level decide which
// checks apply, and defaults are filled in before the caller's choices replace some of them.
Json create(const Call& call, const Family& family, const Place& place) {
  CustomAgentDetail agent;
  if (!family.only_helpers) {
    agent.kind = to_lower(needed(call, "kind", "Missing 'kind' parameter"));
    if (agent.kind != "mode" && agent.kind != "subagent") {
      throw Failure(fill_in("Invalid agent kind '{}'", agent.kind));
    }
  }
  agent.level = to_lower(call.optional_filled_text("level").value_or("user"));
  if (agent.level != "user" && agent.level != "project") {
    throw Failure(fill_in(family.bad_level, agent.level));
  }
  if (!family.only_helpers) {
    agent.agent_id = needed(call, "id", "Id cannot be empty");
    validate_agent_id(agent.agent_id);
  }
  agent.name = needed(call, "name", "Name cannot be empty");
  // Helpers of the second family have no id of their own: the name serves as one and must obey the
  // same rules.
  if (family.only_helpers) validate_agent_id(agent.agent_id = agent.name);
  agent.description = needed(call, "description", "Description cannot be empty");
  agent.prompt = needed(call, "prompt", "Prompt cannot be empty");

  const bool is_projects = agent.level == "project";
  if (agent.is_mode() && is_projects) {
    throw Failure("Custom modes do not support project level");
  }
  const auto project = place.project();
  if (is_projects && !project) {
    throw Failure("Project-level Agent requires opening a workspace first");
  }
  if (is_projects) place.projects.require(*project);
  // Compared in lower case because the file is named so: "Scout" and "SCOUT" would both want
  // scout.md.
  if (is_builtin_mode(agent.agent_id) ||
      all_existing_agent_ids(scan_custom_agents(place.places.user_root, project))
          .contains(to_lower(agent.agent_id))) {
    throw Failure(fill_in(family.taken, agent.agent_id));
  }
  // These come before take_choices, which changes only what the call mentions and takes the
  // present tools as known names.
  agent.tools = default_tools_for_kind(agent.kind);
  agent.readonly = !agent.is_mode();
  agent.model = default_model_for_kind(agent.kind);
  agent.user_context_policy = default_user_context_policy(agent.kind);
  take_choices(call, family, agent);
  check_review(agent.agent_id, agent);

  const fs::path directory =
      is_projects ? project_agents(*project) : user_agents(place.places.user_root);
  // Refuses a directory that is a link to another place. It must come before write_new_file, which
  // would create directories and the file through that link.
  if (is_projects) own_place(*project, directory.lexically_relative(*project));
  write_new_file(agent, directory / (to_lower(agent.agent_id) + ".md"), family);
  Json about = {{family.id, agent.agent_id}};
  if (!family.only_helpers) about.set("kind", agent.kind);
  tell_change(call, family, "create", std::move(about));
  return nullptr;
}

// Changes an agent in place. Its id, kind and level can't be changed, and in the second family the
// name stays too, since it is not among the parameters read.
Json update(const Call& call, const Family& family, const Place& place) {
  const std::string id = call.filled_text(family.id, family.older_id);
  const auto name = family.only_helpers
                        ? std::nullopt
                        : std::optional(needed(call, "name", "Name cannot be empty"));
  const std::string description = needed(call, "description", "Description cannot be empty");
  const std::string prompt = needed(call, "prompt", "Prompt cannot be empty");
  // Looked up only once the required texts are there, so an incomplete call fails without a scan.
  CustomAgentDetail agent = agent_with_id(id, family, place);
  if (name) agent.name = *name;
  agent.description = description;
  agent.prompt = prompt;
  take_choices(call, family, agent);
  check_review(id, agent);
  write_changed_file(agent, place, family.write_fault);
  tell_change(call, family, "update", {{family.id, id}});
  return nullptr;
}

// Deletes the file first and the settings of a mode afterwards, so a file that can't be removed
// keeps its settings. A file that has vanished meanwhile is no error to fs::remove, and the
// command goes on.
Json remove(const Call& call, const Family& family, const Place& place) {
  const std::string id = call.filled_text(family.id, family.older_id);
  const CustomAgentDetail agent = agent_with_id(id, family, place);
  std::error_code error;
  fs::remove(own_file(agent, place), error);
  if (error) throw Failure(fill_in(family.delete_fault, os_error(error)));
  if (agent.is_mode() && !is_legacy_agent_id(id)) {  // else the standard agent has them as well
    place.settings.remove(mode_settings_path(id), call.events());
  }
  tell_change(call, family, "delete", {{family.id, id}});
  return nullptr;
}

// There is nothing to refresh here, as agents are read from disk on each call; it counts them and
// tells listeners to ask again.
Json reload(const Call& call, const Family& family, const Place& place) {
  const auto agents = place.agents();
  const auto count = std::ranges::count_if(
      agents, [&](const auto& agent) { return !family.only_helpers || !agent.is_mode(); });
  Json about = {{"count", count}};
  // Written out, since "reload" with the family's ending would lack the plural.
  about.set("action", family.only_helpers ? "reload_subagents" : "reload");
  call.events().emit("extensions://agents-changed", std::move(about));
  return nullptr;
}

Json list_custom_agents(const Call& call, const Place& place) {
  auto agents = place.agents();
  if (const auto kind = call.optional_filled_text("kind")) {
    // A kind that no agent has gives an empty list, not a failure.
    std::erase_if(agents, [&](const auto& it) { return !equal_ignoring_case(it.kind, *kind); });
  }
  return to_json(agents);
}

Json get_subagent_detail(const Call& call, const Place& place) {
  const std::string id = call.filled_text("subagentId", "subagent_id");
  const CustomAgentDetail agent = agent_with_id(id, kSubagents, place);
  Json detail = to_json(agent);
  // Turns the common form into that of the second family: the id moves to "subagentId", and what
  // only the first family uses is dropped.
  for (const char* other : {"agentId", "kind", "userContextPolicy"}) detail.object()->erase(other);
  detail.set("subagentId", agent.agent_id);
  detail.set("enabled", true);
  return detail;
}

Json list_all_subagents(const Call& call, const Place& place) {
  auto all = list_subagents(*place.settings.document(), place.agents(), SubagentListing::all);
  if (const auto source = call.optional_filled_text("source")) {
    std::erase_if(all, [&](const Json& it) {
      return !equal_ignoring_case(*it["subagentSource"].text(), *source);
    });
  }
  return all;
}

// Needs a parent, unlike list_all_subagents, as what is visible or manageable depends on who asks.
Json list_subagents_for(const Call& call, const Place& place, SubagentListing listing) {
  const std::string parent = call.filled_text("parentAgentType", "parent_agent_type");
  return list_subagents(*place.settings.document(), place.agents(), listing, parent);
}

// Gives an agent another model: a user's own in its file, a built-in one in the settings.
void choose_model(const Call& call, const Place& place, const std::string& id,
                  const std::optional<std::string>& model) {
  const auto agents = place.agents();
  if (const CustomAgentDetail* known = find_agent(agents, id, kSubagents)) {
    // Changed as a copy and written through write_changed_file, so the rules on links and older
    // formats hold here too.
    CustomAgentDetail agent = *known;
    agent.model = model.value_or(default_model_for_kind(agent.kind));
    agent.model_is_explicit = model.has_value();
    return write_changed_file(agent, place, "Failed to update custom subagent model: {}");
  }
  // An id that isn't a custom helper is taken for a built-in one, without looking it up.
  const std::string path = "ai.agent_model_selections.subagents.builtin." + id;
  if (!model) return place.settings.remove(path, call.events());
  place.settings.set(path,
                     *model == "inherit" ? Json{{"kind", "inherit"}}
                                         : Json{{"kind", "model"}, {"model_ref", *model}},
                     call.events());
}

// Does two separate things, either of which may be left out: switching a helper for one parent,
// and setting or clearing its model for all. Contradictory parameters are refused before either is
// saved.
Json update_subagent_config(const Call& call, const Place& place) {
  const std::string id = call.filled_text("subagentId", "subagent_id");
  const auto parent = call.optional_filled_text("parentAgentType", "parent_agent_type");
  const auto enabled = call.value("enabled").boolean();
  const auto model = call.optional_filled_text("model");
  const bool clear = call.value("clearModelOverride", "clear_model_override").boolean() == true;
  if (model && clear) throw Failure("model and clearModelOverride cannot be provided together");
  // Asks whether a value was given; false is one too and switches the helper off.
  if (enabled) {
    if (!parent) {
      throw Failure("parentAgentType is required when updating subagent availability");
    }
    // Works on the present value, so the switches of other helpers survive. If there is none, or
    // it isn't an object, a new one is begun.
    place.settings.update(
        mode_settings_path(*parent) + ".subagent_overrides",
        [&](const Json* now) {
          Json switches = now && now->object() ? *now : Json(JsonObject());
          switches.set(id, *enabled ? "enabled" : "disabled");  // it may have dots
          return switches;
        },
        call.events());
  }
  if (model || clear) choose_model(call, place, id, model);
  const Json done = {{"availabilityUpdated", enabled.has_value()},
                     {"modelUpdated", model || clear}};
  // A call that asks for nothing succeeds with both flags false and makes no noise.
  if (enabled || model || clear) {
    Json about = done;
    about.set("action", "update_subagent_config");
    about.set("subagentId", id);
    call.events().emit("extensions://agents-changed", std::move(about));
  }
  return done;
}

}  // namespace

// The handlers keep references to settings, places and projects, so these must live as long as the
// router may call them.
void add_agent_commands(Router& router, ConfigStore& settings, const UserPlaces& places,
                        const ProjectRoots& projects) {
  const auto add_taken = [&](const char* name, const Taking& taking, auto command) {
    router.add(name, taking, [&settings, &places, &projects, command](Call& call) -> Json {
      return command(call, Place{{settings, places, projects, call}});
    });
  };
  const auto add = [&](const char* name, auto command) { add_taken(name, {}, command); };
  using Action = Json (*)(const Call&, const Family&, const Place&);
  const auto add_both = [&](const char* agents, const char* subagents, Action action) {
    for (const auto& [name, family] :
         {std::pair(agents, &kAgents), std::pair(subagents, &kSubagents)}) {
      // Action and family are captured by value because these locals are gone when a call arrives.
      // The pointer to the family stays good, as both are constants of the namespace.
      add_taken(name, saves("agents"),
                [action, family = family](const Call& call, const Place& place) {
                  return action(call, *family, place);
                });
    }
  };
  add_both("create_custom_agent", "create_subagent", create);
  add_both("update_custom_agent", "update_subagent", update);
  add_both("delete_custom_agent", "delete_subagent", remove);
  add_both("reload_custom_agents", "reload_subagents", reload);
  add("list_custom_agents", list_custom_agents);
  add("get_custom_agent_detail", [](const Call& call, const Place& place) {
    return to_json(agent_with_id(call.filled_text("agentId", "agent_id"), kAgents, place));
  });
  add("get_subagent_detail", get_subagent_detail);
  add("list_subagents", list_all_subagents);
  add("list_visible_subagents", [](const Call& call, const Place& place) {
    return list_subagents_for(call, place, SubagentListing::visible);
  });
  add("list_manageable_subagents", [](const Call& call, const Place& place) {
    return list_subagents_for(call, place, SubagentListing::manageable);
  });
  add_taken("update_subagent_config", saves("settings"), update_subagent_config);
}

}  // namespace brask
