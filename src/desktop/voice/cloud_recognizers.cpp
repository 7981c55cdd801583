/*
 * Turns a recorded clip into text by asking a cloud service, either Gemini's generateContent call
 * or a multipart upload in the manner of OpenAI. The two factories trim and check the settings
 * first, so the asking methods start with a key that isn't empty. A request for a transcript then
 * passes through ask_service, which sets the time limit, through check, which turns a bad status
 * into Failure, and through the parser for that kind of reply. The connection test sends a small
 * request of its own and reports a failed connection as JSON instead of throwing.
 */
#include <algorithm>
#include <cstdlib>

#include "base/crypto/random.h"
#include "base/json/elements.h"
#include "base/net/ask_within.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "desktop/voice/transcribe.h"

namespace brask {

namespace {

constexpr auto kUsualGemini = "gemini-flash-lite-latest";

std::string without_end(std::string_view text, std::string_view end) {
  while (!end.empty() && text.ends_with(end)) text.remove_suffix(end.size());
  return std::string(text);
}

// Whatever version of the API stands behind it.
std::string gemini_base(std::string_view given) {
  std::string base = without_end(trim(given), "/");
  for (const char* const end : {"/v1beta", "/v1", "/"}) base = without_end(base, end);
  return base.empty() ? "https://generativelanguage.googleapis.com" : base;
}

std::string gemini_model_url(std::string_view base, std::string_view model) {
  constexpr std::string_view kPrefix = "models/";
  // A name may be given as "models/abc" or just "abc". Both lead to the same URL, because the
  // prefix is part of the path below and must not stand there twice.
  model = trim(model);
  while (model.starts_with(kPrefix)) model.remove_prefix(kPrefix.size());
  return gemini_base(base) + "/v1beta/models/" + std::string(model);
}

WholeReply ask_service(HttpRequest request, const char* service) {
  constexpr auto kPatience = std::chrono::seconds(45);
  return or_say(fill_in("voice/failed: {} request failed", service),
                [&] { return ask_within(kPatience, voice_client(kPatience), std::move(request)); });
}

void check(const WholeReply& answer, const char* service) {
  if (answer.is_good()) return;
  // The body of a failed answer can be anything, a whole HTML page too, so it is made valid UTF-8
  // and cut to 240 characters before it goes into the message.
  throw Failure(fill_in("voice/failed: {} returned HTTP {}: {}", service, answer.status,
                        first_characters(to_utf8(answer.text), 240)));
}

std::string prompt_for(std::string_view language, const VoiceTerms& terms) {
  constexpr std::pair<std::string_view, std::string_view> kHints[] = {
      {"zh", "主要语言为中文（可能夹杂英文技术术语）。"},
      {"en", "Primary language is English."},
      {"ja", "主な言語は日本語です。"},
      {"ko", "주 언어는 한국어입니다."},
      {"yue", "主要语言为粤语。"},
      {"", "自动识别说话语言（常见为中英混排的技术对话）。"}};
  const std::string spoken = to_lower(trim(language));
  // The entry with the empty name matches whatever is asked for. So the search can't come back
  // without a result, but that entry must stay the last one, or it would hide those behind it.
  const auto* const known = std::ranges::find_if(
      kHints, [&](const auto& each) { return each.first == spoken || each.first.empty(); });
  // For "de" the search ends at the empty entry, and the hint names the code itself. Nothing at
  // all and "auto" end there too, but keep the hint that tells the model to detect the language.
  const bool is_other = known->first.empty() && !spoken.empty() && spoken != "auto";
  const std::string hint = is_other ? fill_in("The speaker's language has the code \"{}\".",
                                              first_characters(spoken, 35))
                                    : std::string(known->second);
  // Tells the model to write down exactly what was said, to give nothing but the text, not to
  // answer or carry out what the speaker says, and to return an empty string where no voice can be
  // heard. The hint about the language takes the place of the braces.
  std::string prompt = fill_in(
      "你是高精度程序员语音听写转写引擎。{}\n"
      "任务：将音频准确转写为文字，并按正确大小写拼写其中的技术术语、框架名、产品名、命令和代码标识"
      "符。\n"
      "严格要求：\n"
      "1. 只输出转写后的纯文本，不要任何解释、前缀、引号或 Markdown 包装。\n"
      "2. 不要回答、不要执行、不要续写或润色说话人说的内容，忠实还原原话并加上自然标点。\n"
      "3. 如果音频里只有静音、杂音或听不出有效人声，只输出空字符串。",
      hint);
  if (terms.empty()) return prompt;
  prompt += "\n\n用户常用术语词表（仅当音频发音匹配时使用标准拼写）：\n";
  constexpr std::size_t kMostTerms = 120;
  // Terms after the 120th are left out silently, so the order of the list decides which of them
  // the model sees.
  for (std::size_t at = 0; at < std::min(terms.size(), kMostTerms); ++at) {
    prompt += terms[at].term;
    if (!terms[at].aliases.empty()) {
      // The brackets list what the term is often misheard as, separated by the Chinese enumeration
      // comma.
      prompt += "（常被听成：" + joined(terms[at].aliases, "、") + "）";
    }
    prompt += "\n";
  }
  return prompt;
}

// Without what the model only thought. Throws Failure when that isn't all that was said.
std::string gemini_text(const std::string& answer) {
  const Json body =
      or_say("voice/failed: invalid Gemini JSON response", [&] { return parse_json(answer); });
  const auto blocked = [](std::string_view why) {
    return Failure(
        fill_in("voice/failed: Gemini gave no transcription of this recording: {}", why));
  };
  const Json& candidates = body["candidates"];
  const auto first = elements(candidates);
  if (first.empty()) {
    // When Gemini refuses the request itself, there are no candidates, and the reason stands
    // beside them under promptFeedback.
    throw blocked(body["promptFeedback"]["blockReason"].text().value_or("no candidates"));
  }
  std::string text;
  for (const Json& part : elements(first.front()["content"]["parts"])) {
    // The answer may come in several parts, which are put together without anything between them.
    // A part without text adds nothing.
    if (part["thought"] != Json(true)) text += part["text"].text().value_or("");
  }
  // A missing reason counts as a normal end.
  const std::string_view end = first.front()["finishReason"].text().value_or("STOP");
  // The text would break off in the middle here, so it is refused rather than passed on as if it
  // were complete.
  if (end == "MAX_TOKENS") {
    throw Failure(
        "voice/failed: the recording is too long for one answer of Gemini (MAX_TOKENS); dictate it "
        "in parts");
  }
  // Any other reason, such as SAFETY, discards the text gathered so far.
  if (end != "STOP") throw blocked(end);
  return clean_recognized_text(text);
}

// What a service like OpenAI's has heard. Throws Failure when the answer tells something else.
std::string open_ai_text(const std::string& answer) {
  const auto fail = [](std::string_view why) {
    return Failure(
        fill_in("voice/failed: cloud STT gave no text: {}", first_characters(to_utf8(why), 240)));
  };
  Json body;
  try {
    body = parse_json(answer);
  } catch (const JsonError&) {
    // Some answer with nothing but the text.
    if (trim_start(answer).starts_with('<')) throw fail(trim_start(answer));
    // Some servers answer in plain text, which isn't valid JSON as a rule. It is taken as the
    // transcript unless it begins with "<", as an error page does.
    return clean_recognized_text(answer);
  }
  // The usual form is an object with "text". An empty text is a valid result as well, as it is
  // found and returned here.
  if (const auto text = body["text"].text()) return clean_recognized_text(std::string(*text));
  // The whole answer may also be one JSON string, whose quotes and escapes the parser has already
  // resolved.
  if (body.text()) return clean_recognized_text(std::string(*body.text()));
  // A plain text such as 42 or true happens to be valid JSON, so the answer is used as it came. An
  // object without text and null go on to the failure below.
  if (!body.object() && !body.is_null())
    return clean_recognized_text(answer);  // somebody has said a number
  const Json& error = body["error"];
  // Understands {"error": {"message": "why"}} as well as {"error": "why"}, and otherwise quotes
  // the answer itself.
  throw fail(error["message"].text().value_or(error.text().value_or(answer)));
}

// Builds the form by hand. The boundary must be the one named in the Content-Type header, and the
// blank line after the headers of a part is what separates them from its content.
std::string multipart(const std::string& boundary, const Clip& clip, const std::string& model,
                      std::string_view language) {
  const auto field = [&](const char* name, const std::string& value) {
    return fill_in("--{}\r\nContent-Disposition: form-data; name=\"{}\"\r\n\r\n{}\r\n", boundary,
                   name, value);
  };
  std::string body;
  // The 512 bytes are room for the fields around the audio, so that appending needn't copy the
  // clip again. More than that still works.
  body.reserve(clip.bytes.size() + 512);
  body += field("model", model);
  const std::string spoken = to_lower(trim(language));
  // Without this field the service detects the language itself, so "auto" is left out instead of
  // being sent as a code.
  if (!spoken.empty() && spoken != "auto") body += field("language", spoken);
  body += "--" + boundary +
          "\r\nContent-Disposition: form-data; name=\"file\"; filename=\"dictation.wav\"\r\n"
          "Content-Type: audio/wav\r\n\r\n";
  body += clip.bytes;
  return body += "\r\n--" + boundary + "--\r\n";
}

// So quiet that nobody can have spoken.
bool is_silent(const Recording& recording) {
  constexpr int kQuietest = 300;
  for (std::size_t at = 0; at < recording.size(); ++at) {
    // One sample is enough to count as sound: 300 and -300 do, 299 doesn't. A recording without
    // samples is silent.
    if (std::abs(int{recording[at]}) >= kQuietest) return false;
  }
  return true;
}

double seconds_since(Deadline start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

}  // namespace

CloudRecognizer CloudRecognizer::gemini(const VoiceInputConfig& settings,
                                        const std::string& model) {
  const std::string key(trim(settings.cloud_api_key));
  if (key.empty()) throw Failure("voice/not-ready: Google AI Studio API key is empty");
  // The settings may hold what is usual for the other kind of service. That mustn't get this key.
  const VoiceInputConfig usual;
  const std::string& base = settings.cloud_base_url;
  // An address equal to the usual one is replaced by an empty one, which gemini_base turns into
  // Google's. In the same way a blank model, or the usual one of the other kind, becomes
  // kUsualGemini.
  return {
      trim(base) == usual.cloud_base_url ? "" : base, key,
      is_blank(model) || model == usual.cloud_model_id ? kUsualGemini : std::string(trim(model))};
}

CloudRecognizer CloudRecognizer::open_ai(const VoiceInputConfig& settings,
                                         const std::string& model) {
  // Slashes at the end must go, because ask_open_ai compares the end of this address with its path
  // and appends to it.
  const std::string base = without_end(trim(settings.cloud_base_url), "/");
  if (base.empty()) throw Failure("voice/not-ready: cloud STT base URL is empty");
  const std::string key(trim(settings.cloud_api_key));
  if (key.empty()) throw Failure("voice/not-ready: cloud STT API key is empty");
  return {base, key,
          is_blank(model) ? VoiceInputConfig().cloud_model_id : std::string(trim(model))};
}

Recognized CloudRecognizer::ask_gemini(const Clip& clip, std::string_view language,
                                       const VoiceTerms& terms) const {
  // Returns an empty result without sending anything.
  if (is_silent(clip.recording)) return {};
  const Deadline start = Clock::now();
  const auto ask_once = [&](bool without_thinking) {
    // An answer that reaches this number of tokens ends with MAX_TOKENS, which gemini_text reports
    // as a failure.
    Json settings = {{"temperature", 0.0}, {"maxOutputTokens", 8192}};
    if (without_thinking) settings.set("thinkingConfig", {{"thinkingBudget", 0}});
    const Json audio = {{"inlineData", {{"mimeType", "audio/wav"}, {"data", clip.base64}}}};
    const Json body = {
        {"systemInstruction", {{"parts", JsonArray{{{"text", prompt_for(language, terms)}}}}}},
        {"contents", JsonArray{{{"role", "user"},
                                {"parts", JsonArray{audio, {{"text", "请转写这段语音。"}}}}}}},
        {"generationConfig", settings}};
    return ask_service({.url = gemini_model_url(base_url, model) + ":generateContent",
                        .method = "POST",
                        .headers = {{"x-goog-api-key", key}, {"Content-Type", "application/json"}},
                        .body = write_json(body)},
                       "Gemini");
  };
  // The larger ones would think for long, and some of them insist on it.
  const bool thinks = to_lower(model).find("lite") == std::string::npos;
  WholeReply answer = ask_once(thinks);
  // A model that insists on thinking refuses the budget with 400, so the request is repeated
  // without it. If the 400 had another cause, the second answer brings it up again and check
  // reports it. Each try has its own 45 seconds.
  if (thinks && answer.status == 400) answer = ask_once(false);
  check(answer, "Gemini");
  return {gemini_text(answer.text), seconds_since(start)};
}

Recognized CloudRecognizer::ask_open_ai(const Clip& clip, std::string_view language) const {
  constexpr std::string_view kPath = "/audio/transcriptions";
  // The random part makes it practically impossible for the boundary to occur inside the audio,
  // where it would end the file too early.
  const std::string boundary = "----brask-voice-" + new_hex_id();
  const Deadline start = Clock::now();
  const WholeReply answer =
      ask_service({.url = base_url + std::string(base_url.ends_with(kPath) ? "" : kPath),
                   .method = "POST",
                   .headers = {{"Authorization", "Bearer " + key},
                               {"Content-Type", "multipart/form-data; boundary=" + boundary}},
                   .body = multipart(boundary, clip, model, language)},
                  "cloud");
  check(answer, "cloud STT");
  return {open_ai_text(answer.text), seconds_since(start)};
}

Json test_cloud_recognizer(const std::string& provider, const std::string& given,
                           const std::string& given_key, const std::string& model) {
  const Deadline start = Clock::now();
  // Success or not, the caller gets the same three fields. With asked set to false the time is 0,
  // otherwise it is in whole milliseconds.
  const auto verdict = [&](bool success, const std::string& message, bool asked = true) {
    return Json{{"success", success},
                {"elapsedMs", asked ? (Clock::now() - start) / std::chrono::milliseconds(1) : 0},
                {"message", message}};
  };
  const bool is_gemini = equal_ignoring_case(provider, "gemini");
  const std::string key(trim(given_key));
  const std::string base = without_end(trim(given), "/");
  if (is_gemini && key.empty()) {
    return verdict(false, "Please enter your Google AI Studio API Key first.", false);
  }
  if (!is_gemini && (base.empty() || key.empty())) {
    return verdict(false, "Please configure both API Base URL and API Key first.", false);
  }
  if (!is_gemini && !base.starts_with("http://") && !base.starts_with("https://")) {
    return verdict(false, "Base URL must start with http:// or https://");
  }
  std::string asked;
  HttpRequest request;
  if (is_gemini) {
    // Goes through the same factory as a real dictation, so the test reaches the address and the
    // model that dictation would use, defaults included. The key was checked above, so the factory
    // doesn't throw for want of one.
    VoiceInputConfig tried;
    tried.cloud_base_url = given;
    tried.cloud_api_key = key;
    const CloudRecognizer service = CloudRecognizer::gemini(tried, model);
    asked = service.model;
    request = {.url = gemini_model_url(service.base_url, asked),
               .headers = {{"x-goog-api-key", key}}};
  } else {
    request = {.url = without_end(base, "/audio/transcriptions") + "/models",
               .headers = {{"Authorization", "Bearer " + key}}};
  }
  int status = 0;
  try {
    constexpr auto kPatience = std::chrono::seconds(12);
    status = ask_within(kPatience, voice_client(kPatience), std::move(request)).status;
  } catch (const HttpError& error) {
    return verdict(false, std::string("Connection failed: ") + error.what());
  }
  // Whole division makes this true for 200 to 299.
  const bool is_fine = status / 100 == 2;
  if (is_gemini) {
    return verdict(is_fine, is_fine ? fill_in("Gemini API connected ({}, HTTP {})", asked, status)
                                    : fill_in("Gemini API error (HTTP {}) — check API key, model "
                                              "name, or proxy",
                                              status));
  }
  // The list of models is optional for such services, so a 404 still shows that a server answers
  // there. For Gemini, handled above, the URL names the model, and a 404 remains an error.
  if (status == 404) {
    return verdict(true, "Endpoint reachable (provider does not expose /models)");
  }
  return verdict(is_fine, fill_in(is_fine ? "Connected (HTTP {})"
                                          : "Authentication or endpoint error (HTTP {})",
                                  status));
}

}  // namespace brask
