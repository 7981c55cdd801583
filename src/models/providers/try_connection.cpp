/*
 * Tests a model service in steps, from what can be told without asking it to a real request. A
 * wrong address or a lacking key ends the test early; then either the models are listed or the
 * chosen model gets a tiny question. Each outcome goes through one helper that builds the reply,
 * and failures get a message code from the kind of error or from its words.
 */
#include "models/providers/try_connection.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <string>

#include "base/net/proxy_login.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "models/providers/ask_model.h"
#include "models/providers/mask_secrets.h"
#include "models/providers/model_listing.h"

namespace brask {

namespace {

// Holds for the question to the model; the listing of models isn't run under it.
constexpr auto kLimit = std::chrono::seconds(25);

// What the user may have to look after. From the words of the text, since services and proxies have
// no codes in common.
std::optional<std::string> message_code(std::string_view text) {
  // The order decides when several groups fit. "TLS handshake with proxy timed out" has words of
  // all three and counts as a certificate matter, and "proxy connection refused" as a proxy
  // matter.
  const std::string lower = to_lower(text);
  if (contains_any(lower, {"certificate", "cert", "tls", "ssl", "handshake", "self-signed",
                           "self signed", "unknown issuer"})) {
    return "tls_or_certificate_issue";
  }
  if (contains_any(lower, {"proxy", "tunnel"})) return "proxy_issue";
  if (contains_any(lower, {"connection failed", "could not reach", "dns", "network",
                           "connection refused", "connection was refused", "connection reset",
                           "connection closed", "timed out", "timeout"})) {
    return "network_issue";
  }
  return std::nullopt;
}

// The kind is surer than the words, so a certificate error is settled before the text is looked
// at. Proxy trouble has to be read from the text. Of the other kinds, two give no code and the
// rest count as network trouble.
std::optional<std::string> message_code(const HttpError& error) {
  using enum HttpError::Kind;
  if (error.kind == certificate) return "tls_or_certificate_issue";
  if (contains_any(to_lower(error.what()), {"proxy", "tunnel"})) return "proxy_issue";
  return error.kind == invalid_request || error.kind == too_large
             ? std::nullopt
             : std::optional<std::string>("network_issue");
}

// Whether a custom header brings the login, so that no API key is needed. Names are compared in
// lower case, so "X-Api-Key" counts; new names in the list must be lower case too.
bool has_own_login(const ProviderAccess& access) {
  constexpr std::array kNames = {"api-key", "x-api-key", "authorization", "x-goog-api-key"};
  return std::ranges::any_of(access.custom_headers, [&](const auto& header) {
    return std::ranges::find(kNames, to_lower(header.first)) != kNames.end();
  });
}

// The model's answer to a question that costs next to nothing.
std::string ask(const ProviderAccess& access, const CountReply& count) {
  EngineSettings config = access.settings();
  config.count_reply = count;
  config.max_output_tokens = 32;
  config.parallel_tool_calls = false;
  // The user wants to know what happens now.
  config.request_max_retries = 0;
  config.stream_max_retries = 0;
  config.retry_budget_s = 0;

  const std::string answer =
      ask_model(config, "You are a connectivity probe. Reply briefly with OK.", "Reply with OK.",
                "conn-test");
  // An empty answer still shows that the service replied, so the result gets a text to show.
  return answer.empty() ? "OK" : answer;
}

}  // namespace

Json try_connection(const ProviderAccess& access, const PublicCatalogService& known,
                    const CountReply& count) {
  using Text = std::optional<std::string>;
  const Deadline start = Clock::now();
  try_proxy_logins_again();
  const auto elapsed = [&] {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  };
  // Success means that there is an answer, so a failure has to pass nullopt, as the helper below
  // does.
  const auto answered = [&](const Text& said, const Text& code = {}, const Text& fault = {}) {
    return Json{{"success", said.has_value()},
                {"response_time_ms", elapsed()},
                {"model_response", said},
                {"message_code", code},
                {"error_details", fault}};
  };
  const auto failed = [&](const Text& code, const std::string& fault) {
    return answered(std::nullopt, code, fault);
  };
  const auto address = access.web_address();
  if (!address) return failed("invalid_url", "Invalid base URL: '" + access.base_url + "'");
  // A service on this machine may do without a key; any other needs a key or a login in its
  // headers.
  if (!is_loopback_url(*address) && !access.api_key && !has_own_login(access)) {
    return failed("missing_api_key", "API key is required for provider '" + access.provider +
                                         "' at '" + access.base_url + "'");
  }
  try {
    // Only for the comparison: " Default " counts as no choice, while the question is asked with
    // the settings from access.
    const std::string model = to_lower(trim(access.model_name.value_or("")));
    if (model.empty() || model == "default") {
      const std::string models = std::to_string(list_models(access, known).size());
      return answered("Connected (" + models + " models available)");
    }
    // No value means that the time ran out, which is reported as network trouble.
    const auto reply = within(kLimit, [&] { return ask(access, count); });
    if (reply) return answered(reply);
    return failed("network_issue",
                  "Connection test timed out after " + std::to_string(elapsed()) + " ms");
  } catch (const HttpError& error) {
    return failed(message_code(error), error.what());
  } catch (const Failure& failure) {
    // Secrets are masked first, and both the code and the details come from the masked text.
    const std::string details = mask_secrets(failure.what(), access.secrets());
    return failed(message_code(details), details);
  }
}

}  // namespace brask
