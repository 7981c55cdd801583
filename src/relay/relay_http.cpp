#include "relay/relay_http.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/log/log.h"
#include "base/text/numbers.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

constexpr int kMostAttempts = 5;
constexpr std::size_t kMostBody = 4 * 1024 * 1024;

bool is_retryable(int status) {
  constexpr int kPassing[] = {408, 425, 500, 502, 503, 504};
  return std::ranges::find(kPassing, status) != std::end(kPassing);
}
bool is_retryable(const HttpError& error) {
  return error.kind != HttpError::Kind::invalid_request && error.kind != HttpError::Kind::too_large;
}

struct Attempt {
  BufferedRelayResponse response;
  HttpHeaders headers = {};
  std::optional<HttpError> error = {};

  bool is_worth_another() const {
    return error ? is_retryable(*error) : is_retryable(response.status);
  }
};

Attempt try_once(const HttpRequest& request) {
  Attempt it;
  try {
    const HttpReply reply = relay_http_client().send(request);
    const HttpHead head = wait_for(reply.head());
    it.response.status = head.status;
    it.headers = head.headers;
    it.response.body = reply.read_all(kMostBody);
  } catch (const HttpError& error) {
    // What a refusal says in addition isn't worth another failure.
    const int status = it.response.status;
    if (status == 0 || it.response.is_success() || is_retryable(status)) it.error.emplace(error);
  }
  return it;
}

BufferedRelayResponse send_patiently(const HttpRequest& request, const std::string& operation,
                                     int most) {
  for (int count = 1;; ++count) {
    Attempt it = try_once(request);
    if (count == most || !it.is_worth_another()) {
      if (!it.error) return std::move(it.response);
      if (it.error->kind == HttpError::Kind::too_large) {
        throw Failure("Relay control response exceeds the byte limit");
      }
      throw Failure("relay HTTP " + operation + " failed after " + std::to_string(count) +
                    " attempt(s): " + it.error->what());
    }
    const auto delay = retry_delay(count, it.headers);
    log_warning("relay", "Relay HTTP request will retry: operation=" + operation +
                             " attempt=" + std::to_string(count) + "/" + std::to_string(most) +
                             " delay_ms=" + std::to_string(delay.count()) +
                             (it.error ? " error=" + std::string(it.error->what())
                                       : " status=" + std::to_string(it.response.status)));
    sleep_for(delay);
  }
}

}  // namespace

HttpClient relay_http_client() {
  static const HttpClient client({.connect_timeout = 10s, .read_timeout = 30s});
  return client;
}

BufferedRelayResponse send_with_retry(const HttpRequest& request, std::string_view operation,
                                      bool replayable) {
  const std::string name(operation);
  auto response =
      within(120s, [&] { return send_patiently(request, name, replayable ? kMostAttempts : 1); });
  if (!response) throw Failure("relay HTTP " + name + " exceeded the 120s total retry budget");
  return *std::move(response);
}

std::chrono::milliseconds retry_delay(int attempt, const HttpHeaders& headers) {
  if (const auto wish = find_header(headers, "Retry-After")) {
    if (const auto seconds = parse_number<std::uint64_t>(*wish)) {
      return std::chrono::seconds(std::min<std::uint64_t>(*seconds, 5));
    }
  }
  return 300ms * (1 << std::clamp(attempt - 1, 0, 4)) +
         std::chrono::milliseconds(random_value<std::uint32_t>() % 151);
}

HttpHeaders bearer(std::string_view token) {
  return {{"Authorization", "Bearer " + std::string(token)}};
}

}  // namespace brask
