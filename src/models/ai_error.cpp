/*
 * Sorts failures of model calls into categories and builds the details that go with them. With a
 * status or a code from the provider, from_parts() asks classify(), which trusts certain statuses
 * first, then exact codes, then the wording. With nothing but a text, classify_ai_error() goes
 * through a table of phrases whose first fitting row wins. The category then decides on retrying
 * and on the hints, both in detail() and in ai_error_detail(). The tables are in lower case, so
 * texts and codes are lowered before they are compared, while fields are read from the message as
 * it came.
 */
#include "models/ai_error.h"

#include <algorithm>
#include <charconv>
#include <initializer_list>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<AiErrorDetail>;
template struct RecordCode<AiProviderError>;

namespace {

using enum ErrorCategory;
using Words = std::initializer_list<std::string_view>;

bool contains(std::string_view text, std::string_view word) {
  return text.find(word) != std::string_view::npos;
}

// Like contains(), but "429" is not in "4290".
bool contains_number(std::string_view text, const std::string& word) {
  // A hit with a digit behind it doesn't end the search: in "http 4290, then http 429" the second
  // one counts. The end of the text is tested before the next character is read.
  for (std::size_t at = text.find(word); at != std::string_view::npos;
       at = text.find(word, at + 1)) {
    const std::size_t end = at + word.size();
    if (end == text.size() || text[end] < '0' || text[end] > '9') return true;
  }
  return false;
}

bool mentions_code(std::string_view text, const std::string& code) {
  // A bare number counts only when it is the whole message. Inside a longer text it needs "code"
  // in front, since it could be an amount or a part of an id there.
  return trim(text) == code || contains_number(text, "code=" + code) ||
         contains_number(text, "code: " + code) || contains_number(text, R"("code":")" + code) ||
         contains_number(text, R"("code":)" + code);
}

bool mentions_status(std::string_view text, const std::string& status) {
  // "429 Too Many Requests" fits by its beginning. Further inside, the number needs one of these
  // words beside it.
  return trim_start(text).starts_with(status + " ") || contains_number(text, "http " + status) ||
         contains_number(text, "error " + status) || contains_number(text, "status " + status) ||
         contains_number(text, status + " status code");
}

// What the model itself wrote too much of. Then the conversation isn't too long.
constexpr std::array kReplyTooLong = {"finish_reason=max_tokens", "max_output_tokens",
                                      "maximum output token",     "output token limit",
                                      "completion token limit",   "response truncated by model"};

// The words of a row follow each other, with anything between them.
constexpr std::array<std::string_view, 2> kConversationTooLong[] = {
    {"context length", "exceed"},
    {"context length", "limit"},
    {"context length is only"},
    {"context length of only"},
    {"context_length", "exceed"},
    {"context_length", "limit"},
    {"context window", "exceed"},
    {"context window", "limit"},
    {"context_window", "exceed"},
    {"context_window", "limit"},
    {"exceed", "available context size"},
    {"exceed", "context length"},
    {"exceed", "context limit"},
    {"exceed", "context window"},
    {"exceeded model token limit"},
    {"greater than the context length"},
    {"input is too long"},
    {"input token count", "exceeds"},
    {"input too long"},
    {"maximum allowed input length"},
    {"maximum context"},
    {"maximum prompt length"},
    {"prompt exceeds max length"},
    {"prompt is too long"},
    {"prompt tokens exceed"},
    {"prompt too long"},
    {"range of input length should be"},
    {"reduce the length of the messages"},
    {"request exceeds the maximum size"},
    {"token limit exceeded"},
    {"tokens exceed the maximum"},
    {"tokens in request more than max tokens allowed"},
    {"too many tokens"},
};

// These take texts in lower case.

// "Too many tokens" may be those of this minute. Then there is something to wait for.
bool asks_to_wait(std::string_view text) {
  // Serves two sides: it makes such a text a rate limit in kRules, and it keeps
  // says_context_overflow() from taking it for a conversation that is too long.
  return contains(text, "too many tokens") && contains_any(text, {"please wait", "per minute"});
}

bool names_context_overflow(std::string_view text) {
  // This has to come first, because a text about the reply may name the context window as well:
  // "max_output_tokens exceeds the context window" is no overflow of the conversation.
  if (contains_any(text, kReplyTooLong)) return false;
  return std::ranges::any_of(kConversationTooLong, [&](const auto& words) {
    // The first place of words[0] is enough, as whatever follows a later one follows this one too.
    // In rows with a single phrase words[1] is empty, and an empty word is found right at `at`.
    const std::size_t at = text.find(words[0]);
    return at != text.npos && text.find(words[1], at) != text.npos;
  });
}

bool suggests_context_overflow(std::string_view text) {
  // Asked here again although names_context_overflow() does so too: its "no" wouldn't keep the
  // looser guesses below from saying yes.
  if (contains_any(text, kReplyTooLong)) return false;
  if (names_context_overflow(text)) return true;
  // Three signs together make up for a missing phrase: "The prompt has 9000 tokens, the limit is
  // 8192" has "prompt", "token" and "limit".
  if (contains_any(text, {"input", "prompt"}) && contains(text, "token") &&
      contains_any(text, {"exceed", "too long", "maximum", "limit"})) {
    return true;
  }
  if (contains(text, "input length") && contains(text, "context length")) return true;
  return contains(text, "prompt has") && contains(text, "configured context size");
}

// The first row that fits decides, so their order matters.
struct Rule {
  // One fitting phrase, code, status or test is enough for the row. What a row leaves out has an
  // empty or null default and is passed over.
  ErrorCategory category;
  Words phrases;
  std::initializer_list<const char*> codes = {};
  const char* status = nullptr;
  bool (*test)(std::string_view) = nullptr;
};
// Special rows stand before general ones. "invalid_request_error: prompt is too long" has to reach
// context_overflow before invalid_request, and "too many tokens per minute" has to reach
// rate_limit before context_overflow. A new phrase takes texts away from all rows below it.
const Rule kRules[] = {
    {provider_quota,
     {"code=1113", R"("code":"1113")", "insufficient_quota", "insufficient quota",
      "insufficient balance", "not_enough_balance", "not enough balance",
      "exceeded_current_quota_error", "exceeded current quota", "you exceeded your current quota",
      "no available resource package", "无可用资源包", "余额不足", "账户已欠费",
      "account has exceeded", "http 402", "error 402", "402 - insufficient balance"}},
    {provider_billing,
     {"billing", "membership expired", "subscription expired", "plan expired", "套餐已到期"},
     {"1309"}},
    {provider_unavailable,
     {"overloaded_error", "server overloaded", "temporarily overloaded", "provider unavailable",
      "service unavailable", "http 503", "error 503", "http 529", "error 529"},
     {"1305"}},
    {content_policy,
     {"content policy", "policy blocked", "safety", "sensitive", "content_filter",
      "api 调用被策略阻止"},
     {"1301"}},
    {rate_limit,
     {"rate limit", "too many requests", "concurrency", "请求并发超额"},
     {"1302"},
     "429",
     asks_to_wait},
    {auth,
     {"authentication", "invalid api key", "incorrect api key", "unauthorized"},
     {"1000", "1002"},
     "401"},
    {permission,
     {"permission_error", "permission denied", "forbidden", "not authorized", "no permission",
      "无权访问"},
     {"1220"}},
    {context_overflow, {}, {}, nullptr, suggests_context_overflow},
    {invalid_request,
     {"invalid_request_error", "invalid request", "bad request", "invalid format",
      "invalid parameter", "model not found", "unsupported model", "request too large",
      "request_too_large", "request entity too large", "payload too large", "http 400", "error 400",
      "http 413", "error 413", "http 422", "error 422"},
     {"1210", "1211", "435"}},
    {timeout, {"timeout", "timed out"}},
    {network, {"stream closed", "sse error", "connection reset", "broken pipe"}},
};

// Unlike the phrases of a Rule, these codes are compared as a whole, so "safety" doesn't fit
// "safety_check". They have to be written in lower case.
struct CodeRule {
  ErrorCategory category;
  Words codes;
};
// Asked only for status 429. The same rows stand in kCodes for other statuses, so a new quota code
// belongs in both tables.
const CodeRule kQuotaCodes[] = {
    {provider_quota, {"quota_exceeded", "insufficient_quota", "usage_limit_reached"}},
    {provider_billing, {"usage_not_included"}},
};
// Kept apart from kCodes because classify() needs them before it looks at status 413.
const CodeRule kOverflowCodes[] = {
    {context_overflow,
     {"context_length_exceeded", "context_window_exceeded", "model_context_window_exceeded"}},
};
const CodeRule kCodes[] = {
    {content_policy, {"safety", "content_filter"}},
    {provider_unavailable, {"server_error", "overloaded_error", "server_is_overloaded"}},
    {provider_quota, {"quota_exceeded", "insufficient_quota", "usage_limit_reached"}},
    {provider_billing, {"usage_not_included"}},
    {auth, {"invalid_api_key", "authentication_error"}},
    {rate_limit, {"throttling_error", "rate_limit_exceeded"}},
    {permission, {"permission_error"}},
};
// Such codes say less than the message often does. They are asked last, so that a text about a
// prompt that is too long still wins over "invalid_request_error".
const CodeRule kVagueCodes[] = {
    {invalid_request, {"invalid_prompt", "request_too_large", "invalid_request_error"}},
};

template <std::size_t Size>
std::optional<ErrorCategory> look_up(const CodeRule (&rules)[Size], std::string_view code) {
  for (const auto& [category, codes] : rules) {
    if (std::ranges::find(codes, code) != codes.end()) return category;
  }
  return std::nullopt;
}

// 429 says that something is used up: for now, or until somebody pays.
ErrorCategory classify_too_many(std::string_view text, std::string_view code) {
  // An exact code goes before the wording, and it alone can make a 429 a matter of billing.
  if (const auto known = look_up(kQuotaCodes, code)) return *known;
  const bool used_up =
      contains_any(text,
                   {"insufficient_quota", "usage_limit_reached", "insufficient balance",
                    "not_enough_balance", "not enough balance", "no available resource package",
                    "无可用资源包", "余额不足", "账户已欠费", "额度已用完", "额度不足"}) ||
      mentions_code(text, "1113");
  // Without a sign that the quota is used up, waiting is taken to help: rate_limit is retryable,
  // provider_quota isn't.
  return used_up ? provider_quota : rate_limit;
}

ErrorCategory classify(std::string_view message, std::string_view provider_code, int status) {
  const std::string text = to_lower(message);
  const std::string code = to_lower(trim(provider_code));
  // These statuses decide whatever the code and the text say. A code for a context that is too
  // long therefore counts with status 400, but not with 500.
  if (status == 401) return auth;
  if (status == 402) return provider_quota;
  if (status == 403) return permission;
  if (status == 429) return classify_too_many(text, code);
  if (status >= 500 && status <= 599) return provider_unavailable;
  if (const auto known = look_up(kOverflowCodes, code)) return *known;
  // 413 may mean a conversation with too many tokens or simply too many bytes, such as large
  // images. Only the wording tells them apart.
  if (status == 413) return suggests_context_overflow(text) ? context_overflow : invalid_request;
  if (const auto known = look_up(kCodes, code)) return *known;
  // model_error means here that no row fitted, so the search goes on instead of ending with it.
  if (const auto known = classify_ai_error(message); known != model_error) return known;
  const bool refused = status == 400 || status == 404 || status == 409 || status == 422;
  // With nothing else to go by, a status of 400 gives invalid_request. A missing status arrives as
  // 0 and gives model_error.
  return look_up(kVagueCodes, code).value_or(refused ? invalid_request : model_error);
}

// The hints are names of actions, not texts for reading. Network, timeout, model_error and unknown
// share the default, the one list with a plain "retry".
std::vector<std::string> hints_for(ErrorCategory category) {
  switch (category) {
    case auth:
    case permission:
      return {"open_model_settings", "copy_diagnostics"};
    case rate_limit:
    case provider_unavailable:
      return {"wait_and_retry", "switch_model", "copy_diagnostics"};
    case context_overflow:
      return {"compress_context", "start_new_chat"};
    case provider_quota:
    case provider_billing:
      return {"open_model_settings", "switch_model", "copy_diagnostics"};
    case invalid_request:
    case content_policy:
      return {"copy_diagnostics"};
    default:
      return {"retry", "switch_model", "copy_diagnostics"};
  }
}

// Quota and billing are left out, so the choice made in classify_too_many() also decides whether a
// 429 may be tried again.
bool is_retryable(ErrorCategory category) {
  return category == network || category == rate_limit || category == timeout ||
         category == provider_unavailable;
}

std::optional<std::string> unless_empty(std::string_view text) {
  if (text.empty()) return std::nullopt;
  return std::string(text);
}

std::string_view without_quotes(std::string_view text) {
  while (text.starts_with('"')) text.remove_prefix(1);
  while (text.ends_with('"')) text.remove_suffix(1);
  return text;
}

// The value of `key=value` or `"key": "value"` somewhere in the text.
std::optional<std::string> find_field(std::string_view text, const std::string& key) {
  // The value goes up to a comma or semicolon: "code=1113; message=x" gives "1113" for "code". If
  // nothing is left after trimming, the quoted form below gets its turn.
  if (const std::size_t at = text.find(key + "="); at != std::string_view::npos) {
    const std::string_view rest = text.substr(at + key.size() + 1);
    const auto value = without_quotes(trim(rest.substr(0, rest.find_first_of(",;"))));
    if (!value.empty()) return std::string(value);
  }
  // For `{"code": "1113"}` the search goes from the quoted key to the colon, drops the opening
  // quote and stops at the next one. A number without quotes ends at the comma or the brace.
  const std::size_t at = text.find('"' + key + '"');
  if (at == std::string_view::npos) return std::nullopt;
  const std::size_t colon = text.find(':', at);
  if (colon == std::string_view::npos) return std::nullopt;
  std::string_view rest = trim_start(text.substr(colon + 1));
  while (rest.starts_with('"')) rest.remove_prefix(1);
  return unless_empty(trim(rest.substr(0, rest.find_first_of("\",}"))));
}

std::optional<std::uint16_t> find_status(std::string_view message) {
  const std::string text = to_lower(message);
  for (const std::string_view before : {"http ", "error ", "status "}) {
    const std::size_t at = text.find(before);
    // Only the first place of each word is tried. In "HTTP error 503" no number follows "http ",
    // so "error " finds the 503.
    if (at == std::string::npos) continue;
    std::uint16_t status;
    const char* const end = text.data() + text.size();
    // `status` has no value until the parse succeeds, so it is returned only then. A number too
    // large for 16 bits fails as well and leads to the next word.
    if (std::from_chars(text.data() + at + before.size(), end, status).ec == std::errc()) {
      return status;
    }
  }
  return std::nullopt;
}

}  // namespace

bool says_context_overflow(std::string_view message) {
  const std::string text = to_lower(message);
  // Stricter than the test in kRules: it takes only the named phrases, not the guesses of
  // suggests_context_overflow(). Texts about rates are ruled out first, because "Rate limit: too
  // many tokens" would fit a phrase, though a shorter conversation isn't what it asks for.
  return !contains_any(text, {"rate limit", "too many requests", "throttl"}) &&
         !asks_to_wait(text) && names_context_overflow(text);
}

ErrorCategory classify_ai_error(std::string_view message) {
  const std::string text = to_lower(message);
  // Codes and statuses are looked for within the text here, since there is no separate field for
  // them.
  const auto fits = [&](const Rule& rule) {
    return contains_any(text, rule.phrases) ||
           std::ranges::any_of(rule.codes, [&](auto code) { return mentions_code(text, code); }) ||
           (rule.status && mentions_status(text, rule.status)) || (rule.test && rule.test(text));
  };
  const auto* rule = std::ranges::find_if(kRules, fits);
  // The result is never `unknown`. classify() relies on model_error as the sign that nothing
  // fitted.
  return rule == std::end(kRules) ? model_error : rule->category;
}

AiErrorDetail ai_error_detail(std::string_view message, ErrorCategory category) {
  // The category is taken as given, even if the text points to another one. Fields that the text
  // doesn't name stay without a value.
  return {.category = category,
          .provider = find_field(message, "provider"),
          .provider_code = find_field(message, "code"),
          .provider_message = find_field(message, "message"),
          .request_id = find_field(message, "request_id"),
          .http_status = find_status(message),
          .retryable = is_retryable(category),
          .action_hints = hints_for(category),
          .recovery_constraint = {}};
}

AiProviderError AiProviderError::from_parts(std::string message,
                                            std::optional<std::string> provider,
                                            std::optional<std::string> provider_code,
                                            std::optional<std::uint16_t> http_status) {
  // A missing code or status becomes an empty text or 0, which stands in none of the tables. The
  // parts are moved only after this call has read them.
  const ErrorCategory category =
      classify(message, provider_code.value_or(""), http_status.value_or(0));
  // The advice is added after classify(), so its own words can't influence the category. A 413
  // that means a conversation too long keeps its message, as smaller images wouldn't be the cure.
  if (http_status == 413 && category == invalid_request) {
    message =
        "The request body is too large. Crop images or send attachments in smaller batches. " +
        message;
  }
  return {.message = std::move(message),
          .category = category,
          .provider = std::move(provider),
          .provider_code = std::move(provider_code),
          .http_status = http_status};
}

AiErrorDetail AiProviderError::detail() const {
  // Takes what the provider reported from the members. Only the request id has to be searched for
  // in the message, because it has no member of its own.
  return {.category = category,
          .provider = provider,
          .provider_code = provider_code,
          .provider_message = message,
          .request_id = find_field(message, "request_id"),
          .http_status = http_status,
          .retryable = !delivery_uncertain && is_retryable(category),
          .action_hints = hints_for(category),
          .recovery_constraint =
              delivery_uncertain ? std::optional("model_delivery_uncertain") : std::nullopt};
}

AiFailure AiFailure::provider(const AiProviderError& error) {
  // Only the prefix of the text differs. The category itself travels in the detail, so nobody has
  // to read it from the text again.
  const char* const what =
      error.category == context_overflow ? "AI client error: " : "AI provider error: ";
  return {what + error.message, error.detail()};
}

AiErrorDetail error_detail(const std::exception& failure) {
  const auto* known = dynamic_cast<const AiFailure*>(&failure);
  // The cast gives null for other exceptions. Those get the category `unknown`, which isn't
  // retryable, and whatever fields their text reveals.
  return known ? known->detail : ai_error_detail(failure.what(), unknown);
}

}  // namespace brask
