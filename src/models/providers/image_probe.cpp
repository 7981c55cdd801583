/*
 * Tries out an image service by having it make one picture. The request is read into a
 * configuration, checked, and sent as a POST in the form of the service's dialect; the answer is
 * searched for an image, which is downloaded or decoded and then recognized by its first bytes.
 * Each step reports a fault by throwing ImageFailure, whose kind and text test_image_service puts
 * into the result. One time limit covers all of it, the download included.
 */
#include "models/providers/image_probe.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/net/http_client.h"
#include "base/net/http_headers.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/image_header.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "models/providers/probe_proxy.h"
#include "settings/config/global_config.h"

namespace brask {

template struct RecordCode<ImageServiceConfig>;

namespace {

constexpr std::size_t kLargestImage = 16 << 20;
// Base64 turns 3 bytes into 4 characters, rounded up to whole groups: 16777216 bytes need 5592406
// groups, or 22369624 characters.
constexpr std::size_t kLongestBase64 = (kLargestImage + 2) / 3 * 4;
// Leaves 1 MiB for the JSON around the image data.
constexpr std::size_t kLargestAnswer = kLongestBase64 + (1 << 20);

constexpr std::string_view kUsualPrompt =
    "A cute minimalist mascot icon with a rounded-rectangle body, two small friendly oval eyes, "
    "and a short top antenna ending in a round joystick knob. Use a playful, harmonious color "
    "palette selected randomly for each generation, with no fixed colors. Centered composition, "
    "clean uncluttered background, polished product illustration.";

struct ImageFailure : Failure {
  // "config", "auth", "timeout", "transport", "rate_limited", "invalid_request",
  // "content_filtered", "provider" or "empty_result"
  ImageFailure(std::string kind, const std::string& text) : Failure(text), kind(std::move(kind)) {}
  // Goes into "error_kind" of the result as it is.
  const std::string kind;
};

ImageServiceConfig service_in(const Json& request) {
  static constexpr std::pair<std::string_view, std::string_view> kAliases[] = {
      {"baseUrl", "base_url"},
      {"endpoint", "base_url"},
      {"requestUrl", "request_url"},
      {"apiKey", "api_key"},
      {"modelName", "model_name"},
      {"model", "model_name"},
      {"customHeaders", "custom_headers"},
      {"customHeadersMode", "custom_headers_mode"},
      {"skipSslVerify", "skip_ssl_verify"}};
  // The configuration may stand under "service" or be the request itself.
  Json written = request.find("service") ? request["service"] : request;
  if (JsonObject* members = written.object()) {
    // A member under its proper name wins over its aliases, and among aliases the earlier one in
    // the table wins: with both "baseUrl" and "endpoint" the first becomes base_url. The losing
    // alias is erased all the same, so none is left when the record is read.
    for (const auto& [alias, name] : kAliases) {
      const Json* const value = std::as_const(*members).find(alias);
      if (!value) continue;
      // Copied first, because erasing the alias destroys what `value` points to.
      Json taken = *value;
      members->erase(alias);
      if (!members->find(name)) members->set(name, std::move(taken));
    }
  }
  try {
    return from_json<ImageServiceConfig>(written);
  } catch (const JsonError&) {
    throw ImageFailure("config", "Invalid image service configuration");
  }
}

std::string address_of(const ImageServiceConfig& service) {
  // A filled request_url is the whole address, so no path is added to it.
  if (service.request_url && !is_blank(*service.request_url)) {
    return std::string(trim(*service.request_url));
  }
  const std::string url(without_slashes_at_end(trim(service.base_url)));
  const char* const path = service.dialect == ImageDialect::openai_images
                               ? "/images/generations"
                               : "/services/aigc/multimodal-generation/generation";
  return url.ends_with(path) ? url : url + path;
}

// Without a login in it, which belongs into a header.
bool is_web_address(const std::string& url) {
  const auto parts = split_url(trim(url));
  const std::size_t host = url.find("://");
  return parts && (parts->scheme == "http" || parts->scheme == "https") && host != url.npos &&
         url.substr(host + 3, url.find_first_of("/?#", host + 3) - host - 3).find('@') == url.npos;
}

// An address without a scheme is one of HTTP.
bool is_proxy_address(std::string_view text) {
  constexpr std::array kSchemes = {"http", "https", "socks4", "socks4a", "socks5", "socks5h"};
  const std::string url(trim(text));
  const auto parts = split_url(url.find("://") == url.npos ? "http://" + url : url);
  return parts && std::ranges::find(kSchemes, parts->scheme) != kSchemes.end();
}

ParsedProxy proxy_for(const std::string& url, const Json& settings) {
  constexpr const char* kFault = "Invalid HTTP proxy configuration";
  ParsedProxy proxy;
  try {
    proxy = probe_proxy(settings, kFault);
  } catch (const Failure& failure) {
    // Turned into an ImageFailure, since test_image_service doesn't catch a plain Failure.
    throw ImageFailure("config", failure.what());
  }
  const std::string address = proxy.url.value_or("");
  // A malformed proxy address is no obstacle for a service on this machine.
  if (!is_blank(address) && !is_loopback_url(url) && !is_proxy_address(address)) {
    throw ImageFailure("config", kFault);
  }
  return proxy;
}

// Says which of the user's settings is at fault.
HttpHeaders headers_of(const ImageServiceConfig& service) {
  const auto check = [](const std::string& name, const std::string& value, const char* fault) {
    if (!is_header({name, value})) throw ImageFailure("config", fault);
  };
  const auto custom = service.custom_headers.value_or(std::map<std::string, std::string>());
  HttpHeaders headers;
  // The mode "replace" leaves out the usual headers, but just when there are custom ones to take
  // their place.
  if (custom.empty() || service.custom_headers_mode != "replace") {
    headers.emplace_back("Content-Type", "application/json");
    const std::string key(trim(service.api_key));
    check("Authorization", key, "Invalid image service credential header");
    // A blank key sends no Authorization header at all, for services that need none.
    if (!key.empty()) headers.emplace_back("Authorization", "Bearer " + key);
  }
  for (const auto& [written, value] : custom) {
    const std::string name(trim(written));
    // Checked with an empty value first, so that a fault found here is one of the name and the
    // next check can blame the value.
    check(name, "", "Invalid custom header name");
    check(name, value, "Invalid custom header value");
    // A custom header replaces an earlier one of the same name, whatever the case of its letters:
    // "authorization" removes the "Authorization" made from the key. Otherwise both would be sent.
    std::erase_if(headers, [&](const auto& it) { return equal_ignoring_case(it.first, name); });
    headers.emplace_back(name, value);
  }
  return headers;
}

// OpenAI Images takes the options, the model and the prompt side by side in one object. The other
// dialect wants the prompt inside a message and the options under "parameters".
Json body_for(const ImageServiceConfig& service, std::string_view prompt) {
  const bool openai = service.dialect == ImageDialect::openai_images;
  const ImageGenerationParams& wanted = service.params;
  JsonObject options = {{"n", 1}};
  // Options that the user hasn't set are left out, so the service applies its own defaults.
  const auto add = [&](const char* name, const auto& value) {
    if (value) options.set(name, *value);
  };
  if (wanted.size) {
    std::string size;
    for (const char32_t letter : characters_of(trim(*wanted.size))) {
      // People write the sign between width and height in several ways. "1024×768" is sent as
      // "1024x768" to OpenAI Images and as "1024*768" to the other dialect.
      const bool by = letter == U'x' || letter == U'X' || letter == U'×' || letter == U'*';
      append_utf8(size, by ? (openai ? U'x' : U'*') : letter);
    }
    options.set("size", size);
  }
  const std::string_view model = trim(service.model_name);
  if (openai) {
    add("quality", wanted.quality);
    add("background", wanted.background);
    add("output_format", wanted.output_format);
    options.set("model", model);
    options.set("prompt", prompt);
    return options;
  }
  add("negative_prompt", wanted.negative_prompt);
  add("prompt_extend", wanted.prompt_extend);
  add("watermark", wanted.watermark);
  add("seed", wanted.seed);
  const Json message = {{"role", "user"}, {"content", JsonArray{{{"text", prompt}}}}};
  return {{"model", model},
          {"input", {{"messages", JsonArray{message}}}},
          {"parameters", std::move(options)}};
}

// The particular codes have to come before the last line, which takes the remaining 4xx for a bad
// request. Anything else that is no success, such as 500 or an unfollowed 302, is put down to the
// provider.
std::string kind_of_status(int status) {
  if (status == 401 || status == 403 || status == 407) return "auth";
  if (status == 408 || status == 504) return "timeout";
  if (status == 429) return "rate_limited";
  return status / 100 == 4 ? "invalid_request" : "provider";
}

std::string read(const HttpReply& reply, std::size_t limit) {
  try {
    const int status = wait_for(reply.head()).status;
    if (status / 100 != 2) {
      // Decided by the status alone, before the body is read. This is no HttpError, so the handler
      // below lets it through with its kind.
      throw ImageFailure(kind_of_status(status),
                         "Image service returned HTTP " + std::to_string(status));
    }
    return reply.read_all(limit);
  } catch (const HttpError& error) {
    using enum HttpError::Kind;
    if (error.kind == too_large) {
      throw ImageFailure("provider", "Image service response exceeds the size limit");
    }
    if (error.kind == timeout) throw ImageFailure("timeout", "Image request timed out");
    // The request itself could not be made, which points to the settings and not to the network.
    if (error.kind == invalid_request) throw ImageFailure("config", error.what());
    throw ImageFailure("transport", "Image service HTTP transfer failed");
  }
}

// Throws when the answer tells of a fault, whatever its status was.
void check_for_fault(const Json& answer) {
  static const std::map<std::string_view, const char*> kKinds = {
      {"InvalidApiKey", "auth"},
      {"invalid_token", "auth"},
      {"invalid_api_key", "auth"},
      {"InvalidAuthentication", "auth"},
      {"Throttling", "rate_limited"},
      {"insufficient_quota", "rate_limited"},
      {"rate_limit_exceeded", "rate_limited"},
      {"content_filter", "content_filtered"},
      {"DataInspectionFailed", "content_filtered"},
      {"content_policy_violation", "content_filtered"}};
  const auto fail = [](const char* kind) {
    throw ImageFailure(kind, "Image provider reported a generation error");
  };
  // The first place that holds a code as text decides. A good code, the empty one included, ends
  // the search; another one throws: "Throttling" gives "rate_limited", and a code that isn't in
  // the table gives "provider".
  for (const Json* code : {&answer["error"]["code"], &answer["code"], &answer["output"]["code"]}) {
    const auto text = code->text();
    if (!text) continue;
    constexpr std::array kGood = {"", "0", "OK", "200", "Success"};
    if (std::ranges::find(kGood, *text) != kGood.end()) break;
    const auto known = kKinds.find(*text);
    fail(known == kKinds.end() ? "provider" : known->second);
  }
  const auto task = answer["output"]["task_status"].text().value_or("");
  // Catches faults without a telling code: an "error" member of whatever form, or a task that
  // ended without a picture.
  if (!answer["error"].is_null() || task == "FAILED" || task == "CANCELED" || task == "UNKNOWN") {
    fail("provider");
  }
}

// The first image in the answer: a URL, or its data.
struct ImageSource {
  std::optional<std::string> url;
  // Used when there is no URL.
  std::string base64;
};
std::optional<ImageSource> source_in(const Json& item) {
  // Data in the answer is preferred to a URL, as it saves a second request.
  if (auto data = filled_deciding_text(item, {"b64_json", "base64"})) {
    return ImageSource{{}, *std::move(data)};
  }
  auto url = filled_deciding_text(item, {"image", "url", "image_url"});
  if (!url) return std::nullopt;
  if (!url->starts_with("data:")) return ImageSource{std::move(url), {}};
  // A data URL carries the image itself: "data:image/png;base64,AAAA" gives "AAAA", 8 being the
  // length of the marker. Without the marker the data stays empty.
  const std::size_t data = url->find(";base64,");
  return ImageSource{{}, data == url->npos ? "" : url->substr(data + 8)};
}

// Tells an answer of the wrong shape, which is "provider", from one of the right shape without an
// image, which is "empty_result".
ImageSource find_image(const Json& answer, ImageDialect dialect) {
  check_for_fault(answer);
  // May hold null pointers where the answer has no array; the loop at the end skips them.
  std::vector<const JsonArray*> places;
  if (dialect == ImageDialect::openai_images) {
    places = {answer["data"].array()};
    if (!places[0]) throw ImageFailure("provider", "Missing OpenAI Images data array");
  } else {
    const Json& output = answer["output"];
    const JsonArray* const choices = output["choices"].array();
    const JsonArray* const results = output["results"].array();
    if (!choices && !results) throw ImageFailure("provider", "Missing DashScope image results");
    if (choices) {
      for (const Json& choice : *choices) {
        places.push_back(choice["message"]["content"].array());
      }
    }
    // Added last, so an image among the choices is found before one among the results.
    places.push_back(results);
  }
  for (const JsonArray* items : places) {
    if (!items) continue;
    for (const Json& item : *items) {
      if (auto source = source_in(item)) return *std::move(source);
    }
  }
  throw ImageFailure("empty_result", "Image provider returned no image");
}

// Compares scheme, host and port. An address that can't be split equals none, not even itself.
bool is_same_server(const std::string& one, const std::string& other) {
  const auto a = split_url(one);
  const auto b = split_url(other);
  return a && b && a->scheme == b->scheme && a->host == b->host && a->port == b->port;
}

struct Image {
  std::string mime;
  std::string base64;
};

Image generate(const Json& request, const Json& settings) {
  const ImageServiceConfig service = service_in(request);
  // Refused before anything is sent: what follows can log in with an API key or custom headers
  // alone.
  if (!service.auth.as<ApiKeyAuth>() || service.dialect == ImageDialect::chatgpt_codex) {
    throw ImageFailure("auth", "Subscription image generation is not supported by this daemon");
  }
  if (is_blank(service.model_name)) {
    throw ImageFailure("config", "Image generation model_name is required");
  }
  const std::string url = address_of(service);
  if (!is_web_address(url)) {
    throw ImageFailure("config", "Expected an absolute HTTP(S) image service URL");
  }
  const ParsedProxy proxy = proxy_for(url, settings);
  // Without a proxy of its own it uses none at all.
  const auto client = [&](bool check_certificates) {
    return HttpClient({.check_certificates = check_certificates,
                       .proxy = proxy_settings(proxy).value_or(HttpSettings::Proxy{})});
  };

  // Taken from the request itself, even when the configuration stands under "service".
  const Json& own_prompt = request["prompt"];
  const std::string prompt = trimmed_text(own_prompt).value_or(std::string(kUsualPrompt));
  const std::string text = read(client(!service.skip_ssl_verify)
                                    .send({.url = url,
                                           .method = "POST",
                                           .headers = headers_of(service),
                                           .body = write_json(body_for(service, prompt))}),
                                kLargestAnswer);
  Json answer;
  try {
    answer = parse_json(text);
  } catch (const JsonError&) {
    throw ImageFailure("provider", "Image service returned invalid JSON");
  }
  const ImageSource source = find_image(answer, service.dialect);
  std::optional<std::string> bytes;
  if (source.url) {
    if (!is_web_address(*source.url)) {
      throw ImageFailure("provider", "Invalid image download URL");
    }
    // The user's waiver of certificate checks is meant for the service. An image on another
    // server, or on another port of the same one, is fetched with checks.
    const bool unchecked = service.skip_ssl_verify && is_same_server(url, *source.url);
    // Sent without the service's headers, so the key doesn't reach the server that holds the
    // image.
    bytes = read(client(!unchecked).send({.url = *source.url}), kLargestImage);
  } else {
    // Checked before decoding, so that oversized data takes no further memory.
    if (source.base64.size() > kLongestBase64) {
      throw ImageFailure("provider", "Encoded image exceeds the size limit");
    }
    bytes = from_base64(source.base64);
    if (!bytes) throw ImageFailure("provider", "Image payload is not valid base64");
    // Still needed after the first check: 5592406 full groups decode to 16777218 bytes, 2 more
    // than allowed.
    if (bytes->size() > kLargestImage) {
      throw ImageFailure("provider", "Decoded image exceeds the size limit");
    }
  }
  // The type comes from the bytes, not from what the service or a data URL says it is.
  const auto header = read_image_header(*bytes);
  if (!header) throw ImageFailure("provider", "Unrecognized image signature");
  return {"image/" + std::string(header->format), to_base64(*bytes)};
}

}  // namespace

Json test_image_service(const Json& request, const Json& settings) {
  constexpr auto kLimit = std::chrono::seconds(180);
  const Deadline start = Clock::now();
  // Begins as a success with all members present, so callers find the same keys whichever way it
  // ends.
  Json result = {{"success", true},
                 {"error_kind", nullptr},
                 {"message", nullptr},
                 {"mime", nullptr},
                 {"image_base64", nullptr}};
  try {
    const auto image = within(kLimit, [&] { return generate(request, settings); });
    // An empty result of `within` means that the 180 seconds ran out.
    if (!image) throw ImageFailure("timeout", "Image generation timed out");
    result.set("mime", image->mime);
    result.set("image_base64", image->base64);
  } catch (const ImageFailure& failure) {
    // The image members are still null here, as they are set after the last step that throws
    // ImageFailure.
    result.set("success", false);
    result.set("error_kind", failure.kind);
    result.set("message", failure.what());
  }
  // Measured after failures, too, so a timeout shows how long it took.
  const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
  result.set("elapsed_ms", elapsed.count());
  return result;
}

}  // namespace brask
