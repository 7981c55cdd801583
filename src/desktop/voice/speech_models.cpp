/*
 * Keeps the fixed tables of models and runtime archives and answers from the disk which of them
 * are there. Lookups try the present directories first and then those under older_. A file counts
 * as there when its size is exactly that of the table; the hashes are only stored here, not
 * computed. Nothing is cached, so each call sees what downloads and removals have done meanwhile,
 * and progress can be worked out again from the sizes of the parts.
 */
#include "desktop/voice/speech_models.h"

#include <algorithm>
#include <numeric>
#include <system_error>

#include "base/failure.h"
#include "base/process/find_program.h"
#include "base/text/os_error.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// The models hold spans of these arrays and of the file lists below, not copies, so the arrays
// must live as long as the program.
constexpr std::array<std::string_view, 6> kSenseVoiceLanguages = {"auto", "zh", "en",
                                                                  "ja",   "ko", "yue"};
constexpr std::array<std::string_view, 1> kAnyLanguage = {"auto"};

// Size and hash belong to the revision that the model's row in kModels names. Whoever changes the
// revision must change them together, or has_file() turns down the new files.
constexpr SpeechModelFile kSenseVoiceFiles[] = {
    {"model.int8.onnx", 239'233'841,
     "c71f0ce00bec95b07744e116345e33d8cbbe08cef896382cf907bf4b51a2cd51"},
    {"tokens.txt", 315'894, "f449eb28dc567533d7fa59be34e2abca8784f771850c78a47fb731a31429a1dc"}};
// A path may have directories of its own. They are kept below the model's directory, so a writer
// has to create them first.
constexpr SpeechModelFile kFunAsrFiles[] = {
    {"encoder_adaptor.int8.onnx", 237'792'748,
     "f36dea2e30fbc33b5db1d7a7265cc976c5e5586c77b042d5adb1ad27c72db422"},
    {"llm.int8.onnx", 600'356'593,
     "dfbf9aa3be41bccc257587f151e15c63fbe1b549f2b517f5ccd5bdce3bf4322a"},
    {"embedding.int8.onnx", 155'584'380,
     "95e61cd0c9c3b9543339a4cf973c95c116815e745ccc1e0285cbd81f76d18644"},
    {"Qwen3-0.6B/merges.txt", 1'671'853,
     "8831e4f1a044471340f7c0a83d7bd71306a5b867e95fd870f74d0c5308a904d5"},
    {"Qwen3-0.6B/tokenizer.json", 11'422'654,
     "aeb13307a71acd8fe81861d94ad54ab689df773318809eed3cbe794b4492dae4"},
    {"Qwen3-0.6B/vocab.json", 2'776'833,
     "ca10d7e9fb3ed18575dd1e277a2579c16d108e32f27439684afa0e10b1440910"}};
// merges.txt and vocab.json have the same hashes as in kFunAsrFiles, yet each model has its own
// copies. Removing one model therefore can't damage the other.
constexpr SpeechModelFile kQwenFiles[] = {
    {"conv_frontend.onnx", 44'148'281,
     "d22dc4423e0940e49884e903d2ea2f7e5567c14fc1aed97e4e26d6b8f208ef9e"},
    {"encoder.int8.onnx", 182'491'662,
     "60748d3e6744a57c9c91e1b17424a6c2990567e8adceb0783940c03ed98fa9d9"},
    {"decoder.int8.onnx", 755'914'231,
     "4f6885be5959ae26af3089d38ee7972c5fafbeeb1cf8d5e76eab6d8b61ca5771"},
    {"tokenizer/merges.txt", 1'671'853,
     "8831e4f1a044471340f7c0a83d7bd71306a5b867e95fd870f74d0c5308a904d5"},
    {"tokenizer/tokenizer_config.json", 12'487,
     "4942d005604266809309cabc9f4e9cb89ce855d59b14681fdc0e1cc62ea26c4c"},
    {"tokenizer/vocab.json", 2'776'833,
     "ca10d7e9fb3ed18575dd1e277a2579c16d108e32f27439684afa0e10b1440910"}};

// The ids are also directory names, so changing one makes installed files unfindable. The numbers
// after the flag are threads and the longest segment: with 22, a clip of 40 seconds needs at least
// two segments, while 0 sets no limit.
constexpr SpeechModel kModels[] = {
    {"sensevoice-small-int8", "SenseVoice Small (INT8)", SpeechEngine::sense_voice,
     kSenseVoiceLanguages, "~350 MB",
     "Fast CTC multilingual model (ZH/EN/JA/KO/YUE), ideal default for dictation.", true, 2, 0,
     "csukuangfj/sherpa-onnx-sense-voice-zh-en-ja-ko-yue-2024-07-17",
     "2365baeacb507f821a0c8120fcee3d484dba7a07", kSenseVoiceFiles},
    {"funasr-nano-int8", "Fun-ASR-Nano (INT8)", SpeechEngine::fun_asr_nano, kAnyLanguage, "~2.2 GB",
     "LLM-backed ASR with strong mixed Chinese/English technical term accuracy.", false, 4, 18,
     "csukuangfj/sherpa-onnx-funasr-nano-int8-2025-12-30",
     "6f16bd378457e13f36ccf3910df9017f96c346fb", kFunAsrFiles},
    {"qwen3-asr-0.6b-int8", "Qwen3-ASR 0.6B (INT8)", SpeechEngine::qwen3_asr, kAnyLanguage,
     "~2.7 GB",
     "High-accuracy multilingual LLM ASR with strong punctuation and long-form stability.", false,
     4, 22, "csukuangfj2/sherpa-onnx-qwen3-asr-0.6B-int8-2026-03-25",
     "68818b2313fe77bd06f6a7c5068ff3ef59d02b8a", kQwenFiles}};

struct MachinePackage {
  std::string_view system;
  std::string_view processor;  // empty: any
  SpeechRuntimePackage package;
};
// The first row that fits is taken, so a row with an empty processor would hide later ones for the
// same system.
constexpr MachinePackage kPackages[] = {
    {"linux",
     "x86_64",
     {"linux-x64", "sherpa-onnx-v2.0.3-linux-x64-shared-no-tts.tar.bz2", 27'264'882,
      "c16987540bc90cd10bab271023b2dcfb0864892b5af74cb1c9a9c7f1c4efe3af"}},
    {"linux",
     "aarch64",
     {"linux-aarch64", "sherpa-onnx-v2.0.3-linux-aarch64-shared-cpu.tar.bz2", 29'516'176,
      "c42748225180235bdd4ba10f8c4575b54beb8d5b26a5303bb3051026a0fe4e53"}},
    {"macos",
     "",
     {"osx-universal2", "sherpa-onnx-v2.0.3-osx-universal2-shared-no-tts.tar.bz2", 43'399'439,
      "9fa9f41b28b961a32ff538ae640dd54f7e92c3c2942d1a41728f36153e747ce5"}}};

// Gives 0 for what is missing, unreadable or no regular file. The last check matters because
// file_size() reports a failure as the largest possible number. As 0 also stands for "missing", a
// table entry of size 0 would count as there.
std::uint64_t size_of(const fs::path& file) {
  std::error_code error;
  const std::uint64_t size = fs::is_regular_file(file, error) ? fs::file_size(file, error) : 0;
  return error ? 0 : size;
}

bool is_whole(const fs::path& directory, const SpeechModel& model) {
  return std::ranges::all_of(
      model.files, [&](const auto& file) { return SpeechFiles::has_file(directory, file); });
}

}  // namespace

std::uint64_t SpeechModel::size() const {
  // The start value decides the type of the sum, hence the 64 bits. For SenseVoice it is
  // 239,233,841 + 315,894 = 239,549,735.
  return std::accumulate(files.begin(), files.end(), std::uint64_t{0},
                         [](std::uint64_t sum, const auto& file) { return sum + file.size; });
}

std::span<const SpeechModel> speech_models() { return kModels; }

// The id must match exactly, including case and blanks. The pointer leads into the static table,
// so nobody has to free it.
const SpeechModel* find_speech_model(std::string_view id) {
  const auto* const found = std::ranges::find(kModels, id, &SpeechModel::id);
  return found == std::end(kModels) ? nullptr : found;
}

const SpeechRuntimePackage* find_speech_runtime(const HostMachine& machine) {
  const auto* const found = std::ranges::find_if(kPackages, [&](const MachinePackage& it) {
    // {"macos", "arm64"} finds the universal package, as its processor is empty; {"linux",
    // "riscv64"} finds nothing and gives null.
    return it.system == machine.system &&
           (it.processor.empty() || it.processor == machine.processor);
  });
  return found == std::end(kPackages) ? nullptr : &found->package;
}

fs::path SpeechFiles::model_directory(const SpeechModel& model) const {
  return root_ / "models" / model.id;
}

// Appends to the full name instead of replacing the extension: "tokens.txt" becomes
// "tokens.txt.part", which has_file() doesn't take for the finished file.
fs::path SpeechFiles::part_of(const fs::path& file) { return file.string() + ".part"; }

bool SpeechFiles::has_file(const fs::path& directory, const SpeechModelFile& file) {
  return size_of(directory / file.path) == file.size;
}

std::optional<SpeechFiles::Runtime> SpeechFiles::find_runtime() const {
  // Without a package for this machine, a program that happens to lie there isn't looked for
  // either.
  if (!package_) return std::nullopt;
  std::error_code error;
  // The order is the preference: this release, the same release of an older installation, then an
  // older layout without a release directory. A path that can't be examined is passed over like a
  // missing one.
  for (const fs::path& directory :
       {runtime_directory(), older_ / "runtime" / kSpeechRelease, older_ / "runtime"}) {
    for (const fs::path& program :
         {directory / "bin" / kSpeechProgram, directory / kSpeechProgram}) {
      // Older versions have installed that of another system.
      if (fs::is_regular_file(program, error) && is_program_for_us(program)) {
        return Runtime{directory, program};
      }
    }
  }
  return std::nullopt;
}

std::optional<fs::path> SpeechFiles::find_model(const SpeechModel& model) const {
  // One directory must have all the files. Halves in both places don't add up to a model.
  for (const fs::path& directory : {model_directory(model), older_ / "models" / model.id}) {
    if (is_whole(directory, model)) return directory;
  }
  return std::nullopt;
}

// Example on x86_64 Linux: with the runtime installed and 3000 bytes of the first SenseVoice file,
// this gives 27,264,882 + 3000 = 27,267,882. It looks at the present directory of the model and
// not at the older one.
std::uint64_t SpeechFiles::bytes_on_disk(const SpeechModel& model, bool has_runtime) const {
  std::uint64_t bytes = runtime_size();
  // package_ is tested first because archive() dereferences it. The minimum keeps an oversized
  // part from counting for more than the finished file, here and below.
  if (package_ && !has_runtime) bytes = std::min(size_of(part_of(archive())), bytes);
  const fs::path directory = model_directory(model);
  for (const SpeechModelFile& file : model.files) {
    bytes += has_file(directory, file)
                 ? file.size
                 : std::min(size_of(part_of(directory / file.path)), file.size);
  }
  return bytes;
}

void SpeechFiles::remove_model(const SpeechModel& model) const {
  std::error_code error;
  // A directory that doesn't exist is no error, so removing twice works. Parts lie in it too, so a
  // later download starts from nothing.
  fs::remove_all(model_directory(model), error);
  if (error) throw Failure("Failed to remove model directory: " + os_error(error));
  fs::remove_all(older_ / "models" / model.id, error);
}

}  // namespace brask
