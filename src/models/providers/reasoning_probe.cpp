/*
 * Finds out which reasoning efforts a model accepts, whether it reasons unasked and how that is
 * turned off. probe_reasoning goes from cheap sources to costly ones and returns at the first that
 * answers: the request's own fields, the saved model, the service's model list, then short live
 * chat requests. Catalogue presets step in when there is no address, the provider is of another
 * kind or the live requests were refused. LiveProbe sends variants of one small request in
 * parallel, and probe_live and read_efforts tell the outcomes apart by position alone. Refusals
 * count as evidence too, since efforts_in_error reads effort names out of their text.
 */
#include "models/providers/reasoning_probe.h"

#include <algorithm>

#include "base/async/task.h"
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/json/record_code.h"
#include "base/net/http_status.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/utf8.h"
#include "models/custom_headers.h"
#include "models/providers/mask_secrets.h"
#include "models/providers/model_listing.h"
#include "models/providers/probe_proxy.h"
#include "models/reasoning/reasoning_projection.h"
#include "models/wire/endpoint.h"

namespace brask {

template struct RecordCode<ModelReasoningProbeResult>;

namespace {

// The order matters: probe_live sends one request for each entry in this order after a plain one,
// and takes outcomes[1] for "none", so "none" has to stay first. efforts_in_error also uses the
// list as its vocabulary; a word that isn't here is ignored in a refusal.
constexpr std::array kEfforts = {"none", "minimal", "low", "medium", "high", "xhigh", "max"};

// What is written down about the model. Nothing when no efforts are.
std::optional<ModelReasoningProbeResult> written_down(const std::string& model,
                                                      const Json& description) {
  // A member at the top level wins over the same one inside "reasoning"; the nested one is read
  // only when the first is null.
  const auto find = [&](MemberNames names) -> const Json& {
    const Json& own = first_member(description, names);
    return own.is_null() ? first_member(description["reasoning"], names) : own;
  };
  const JsonArray* const efforts =
      find({"supported_reasoning_efforts", "supportedReasoningEfforts"}).array();
  // An empty array still counts as written down: it gives a result without efforts, and
  // probe_reasoning then sends nothing.
  if (!efforts) return std::nullopt;
  ModelReasoningProbeResult result = {.model_id = model, .detected_via = "model_metadata"};
  for (const Json& effort : *efforts) {
    // One entry that isn't text discards the whole description, so that a half-read list isn't
    // taken for the full one.
    if (!effort.text()) return std::nullopt;
    result.supported_reasoning_efforts.emplace_back(*effort.text());
  }
  if (const auto way = find({"reasoning_off_strategy", "reasoningOffStrategy"}).text()) {
    result.reasoning_off_strategy = *way;
  }
  result.default_thinking_enabled =
      find({"default_thinking_enabled", "defaultThinkingEnabled"}).boolean();
  return result;
}

// The saved model with that id, else with that name.
const Json& saved_model(const std::string& model, const Json& settings) {
  // Static because the function returns a reference, which has to outlive the call.
  static const Json kNone;
  const JsonArray* const models = settings["ai"]["models"].array();
  if (!models) return kNone;
  const auto find = [&](MemberNames names) {
    return std::ranges::find_if(*models, [&](const Json& entry) {
      return std::ranges::any_of(names, [&](auto name) { return entry[name] == Json(model); });
    });
  };
  // Ids are searched through the whole list before any name, so an earlier model whose name equals
  // a later model's id doesn't win.
  auto found = find({"id"});
  if (found == models->end()) found = find({"model_name", "modelName"});
  return found == models->end() ? kNone : *found;
}

// As written. Throws Failure when they can't be headers.
const Json& headers_in(const Json& request, const Json& saved) {
  static const MemberNames kNames = {"custom_headers", "customHeaders"};
  // Having either member is enough for the request to decide. The saved headers are then left out
  // altogether, not merged in.
  const bool own = std::ranges::any_of(kNames, [&](auto name) { return request.find(name); });
  const Json& written = first_member(own ? request : saved, kNames);
  const auto is_text = [](const auto& header) { return header.value.text().has_value(); };
  // Null means no headers and passes. Anything else has to be an object whose values are all text;
  // a number as a value is refused, not converted.
  if (!written.is_null() &&
      !(written.object() && std::ranges::all_of(*written.object(), is_text))) {
    throw Failure("Invalid reasoning probe custom_headers");
  }
  return written;
}

// The sentences in the error of a service, or all of it.
std::string error_text(std::string_view body) {
  const Json reply = json_or_null(body);
  std::string text;
  const auto add = [&](std::string_view part) {
    if (!text.empty() && !part.empty()) text += ' ';
    text += part;
  };
  const Json& error = reply["error"];
  // "error" may be an object with a "message" or the text itself; both shapes are read.
  add((error.find("message") ? error["message"] : error).text().value_or(""));
  add(reply["message"].text().value_or(""));
  add(reply["detail"].text().value_or(""));
  // Here "detail" is a list of faults, each with a message and the path to the member at fault.
  // Only the text steps of the path are kept: ["body", 0, "effort"] becomes "body.effort". The
  // path is added because it may be the only place that names the member, which efforts_in_error
  // looks for.
  for (const Json& fault : elements(reply["detail"])) {
    add(fault["msg"].text().value_or(""));
    std::string place;
    for (const Json& step : elements(fault["loc"])) {
      if (step.text()) place += (place.empty() ? "" : ".") + std::string(*step.text());
    }
    add(place);
  }
  return text.empty() ? std::string(body) : text;
}

// Looks at the first choice only. Reasoning may stand in a member of its own or inside the content
// between think tags; blank text counts as none in both.
bool has_reasoning(const Json& reply) {
  const JsonArray* const choices = reply["choices"].array();
  if (!choices || choices->empty()) return false;
  const Json& message = std::as_const(choices->front())["message"];
  const auto is_filled = [&](const char* name) {
    return !is_blank(message[name].text().value_or(""));
  };
  const JsonArray* const details = message["reasoning_details"].array();
  if (is_filled("reasoning_content") || is_filled("reasoning") || (details && !details->empty())) {
    return true;
  }
  constexpr std::string_view kBegin = "<think>";
  const std::string_view content = message["content"].text().value_or("");
  const std::size_t begin = content.find(kBegin);
  if (begin == content.npos) return false;
  const std::string_view thought = content.substr(begin + kBegin.size());
  // Without a closing tag, find gives npos and substr takes the rest. That matters because
  // max_tokens can cut the reply off in mid-thought. An empty pair of tags, as in "<think>
  // </think>", is no reasoning.
  return !is_blank(thought.substr(0, thought.find("</think>")));
}

// What one request has shown.
struct Outcome {
  // Stays 0 until a reply has been read to its end, so worked() is false after a timeout or a
  // broken connection.
  int status = 0;
  bool reasoned = false;
  std::optional<std::string> error;
  // Set only for a refusal with status 400 or 422 whose text names known efforts.
  std::optional<std::vector<std::string>> allowed;

  bool worked() const { return status / 100 == 2; }
};

// Holds what the requests to one model have in common. The parallel tasks share the object through
// const methods, and the public send joins them before it returns, so it must outlive that call
// only.
class LiveProbe {
 public:
  LiveProbe(std::string url, std::string model, const ProviderAccess& access)
      : url_(std::move(url)),
        model_(std::move(model)),
        client_({.check_certificates = !access.skip_ssl_verify,
                 .proxy = proxy_settings(access.proxy)}) {
    headers_.emplace_back("Content-Type", "application/json");
    const std::string key = access.api_key.value_or("");
    // A blank key sends no Authorization header at all, which suits services that need none.
    if (!is_blank(key)) {
      headers_.emplace_back("Authorization", "Bearer " + std::string(trim(key)));
    }
    // Custom headers come last, so that they are applied on top of the two above.
    for (const auto& [name, value] : access.custom_headers) set_header(headers_, name, value);
  }

  // Sends a request for each of these members, all at the same time.
  std::vector<Outcome> send(const std::vector<JsonObject>& additions) const {
    std::vector<Task<Outcome>> requests;
    for (const JsonObject& addition : additions) {
      Json body = {{"model", model_},
                   {"messages", JsonArray{{{"role", "user"}, {"content", "1+1=?"}}}},
                   {"max_tokens", 16},
                   {"stream", false}};
      for (const auto& [name, value] : addition) body.set(name, value);
      requests.push_back(spawn([this, body = write_json(body)] { return send(body); }));
    }
    std::vector<Outcome> outcomes;
    // Joined in the order of starting, not of finishing: outcomes[i] belongs to additions[i], and
    // the callers index by that.
    for (auto& request : requests) outcomes.push_back(request.join());
    return outcomes;
  }

 private:
  Outcome send(const std::string& body) const {
    constexpr auto kLimit = std::chrono::seconds(10);
    constexpr std::size_t kLargestReply = 1 << 20;
    constexpr std::size_t kMostCharacters = 320;
    Outcome outcome;
    std::string text;
    try {
      // The ten seconds cover sending, waiting for the head and reading the body together, not
      // each of them.
      const bool answered = within(kLimit, [&] {
        const HttpReply reply =
            client_.send({.url = url_, .method = "POST", .headers = headers_, .body = body});
        const int status = wait_for(reply.head()).status;
        text = to_utf8(reply.read_all(kLargestReply));
        // Stored only after the body is read. Set any earlier, a reply that breaks off after a 200
        // would pass for one that worked without reasoning.
        outcome.status = status;
      });
      if (!answered) outcome.error = "the request timed out";
    } catch (const HttpError& error) {
      outcome.error = error.what();
    }
    if (outcome.error) return outcome;
    if (outcome.worked()) {
      outcome.reasoned = has_reasoning(json_or_null(text));
      return outcome;
    }
    // Only these two statuses are searched for effort names. The search gets the full text, not
    // the message shortened to 320 characters below, which could cut a list in half.
    if (outcome.status == 400 || outcome.status == 422) outcome.allowed = efforts_in_error(text);
    const std::string message = error_text(text);
    outcome.error = is_blank(message) ? "HTTP " + status_text(outcome.status)
                                      : std::string(first_characters(message, kMostCharacters));
    return outcome;
  }

  const std::string url_;
  const std::string model_;
  const HttpClient client_;
  HttpHeaders headers_;
};

// The efforts that the requests were allowed, or that their refusals name.
void read_efforts(const std::vector<Outcome>& outcomes, ModelReasoningProbeResult& result) {
  std::vector<std::string> accepted;
  const std::vector<std::string>* allowed = nullptr;
  for (std::size_t at = 0; at < kEfforts.size(); ++at) {
    // outcomes[0] is the plain request, hence the shift by one.
    const Outcome& outcome = outcomes[at + 1];
    if (outcome.worked()) accepted.emplace_back(kEfforts[at]);
    // Of several lists the shortest is taken, and the earlier one on a tie. The pointer reaches
    // into outcomes, which outlives its use here.
    if (outcome.allowed && (!allowed || outcome.allowed->size() < allowed->size())) {
      allowed = &*outcome.allowed;
    }
  }
  result.detected_via = accepted.empty() ? "fallback" : "live_probe";
  if (allowed) {
    result.detected_via = "error_whitelist";
    // A named list overrules a request that merely went through. With none, low and high accepted
    // and a list of low, medium and high, "none" is dropped and low and high stay; medium isn't
    // added, as its own request failed.
    std::erase_if(accepted, [&](const std::string& effort) {
      return std::ranges::find(*allowed, effort) == allowed->end();
    });
    // Also true when nothing is left. If no effort but "none" got through, the refusals are the
    // better source and their whole list is added; a "none" that is then there twice is left to
    // normalize_reasoning_efforts.
    if (std::ranges::all_of(accepted, [](const auto& effort) { return effort == "none"; })) {
      accepted.insert(accepted.end(), allowed->begin(), allowed->end());
    }
  }
  result.supported_reasoning_efforts = normalize_reasoning_efforts(accepted);
}

// Sends eight requests at once, one plain and one for each effort, and two more only if "none" did
// not settle how reasoning is turned off.
ModelReasoningProbeResult probe_live(const std::string& model_id, const LiveProbe& probe) {
  std::vector<JsonObject> additions = {{}};
  for (const char* effort : kEfforts) additions.push_back({{"reasoning_effort", effort}});
  const std::vector<Outcome> outcomes = probe.send(additions);
  const Outcome& usual = outcomes[0];
  const Outcome& none = outcomes[1];
  ModelReasoningProbeResult result = {.model_id = model_id};
  // Left unset when the plain request failed, since nothing is then known. probe_reasoning relies
  // on that to recognise a full refusal.
  if (usual.worked()) result.default_thinking_enabled = usual.reasoned;
  read_efforts(outcomes, result);

  // "none" is also taken when the plain request showed no reasoning, as there is then nothing to
  // compare it with.
  if (none.worked() && (!none.reasoned || !usual.reasoned)) {
    result.reasoning_off_strategy = "reasoning_effort_none";
  } else {
    // Reached when "none" was refused, or when the model reasoned both with it and without it. Two
    // other switches are tried, and the first wins if both work.
    const std::vector<Outcome> other =
        probe.send({{{"chat_template_kwargs", {{"enable_thinking", false}}}},
                    {{"thinking", {{"type", "disabled"}}}}});
    const auto stops = [](const Outcome& outcome) { return outcome.worked() && !outcome.reasoned; };
    if (stops(other[0]) || stops(other[1])) {
      result.reasoning_off_strategy =
          stops(other[0]) ? "chat_template_kwargs_disable" : "thinking_disabled";
      // A switch that works makes "none" a valid choice even though the effort of that name was
      // refused or had no effect.
      result.supported_reasoning_efforts.insert(result.supported_reasoning_efforts.begin(), "none");
      result.supported_reasoning_efforts =
          normalize_reasoning_efforts(result.supported_reasoning_efforts);
      if (result.detected_via == "fallback") result.detected_via = "live_probe";
    } else if (none.worked()) {
      // The service takes "none" but reasoned all the same, and no other switch helped; it remains
      // the closest thing to an off setting.
      result.reasoning_off_strategy = "reasoning_effort_none";
    } else if (stops(usual)) {
      // The model doesn't reason unless asked, so sending no member at all is the way to turn it
      // off.
      result.reasoning_off_strategy = "omit";
    }
  }

  if (!result.supported_reasoning_efforts.empty()) return result;
  if (!usual.worked()) result.reasoning_off_strategy.reset();
  for (const Outcome& outcome : outcomes) {
    // Keeps the first error in the order of sending, so that of the plain request comes before
    // those about a single effort.
    if (!result.error_hint) result.error_hint = outcome.error;
  }
  return result;
}

}  // namespace

// Looks for phrases that introduce a list and collects known efforts from the rest of each
// sentence. For "reasoning_effort must be one of: 'low', 'high'." the text after "must be" gives
// low and high, and so does the text after "one of:"; the repeats go to
// normalize_reasoning_efforts.
std::optional<std::vector<std::string>> efforts_in_error(std::string_view body) {
  constexpr std::size_t kMostCharacters = 8192;  // nobody lists them further down
  const std::string text = to_lower(first_characters(error_text(body), kMostCharacters));
  // Without such a word the list may be about another member: "detail must be one of low, high"
  // has to give nothing.
  if (!contains_any(text, {"reasoning", "thinking", "supported types are", "effort"})) {
    return std::nullopt;
  }
  // Hyphen and underscore belong to a word, so "low-latency" is read whole and isn't mistaken for
  // "low".
  constexpr std::string_view kLetters = "abcdefghijklmnopqrstuvwxyz0123456789-_";
  std::vector<std::string> found;
  for (const std::string_view introduction :
       {"supported types are", "supported values are", "supported values:", "valid values are",
        "valid values:", "allowed values are", "allowed values:", "input should be",
        "expected one of", "must be", "one of:", "one of ", "choices are", "choices:"}) {
    for (auto at = text.find(introduction); at != text.npos; at = text.find(introduction, at + 1)) {
      std::string_view sentence = std::string_view(text).substr(at + introduction.size());
      sentence = sentence.substr(0, sentence.find_first_of("\n\r;"));
      // A dot ends the sentence only at the end of the text or before a space, tab or quote. The
      // one in "v1.5" is passed over, so efforts listed after it are still found.
      for (std::size_t dot = sentence.find('.'); dot != sentence.npos;
           dot = sentence.find('.', dot + 1)) {
        constexpr std::string_view kAfterASentence = "\t \"'";
        if (dot + 1 < sentence.size() &&
            kAfterASentence.find(sentence[dot + 1]) == std::string_view::npos)
          continue;
        sentence = sentence.substr(0, dot);
        break;
      }
      while (!sentence.empty()) {
        // Without another letter find_first_of gives npos, and min turns that into the rest of the
        // length. The sentence becomes empty and the loop ends.
        sentence.remove_prefix(std::min(sentence.find_first_of(kLetters), sentence.size()));
        const std::string_view word = sentence.substr(0, sentence.find_first_not_of(kLetters));
        if (std::ranges::find(kEfforts, word) != kEfforts.end()) found.emplace_back(word);
        sentence.remove_prefix(word.size());
      }
    }
  }
  // Nothing, not an empty list: read_efforts prefers the shortest list, so an empty one would win
  // and erase all accepted efforts.
  if (found.empty()) return std::nullopt;
  return normalize_reasoning_efforts(found);
}

ModelReasoningProbeResult probe_reasoning(const Json& request, const Json& settings,
                                          const PublicCatalogService& known) {
  const auto model_id = filled_deciding_text(request, {"modelId", "model_id"});
  if (!model_id) throw Failure("Missing 'model_id' parameter");
  if (auto written = written_down(*model_id, request)) return *std::move(written);

  auto base_url = first_text(request, {"baseUrl", "base_url"});
  static const Json kNone;
  // An address in the request shuts out the saved model entirely. Its key and headers therefore
  // don't go to an address they weren't saved with.
  const Json& saved = base_url ? kNone : saved_model(*model_id, settings);
  if (auto written = written_down(*model_id, saved)) return *std::move(written);
  // The service is asked under this name, while results carry the id the caller gave.
  const std::string model = first_text(saved, {"model_name", "modelName"}).value_or(*model_id);
  const auto format_of = [&](const Json& of) { return first_text(of, {"format", "provider"}); };

  if (!base_url) {
    if (auto whole = first_text(saved, {"request_url", "requestUrl"})) {
      while (whole->ends_with('#')) whole->pop_back();
      // Leaves exactly one mark at the end, however many were saved: "x##" and "x" both become
      // "x#".
      base_url = *whole + "#";
    } else {
      base_url = first_text(saved, {"base_url", "baseUrl"});
    }
  }
  // What everybody knows of such a model, or thinks.
  const auto projected = [&] {
    const std::string format = format_of(request).value_or(format_of(saved).value_or("openai"));
    return project_reasoning(
        described_model(saved.object() ? saved : request, format, model, base_url.value_or("")),
        *known.current().catalog);
  };
  const auto catalogued = [&](const ReasoningCatalogProjection& described) {
    ModelReasoningProbeResult result = {.model_id = *model_id, .detected_via = "fallback"};
    for (const auto& preset : described.presets) {
      result.supported_reasoning_efforts.push_back(preset.id);
    }
    // Presets are a guess from the catalogue, so the result is marked "heuristic" and thinking is
    // assumed to be on. Without presets there is only the hint.
    if (described.presets.empty()) {
      result.error_hint = "No endpoint or reasoning metadata available";
    } else {
      result.default_thinking_enabled = true;
      result.source = "heuristic";
    }
    return result;
  };
  if (!base_url) return catalogued(projected());

  const auto format = first_text(request, {"format"});
  static const MemberNames kHeadersMode = {"custom_headers_mode", "customHeadersMode"};
  const auto headers_mode = first_text(request, kHeadersMode);
  // For the request only "format" counts here, not its "provider", unlike in format_of; failing
  // that, the saved model decides.
  ProviderAccess access = provider_access(
      {{"provider", format ? format : format_of(saved)},
       {"base_url", *base_url},
       {"custom_headers", headers_in(request, saved)},
       {"custom_headers_mode", headers_mode ? headers_mode : first_text(saved, kHeadersMode)}},
      {}, {});
  access.api_key = deciding_text(request, {"api_key", "apiKey"});
  if (!access.api_key) access.api_key = deciding_text(saved, {"api_key", "apiKey"});
  const ParsedProxy proxy = probe_proxy(settings, "Invalid AI proxy configuration");
  // A loopback address is reached directly, as a proxy would look for it on its own machine. The
  // settings are read above in either case.
  if (!is_loopback_url(*base_url)) access.proxy = proxy;

  try {
    for (const ListedModel& listed : list_models(access, known, std::chrono::seconds(3))) {
      // Compared with the name the service knows, not with the caller's id. An entry without
      // efforts is skipped, so that the live probe still gets its turn.
      if (listed.id != model || listed.supported_reasoning_efforts.empty()) continue;
      return {.model_id = *model_id,
              .supported_reasoning_efforts =
                  normalize_reasoning_efforts(listed.supported_reasoning_efforts),
              .detected_via = "model_metadata",
              .source = "server_catalog"};
    }
  } catch (const Failure&) {
    // Many services list no models, or not their efforts.
  }
  if (is_blank(*base_url)) {
    return {.model_id = *model_id,
            .detected_via = "fallback",
            .error_hint = "Both baseUrl and modelId are required to probe reasoning capabilities."};
  }
  // The short requests are those of chat completions.
  if (access.kind != ProviderKind::openai_chat) return catalogued(projected());
  auto result = probe_live(*model_id,
                           LiveProbe(address_below(*base_url, "/chat/completions"), model, access));
  // Without efforts and without an answer to the plain request, the refusal may be about the key
  // or the address and says nothing of the model. Presets replace the result only if the first
  // isn't generic; otherwise the live result stays, with its error hint.
  if (result.supported_reasoning_efforts.empty() && !result.default_thinking_enabled) {
    // Everything was refused.
    const auto described = projected();
    const auto& presets = described.presets;
    if (!presets.empty() && !presets[0].is_generic()) return catalogued(described);
  }
  // The hint quotes the service, whose error text may repeat the key or a header it was sent.
  if (result.error_hint) result.error_hint = mask_secrets(*result.error_hint, access.secrets());
  return result;
}

}  // namespace brask
