/*
 * Starts the agent of a chat and keeps what it tells about itself. connect() launches it, puts its
 * connection on the line that AgentSession shares with other tasks, and shakes hands. Later
 * take_updates() drains what has arrived, apply() sorts it into models, options, commands and
 * usage, and publish() shows the result to those who watch the chat. save_options() stores it for
 * the next agent, while detach() empties the line and leaves the offer as it was.
 */
#include <algorithm>
#include <chrono>

#include "external_agents/sessions/agent_session.h"

namespace brask {

// How the agent is to be started, as far as nobody has said it since we run.
void AgentTalk::learn_wishes(const AgentPlace& place) {
  // The chat's own record goes first, because prefer() only adds what isn't known yet. The
  // workspace fills what is left.
  if (const auto metadata = host_->store.find_metadata(chat_.id, place.scope)) {
    chat_.prefer(AgentFields(*metadata).launch_overrides());
  }
  chat_.prefer(host_->setup.workspace_wishes(place.scope));
}

// That may take minutes on another machine, so whoever stops the agent ends it, too.
AgentTransport AgentTalk::launch(const AgentLaunch& wanted, const CancelToken& token) {
  // Taken before the other token is put in place, to tell afterwards who has cancelled.
  const CancelToken outer = CancelToken::current();
  try {
    const UseToken use(token);
    AgentTransport transport = host_->setup.launch(wanted);
    // The launch may come back normally although it was cancelled meanwhile; its agent must not be
    // used then.
    throw_if_cancelled();
    return transport;
  } catch (const Cancelled&) {
    // When the task itself was cancelled, that goes on upwards. When only stop() was called, the
    // task lives on and gets an ordinary failure.
    if (outer.cancelled()) throw;
    throw AgentFailure(AgentFault::cancelled, "The agent was stopped before it had started");
  }
}

void AgentTalk::connect(const AgentPlace& place) {
  if (chat_.is_running()) return;
  // What is left of an agent that has ended must not be taken for the new one's.
  detach();
  learn_wishes(place);
  const AgentLaunch started = chat_.launch(place.at);
  const CancelToken token = CancelToken::current().child();
  *chat_.launching_.lock() = token;
  // A shared_ptr runs its deleter for a null pointer, too. So the token is cleared on each way
  // out, also when something throws, and is_starting() doesn't stay true.
  const std::shared_ptr<void> until_then(nullptr, [&](void*) { chat_.launching_.lock()->reset(); });
  AgentTransport transport = launch(started, token);
  chat_.is_antigravity_ = transport.is_antigravity;
  chat_.is_on_auto_ = false;
  // The handlers own copies of what they need and don't refer to the talk: notify_cancel() gives
  // the connection to others, who may keep it longer.
  AgentConnection::Handlers handlers{
      .permit =
          [host = host_, session = chat_.id,
           client = chat_.client_id](const acp::PermissionRequest& request) {
            return host->permit(session, client, request);
          },
      .fallen = [host = host_,
                 client = chat_.client_id](bool failed) { host->fallen(client, failed); }};
  Json elicitation;
  if (chat_.is_antigravity()) {
    elicitation = {{"form", JsonObject()}};
    handlers.answer = [host = host_, session = chat_.id](const std::string& method,
                                                         const Json& params) {
      if (method == "elicitation/create") return host->fill_in_form(session, params);
      throw JsonRpcError(JsonRpcError::kNoSuchMethod, "Method not found");
    };
  }
  // It goes on the line before the handshake, so that stop() can end an agent that leaves us
  // waiting for its first answer.
  auto made =
      std::make_shared<AgentConnection>(chat_.client_id, std::move(transport), std::move(handlers));
  *chat_.line_.lock() = {.connection = std::move(made), .is_here = place.at.connection.empty()};
  constexpr auto kPatience = std::chrono::seconds(60);
  other_options_ = host_->setup.greet(started, connection().initialize(kPatience, elicitation));
  sign_in_as_machine();
  chat_.touch();
  host_->started(chat_.id, chat_.client_id);
}

// The agent, if there is one, has no session for us any more. What it offered stays known.
void AgentTalk::detach() {
  updates_ = nullptr;
  refused_wish_.reset();
  refused_mode_.reset();
  directory_.clear();
  // It may have no other owner, and then it ends here.
  const AgentSession::Line last = std::exchange(*chat_.line_.lock(), {});
}

void AgentTalk::end(std::string_view reason) {
  // stop() leaves the line as it is. Only after detach() is the remote id empty, and publish()
  // then reports the agent as disconnected.
  chat_.stop(reason);
  detach();
  publish();
}

void AgentTalk::apply(const acp::Update& update) {
  if (const auto* usage = update.as<acp::UsageUpdate>()) {
    usage_ = AcpSessionContextUsage{usage->used, usage->size, usage->cost};
  } else if (const auto* commands = update.as<acp::CommandsUpdate>()) {
    commands_ = available_commands(commands->commands);
  } else if (const auto* options = update.as<acp::OptionsUpdate>()) {
    take_options(options->options);
  } else if (const auto* model = update.as<acp::ModelUpdate>()) {
    if (models_) models_->current = model->model;
  } else {
    // Other updates change nothing that is offered, so nobody has to be told.
    return;
  }
  publish();
}

void AgentTalk::take_options(std::vector<acp::ConfigOption> options) {
  config_options_ = std::move(options);
  // An agent that also lists its models has no other way to tell that it has changed to another.
  const auto model = session_options(std::nullopt, config_options_).current_model_id;
  if (!models_ || !model) return;
  const auto& known = models_->available;
  // With "a" and "b" listed and "a" current, options that say "b" make "b" current. Ones that say
  // "c" leave "a".
  if (std::ranges::find(known, *model, &acp::ModelInfo::id) != known.end()) {
    models_->current = *model;
  }
}

// Needs a connection on the line. The reference stays good after the lock is gone, since only the
// talk replaces the connection.
AgentConnection& AgentTalk::connection() const { return *chat_.line_.lock()->connection; }
std::string AgentTalk::remote_id() const { return chat_.line_.lock()->remote_id; }

bool AgentTalk::is_resting() const {
  const auto connection = chat_.line_.lock()->connection;
  return connection && !connection->work().any() && !connection->has_left_running();
}

bool AgentTalk::take_updates() {
  bool any = false;
  while (updates_) {
    // An empty outer value means that nothing is waiting now, an empty inner one that nothing will
    // come any more.
    auto next = updates_->try_take();
    if (!next) break;
    if (!*next) {
      detach();  // the agent is gone
      publish();
      break;
    }
    // Counts also for updates that can't be read or that apply() passes over.
    any = true;
    if (const auto update = acp::read_session_update(**next)) apply(update->update);
  }
  return any;
}

bool AgentTalk::advertises_command(std::string_view name) const {
  return std::ranges::any_of(commands_, [&](const Json& it) { return it["name"] == name; });
}

bool AgentTalk::prefers_options() const {
  return chat_.client_id == "omp" || chat_.is_antigravity();
}

AcpSessionOptions AgentTalk::offered() const {
  AcpSessionOptions it = session_options(models_, config_options_, prefers_options());
  it.context_usage = usage_;
  it.others = other_options_;
  if (chat_.client_id == "omp") tidy_omp_options(it.config_options);
  return it;
}

AcpSessionOptions AgentTalk::publish() {
  AcpSessionOptions it = offered();
  it.available_commands = commands_;
  it.selection_unconfirmed = selection_unconfirmed_;
  it.agent_disconnected = !is_open();
  chat_.options_.set(it);
  return it;
}

void AgentTalk::save_options(const SessionScope& scope, const AcpSessionOptions& options,
                             bool confirmed) {
  if (refused_wish_) return;  // or the wish would count as fulfilled
  const auto change = [&](SessionMetadata& session) {
    // What the agent hasn't confirmed must not replace what it had.
    if (!confirmed && AgentFields(session).is(kSelectionUnconfirmed)) return false;
    if (options.current_model_id) session.model_name = *options.current_model_id;
    change_custom(session, [&](JsonObject& custom) {
      if (confirmed) custom.erase(kSelectionUnconfirmed);
      AcpSessionOptions kept = options;
      for (AcpSessionConfigOption& option : kept.config_options) {
        // While a mode is refused, the record keeps the one that the user wanted. If that was
        // "plan" and the agent now says "default", "plan" is stored.
        if (refused_mode_ && option.id == refused_mode_->option) {
          option.current = refused_mode_->value;
        }
      }
      // Written before the move below empties it. follow_choices() later compares the record with
      // kept_options_ to see what has changed elsewhere.
      custom.set("acpSessionOptions", to_json(kept));
      kept_options_ = std::move(kept);
    });
    // An agent that is started again in this run takes its wishes from here, so they have to
    // follow what was chosen last.
    const auto preferred = chat_.overrides_.lock();
    if (options.current_model_id) preferred->model_id = options.current_model_id;
    if (const auto thought = confirmed_thought(options)) preferred->thought_level = thought;
    return true;
  };
  // An unconfirmed offer is stored only if the chat has a record already.
  if (confirmed || host_->store.find_metadata(chat_.id, scope)) {
    host_->store.change_session(chat_.id, scope, change);
  }
}

void AgentTalk::require_open() const {
  if (!is_open()) throw protocol_failure("The agent has ended before it was asked");
}

void AgentTalk::require_restore(const SessionScope& scope) {
  // Read before end(), which empties the line and the id with it.
  const std::string remote = remote_id();
  end("unconfirmed_prompt");
  if (remote.empty()) return;
  change_custom(host_->store, chat_.id, scope,
                [&](JsonObject& custom) { bind_remote_session(custom, remote, true); });
}

void AgentTalk::end_after_cancel() {
  const acp::AgentCapabilities& can = connection().agent().capabilities;
  // One that can neither load nor resume a session keeps running, or its conversation would be
  // lost with it.
  if (can.load_session || can.session.resume) end("prompt_cancelled");
}

}  // namespace brask
