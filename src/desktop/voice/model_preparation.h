// ModelPreparation: gets speech models, and the program that runs them, onto this machine.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/async/background_tasks.h"
#include "base/async/watched.h"
#include "base/json/record.h"
#include "base/rpc/event_bus.h"
#include "desktop/voice/speech_models.h"
#include "desktop/voice/voice_settings.h"

namespace brask {

struct VoicePreparationState {
  std::string phase;
  std::optional<std::string> step;
  std::optional<std::string> resource;
  std::uint64_t completed_bytes = 0;
  std::uint64_t total_bytes = 0;
  std::optional<std::string> source;  // the host that it comes from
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

// For any number of tasks. Everything it does to a model it tells as
// "brask://voice-preparation-progress". What was downloaded when a preparation ends early is used
// by the next.
//
// BRASK_VOICE_MODEL_BASE and BRASK_VOICE_RUNTIME_BASE stand for all servers of models and of the
// program.
class ModelPreparation {
 public:
  ModelPreparation(const SpeechFiles& files, const ConfigStore& config)
      : files_(files), config_(config) {}

  // All models, and how far they are.
  Json catalog() const;

  // These throw Failure for a model that there isn't, the first also when none can run here. It
  // begins in the background.
  VoicePreparationState prepare(const std::string& model_id, const std::string& source,
                                const EventBus& events);
  void cancel(const std::string& model_id, const EventBus& events);
  // Ends a preparation first.
  void remove(const std::string& model_id, const EventBus& events);

  void close() { tasks_.close(); }

 private:
  struct Job;
  using States = std::map<std::string, VoicePreparationState, std::less<>>;

  std::uint64_t total_of(const SpeechModel& model) const;
  void publish(std::string_view model, const VoicePreparationState& state, const EventBus& events);
  VoicePreparationState state_on_disk(const SpeechModel& model, const std::string& phase,
                                      std::uint64_t total) const;
  void finish(const SpeechModel& model, const VoicePreparationState& state, const EventBus& events);
  void run(const Job& job);
  void install_runtime(const Job& job);
  void fetch(const Job& job, const std::vector<std::string>& urls,
             const std::filesystem::path& file, const std::string& step, std::string_view resource,
             std::uint64_t size, const std::optional<std::string>& sha256, std::uint64_t done);

  const SpeechFiles& files_;
  const ConfigStore& config_;
  Guarded<States> states_;  // the last that was told
  // What is worked at, by model.
  Watched<std::map<std::string, CancelToken, std::less<>>> running_;
  BackgroundTasks tasks_;
};

}  // namespace brask
