// ProviderKind: the request format of a model service, and what is usual for each.
// ProviderIdentity: who it is.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

namespace brask {

// The request format of a model service.
enum class ProviderKind { openai_responses, anthropic, openai_chat, gemini };
constexpr auto words(ProviderKind) {
  return std::array{"openai-responses", "anthropic", "openai-chat", "gemini"};
}

// As people read it: "Anthropic Messages".
std::string_view format_label(ProviderKind kind);

// How people and model catalogues call them: "claude", " Responses ", "deepseek".
std::optional<ProviderKind> parse_provider_kind(std::string_view name);
std::optional<ProviderKind> provider_kind_of_catalog(std::string_view name);
// A service that speaks chat completions may have an address that speaks another format.
ProviderKind provider_kind_for_endpoint(ProviderKind kind, std::string_view url);

// Where a service of this format is found when nobody says so, in the form of a base. Empty for
// chat completions, which too many speak.
std::string_view usual_base(ProviderKind kind);

// The address that counts, trimmed: the whole one of a request, or else the base, to which the path
// of a format is added. Empty when neither is there.
std::string_view address_that_counts(const std::optional<std::string>& request_url,
                                     std::string_view base);

// A variable of the environment, trimmed; nothing when it is blank or no text.
std::optional<std::string> environment_value(const std::string& name);
// The key in the variable that the vendor of this format is known for, if it is the vendor who
// answers at the address: nobody else gets to see it.
std::optional<std::string> usual_api_key(ProviderKind kind, std::string_view url);

// Who serves the model, as usage records name it.
struct ProviderIdentity {
  std::optional<std::string> provider_name;
  std::optional<std::string> channel_name;
  std::optional<std::string> provider_group;
  std::optional<std::string> provider_instance_id;

  bool operator==(const ProviderIdentity&) const = default;
};

}  // namespace brask
