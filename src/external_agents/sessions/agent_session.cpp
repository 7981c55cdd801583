#include "external_agents/sessions/agent_session.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/log/log.h"
#include "base/text/fill_in.h"

namespace brask {

AgentSession::AgentSession(std::string id, std::string client_id,
                           std::shared_ptr<const AgentHost> host)
    : id(std::move(id)), client_id(std::move(client_id)), host_(std::move(host)) {}

AgentSession::~AgentSession() {
  const CancelShield shield;
  stop("released");
}

AgentLaunch AgentSession::launch(const AgentPlace& place) const {
  return {client_id, id, place.at, *overrides_.lock()};
}

// How its agent is to be started, as far as nobody has said it since we run.
void AgentSession::learn_wishes(const AgentPlace& place) {
  if (const auto metadata = host_->store.find_metadata(id, place.scope)) {
    prefer(AgentFields(*metadata).launch_overrides());
  }
  prefer(host_->workspace_wishes(place.scope));
}

void AgentSession::connect(const AgentPlace& place) {
  if (connection_ && connection_->is_open()) return;
  detach();
  learn_wishes(place);
  const AgentLaunch started = launch(place);
  AgentTransport transport = host_->launch(started);
  is_antigravity_ = transport.is_antigravity;
  is_on_auto_ = false;
  AgentConnection::Handlers handlers{.permit = [host = host_, session = id, client = client_id](
                                                   const acp::PermissionRequest& request) {
    return host->permit(session, client, request);
  }};
  acp::ClientCapabilities ours;
  if (is_antigravity_) {
    ours.elicitation = Json{{"form", JsonObject()}};
    handlers.answer = [host = host_, session = id](const std::string& method, const Json& params) {
      if (method == "elicitation/create") return host->fill_in_form(session, params);
      throw JsonRpcError(JsonRpcError::kNoSuchMethod, "Method not found");
    };
  }
  connection_ =
      std::make_shared<AgentConnection>(client_id, std::move(transport), std::move(handlers));
  *line_.lock() = {.connection = connection_, .is_here = place.at.connection.empty()};
  constexpr auto kPatience = std::chrono::seconds(60);
  other_options_ = host_->greet(started, connection_->initialize(kPatience, ours));
  sign_in_as_machine();
  touch();
  host_->started(id);
}

// The agent, if there is one, has no session for us any more. What it offered stays known.
void AgentSession::detach() {
  updates_ = nullptr;
  remote_id_.clear();
  refused_wish_.reset();
  directory_.clear();
  *line_.lock() = {};
  connection_ = nullptr;
}

void AgentSession::end_connection(std::string_view reason) {
  stop(reason);
  detach();
  publish();
}

void AgentSession::stop(std::string_view reason) {
  const std::shared_ptr<AgentConnection> connection = line_.lock()->connection;
  if (!connection || !connection->is_open()) return;
  log(LogLevel::info, "acp",
      fill_in("ACP connection stopping: client_id={} session_id={} reason={}", client_id, id,
              reason));
  connection->stop();
}

bool AgentSession::is_running() const {
  const std::shared_ptr<AgentConnection> connection = line_.lock()->connection;
  return connection && connection->is_open();
}

std::optional<std::string> AgentSession::account() const {
  const std::shared_ptr<AgentConnection> connection = line_.lock()->connection;
  return connection && connection->is_open() ? connection->account() : std::nullopt;
}

bool AgentSession::is_up_to_date() const {
  if (!is_running()) return false;
  const auto used = account();
  return !used || used == host_->account(launch({}));
}

bool AgentSession::runs_here() const {
  const Line line = *line_.lock();
  return line.is_here && line.connection->is_open();
}

bool AgentSession::stop_if_idle(Clock::time_point since) {
  const auto alone = talking_.try_lock();
  if (!alone || !connection_ || last_used() > since || connection_->work().any()) return false;
  end_connection("idle");
  return true;
}

void AgentSession::catch_up() {
  if (const auto alone = talking_.try_lock()) take_updates();
}

void AgentSession::notify_cancel() {
  const Line line = *line_.lock();
  if (line.connection && !line.remote_id.empty()) {
    line.connection->notify("session/cancel", to_json(acp::SessionRequest{line.remote_id}));
  }
}

std::optional<AgentSession::Steering> AgentSession::start_steering(const std::string& text,
                                                                   const Steer& steer) {
  const Line line = *line_.lock();
  if (!line.connection || !line.connection->is_open() || line.remote_id.empty())
    return std::nullopt;
  const Json meta = line.connection->agent().meta.value_or(Json());
  acp::PromptRequest request{.session_id = line.remote_id, .prompt = {acp::TextContent{text}}};
  const char* method = "_session/steering";
  const bool is_prompt = meta["steering"]["supported"].boolean() != true;
  if (is_prompt) {
    const auto options = options_.get();
    const Json can = options ? Json(options->others) : Json();
    if (can["antigravityCapabilities"]["promptSteering"].boolean() != true) return std::nullopt;
    method = "session/prompt";
  } else {
    request.meta = Json{{"steering", {{"idleBehavior", "promptRequired"}}}};
  }
  auto asked = steer([&] { return line.connection->start(method, to_json(request)); });
  if (!asked) return std::nullopt;
  return Steering{*std::move(asked), is_prompt};
}

void AgentSession::release() {
  constexpr auto kPatience = std::chrono::seconds(5);
  const Line line = *line_.lock();
  if (line.connection && line.connection->is_open() && !line.remote_id.empty()) {
    const Json request = to_json(acp::SessionRequest{line.remote_id});
    try {
      if (line.connection->agent().capabilities.session.close) {
        line.connection->request("session/close", request, kPatience);
      } else {
        line.connection->notify("session/cancel", request);
      }
    } catch (const Failure& failure) {
      log_warning("acp", fill_in("Failed to close ACP remote session: {}", failure.what()));
    }
  }
  stop("session_released");
}

void AgentSession::prefer(const AcpSessionLaunchOverrides& overrides) {
  overrides_.lock()->complete(overrides.normalized());
}

void AgentSession::apply(const acp::Update& update) {
  if (const auto* usage = update.as<acp::UsageUpdate>()) {
    usage_ = AcpSessionContextUsage{usage->used, usage->size, usage->cost};
  } else if (const auto* commands = update.as<acp::CommandsUpdate>()) {
    commands_ = available_commands(commands->commands);
  } else if (const auto* options = update.as<acp::OptionsUpdate>()) {
    take_options(options->options);
  } else {
    return;
  }
  publish();
}

void AgentSession::take_options(std::vector<acp::ConfigOption> options) {
  config_options_ = std::move(options);
  // An agent that also lists its models has no other way to tell that it has changed to another.
  const auto model = session_options(std::nullopt, config_options_).current_model_id;
  if (!models_ || !model) return;
  const auto& known = models_->available;
  if (std::ranges::find(known, *model, &acp::ModelInfo::id) != known.end()) {
    models_->current = *model;
  }
}

bool AgentSession::take_updates() {
  bool any = false;
  while (updates_) {
    auto next = updates_->try_take();
    if (!next) break;
    if (!*next) {
      detach();  // the agent is gone
      publish();
      break;
    }
    any = true;
    if (const auto update = acp::read_session_update(**next)) apply(update->update);
  }
  return any;
}

bool AgentSession::advertises_command(std::string_view name) const {
  return std::ranges::find(commands_, name, &AcpAvailableCommand::name) != commands_.end();
}

AcpSessionOptions AgentSession::offered() const {
  AcpSessionOptions it = session_options(models_, config_options_, prefers_options());
  it.context_usage = usage_;
  it.others = other_options_;
  if (client_id == "omp") tidy_omp_options(it.config_options);
  return it;
}

AcpSessionOptions AgentSession::publish() {
  AcpSessionOptions it = offered();
  it.available_commands = commands_;
  it.selection_unconfirmed = selection_unconfirmed_;
  it.agent_disconnected = remote_id_.empty();
  options_.set(it);
  return it;
}

void AgentSession::save_options(const SessionScope& scope, const AcpSessionOptions& options,
                                bool confirmed) {
  if (refused_wish_) return;  // or the wish would count as fulfilled
  const auto change = [&](SessionMetadata& session) {
    // What the agent hasn't confirmed must not replace what it had.
    if (!confirmed && AgentFields(session).is(kSelectionUnconfirmed)) return false;
    if (options.current_model_id) session.model_name = *options.current_model_id;
    change_custom(session, [&](JsonObject& custom) {
      if (confirmed) custom.erase(kSelectionUnconfirmed);
      custom.set("acpSessionOptions", to_json(options));
    });
    const auto preferred = overrides_.lock();
    if (options.current_model_id) preferred->model_id = options.current_model_id;
    if (const auto thought = confirmed_thought(options)) preferred->thought_level = thought;
    return true;
  };
  if (confirmed || host_->store.find_metadata(id, scope)) {
    host_->store.change_session(id, scope, change);
  }
}

void AgentSession::require_open() const {
  if (remote_id_.empty()) throw protocol_failure("The agent has ended before it was asked");
}

void AgentSession::require_restore(const SessionScope& scope) {
  const std::string remote = remote_id_;
  end_connection("unconfirmed_prompt");
  if (remote.empty()) return;
  change_custom(host_->store, id, scope,
                [&](JsonObject& custom) { bind_remote_session(custom, remote, true); });
}

void AgentSession::stop_after_cancel() {
  const acp::AgentCapabilities& can = connection_->agent().capabilities;
  if (can.load_session || can.session.resume) end_connection("prompt_cancelled");
}

}  // namespace brask
