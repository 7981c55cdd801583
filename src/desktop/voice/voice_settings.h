// What the user has set for dictation.
#pragma once

#include <optional>
#include <string>

#include "base/json/json.h"
#include "base/net/http_client.h"
#include "settings/config/config_store.h"

namespace brask {

struct VoiceSettings {
  std::string provider = "local";
  std::string model_id = "sensevoice-small-int8";
  std::string language = "auto";
  std::string download_source = "auto";
  // Of a service that recognises speech. What is missing is as that service usually has it.
  std::optional<std::string> cloud_base_url;
  std::string cloud_api_key;
  std::optional<std::string> cloud_model_id;
  std::optional<HttpSettings::Proxy> proxy;
};

// A setting that can't be used takes its default.
VoiceSettings parse_voice_settings(const Json& document);
VoiceSettings load_voice_settings(const ConfigStore& config);

// For all requests that have to do with speech.
HttpClient voice_client(const VoiceSettings& settings, Duration patience);

}  // namespace brask
