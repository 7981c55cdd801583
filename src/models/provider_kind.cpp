/*
 * Maps names, addresses and environment variables to what is usual for a request format. Two name
 * tables feed one lookup, and one table of usual values, indexed by the enum, answers for label,
 * base and key. Nothing here keeps state; the environment is read anew on each request for a key.
 */
#include "models/provider_kind.h"

#include <cstdlib>
#include <span>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

struct KindName {
  std::string_view name;
  ProviderKind kind;
};

// Only the given name is trimmed and lowercased, so the names in a table have to be in lower case
// already: " Responses " becomes "responses" and matches, but an entry "Responses" could not.
std::optional<ProviderKind> find_kind(std::string_view name, std::span<const KindName> names) {
  const std::string wanted = to_lower(trim(name));
  for (const KindName& known : names) {
    if (known.name == wanted) return known.kind;
  }
  return std::nullopt;
}

// What is usual for a format: see the functions in the header.
struct Usual {
  std::string_view label;
  std::string_view base;
  std::string_view host;  // of the vendor, who gets the key in the first of these variables
  // The second is null for a format with one variable, which usual_api_key skips.
  std::array<const char*, 2> keys;
};
// In the order of ProviderKind, whose value is the index. The assertion below checks the count but
// not the order, so a new format needs its row at the same place as in the enum.
constexpr Usual kUsual[] = {
    {"OpenAI Responses", "https://api.openai.com/v1", "api.openai.com", {"OPENAI_API_KEY"}},
    {"Anthropic Messages", "https://api.anthropic.com", "api.anthropic.com", {"ANTHROPIC_API_KEY"}},
    {"Chat Completions", "", "api.openai.com", {"OPENAI_API_KEY"}},
    {"Gemini Native",
     "https://generativelanguage.googleapis.com/v1beta",
     "generativelanguage.googleapis.com",
     {"GEMINI_API_KEY", "GOOGLE_API_KEY"}}};
static_assert(std::size(kUsual) == words(ProviderKind{}).size());

const Usual& usual_for(ProviderKind kind) { return kUsual[static_cast<std::size_t>(kind)]; }

}  // namespace

std::string_view format_label(ProviderKind kind) { return usual_for(kind).label; }

std::optional<ProviderKind> parse_provider_kind(std::string_view name) {
  using enum ProviderKind;
  static constexpr KindName kNames[] = {{"openai-responses", openai_responses},
                                        {"responses", openai_responses},
                                        {"response", openai_responses},
                                        {"anthropic", anthropic},
                                        {"claude", anthropic},
                                        {"openai-chat", openai_chat},
                                        {"chat-completions", openai_chat},
                                        {"openai", openai_chat},
                                        {"chat", openai_chat},
                                        {"gemini", gemini},
                                        {"google", gemini},
                                        {"gemini-native", gemini}};
  return find_kind(name, kNames);
}

std::optional<ProviderKind> provider_kind_of_catalog(std::string_view name) {
  using enum ProviderKind;
  static constexpr KindName kNames[] = {{"openai_responses", openai_responses},
                                        {"gemini_native", gemini},
                                        {"glm", openai_chat},
                                        {"kimi", openai_chat},
                                        {"qwen", openai_chat},
                                        {"zhipu", openai_chat},
                                        {"zhipuai", openai_chat},
                                        {"nvidia", openai_chat},
                                        {"aliyun", openai_chat},
                                        {"alibaba", openai_chat},
                                        {"dashscope", openai_chat},
                                        {"minimax", openai_chat},
                                        {"deepseek", openai_chat},
                                        {"moonshot", openai_chat},
                                        {"openrouter", openai_chat},
                                        {"siliconflow", openai_chat},
                                        {"silicon_flow", openai_chat},
                                        {"openai_chat", openai_chat}};
  // The catalogue's own names come first, then those that people use: "deepseek" is found here,
  // "claude" by the second lookup.
  if (const auto kind = find_kind(name, kNames)) return kind;
  return parse_provider_kind(name);
}

ProviderKind provider_kind_for_endpoint(ProviderKind kind, std::string_view url) {
  // The other formats are settled, whatever the address looks like.
  if (kind != ProviderKind::openai_chat) return kind;
  url = trim(url);
  url = url.substr(0, url.find_first_of("?#"));
  url = without_slashes_at_end(url);
  constexpr std::string_view kPath = "/responses";
  return to_lower(url).ends_with(kPath) ? ProviderKind::openai_responses : kind;
}

std::string_view usual_base(ProviderKind kind) { return usual_for(kind).base; }

std::string_view address_that_counts(const std::optional<std::string>& request_url,
                                     std::string_view base) {
  // The result is a view into one of the arguments, which has to live as long as it is used. A
  // blank request address counts as none.
  return trim(request_url && !is_blank(*request_url) ? std::string_view(*request_url) : base);
}

std::optional<std::string> environment_value(const std::string& name) {
  const char* value = std::getenv(name.c_str());
  if (!value || !is_utf8(value) || is_blank(value)) return std::nullopt;
  return std::string(trim(value));
}

std::optional<std::string> usual_api_key(ProviderKind kind, std::string_view url) {
  const Usual& usual = usual_for(kind);
  const auto address = split_url(trim(url));
  // No address means the vendor's usual one. Otherwise both the scheme and the host must match, so
  // plain HTTP to the vendor's own host gets no key.
  const bool is_vendors =
      is_blank(url) || (address && address->scheme == "https" && address->host == usual.host);
  std::optional<std::string> found;
  for (const char* name : usual.keys) {
    // The first variable with a usable value wins: GOOGLE_API_KEY counts when GEMINI_API_KEY is
    // unset or blank.
    if (is_vendors && !found && name) found = environment_value(name);
  }
  return found;
}

}  // namespace brask
