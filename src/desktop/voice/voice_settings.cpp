/*
 * Reads the voice settings out of the whole settings document and makes the HTTP client for speech
 * requests. parse_voice_settings starts from the defaults of VoiceInputConfig and overwrites those
 * for which it finds a usable value, under either spelling of the name.
 */
#include "desktop/voice/voice_settings.h"

#include "base/json/first_member.h"

namespace brask {

VoiceInputConfig parse_voice_settings(const Json& document) {
  VoiceInputConfig settings;
  const Json& experience = first_member(document["app"], {"ai_experience", "aiExperience"});
  const Json& voice = first_member(experience, {"voice_input", "voiceInput"});
  const auto take = [&](std::string& setting, MemberNames names) {
    const Json& value = first_member(voice, names);
    // The trimmed text serves only as a test; the setting gets the text as it was written, blanks
    // included.
    if (trimmed_text(value)) setting = *value.text();
  };
  take(settings.provider, {"provider"});
  take(settings.model_id, {"model_id", "modelId"});
  take(settings.default_language, {"default_language", "defaultLanguage"});
  take(settings.download_source, {"download_source", "downloadSource"});
  // Unlike `take`, this lets an empty text replace the default.
  const auto take_text = [&](std::string& setting, MemberNames names) {
    if (const auto text = deciding_text(voice, names)) setting = *text;
  };
  take_text(settings.cloud_api_key, {"cloud_api_key", "cloudApiKey"});
  take_text(settings.cloud_model_id, {"cloud_model_id", "cloudModelId"});
  // An empty one is none: a key that was for another service mustn't get to the usual one.
  take_text(settings.cloud_base_url, {"cloud_base_url", "cloudBaseUrl"});
  return settings;
}

HttpClient voice_client(Duration patience) {
  return HttpClient({.user_agent = "Brask-Desktop-Voice/1.0",
                     .connect_timeout = std::chrono::seconds(20),
                     .read_timeout = patience});
}

}  // namespace brask
