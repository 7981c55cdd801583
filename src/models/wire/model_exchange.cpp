/*
 * Gets one reply from a model service over HTTP. The constructor settles endpoint, route, headers
 * and JSON body; attempt posts them, reads the answer whole or event by event, and tells of it
 * through on_event_. When a service refuses a member, a limit or a continuation, post changes the
 * request and sends it again, so body_ and headers_ carry over from one round to the next. What
 * was refused is noted in rejected_, the part of the request's memory that belongs to this route,
 * and later exchanges with that memory start without it. Failed sends and broken replies become
 * AttemptError, whose retry kind tells the caller what may be tried next.
 */
#include "models/wire/model_exchange.h"

#include <algorithm>
#include <array>
#include <map>

#include "base/async/guarded.h"
#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/net/event_stream.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/custom_headers.h"
#include "models/engine_settings.h"
#include "models/wire/cut_character.h"
#include "models/wire/endpoint.h"
#include "models/wire/read_reply.h"
#include "models/wire/redact.h"
#include "models/wire/refused_keys.h"
#include "models/wire/rejected_member.h"
#include "models/wire/reply_size.h"
#include "models/wire/retry_after.h"
#include "models/wire/tool_call.h"

namespace brask {

namespace {

using Retry = AttemptError::Retry;

// A longer error body isn't cut but dropped: read_all throws too_large, and refusal puts a fixed
// phrase in its place.
constexpr std::size_t kLargestError = 64 * 1024;

// What may follow the end of a reply, such as its usage, comes soon or never.
constexpr auto kLastWords = std::chrono::seconds(2);

HttpSettings settings_of(const EngineSettings& config) {
  return {.user_agent = "brask-corvale/1.2.0",
          .check_certificates = !config.skip_ssl_verify,
          .proxy = proxy_of(config)};
}

// OpenCode's free models refuse requests that say whose they are.
bool is_refused_header(std::string_view name, const EngineSettings& config,
                       const std::string& endpoint) {
  const std::string& model = config.model;
  return equal_ignoring_case(trim(name), "x-opencode-request") &&
         endpoint.starts_with("https://opencode.ai/zen/v1/") &&
         (model.ends_with("-free") || model == "grok-code" || model == "big-pickle");
}

// Sorts the faults by whether trying again can help: a request that is invalid or a certificate
// that is refused would fail the same way. The status is 0 because no HTTP answer came.
AttemptError unreachable(const HttpError& error) {
  const std::string detail = error.what();
  switch (error.kind) {
    case HttpError::Kind::invalid_request:
    case HttpError::Kind::certificate:
      return {Retry::never, 0, "could not reach the service: " + detail};
    case HttpError::Kind::timeout:
      return {Retry::connection, 0, "connection/request timed out (" + detail + ")"};
    case HttpError::Kind::refused:
      return {Retry::connection, 0, "the connection was refused (" + detail + ")"};
    case HttpError::Kind::name_lookup:
      return {
          Retry::connection, 0,
          "DNS lookup failed; check the network and the base_url of the model (" + detail + ")"};
    case HttpError::Kind::connection:
      return {Retry::connection, 0, "could not reach the service: " + detail};
    default:  // somebody is there
      return {Retry::hung_up, 0, "the service hung up without an answer (" + detail + ")"};
  }
}

bool is_web_page(const HttpHead& head) {
  return to_lower(head.header("content-type").value_or("")).find("html") != std::string::npos;
}

// What a service says that doesn't give the reply.
AttemptError refusal(const HttpReply& reply, const HttpHead& head, const std::string& endpoint,
                     Seconds limit) {
  std::string text;
  try {
    // The status is known by now, so a body that comes too late, is too large or can't be read
    // costs only the wording, not the refusal itself.
    const auto body = within(limit, [&] { return reply.read_all(kLargestError); });
    text = body ? to_utf8(*body) : "timed out reading HTTP error body";
  } catch (const HttpError& error) {
    text = error.kind == HttpError::Kind::too_large ? "oversized HTTP error body omitted"
                                                    : "could not read HTTP error body";
  }
  // From here on the text isn't JSON, so `said` is null, and a 404 with a web page gets the
  // message about the address below.
  if (is_web_page(head)) text = "the answer is a web page";
  const int status = head.status;
  const Json said = json_or_null(text);
  // Most often the base address is wrong. A service that knows the address has a word of its own.
  const auto parts = split_url(endpoint);
  // The path "/chat/completions" gets the hint, "/v1/chat/completions" doesn't. An error code in
  // the body shows that the service knows the address, and then the hint is left out as well.
  const bool lacks_version = parts &&
                             (parts->path == "/chat/completions" || parts->path == "/responses") &&
                             !error_code(described_error(said));
  if (status == 404 && (lacks_version || said["error"].is_null())) {
    text = "there is nothing at " + public_url(endpoint).value_or(endpoint) +
           (lacks_version ? R"( (does the base URL lack "/v1" at its end?): )" : ": ") +
           readable_refusal(text);
  }
  if (status == 407) text = "The proxy refuses the login";
  // These may pass by themselves: a 503 can be tried again, while a 401 or 404 is final.
  const bool passing = status == 408 || status == 409 || status == 429 || status / 100 == 5;
  return {passing ? Retry::request : Retry::never, static_cast<std::uint16_t>(status), text,
          std::nullopt, retry_after(head, said)};
}

// Takes out what the service has refused. False when there is none. The limit of the answer stays,
// under its other name.
bool leave_out(JsonObject& body, const std::string& name) {
  const Json* const member = body.find(name);
  if (!member) return false;
  // The value goes to the other name first, while the refused member is still there to be read.
  if (const char* other = other_limit_name(name)) body.set(other, Json(*member));
  return body.erase(name);
}

// How many tokens an answer may have, as each kind of service is told. Null when it isn't.
Json* answer_limit(JsonObject& body) {
  for (const char* name : {"max_tokens", "max_completion_tokens", "max_output_tokens"}) {
    if (Json* const limit = body.find(name)) return limit;
  }
  Json* const generation = body.find("generationConfig");
  return generation ? generation->find("maxOutputTokens") : nullptr;
}

// A content type that names an event stream decides alone. Otherwise the reply is read as events
// only if a stream was asked for and the type isn't JSON: with `wanted`, "text/plain" or no type
// at all counts as a stream, "application/json" doesn't.
bool is_event_stream(const HttpHead& head, bool wanted) {
  const std::string type = to_lower(head.header("content-type").value_or(""));
  if (type.find("event-stream") != std::string::npos) return true;
  return wanted && type.find("json") == std::string::npos;
}

// The ways on which a model has answered since the program began, with the highest limit of an
// answer that was asked for then.
Guarded<std::map<std::string, std::uint64_t>>& answered() {
  // Never destroyed, so that it can still be used while the program's other static objects go.
  static auto& routes = *new Guarded<std::map<std::string, std::uint64_t>>;
  return routes;
}
// Also when so long an answer was asked for.
bool has_answered(const std::string& route, std::uint64_t limit = 0) {
  const auto routes = answered().lock();
  const auto known = routes->find(route);
  // After an answer to a request for 8192 tokens, a limit of 4096 gives true and 16384 gives
  // false. The default of 0 asks only whether the route has answered at all.
  return known != routes->end() && known->second >= limit;
}

// Limits of an answer that nearly all models take, and that all do.
constexpr std::array<std::uint64_t, 2> kModestLimits = {8192, 4096};

// Where the service has answered before, somebody stands between: in a hotel one has to sign in,
// and then the way is free.
AttemptError web_page(const std::string& endpoint, const HttpHead& head, bool is_known) {
  const std::string address = public_url(endpoint).value_or(endpoint);
  if (is_known) {
    // Status 0, as in unreachable: the page is not taken for a word of the service itself.
    return {Retry::connection, 0,
            "a web page came in the place of an answer of " + address +
                "; does this network want you to sign in?"};
  }
  // Most often the base address is wrong, and the page is the same each time.
  return {Retry::never, static_cast<std::uint16_t>(head.status),
          address + " answers with a web page; is the base URL right?"};
}

// What gateways say in a form of their own when they refuse something with a good status.
std::optional<std::string> refusal_in(const Json& reply) {
  // One member of an ordinary reply or event is enough to rule a refusal out. What remains needs a
  // "code" too: {"code": 1001, "msg": "quota used up"} gives "quota used up", and without the code
  // it gives nothing.
  for (const char* member : {"choices", "candidates", "output", "content", "type", "object"}) {
    if (reply.find(member)) return std::nullopt;
  }
  return reply["code"].is_null() ? std::nullopt : first_text(reply, {"msg", "message"});
}

Json parse_event(const ServerEvent& event) {
  try {
    Json data = parse_json(trim(event.data));
    // Some services say what an event is only beside it.
    if (data.object() && event.name != "message" && !std::as_const(data)["type"].text()) {
      data.set("type", event.name);
    }
    if (data.object()) return data;
  } catch (const JsonError& error) {
    throw AttemptError::broken("malformed SSE JSON at line " + std::to_string(error.line) +
                               ", column " + std::to_string(error.column) +
                               "; partial reply discarded");
  }
  throw AttemptError::broken("expected an SSE JSON object; partial reply discarded");
}

// The next event, or nothing at the end. Once the reply itself has ended, `last_words`
// tells how long others are waited for, and no fault counts any more.
std::optional<ServerEvent> next_event(EventStream& events, StreamWatchdog& watchdog,
                                      Deadline last_words) {
  const bool ended = last_words != kNever;
  try {
    if (!ended) return watchdog.wait(events);
    auto won = wait_any(at(last_words), events);
    // Index 0 means that the time for last words is over, which the caller sees as the ordinary
    // end of the stream.
    return won.index() == 0 ? std::nullopt : std::get<1>(std::move(won));
  } catch (const HttpError& error) {
    if (ended) return std::nullopt;
    throw AttemptError::broken(std::string("SSE read error: ") + error.what());
  } catch (const EventStreamError& error) {
    if (error.too_large) throw ReplySize::too_large();
    throw AttemptError::broken(error.what());
  }
}

}  // namespace

// Members are set in the order of their declaration in the class, and these depend on it: secrets_
// needs api_key_, route_ needs endpoint_ and api_key_, and rejected_ is looked up by route_.
ModelExchange::ModelExchange(const ModelRequest& request)
    : request_(request),
      config_(request.config),
      service_(wire_service(config_.provider)),
      on_event_(request.on_event ? request.on_event : [](const StreamEvent&) {}),
      api_key_(config_.resolve_api_key()),
      secrets_(secrets_of(config_, api_key_)),
      client_(settings_of(config_)),
      endpoint_(service_.endpoint(config_)),
      route_(route_of(config_, endpoint_, api_key_)),
      rejected_(request.rejected->by_route[route_]) {
  const auto session_header = service_.session_header(config_, endpoint_);
  continuation_ = Continuation::of(request_, session_header);
  // A continuation that this route is known to have forgotten would only be refused again, so the
  // request starts without it.
  if (continuation_ && continuation_->id == rejected_.continuation) {
    leave_out_continuation();
  } else {
    prepare(request_, session_header);
  }
}

void ModelExchange::prepare(const ModelRequest& request,
                            const std::optional<std::string>& session_header) {
  const EngineSettings& config = request.config;
  // Later headers go before earlier ones: these first, then those of the service, the session, and
  // last the user.
  headers_ = {{"Content-Type", "application/json"},
              {"Accept", "text/event-stream, application/json"}};
  for (const auto& [name, value] : service_.headers(config, api_key_)) {
    set_header(headers_, name, value);
  }
  if (session_header) {
    set_header(headers_, *session_header, session_header_value(request.session_id));
  }
  // The user's own headers stand in the place of ours.
  for (const auto& [name, value] : config.custom_headers) {
    if (!is_refused_header(name, config, endpoint_)) {
      set_header(headers_, std::string(trim(name)), value);
    }
  }

  body_ = service_.body(request);
  if (JsonArray* conversation = body_.array(service_.conversation_member())) {
    for (Json& item : *conversation) make_calls_sendable(item);
  }
  if (config.catalog_request_policy) {
    try {
      config.catalog_request_policy(body_, config.reasoning_effort);
    } catch (const Failure& failure) {
      // Secrets are taken out here because prepare also runs in the constructor, where the
      // cleaning in attempt doesn't reach.
      throw AttemptError(Retry::never, 0, without_secrets(failure.what(), secrets_));
    }
  }
  if (JsonObject* members = body_.object()) {
    for (const auto& [name, refused] : rejected_.members) {
      // Another value, such as less thinking, may be welcome.
      const Json* const now = members->find(name);
      // Most members are left out only with the very value that was refused. A limit goes whatever
      // its number, since it was its name that the service didn't take.
      if (now && (*now == refused || other_limit_name(name))) leave_out(*members, name);
    }
    // Where 8192 is the longest known to work, 16384 becomes 8192, and 2048 stays as it is.
    if (Json* const limit = rejected_.longest_answer ? answer_limit(*members) : nullptr) {
      *limit = std::min(limit->natural().value_or(0), *rejected_.longest_answer);
    }
    // Comes last, so that it sees the members as they are after the removals and the lowered
    // limit.
    service_.settle(*members);
  }
}

void ModelExchange::leave_out_continuation() {
  continuation_.reset();
  // Only headers_ and body_ are made anew from the changed settings; config_ stays as it was. The
  // session header goes together with the continuation.
  const EngineSettings config = without_continuation(config_, service_.conversation_member());
  prepare(request_.with(config), std::nullopt);
}

ModelReply ModelExchange::attempt(WaitBudget& budget, Seconds pause) {
  const Deadline start = Clock::now();
  try {
    Answer answer = post(budget);
    const bool streamed = is_event_stream(answer.head, config_.stream);
    ModelReply reply = streamed ? read_stream(answer) : read_whole(answer);
    reply.elapsed_secs = Seconds(Clock::now() - start).count();
    // A reply proves that the key works, so an earlier note of its refusal no longer holds.
    if (config_.catalog_model_id) forget_refused_key(*config_.catalog_model_id);
    note_answer();
    return reply;
  } catch (const AttemptError& error) {
    // A 429 holds back the whole route, not just this request. One that is about the length of the
    // conversation is left out, since waiting wouldn't make the conversation shorter.
    if (error.status == 429 && error.retry == Retry::request && !error.is_context_overflow()) {
      pause_route(route_, error.retry_after_s ? Seconds(*error.retry_after_s) : pause,
                  without_secrets(error.what(), secrets_));
      // The caller learns of this pause from the exception, so `tell` in post keeps silent about
      // it once.
      budget.is_pause_known = true;
    }
    auto code = error.code;
    if (code) code = without_secrets(*code, secrets_);
    // Error texts can repeat what was sent, so message and code are both cleaned before they are
    // noted or thrown on. Status, retry kind and waiting time stay the same.
    const std::string message = without_secrets(error.message, secrets_);
    if (config_.catalog_model_id && (error.status == 401 || error.status == 403)) {
      note_refused_key(*config_.catalog_model_id, message);
    }
    throw AttemptError(error.retry, error.status, message, std::move(code), error.retry_after_s);
  }
}

void ModelExchange::note_answer() {
  const std::uint64_t asked = asked_limit();
  // Only now is the lowered guess proven, so it is remembered here and not when it was made. An
  // empty modest_limit_ equals no number.
  if (modest_limit_ == asked) rejected_.longest_answer = asked;
  const auto routes = answered().lock();
  std::uint64_t& highest = (*routes)[route_];
  highest = std::max(highest, asked);
}

std::uint64_t ModelExchange::asked_limit() {
  JsonObject* const members = body_.object();
  const Json* const limit = members ? answer_limit(*members) : nullptr;
  return limit ? limit->natural().value_or(0) : 0;
}

ModelExchange::Answer ModelExchange::post(WaitBudget& budget) {
  constexpr std::uint16_t kTooManyRequests = 429;
  const auto tell = [&](Seconds pause, const std::string& reason) {
    // The exchange resets the mark, so just one notice is skipped, and later waits are told of
    // again.
    if (std::exchange(budget.is_pause_known, false) || !request_.on_retry) return;
    request_.on_retry({.error = reason,
                       .kind = "request",
                       .attempt = 1,
                       .most_attempts = std::max(config_.request_max_retries, 1u),
                       .delay_s = pause.count(),
                       .status = kTooManyRequests,
                       .may_pass = true});
  };
  // Goes round again only after leave_out_rejected has changed the request; any other refusal is
  // thrown. The route is waited for each time, as it may have been paused meanwhile.
  for (;;) {
    wait_for_route(route_, budget, Heartbeat(config_, on_event_), tell);
    std::string body = write_json(body_);
    // Has to come before the send, which moves the text away.
    if (request_.on_send) request_.on_send({body_, service_.conversation_member(), body});
    HttpReply reply = client_.send(
        {.url = endpoint_, .method = "POST", .headers = headers_, .body = std::move(body)});
    HttpHead head = wait_for_head(reply);
    if (head.status / 100 == 2) return {std::move(reply), std::move(head)};
    // 511 is what a network answers when it wants a sign-in, and a redirect can mean the same. On
    // a route that has answered before, both count as a connection problem and not as a refusal by
    // the service.
    const bool is_led_away = head.status / 100 == 3 || head.status == 511;
    if (is_led_away && has_answered(route_)) throw web_page(endpoint_, head, true);
    const AttemptError error = refusal(reply, head, endpoint_, idle_limit(config_));
    if (!leave_out_rejected(error)) throw error;
  }
}

HttpHead ModelExchange::wait_for_head(const HttpReply& reply) const {
  const Seconds limit = first_byte_limit(config_);
  const Deadline deadline = after(limit);
  Heartbeat heartbeat(config_, on_event_);
  try {
    for (;;) {
      // Wakes for the deadline or the next heartbeat, whichever is sooner. Only the deadline ends
      // the wait; a heartbeat tells the listener that the first byte is still awaited, and the
      // loop goes on.
      auto won = wait_any(reply.head(), at(std::min(deadline, heartbeat.next())));
      if (won.index() == 0) return std::get<0>(std::move(won));
      if (Clock::now() >= deadline) break;
      heartbeat.beat_when_due(StreamEvent::Phase::first_byte);
    }
  } catch (const HttpError& error) {
    throw unreachable(error);
  }
  throw AttemptError(Retry::request, 0,
                     "timed out waiting for model response headers after " + to_text(limit) +
                         " (first-byte timeout; the upstream gateway may be unresponsive, "
                         "rate-limited, or out of quota)");
}

// Tries the remedies in a fixed order and stops at the first that fits: drop the continuation,
// shorten the answer as the error says, leave out the member it names, and at last lower a guessed
// limit. False means that the request is unchanged and the error stands.
bool ModelExchange::leave_out_rejected(const AttemptError& error) {
  if (continuation_ && continuation_->is_forgotten(error)) {
    // Noted before the reset, which takes the id away.
    rejected_.continuation = continuation_->id;
    leave_out_continuation();
    return true;
  }
  // The remedies below need a complaint about the content of the request, which these two statuses
  // stand for.
  if (error.status != 400 && error.status != 422) return false;
  JsonObject* const members = body_.object();
  if (const auto shorter = shorter_answer(error.message, asked_limit())) {
    // A conversation that is too long is summed up before its answers get too short.
    const bool is_overflow = error.is_context_overflow();
    // If an overflow leaves room for 6000 tokens, the request goes again with 6000. If it leaves
    // 3000, less than the 4096 at the end of kModestLimits, the caller gets the overflow.
    if (is_overflow && *shorter < kModestLimits.back()) return false;
    *answer_limit(*members) = *shorter;
    // A limit cut to fit a long conversation holds for this request alone; one that the model
    // itself sets is remembered for the route.
    if (!is_overflow) rejected_.longest_answer = shorter;
    return true;
  }
  const auto name = service_.rejected_member(error.message);
  // Null as well when the error names a member that wasn't sent, since taking it out would change
  // nothing.
  const Json* const sent = name && members ? members->find(*name) : nullptr;
  // A limit that has changed its name doesn't change it back.
  if (!sent || (other_limit_name(*name) && rejected_.members.contains(*name))) {
    return lower_guessed_limit(error);
  }
  // Keeps the value along with the name, for prepare to compare. It must happen before leave_out
  // erases what `sent` points to.
  rejected_.members.insert_or_assign(*name, *sent);
  return leave_out(*members, *name);
}

// A limit that nobody has set is our guess, and may be what the service refuses, whatever its words
// are. The answer to a lower one proves that.
bool ModelExchange::lower_guessed_limit(const AttemptError& error) {
  const std::uint64_t asked = asked_limit();
  // There is nothing to guess when the user set the limit, when the conversation is what's too
  // long, or when this route has already answered with a limit at least this high.
  if (config_.max_output_tokens || error.is_context_overflow() || has_answered(route_, asked)) {
    return false;
  }
  const auto* const lower =
      std::ranges::find_if(kModestLimits, [&](std::uint64_t limit) { return limit < asked; });
  if (lower == kModestLimits.end()) return false;
  const Json& thinking = std::as_const(body_)["thinking"];
  // The thinking has to fit within the answer: a budget of 8192 rules out a limit of 8192.
  if (thinking["budget_tokens"].natural().value_or(0) >= *lower) return false;
  // Only a candidate until a reply comes; note_answer then makes it lasting.
  modest_limit_ = *lower;
  *answer_limit(*body_.object()) = *lower;
  return true;
}

// Throws when a reply that began well says that something went wrong.
void ModelExchange::check_for_error(const Json& event, const HttpHead& head) const {
  const auto error = service_.error_in(event);
  // The gateways' own form is looked for only when the service's format shows no error.
  if (const auto words = error ? std::nullopt : refusal_in(event)) {
    const auto code = event["code"].natural().value_or(0);
    // The HTTP status was good, so the code in the body decides: 429 or 503 may be tried again,
    // 1001 is final.
    throw AttemptError(code == 429 || code / 100 == 5 ? Retry::stream : Retry::never, 200, *words);
  }
  if (!error) return;
  throw AttemptError(Retry::stream, 200, error->message, error->code,
                     retry_after(head, json_or_null(error->message)));
}

ModelReply ModelExchange::read_whole(const Answer& answer) const {
  std::optional<Json> whole;
  try {
    // Reading and parsing share one time limit and one handler. A parse error therefore also gets
    // to the web page check below.
    whole = within(idle_limit(config_),
                   [&] { return parse_json(answer.reply.read_all(ReplySize::kMost)); });
  } catch (const Failure& failure) {
    const auto* error = dynamic_cast<const HttpError*>(&failure);
    if (error && error->kind == HttpError::Kind::too_large) throw ReplySize::too_large();
    // Asked only after the parsing has failed, so JSON that is wrongly labelled as HTML is still
    // read.
    if (is_web_page(answer.head)) throw web_page(endpoint_, answer.head, has_answered(route_));
    throw AttemptError::broken(std::string("could not read complete JSON reply: ") +
                               failure.what());
  }
  if (!whole) throw AttemptError::broken("timed out reading complete JSON reply");
  if (!whole->object()) {
    throw AttemptError::broken("the API returned a non-object JSON payload");
  }
  check_for_error(*whole, answer.head);
  ModelReply reply = read_reply(service_, *whole);
  // Whoever listens need not know that nothing was streamed.
  if (std::string text = service_.digest(reply, true).text; !text.empty()) {
    on_event_({.kind = StreamEvent::Kind::text, .text = std::move(text)});
  }
  on_event_({.kind = StreamEvent::Kind::item_finished});
  return reply;
}

ModelReply ModelExchange::read_stream(Answer& answer) const {
  StreamWatchdog watchdog(config_, on_event_);
  std::string shown;
  const EventSink listen = [&](const StreamEvent& event) {
    // Collects what the listener has been given, for read_events to compare with the whole text at
    // the end.
    if (event.kind == StreamEvent::Kind::text) shown += event.text;
    on_event_(event);
  };
  const auto reply = open_reply(service_, watchdog, listen);
  // Lives out here because the handler below needs it after read_events has thrown.
  bool has_begun = false;
  try {
    return read_events(answer, *reply, watchdog, shown, has_begun);
  } catch (...) {
    const CancelShield shield;
    // Without a single accepted event there is no part to tell of. The fault itself goes on
    // unchanged.
    if (has_begun && request_.on_broken_off) request_.on_broken_off(reply->told());
    throw;
  }
}

ModelReply ModelExchange::read_events(Answer& answer, StreamedReply& reply,
                                      StreamWatchdog& watchdog, const std::string& shown,
                                      bool& has_begun) const {
  EventStream events(answer.reply);
  Deadline last_words = kNever;
  const auto take = [&](const ServerEvent& event) {
    const Json data = parse_event(event);
    check_for_error(data, answer.head);
    // Set after the check, so a stream whose first event is an error doesn't count as begun.
    has_begun = true;
    reply.take(data);
    // Some gateways tell the end with each piece.
    if (reply.state() == StreamedReply::State::ended) {
      // "Ended" leaves the loop running for a while, for what may follow; only "complete" stops it
      // at once.
      last_words = watchdog.last_progress() + kLastWords;
    }
  };
  std::optional<ServerEvent> cut;  // waits for the rest of its last character
  bool closed = false;
  while (reply.state() != StreamedReply::State::complete) {
    auto event = next_event(events, watchdog, last_words);
    // A held event is taken one round later, when the next has brought the rest of its character.
    // This stands before the break below, so that it isn't lost when the stream ends or "[DONE]"
    // comes.
    if (cut) {
      if (event) join_character(cut->data, event->data);
      take(*std::exchange(cut, std::nullopt));
    }
    if (!event || (closed = trim(event->data) == "[DONE]")) break;
    if (is_blank(event->data)) continue;
    if (ends_in_character(event->data)) {
      cut = std::move(event);
    } else {
      take(*event);
    }
  }
  // A page that closes without any event would otherwise look like a reply that broke off.
  if (!has_begun && !closed && is_web_page(answer.head)) {
    throw web_page(endpoint_, answer.head, has_answered(route_));
  }
  ModelReply whole = reply.finish(closed);
  // Some services send words with the end only.
  const std::string text = service_.digest(whole, true).text;
  // With "Hel" shown and "Hello" in the whole reply, "lo" is sent. If the whole doesn't begin with
  // what was shown, nothing more is sent, since text already given out can't be taken back.
  if (text.size() > shown.size() && text.starts_with(shown)) {
    on_event_({.kind = StreamEvent::Kind::text, .text = text.substr(shown.size())});
    on_event_({.kind = StreamEvent::Kind::item_finished});
  }
  answer.reply.finish();
  return whole;
}

}  // namespace brask
