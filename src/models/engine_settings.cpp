#include "models/engine_settings.h"

#include <iterator>
#include <utility>

#include "base/json/record_code.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

template struct RecordCode<EngineSettings>;
template struct RecordCode<ModelPricing>;

EngineSettings EngineSettings::fresh() {
  EngineSettings config;
  config.api_key_env = "OPENAI_API_KEY";
  config.reasoning_effort = "high";
  config.reasoning_summary = "auto";
  config.max_turns = 1000;
  return config;
}

bool EngineSettings::move_to_stand_in() {
  if (stand_ins.empty()) return false;
  std::vector<StandInModel> others = std::move(stand_ins);
  others.front()(*this);
  stand_ins.assign(std::make_move_iterator(others.begin() + 1),
                   std::make_move_iterator(others.end()));
  return true;
}

std::string_view EngineSettings::address() const {
  const std::string_view written = address_that_counts(request_url, api_base);
  return written.empty() ? usual_base(provider) : written;
}

std::optional<std::string> EngineSettings::resolve_api_key() const {
  if (api_key && !is_blank(*api_key)) return std::string(trim(*api_key));
  // A named variable settles it: when it gives nothing, the usual key isn't tried.
  if (api_key_env && !is_blank(*api_key_env)) return environment_value(*api_key_env);
  return usual_api_key(provider, address());
}

std::string EngineSettings::deployment_model() const {
  // Accounts come in the order of their prefixes and the first match wins, so "a-" is taken before
  // "a-b-".
  for (const auto& [prefix, account] : accounts) {
    if (prefix.empty() || account.empty() || model.size() <= prefix.size()) continue;
    if (!model.starts_with(prefix)) continue;
    const std::string owner = prefix.substr(0, prefix.find_last_not_of('-') + 1);
    return owner + "/" + model.substr(prefix.size()) + "@" + account;
  }
  return model;
}

std::string EngineSettings::metadata_value(const std::string& key) const {
  const auto found = metadata.find(key);
  return found == metadata.end() ? "" : found->second;
}

std::string EngineSettings::current_directory() {
  std::error_code error;
  const auto directory = std::filesystem::current_path(error);
  return error ? "." : to_utf8(directory.native());
}

}  // namespace brask
