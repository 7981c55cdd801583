// ModelPreparation: gets speech models, and the program that runs them, onto this machine.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/background_tasks.h"
#include "base/async/watched.h"
#include "base/rpc/event_bus.h"
#include "desktop/voice/install_speech_model.h"
#include "desktop/voice/voice_settings.h"
#include "settings/config/config_store.h"

namespace brask {

// For any number of tasks. Everything it does to a model it tells as
// "brask://voice-preparation-progress".
class ModelPreparation {
 public:
  ModelPreparation(const SpeechFiles& files, const ConfigStore& config)
      : files_(files), config_(config) {}

  // All models, and how far they are.
  Json catalog() const;

  // Whether this daemon prepares or removes the model.
  bool is_at(const std::string& model_id) const { return running_.get().contains(model_id); }

  // Begins to install a model, once a preparation that was cancelled has ended, and answers how far
  // that is. Throws Failure for a model that there isn't, and when none can run here.
  VoicePreparationState prepare(const std::string& model_id, const std::string& source,
                                const EventBus& events);
  void cancel(const std::string& model_id, const EventBus& events);
  // Ends a preparation first. Throws Failure.
  void remove(const std::string& model_id, const EventBus& events);

  void close() { tasks_.close(); }

 private:
  using States = std::map<std::string, VoicePreparationState, std::less<>>;

  void publish(std::string_view model, const VoicePreparationState& state, const EventBus& events);
  // What a model takes, with the program if that isn't there.
  std::uint64_t total_of(const SpeechModel& model, bool has_runtime) const;
  VoicePreparationState state_on_disk(const SpeechModel& model, const std::string& phase,
                                      bool has_runtime) const;
  // Has the model for the caller, once whoever was told to end has ended. Gives the token of one
  // who goes on with it instead.
  std::optional<CancelToken> begin(std::string_view model, const CancelToken& token);
  void finish(const SpeechModel& model, const VoicePreparationState& state, const EventBus& events);
  void run(const SpeechInstallation& wanted, const EventBus& events);

  const SpeechFiles& files_;
  const ConfigStore& config_;
  Guarded<States> states_;  // the last that was told of each model
  // The models that are being prepared or removed.
  Watched<std::map<std::string, CancelToken, std::less<>>> running_;
  BackgroundTasks tasks_;
};

}  // namespace brask
