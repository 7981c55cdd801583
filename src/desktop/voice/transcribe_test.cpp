/*
 * Checks transcribe() from the request to the JSON answer without real recognizers. For the local
 * path, a shell script takes the place of the speech program, and files of the right size that the
 * table gives take the place of the model. For the cloud paths, a local server plays back prepared
 * answers and records the requests. The last tests check the cleaning of texts and the reading of
 * settings on their own.
 */
#include "desktop/voice/transcribe.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/crypto/encoding.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "base/net/user_proxy.h"
#include "settings/config/parsed_proxy.h"

namespace brask {
namespace {

using testing::HasSubstr;

// All samples have the same value, at 8000 a second. The tests use 9000 for speech and 200 for a
// clip in which nobody speaks; the value has to fit into 16 bits.
std::string clip_of(int loudness, std::size_t seconds = 1) {
  const std::vector<std::int16_t> samples(8000 * seconds, static_cast<std::int16_t>(loudness));
  return to_base64(encode_wav(samples.data(), samples.size(), 8000));
}

class TranscribeTest : public testing::Test {
 protected:
  // A model, and a program that says what the test wants.
  void install(const char* id, const std::string& script) {
    // The id must be one of the table, since the result is dereferenced unchecked. Installing
    // again replaces the program, which lets one test go through several scripts.
    const SpeechModel& model = *find_speech_model(id);
    for (const SpeechModelFile& file : model.files) {
      const auto path = files_.model_directory(model) / file.path;
      std::filesystem::create_directories(path.parent_path());
      replace_file(path, "");
      // The size is what has_file() compares, so an empty file stretched to it passes for a
      // downloaded one.
      std::filesystem::resize_file(path, file.size);  // takes no room on the disk
    }
    const auto program = files_.runtime_directory() / "bin" / kSpeechProgram;
    std::filesystem::create_directories(program.parent_path());
    replace_file(program, "#!/bin/sh\n" + script, {.mode = 0755});
  }
  Json transcribe(const TranscriptionRequest& request, const VoiceInputConfig& settings = {}) {
    // The namespace is needed: this method hides the function of the same name.
    return brask::transcribe(request, settings, {{.term = "Kubernetes", .aliases = {"k8s", "k 8"}}},
                             files_);
  }

  const TemporaryDirectory directory_;
  const SpeechFiles files_{directory_.path(), directory_ / "older"};
};

TEST_F(TranscribeTest, TheProgramHearsTheWholeClip) {
  // The script records its arguments, then prints a line that isn't JSON, a text with signs, and a
  // text that is nothing but a sign. The loop leaves the last argument in $file, whose size
  // becomes the final text, so that segment must exist while the program runs.
  install("qwen3-asr-0.6b-int8",
          "echo \"$@\" >" + (directory_ / "asked").string() +
              "\necho loading\n"
              "echo '{\"text\": \"<|zh|><|HAPPY|> one \"}'; echo '{\"text\": \"<|nospeech|>\"}'\n"
              "for file; do :; done; echo \"{\\\"text\\\": \\\"$(wc -c <$file)\\\"}\"\n");
  // 40 seconds are more than the 22 that this model takes at once, so the program must be given
  // two segments, in order.
  const std::string clip = clip_of(9000, 40);
  // The request holds only a view of the audio, hence the named string. The blanks around the
  // model's id have to be ignored.
  const TranscriptionRequest request{.audio = clip, .model = " qwen3-asr-0.6b-int8 "};
  const Json answer = transcribe(request);
  EXPECT_THAT(*answer["text"].text(), testing::StartsWith("one "));
  EXPECT_EQ(answer["audioSeconds"], Json(40.0));
  const std::string asked = *read_file(directory_ / "asked");
  EXPECT_THAT(asked, testing::ContainsRegex("--num-threads=4 --qwen3-asr-conv-frontend=.*/"
                                            "conv_frontend.onnx .*/seg-0.wav .*/seg-1.wav\n$"));

  // Six lines go to the error output, and the message keeps the last four.
  install("qwen3-asr-0.6b-int8", "for i in 1 2 3 4 5 6; do echo $i >&2; done; exit 3");
  EXPECT_EQ(failure_of([&] { transcribe(request); }),
            "voice/failed: sherpa-onnx exited with exit status: 3: 3 | 4 | 5 | 6");
  // The model of the default settings isn't installed, and that must be told although the audio is
  // invalid too. With an installed model, the next check gets as far as the audio.
  EXPECT_EQ(failure_of([&] { transcribe({.audio = "no clip"}); }),
            "voice/not-ready: model is not downloaded yet");
  EXPECT_THAT(failure_of([&] { transcribe({.audio = "%", .model = request.model}); }),
              HasSubstr("voice/invalid-audio: "));
}

// Each request, and what the server says to it.
class CloudTest : public TranscribeTest {
 protected:
  // Guarded because the server's handler and the test both use them.
  Guarded<std::vector<std::string>> asked_;
  Guarded<std::vector<std::string>> answers_;
  TestServer server_{[this](auto& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      asked_.lock()->push_back(request);
      std::string answer;
      {
        // Each request uses up the oldest answer, and front() needs one to be there. A test must
        // therefore put in enough for repeated requests too. The lock ends before anything is
        // sent.
        const auto answers = answers_.lock();
        answer = answers->front();
        answers->erase(answers->begin());
      }
      // An answer is three digits, a blank and the body: "400 no" is status 400 with the body
      // "no".
      const std::string status = answer.substr(0, 3);
      answer = answer.substr(4);
      connection.send("HTTP/1.1 " + status + " x\r\nContent-Length: " +
                      std::to_string(answer.size()) + "\r\n\r\n" + answer);
    }
  }};
};

TEST_F(CloudTest, GeminiGetsTheVocabularyAndTheClip) {
  VoiceInputConfig settings{.provider = "gemini", .cloud_api_key = " key "};
  settings.cloud_base_url = server_.url("/v1beta/");
  settings.cloud_model_id = "models/gemini-pro";
  *answers_.lock() = {
      "400 no",
      R"(200 {"candidates":[{"content":{"parts":[{"thought":true,"text":"hm"},{"text":" Hi  you"}]}}]})"};
  const std::string clip = clip_of(9000);
  // The 400 makes the recognizer ask again without the thinking budget. From the second answer,
  // the part marked as a thought is left out and the double blank becomes one.
  EXPECT_EQ(transcribe({.audio = clip}, settings)["text"], Json("Hi you"));
  {
    // This lock must end before the next request, as the handler needs it to record that one.
    const auto asked = asked_.lock();
    ASSERT_EQ(asked->size(), 2u);
    EXPECT_THAT(asked->at(0), HasSubstr("POST /v1beta/models/gemini-pro:generateContent "));
    EXPECT_THAT(asked->at(0), HasSubstr("x-goog-api-key: key\r\n"));
    EXPECT_THAT(asked->at(0), HasSubstr(R"("thinkingBudget":0)"));
    EXPECT_THAT(asked->at(1), testing::Not(HasSubstr("thinkingBudget")));
    EXPECT_THAT(asked->at(1), HasSubstr("Kubernetes（常被听成：k8s、k 8）"));
    EXPECT_THAT(asked->at(1), HasSubstr(clip));
  }
  // Each answer is put in twice, in case the recognizer asks again. The first has a text, but one
  // cut off at the limit must fail instead of passing for the whole.
  for (const auto& [answer, why] :
       {std::pair(
            R"({"candidates":[{"finishReason":"MAX_TOKENS","content":{"parts":[{"text":"a"}]}}]})",
            "MAX_TOKENS"),
        {R"({"candidates":[{"finishReason":"SAFETY"}]})", "SAFETY"},
        {R"({"promptFeedback":{"blockReason":"OTHER"}})", "OTHER"}}) {
    *answers_.lock() = {"200 " + std::string(answer), "200 " + std::string(answer)};
    EXPECT_THAT(failure_of([&] { transcribe({.audio = clip}, settings); }), HasSubstr(why));
  }
  // Nothing is sent of a clip in which nobody speaks.
  EXPECT_EQ(transcribe({.audio = clip_of(200)}, settings)["text"], Json(""));

  // Google's key is for Google, whatever is usual for others.
  const VoiceInputConfig usual;
  settings.cloud_base_url = usual.cloud_base_url;
  EXPECT_EQ(CloudRecognizer::gemini(settings, "").base_url, "");
  *answers_.lock() = {"403 no"};
  // With the test server as proxy, the attempt to reach Google arrives here as a CONNECT, which is
  // refused with 403. The proxy isn't part of the fixture, so it has to be taken back afterwards.
  set_user_proxy(HttpSettings::Proxy{server_.url(), "me", "secret"});
  test_cloud_recognizer("gemini", usual.cloud_base_url, "key", usual.cloud_model_id);
  set_user_proxy(std::nullopt);
  EXPECT_THAT(asked_.lock()->back(),
              testing::AllOf(testing::StartsWith("CONNECT generativelanguage.googleapis.com:443 "),
                             HasSubstr("Proxy-Authorization: Basic " + to_base64("me:secret"))));
}

TEST_F(CloudTest, OthersGetAForm) {
  VoiceInputConfig settings{.provider = "cloud", .cloud_api_key = "key"};
  settings.cloud_base_url = server_.url("/v1/");
  *answers_.lock() = {R"(200 {"text": "One"})", "200 plain  text", "500 " + std::string(500, 'x')};
  // The three answers are used up in order by this request and the two below. "EN " must reach the
  // service as "en".
  EXPECT_EQ(transcribe({.audio = clip_of(9000), .language = "EN "}, settings)["text"], Json("One"));
  const std::string form = asked_.lock()->at(0);
  EXPECT_THAT(form, HasSubstr("POST /v1/audio/transcriptions "));
  EXPECT_THAT(form, HasSubstr("name=\"language\"\r\n\r\nen\r\n"));
  EXPECT_THAT(form, HasSubstr("Content-Type: audio/wav\r\n\r\nRIFF"));
  // A body that isn't JSON is taken as the text itself.
  EXPECT_EQ(transcribe({.audio = clip_of(9000)}, settings)["text"], Json("plain text"));
  // Of the 500 characters that the server sends, the message keeps 240.
  EXPECT_EQ(failure_of([&] { transcribe({.audio = clip_of(9000)}, settings); }),
            "voice/failed: cloud STT returned HTTP 500: " + std::string(240, 'x'));

  // None of these is what somebody has said.
  for (const auto& [answer, why] :
       {std::pair(R"({"error": {"message": "no credit"}})", "no credit"),
        {R"({"text": null})", R"({"text": null})"},
        {" <!DOCTYPE html><title>Sign in", "<!DOCTYPE html><title>Sign in"}}) {
    *answers_.lock() = {"200 " + std::string(answer)};
    // All of these come with status 200, so the body alone has to reveal the failure.
    EXPECT_EQ(failure_of([&] { transcribe({.audio = clip_of(9000)}, settings); }),
              "voice/failed: cloud STT gave no text: " + std::string(why));
  }

  *answers_.lock() = {"404 no", "401 no"};
  const auto test = [&](const std::string& key) {
    return test_cloud_recognizer("", server_.url("/audio/transcriptions"), key, "");
  };
  // 404 counts as success, since the service was reached and didn't turn down the key; 401 does
  // not.
  EXPECT_EQ(test("k")["success"], Json(true));
  EXPECT_EQ(test("k")["message"], Json("Authentication or endpoint error (HTTP 401)"));
  // Both answers are used up by now, so a blank key has to be turned down without a request.
  EXPECT_EQ(test(" ")["success"], Json(false));
}

TEST(RecognizedText, IsWhatWasSaid) {
  // The last case guards the search for the end, which starts at the bar of "<|": in "a<|>b" one
  // bar both opens and closes the sign.
  const std::pair<const char*, const char*> cases[] = {
      {"<|zh|><|NEUTRAL|> a   b\n", "a b"}, {"1 <b> 2", "1 <b> 2"}, {"a<|b", "a"}, {"a<|>b", "ab"}};
  for (const auto& [text, clean] : cases) EXPECT_EQ(clean_recognized_text(text), clean);
}

TEST(VoiceSettings, AreReadAsPeopleWriteThem) {
  // The keys come in both spellings, "modelId" and "cloud_api_key". Blank or empty values stand
  // for the usual ones.
  const Json document = parse_json(
      R"({"app": {"aiExperience": {"voice_input": {"provider": " ", "modelId": "m",
          "cloud_api_key": ""}}}, "ai": {"proxy": {"enabled": true, "url": " http://p ",
          "username": "me", "password": " x"}}})");
  const VoiceInputConfig settings = parse_voice_settings(document);
  EXPECT_EQ(settings.provider, "local");
  EXPECT_EQ(settings.model_id, "m");
  EXPECT_EQ(settings.cloud_base_url, VoiceInputConfig().cloud_base_url);
  const auto proxy = proxy_settings(parse_proxy(document["ai"]["proxy"]));
  ASSERT_TRUE(proxy);
  EXPECT_EQ(proxy->url, "http://p");
  // The blank belongs to the password, which must not be trimmed, unlike the address above.
  EXPECT_EQ(proxy->user + proxy->password, "me x");
}

}  // namespace
}  // namespace brask
