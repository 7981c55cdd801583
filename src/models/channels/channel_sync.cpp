/*
 * Shows what a channel would change in the settings of one target, and makes that change. For
 * other programs, the file is read as text and given to the editing function that a table holds
 * for the target. A preview masks the secrets in the texts before and after, while apply() writes
 * the new one. Our own models go another way, since they lie in the ConfigStore as a list. In both
 * ways preview and apply build the new content with the same function, so they agree as long as
 * the settings stay the same between them.
 */
#include "models/channels/channel_sync.h"

#include <map>

#include "base/files/json_file.h"
#include "base/files/link_target.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/toml/toml.h"
#include "base/yaml/yaml.h"
#include "models/channels/channel_settings.h"
#include "models/channels/settings_secrets.h"
#include "models/providers/mask_secrets.h"

namespace brask {

namespace {

constexpr std::string_view kOwnSettings = "brask";

// `parse` only serves to find the secrets for a preview. What gets written comes from
// `with_channel`, which works on the text itself.
struct Edit {
  const char* format;
  Json (*parse)(std::string_view text);
  std::string (*with_channel)(std::string_view before, const ModelChannel& channel);
};
// Gives null for "brask" too, so callers have to deal with our own settings first. The pointer
// stays good, since the map is static and const.
const Edit* edit_of(std::string_view target) {
  static const std::map<std::string_view, Edit> kEdits = {
      {"omp", {"yaml", parse_yaml, with_channel_in_yaml}},
      {"codex", {"toml", parse_toml, with_channel_in_toml}},
      {"claude-code", {"json", parse_json, with_channel_in_claude_settings}},
      {"opencode", {"json", parse_json, with_channel_in_opencode}}};
  const auto edit = kEdits.find(target);
  return edit == kEdits.end() ? nullptr : &edit->second;
}

// An Anthropic channel gives codex two warnings, the bridge and the key, and gives claude-code
// only the one about its directory. For omp and opencode the list is empty.
JsonArray warnings_for(std::string_view target, ChannelProtocol protocol) {
  constexpr const char* kBridge = "protocol_needs_openai_bridge";
  const bool anthropic = protocol == ChannelProtocol::anthropic;
  JsonArray warnings;
  if (target == "codex") {
    if (anthropic || protocol == ChannelProtocol::gemini) warnings.emplace_back(kBridge);
    warnings.emplace_back("codex_env_key_required");
  } else if (target == "claude-code") {
    warnings.emplace_back("claude_profile_uses_config_dir");
    if (!anthropic) warnings.emplace_back(kBridge);
  }
  return warnings;
}

// Where there is no text to read, the result is empty, and the edits start a new file from that.
// Text that isn't UTF-8 ends in the same io_error as a failed read, so it is neither edited nor
// shown.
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
  // An empty key would be found in any text, so it is ruled out first.
  const bool has_key = !key.empty() && text.find(key) != text.npos;
  write_json_text(link_target(file), text,
                  {.mode = has_key ? std::optional(kOwnerOnly) : std::nullopt});
}

}  // namespace

ChannelSync::ChannelSync(ConfigStore& settings, const std::filesystem::path& config_file)
    : settings_(settings), paths_(ChannelPaths::from_environment(config_file)) {}

JsonArray ChannelSync::targets(std::string_view key) const { return channel_targets(paths_, key); }

JsonArray ChannelSync::models() const {
  const auto document = settings_.document();
  // The document is held in a local, so that the list inside it is still there when it is copied.
  // A missing list, or something else in its place, counts as empty.
  const JsonArray* const models = (*document)["ai"]["models"].array();
  return models ? *models : JsonArray();
}

Json ChannelSync::preview(const std::string& target, const ModelChannel& channel) const {
  if (target == kOwnSettings) return preview_of_models(channel);
  const Edit* const edit = edit_of(target);
  if (!edit) {
    throw Failure("invalid_target: Unsupported channel sync target '" + target + "'");
  }
  // Each name in the table of edits has a path, and claude-code has one only with a key. A
  // channel's key is never empty: without a usable id and name it still starts with "channel-".
  const auto file = *paths_.file(target, channel.key());
  const std::string before = current_text(file);
  const std::string after = edit->with_channel(before, channel);
  // Secrets are gathered from both texts, since the old one may hold a key that the new one
  // replaces. The channel's own key is added by itself. A blank text isn't parsed and stands as a
  // null value.
  const std::vector<std::string> secrets =
      secrets_in({is_blank(before) ? Json() : edit->parse(before), edit->parse(after),
                  Json{{"apiKey", channel.api_key}}});
  // The texts are compared before they are masked, so a new key counts as a change even if both
  // look alike afterwards.
  return {{"targetId", target},
          {"filePath", file.native()},
          {"format", edit->format},
          {"changed", before != after},
          {"redactedBefore", mask_secrets(before, secrets)},
          {"redactedAfter", mask_secrets(after, secrets)},
          {"warnings", warnings_for(target, channel.protocol)}};
}

Json ChannelSync::preview_of_models(const ModelChannel& channel) const {
  // Both lists are cut down to this channel, so the preview leaves out the models of others and
  // isn't marked as changed by them.
  const JsonArray before = models_of_channel(models(), channel);
  const JsonArray after = models_of_channel(with_channel_in_models(models(), channel), channel);
  const auto secrets = secrets_in({before, after, Json{{"apiKey", channel.api_key}}});
  const auto shown = [&](const JsonArray& models) {
    // No models give an empty text, as a file that isn't there would, and not an object with an
    // empty list.
    if (models.empty()) return std::string();
    const Json whole = {{"providerId", channel.id}, {"models", models}};
    return mask_secrets(write_json_pretty(whole) + "\n", secrets);
  };
  return {{"targetId", kOwnSettings},        {"filePath", paths_.config_file.native()},
          {"format", "brask-config"},        {"changed", before != after},
          {"redactedBefore", shown(before)}, {"redactedAfter", shown(after)},
          {"warnings", JsonArray()}};
}

std::filesystem::path ChannelSync::apply(const std::string& target, const ModelChannel& channel,
                                         const EventBus& events) const {
  const auto file = paths_.file(target, channel.key());
  if (!file) {
    throw ChannelError("invalid_target", "Unsupported channel sync target: '" + target + "'");
  }
  if (target == kOwnSettings) {
    // The new list is made from the value that the store hands in, and not from models(), so that
    // it builds on what the store has at that moment. Null means that nothing is set yet.
    settings_.update(
        "ai.models",
        [&](const Json* now) {
          const JsonArray* models = now ? now->array() : nullptr;
          return Json(with_channel_in_models(models ? *models : JsonArray(), channel));
        },
        events);
    return *file;
  }
  // Asked before anything is written, so a refusal leaves the file of Codex as it was.
  if (target == "codex" && !answers_responses(channel)) {
    throw ChannelError("unsupported_protocol",
                       "Codex uses the Responses API only, and there is no answer to it at " +
                           channel.address() + "/responses");
  }
  try {
    // edit_of() can't give null here: file() has refused unknown names, and "brask" has returned
    // above. Failures of reading, editing and writing all become write_failed, with their own
    // message kept.
    save(*file, edit_of(target)->with_channel(current_text(*file), channel), channel.api_key);
  } catch (const Failure& failure) {
    throw ChannelError("write_failed", failure.what());
  }
  return *file;
}

}  // namespace brask
