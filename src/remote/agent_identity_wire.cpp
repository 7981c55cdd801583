#include "remote/agent_identity_wire.h"

#include <algorithm>
#include <array>
#include <string>

#include "base/failure.h"
#include "settings/config/agent_identity.h"

namespace brask {

namespace {

// What members hold, by their names.
enum class Meaning { other, agent, profile, agents, profiles, users_own };

template <std::size_t Size>
bool is_one_of(std::string_view name, const std::array<std::string_view, Size>& names) {
  return std::ranges::find(names, name) != names.end();
}

Meaning meaning_of(std::string_view name, bool in_descriptor) {
  static constexpr std::array<std::string_view, 12> kAgent = {"modeId",
                                                              "mode_id",
                                                              "agentType",
                                                              "agent_type",
                                                              "last_mode_id",
                                                              "parentAgentType",
                                                              "default_mode_id",
                                                              "parent_agent_type",
                                                              "lastSubmittedAgentType",
                                                              "lastUserDialogAgentType",
                                                              "last_submitted_agent_type",
                                                              "last_user_dialog_agent_type"};
  static constexpr std::array<std::string_view, 2> kProfile = {"profile_id", "configProfileId"};
  static constexpr std::array<std::string_view, 3> kAgents = {
      "deniedParentAgentIds", "allowedParentAgentIds", "configProfileMemberModeIds"};
  static constexpr std::array<std::string_view, 2> kProfiles = {"agent_profiles",
                                                                "ai.agent_profiles"};
  static constexpr std::array<std::string_view, 10> kUsersOwn = {"content",
                                                                 "prompt",
                                                                 "arguments",
                                                                 "input",
                                                                 "args",
                                                                 "output",
                                                                 "metadata",
                                                                 "value",
                                                                 "userMessageMetadata",
                                                                 "user_message_metadata"};
  if (is_one_of(name, kAgent) || (in_descriptor && name == "id")) return Meaning::agent;
  if (is_one_of(name, kProfile)) return Meaning::profile;
  if (is_one_of(name, kAgents)) return Meaning::agents;
  if (is_one_of(name, kProfiles)) return Meaning::profiles;
  return is_one_of(name, kUsersOwn) ? Meaning::users_own : Meaning::other;
}

constexpr std::string_view kProfilesPath = "ai.agent_profiles";
constexpr std::string_view kProfilePrefix = "ai.agent_profiles.";

class Translator {
 public:
  explicit Translator(AgentNaming to) : to_former_(to == AgentNaming::former) {}

  void fields(Json& value) const {
    if (JsonArray* items = value.array()) {
      for (Json& item : *items) fields(item);
    }
    JsonObject* members = value.object();
    if (!members) return;
    // Agents that users made keep their ids.
    const Json* source = members->find("source");
    if (source && source->text() && source->text() != "builtin") return;
    const bool descriptor = members->find("toolCount") || members->find("defaultTools");
    for (auto& [name, member] : *members) {
      switch (meaning_of(name, descriptor)) {
        case Meaning::agent:
          agent(member);
          break;
        case Meaning::profile:
          profile(member);
          break;
        case Meaning::agents:
          if (JsonArray* items = member.array())
            std::ranges::for_each(*items, [&](Json& id) { agent(id); });
          break;
        case Meaning::profiles:
          profiles(member);
          break;
        case Meaning::users_own:
          break;
        case Meaning::other:
          fields(member);
      }
    }
  }

  void profiles(Json& value) const {
    if (!value.object()) return;
    JsonObject translated;
    for (const auto& [name, stored] : *value.object()) {
      const std::string id = profile_id(name);
      Json copy = stored;
      profile_of(copy);
      Json* known = translated.find(id);
      if (!known) {
        translated.set(id, std::move(copy));
      } else if (!merge_agent_profile(*known, copy)) {
        throw Failure("Conflicting Agent profile aliases; original configuration was preserved");
      }
    }
    value = std::move(translated);
  }

  std::string path(std::string_view path) const {
    if (!path.starts_with(kProfilePrefix)) return std::string(path);
    const std::string_view rest = path.substr(kProfilePrefix.size());
    const std::string_view name = rest.substr(0, rest.find('.'));
    const std::string_view more = rest.substr(std::min(name.size() + 1, rest.size()));
    return std::string(kProfilePrefix) + profile_id(name) +
           (more.empty() ? "" : "." + std::string(more));
  }

  // A value that stands, or is to stand, at a path in the settings.
  void at_path(std::string_view path, Json& value) const {
    static constexpr std::array<std::string_view, 2> kAgents = {"app.flow_chat.default_mode_id",
                                                                "app.flow_chat.last_mode_id"};
    static constexpr std::array<std::string_view, 4> kSections = {"", "ai", "app", "app.flow_chat"};
    if (is_one_of(path, kAgents)) return agent(value);
    if (is_one_of(path, kSections)) return fields(value);
    if (path == kProfilesPath) return profiles(value);
    if (!path.starts_with(kProfilePrefix)) return;
    const std::string_view rest = path.substr(kProfilePrefix.size());
    const std::size_t dot = rest.find('.');
    if (dot == std::string_view::npos) {
      profile_of(value);
    } else if (rest.substr(dot + 1) == "profile_id") {
      profile(value);
    }
  }

 private:
  void agent(Json& id) const {
    if (id.text() && is_legacy_agent_id(*id.text())) {
      id = to_former_ ? std::string_view("agentic") : kStandardAgent;
    }
  }
  std::string profile_id(std::string_view id) const {
    std::string current = canonical_agent_config_id(id);
    return to_former_ && current == kStandardAgent ? "coding_shared" : current;
  }
  void profile(Json& id) const {
    if (id.text()) id = profile_id(*id.text());
  }
  // The id that a profile itself carries.
  void profile_of(Json& stored) const {
    if (Json* id = stored.object() ? stored.object()->find("profile_id") : nullptr) profile(*id);
  }

  const bool to_former_;
};

// The parameters proper, which may stand in a member "request".
Json& request_of(Json& params) {
  Json* const request = params.object() ? params.object()->find("request") : nullptr;
  return request ? *request : params;
}

}  // namespace

Json translate_agent_command(std::string_view command, Json params, AgentNaming to) {
  const Translator translator(to);
  translator.fields(params);
  if (command != "set_config" && command != "get_config" && command != "get_configs") return params;
  JsonObject* const request = request_of(params).object();
  if (!request) return params;
  Json* const path = request->find("path");
  Json* const value = request->find("value");
  if (command == "set_config" && value) {
    translator.at_path(path ? path->text().value_or("") : "", *value);
  }
  if (path && path->text()) *path = translator.path(*path->text());
  Json* const paths = request->find("paths");
  if (command == "get_configs" && paths && paths->array()) {
    for (Json& each : *paths->array()) {
      if (each.text()) each = translator.path(*each.text());
    }
  }
  return params;
}

Json translate_agent_answer(std::string_view command, Json answer, const Json& params,
                            AgentNaming to) {
  const Translator translator(to);
  if (command == "get_config") {
    const Json* request = params.find("request");
    const Json& asked = request && request->object() ? *request : params;
    translator.at_path(asked["path"].text().value_or(""), answer);
  } else if (command == "get_configs") {
    if (!answer.object()) return answer;
    JsonObject values;
    for (auto& [path, value] : *answer.object()) {
      translator.at_path(path, value);
      values.set(translator.path(path), std::move(value));
    }
    answer = std::move(values);
  } else if (command == "get_agent_profile_configs") {
    translator.profiles(answer);
  } else {
    translator.fields(answer);
  }
  return answer;
}

}  // namespace brask
