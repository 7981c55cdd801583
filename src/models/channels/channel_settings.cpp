#include "models/channels/channel_settings.h"

#include <algorithm>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/toml/toml.h"
#include "base/yaml/yaml.h"
#include "models/reasoning/merge_json.h"

namespace brask {

namespace {

using Lines = std::vector<std::string>;

std::string joined(const Lines& lines) {
  std::string text;
  for (const std::string& line : lines) text += line + '\n';
  return text;
}

// Good for YAML and TOML.
std::string double_quoted(std::string_view text) {
  std::string written = "\"";
  for (const char c : text) {
    switch (c) {
      case '\\':
        written += "\\\\";
        break;
      case '"':
        written += "\\\"";
        break;
      case '\n':
        written += "\\n";
        break;
      case '\r':
        written += "\\r";
        break;
      case '\t':
        written += "\\t";
        break;
      default:
        written += c;
    }
  }
  return written + '"';
}

const ChannelModel& first_model(const ModelChannel& channel) {
  if (channel.models.empty()) throw Failure("invalid_channel: select at least one model");
  return channel.models.front();
}

// Without what an edit may change: the channel's entry, and some members beside it.
Json without_channel(Json settings, const char* providers, const std::string& key,
                     std::initializer_list<const char*> choices = {}) {
  JsonObject* const members = settings.object();
  if (!members) throw Failure("what they hold has no names");
  for (const char* choice : choices) members->erase(choice);
  if (Json* const entries = members->find(providers)) {
    if (entries->object()) entries->object()->erase(key);
    if (entries->is_null() || *entries == JsonObject()) members->erase(providers);
  }
  return settings;
}

std::string_view unquoted(std::string_view name) {
  name = trim(name);
  for (const char quote : {'"', '\''}) {
    while (name.starts_with(quote)) name.remove_prefix(1);
    while (name.ends_with(quote)) name.remove_suffix(1);
  }
  return name;
}

// Lines were moved without knowing what each of them means: so what comes out is read again.
bool keeps(const auto& others_in, std::string_view text, const Json& others) {
  try {
    return others_in(text) == others;
  } catch (const Failure&) {
    return false;
  }
}

// --- TOML

// Without a comment; "#" in a text is none.
std::string_view without_comment(std::string_view line) {
  char quote = 0;
  for (std::size_t at = 0; at < line.size(); ++at) {
    const char c = line[at];
    if (quote == 0 && c == '#') return line.substr(0, at);
    if (quote == '"' && c == '\\') {
      ++at;
    } else if (quote == c) {
      quote = 0;
    } else if (quote == 0 && (c == '"' || c == '\'')) {
      quote = c;
    }
  }
  return line;
}

struct TableHeader {
  std::string name;
  bool is_array;
};
std::optional<TableHeader> table_header(std::string_view line) {
  line = trim(without_comment(line));
  const bool is_array = line.starts_with("[[") && line.ends_with("]]");
  if (!is_array && !(line.starts_with('[') && line.ends_with(']') && line.size() >= 2)) {
    return std::nullopt;
  }
  const std::size_t brackets = is_array ? 2 : 1;
  line = line.substr(brackets, line.size() - 2 * brackets);
  std::string name;
  for (std::size_t begin = 0; begin <= line.size();) {
    const std::size_t end = std::min(line.find('.', begin), line.size());
    name += (begin == 0 ? "" : ".") + std::string(trim(line.substr(begin, end - begin)));
    begin = end + 1;
  }
  return TableHeader{std::move(name), is_array};
}

// Whether the line, before any table, says which model is used.
bool chooses_a_model(std::string_view line) {
  const std::size_t equals = line.find('=');
  if (equals == line.npos) return false;
  const std::string_view name = unquoted(line.substr(0, equals));
  return name == "model" || name == "model_provider";
}

// Without the blank lines around them.
void append_part(Lines& to, Lines lines, bool apart) {
  const auto is_filled = [](const std::string& line) { return !is_blank(line); };
  lines.erase(lines.begin(), std::ranges::find_if(lines, is_filled));
  while (!lines.empty() && !is_filled(lines.back())) lines.pop_back();
  if (apart && !lines.empty()) to.emplace_back();
  std::ranges::move(lines, std::back_inserter(to));
}

// --- YAML

// The name that a line gives a value to. A colon within a word ends none.
std::string_view name_in_yaml(std::string_view line) {
  std::size_t colon = line.find(':');
  while (colon != line.npos && !is_blank(line.substr(colon + 1, 1))) {
    colon = line.find(':', colon + 1);
  }
  return unquoted(line.substr(0, colon));
}

// --- JSON

Json parse_object(std::string_view text, const std::string& what) {
  if (is_blank(text)) return JsonObject();
  Json parsed;
  try {
    parsed = parse_json(text);
  } catch (const JsonError&) {
    throw Failure("json_parse_failed: existing " + what + " is not valid JSON");
  }
  if (!parsed.object()) {
    throw Failure("json_parse_failed: existing " + what + " root must be an object");
  }
  return parsed;
}

// The member, made when it is missing.
Json& object_in(Json& parent, std::string_view name, const std::string& what) {
  if (!parent.find(name)) parent.set(name, JsonObject());
  Json& member = parent.member(name);
  if (!member.object()) throw Failure("json_parse_failed: existing " + what + " must be an object");
  return member;
}

const char* by_protocol(const ModelChannel& channel, const std::array<const char*, 4>& words) {
  return words[static_cast<std::size_t>(channel.protocol)];
}

}  // namespace

std::string with_channel_in_yaml(std::string_view before, const ModelChannel& channel) {
  const std::string key = channel.key();
  const auto others_in = [&](std::string_view text) {
    const Json settings = parse_yaml(text);
    return without_channel(settings.is_null() ? JsonObject() : settings, "providers", key);
  };
  Json others;
  try {
    others = others_in(before);
  } catch (const Failure& failure) {
    throw Failure(std::string("yaml_parse_failed: existing settings are not valid YAML: ") +
                  failure.what());
  }
  const char* const api = by_protocol(channel, {"openai-completions", "anthropic-messages",
                                                "openai-completions", "google-generative-ai"});
  const std::string address = channel.protocol == ChannelProtocol::anthropic
                                  ? channel.address_without_version()
                                  : channel.address_with_version();
  Lines block = {"  " + key + ":",
                 "    name: " + double_quoted(channel.name),
                 "    baseUrl: " + double_quoted(address),
                 "    apiKey: " + double_quoted(channel.api_key),
                 std::string("    api: ") + api,
                 "    models:"};
  for (const ChannelModel& model : channel.models) {
    block.push_back("      - id: " + double_quoted(model.id));
    block.push_back("        name: " + double_quoted(model.name()));
  }

  Lines after;
  bool in_providers = false;
  bool skipping = false;  // the channel's entry as it was
  bool inserted = false;
  const auto insert = [&] {
    if (!inserted) after.insert(after.end(), block.begin(), block.end());
    inserted = true;
  };
  for (const std::string_view line : split_lines(before)) {
    const std::size_t indent = std::min(line.find_first_not_of(' '), line.size());
    const std::string_view text = trim(line);
    const bool is_entry = !text.empty() && !text.starts_with('#');
    if (is_entry && indent == 0) {
      if (in_providers) insert();
      in_providers = trim(text.substr(0, text.find(" #"))) == "providers:";
      if (!in_providers && text.starts_with("providers:")) {
        throw Failure("yaml_parse_failed: existing providers must stand on lines of their own");
      }
      skipping = false;
    } else if (is_entry && in_providers && indent == 2) {
      skipping = name_in_yaml(text) == key;
      if (skipping) insert();
    }
    if (!(in_providers && skipping)) after.emplace_back(line);
  }
  if (!inserted && !in_providers) after.emplace_back("providers:");
  insert();
  std::string text = joined(after);
  if (!keeps(others_in, text, others)) {
    throw Failure(
        "yaml_parse_failed: existing settings can't be changed safely; each provider must begin "
        "a line, after two spaces");
  }
  return text;
}

std::string with_channel_in_toml(std::string_view before, const ModelChannel& channel) {
  const std::string key = channel.key();
  const std::string table = "model_providers." + key;
  bool in_table = false;
  Lines top;   // what belongs to no table
  Lines rest;  // the other tables
  bool skipping = false;
  for (const std::string_view line : split_lines(before)) {
    if (const auto header = table_header(line)) {
      skipping = !header->is_array && header->name == table;
      in_table = true;
    }
    if (in_table) {
      if (!skipping) rest.emplace_back(line);
    } else if (!chooses_a_model(line)) {
      top.emplace_back(line);
    }
  }

  const auto others_in = [&](std::string_view text) {
    return without_channel(parse_toml(text), "model_providers", key, {"model", "model_provider"});
  };
  Json others;
  try {
    others = others_in(before);
  } catch (const Failure& failure) {
    throw Failure(std::string("toml_parse_failed: ") + failure.what());
  }

  std::string variable = "BRASK_";
  for (const char c : key) variable += c == '-' ? '_' : to_upper(c);
  Lines after = {"model = " + double_quoted(first_model(channel).id),
                 "model_provider = " + double_quoted(key)};
  append_part(after, std::move(top), false);
  append_part(after,
              {"[" + table + "]", "name = " + double_quoted(channel.name),
               "base_url = " + double_quoted(channel.address()), "wire_api = \"responses\"",
               "env_key = " + double_quoted(variable + "_API_KEY")},
              true);
  append_part(after, std::move(rest), true);
  std::string text = joined(after);
  if (!keeps(others_in, text, others)) {
    throw Failure(
        "toml_parse_failed: existing settings can't be changed safely; each of model_providers "
        "must be a table of its own");
  }
  return text;
}

std::string with_channel_in_claude_settings(std::string_view before, const ModelChannel& channel) {
  Json settings = parse_object(before, "Claude Code settings");
  const std::string& model = first_model(channel).id;
  Json& environment = object_in(settings, "env", "Claude Code env");
  environment.set("ANTHROPIC_BASE_URL", channel.address_without_version());
  environment.set("ANTHROPIC_AUTH_TOKEN", channel.api_key);
  environment.set("ANTHROPIC_MODEL", model);
  environment.set("ANTHROPIC_SMALL_FAST_MODEL",
                  channel.models.size() > 1 ? channel.models[1].id : model);
  settings.set("model", model);
  return write_json_pretty(settings) + "\n";
}

std::string with_channel_in_opencode(std::string_view before, const ModelChannel& channel) {
  Json config = parse_object(before, "opencode config");
  JsonObject models;
  for (const ChannelModel& model : channel.models) {
    JsonObject entry = {{"name", model.name()}};
    if (model.context_window) {
      entry.set("limit",
                {{"context", *model.context_window}, {"output", *model.context_window / 2}});
    }
    models.set(model.id, std::move(entry));
  }
  const char* const package =
      by_protocol(channel, {"@ai-sdk/openai-compatible", "@ai-sdk/anthropic",
                            "@ai-sdk/openai-compatible", "@ai-sdk/google"});
  Json& providers = object_in(config, "provider", "opencode provider");
  merge_json(
      object_in(providers, channel.key(), "opencode provider entry"),
      {{"npm", package},
       {"name", channel.name},
       {"options", {{"baseURL", channel.address_with_version()}, {"apiKey", channel.api_key}}},
       {"models", std::move(models)}});
  return write_json_pretty(config) + "\n";
}

JsonArray with_channel_in_models(const JsonArray& before, const ModelChannel& channel) {
  JsonArray after = before;
  for (const ChannelModel& model : channel.models) {
    Json entry = {{"id", channel.id + ":" + model.id},
                  {"name", channel.name + " / " + model.id},
                  {"provider", by_protocol(channel, {"openai", "anthropic", "deepseek", "gemini"})},
                  {"model_name", model.id},
                  {"base_url", channel.address()},
                  {"api_key", channel.api_key},
                  {"enabled", true},
                  {"category", "general_chat"},
                  {"capabilities", JsonArray{"text_chat"}},
                  {"metadata", {{"brask_provider_id", channel.id}}}};
    if (model.context_window) entry.set("context_window", *model.context_window);
    const auto known = std::ranges::find_if(after, [&](const Json& it) {
      return !it["id"].is_null() && it["id"] == std::as_const(entry)["id"];
    });
    if (known == after.end()) {
      after.push_back(std::move(entry));
      continue;
    }
    // The channel has moved. Its new key isn't for the old service, nor an old login for the new
    // one.
    const auto host = [](const Json& it) { return url_host(it["base_url"].text().value_or("")); };
    if (host(*known) != host(entry)) {
      for (const char* name : {"request_url", "requestUrl", "custom_headers", "customHeaders"}) {
        known->object()->erase(name);
      }
    }
    // The rest is the user's: the model's name, its context window, whether it is switched on.
    for (const char* name : {"provider", "model_name", "base_url", "api_key"}) {
      known->set(name, entry.take(name));
    }
    Json& metadata = known->member("metadata");
    if (!metadata.object()) metadata = JsonObject();
    metadata.set("brask_provider_id", channel.id);
  }
  return after;
}

JsonArray models_of_channel(const JsonArray& models, const ModelChannel& channel) {
  const std::string key = channel.key();
  JsonArray own;
  std::ranges::copy_if(models, std::back_inserter(own), [&](const Json& entry) {
    const auto provider = entry["metadata"]["brask_provider_id"].text();
    const std::string_view id = entry["id"].text().value_or("");
    return (provider && (*provider == key || *provider == channel.id)) ||
           id.starts_with(key + ":") || id.starts_with("brask-" + key + "-") ||
           (!channel.id.empty() && id.starts_with(channel.id + ":"));
  });
  return own;
}

}  // namespace brask
