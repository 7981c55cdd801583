/*
 * Runs chat sessions of an agent for a client: each has its own directory for settings, prompt and
 * transcript, and a kernel that does the turns. A prompt takes the session's file lock, folds in
 * the option changes that have come in, refreshes access to the model, hands the kernel its
 * settings and mode, and then runs a turn or a compaction. While a turn holds the talk,
 * CorvaleSession answers option requests from a guarded copy of the settings and queues the
 * wishes, which reach the real settings when the turn ends or the next prompt starts. Permission
 * checks read that same copy, so a new policy counts at once.
 */
#include "external_agents/corvale/corvale_session.h"

#include <sys/utsname.h>

#include <algorithm>

#include "agent/engine_session.h"
#include "agent/modes/agent_modes.h"
#include "agent/modes/editable_transcript.h"
#include "agent/turn/compaction.h"
#include "agent/turn/turn_lock.h"
#include "agent/workspace/hooks.h"
#include "agent/workspace/local_workspace.h"
#include "agent/workspace/shell.h"
#include "base/crypto/random.h"
#include "base/files/read_file.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/net/proxy_login.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "chat/live/apply_settings.h"
#include "extensions/project_instructions.h"
#include "external_agents/corvale/session_config.h"
#include "external_agents/corvale/shell_approval.h"
#include "external_agents/corvale/told_history.h"
#include "memory/memory_extension.h"
#include "sessions/store/engine_turns.h"
#include "settings/config/global_config.h"

namespace brask {

namespace {

constexpr std::string_view kMode = "corvale";

std::filesystem::path make_directory(const std::filesystem::path& session) {
  std::filesystem::create_directories(EngineSession(session).notes());
  // What users say is nobody else's concern.
  std::filesystem::permissions(session, std::filesystem::perms::owner_all);
  return session;
}

// As hooks are told how a turn has ended.
std::string_view label_of(TerminalStatus status) {
  // Only these two get words of their own; a cancelled turn, for one, goes out as to_word() spells
  // it. The journal in run_turn() has to_word() for an aborted turn too, so the two differ there.
  if (status == TerminalStatus::completed) return "replied";
  return status == TerminalStatus::aborted ? "stopped_refusal" : to_word(status);
}

std::string system_name() {
  // Zeroed, so that the name is empty and not garbage should uname() fail.
  utsname names{};
  ::uname(&names);
  return to_lower(names.sysname);
}

// Whether we have written that text for some model, and not the user.
bool is_built_in(const std::string& prompt, EngineSettings config,
                 const std::filesystem::path& transcript) {
  // The text depends on the provider and on how files are read, so each pair is tried. That finds
  // a text written for an earlier model as well. The cast needs the kinds to be numbered from 0
  // without gaps. `config` is the caller's copy to spoil.
  for (std::size_t kind = 0; kind < words(ProviderKind{}).size(); ++kind) {
    for (const bool reads_files : {false, true}) {
      config.provider = static_cast<ProviderKind>(kind);
      config.batch_read_files = reads_files;
      if (transcript_prompt(config, transcript) == prompt) return true;
    }
  }
  return false;
}

// Judges each command by the policy that the client wants at that moment.
class LatestPolicy final : public PermissionPort {
 public:
  LatestPolicy(ShellApproval judge, std::shared_ptr<Guarded<MidTurnChanges>> changes)
      : judge_(std::move(judge)), changes_(std::move(changes)) {}

  ApprovalDecision authorize(const PermissionRequest& request) override {
    PermissionRequest now = request;
    // The guard is gone at the end of this statement, so a judge that takes its time doesn't hold
    // up option changes.
    now.policy = changes_->lock()->config.permission_policy;
    return judge_.authorize(now);
  }
  FileTest kept_files(std::string_view tool, const std::string& directory,
                      const std::string& agent) const override {
    return judge_.kept_files(tool, directory, agent);
  }

 private:
  ShellApproval judge_;
  const std::shared_ptr<Guarded<MidTurnChanges>> changes_;
};

}  // namespace

CorvaleTalk::CorvaleTalk(const CorvaleHost& host, CorvaleClient client, std::string workdir,
                         McpServers servers)
    : host_(host),
      client_(std::move(client)),
      workdir_(std::move(workdir)),
      directory_(host.sessions / client_.session_id),
      log_(directory_),
      changes_(std::make_shared<Guarded<MidTurnChanges>>()) {
  // Must be asked before make_directory(), after which every session would look like an old one.
  const bool is_new = !std::filesystem::exists(directory_);
  if (is_new) config_ = first_config(std::nullopt);  // leaves nothing behind when there is no model
  make_directory(directory_);
  // Held until the constructor ends, so that stored settings are read and written back with no
  // other process in between. prompt() takes the lock anew each time.
  const FileLock alone = lock_alone();
  if (!is_new) config_ = first_config(load_session_config(directory_));
  note_session_chat(config_, client_.chat);
  save_session_config(directory_, config_);
  // A system_error costs the session its servers, not its start: `servers_` stays null, which
  // engine_settings() and news_for_model() allow for.
  if (!servers.empty()) {
    attempt<std::system_error>("corvale", "No MCP servers for a session", [&] {
      servers_ = std::make_unique<McpBridge>(std::move(servers), directory_);
    });
  }

  changes_->lock()->config = config_;
  const auto workspace = std::make_shared<LocalWorkspacePort>(workdir_);
  // Looked up at each call, so rules that change during the session count. They are held by
  // reference and must outlive the kernel; the directory and the chat are copies.
  const auto rules = [&rules = host_.rules, workdir = workdir_, chat = client_.chat] {
    return rules.of(kMode, workdir, chat);
  };
  // mode() and engine_settings() read `config_` and `servers_`, and mode() may write "prompt.md",
  // so all of these, and the directory, have to be ready by now.
  kernel_ = std::make_unique<KernelSession>(
      directory_, client_.session_id, mode(), engine_settings(),
      KernelPorts{.workspace = workspace,
                  .permissions = std::make_shared<LatestPolicy>(
                      ShellApproval(client_, workspace, rules), changes_),
                  .events = std::make_shared<CorvaleUpdates>(client_, workdir_, log_),
                  .tool_seconds = [&settings = host_.settings] {
                    return settings.config()->ai.tool_execution_timeout_secs;
                  }});
}

// Takes the stored model if the catalogue still has it, and the usual one otherwise. Throws when
// there is neither, so a session always has a model.
EngineSettings CorvaleTalk::first_config(const std::optional<EngineSettings>& stored) const {
  EngineSettings config = stored.value_or(EngineSettings::fresh());
  // The catalogue knows the key. What the environment has for one service must not reach another.
  config.api_key_env.reset();
  // The client's directory wins over the stored one.
  config.workdir = workdir_;
  // A cap and not a fixed value: 5 becomes 2, but 1 stays 1.
  config.request_max_retries = std::min(config.request_max_retries, 2u);
  config.unbounded_connection_retries = false;

  auto model = stored ? find_session_model(*stored, host_.models) : std::nullopt;
  // Remembered only for the session's own model. One that stands in for it doesn't inherit the
  // effort.
  const auto effort = model ? config.reasoning_effort : std::nullopt;
  if (!model) {
    if (const auto usual = host_.models.default_model_id()) {
      model = host_.models.resolve_model(*usual);
    }
  }
  if (!model) {
    // Settings that can't be read also leave us without a model, so that cause is named first.
    const auto fault = host_.settings.fault();
    throw invalid_params(fault ? "The settings can't be read: " + *fault
                               : "No enabled Corvale model available");
  }
  choose_session_model(*model, host_.models, config);
  if (stored) keep_wanted_model(*stored, config);
  if (effort) {
    // The effort comes back only if the catalogue still lists it for this model.
    const auto known = host_.models.reasoning_of(model->catalog_model_id);
    if (known && known->find(*effort)) config.reasoning_effort = effort;
  }
  return config;
}

// Doesn't wait: when another process has the lock, this throws at once. The lock lasts as long as
// the returned object. Its file is among the notes, so their place is made first.
FileLock CorvaleTalk::lock_alone() const {
  make_place_for_notes(directory_);
  auto lock = FileLock::try_acquire(EngineSession(directory_).notes() / "session.lock");
  if (lock) return *std::move(lock);
  throw internal_error(fill_in("session {} is already running in another Brask-Corvale process",
                               client_.session_id));
}

// What stands in "prompt.md", unless that is a text of ours, which follows the model.
std::string CorvaleTalk::instructions() const {
  const auto file = directory_ / "prompt.md";
  const auto transcript = transcript_path(directory_);
  std::string ours = transcript_prompt(config_, transcript);
  try {
    std::error_code error;
    const auto text =
        std::filesystem::is_regular_file(file, error) ? read_file(file) : std::nullopt;
    // A text of the user's is left alone. A missing or blank file, or a built-in text for another
    // provider, gives way to the text for the current model.
    if (text && !is_blank(*text) && !is_built_in(*text, config_, transcript)) return *text;
    // A missing file differs from any text, so it is written too; one that is already right is not
    // touched.
    if (text != ours) replace_file(file, ours, {.mode = kOwnerOnly});
  } catch (const std::system_error& error) {
    // A file that can't be read or written doesn't stop the session, which goes on with the
    // built-in text.
    log_warning("corvale", error.what());
  }
  return ours;
}

AgentMode CorvaleTalk::mode() const {
  AgentMode mode = agent_mode(kMode, engine_settings());
  const std::string prompt = instructions();
  const auto transcript =
      std::ranges::find(mode.extensions, kEditableTranscript, &KernelExtension::id);
  // Replaced where it stands, so the order of the extensions stays. A mode without that extension
  // doesn't get one.
  if (transcript != mode.extensions.end()) *transcript = editable_transcript(prompt);
  mode.extensions.push_back(project_instructions());
  mode.extensions.push_back(memory_news(host_.memory));
  mode.is_compacted = config_.compaction.enabled;
  // With these in the settings, modes that differ in prompt or compaction differ in their settings
  // as well.
  mode.settings += write_json({{"prompt", prompt}, {"is_compacted", mode.is_compacted}});
  return mode;
}

// With what the shell of the model needs for its MCP servers, and the hooks that watch all shells.
EngineSettings CorvaleTalk::engine_settings() const {
  EngineSettings config = config_;
  config.hooks = hooks();
  // run_turn() has those of the session itself.
  config.hooks.on_session_start.clear();
  config.hooks.post_turn.clear();
  if (!servers_) return config;
  config.programs = servers_->programs();
  // Made only where there is none, so that the user's own entries stay. All this happens on a copy
  // and never gets into the saved settings.
  if (!config.shell_environment_policy) config.shell_environment_policy.emplace();
  config.shell_environment_policy->set["BRASK_CORVALE_MCP_CONFIG"] = servers_->list();
  return config;
}

// Those that the user has set, as they are now.
HooksConfig CorvaleTalk::hooks() const {
  EngineSettings config = config_;
  // Done on a copy, of which only the hooks are returned; `config_` stays as it was saved.
  apply_hooks(host_.settings.config()->chosen, config);
  return config.hooks;
}

// The kernel has copies, so a change to `config_` doesn't reach it before this is called, as
// prompt() does ahead of each turn.
void CorvaleTalk::apply() {
  kernel_->set_config(engine_settings());
  kernel_->set_mode(mode());
}

// The user may have corrected the model's entry since: its address, with the key for it, or the way
// to the network. Or he has switched the model on again.
void CorvaleTalk::refresh_access() {
  const auto model = find_session_model(config_, host_.models);
  // A model that is gone leaves the settings as they are.
  if (!model) return;
  const bool is_back = model->catalog_model_id != session_model_id(config_);
  // Another model or provider is a real switch: it has to be saved, the transcript converted and
  // the client told.
  if (is_back || model->provider != config_.provider) return choose_model(*model);
  const auto effort = config_.reasoning_effort;
  const auto window = config_.context_window;
  model->apply_to(config_, Hearers::as_chosen());
  // The session's effort outlasts the model's entry, but its window only fills a gap: 200000 stays
  // if the entry names none, and gives way if the entry says 128000.
  config_.reasoning_effort = effort;
  if (!config_.context_window) config_.context_window = window;
}

acp::ModelState CorvaleTalk::models() const { return session_models(config_, host_.models); }

std::vector<acp::ConfigOption> CorvaleTalk::options() const {
  return session_options(config_, host_.models);
}

void CorvaleTalk::choose_model(const ResolvedModelConfig& model) {
  change([&] { choose_session_model(model, host_.models, config_); });
  client_.tell(acp::OptionsUpdate{session_options(config_, host_.models)});
}

// Saves what `choose` has done to the settings. The transcript goes along with another model.
void CorvaleTalk::change(const std::function<void()>& choose) {
  // Needs the kernel, so the constructor can't use it. If `choose` throws, nothing is saved.
  const ProviderKind before = config_.provider;
  choose();
  save_session_config(directory_, config_);
  // Models of one provider share the form of the transcript, so the file is left alone.
  if (config_.provider == before) return;
  convert_transcript(directory_, kernel_->history().active_context(config_.provider).items, before,
                     config_.provider);
}

void CorvaleTalk::take_changes() {
  // Emptied in the same step, so each wish is applied once. The guard is released here, and new
  // wishes can come in while these are saved.
  const auto wishes = std::exchange(changes_->lock()->wishes, {});
  if (wishes.empty()) return;
  change([&] {
    for (const acp::SetConfigOptionRequest& wish : wishes) {
      // Caught one by one, so that a wish that no longer fits doesn't take the others with it.
      try {
        set_session_option(wish, host_.models, config_);
      } catch (const JsonRpcError& error) {  // the session may have another model by now
        log_warning("corvale", error.what());
      }
    }
  });
}

void CorvaleTalk::tell_again() const {
  tell_history(client_, ended_engine_turns(kernel_->history(), EngineSession(directory_),
                                           client_.session_id));
}

std::vector<acp::ConfigOption> CorvaleTalk::set_option(const acp::SetConfigOptionRequest& wish) {
  // Older wishes go first, or they would later undo this one. Here an error reaches the client,
  // unlike in take_changes().
  take_changes();
  change([&] { set_session_option(wish, host_.models, config_); });
  return session_options(config_, host_.models);
}

acp::PromptResponse CorvaleTalk::prompt(PromptContent said, std::uint64_t epoch) {
  // Words that come with images are never read as a command.
  const auto command = said.images.empty() ? command_in(said.text) : std::nullopt;
  // These two only read, so they need neither the lock nor the kernel's turn.
  if (command == CorvaleCommand::status || command == CorvaleCommand::context) {
    client_.say(command == CorvaleCommand::status ? status() : context());
    return {};
  }
  const FileLock lock = lock_alone();
  // The order matters: the wishes may pick another model, whose access is then refreshed, and only
  // then do the kernel and the shared copy get the result.
  take_changes();
  refresh_access();
  apply();
  changes_->lock()->config = config_;
  // The deleter runs even for a null pointer, and also when the turn throws. Declared after
  // `lock`, it goes first, so the late wishes are saved while the session is still locked.
  const std::shared_ptr<void> at_end(nullptr, [this](void*) {
    const CancelShield shield;  // saving may have to wait for a moment
    take_changes();
  });
  return command == CorvaleCommand::compact ? compact(epoch) : run_turn(std::move(said), epoch);
}

acp::PromptResponse CorvaleTalk::run_turn(PromptContent said, std::uint64_t epoch) {
  using enum TerminalStatus;
  // A copy, as the counters go on; the answer is metered from the difference.
  const SessionMeta before = kernel_->counters();
  const HooksConfig hooks = this->hooks();
  // An empty context marks the start, so a session that is loaded again with its history doesn't
  // run these hooks.
  if (kernel_->history().active_context(config_.provider).items.empty()) {
    run_hooks(hooks, HookEvent::on_session_start, workdir_, {{"session", client_.session_id}});
  }
  log_.journal("user", {{"text", said.text}, {"images", said.images.size()}});
  if (note_session_title(config_, is_blank(said.first_words) ? said.text : said.first_words))
    save_session_config(directory_, config_);
  // Added after the journal and the title have had the user's own words.
  said.text = news_for_model() + said.text;
  try_proxy_logins_again();
  const TurnOutcome outcome = kernel_->run({std::move(said.text), std::move(said.images)}, epoch);
  // Runs for every outcome that the kernel returns, cancelled and failed ones included, with the
  // hooks as they were when the turn began.
  run_hooks(hooks, HookEvent::post_turn, workdir_,
            {{"session", client_.session_id},
             {"status", label_of(outcome.status)},
             {"turn", turns().turn}});
  const auto answer = [&](acp::StopReason reason) {
    return metered_response(reason, before, kernel_->counters(), config_.model);
  };
  if (outcome.status == completed) return answer(acp::StopReason::end_turn);
  if (outcome.status == cancelled) {
    log_.journal("interrupt", {{"reason", "user_cancelled"}});
    return answer(acp::StopReason::cancelled);
  }
  log_.journal("turn_end", {{"status", to_word(outcome.status)}, {"summary", outcome.text}});
  if (outcome.status == stopped_max_turns) {
    client_.say(fill_in("\n\n[{}]", outcome.text));
    return answer(acp::StopReason::max_turn_requests);
  }
  if (outcome.status == aborted) {
    client_.say(fill_in("\n\n[Refusal] {}", outcome.text));
    return answer(acp::StopReason::refusal);
  }
  // Any other status is a failure, which the client gets as an error.
  throw internal_error(outcome.text);
}

acp::PromptResponse CorvaleTalk::compact(std::uint64_t epoch) {
  const SessionMeta before = kernel_->counters();
  const std::size_t compactions = kernel_->history().compactions().size();
  const TurnOutcome outcome = kernel_->compact("", epoch);
  // Noted before the outcome is looked at, so a cancelled or failed attempt counts too. If the
  // kernel goes from turn 7 to 8, 1 is added, which turns() takes off again.
  note_compaction_turns(config_, kernel_->counters().turn - before.turn);
  save_session_config(directory_, config_);
  if (outcome.status == TerminalStatus::cancelled) return {acp::StopReason::cancelled};
  // Too little to sum up, or no gain from it, is no error; the user is told that it was skipped.
  if (outcome.status != TerminalStatus::completed && outcome.text != kNotSmaller &&
      outcome.text != kTooShort) {
    throw internal_error(outcome.text);
  }
  const auto all = kernel_->history().compactions();
  // Only a new entry counts: with 2 before and 2 after, `latest` is null and not the receipt of an
  // earlier compaction.
  const auto* latest = all.size() > compactions ? all.back()->kind.as<CompactionCut>() : nullptr;
  client_.say(latest && latest->receipt
                  ? latest->receipt->id
                  : "Compaction skipped (not enough history to compact or compaction did not "
                    "shrink context).");
  return metered_response(acp::StopReason::end_turn, before, kernel_->counters(), config_.model);
}

// What is counted, with the user's own turns only: the engine also numbers those that he had summed
// up.
SessionMeta CorvaleTalk::turns() const {
  SessionMeta meta = kernel_->counters();
  // 9 turns with 2 compactions give 7. The minimum keeps the result from falling below zero.
  meta.turn -= std::min(meta.turn, compaction_turns(config_));
  return meta;
}

std::string CorvaleTalk::status() const {
  const auto proxy = public_url(config_.proxy_url.value_or(""));
  return fill_in(
      "Brask Corvale v1.2.0\n- Model: `{}` ({})\n- Endpoint: `{}`{}\n- Shell: `{}`\n"
      "- Transcript: `{}` ({} items)\n- Meter: `{}`",
      config_.model, format_label(config_.provider), public_url(config_.address()).value_or(""),
      proxy ? fill_in("\n- Proxy: `{}`", *proxy) : "", detect_shell(config_.shell_executable).label,
      transcript_path(directory_).native(),
      kernel_->history().active_context(config_.provider).items.size(),
      status_line(turns(), config_.context_window));
}

std::string CorvaleTalk::context() const {
  const auto file = transcript_path(directory_);
  std::error_code error;
  // With an error code this doesn't throw. A file that isn't there is shown as 0 bytes.
  const auto size = std::filesystem::file_size(file, error);
  const SessionMeta& meta = kernel_->counters();
  return fill_in(
      "Editable context file: `{}`\n- Items: {}\n- Size: {} bytes\n- Last context tokens: {}\n"
      "- Model edits adopted: {}",
      file.native(), kernel_->history().active_context(config_.provider).items.size(),
      in_thousands(error ? 0 : size), in_thousands(meta.last_context_tokens),
      meta.transcript_edits);
}

// What it should know before it reads the user's words: where it is, and which servers it has.
std::string CorvaleTalk::news_for_model() {
  constexpr const char* kTold = "told_mcp_servers";
  std::string news;
  // Nothing in the context means that the model knows neither the place nor the servers, so what
  // it was told before is forgotten.
  if (kernel_->history().active_context(config_.provider).items.empty()) {
    news = environment() + "\n\n";
    config_.metadata.erase(kTold);
  }
  const std::string servers = servers_ ? servers_->note() : "";
  // The note told last is kept with the settings, so the servers are mentioned again only when it
  // changes, also after a restart.
  if (config_.metadata_value(kTold) == servers) return news;
  config_.metadata[kTold] = servers;
  save_session_config(directory_, config_);
  return news + (servers.empty() ? "The MCP servers of this session are gone." : servers) + "\n\n";
}

std::string CorvaleTalk::environment() const {
  const DetectedShell shell = detect_shell(config_.shell_executable);
  return fill_in(
      "<environment>\nOS: {}\nShell: {} ({})\nWorkdir: {}\nSession dir: {}\n"
      "Editable transcript: {}\n</environment>",
      system_name(), shell.label, shell.program, workdir_, directory_.native(),
      transcript_path(directory_).native());
}

std::vector<acp::ConfigOption> CorvaleSession::set_option(const acp::SetConfigOptionRequest& wish) {
  // Never waits for a running turn, which may take long.
  if (const auto mine = talk.try_lock()) return (*mine)->set_option(wish);
  std::vector<acp::ConfigOption> options;
  {
    const auto changes = changes_->lock();
    // Tried on the shared copy first: a wish that throws goes to the client and is never queued.
    // LatestPolicy sees a new policy from here on.
    set_session_option(wish, models_, changes->config);
    changes->wishes.push_back(wish);
    options = session_options(changes->config, models_);
  }
  // The turn may have taken its last wishes just before ours was queued, which would then lie
  // there until the next prompt. The guard above must be gone by now, since take_changes() wants
  // it too.
  if (const auto mine = talk.try_lock()) (*mine)->take_changes();  // the turn has just ended
  return options;
}

bool CorvaleSession::steer(PromptContent said) {
  const std::string id = new_hex_id();
  // Entered before the push, as the turn may pick the message up at once. If the queue refuses it,
  // the entry is withdrawn by the same id.
  kernel_.accepted().add({said.text, said.images, id});
  if (queue_->try_push_steering(std::move(said.text), std::move(said.images), id)) return true;
  kernel_.accepted().remove(id);
  return false;
}

}  // namespace brask
