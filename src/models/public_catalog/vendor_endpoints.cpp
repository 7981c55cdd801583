/*
 * Tells from an address whose service it is, and from that and the format which catalogue name and
 * which kind of key header belong to it. vendor_at is the base: it compares the host with a fixed
 * table, and both takes_bearer_token and official_provider give up when it finds nothing. The
 * format comes from the provider's name, but the address may change it, so the functions that need
 * it take both.
 */
#include "models/public_catalog/vendor_endpoints.h"

#include <algorithm>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

std::optional<Vendor> vendor_at(std::string_view url) {
  using enum Vendor;
  struct Host {
    std::string_view name;  // one with a dot before it has any name there
    Vendor vendor;
  };
  // The names must be in lower case and without a final dot, since the comparison below is exact.
  // A new vendor also needs its case in the switches further down, or it falls to their defaults.
  static constexpr Host kHosts[] = {{"api.openai.com", openai},
                                    {"api.anthropic.com", anthropic},
                                    {"generativelanguage.googleapis.com", google},
                                    {"api.deepseek.com", deepseek},
                                    {"api.siliconflow.cn", siliconflow},
                                    {"api.siliconflow.com", siliconflow},
                                    {"dashscope.aliyuncs.com", dashscope},
                                    {"dashscope-intl.aliyuncs.com", dashscope},
                                    {".maas.aliyuncs.com", dashscope},
                                    {"open.bigmodel.cn", zhipu},
                                    {"api.z.ai", zhipu},
                                    {"chatgpt.com", chatgpt},
                                    {"api.moonshot.cn", moonshot},
                                    {"api.moonshot.ai", moonshot},
                                    {"api.kimi.com", kimi},
                                    {"api.xiaomimimo.com", xiaomi},
                                    {"token-plan-cn.xiaomimimo.com", xiaomi},
                                    {"inference-api.nousresearch.com", nous}};
  const auto parts = split_url(trim(url));
  if (!parts || parts->scheme != "https" || parts->port != "443") return std::nullopt;
  const auto found = std::ranges::find_if(kHosts, [&](const Host& host) {
    // The leading dot stays part of the comparison, so "x.maas.aliyuncs.com" matches and
    // "maas.aliyuncs.com" alone doesn't. Other names must be equal as a whole, which keeps out
    // "api.openai.com.example".
    return host.name.starts_with('.') ? parts->host.ends_with(host.name) : parts->host == host.name;
  });
  return found == std::end(kHosts) ? std::nullopt : std::optional(found->vendor);
}

bool takes_bearer_token(std::string_view url) {
  const auto vendor = vendor_at(url);
  if (!vendor) return false;
  // No check is needed before the arrow: vendor_at has already split the same trimmed address.
  const std::string path = split_url(trim(url))->path;
  const auto is_below = [&](std::string_view place) {
    // The size is compared first, so the index is read only when the path is longer than the
    // place.
    return path.starts_with(place) && (path.size() == place.size() || path[place.size()] == '/');
  };
  switch (*vendor) {
    case Vendor::zhipu:
    case Vendor::nous:
      return true;
    case Vendor::kimi:
      return is_below("/coding");
    case Vendor::moonshot:
    case Vendor::xiaomi:
      return is_below("/anthropic");
    default:
      return false;
  }
}

std::string catalog_protocol(std::string_view provider, std::string_view url) {
  // The value of the ProviderKind is the index here, so the order must follow that enum. The
  // assertion below notices a different count, but not a different order.
  static constexpr std::array kProtocols = {"responses", "anthropic", "openai", "gemini"};
  static_assert(kProtocols.size() == words(ProviderKind{}).size());
  const auto kind = provider_kind_of_catalog(provider);
  if (!kind) return to_lower(trim(provider));
  return kProtocols[static_cast<std::size_t>(provider_kind_for_endpoint(*kind, url))];
}

ProviderKind kind_of_protocol(std::string_view protocol, std::string_view url) {
  const auto kind = provider_kind_of_catalog(protocol);
  return kind ? provider_kind_for_endpoint(*kind, url) : ProviderKind::openai_chat;
}

std::optional<std::string_view> official_provider(std::string_view protocol, std::string_view url) {
  const auto vendor = vendor_at(url);
  // The protocol must be a known one, because kind_of_protocol takes unknown ones for chat
  // completions: "mistral" at OpenAI's address would otherwise pass as "openai".
  if (!vendor || !provider_kind_of_catalog(protocol)) return std::nullopt;
  const ProviderKind kind = kind_of_protocol(protocol, url);
  const bool chat = kind == ProviderKind::openai_chat;
  const bool anthropic = kind == ProviderKind::anthropic;
  const bool responses = kind == ProviderKind::openai_responses;
  const auto when = [](bool spoken, std::string_view name) {
    return spoken ? std::optional(name) : std::nullopt;
  };
  switch (*vendor) {
    case Vendor::openai:
      return when(chat || responses, "openai");
    case Vendor::anthropic:
      return when(anthropic, "anthropic");
    case Vendor::google:
      return when(kind == ProviderKind::gemini, "google");
    case Vendor::deepseek:
      return when(chat || anthropic, "deepseek");
    case Vendor::siliconflow:
      return when(chat, "siliconflow");
    case Vendor::dashscope:
      return when(chat, "dashscope");
    case Vendor::zhipu:
      return when(chat || anthropic, "zhipuai");
    // Vendors that are known by address but have no case above end here, so no catalogue entry is
    // tied to them.
    default:
      return std::nullopt;
  }
}

}  // namespace brask
