#include "external_agents/agent_models.h"

#include <map>

#include "base/containers/add_once.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/process/run.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "base/text/trim.h"
#include "external_agents/agents/agent_requirements.h"

namespace brask {

namespace {

struct OmpModel {
  std::string provider;
  std::string selector;
  std::string name;
  bool reasoning = false;
  std::optional<std::vector<std::string>> thinking;
  std::optional<std::uint64_t> context_window;

  static void fields(auto& f, auto& it) {
    f("provider", it.provider, required);
    f("selector", it.selector, required);
    f("name", it.name, required);
    f("reasoning", it.reasoning);
    f("thinking", it.thinking);
    f("contextWindow", it.context_window);
  }
};
struct OmpCatalog {
  std::vector<OmpModel> models;

  static void fields(auto& f, auto& it) { f("models", it.models, required); }
};

// This agent tells its models before it has a session.
std::vector<AcpSessionModelOption> ask_omp(const AcpClientConfig& omp) {
  constexpr std::chrono::seconds kLimit(20);
  Output output;
  try {
    output = or_os_error("Could not run OMP model discovery", [&] {
      return run(agent_program(omp.command, {"models", "ls", "--json"}, omp.env), {.time = kLimit});
    });
  } catch (const TimedOut&) {
    throw Failure("OMP model discovery timed out");
  }
  if (!output.status.success()) {
    throw Failure(fill_in("OMP model discovery failed: {}", output.status.describe()));
  }
  const auto catalog =
      or_say("Invalid OMP model catalog", [&] { return parse_record<OmpCatalog>(output.text); });
  std::vector<AcpSessionModelOption> options;
  for (const OmpModel& model : catalog.models) {
    std::vector<std::string> levels;
    for (const std::string& level : model.thinking.value_or(std::vector<std::string>())) {
      if (!is_blank(level)) add_once(levels, level);
    }
    AcpSessionModelOption option{
        .id = model.selector, .name = model.name, .provider_name = model.provider};
    if (model.reasoning && !levels.empty()) option.supported_reasoning_efforts = std::move(levels);
    if (model.context_window != 0u) option.context_window = model.context_window;
    options.push_back(std::move(option));
  }
  return options;
}

std::string key_of(const std::string& client_id, const std::optional<std::string>& account) {
  return account ? client_id + ":" + *account : client_id;
}

}  // namespace

std::vector<AcpSessionModelOption> AgentModels::of(const std::string& client_id) const {
  const auto config = clients_.find(client_id);
  if (!config) throw Failure("ACP client not found: " + client_id);
  if (config->enabled && client_id == "corvale") return configured();
  if (config->enabled && client_id == "omp") return ask_omp(*config);
  const auto account = logins_.account(client_id);
  auto now = offered(client_id, account);
  if (!now.empty()) {
    keep(client_id, account, now);
    return now;
  }
  const auto kept = kept_.get();
  try {
    for (const Json& each : elements((*kept)[key_of(client_id, account)])) {
      now.push_back(from_json<AcpSessionModelOption>(each));
    }
  } catch (const JsonError&) {  // of another version
  }
  return now;
}

void AgentModels::keep(const std::string& client_id, const std::optional<std::string>& account,
                       const std::vector<AcpSessionModelOption>& models) const {
  const std::string key = key_of(client_id, account);
  const Json list = to_json(models);
  attempt<Failure>("acp", "", [&] {
    if ((*kept_.get())[key] != list) kept_.change([&](JsonObject& all) { all.set(key, list); });
  });  // the agent will tell it again, so no chat fails for it
}

// Our own agent works with the models of the settings.
std::vector<AcpSessionModelOption> AgentModels::configured() const {
  std::vector<AcpSessionModelOption> options;
  for (const ModelCatalogEntry& entry : models_.list_models()) {
    AcpSessionModelOption option{.id = entry.model_id,
                                 .name = entry.model_name,
                                 .provider_name = entry.provider_label,
                                 .description = entry.display_name,
                                 .context_window = entry.context_window};
    if (const auto known = models_.reasoning_of(entry.model_id)) {
      option.supported_reasoning_efforts.emplace();
      for (const auto& preset : known->presets) {
        option.supported_reasoning_efforts->push_back(preset.id);
      }
    }
    options.push_back(std::move(option));
  }
  return options;
}

std::vector<AcpSessionModelOption> AgentModels::offered(
    const std::string& client_id, const std::optional<std::string>& account) const {
  std::map<std::string, AcpSessionModelOption> all;
  for (const auto& agent : sessions_.agents()) {
    if (agent->client_id != client_id || !agent->runs_here()) continue;
    const auto own = agent->account();
    if (own && account && own != account) continue;
    const auto options = agent->options().get();
    if (!options) continue;
    for (const AcpSessionModelOption& model : options->available_models) {
      all.emplace(model.id, model);
    }
  }
  std::vector<AcpSessionModelOption> list;
  for (auto& [id, model] : all) list.push_back(std::move(model));
  return list;
}

}  // namespace brask
