// How an AgentTalk gets a session of its agent: the one it had, or a new one.
#include <algorithm>
#include <chrono>
#include <utility>

#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "external_agents/sessions/agent_session.h"
#include "external_agents/sessions/refusal.h"
#include "models/ai_error.h"

namespace brask {

namespace {

// Also the longest silence while an old session is opened: a load may take 600 seconds in all, but
// ends after 60 without an update.
constexpr auto kPatience = std::chrono::seconds(60);
constexpr auto kPatienceToLoad = std::chrono::seconds(600);  // for a long history

// An agent that hangs. Another way to its session may do, but not with the same process.
struct AgentHangs : AgentFailure {
  // As it is an AgentFailure too, callers of find_again see an ordinary failure when the last way
  // hangs.
  explicit AgentHangs(const AgentFailure& failure) : AgentFailure(failure) {}
};

// Some agents refuse a session with a server of a kind that they can't use.
std::vector<acp::McpServer> usable_servers(std::vector<acp::McpServer> servers,
                                           const acp::McpCapabilities& can) {
  // Only "http" and "sse" depend on what the agent says it can use. A server of another type is
  // passed on as it is.
  std::erase_if(servers, [&](const acp::McpServer& server) {
    return (server.type == "http" && !can.http) || (server.type == "sse" && !can.sse);
  });
  return servers;
}

// How an agent has refused to open a session that it had.
struct Refusal {
  bool lost = false;      // it knows no such session any more
  bool may_pass = false;  // it has the session, but no login, or nothing left to work with
  bool wants_sign_in = false;

  // Judges by the message and the error's data together, in lower case, since agents put the
  // reason in either.
  Refusal(const JsonRpcError& error, std::string_view session) {
    std::string text = error.what();
    if (error.data) text += '\n' + write_json(*error.data);
    // The id is cut out before the text is lowered, because it is searched for in its own
    // spelling.
    text = to_lower(without(session, std::move(text)));
    const ErrorCategory category = classify_ai_error(text);
    constexpr ErrorCategory kPassing[] = {ErrorCategory::auth, ErrorCategory::rate_limit,
                                          ErrorCategory::provider_quota,
                                          ErrorCategory::provider_billing};
    wants_sign_in = category == ErrorCategory::auth;
    // The phrases catch what the category misses. "Already running" belongs here too: the session
    // exists, and a later try may get it.
    may_pass = std::ranges::find(kPassing, category) != std::end(kPassing) ||
               contains_any(text, {"log in", "login", "logged in", "sign in", "signed in",
                                   "api key", "credential", "quota", "usage limit",
                                   "hit your limit", "already being loaded", "already running"});
    // The code for a missing resource settles it alone. Words do so only when nothing passing was
    // found: "session not found, please log in" is a matter of login, and the session isn't given
    // up.
    lost = error.code == acp::kResourceNotFound || (!may_pass && says_lost(error, text));
  }

 private:
  // An id may hold anything, such as the number of an error.
  static std::string without(std::string_view id, std::string text) {
    // An empty id would be found at 0 for ever and erase nothing, so it is ruled out first.
    // Otherwise each round shortens the text until the id is gone.
    for (std::size_t at; !id.empty() && (at = text.find(id)) != text.npos;)
      text.erase(at, id.size());
    return text;
  }
  static bool says_lost(const JsonRpcError& error, std::string_view text) {
    // An unknown method says nothing about the session, though "method not found: session/load"
    // has both a noun and a phrase that would match. Both are needed, since "not found" alone may
    // mean a file or a model.
    return error.code != JsonRpcError::kNoSuchMethod &&
           contains_any(text, {"session", "conversation", "thread"}) &&
           contains_any(text, {"not found",
                               "no such",
                               "not exist",
                               "n't exist",
                               "no longer exist",
                               "not find",
                               "n't find",
                               "unable to find",
                               "not known",
                               "is unknown",
                               "unknown session",
                               "unknown conversation",
                               "unknown thread",
                               "no session",
                               "no conversation",
                               "no thread",
                               "is missing",
                               "missing session",
                               "missing conversation",
                               "session missing",
                               "conversation missing"});
  }
};

}  // namespace

// Ends an agent that doesn't come to the end of something: it's in no state that anybody knows.
void AgentTalk::do_whole(const std::function<void()>& work) {
  // Catches whatever was thrown, since the agent has to be ended in each case; the caller then
  // gets the same exception.
  try {
    work();
  } catch (...) {
    const CancelShield shield;
    end("session_init_failed");
    throw;
  }
}

// The user may have changed to another account. The agent has left its conversation with the one
// before, so it begins anew and is told what was said.
void AgentTalk::follow_account(const AgentPlace& place) {
  learn_wishes(place);  // with a profile of its own it has a login there
  const AgentLaunch wanted = chat_.launch(place.at);
  const auto account = host_->setup.account(wanted);
  // Without a known account there is nothing to compare, and the stored session stays as it is.
  if (!account) return;
  const auto running = chat_.account();
  // A running agent whose account isn't known is left running.
  const bool was_stopped = running && running != account;
  if (was_stopped) end("account_switch");
  const auto metadata = host_->store.find_metadata(chat_.id, place.scope);
  if (!metadata) return;
  const AgentFields fields(*metadata);
  const auto before = fields.account_id();
  const auto remote = fields.binding().session_id;
  // A chat that has noted its account is compared with that. One that hasn't, but has a remote
  // session, is judged by where that session is kept. With neither, it hasn't moved.
  const bool has_moved =
      before ? before != account : remote && host_->setup.is_elsewhere(wanted, *remote, *account);
  if (!has_moved && !was_stopped) return;
  // With no session id left, open makes a new session. The restore flag has to go along with the
  // id, since read_stored throws when a chat must be restored and has none.
  change_custom(host_->store, chat_.id, place.scope, [&](JsonObject& custom) {
    custom.set("acpAntigravityAccountId", *account);
    custom.set("acpRemoteSessionId", nullptr);
    custom.set("acpLastResumeError", nullptr);
    for (const char* flag : {"acpRestoreRequired", kHistoryGap, kRepairAttempt, kSessionRefused}) {
      custom.erase(flag);
    }
    if (wanted.overrides.model_id) custom.set("acpDefaultModelId", *wanted.overrides.model_id);
    if (wanted.overrides.thought_level) {
      custom.set("acpDefaultReasoningPreset", *wanted.overrides.thought_level);
    }
    // Makes the next session hear the conversation; a chat without history has nothing to tell.
    if (fields.has_history()) custom.set(kSeedPending, true);
  });
  log(LogLevel::info, "acp",
      fill_in("Rebound Antigravity ACP session to active account: session_id={}, "
              "previous_account_id={}, active_account_id={}, seed_history={}",
              chat_.id, before.value_or("none"), *account,
              fields.has_history() ? "true" : "false"));
}

// That account has no login that the agent would find by itself.
void AgentTalk::sign_in_as_machine() {
  constexpr const char* kMethod = "agent-platform";
  // Any other account returns here, without a request.
  if (connection().account() != "adc") return;
  const auto& methods = connection().agent().auth_methods;
  // Asked before the request, so that an agent without this method gets advice of its own and not
  // the one about credentials.
  if (std::ranges::find(methods, kMethod, &acp::AuthMethod::id) == methods.end()) {
    throw AgentFailure(AgentFault::configuration,
                       "Antigravity does not support Agent Platform authentication. Upgrade agy or "
                       "select another account.");
  }
  try {
    connection().request("authenticate", {{"methodId", kMethod}}, kPatience);
  } catch (const Failure&) {
    throw AgentFailure(
        AgentFault::configuration,
        "Antigravity could not authenticate using Application Default Credentials. "
        "Check the credentials, Google Cloud project and location, or select another "
        "account.");
  }
}

// Connects only. The session comes with open or open_to_choose.
void AgentTalk::start(const AgentPlace& place) {
  do_whole([&] { connect(place); });
}

// For a turn a refused wish is an error, thrown once the session is set up. open_to_choose doesn't
// throw it, so the user can still pick something else.
void AgentTalk::open(const AgentPlace& place) {
  if (refused_wish_ || refused_mode_) end("wish_refused");  // the agent may offer it by now
  open(place, Purpose::turn);
  if (refused_wish_) throw AgentFailure(*refused_wish_);
  if (refused_mode_) throw AgentFailure(refused_mode_->why);
}

// Looking differs from a turn: it doesn't take the place of another stored session, doesn't follow
// changed choices in an open one, and doesn't note a refusal.
void AgentTalk::open_to_choose(const AgentPlace& place) { open(place, Purpose::look); }

// Keeps an open session that still fits. Otherwise it connects, tries the stored session, and
// makes a new one if that can't be had. Whatever fails on that path ends the agent, through
// do_whole.
void AgentTalk::open(const AgentPlace& place, Purpose purpose) {
  chat_.touch();
  // Comes first, because it may end the agent and clear the stored session id, and both are looked
  // at below.
  follow_account(place);
  if (is_open() && chat_.known_.lock()->is_outdated) end("continued_elsewhere");
  if (is_open() && connection().is_open()) {
    const auto metadata = host_->store.find_metadata(chat_.id, place.scope);
    // Turns have been taken back that this agent remembers.
    const bool begins_anew = metadata && AgentFields(*metadata).is(kSeedPending) &&
                             !AgentFields(*metadata).binding().session_id;
    const bool has_moved =
        directory_without_slashes(directory_) != directory_without_slashes(place.at.root.text);
    if (!has_moved && !begins_anew) {
      if (metadata && purpose == Purpose::turn) follow_choices(*metadata);
      // Still needed for a session that stays open: it may have been opened just to look, and a
      // turn now makes it the chat's.
      return bind(place.scope, purpose);
    }
    end(begins_anew ? "history_changed" : "directory_changed");
  }
  do_whole([&] {
    connect(place);
    const Stored stored = read_stored(place.scope);
    // Forgets the attempt before. It has to precede find_again and begin_anew, which note here
    // what bind later writes.
    opened_ = {};
    // find_again reads the stored id without asking whether there is one, so this check has to
    // stay in front.
    if (!stored.binding.session_id || !find_again(stored, place, purpose)) {
      begin_anew(stored, place);
    }
    bind(place.scope, purpose);
    const AcpSessionOptions now = publish();
    // An empty list is not handed on, so it can't replace models kept earlier.
    if (chat_.runs_here() && !now.available_models.empty()) {
      host_->setup.keep_models(chat_.client_id, chat_.account(), now.available_models);
    }
    // bind leaves a chat alone that has another session when somebody only looks. The options of
    // this one must not be stored there either.
    if (opened_.is_bound) save_options(place.scope, now, false);
  });
}

// A chat without metadata gives an empty Stored, which leads open to a new session.
AgentTalk::Stored AgentTalk::read_stored(const SessionScope& scope) {
  Stored stored;
  const auto metadata = host_->store.find_metadata(chat_.id, scope);
  if (!metadata) return stored;
  const AgentFields fields(*metadata);
  chat_.note_last_turn(*metadata);
  stored.binding = fields.binding();
  if (stored.binding.restore_required && !stored.binding.session_id) {
    throw AgentFailure(AgentFault::session,
                       "The saved ACP conversation has no original agent session ID. Its local "
                       "history is available, but the agent cannot reattach to it.");
  }
  stored.has_history = fields.has_history();
  stored.has_gap = fields.has_history_gap();
  // A gap is repaired by loading the session, and only until that has been tried.
  stored.wants_repair = stored.has_gap && !fields.repair_was_tried();
  stored.was_refused = fields.is(kSessionRefused);
  const bool was_open = !metadata->custom("acpSessionOptions").is_null();
  stored.is_restored = stored.has_history || was_open || fields.is(kSeedPending);
  // Adds to a doubt that is held already: metadata without the flag doesn't clear it.
  selection_unconfirmed_ |= fields.is(kSelectionUnconfirmed);
  if (!was_open) return stored;
  // A selection that was never confirmed isn't taken over as the chat's model and thought level.
  if (!selection_unconfirmed_) {
    const AcpSessionLaunchOverrides had = fields.launch_overrides();
    stored.model = had.model_id;
    stored.thought = had.thought_level;
  }
  stored.offer = stored_options(*metadata);
  // Options that can't be read leave kept_options_ as it was.
  if (stored.offer) kept_options_ = *stored.offer;
  return stored;
}

// A broken record costs the chat its old offer and a warning, but doesn't keep it from opening.
std::optional<AcpSessionOptions> AgentTalk::stored_options(const SessionMetadata& session) const {
  try {
    return AgentFields(session).options();
  } catch (const JsonError& error) {
    log_warning("acp",
                fill_in("Nobody knows what the agent of {} offered: {}", chat_.id, error.what()));
    return std::nullopt;
  }
}

// Opens the session that the agent had for the chat. False when it has none any more, or no way to
// it: what it has forgotten nobody can bring back.
bool AgentTalk::find_again(const Stored& stored, const AgentPlace& place, Purpose purpose) {
  const acp::AgentCapabilities& can = connection().agent().capabilities;
  const bool reattach = stored.binding.restore_required;
  std::vector<Way> ways;
  if (can.load_session) ways.push_back(Way::load);
  // This doesn't tell what is missing here, but is faster.
  const bool resume = can.session.resume && !reattach;
  // With both ways open, resume is tried first and load second. A chat that wants repair turns
  // this round, because only load tells the conversation again. One that must be reattached gets
  // load alone.
  if (resume) ways.insert(stored.wants_repair ? ways.end() : ways.begin(), Way::resume);
  // The loop below has nothing to do then, so false is returned and a new session follows. The
  // user is told why.
  if (ways.empty() && reattach) {
    news_ =
        "The last turn was cut short, and nobody knows how far it came. This agent can't open its "
        "old session again, so it begins anew and is told what was said.";
  }
  for (const Way way : ways) {
    const bool is_last = way == ways.back();
    const char* name = way == Way::load ? "load" : "resume";
    try {
      set_up(way, stored, place, ask_for_session(way, stored, place));
      return true;
    } catch (const JsonRpcError& error) {
      const AgentFailure failure = protocol_failure(error);
      const Refusal refusal(error, *stored.binding.session_id);
      // A lost session goes on to the next way and, after the last, to a new session. A passing
      // refusal stops at once, as another way would meet the same. Any other refusal counts only
      // on the last way.
      if (!refusal.lost && (is_last || refusal.may_pass)) {
        if (refusal.wants_sign_in) {
          throw_refusal(error, chat_.client_id, connection().agent().auth_methods);
        }
        // Such a chat doesn't fall through to a new session while the agent may still have the old
        // one.
        if (reattach) {
          throw AgentFailure(
              AgentFault::session,
              fill_in("Could not restore the original ACP session. Retry this chat to load its "
                      "history, or start a new chat to continue separately. Reason: {}",
                      failure.what()));
        }
        // A second time the agent won't mean it otherwise, and the chat has to go on.
        if (refusal.may_pass || !stored.was_refused) {
          if (!refusal.may_pass && purpose == Purpose::turn) {
            change_custom(host_->store, chat_.id, place.scope,
                          [](JsonObject& custom) { custom.set(kSessionRefused, true); });
          }
          throw failure;
        }
      }
      log_warning("acp", fill_in("ACP session {} failed, falling back: client_id={} error={}", name,
                                 chat_.client_id, failure.what()));
      // Kept although the next way may work: bind stores it as the chat's last resume error.
      opened_.last_failure = failure.what();
    } catch (const AgentHangs& failure) {
      // On the last way a hang is no proof that the session is lost, so no new one is made and the
      // stored id stays.
      if (is_last) throw;
      log_warning("acp", fill_in("ACP session {} hangs, falling back: client_id={} error={}", name,
                                 chat_.client_id, failure.what()));
      opened_.last_failure = failure.what();
      // The process that hangs isn't asked again; the next way gets a new one.
      end("startup_timeout");
      connect(place);
    } catch (const JsonRpcEnded& end) {
      // No other way is tried once the connection has ended.
      throw_ended(end);
    }
  }
  return false;
}

void AgentTalk::begin_anew(const Stored& stored, const AgentPlace& place) {
  // Counts what follows the first attempt, so at most three sessions are created, with a second
  // between them.
  constexpr int kMostRetries = 2;
  // What was said when the agent died before it had a session, it has never heard.
  opened_.seed = stored.has_history && (stored.binding.session_id || stored.has_gap);
  for (int retries = 0;; ++retries) {
    try {
      return set_up(Way::create, stored, place, ask_for_session(Way::create, stored, place));
    } catch (const JsonRpcError& error) {
      throw_refusal(error, chat_.client_id, connection().agent().auth_methods);
    } catch (const JsonRpcEnded& end) {
      throw_ended(end);
    } catch (const AgentFailure&) {
      // Right after its start such an agent may not know its models yet.
      const bool knows_none = is_open() && prefers_options() && !has_models(offered());
      // Only a session that is open but offers no models is tried again. Any other failure goes to
      // the caller, and so does this one when retries has reached 2.
      if (!knows_none || retries == kMostRetries) throw;
      log_warning("acp", fill_in("Antigravity started a session without models, retrying creation "
                                 "({}/{}): client_id={}",
                                 retries + 1, kMostRetries, chat_.client_id));
    }
    // Gives up the session without models: its id leaves the line, and the connection forgets it,
    // before another is asked for.
    const std::string empty = std::exchange(chat_.line_.lock()->remote_id, "");
    connection().forget(empty);
    sleep_for(std::chrono::seconds(1));
  }
}

// Adds the agent's last words to the bare news of its end, as these often hold the real reason.
// With none, the message stays as it is.
void AgentTalk::throw_ended(const JsonRpcEnded& end) const {
  const std::string said = connection().last_words();
  throw protocol_failure(end.what() + (said.empty() ? "" : ". It said:\n" + said));
}

acp::OpenResponse AgentTalk::ask_for_session(Way way, const Stored& stored,
                                             const AgentPlace& place) {
  // A way that failed may have left part of its replay, which must not mix with this one.
  replay_ = {};
  acp::OpenRequest request{
      .cwd = place.at.root.text,
      .mcp_servers = usable_servers(host_->setup.mcp_servers(chat_.launch(place.at)),
                                    connection().agent().capabilities.mcp)};
  if (way == Way::create) {
    // A new session has no id to listen for yet, so the connection hands over its updates together
    // with the answer, and separately what came before it.
    auto opened = connection().new_session(request, kPatience);
    updates_ = std::move(opened.updates);
    for (Json& params : opened.before) replay_.take(std::move(params), false);
    return std::move(opened.answer);
  }
  request.session_id = stored.binding.session_id;
  // Listening starts before the request goes out, or the first updates could be missed.
  updates_ = connection().hear(*request.session_id);
  const char* method = way == Way::load ? "session/load" : "session/resume";
  const auto limit = way == Way::load ? kPatienceToLoad : kPatience;
  // Two limits run together: this one for the whole, and a shorter one for silence, renewed with
  // each update. A load that tells something every 50 seconds goes on until 600. For resume both
  // are 60, so updates don't prolong it.
  const Deadline last = after(limit);
  auto answer = connection().start(method, to_json(request));
  for (;;) {
    // All that it tells of the conversation comes before its answer.
    const Deadline silent = std::min(last, after(kPatience));
    // The index tells what came: 0 the time limit, 1 an update, 2 the answer.
    auto won = wait_any(at(silent), *updates_, AnswerAfterUpdates{answer, *updates_});
    if (won.index() == 0) {
      // Names the limit that ran out: the whole one, or the silence.
      throw AgentHangs(connection().startup_timeout(silent == last ? limit : kPatience, method));
    }
    if (won.index() == 1) {
      auto& params = std::get<1>(won);
      // No value means that the updates have ended, and with them the hope of an answer.
      if (!params) throw JsonRpcEnded(std::string(JsonRpcPeer::kClosed));
      replay_.take(*std::move(params), stored.wants_repair);
      continue;
    }
    connection().work().forget();
    const Json& said = std::get<2>(won);
    // An agent may answer with null, which is read as an object without members.
    auto opened = from_json<acp::OpenResponse>(said.is_null() ? Json(JsonObject()) : said);
    // The session is the one asked for, whatever the answer says. set_up relies on an id being
    // there.
    opened.session_id = request.session_id;
    return opened;
  }
}

// Takes over the state of the session just opened, from the answer and the replay, and then makes
// the chat's choices in it. The choices come last, because they depend on what the agent offers.
void AgentTalk::set_up(Way way, const Stored& stored, const AgentPlace& place,
                       acp::OpenResponse answer) {
  refused_wish_.reset();
  refused_mode_.reset();
  if (!answer.models && answer.config_options.empty()) {  // what it told before may be wrong by now
    models_.reset();
    config_options_.clear();
  }
  opened_.way = way;
  directory_ = place.at.root.text;
  chat_.line_.lock()->remote_id = *answer.session_id;
  // Runs once, before the replayed state or after it, and whichever comes second prevails. When it
  // runs second, empty options don't erase those that the replay has told.
  const auto take_answer = [&] {
    models_ = std::move(answer.models);
    if (chat_.is_antigravity() || !answer.config_options.empty()) {
      config_options_ = std::move(answer.config_options);
    }
  };
  // What Antigravity's agent has told before its answer says more than that.
  if (chat_.is_antigravity()) take_answer();
  // An update that can't be read is passed over.
  for (const auto& [kind, params] : replay_.state) {
    if (const auto update = acp::read_session_update(params)) apply(update->update);
  }
  replay_.state.clear();
  if (!chat_.is_antigravity()) take_answer();
  // Most agents tell their commands right behind the answer.
  constexpr auto kMoment = std::chrono::milliseconds(250);
  // Waits only when nothing has come and no commands are known, and no longer than a quarter of a
  // second. An arrival or the end of the connection cuts it short.
  if (updates_->size() == 0 && commands_.empty()) {
    struct Arrival {
      SessionUpdates& updates;
      // Looks at the number of updates without taking one, so that take_updates finds them all.
      std::optional<std::monostate> try_take() const {
        return updates.size() > 0 ? std::optional(std::monostate()) : std::nullopt;
      }
      Wake wake() const { return updates.wake(); }
    };
    wait_any(Arrival{*updates_}, connection().ended(), at(after(kMoment)));
  }
  take_updates();

  // Whether the agent has said what can be chosen. A session found again may come without it, and
  // then the stored choices can't be checked against an offer.
  const bool is_heard = way == Way::create || models_ || !config_options_.empty();
  if (way == Way::create) {
    begin_with_preferences(stored);
  } else if (is_heard) {
    choose_again(stored);
  } else {
    choose_unheard(stored);
  }
  if (stored.offer) work_as_before(*stored.offer, is_heard);
  // The same test as in begin_anew, which catches this failure and tries again.
  if (prefers_options() && !has_models(offered())) {
    throw AgentFailure(
        AgentFault::service,
        fill_in("{} did not report a model for this session. Retry the connection.", agent_name()));
  }
  require_open();
  // Where nothing can be chosen, nothing is left to confirm.
  if (selection_unconfirmed_ && !has_models(offered()) &&
      std::ranges::none_of(offered().config_options, is_thought_control)) {
    // The stored flag and the member go together, since read_stored would set the member again
    // from the flag.
    change_custom(host_->store, chat_.id, place.scope,
                  [](JsonObject& custom) { custom.erase(kSelectionUnconfirmed); });
    selection_unconfirmed_ = false;
  }
}

// Something else takes the place of what the agent has refused, so the session is the chat's now.
void AgentTalk::replace_refused_wish(const SessionScope& scope) {
  if (!refused_wish_) return;
  // Cleared before bind is called, which does nothing while a refused wish stands.
  refused_wish_.reset();
  // With is_bound false again, bind writes even when the stored id is the same.
  opened_ = {.way = opened_.way};
  bind(scope, Purpose::look);
}

// A current model that isn't blank is enough, even where the list is empty.
bool AgentTalk::has_models(const AcpSessionOptions& options) {
  return !options.available_models.empty() || !is_blank(options.current_model_id.value_or(""));
}

// The session that is open becomes the chat's. Who only looks gives one to a chat that has none,
// and never puts it in the place of another: that would cost the agent its memory.
void AgentTalk::bind(const SessionScope& scope, Purpose purpose) {
  // Indexed by Way, so the order has to be that of its values: create, load, resume.
  constexpr std::array kWays{"new", "load", "resume"};
  if (refused_wish_) return;
  const std::string remote = remote_id();
  // The chat's own session is written once after it was opened. Another one is replaced for a
  // turn, while a look fills only an empty place.
  const auto is_due = [&](const SessionMetadata& session) {
    const auto stored = AgentFields(session).binding().session_id;
    return stored == remote ? !opened_.is_bound : purpose == Purpose::turn || !stored;
  };
  const auto metadata = host_->store.find_metadata(chat_.id, scope);
  if (!metadata || !is_due(*metadata)) return;
  host_->store.change_session(chat_.id, scope, [&](SessionMetadata& session) {
    // Asked again of the session that is being changed, since it may have become another since it
    // was looked up.
    if (!is_due(session)) return false;
    change_custom(session, [&](JsonObject& custom) {
      custom.set("provider", "acp");
      bind_remote_session(custom, remote, false);
      custom.set("acpResumeStrategy", kWays[static_cast<std::size_t>(opened_.way)]);
      // Null removes the error of an earlier attempt when this one had none.
      custom.set("acpLastResumeError",
                 opened_.last_failure.empty() ? Json() : Json(opened_.last_failure));
      // The session has opened, so a later refusal counts as the first again.
      custom.erase(kSessionRefused);
      if (const auto account = connection().account()) {
        custom.set("acpAntigravityAccountId", *account);
      }
      // The whole history will be told, so the gap needs no repair any more.
      if (opened_.seed) {
        custom.set(kSeedPending, true);
        custom.erase(kHistoryGap);
      }
      if (opened_.other_model) custom.set("acpDefaultModelId", *opened_.other_model);
      if (opened_.no_thought) {
        custom.erase("acpDefaultReasoningPreset");
        custom.erase("acpThoughtLevel");
      }
    });
    return true;
  });
  // What was noted for the store is written now and must not be written twice; only the way is
  // kept.
  opened_ = {.way = opened_.way, .is_bound = true};
}

}  // namespace brask
