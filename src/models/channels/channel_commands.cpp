#include <algorithm>
#include <filesystem>
#include <memory>

#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/crypto/hash.h"
#include "base/json/first_member.h"
#include "base/json/text_of.h"
#include "base/json/texts_in.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/catalog/model_catalog.h"
#include "models/channels/channel_sync.h"
#include "models/commands.h"

namespace brask {

namespace {

using std::chrono::milliseconds;

std::string usual_url(ChannelProtocol protocol) {
  switch (protocol) {
    case ChannelProtocol::anthropic:
      return std::string(usual_base(ProviderKind::anthropic));
    case ChannelProtocol::deepseek:
      return "https://api.deepseek.com/v1";
    case ChannelProtocol::gemini:
      return std::string(usual_base(ProviderKind::gemini));
    case ChannelProtocol::openai:
      break;
  }
  return std::string(usual_base(ProviderKind::openai_responses));
}

// One that is blank counts as missing, but no further name is tried then.
std::string filled_text_of(const Json& from, MemberNames names) {
  return filled_deciding_text(from, names).value_or("");
}

std::vector<std::string> targets_in(const Json& request) {
  return request["targets"].array() ? texts_in(request["targets"])
                                    : std::vector<std::string>{"brask"};
}

class ChannelCommands {
 public:
  ChannelCommands(ConfigStore& settings, const DaemonModelCatalog& models,
                  const std::filesystem::path& config_file)
      : models_(models), sync_(settings, config_file) {}

  Json targets(const Call& call) const {
    const Json& written = call.params()["channel"];
    ModelChannel channel;
    channel.id = text_of(written, {"id"}).value_or("");
    channel.name = text_of(written, {"name"}).value_or("");
    return {{"targets", sync_.targets(written.object() ? channel.key() : "")}};
  }

  Json test(const Call& call) const {
    const Json& request = call.params();
    const Deadline start = Clock::now();
    JsonObject answer;
    try {
      ModelChannel channel;
      const std::string protocol = filled_text_of(request, {"protocol"});
      channel.protocol = parse_channel_protocol(protocol.empty() ? "openai" : protocol);
      channel.base_url = filled_text_of(request, {"baseUrl", "base_url"});
      channel.api_key = text_of(request, {"apiKey", "api_key"}).value_or("");
      const auto models = list_channel_models(channel, proxy(), limit_in(request, 2000));
      answer = {{"ok", true},
                {"status", 200},
                {"message", models.empty() ? "connection succeeded but no models were listed"
                                           : std::to_string(models.size()) + " models available"}};
    } catch (const ChannelError& error) {
      answer = {{"ok", false}, {"errorCode", error.code}, {"message", error.what()}};
      if (error.status) answer.set("status", *error.status);
    } catch (const Failure& failure) {
      answer = {{"ok", false}, {"errorCode", "unsupported_protocol"}, {"message", failure.what()}};
    }
    answer.set("latencyMs", std::chrono::duration_cast<milliseconds>(Clock::now() - start).count());
    return answer;
  }

  Json fetch_models(const Call& call) {
    const Json& request = call.params();
    const auto required = [&](const char* name, const char* other) {
      std::string text = filled_text_of(request, {name, other});
      if (text.empty()) throw Failure(std::string("invalid_channel: ") + name + " is required");
      return text;
    };
    ModelChannel channel;
    const std::string protocol = required("protocol", "protocol");
    channel.base_url = required("baseUrl", "base_url");
    channel.api_key = text_of(request, {"apiKey", "api_key"}).value_or("");
    channel.protocol = parse_channel_protocol(protocol);
    try {
      const auto models = list_channel_models(channel, proxy(), limit_in(request, 20'000));
      listed_.lock()->put(service_key(channel), models);
      return {{"models", to_json(models)}};
    } catch (const ChannelError& error) {
      throw Failure(error.code + ": " + error.what());
    }
  }

  Json preview(const Call& call) {
    const Json& request = call.params();
    const std::string protocol = filled_text_of(request["channel"], {"protocol"});
    if (!protocol.empty()) parse_channel_protocol(protocol);
    const ModelChannel channel = read(request, true);
    JsonArray changes;
    for (const std::string& target : targets_in(request)) {
      changes.push_back(sync_.preview(target, channel));
    }
    return {{"targets", std::move(changes)}};
  }

  Json apply(const Call& call) {
    const Json& request = call.params();
    const ModelChannel channel = read(request, false);
    if (channel.id.empty()) throw Failure("Channel id or name is required");
    JsonArray applied;
    JsonArray failures;
    for (const std::string& target : targets_in(request)) {
      try {
        const auto file = sync_.apply(target, channel, call.events());
        applied.push_back({{"targetId", target}, {"filePath", to_utf8(file.native())}});
      } catch (const ChannelError& error) {
        failures.push_back(
            {{"targetId", target}, {"errorCode", error.code}, {"message", error.what()}});
      }
    }
    return {{"applied", std::move(applied)}, {"partialFailures", std::move(failures)}};
  }

 private:
  static constexpr std::size_t kMostListed = 64;

  static Duration limit_in(const Json& request, std::uint64_t usual) {
    const auto wanted = first_natural(request, {"timeoutMs", "timeout_ms"}).value_or(0);
    return milliseconds(wanted == 0 ? usual : std::min<std::uint64_t>(wanted, 60'000));
  }

  static std::string service_key(const ModelChannel& channel) {
    return sha256(std::string(to_word(channel.protocol)) + "\n" +
                  channel_base_url(channel.base_url) + "\n" + channel.api_key);
  }

  ParsedProxy proxy() const { return models_.configured()->proxy; }

  // With the models that are chosen, as far as they are known. Without a choice it may have all.
  ModelChannel read(const Json& request, bool all_without_choice) {
    const Json& written = request["channel"];
    ModelChannel channel;
    channel.id = filled_text_of(written, {"id", "name"});
    channel.name = filled_text_of(written, {"name"});
    if (channel.name.empty()) channel.name = channel.id.empty() ? "custom-channel" : channel.id;
    const std::string protocol = to_lower(filled_text_of(written, {"protocol"}));
    channel.protocol = from_word<ChannelProtocol>(protocol).value_or(ChannelProtocol::openai);
    channel.base_url = filled_text_of(written, {"baseUrl", "base_url"});
    if (channel.base_url.empty()) channel.base_url = usual_url(channel.protocol);
    channel.api_key = text_of(written, {"apiKey", "api_key"}).value_or("");

    std::vector<ChannelModel> known;
    if (const JsonArray* given = request["models"].array()) {
      for (const Json& model : *given) {
        try {
          known.push_back(from_json<ChannelModel>(model));
        } catch (const JsonError&) {
          // The others are still good.
        }
      }
    }
    if (known.empty()) {
      const auto listed = listed_.lock();
      if (const auto* found = listed->find(service_key(channel))) known = *found;
    }
    const auto chosen = texts_in(first_member(request, {"selectedModelIds", "selected_model_ids"}));
    if (chosen.empty() && all_without_choice) channel.models = known;
    for (const std::string& text : chosen) {
      const std::string id(trim(text));
      if (id.empty()) continue;
      const auto found = std::ranges::find_if(
          known, [&](const auto& model) { return equal_ignoring_case(model.id, id); });
      ChannelModel model = found == known.end() ? ChannelModel{.id = id} : *found;
      if (std::ranges::find(channel.models, model.id, &ChannelModel::id) == channel.models.end()) {
        channel.models.push_back(std::move(model));
      }
    }
    return channel;
  }

  const DaemonModelCatalog& models_;
  const ChannelSync sync_;
  Guarded<BoundedLruMap<std::string, std::vector<ChannelModel>>> listed_{
      BoundedLruMap<std::string, std::vector<ChannelModel>>(kMostListed)};
};

}  // namespace

void add_channel_commands(Router& router, ConfigStore& settings, const DaemonModelCatalog& models,
                          const std::filesystem::path& config_file) {
  const auto all = std::make_shared<ChannelCommands>(settings, models, config_file);
  router.add("brask_channel_sync_list_targets", [=](Call& call) { return all->targets(call); });
  router.add("brask_channel_sync_test_connection", [=](Call& call) { return all->test(call); });
  router.add("brask_channel_sync_fetch_models",
             [=](Call& call) { return all->fetch_models(call); });
  router.add("brask_channel_sync_preview", [=](Call& call) { return all->preview(call); });
  router.add("brask_channel_sync_apply", saves("channels"),
             [=](Call& call) { return all->apply(call); });
}

}  // namespace brask
