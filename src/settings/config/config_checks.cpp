#include "settings/config/config_checks.h"

#include <array>

#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "settings/config/config_repair.h"

namespace brask {

namespace {

using enum ModelCapability;
using Findings = std::vector<ConfigDiagnostic>;

std::string quoted(const std::string& text) { return "'" + text + "'"; }

// Gathers what is found in one section.
class Section {
 public:
  Section(Findings& findings, std::string name) : findings_(findings), name_(std::move(name)) {}

  void error(bool wrong, const std::string& message) {
    if (wrong) add(name_, message, "VALIDATION_ERROR", ConfigSeverity::error);
  }
  void warn(bool odd, const std::string& message) {
    if (odd) add(name_, message, "VALIDATION_WARNING", ConfigSeverity::warning);
  }
  void add(const std::string& path, const std::string& message, const std::string& code,
           ConfigSeverity severity) {
    findings_.push_back({path, message, code, severity, ConfigResolution::unchanged});
  }

 private:
  Findings& findings_;
  const std::string name_;
};

template <class T>
bool outside(T value, T low, T high) {
  return value < low || value > high;
}

void check_shell(const GlobalConfig& config, Findings& findings) {
  Section appearance(findings, "appearance");
  appearance.error(is_blank(config.appearance.selection), "Appearance selection must not be empty");

  Section editor(findings, "editor");
  editor.warn(outside(config.editor.font_size, 8u, 72u), "Font size should be between 8 and 72");
  editor.warn(outside(config.editor.tab_size, 1u, 8u), "Tab size should be between 1 and 8");
  editor.warn(outside(config.editor.line_height, 1.0, 3.0),
              "Line height should be between 1.0 and 3.0");

  Section terminal(findings, "terminal");
  terminal.warn(outside(config.terminal.font_size, 8u, 72u),
                "Terminal font size should be between 8 and 72");
  terminal.warn(config.terminal.scrollback > 100'000,
                "Large scrollback buffer may impact performance");
  const std::string& position = config.terminal.terminal_panel_position;
  terminal.warn(position != "right" && position != "bottom",
                "Terminal panel position should be either 'right' or 'bottom'");

  Section workspace(findings, "workspace");
  workspace.warn(config.workspace.max_file_size > 1024 * 1024 * 1024,
                 "Very large max file size may impact performance");
  workspace.warn(config.workspace.exclude_patterns.empty(),
                 "No exclude patterns defined, may scan unnecessary files");
}

void check_app(const AppConfig& app, Findings& findings) {
  Section section(findings, "app");
  section.warn(outside(app.zoom_level, 0.5, 3.0), "Zoom level should be between 0.5 and 3.0");
  section.warn(outside(app.sidebar.width, 200u, 800u),
               "Sidebar width should be between 200 and 800 pixels");
  section.error(!log_level_named(app.logging.level),
                "Invalid app.logging.level " + quoted(app.logging.level) +
                    ": expected one of trace/debug/info/warn/error/off");
}

void check_media(const MediaConfig& media, Findings& findings) {
  Section section(findings, "media");
  for (std::size_t at = 0; at < media.image_services.size(); ++at) {
    const auto& service = media.image_services[at];
    const std::string place = "media.image_services[" + std::to_string(at) + "]: ";
    section.error(is_blank(service.id), place + "service id is required");
    if (!service.enabled) continue;
    section.warn(is_blank(service.model_name) && service.dialect != ImageDialect::chatgpt_codex,
                 place + "model name is empty");
    section.warn(
        is_blank(service.base_url) && !service.request_url && !service.auth.as<SubscriptionAuth>(),
        place + "base url is empty");
    constexpr std::array<std::uint32_t, 3> kMostImages = {10, 6, 1};
    const std::uint32_t most = kMostImages[static_cast<std::size_t>(service.dialect)];
    section.warn(service.params.n && outside(*service.params.n, 1u, most),
                 place + "n must be between 1 and " + std::to_string(most));
  }
  const auto& usual = media.default_image_service;
  section.warn(usual && !media.enabled_image_service(*usual),
               "media.default_image_service: " + quoted(usual.value_or("")) +
                   " is not an enabled image service");
}

// The references from one setting to a model, where only some models will do.
class References {
 public:
  References(const AIConfig& ai, Section& section) : ai_(ai), section_(section) {}

  void check_slot(const char* name, const std::optional<std::string>& id,
                  ModelCapability capability) {
    if (!id || is_usable_model(ai_, *id, capability)) return;
    const std::string path = std::string("ai.default_models.") + name;
    report(path, path + " references unavailable or incapable model " + quoted(*id),
           "DEFAULT_MODEL_INVALID");
  }

  void check_task(const char* name, const char* title, const TaskModelSelection& selection) {
    const auto* fixed = selection.as<FixedModel>();
    if (!fixed || names_chat_model(ai_, fixed->model_id)) return;
    report(
        std::string("ai.task_models.") + name,
        std::string("The ") + title + " task model " + quoted(fixed->model_id) + " does not exist",
        "TASK_MODEL_INVALID");
  }

  void check_default(const std::string& name, const std::string& id) {
    if (names_chat_model(ai_, id)) return;
    report("ai.agent_model_defaults",
           "ai.agent_model_defaults." + name + " references unavailable or incapable model " +
               quoted(id),
           "AGENT_MODEL_DEFAULT_INVALID");
  }
  void check_default(const std::string& name, const SubagentModelSelection& selection) {
    if (const auto* fixed = selection.as<FixedModel>()) check_default(name, fixed->model_id);
  }

 private:
  void report(const std::string& path, const std::string& message, const std::string& code) {
    section_.add(path, message, code, ConfigSeverity::error);
  }

  const AIConfig& ai_;
  Section& section_;
};

void check_ai(const AIConfig& ai, Findings& findings) {
  Section section(findings, "ai");
  if (ai.stream_idle_timeout_secs == 0u) {
    section.add("ai.stream_idle_timeout_secs", "AI stream_idle_timeout_secs must be greater than 0",
                "AI_STREAM_IDLE_TIMEOUT_INVALID", ConfigSeverity::error);
  }
  if (ai.stream_ttft_timeout_secs == 0u) {
    section.add("ai.stream_ttft_timeout_secs", "AI stream_ttft_timeout_secs must be greater than 0",
                "AI_STREAM_TTFT_TIMEOUT_INVALID", ConfigSeverity::error);
  }
  for (std::size_t at = 0; at < ai.models.size(); ++at) {
    const auto& model = ai.models[at];
    if (auto fault = check_model(model, at)) findings.push_back(*std::move(fault));
    if (!model.enabled) continue;
    if (is_blank(model.api_key)) {
      section.add("ai.models[" + std::to_string(at) + "].api_key",
                  "Model " + quoted(model.name) + " has empty API key", "VALIDATION_WARNING",
                  ConfigSeverity::warning);
    }
    section.warn(
        model.supports(text_chat) && model.temperature && outside(*model.temperature, 0.0, 2.0),
        "Model " + quoted(model.name) + " temperature should be between 0 and 2");
  }

  References references(ai, section);
  const auto& slots = ai.default_models;
  references.check_slot("primary", slots.primary, text_chat);
  references.check_slot("fast", slots.fast, text_chat);
  references.check_slot("search", slots.search, search);
  references.check_slot("image_understanding", slots.image_understanding, image_understanding);
  references.check_slot("image_generation", slots.image_generation, image_generation);
  references.check_slot("speech_recognition", slots.speech_recognition, speech_recognition);
  references.check_task("session_title", "session-title", ai.task_models.session_title);
  references.check_task("git_commit", "Git commit", ai.task_models.git_commit);
  if (ai.task_models.git_commit.as<InheritedModel>()) {
    section.add("ai.task_models.git_commit",
                "The Git commit task model cannot inherit a session model", "TASK_MODEL_INVALID",
                ConfigSeverity::error);
  }
  if (ai.agent_model_selections) return;  // they have taken the place of what follows
  const auto& defaults = ai.agent_model_defaults;
  references.check_default("mode", defaults.mode);
  references.check_default("subagents.default", defaults.subagents.standard);
  references.check_default("subagents.fork", defaults.subagents.fork);
  for (const auto& [name, selection] : defaults.subagents.builtin) {
    references.check_default("subagents.builtin." + name, selection);
  }
}

// Whether a request body of the user's own would replace the conversation.
bool overrides_conversation(const AIModelConfig& model) {
  if (!model.custom_request_body) return false;
  try {
    const Json body = parse_json(*model.custom_request_body);
    return body.find("messages") || body.find("input") || body.find("contents");
  } catch (const JsonError&) {
    return false;  // it is no JSON, and so replaces nothing
  }
}

bool is_incremental_without_socket(const std::optional<ResponsesRequestSettings>& settings) {
  return settings && settings->transport == ResponsesTransport::http &&
         settings->context == ResponsesContextMode::incremental;
}

}  // namespace

std::optional<ConfigDiagnostic> check_model(const AIModelConfig& model, std::size_t place) {
  const std::string index = std::to_string(place);
  const auto fault = [&](const std::string& field, const std::string& code,
                         const std::string& message) {
    return ConfigDiagnostic{.path = "ai.models[" + index + "]." + field,
                            .message = message,
                            .code = "MODEL_" + code + "_INVALID",
                            .severity = ConfigSeverity::error};
  };
  const std::string who = "Model " + quoted(model.name) + " ";
  const std::string at = " at index " + index;

  if (!model.supports(text_chat)) {
    const auto unwanted = AIModelConfig(model).drop_inapplicable_fields();
    if (!unwanted.empty()) {
      std::string code = unwanted.front();
      for (char& c : code) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
      return fault(unwanted.front(), code,
                   who + "has text-generation-only field " + unwanted.front() + at);
    }
  }
  if (!model.enabled) return std::nullopt;
  if (is_incremental_without_socket(model.responses) ||
      is_incremental_without_socket(model.responses_defaults)) {
    return fault("responses", "RESPONSES",
                 who + "incremental context requires WebSocket transport");
  }
  if (model.max_images_per_request == 0u) {
    return fault("max_images_per_request", "MAX_IMAGES",
                 who + "max_images_per_request must be greater than 0" + at);
  }
  if (model.max_images_per_request && overrides_conversation(model)) {
    return fault("max_images_per_request", "MAX_IMAGES",
                 who +
                     "custom_request_body cannot override messages, input, or contents when "
                     "max_images_per_request is configured" +
                     at);
  }
  if (is_blank(model.name)) return fault("name", "NAME", "Model name is required" + at);
  if (is_blank(model.provider))
    return fault("provider", "PROVIDER", "Model provider is required" + at);
  constexpr std::uint32_t kSmallestWindow = 32'000;
  if (model.supports(text_chat)) {
    if (model.context_window && *model.context_window < kSmallestWindow) {
      return fault("context_window", "CONTEXT_WINDOW",
                   who + "context_window must be at least " + std::to_string(kSmallestWindow) + at);
    }
    if (model.max_tokens == 0u) {
      return fault("max_tokens", "MAX_TOKENS", who + "max_tokens must be greater than 0" + at);
    }
  }
  if (const auto wrong = model.reasoning ? model.reasoning->fault() : std::nullopt) {
    return fault("reasoning", "REASONING",
                 who + "reasoning config is invalid" + at + ": " + *wrong);
  }
  return std::nullopt;
}

std::vector<ConfigDiagnostic> check_config(const GlobalConfig& config) {
  Findings findings;
  check_ai(config.ai, findings);
  check_shell(config, findings);
  check_app(config.app, findings);
  check_media(config.media, findings);
  return findings;
}

std::optional<std::string> errors_in(const std::vector<ConfigDiagnostic>& findings,
                                     const std::string& text) {
  std::string errors;
  for (const auto& finding : findings) {
    if (finding.severity != ConfigSeverity::error) continue;
    errors += (errors.empty() ? text + ": " : ", ") + finding.path + ": " + finding.message;
  }
  if (errors.empty()) return std::nullopt;
  return errors;
}

}  // namespace brask
