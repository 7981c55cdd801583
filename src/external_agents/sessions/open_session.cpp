// How an AgentTalk gets a session of its agent: the one it had, or a new one.
#include <algorithm>
#include <chrono>
#include <utility>

#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "external_agents/sessions/agent_session.h"

namespace brask {

namespace {

constexpr auto kPatience = std::chrono::seconds(60);
constexpr auto kPatienceToLoad = std::chrono::seconds(600);  // for a long history
constexpr const char* kLog = "acp";

// An agent that hangs. Another way to its session may do, but not with the same process.
struct AgentHangs : AgentFailure {
  explicit AgentHangs(const AgentFailure& failure) : AgentFailure(failure) {}
};

// Some agents refuse a session with a server of a kind that they can't use.
std::vector<acp::McpServer> usable_servers(std::vector<acp::McpServer> servers,
                                           const acp::McpCapabilities& can) {
  std::erase_if(servers, [&](const acp::McpServer& server) {
    return (server.type == "http" && !can.http) || (server.type == "sse" && !can.sse);
  });
  return servers;
}

// The control that has such a level of thinking; null when there is none.
const AcpSessionConfigOption* control_of(std::string_view level, const AcpSessionOptions& options) {
  const auto found =
      std::ranges::find_if(options.config_options, [&](const AcpSessionConfigOption& option) {
        return is_thought_control(option) && option.offers(level);
      });
  return found == options.config_options.end() ? nullptr : &*found;
}

// How an agent has refused to open a session.
struct Refusal {
  bool lost = false;              // it knows no such session any more
  bool other_way_may_do = false;  // it can't do what was asked, or not in this way
  bool is_loading = false;        // it is at it already

  Refusal(const JsonRpcError& error, bool resuming) {
    const std::string text =
        to_lower(error.what()) + '\n' + (error.data ? to_lower(write_json(*error.data)) : "");
    const auto says = [&](std::string_view words) { return text.find(words) != text.npos; };
    lost = error.code == acp::kResourceNotFound || says("session not found");
    other_way_may_do = error.code == JsonRpcError::kNoSuchMethod ||
                       error.code == acp::kResourceNotFound ||
                       (resuming && (error.code == JsonRpcError::kInternal ||
                                     says("session/load") || says("failed to read session")));
    is_loading = says("already being loaded");
  }
};

}  // namespace

// What is written down of the session.
struct AgentTalk::Stored {
  bool exists = false;
  RemoteBinding binding;
  bool has_history = false;
  bool has_gap = false;
  bool wants_repair = false;
  std::string last_failure = {};  // of an earlier way
  bool seed = false;              // a new session has to be told what was said

  // Preferences are what the session had, and no wish of the user: something else will do.
  bool is_restored = false;

  // What the agent has confirmed at last.
  std::optional<std::string> model = {};
  std::optional<std::string> thought = {};
  std::optional<AcpSessionOptions> offer = {};  // among which that was chosen
};

// What turned out not to be possible any more, to be stored as it is now.
struct AgentTalk::Corrections {
  std::optional<std::string> model;
  bool no_thought = false;
};

// Ends an agent that hasn't come to the end of something: it's in no state that anybody knows.
class AgentTalk::Attempt {
 public:
  explicit Attempt(AgentTalk& talk) : talk_(talk) {}
  ~Attempt() {
    if (done) return;
    const CancelShield shield;
    talk_.end("session_init_failed");
  }
  bool done = false;

 private:
  AgentTalk& talk_;
};

// The user may have changed to another account. The agent has left its conversation with the one
// before, so it begins anew and is told what was said.
void AgentTalk::follow_account(const AgentPlace& place) {
  learn_wishes(place);  // with a profile of its own it has a login there
  const AgentLaunch wanted = chat_.launch(place.at);
  const auto account = host_->setup.account(wanted);
  if (!account) return;
  const auto running = chat_.account();
  const bool was_stopped = running && running != account;
  if (was_stopped) end("account_switch");
  const auto metadata = host_->store.find_metadata(chat_.id, place.scope);
  if (!metadata) return;
  const AgentFields fields(*metadata);
  const auto before = fields.account_id();
  const auto remote = fields.binding().session_id;
  const bool has_moved =
      before ? before != account : remote && host_->setup.is_elsewhere(wanted, *remote, *account);
  if (!has_moved && !was_stopped) return;
  change_custom(host_->store, chat_.id, place.scope, [&](JsonObject& custom) {
    custom.set("acpAntigravityAccountId", *account);
    custom.set("acpRemoteSessionId", nullptr);
    custom.set("acpLastResumeError", nullptr);
    for (const char* flag : {"acpRestoreRequired", kHistoryGap, kRepairAttempt}) {
      custom.erase(flag);
    }
    if (wanted.overrides.model_id) custom.set("acpDefaultModelId", *wanted.overrides.model_id);
    if (wanted.overrides.thought_level) {
      custom.set("acpDefaultReasoningPreset", *wanted.overrides.thought_level);
    }
    if (fields.has_history()) custom.set(kSeedPending, true);
  });
  log(LogLevel::info, kLog,
      fill_in("Rebound Antigravity ACP session to active account: session_id={}, "
              "previous_account_id={}, active_account_id={}, seed_history={}",
              chat_.id, before.value_or("none"), *account,
              fields.has_history() ? "true" : "false"));
}

// That account has no login that the agent would find by itself.
void AgentTalk::sign_in_as_machine() {
  constexpr const char* kMethod = "agent-platform";
  if (connection_->account() != "adc") return;
  const auto& methods = connection_->agent().auth_methods;
  if (std::ranges::find(methods, kMethod, &acp::AuthMethod::id) == methods.end()) {
    throw AgentFailure(AgentFault::configuration,
                       "Antigravity does not support Agent Platform authentication. Upgrade agy or "
                       "select another account.");
  }
  const auto fail = [] {
    throw AgentFailure(
        AgentFault::configuration,
        "Antigravity could not authenticate using Application Default Credentials. "
        "Check the credentials, Google Cloud project and location, or select another "
        "account.");
  };
  try {
    connection_->request("authenticate", {{"methodId", kMethod}}, kPatience);
  } catch (const JsonRpcError&) {
    fail();
  } catch (const JsonRpcEnded&) {
    fail();
  } catch (const AgentFailure&) {  // it takes too long
    fail();
  }
}

void AgentTalk::start(const AgentPlace& place) {
  Attempt attempt(*this);
  connect(place);
  attempt.done = true;
}

void AgentTalk::open(const AgentPlace& place) {
  if (refused_wish_) end("wish_refused");  // the agent may offer it by now
  open_to_choose(place);
  if (refused_wish_) throw AgentFailure(*refused_wish_);
}

void AgentTalk::open_to_choose(const AgentPlace& place) {
  chat_.touch();
  follow_account(place);
  if (!remote_id_.empty() && chat_.known_.lock()->is_outdated) end("continued_elsewhere");
  if (!remote_id_.empty() && connection_->is_open()) {
    const auto metadata = host_->store.find_metadata(chat_.id, place.scope);
    // Turns have been taken back that this agent remembers.
    const bool begins_anew = metadata && AgentFields(*metadata).is(kSeedPending) &&
                             !AgentFields(*metadata).binding().session_id;
    const bool has_moved =
        directory_without_slashes(directory_) != directory_without_slashes(place.at.root.text);
    if (!has_moved && !begins_anew) return;
    end(begins_anew ? "history_changed" : "directory_changed");
  }
  Attempt attempt(*this);
  connect(place);
  open_remote(place);
  attempt.done = true;
}

void AgentTalk::open_remote(const AgentPlace& place) {
  Stored stored;
  if (const auto metadata = host_->store.find_metadata(chat_.id, place.scope)) {
    const AgentFields fields(*metadata);
    chat_.note_last_turn(*metadata);
    stored.exists = true;
    stored.binding = fields.binding();
    stored.has_history = fields.has_history();
    stored.has_gap = fields.has_history_gap();
    stored.wants_repair = stored.has_gap && !fields.repair_was_tried();
    const bool was_open = !metadata->custom("acpSessionOptions").is_null();
    stored.is_restored = stored.has_history || was_open || fields.is(kSeedPending);
    selection_unconfirmed_ |= fields.is(kSelectionUnconfirmed);
    if (was_open && !selection_unconfirmed_) {
      const AcpSessionLaunchOverrides had = fields.launch_overrides();
      stored.model = had.model_id;
      stored.thought = had.thought_level;
      try {
        stored.offer = fields.options();
      } catch (const JsonError& error) {
        log_warning(
            kLog, fill_in("Nobody knows what the agent of {} offered: {}", chat_.id, error.what()));
      }
    }
  }
  const bool reattach = stored.binding.restore_required;
  if (reattach && !stored.binding.session_id) {
    throw AgentFailure(AgentFault::session,
                       "The saved ACP conversation has no original agent session ID. Its local "
                       "history is available, but the agent cannot reattach to it.");
  }

  std::vector<Way> ways;
  const acp::AgentCapabilities& can = connection_->agent().capabilities;
  if (!stored.binding.session_id) {
    ways.push_back(Way::create);
    // The agent died before it had a session: whatever was said then, it has never heard.
    stored.seed = stored.has_gap && stored.has_history;
  } else {
    if (can.load_session) ways.push_back(Way::load);
    // This doesn't tell what is missing here, but is faster.
    const bool resume = can.session.resume && !reattach;
    if (resume) ways.insert(stored.wants_repair ? ways.end() : ways.begin(), Way::resume);
  }
  if (ways.empty()) {
    if (reattach) {
      throw AgentFailure(AgentFault::session,
                         "The previous ACP turn has an unknown outcome, and this agent does not "
                         "support loading its saved session. Your local history is available here. "
                         "Start a new chat to continue with this agent.");
    }
    // Its conversation has ended with its process.
    ways.push_back(Way::create);
    stored.seed = stored.has_history;
  }

  int retries = 0;
  for (std::size_t at = 0;; ++at) {
    const Way way = ways[at];
    try {
      acp::OpenResponse answer = ask_for_session(way, stored, place);
      try {
        return set_up(way, stored, place, std::move(answer));
      } catch (const AgentFailure&) {
        // Right after its start such an agent may not know its models yet.
        constexpr int kMostRetries = 2;
        const bool knows_none = !remote_id_.empty() && prefers_options() && !has_models(offered());
        if (way != Way::create || !knows_none || retries == kMostRetries) throw;
        log_warning(kLog, fill_in("Antigravity started a session without models, retrying creation "
                                  "({}/{}): client_id={}",
                                  ++retries, kMostRetries, chat_.client_id));
      }
      connection_->forget(std::exchange(remote_id_, ""));
      sleep_for(std::chrono::seconds(1));
      ways.push_back(Way::create);
    } catch (const JsonRpcError& error) {
      const AgentFailure failure = protocol_failure(error);
      const Refusal refusal(error, way == Way::resume);
      if (chat_.is_antigravity() && refusal.is_loading) throw failure;
      const bool is_last = at + 1 == ways.size();
      if (way == Way::create || !(refusal.lost || (refusal.other_way_may_do && !is_last))) {
        if (!reattach) throw failure;
        throw AgentFailure(AgentFault::session,
                           fill_in("Could not restore the original ACP session. Retry this chat to "
                                   "load its history, or start a new chat to continue separately. "
                                   "Reason: {}",
                                   failure.what()));
      }
      log_warning(kLog,
                  fill_in("ACP session {} failed, falling back: client_id={} error={}",
                          way == Way::load ? "load" : "resume", chat_.client_id, failure.what()));
      stored.last_failure = failure.what();
      if (is_last) {
        // What the agent has forgotten nobody can bring back: it is told what is stored here.
        ways.push_back(Way::create);
        stored.seed = stored.has_history;
        stored.is_restored = true;
      }
    } catch (const AgentHangs& failure) {
      if (at + 1 == ways.size()) throw;
      log_warning(kLog,
                  fill_in("ACP session {} hangs, falling back: client_id={} error={}",
                          way == Way::load ? "load" : "resume", chat_.client_id, failure.what()));
      stored.last_failure = failure.what();
      end("startup_timeout");
      connect(place);
    } catch (const JsonRpcEnded& end) {
      const std::string said = connection_->last_words();
      throw protocol_failure(end.what() + (said.empty() ? "" : ". It said:\n" + said));
    }
  }
}

acp::OpenResponse AgentTalk::ask_for_session(Way way, const Stored& stored,
                                             const AgentPlace& place) {
  replay_ = {};
  acp::OpenRequest request{
      .cwd = place.at.root.text,
      .mcp_servers = usable_servers(host_->setup.mcp_servers(chat_.launch(place.at)),
                                    connection_->agent().capabilities.mcp)};
  if (way == Way::create) {
    auto opened = connection_->new_session(request, kPatience);
    updates_ = std::move(opened.updates);
    for (Json& params : opened.before) replay_.take(std::move(params), false);
    return std::move(opened.answer);
  }
  request.session_id = stored.binding.session_id;
  updates_ = connection_->hear(*request.session_id);
  const char* method = way == Way::load ? "session/load" : "session/resume";
  const auto limit = way == Way::load ? kPatienceToLoad : kPatience;
  const Deadline last = after(limit);
  auto answer = connection_->start(method, to_json(request));
  for (;;) {
    // All that it tells of the conversation comes before its answer.
    const Deadline silent = std::min(last, after(kPatience));
    auto won = wait_any(at(silent), *updates_, AnswerAfterUpdates{answer, *updates_});
    if (won.index() == 0) {
      throw AgentHangs(connection_->startup_timeout(silent == last ? limit : kPatience, method));
    }
    if (won.index() == 1) {
      auto& params = std::get<1>(won);
      if (!params) throw JsonRpcEnded(std::string(JsonRpcPeer::kClosed));
      replay_.take(*std::move(params), stored.wants_repair);
      continue;
    }
    connection_->work().forget();
    const Json& said = std::get<2>(won);
    auto opened = from_json<acp::OpenResponse>(said.is_null() ? Json(JsonObject()) : said);
    opened.session_id = request.session_id;
    return opened;
  }
}

void AgentTalk::set_up(Way way, const Stored& stored, const AgentPlace& place,
                       acp::OpenResponse answer) {
  refused_wish_.reset();
  if (!answer.models && answer.config_options.empty()) {  // what it told before may be wrong by now
    models_.reset();
    config_options_.clear();
  }
  remote_id_ = *answer.session_id;
  directory_ = place.at.root.text;
  chat_.line_.lock()->remote_id = remote_id_;
  const auto take_answer = [&] {
    models_ = std::move(answer.models);
    if (chat_.is_antigravity() || !answer.config_options.empty()) {
      config_options_ = std::move(answer.config_options);
    }
  };
  // What Antigravity's agent has told before its answer says more than that.
  if (chat_.is_antigravity()) take_answer();
  for (const auto& [kind, params] : replay_.state) {
    if (const auto update = acp::read_session_update(params)) apply(update->update);
  }
  replay_.state.clear();
  if (!chat_.is_antigravity()) take_answer();
  // Most agents tell their commands right behind the answer.
  constexpr auto kMoment = std::chrono::milliseconds(250);
  if (updates_->size() == 0 && commands_.empty()) {
    struct Arrival {
      SessionUpdates& updates;
      std::optional<std::monostate> try_take() const {
        return updates.size() > 0 ? std::optional(std::monostate()) : std::nullopt;
      }
      Wake wake() const { return updates.wake(); }
    };
    wait_any(Arrival{*updates_}, connection_->ended(), at(after(kMoment)));
  }
  take_updates();

  Corrections corrections;
  if (way == Way::create) {
    corrections = begin_with_preferences(stored);
  } else if (models_ || !config_options_.empty()) {
    choose_again(stored, corrections);
  } else {
    choose_unheard(stored, corrections);
  }
  if (prefers_options() && !has_models(offered())) {
    throw AgentFailure(
        AgentFault::service,
        fill_in("{} did not report a model for this session. Retry the connection.", agent_name()));
  }
  require_open();
  // Where nothing can be chosen, nothing is left to confirm.
  if (selection_unconfirmed_ && !has_models(offered()) &&
      std::ranges::none_of(offered().config_options, is_thought_control)) {
    change_custom(host_->store, chat_.id, place.scope,
                  [](JsonObject& custom) { custom.erase(kSelectionUnconfirmed); });
    selection_unconfirmed_ = false;
  }
  if (stored.exists && !refused_wish_) record_binding(way, stored, corrections, place.scope);
  const AcpSessionOptions now = publish();
  if (chat_.runs_here() && !now.available_models.empty()) {
    host_->setup.keep_models(chat_.client_id, chat_.account(), now.available_models);
  }
  save_options(place.scope, now, false);
}

// Some agents load a session with their defaults.
void AgentTalk::choose_again(const Stored& stored, Corrections& corrections) {
  const AcpSessionOptions now = offered();
  const auto& known = now.available_models;
  if (stored.model && now.current_model_id != stored.model &&
      std::ranges::find(known, *stored.model, &AcpSessionModelOption::id) != known.end()) {
    try {
      apply_model(*stored.model);
      take_updates();
    } catch (const AgentFailure& failure) {
      log_warning(kLog, fill_in("The loaded ACP session '{}' keeps its agent's model instead of "
                                "'{}': {}",
                                chat_.id, *stored.model, failure.what()));
    }
  }
  const AcpSessionOptions chosen = offered();
  if (stored.thought && confirmed_thought(chosen) != stored.thought &&
      control_of(*stored.thought, chosen)) {
    begin_with_thought(stored, *stored.thought, corrections);
  }
}

// Others don't say what can be chosen there.
void AgentTalk::choose_unheard(const Stored& stored, Corrections& corrections) {
  if (!stored.offer) return;
  ToldOptions told = told_before(*stored.offer);
  models_ = std::move(told.models);
  config_options_ = std::move(told.options);
  choose_again(stored, corrections);
  const auto model = offered().current_model_id;
  if (!model || !is_blank(*model)) return;
  models_.reset();  // it doesn't take that any more
  config_options_.clear();
}

// Something else takes the place of what the agent has refused, so the session is the chat's now.
void AgentTalk::replace_refused_wish(const SessionScope& scope) {
  if (!refused_wish_) return;
  record_binding(Way::create, {}, {}, scope);
  refused_wish_.reset();
}

bool AgentTalk::has_models(const AcpSessionOptions& options) {
  return !options.available_models.empty() || !is_blank(options.current_model_id.value_or(""));
}

AgentTalk::Corrections AgentTalk::begin_with_preferences(const Stored& stored) {
  Corrections corrections;
  begin_with_model(stored, corrections);
  const AcpSessionLaunchOverrides wanted = *chat_.overrides_.lock();
  if (wanted.thought_level) begin_with_thought(stored, *wanted.thought_level, corrections);
  if (!wanted.fast_mode) return corrections;
  if (const auto choice = fast_mode_choice(config_options_, *wanted.fast_mode)) {
    try {
      take_options(set_option(choice->id, choice->value, "initial fast-mode"));
    } catch (const AgentFailure& failure) {
      log_warning(
          kLog,
          fill_in("Failed to apply initial fast-mode ({}) on '{}' for session '{}': {}",
                  *wanted.fast_mode ? "true" : "false", choice->id, chat_.id, failure.what()));
    }
  }
  return corrections;
}

void AgentTalk::begin_with_model(const Stored& stored, Corrections& corrections) {
  const AcpSessionLaunchOverrides wanted = *chat_.overrides_.lock();
  const auto model =
      wanted.model_id ? wanted.model_id : host_->setup.default_model(chat_.client_id);
  if (!model) return;
  const std::string chosen =
      compatible_model(offered().available_models, *model, wanted.thought_level);
  const auto keep = [&](const std::optional<std::string>& now) {
    if (wanted.model_id) chat_.overrides_.lock()->model_id = now;
    corrections.model = now;
  };
  if (chosen != *model) keep(chosen);
  try {
    apply_model(chosen);
    take_updates();
    require_model(chosen);
  } catch (const AgentFailure& failure) {
    const std::optional<std::string> current = offered().current_model_id;
    if (stored.is_restored && current) {
      log_warning(kLog, fill_in("Preserved ACP model '{}' is not supported by active "
                                "session/account '{}'; falling back to default model '{}': {}",
                                chosen, chat_.id, *current, failure.what()));
      return keep(current);
    }
    log_warning(kLog,
                fill_in("Failed to apply default/override model '{}' for ACP session '{}': {}",
                        chosen, chat_.id, failure.what()));
    if (wanted.model_id) refused_wish_.emplace(failure);
  }
}

void AgentTalk::begin_with_thought(const Stored& stored, const std::string& level,
                                   Corrections& corrections) {
  try {
    const AcpSessionOptions now = offered();
    const AcpSessionConfigOption* option = control_of(level, now);
    if (!option) {
      throw AgentFailure(AgentFault::validation,
                         fill_in("ACP model does not advertise reasoning value '{}'", level));
    }
    confirm_thought(set_option(option->id, level, "initial thought level"), option->id, level);
  } catch (const AgentFailure& failure) {
    if (!stored.is_restored) {
      if (!refused_wish_) refused_wish_.emplace(failure);
      return;
    }
    log_warning(kLog,
                fill_in("Preserved ACP reasoning preset '{}' is not supported by active model "
                        "in session '{}'; clearing preset: {}",
                        level, chat_.id, failure.what()));
    chat_.overrides_.lock()->thought_level.reset();
    corrections.no_thought = true;
  }
}

void AgentTalk::record_binding(Way way, const Stored& stored, const Corrections& corrections,
                               const SessionScope& scope) {
  constexpr std::array kWays{"new", "load", "resume"};
  change_custom(host_->store, chat_.id, scope, [&](JsonObject& custom) {
    custom.set("provider", "acp");
    bind_remote_session(custom, remote_id_, false);
    custom.set("acpResumeStrategy", kWays[static_cast<std::size_t>(way)]);
    custom.set("acpLastResumeError",
               stored.last_failure.empty() ? Json() : Json(stored.last_failure));
    if (const auto account = connection_->account()) {
      custom.set("acpAntigravityAccountId", *account);
    }
    if (way == Way::create && stored.seed) {
      custom.set(kSeedPending, true);
      custom.erase(kHistoryGap);
    }
    if (corrections.model) custom.set("acpDefaultModelId", *corrections.model);
    if (corrections.no_thought) {
      custom.erase("acpDefaultReasoningPreset");
      custom.erase("acpThoughtLevel");
    }
  });
}

}  // namespace brask
