/*
 * Connects the names of the voice commands to the parts of Dictation: models, transcription,
 * vocabulary and workspace terms. add_voice_commands registers a small function for each name; it
 * reads the parameters from the Call, hands them to the part concerned and turns the result into
 * Json. The commands that list, add and remove vocabulary share one form of answer, made by
 * snapshot. Parameters of more than one word are read under both spellings, as in "modelId" and
 * "model_id".
 */
#include "desktop/voice/voice_commands.h"

#include "base/json/as_list.h"
#include "desktop/voice/transcribe.h"
#include "desktop/voice/workspace_terms.h"

namespace brask {

namespace {

// The 300 repeats kMostTerms from vocabulary.cpp, which is what really limits the list.
Json snapshot(const VoiceTerms& terms) { return {{"terms", to_json(terms)}, {"maxTerms", 300}}; }

std::string model_in(const Call& call) { return call.filled_text("modelId", "model_id"); }

// Works on text that is there already, without audio. A missing text is treated as an empty one
// and is no failure.
Json correct(Call& call, const VoiceTerms& terms) {
  const Deadline start = Clock::now();
  VoiceCorrection corrected = correct_dictation(call.optional_text("text").value_or(""), terms);
  const auto model = deciding_text(call.params(), {"modelId", "model_id"});
  return {{"text", corrected.text},
          {"changes", std::move(corrected.changes)},
          {"modelName", model && !is_blank(*model) ? *model : "vocabulary-rules"},
          {"elapsedMs", (Clock::now() - start) / std::chrono::milliseconds(1)}};
}

// "Download" right behind "Cancel" is a new one.
constexpr Taking kDownloads = tells("speech model", {"modelId", "model_id"});

}  // namespace

// The handlers keep a reference to `dictation`, so it has to live as long as the router can call
// them.
void add_voice_commands(Router& router, Dictation& dictation) {
  using Run = Json (*)(Call&, Dictation&);
  // Run is a plain function pointer, so the lambdas below can't capture anything and get what they
  // need as arguments.
  const auto add_taken = [&](const char* name, const Taking& taking, Run run) {
    router.add(name, taking, [&dictation, run](Call& call) { return run(call, dictation); });
  };
  const auto add = [&](const char* name, Run run) { add_taken(name, {}, run); };
  add("brask_voice_get_catalog",
      [](Call&, Dictation& dictation) { return dictation.models.catalog(); });
  add_taken("brask_voice_prepare_model", kDownloads, [](Call& call, Dictation& dictation) {
    const auto source = deciding_text(call.params(), {"downloadSource", "download_source"});
    return to_json(
        dictation.models.prepare(model_in(call), std::string(source.value_or("")), call.events()));
  });
  add_taken("brask_voice_cancel_download", urgent(kDownloads),
            [](Call& call, Dictation& dictation) {
              dictation.models.cancel(model_in(call), call.events());
              return Json();
            });
  add_taken("brask_voice_remove_model", kDownloads, [](Call& call, Dictation& dictation) {
    dictation.models.remove(model_in(call), call.events());
    return Json();
  });
  add("brask_voice_transcribe", [](Call& call, Dictation& dictation) {
    const Json& audio = call.value("wavBase64", "wav_base64");
    // Also covers a value that is missing or no text, which makes it sound to dereference
    // audio.text() below.
    if (is_blank(audio.text().value_or(""))) throw Failure("Missing 'wavBase64' parameter");
    const TranscriptionRequest request{.audio = *audio.text(),
                                       .provider = call.optional_text("provider"),
                                       .model = call.optional_text("modelId", "model_id"),
                                       .language = call.optional_text("language")};
    // Settings and vocabulary are fetched for each call, so a change to them counts from the next
    // transcription on.
    return transcribe(request, parse_voice_settings(*dictation.config.document()),
                      dictation.vocabulary.terms(), dictation.files);
  });
  // Uses just what the call brings, not the saved settings, so values can be tried before they are
  // saved.
  add("brask_voice_test_cloud", [](Call& call, Dictation&) {
    return test_cloud_recognizer(call.optional_text("provider").value_or(""),
                                 call.optional_text("baseUrl", "base_url").value_or(""),
                                 call.optional_text("apiKey", "api_key").value_or(""),
                                 call.optional_text("modelId", "model_id").value_or(""));
  });
  add("brask_voice_vocab_list",
      [](Call&, Dictation& dictation) { return snapshot(dictation.vocabulary.terms()); });
  add("brask_voice_vocab_add", [](Call& call, Dictation& dictation) {
    const Json& entries = call.params()["entries"];
    // Only the list as a whole can fail here. Entries in it that make no sense are left out by
    // add, so `added` and `merged` may come to less than what was sent.
    if (!entries.array()) throw Failure("Missing 'entries' array parameter");
    const auto done = dictation.vocabulary.add(entries);
    return Json{
        {"vocabulary", snapshot(done.terms)}, {"added", done.added}, {"merged", done.merged}};
  });
  add("brask_voice_vocab_remove", [](Call& call, Dictation& dictation) {
    return snapshot(dictation.vocabulary.remove(call.filled_text("term")));
  });
  add("brask_voice_correct",
      [](Call& call, Dictation& dictation) { return correct(call, dictation.vocabulary.terms()); });
  add("brask_voice_vocab_scan_workspace", [](Call& call, Dictation&) {
    const Json& limit = call.params()["limit"];
    // A limit that is missing, negative or no number becomes 24. Others are brought into range: 0
    // gives 1, and 500 gives 200.
    const std::uint64_t most = limit.kind() == Json::Kind::natural ? *limit.natural() : 24;
    const auto terms = scan_workspace_terms(call.filled_text("workspacePath", "workspace_path"),
                                            std::clamp<std::uint64_t>(most, 1, 200));
    return Json{{"terms", as_list(terms)}};
  });
}

}  // namespace brask
