#include "desktop/voice/voice_settings.h"

#include "base/json/first_member.h"
#include "base/json/text_of.h"
#include "models/providers/provider_access.h"

namespace brask {

VoiceSettings parse_voice_settings(const Json& document) {
  VoiceSettings settings;
  const Json& experience = first_member(document["app"], {"ai_experience", "aiExperience"});
  const Json& voice = first_member(experience, {"voice_input", "voiceInput"});
  const auto take = [&](std::string& setting, MemberNames names) {
    const Json& value = first_member(voice, names);
    if (trimmed_text(value)) setting = *value.text();
  };
  take(settings.provider, {"provider"});
  take(settings.model_id, {"model_id", "modelId"});
  take(settings.language, {"default_language", "defaultLanguage"});
  take(settings.download_source, {"download_source", "downloadSource"});
  settings.cloud_base_url = text_of(voice, {"cloud_base_url", "cloudBaseUrl"});
  settings.cloud_api_key = text_of(voice, {"cloud_api_key", "cloudApiKey"}).value_or("");
  settings.cloud_model_id = text_of(voice, {"cloud_model_id", "cloudModelId"});
  settings.proxy = proxy_settings(parse_proxy(document["ai"]["proxy"]));
  return settings;
}

VoiceSettings load_voice_settings(const ConfigStore& config) {
  return parse_voice_settings(*config.document());
}

HttpClient voice_client(const VoiceSettings& settings, Duration patience) {
  return HttpClient({.user_agent = "Brask-Desktop-Voice/1.0",
                     .connect_timeout = std::chrono::seconds(20),
                     .read_timeout = patience,
                     .proxy = settings.proxy});
}

}  // namespace brask
