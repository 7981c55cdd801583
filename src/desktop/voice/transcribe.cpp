/*
 * Turns a request into text by choosing one of three recognizers and putting its result into one
 * JSON shape. What the request fills in wins over the settings. On each path the recognizer is set
 * up first, then the audio is decoded and checked, and only then is the recognizer asked. No state
 * is kept between calls.
 */
#include "desktop/voice/transcribe.h"

#include "base/crypto/encoding.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"

namespace brask {

namespace {

// base64 stays a view into the caller's audio, so that text must outlive the clip.
Clip read_clip(std::string_view audio) {
  Clip clip{.base64 = trim(audio)};
  auto bytes = from_base64(clip.base64);
  if (!bytes) throw Failure("voice/invalid-audio: invalid base64: the text is damaged");
  clip.bytes = *std::move(bytes);
  clip.recording = or_say("voice/invalid-audio", [&] { return parse_wav(clip.bytes); });
  return clip;
}

}  // namespace

std::string clean_recognized_text(std::string_view text) {
  std::string plain;
  while (!text.empty()) {
    const std::size_t begin = text.find("<|");
    // Without a sign, begin is npos and this takes all the rest.
    plain += text.substr(0, begin);
    // "<|>" is a whole sign.
    const std::size_t end = begin == text.npos ? text.npos : text.find("|>", begin + 1);
    // A sign that is never closed swallows what follows: "a<|b" gives "a".
    text = end == text.npos ? "" : text.substr(end + 2);
  }
  return one_line(plain);
}

Json transcribe(const TranscriptionRequest& request, const VoiceInputConfig& settings,
                const VoiceTerms& terms, const SpeechFiles& files) {
  const std::string wanted = filled(request.provider).value_or(settings.provider);
  const std::string language = filled(request.language).value_or(settings.default_language);
  const std::string cloud_model = filled(request.model).value_or(settings.cloud_model_id);
  const auto answer = [&](const Clip& clip, const Recognized& recognized, const char* provider,
                          std::string_view model) {
    return Json{{"text", recognized.text},
                {"audioSeconds", clip.recording.seconds()},
                {"inferenceSeconds", recognized.seconds},
                {"provider", provider},
                {"modelId", model}};
  };
  // What is missing is told before anybody looks at the recording.
  if (equal_ignoring_case(wanted, "gemini")) {
    const CloudRecognizer service = CloudRecognizer::gemini(settings, cloud_model);
    const Clip clip = read_clip(request.audio);
    return answer(clip, service.ask_gemini(clip, language, terms), "gemini", service.model);
  }
  if (equal_ignoring_case(wanted, "cloud")) {
    const CloudRecognizer service = CloudRecognizer::open_ai(settings, cloud_model);
    const Clip clip = read_clip(request.audio);
    return answer(clip, service.ask_open_ai(clip, language), "cloud", service.model);
  }
  // Whatever is neither "gemini" nor "cloud" comes here. Its model falls back to model_id, not to
  // the cloud_model_id used above.
  const LocalRecognizer local =
      LocalRecognizer::find(filled(request.model).value_or(settings.model_id), files);
  const Clip clip = read_clip(request.audio);
  return answer(clip, local.recognize(clip, language), "local", local.model.id);
}

}  // namespace brask
