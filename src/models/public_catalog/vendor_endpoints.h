// Whose model service an address is, and which format it speaks.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "models/provider_kind.h"

namespace brask {

// Vendors that want something of their own in a request.
enum class Vendor {
  openai,
  anthropic,
  google,
  deepseek,
  siliconflow,
  dashscope,
  zhipu,
  chatgpt,  // the service behind the subscription, not the API
  moonshot,
  kimi,
  xiaomi,
  nous
};

// The vendor whose own service answers at the address, over HTTPS and its usual port.
std::optional<Vendor> vendor_at(std::string_view url);

// Whether an address that speaks Anthropic's format takes the key as a bearer token, and not in
// "x-api-key".
bool takes_bearer_token(std::string_view url);

// The format as the public catalogue calls it: "openai", "responses", "anthropic" or "gemini".
// A provider that nobody knows is its own format.
std::string catalog_protocol(std::string_view provider, std::string_view url);
// The same as a kind, which is chat completions for the unknown ones.
ProviderKind kind_of_protocol(std::string_view protocol, std::string_view url);

// The catalogue's name for the vendor of an official address, if it speaks this format there.
std::optional<std::string_view> official_provider(std::string_view protocol, std::string_view url);

}  // namespace brask
