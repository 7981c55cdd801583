#include "models/channels/channel_commands.h"

#include <algorithm>
#include <memory>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/crypto/hash.h"
#include "base/files/json_file.h"
#include "base/files/link_target.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/json/texts_in.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/toml/toml.h"
#include "base/yaml/yaml.h"
#include "models/channels/channel_settings.h"
#include "models/channels/channel_targets.h"
#include "models/channels/settings_secrets.h"
#include "models/engine_settings.h"
#include "models/providers/mask_secrets.h"

namespace brask {

namespace {

using std::chrono::milliseconds;

struct ChannelChange {
  std::string target_id;
  std::string file_path;
  std::string format;
  bool changed = false;
  std::string redacted_before;
  std::string redacted_after;
  std::vector<std::string> warnings;

  static void fields(auto& f, auto& it) {
    f("targetId", it.target_id);
    f("filePath", it.file_path);
    f("format", it.format);
    f("changed", it.changed);
    f("redactedBefore", it.redacted_before);
    f("redactedAfter", it.redacted_after);
    f("warnings", it.warnings);
  }
};

struct Edit {
  const char* format;
  Json (*parse)(std::string_view text);
  std::string (*with_channel)(std::string_view before, const ModelChannel& channel);
};
const Edit* edit_of(std::string_view target) {
  static const std::map<std::string_view, Edit> kEdits = {
      {"omp", {"yaml", parse_yaml, with_channel_in_yaml}},
      {"codex", {"toml", parse_toml, with_channel_in_toml}},
      {"claude-code", {"json", parse_json, with_channel_in_claude_settings}},
      {"opencode", {"json", parse_json, with_channel_in_opencode}}};
  const auto edit = kEdits.find(target);
  return edit == kEdits.end() ? nullptr : &edit->second;
}

std::vector<std::string> warnings_for(std::string_view target, ChannelProtocol protocol) {
  constexpr const char* kBridge = "protocol_needs_openai_bridge";
  const bool anthropic = protocol == ChannelProtocol::anthropic;
  std::vector<std::string> warnings;
  if (target == "codex") {
    if (anthropic || protocol == ChannelProtocol::gemini) warnings.emplace_back(kBridge);
    warnings.emplace_back("codex_env_key_required");
  } else if (target == "claude-code") {
    warnings.emplace_back("claude_profile_uses_config_dir");
    if (!anthropic) warnings.emplace_back(kBridge);
  }
  return warnings;
}

std::string current_text(const std::filesystem::path& file) {
  try {
    const std::string text = read_json_text(file).value_or("");
    if (is_utf8(text)) return text;
  } catch (const Failure&) {
    // Said below.
  }
  throw Failure("io_error: cannot read " + to_utf8(file.native()));
}

// A file that people have linked to its place is changed where it lies. With a key in it, it is for
// its owner alone.
void save(const std::filesystem::path& file, const std::string& text, const std::string& key) {
  const bool has_key = !key.empty() && text.find(key) != text.npos;
  write_json_text(link_target(file), text,
                  {.mode = has_key ? std::optional(kOwnerOnly) : std::nullopt});
}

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

std::string text_of(const Json& from, MemberNames names) {
  return std::string(deciding_text(from, names).value_or(""));
}

// One that is blank counts as missing, but no further name is tried then.
std::string filled_text_of(const Json& from, MemberNames names) {
  return std::string(trim(text_of(from, names)));
}

std::vector<std::string> targets_in(const Json& request) {
  return request["targets"].array() ? texts_in(request["targets"])
                                    : std::vector<std::string>{"brask"};
}

class ChannelSync {
 public:
  ChannelSync(ConfigStore& settings, const DaemonModelCatalog& models,
              const std::filesystem::path& config_file)
      : settings_(settings), models_(models), paths_(ChannelPaths::from_environment(config_file)) {}

  Json targets(const Call& call) const {
    const Json& written = call.params()["channel"];
    ModelChannel channel;
    channel.id = text_of(written, {"id"});
    channel.name = text_of(written, {"name"});
    return {{"targets", to_json(channel_targets(paths_, written.object() ? channel.key() : ""))}};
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
      channel.api_key = text_of(request, {"apiKey", "api_key"});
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
    channel.api_key = text_of(request, {"apiKey", "api_key"});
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
    std::vector<ChannelChange> changes;
    for (const std::string& target : targets_in(request)) {
      changes.push_back(target == "brask" ? change_of_models(channel) : change_of(target, channel));
    }
    JsonArray shown;
    for (const auto& change : changes) shown.push_back(RecordCode<ChannelChange>::write(change));
    return {{"targets", std::move(shown)}};
  }

  Json apply(const Call& call) {
    const Json& request = call.params();
    const ModelChannel channel = read(request, false);
    if (channel.id.empty()) throw Failure("Channel id or name is required");
    const auto alone = applying_.lock();  // what is read may not change before it is saved
    JsonArray applied;
    JsonArray failures;
    for (const std::string& target : targets_in(request)) {
      const auto file = paths_.file(target, channel.key());
      const auto fail = [&](const char* code, const std::string& text) {
        failures.push_back({{"targetId", target}, {"errorCode", code}, {"message", text}});
      };
      if (!file) {
        fail("invalid_target", "Unsupported channel sync target: '" + target + "'");
        continue;
      }
      if (target == "codex" && !answers_responses(channel, proxy())) {
        fail("unsupported_protocol",
             "Codex uses the Responses API only, and there is no answer to it at " +
                 channel.address() + "/responses");
        continue;
      }
      try {
        if (target == "brask") {
          settings_.update(
              "ai.models",
              [&](const Json* now) {
                const JsonArray* models = now ? now->array() : nullptr;
                return Json(with_channel_in_models(models ? *models : JsonArray(), channel));
              },
              call.events());
        } else {
          save(*file, edit_of(target)->with_channel(current_text(*file), channel), channel.api_key);
        }
      } catch (const Failure& failure) {
        if (target == "brask") throw;
        fail("write_failed", failure.what());
        continue;
      }
      applied.push_back({{"targetId", target}, {"filePath", to_utf8(file->native())}});
    }
    return {{"applied", std::move(applied)}, {"partialFailures", std::move(failures)}};
  }

 private:
  static constexpr std::size_t kMostListed = 64;

  FairMutex applying_;

  static Duration limit_in(const Json& request, std::uint64_t usual) {
    const auto wanted = first_natural(request, {"timeoutMs", "timeout_ms"}).value_or(0);
    return milliseconds(wanted == 0 ? usual : std::min<std::uint64_t>(wanted, 60'000));
  }

  static std::string service_key(const ModelChannel& channel) {
    return sha256(std::string(to_word(channel.protocol)) + "\n" +
                  channel_base_url(channel.base_url) + "\n" + channel.api_key);
  }

  ParsedProxy proxy() const { return models_.configured()->proxy; }

  JsonArray models() const {
    const auto document = settings_.document();
    const JsonArray* const models = (*document)["ai"]["models"].array();
    return models ? *models : JsonArray();
  }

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
    channel.api_key = text_of(written, {"apiKey", "api_key"});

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

  ChannelChange change_of(const std::string& target, const ModelChannel& channel) const {
    const Edit* const edit = edit_of(target);
    if (!edit) {
      throw Failure("invalid_target: Unsupported channel sync target '" + target + "'");
    }
    const auto file = *paths_.file(target, channel.key());
    const std::string before = current_text(file);
    const std::string after = edit->with_channel(before, channel);
    const std::vector<std::string> secrets =
        secrets_in({is_blank(before) ? Json() : edit->parse(before), edit->parse(after),
                    Json{{"apiKey", channel.api_key}}});
    return {.target_id = target,
            .file_path = to_utf8(file.native()),
            .format = edit->format,
            .changed = before != after,
            .redacted_before = mask_secrets(before, secrets),
            .redacted_after = mask_secrets(after, secrets),
            .warnings = warnings_for(target, channel.protocol)};
  }

  ChannelChange change_of_models(const ModelChannel& channel) const {
    const JsonArray before = models_of_channel(models(), channel);
    const JsonArray after = models_of_channel(with_channel_in_models(models(), channel), channel);
    const auto secrets = secrets_in({before, after, Json{{"apiKey", channel.api_key}}});
    const auto shown = [&](const JsonArray& models) {
      if (models.empty()) return std::string();
      const Json whole = {{"providerId", channel.id}, {"models", models}};
      return mask_secrets(write_json_pretty(whole) + "\n", secrets);
    };
    return {.target_id = "brask",
            .file_path = to_utf8(paths_.config_file.native()),
            .format = "brask-config",
            .changed = before != after,
            .redacted_before = shown(before),
            .redacted_after = shown(after)};
  }

  ConfigStore& settings_;
  const DaemonModelCatalog& models_;
  const ChannelPaths paths_;
  Guarded<BoundedLruMap<std::string, std::vector<ChannelModel>>> listed_{
      BoundedLruMap<std::string, std::vector<ChannelModel>>(kMostListed)};
};

}  // namespace

void add_channel_commands(Router& router, ConfigStore& settings, const DaemonModelCatalog& models,
                          const std::filesystem::path& config_file) {
  const auto sync = std::make_shared<ChannelSync>(settings, models, config_file);
  router.add("brask_channel_sync_list_targets", [=](Call& call) { return sync->targets(call); });
  router.add("brask_channel_sync_test_connection", [=](Call& call) { return sync->test(call); });
  router.add("brask_channel_sync_fetch_models",
             [=](Call& call) { return sync->fetch_models(call); });
  router.add("brask_channel_sync_preview", [=](Call& call) { return sync->preview(call); });
  router.add("brask_channel_sync_apply", saves("channels"),
             [=](Call& call) { return sync->apply(call); });
}

}  // namespace brask
