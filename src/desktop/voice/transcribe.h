// Recordings as texts: on this machine, by Gemini, or by a service that speaks OpenAI's protocol.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "desktop/voice/speech_models.h"
#include "desktop/voice/vocabulary.h"
#include "desktop/voice/voice_settings.h"
#include "desktop/voice/wav.h"

namespace brask {

struct TranscriptionRequest {
  std::string_view audio;  // a WAV file in base64
  // Instead of what the user has set.
  std::optional<std::string> provider;
  std::optional<std::string> model;
  std::optional<std::string> language;
};

// {"text", "audioSeconds", "inferenceSeconds", "provider", "modelId"}. Throws Failure, whose text
// begins with "voice/" and the kind of the failure.
Json transcribe(const TranscriptionRequest& request, const VoiceInputConfig& settings,
                const VoiceTerms& terms, const SpeechFiles& files);

// Without the signs of speech models for languages, moods and noises, and in one line.
std::string clean_recognized_text(std::string_view text);

// What the kinds of recognizers have in common. Each gets a clip that was checked.
struct Clip {
  std::string bytes;        // the file
  std::string_view base64;  // the same
  Recording recording;
};
struct Recognized {
  std::string text;
  double seconds = 0;  // that it took
};

// The program that is installed, with a model that is. Needs no network.
struct LocalRecognizer {
  const SpeechModel& model;
  SpeechFiles::Runtime runtime;
  std::filesystem::path directory;  // of the model

  // Throws Failure when something is missing.
  static LocalRecognizer find(const std::string& model, const SpeechFiles& files);
  Recognized recognize(const Clip& clip, std::string_view language) const;
};

struct CloudRecognizer {
  std::string base_url;
  std::string key;
  std::string model;

  // These fill in what the user has left out, or throw Failure when that can't be done.
  static CloudRecognizer gemini(const VoiceInputConfig& settings, const std::string& model);
  static CloudRecognizer open_ai(const VoiceInputConfig& settings, const std::string& model);

  Recognized ask_gemini(const Clip& clip, std::string_view language, const VoiceTerms& terms) const;
  Recognized ask_open_ai(const Clip& clip, std::string_view language) const;
};

// Whether a service can be reached with that key: {"success", "elapsedMs", "message"}.
Json test_cloud_recognizer(const std::string& provider, const std::string& base_url,
                           const std::string& key, const std::string& model);

}  // namespace brask
