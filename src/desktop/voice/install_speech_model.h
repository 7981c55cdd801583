// install_speech_model: a speech model and the program that runs it, from the servers that have
// them.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/record.h"
#include "base/net/http_client.h"
#include "desktop/voice/speech_models.h"

namespace brask {

// How far a model is, as the application shows it.
struct VoicePreparationState {
  std::string phase;
  std::optional<std::string> step;
  std::optional<std::string> resource;
  std::uint64_t completed_bytes = 0;
  std::uint64_t total_bytes = 0;
  std::optional<std::string> source;  // the host that the resource comes from
  std::optional<std::string> error;

  static void fields(auto& f, auto& it) {
    f("phase", it.phase, required);
    f("step", it.step);
    f("resource", it.resource);
    f("completedBytes", it.completed_bytes);
    f("totalBytes", it.total_bytes);
    f("source", it.source);
    f("error", it.error);
  }
};

// Which servers to ask.
enum class VoiceDownloadSource { automatic, official, mirror };
VoiceDownloadSource voice_download_source(std::string_view name);

struct SpeechInstallation {
  const SpeechModel& model;
  const SpeechFiles& files;
  VoiceDownloadSource source;
  HttpClient client;
  std::uint64_t total;  // the size of all that was missing at the start
  std::function<void(const VoicePreparationState&)> tell;  // hears how far it is
};

// Gets what is missing, which may take long. What was downloaded when this fails or is cancelled is
// used by the next attempt. Throws Failure or std::system_error. There has to be a program for this
// machine.
//
// BRASK_VOICE_MODEL_BASE and BRASK_VOICE_RUNTIME_BASE stand for all servers of models and of the
// program.
void install_speech_model(const SpeechInstallation& wanted);

}  // namespace brask
