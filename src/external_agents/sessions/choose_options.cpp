// How an AgentTalk has the agent take another model, or work in another way.
#include <algorithm>
#include <chrono>

#include "base/text/fill_in.h"
#include "external_agents/sessions/agent_session.h"

namespace brask {

namespace {

// This limit holds for one request, not for a whole choice. apply_model can wait it out for
// "session/set_model" and then once more for the option, so a choice may take 50 seconds.
constexpr auto kAnswerLimit = std::chrono::seconds(25);

std::string shown(const std::optional<std::string>& model) {
  return model ? "Some(\"" + *model + "\")" : "None";
}

// The agent has plainly said no, so what it had before stays.
struct Refused : AgentFailure {
  // Fault and message are copied, so whoever catches an AgentFailure sees no difference. The type
  // alone tells select that nothing has changed.
  explicit Refused(const AgentFailure& failure) : AgentFailure(failure) {}
};

AgentFailure not_open() { return {AgentFault::service, "ACP session was not initialized"}; }

}  // namespace

const char* AgentTalk::agent_name() const {
  if (chat_.client_id == "omp") return "OMP";
  return chat_.is_antigravity() ? "Antigravity" : "ACP agent";
}

// Without an expected model anything passes. If one is expected and the session shows no current
// model, that counts as a change too.
void AgentTalk::require_model(const std::optional<std::string>& expected) const {
  if (expected && offered().current_model_id != expected) {
    throw AgentFailure(AgentFault::validation, "ACP model changed before applying session option");
  }
}

// An error that the agent answers with becomes Refused. A timeout, an ended connection or an
// unreadable answer stays a plain AgentFailure, because the agent may have made the change all the
// same. select relies on this difference, so keep it when adding another kind of failure.
std::vector<acp::ConfigOption> AgentTalk::set_option(const std::string& option, const Json& value,
                                                     std::string_view what) {
  if (!is_open()) throw not_open();
  // Copies the line, so the lock is released at once and not held while waiting for the answer.
  // AgentSession::choose reads the same line while a talk is going on.
  const AgentSession::Line line = *chat_.line_.lock();
  try {
    auto answer = line.start({option, value});
    auto won = wait_any(answer, at(after(kAnswerLimit)));
    if (won.index() == 1) {
      throw AgentFailure(AgentFault::timeout,
                         fill_in("ACP {} timed out after {}s", what, kAnswerLimit.count()));
    }
    return from_json<acp::SetConfigOptionResponse>(std::get<0>(won)).config_options;
  } catch (const JsonRpcError& error) {
    throw Refused(protocol_failure(error));
  } catch (const JsonRpcEnded& end) {
    throw protocol_failure(end.what());
  } catch (const JsonError& error) {
    throw protocol_failure(error.what());
  }
}

// A model is turned down here only if options are preferred and a list of models is known. With an
// empty list it passes, and the agent has to decide.
void AgentTalk::require_offered(const std::string& model) const {
  const auto known = offered().available_models;
  if (prefers_options() && !known.empty() &&
      std::ranges::find(known, model, &AcpSessionModelOption::id) == known.end()) {
    throw AgentFailure(
        AgentFault::validation,
        fill_in("{} does not advertise model ID '{}' for this session", agent_name(), model));
  }
}

// Tries "session/set_model" first where that applies, then the config option for the model if
// there is one. An ended connection isn't tried a second time.
void AgentTalk::apply_model(const std::string& model) {
  require_offered(model);
  if (!is_open()) throw not_open();
  // Looked up in config_options_ alone, so it may be there even when offered() names none. That is
  // the case in which the second way can stand in for the first.
  const auto option = session_options(std::nullopt, config_options_).model_config_id;
  bool may_have_changed = false;
  if (models_ && !offered().model_config_id) {
    try {
      connection().request("session/set_model", to_json(acp::SetModelRequest{remote_id(), model}),
                           kAnswerLimit);
      models_->current = model;
      return;
    } catch (const JsonRpcError& error) {
      // With an option at hand the refusal isn't final. may_have_changed stays false, since the
      // agent has said no to this request.
      if (!option) throw Refused(protocol_failure(error));
    } catch (const JsonRpcEnded& end) {
      throw protocol_failure(end.what());
    } catch (const AgentFailure&) {  // it takes too long
      // The agent may still carry out the late request. From here on, a refusal of the option no
      // longer proves that the old model is in use.
      if (!option) throw;
      may_have_changed = true;
    }
  }
  if (!option) {
    throw Refused({AgentFault::not_found, "ACP session does not expose selectable models"});
  }
  std::vector<acp::ConfigOption> options;
  try {
    options = set_option(*option, model, "session/set_config_option");
  } catch (const Refused& refusal) {
    // Thrown as its base type on purpose: select must not take this for a Refused and lift the
    // mark.
    if (may_have_changed) throw AgentFailure(refusal);
    throw;
  }
  const auto reported = session_options(std::nullopt, options).current_model_id;
  // An answer that names no model fails too, as "reported: None". config_options_ is left as it
  // was, and since this is no Refused, the session stays marked.
  if (reported != model) {
    throw AgentFailure(AgentFault::service, fill_in("{} did not confirm model '{}' (reported: {})",
                                                    agent_name(), model, shown(reported)));
  }
  take_options(std::move(options));
}

// Takes the options over when the agent really thinks that hard now, and with the same model.
void AgentTalk::confirm_thought(std::vector<acp::ConfigOption> options, const std::string& option,
                                const std::string& value) {
  // Applied twice: to the answer itself and to config_options_ after take_updates, as an update
  // that came in meanwhile may have set another level.
  const auto require = [&](const AcpSessionOptions& now) {
    const auto is_set = [&](const AcpSessionConfigOption& it) {
      return it.id == option && is_thought_control(it) && it.offers(value) &&
             it.current.text() == value;
    };
    if (std::ranges::none_of(now.config_options, is_set)) {
      throw AgentFailure(AgentFault::service, fill_in("ACP did not confirm reasoning value '{}' on "
                                                      "'{}'",
                                                      value, option));
    }
  };
  const AcpSessionOptions answered = session_options(std::nullopt, options);
  require(answered);
  const auto before = offered().current_model_id;
  const bool by_option = session_options(std::nullopt, config_options_).model_config_id.has_value();
  // If the answer names no model and none is chosen by an option, its silence says nothing and
  // isn't compared. But where the model is an option, an answer without it differs from a known
  // model and fails.
  if ((answered.current_model_id || by_option) && answered.current_model_id != before) {
    throw AgentFailure(AgentFault::validation, "ACP model changed during reasoning update");
  }
  config_options_ = std::move(options);
  take_updates();
  require_model(before);
  require(session_options(std::nullopt, config_options_));
}

// Has the agent change something. As long as nobody knows whether it did, the session is marked.
void AgentTalk::select(const SessionScope& scope, const std::function<void()>& ask) {
  const auto mark = [&](bool on) {
    change_custom(host_->store, chat_.id, scope,
                  [&](JsonObject& custom) { set_flag(custom, kSelectionUnconfirmed, on); });
    selection_unconfirmed_ = on;
  };
  const bool was_marked = selection_unconfirmed_;
  // Marked in the store before the agent is asked, so the doubt is on record if the application
  // ends in between. Success doesn't lift the mark here either; that is left to confirm_selection.
  mark(true);
  try {
    ask();
  } catch (const Refused&) {
    // A refusal clears up this request only. If an earlier selection had left the session marked,
    // that doubt remains.
    if (!was_marked) mark(false);
    throw;
  }
}

AcpSessionOptions AgentTalk::confirm_selection(const SessionScope& scope) {
  if (!is_open()) {
    throw AgentFailure(AgentFault::service, "ACP session disconnected during selection");
  }
  replace_refused_wish(scope);
  AcpSessionOptions now = offered();
  now.available_commands = commands_;
  save_options(scope, now, true);
  // Reset after saving, so a failure to save leaves the session marked.
  selection_unconfirmed_ = false;
  return publish();
}

AcpSessionOptions AgentTalk::choose_model(const AgentPlace& place, const std::string& model,
                                          const std::optional<std::string>& expected_model) {
  open_to_choose(place);
  take_updates();
  require_model(expected_model);
  // apply_model checks this again, but there a plain AgentFailure would leave the session marked.
  // Here it fails before anything is marked or sent.
  require_offered(model);
  select(place.scope, [&] { apply_model(model); });
  // Updates that came in since the answer may name another model. Then this fails with the mark
  // still set.
  take_updates();
  if (offered().current_model_id != model) {
    throw AgentFailure(AgentFault::validation, "ACP did not confirm selected model");
  }
  return confirm_selection(place.scope);
}

AcpSessionOptions AgentTalk::choose_option(const AgentPlace& place, const std::string& option,
                                           const Json& value,
                                           const std::optional<std::string>& expected_model) {
  open_to_choose(place);
  take_updates();
  if (!is_open()) throw not_open();
  const AcpSessionOptions now = offered();
  if (std::ranges::find(config_options_, option, &acp::ConfigOption::id) == config_options_.end()) {
    throw AgentFailure(AgentFault::not_found, "ACP session config option not found: " + option);
  }
  require_model(expected_model);
  // An option that is in config_options_ but not among those shown is treated like any other that
  // isn't about thinking: it is set without a mark and without a second check.
  const auto shown = std::ranges::find(now.config_options, option, &AcpSessionConfigOption::id);
  const bool thinks = shown != now.config_options.end() && is_thought_control(*shown);
  if (!thinks) {
    take_options(set_option(option, value, "session/set_config_option"));
    if (refused_mode_ && refused_mode_->option == option) refused_mode_.reset();
    const AcpSessionOptions published = publish();
    save_options(place.scope, published, false);
    return published;
  }
  const auto level = value.text();
  if (!level) {
    throw AgentFailure(AgentFault::validation, "Expected an advertised reasoning value");
  }
  // This and the check above come before select, so a wrong value neither marks the session nor
  // reaches the agent.
  if (!shown->offers(*level)) {
    throw AgentFailure(AgentFault::validation,
                       fill_in("ACP model does not advertise reasoning value '{}'", *level));
  }
  select(place.scope, [&] {
    confirm_thought(set_option(option, value, "session/set_config_option"), option,
                    std::string(*level));
  });
  return confirm_selection(place.scope);
}

}  // namespace brask
