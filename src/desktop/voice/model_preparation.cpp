/*
 * Prepares speech models in the background and tells listeners how far each one is. An entry in
 * running_ is a claim on a model, together with the token that cancels the work; begin takes it,
 * and finish or remove gives it back. The last state told of a model is kept in states_. A call of
 * prepare takes the claim and starts a task, which installs the model and ends through finish,
 * whatever the outcome. The catalog combines both maps with what is on disk.
 */
#include "desktop/voice/model_preparation.h"

#include <algorithm>

#include "base/json/as_list.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "desktop/voice/wav.h"

namespace brask {

namespace {

constexpr auto kUnsupported = "Local speech recognition runtime is not available on this platform";

void tell(std::string_view model, const VoicePreparationState& state, const EventBus& events) {
  events.emit("brask://voice-preparation-progress",
              {{"modelId", model}, {"preparation", to_json(state)}});
}

const SpeechModel& known_model(const std::string& id) {
  const SpeechModel* const model = find_speech_model(id);
  if (!model) throw Failure("Unknown local voice model: " + id);
  return *model;
}

VoicePreparationState ready_state(const SpeechModel& model) {
  return {.phase = "ready", .completed_bytes = model.size(), .total_bytes = model.size()};
}

}  // namespace

Json ModelPreparation::catalog() const {
  const bool has_runtime = files_.find_runtime().has_value();
  // Takes a copy, so that the lock isn't held while the disk is searched for each model.
  const States states = *states_.lock();
  const auto preparing = running_.get();
  JsonArray models;
  for (const SpeechModel& model : speech_models()) {
    VoicePreparationState state;
    const auto told = states.find(model.id);
    // Whether it's there the disk knows best: another window may have got it or removed it.
    if (!preparing.contains(model.id) && has_runtime && files_.find_model(model)) {
      state = ready_state(model);
    } else if (told != states.end() && told->second.phase != "ready") {
      // A "ready" told earlier isn't believed here: if the files have gone since, the state is
      // worked out from the disk instead.
      state = told->second;
    } else if (!files_.package()) {
      state = {.phase = "failed", .total_bytes = model.size(), .error = kUnsupported};
    } else {
      state = state_on_disk(model, "unprepared", has_runtime);
      state.total_bytes = model.size() + files_.runtime_size();
    }
    models.push_back({{"id", model.id},
                      {"name", model.name},
                      {"engine", to_word(model.engine)},
                      {"languages", as_list(model.languages)},
                      {"ramHint", model.memory},
                      {"description", model.description},
                      {"recommended", model.recommended},
                      {"downloadBytes", model.size()},
                      {"preparation", to_json(state)}});
  }
  const SpeechRuntimePackage* const package = files_.package();
  return {{"supported", package != nullptr},
          {"platformId", package ? Json(package->platform) : Json()},
          {"runtimeReady", has_runtime},
          {"models", models},
          {"maxAudioSeconds", kLongestRecording},
          {"maxAudioBytes", kLargestRecording}};
}

void ModelPreparation::publish(std::string_view model, const VoicePreparationState& state,
                               const EventBus& events) {
  // The lock is released at the end of this statement, before the event goes out, so whoever
  // reacts to it can ask for the states again.
  states_.lock()->insert_or_assign(std::string(model), state);
  tell(model, state, events);
}

std::uint64_t ModelPreparation::total_of(const SpeechModel& model, bool has_runtime) const {
  return model.size() + (has_runtime ? 0 : files_.runtime_size());
}

VoicePreparationState ModelPreparation::state_on_disk(const SpeechModel& model,
                                                      const std::string& phase,
                                                      bool has_runtime) const {
  const std::uint64_t total = total_of(model, has_runtime);
  // The bytes found are capped at the total, so that the progress shown can't pass its end.
  return {.phase = phase,
          .completed_bytes = std::min(files_.bytes_on_disk(model, has_runtime), total),
          .total_bytes = total};
}

// Returns nothing if the claim is now the caller's, and otherwise the token of the preparation
// that holds it.
std::optional<CancelToken> ModelPreparation::begin(std::string_view model,
                                                   const CancelToken& token) {
  for (;;) {
    std::optional<CancelToken> other;
    running_.update([&](auto& running) {
      // An entry that exists is left as it is, so of two callers at once just one gets the claim
      // and the other sees the first one's token.
      const auto [place, is_ours] = running.emplace(model, token);
      if (!is_ours) other = place->second;
    });
    if (!other || !other->cancelled()) return other;
    // A cancelled preparation is about to end, so this waits for its claim to go and tries again.
    // It takes a loop because somebody else may be quicker to claim the model.
    wait_for(running_.until([&](const auto& running) { return !running.contains(model); }));
  }
}

VoicePreparationState ModelPreparation::prepare(const std::string& model_id,
                                                const std::string& source, const EventBus& events) {
  const SpeechModel& model = known_model(model_id);
  if (!files_.package()) throw Failure(kUnsupported);
  const bool has_runtime = files_.find_runtime().has_value();
  if (has_runtime && files_.find_model(model)) {
    publish(model.id, ready_state(model), events);
    return ready_state(model);
  }
  const CancelToken token = CancelToken().child();
  if (begin(model.id, token)) {
    // Somebody else is preparing the model already, so this call starts nothing and answers with
    // the last state told. The lock is held until that has been copied.
    const auto states = states_.lock();
    const auto told = states->find(model.id);
    if (told != states->end()) return told->second;
    // The other one may have the claim but not have told anything yet.
    return state_on_disk(model, "downloading", has_runtime);
  }
  VoicePreparationState begun = state_on_disk(model, "downloading", has_runtime);
  begun.step = has_runtime ? "model" : "runtime";
  // Told before the task starts, so that it can't overwrite a later state from the task.
  publish(model.id, begun, events);
  try {
    const VoiceInputConfig settings = parse_voice_settings(*config_.document());
    const SpeechInstallation wanted{
        .model = model,
        .files = files_,
        .source = voice_download_source(is_blank(source) ? settings.download_source : source),
        .client = voice_client(std::chrono::seconds(60)),
        .total = begun.total_bytes,
        .tell = [this, &model, events](const auto& state) { publish(model.id, state, events); }};
    // The task has its own copies of wanted and events, since prepare returns long before it ends.
    // The model and the files inside wanted are still references, and they have to outlive the
    // task.
    tasks_.start(token, [this, wanted, events] { run(wanted, events); });
    return begun;
  } catch (const std::exception& refused) {
    // It can be tried again, once the system has a thread for it.
    VoicePreparationState failed = begun;
    failed.phase = "failed";
    failed.error = refused.what();
    // Without this the claim would stay, and later calls would be answered as if the preparation
    // were still running.
    finish(model, failed, events);
    return failed;
  }
}

// Who hears of the end may begin anew at once: he waits until this preparation is over.
void ModelPreparation::finish(const SpeechModel& model, const VoicePreparationState& state,
                              const EventBus& events) {
  // With its token cancelled, the entry makes begin wait instead of reporting a preparation under
  // way. The caller must hold the claim, as the entry is used without a check.
  running_.get().find(model.id)->second.cancel();
  publish(model.id, state, events);
  // Comes after the state is told. If the claim went first, a new preparation could tell its
  // beginning and then have it overwritten by this end.
  running_.update([&](auto& running) { running.erase(running.find(model.id)); });
}

void ModelPreparation::run(const SpeechInstallation& wanted, const EventBus& events) {
  const SpeechModel& model = wanted.model;
  const auto end_early = [&](const std::string& phase, const std::optional<std::string>& error) {
    // Measured anew on disk, because the last progress told may be out of date.
    const std::uint64_t there = files_.bytes_on_disk(model, files_.find_runtime().has_value());
    finish(model,
           {.phase = phase,
            .completed_bytes = std::min(there, wanted.total),
            .total_bytes = wanted.total,
            .error = error},
           events);
  };
  try {
    install_speech_model(wanted);
    log(LogLevel::info, "voice",
        "Voice model prepared successfully: model=" + std::string(model.id));
    finish(model, ready_state(model), events);
  } catch (const std::exception& error) {
    log_warning("voice", fill_in("Voice model preparation failed: model={}, error={}", model.id,
                                 error.what()));
    end_early("failed", error.what());
  } catch (...) {
    // Whatever isn't a std::exception counts as a cancellation. It is thrown on once the claim is
    // released, so the task still ends by it.
    end_early("cancelled", {});
    throw;
  }
}

void ModelPreparation::cancel(const std::string& model_id, const EventBus& events) {
  const auto running = running_.get();
  // This merely asks the task to stop. The claim stays until the task has noticed and gone through
  // finish, which tells the final state once more.
  if (const auto job = running.find(model_id); job != running.end()) job->second.cancel();
  const SpeechModel* const model = find_speech_model(model_id);
  // Told at once, even if nothing was running. An unknown id isn't refused but gets a state
  // without sizes.
  publish(model_id,
          model ? state_on_disk(*model, "cancelled", files_.find_runtime().has_value())
                : VoicePreparationState{.phase = "cancelled"},
          events);
}

void ModelPreparation::remove(const std::string& model_id, const EventBus& events) {
  // The loop below cancels whoever holds the claim. The next begin then waits for that one to
  // finish, and the loop ends when the claim belongs to this call.
  const SpeechModel& model = known_model(model_id);
  // Nobody prepares the model while it is removed.
  while (const auto other = begin(model.id, CancelToken().child())) other->cancel();
  // Gives the claim back when the method ends, also when removing the files throws. Otherwise the
  // model could not be prepared again.
  const struct Place {
    ModelPreparation& all;
    std::string_view id;
    ~Place() {
      all.running_.update([&](auto& running) { running.erase(running.find(id)); });
    }
  } place{*this, model.id};
  files_.remove_model(model);
  // With the stored state gone, the catalog goes by the disk. That is why the end is told with
  // tell and not with publish, which would store a state again.
  const auto gone = states_.lock()->extract(std::string(model.id));
  const bool has_runtime = files_.find_runtime().has_value();
  tell(model.id, {.phase = "unprepared", .total_bytes = total_of(model, has_runtime)}, events);
}

}  // namespace brask
