/*
 * Recognizes speech on this machine by running the sherpa-onnx program on a clip.
 * LocalRecognizer::find makes sure that the program and the model are on disk. Then recognize cuts
 * the clip into pieces if the model can't take it whole, writes them as WAV files into a temporary
 * directory and hands them all to one run of the program. The texts come from the JSON lines that
 * it prints, joined in the order of printing, and a run that fails or takes too long ends in
 * Failure.
 */
#include <algorithm>
#include <cstdlib>
#include <span>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/run.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "desktop/voice/transcribe.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// What tells each engine where its model is.
std::vector<std::string> model_arguments(SpeechEngine engine, const fs::path& model,
                                         std::string_view language) {
  // Builds one option from a name and a file of the model: "--tokens" and "tokens.txt" give
  // "--tokens=<model>/tokens.txt".
  const auto at = [&](const char* option, const char* file) {
    return std::string(option) + "=" + (model / file).string();
  };
  if (engine == SpeechEngine::fun_asr_nano) {
    return {at("--funasr-nano-encoder-adaptor", "encoder_adaptor.int8.onnx"),
            at("--funasr-nano-llm", "llm.int8.onnx"),
            at("--funasr-nano-embedding", "embedding.int8.onnx"),
            at("--funasr-nano-tokenizer", "Qwen3-0.6B"),
            "--funasr-nano-max-new-tokens=256",
            "--funasr-nano-itn=true"};
  }
  if (engine == SpeechEngine::qwen3_asr) {
    return {at("--qwen3-asr-conv-frontend", "conv_frontend.onnx"),
            at("--qwen3-asr-encoder", "encoder.int8.onnx"),
            at("--qwen3-asr-decoder", "decoder.int8.onnx"),
            at("--qwen3-asr-tokenizer", "tokenizer"),
            "--qwen3-asr-max-total-len=512",
            "--qwen3-asr-max-new-tokens=256"};
  }
  // The language matters from here on, as the engines above are given none. One that isn't in the
  // list, such as "de", becomes "auto".
  const std::string spoken = to_lower(trim(language));
  constexpr std::string_view kKnown[] = {"zh", "en", "ja", "ko", "yue"};
  return {at("--sense-voice-model", "model.int8.onnx"), at("--tokens", "tokens.txt"),
          "--sense-voice-use-itn=true",
          "--sense-voice-language=" + (std::ranges::count(kKnown, spoken) > 0 ? spoken : "auto")};
}

// The results among the lines that the program prints.
std::string text_in(const std::string& output) {
  std::vector<std::string> texts;
  for (const std::string_view line : split_lines(output)) {
    try {
      const Json result = parse_json(line);
      const std::string text = clean_recognized_text(result["text"].text().value_or(""));
      // A piece without speech is skipped, or the joined text would have a double space in its
      // place. The same goes for JSON lines without a "text".
      if (!text.empty()) texts.push_back(text);
    } catch (const JsonError&) {
      // It is something else that the program tells.
    }
  }
  return joined(texts, " ");
}

std::string last_lines(const std::string& errors) {
  const std::string text = to_utf8(errors);
  auto lines = split_lines(text);
  // Of six lines the first two are dropped. The message stays short and keeps what the program
  // said last before it ended.
  if (lines.size() > 4) lines.erase(lines.begin(), lines.end() - 4);
  return joined(lines, " | ");
}

}  // namespace

LocalRecognizer LocalRecognizer::find(const std::string& id, const SpeechFiles& files) {
  const SpeechModel* const model = find_speech_model(id);
  if (!model) throw Failure("voice/unknown-provider: " + id);
  const auto runtime = files.find_runtime();
  const auto directory = files.find_model(*model);
  // An unknown id and a missing download get different codes, so that a caller can tell them
  // apart.
  if (!runtime || !directory) throw Failure("voice/not-ready: model is not downloaded yet");
  return {*model, *runtime, *directory};
}

Recognized LocalRecognizer::recognize(const Clip& clip, std::string_view language) const {
  std::vector<std::string> cut;
  if (model.longest_segment > 0) cut = split_recording(clip.recording, model.longest_segment);
  // Without pieces the span covers the clip's own bytes as its one element, which saves a copy. It
  // owns nothing, so the clip and the cut pieces have to stay as they are until the files are
  // written.
  const std::span<const std::string> parts =
      cut.empty() ? std::span(&clip.bytes, 1) : std::span<const std::string>(cut);
  // The time includes writing the files, not just the run.
  const Deadline start = Clock::now();
  // Has to live until the program has ended, because that reads the files from here.
  const TemporaryDirectory recordings;
  Command command{.program = runtime.program, .directory = runtime.directory};
  command.arguments = {"--num-threads=" + std::to_string(model.threads)};
  for (std::string& argument : model_arguments(model.engine, directory, language)) {
    command.arguments.push_back(std::move(argument));
  }
  or_os_error("Failed to write temporary WAV segment", [&] {
    for (std::size_t number = 0; number < parts.size(); ++number) {
      const fs::path file = recordings / ("seg-" + std::to_string(number) + ".wav");
      replace_file(file, parts[number], {.mode = kOwnerOnly, .may_be_lost = true});
      // The files follow the options, in the order of the recording, which keeps the pieces in
      // sequence for the program.
      command.arguments.push_back(file);
    }
  });
  // Its libraries lie beside the program.
  std::string libraries =
      (runtime.directory / "lib").string() + ":" + (runtime.directory / "bin").string();
  constexpr auto kLibraries =
      kHostMachine.system == "macos" ? "DYLD_LIBRARY_PATH" : "LD_LIBRARY_PATH";
  // What the variable already holds comes after the program's own directories, so its own
  // libraries are found first. An empty value isn't appended, because the loader would take the
  // empty entry after the colon as the current directory.
  if (const char* const others = std::getenv(kLibraries); others && *others) {
    libraries += std::string(":") + others;
  }
  command.environment[kLibraries] = libraries;
  const std::string failed = "voice/failed: ";
  try {
    // The 90 seconds are for all pieces together.
    const Output output = run(command, {.time = std::chrono::seconds(90)});
    if (!output.status.success()) {
      throw Failure(fill_in("{}sherpa-onnx exited with {}: {}", failed, output.status.describe(),
                            last_lines(output.errors)));
    }
    return {text_in(to_utf8(output.text)),
            std::chrono::duration<double>(Clock::now() - start).count()};
  } catch (const TimedOut&) {
    throw Failure(failed + "local speech recognition timed out");
  } catch (const std::system_error& error) {
    throw Failure(failed + "failed to launch sherpa-onnx: " + os_error(error.code()));
  }
}

}  // namespace brask
