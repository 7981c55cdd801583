// The speech models that there are for dictation on this machine, and where their files are.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string_view>

#include "base/json/json.h"
#include "settings/host_platform.h"

namespace brask {

struct SpeechModelFile {
  std::string_view path;  // in the model's directory
  std::uint64_t size;
  std::string_view sha256;
};

enum class SpeechEngine { sense_voice, fun_asr_nano, qwen3_asr };
constexpr auto words(SpeechEngine) {
  return std::array{"sense-voice", "fun-asr-nano", "qwen3-asr"};
}

struct SpeechModel {
  std::string_view id;
  std::string_view name;
  SpeechEngine engine;
  std::span<const std::string_view> languages;
  std::string_view memory;  // that it needs, for people
  std::string_view description;
  bool recommended;
  int threads;
  double longest_segment;  // in seconds; 0 when a clip may have any length
  std::string_view repository;
  std::string_view revision;
  std::span<const SpeechModelFile> files;

  std::uint64_t size() const;
};

std::span<const SpeechModel> speech_models();
// Null when there is no such model.
const SpeechModel* find_speech_model(std::string_view id);

// The program that runs the models, as its makers publish it.
inline constexpr std::string_view kSpeechProgram = "sherpa-onnx-offline";
inline constexpr std::string_view kSpeechRelease = "v2.0.3";

// The makers' archive for one kind of machine.
struct SpeechRuntimePackage {
  std::string_view platform;
  std::string_view archive;
  std::uint64_t size;
  std::string_view sha256;
};
// Null when there is none for the machine.
const SpeechRuntimePackage* find_speech_runtime(const HostMachine& machine = kHostMachine);

// Where the models and the program lie. What an older version has installed is used as well.
class SpeechFiles {
 public:
  SpeechFiles(const std::filesystem::path& data, const std::filesystem::path& older,
              const SpeechRuntimePackage* package = find_speech_runtime())
      : root_(data / "voice-input"), older_(older), package_(package) {}

  // Null when no model can run on this machine.
  const SpeechRuntimePackage* package() const { return package_; }
  std::uint64_t runtime_size() const { return package_ ? package_->size : 0; }

  std::filesystem::path runtime_directory() const { return root_ / "runtime" / kSpeechRelease; }
  // Needs a package.
  std::filesystem::path archive() const { return root_ / "downloads" / package_->archive; }
  std::filesystem::path model_directory(const SpeechModel& model) const;
  // While a file isn't whole it has another name.
  static std::filesystem::path part_of(const std::filesystem::path& file);
  // Whether the directory of a model has one of its files, and all of it.
  static bool has_file(const std::filesystem::path& directory, const SpeechModelFile& file);

  struct Runtime {
    std::filesystem::path directory;
    std::filesystem::path program;
  };
  std::optional<Runtime> find_runtime() const;
  // A directory with all files of the model.
  std::optional<std::filesystem::path> find_model(const SpeechModel& model) const;

  // How much of a model and the runtime has been downloaded. `has_runtime`: find_runtime() gives
  // one.
  std::uint64_t bytes_on_disk(const SpeechModel& model, bool has_runtime) const;

  // Throws Failure.
  void remove_model(const SpeechModel& model) const;

 private:
  const std::filesystem::path root_;
  const std::filesystem::path older_;
  const SpeechRuntimePackage* const package_;
};

}  // namespace brask
