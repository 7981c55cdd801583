// What the user has set for dictation.
#pragma once

#include "base/json/json.h"
#include "base/net/http_client.h"
#include "settings/config/app_config.h"

namespace brask {

// Of a whole settings document. A setting that can't be used takes its default.
VoiceInputConfig parse_voice_settings(const Json& document);

// For all requests that have to do with speech.
HttpClient voice_client(Duration patience);

}  // namespace brask
