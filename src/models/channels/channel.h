// A channel: a model service that the user registers once, and shares between this program and
// other coding agents.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/deadline.h"
#include "base/json/record.h"
#include "models/catalog/configured_models.h"

namespace brask {

enum class ChannelProtocol { openai, anthropic, deepseek, gemini };
constexpr auto words(ChannelProtocol) {
  return std::array{"openai-compatible", "anthropic-compatible", "deepseek", "gemini"};
}
constexpr auto old_words(ChannelProtocol) {
  return std::array{std::pair{"openai", ChannelProtocol::openai},
                    std::pair{"anthropic", ChannelProtocol::anthropic}};
}
// In any case. Throws Failure for another one.
ChannelProtocol parse_channel_protocol(std::string_view name);

struct ChannelModel {
  std::string id;
  std::optional<std::string> display_name;
  std::optional<std::string> owned_by;
  std::optional<std::uint32_t> context_window;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("displayName", it.display_name);
    f("ownedBy", it.owned_by);
    f("contextWindow", it.context_window);
  }
  const std::string& name() const { return display_name ? *display_name : id; }
  bool operator==(const ChannelModel&) const = default;
};

struct ModelChannel {
  std::string id;
  std::string name;
  ChannelProtocol protocol = ChannelProtocol::openai;
  std::string base_url;
  std::string api_key;
  std::vector<ChannelModel> models;  // those that the user has chosen

  // What it goes by in the settings of other programs: letters, digits and single hyphens.
  std::string key() const;

  // Its address without what people copy along, such as "/chat/completions". Programs differ in
  // whether they add the version of the protocol by themselves: for them it is there or not. A
  // service of OpenAI's format has it in its address or needs none.
  std::string address() const;
  std::string address_with_version() const;
  std::string address_without_version() const;
};

// Without white space and slashes at the ends.
std::string channel_base_url(std::string_view written);

// Why a channel lists no models, or another program can't have it.
struct ChannelError : Failure {
  ChannelError(std::string code, const std::string& text, std::optional<int> status = {})
      : Failure(text), code(std::move(code)), status(status) {}
  const std::string code;  // "unauthorized", "connect_failed" and the like
  const std::optional<int> status;
};

// Asks the service for its models. Throws ChannelError, without the key in its text, nor how to get
// through the user's proxy.
std::vector<ChannelModel> list_channel_models(const ModelChannel& channel, const ParsedProxy& proxy,
                                              Duration limit);

// Asks whether the service takes requests of the Responses format. That costs nothing.
bool answers_responses(const ModelChannel& channel);

}  // namespace brask
