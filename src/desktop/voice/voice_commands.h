// Commands for dictation.
#pragma once

#include <filesystem>

#include "base/rpc/router.h"
#include "desktop/voice/model_preparation.h"
#include "desktop/voice/vocabulary.h"

namespace brask {

// All that dictation consists of.
struct Dictation {
  // `data` is the directory for data of the user, `older` the one above it.
  Dictation(const std::filesystem::path& data, const std::filesystem::path& older,
            const ConfigStore& config)
      : config(config), files(data, older / "voice"), vocabulary(older) {}

  const ConfigStore& config;
  const SpeechFiles files;
  VoiceVocabulary vocabulary;
  ModelPreparation models{files, config};
};

void add_voice_commands(Router& router, Dictation& dictation);

}  // namespace brask
