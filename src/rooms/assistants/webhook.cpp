/*
 * Signs a JSON body and posts it once, with two kinds of signature in the headers for the receiver
 * to check. send_webhook turns the body into text a single time and gives that text to both
 * signing functions and to the request, since a signature holds just for the exact bytes sent.
 * validate_callback_url judges an address separately: send_webhook doesn't call it.
 */
#include "rooms/assistants/webhook.h"

#include <algorithm>
#include <array>

#include "base/crypto/encoding.h"
#include "base/crypto/mac.h"
#include "base/net/http_client.h"
#include "base/net/web_url.h"
#include "base/text/trim.h"

namespace brask {

using namespace std::chrono_literals;

std::string webhook_signature(std::string_view key, std::int64_t timestamp, std::string_view body) {
  // The time is signed along with the body, so neither can be changed alone: time 1700000000 and
  // body {} are signed as "1700000000.{}".
  return "sha256=" + to_hex(hmac_sha256(key, std::to_string(timestamp) + "." + std::string(body)));
}

std::string standard_webhook_signature(std::string_view key, std::string_view message_id,
                                       std::int64_t timestamp, std::string_view body) {
  constexpr std::string_view kPrefix = "whsec_";
  std::string secret(trim(key));
  if (secret.starts_with(kPrefix)) {
    // After the prefix the key is base64 for the bytes to sign with. If that can't be decoded, or
    // gives nothing, the whole trimmed text is the key, prefix included.
    const auto decoded = from_base64(trim(std::string_view(secret).substr(kPrefix.size())));
    if (decoded && !decoded->empty()) secret = *decoded;
  }
  std::string text(message_id);
  text.append(".").append(std::to_string(timestamp)).append(".").append(body);
  return "v1," + to_base64(hmac_sha256(secret, text));
}

void validate_callback_url(const std::string& url) {
  constexpr std::array<std::string_view, 3> kHere{"localhost", "127.0.0.1", "[::1]"};
  const auto parts = parse_web_url(url);
  if (!parts) throw Failure("invalid callbackUrl format");
  if (!parts->host) throw Failure("callbackUrl must contain a valid host");
  if (parts->scheme == "https") return;
  if (parts->scheme != "http") {
    throw Failure("unsupported callbackUrl scheme '" + parts->scheme + "'");
  }
  if (std::ranges::find(kHere, *parts->host) == kHere.end()) {
    throw Failure("callbackUrl must use https (plain http is only permitted for loopback testing)");
  }
}

std::optional<WebhookAnswer> send_webhook(const Webhook& it) {
  constexpr std::size_t kMost = 64 * 1024;
  const std::string body = write_json(it.body);
  const std::string time = std::to_string(it.timestamp);
  const std::string signature = webhook_signature(it.key, it.timestamp, body);
  HttpHeaders headers{
      {"Content-Type", "application/json"},
      {"webhook-id", it.message_id},
      {"webhook-timestamp", time},
      {"webhook-signature", standard_webhook_signature(it.key, it.message_id, it.timestamp, body)},
      {"X-MCP-Subscription-Id", it.subscription_id},
      {"X-Brask-Event", it.event}};
  if (it.delivery_id) headers.emplace_back("X-Brask-Delivery-Id", *it.delivery_id);
  headers.emplace_back("X-Brask-Timestamp", time);
  headers.emplace_back("X-Brask-Signature", signature);
  headers.emplace_back("X-Brask-Signature-256", signature);
  std::optional<WebhookAnswer> answer;
  try {
    within(15s, [&] {
      HttpReply reply =
          HttpClient({.connect_timeout = 5s})
              .send({.url = it.url, .method = "POST", .headers = headers, .body = body});
      // Stored before the body is read, so that a connection that breaks while reading still
      // leaves the caller the status.
      answer = WebhookAnswer{.status = wait_for(reply.head()).status};
      if (it.delivery_id) {
        reply.finish();
      } else {
        answer->body = reply.read_all(kMost);
      }
    });
  } catch (const HttpError&) {
    // The status may have arrived, which is what counts for most.
  }
  return answer;
}

}  // namespace brask
