// Webhooks: how a cloud assistant is told something. It can check in two ways that it was us.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

struct Webhook {
  std::string url;
  std::string key;
  std::string message_id;
  std::string subscription_id;
  std::string event;
  std::optional<std::string> delivery_id = {};
  std::int64_t timestamp = 0;
  Json body;
};
struct WebhookAnswer {
  int status = 0;
  std::string body = {};  // empty after a delivery, since nobody waits for it
};

// Sends it once. Nothing when there is no answer within 15 seconds.
std::optional<WebhookAnswer> send_webhook(const Webhook& webhook);

// "sha256=…", of the time and the body.
std::string webhook_signature(std::string_view key, std::int64_t timestamp, std::string_view body);
// As Standard Webhooks have it: "v1,…", of the id as well.
std::string standard_webhook_signature(std::string_view key, std::string_view message_id,
                                       std::int64_t timestamp, std::string_view body);

// Throws Failure unless an assistant may be reached there.
void validate_callback_url(const std::string& url);

}  // namespace brask
