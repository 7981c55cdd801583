// CorvaleSession: a conversation with our own small agent, which somebody holds over the Agent
// Client Protocol.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "agent/turn/kernel_session.h"
#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "chat/requests/binding_rules.h"
#include "external_agents/corvale/mcp_bridge.h"
#include "external_agents/corvale/prompt_content.h"
#include "external_agents/corvale/session_updates.h"
#include "memory/memory_engine.h"
#include "models/catalog/model_catalog.h"
#include "models/engine_settings.h"
#include "settings/config/config_store.h"

namespace brask {

// What Corvale uses of the program that it runs in. All has to outlive it.
struct CorvaleHost {
  const DaemonModelCatalog& models;
  const ConfigStore& settings;
  const BindingRules& rules;
  MemoryEngine& memory;
  std::filesystem::path sessions;  // each has a directory of its own in there
};

// What a client changes while a turn runs. The policy for commands counts from the next one on, all
// else from the next turn on.
struct MidTurnChanges {
  EngineSettings config;  // of the turn, with the changes
  std::vector<acp::SetConfigOptionRequest> wishes = {};
};

// Speaking with the agent, which one task does at a time: `CorvaleSession::talk` gives it. The
// session lives in its directory: what was said in "session.jsonl", and its settings in
// "config.json" and "prompt.md", which people may edit. All throw JsonRpcError.
class CorvaleTalk {
 public:
  // Makes the session, or goes on with it. Throws Failure as well.
  CorvaleTalk(const CorvaleHost& host, CorvaleClient client, std::string workdir,
              McpServers servers);

  // Tells the client all that was said and done.
  void tell_again() const;

  acp::ModelState models() const;
  std::vector<acp::ConfigOption> options() const;
  void choose_model(const ResolvedModelConfig& model);
  std::vector<acp::ConfigOption> set_option(const acp::SetConfigOptionRequest& wish);

  // `epoch` is that of the moment when the prompt came. Returns when the turn has ended.
  acp::PromptResponse prompt(PromptContent said, std::uint64_t epoch);

  // For those who say or change something while a turn runs.
  KernelSession& kernel() { return *kernel_; }
  const std::shared_ptr<Guarded<MidTurnChanges>>& changes() const { return changes_; }
  // Makes them the session's own.
  void take_changes();

 private:
  EngineSettings first_config(const std::optional<EngineSettings>& stored) const;
  std::string instructions() const;
  AgentMode mode() const;
  EngineSettings engine_settings() const;
  HooksConfig hooks() const;
  void apply();
  void change(const std::function<void()>& choose);
  void refresh_access();

  FileLock lock_alone() const;
  acp::PromptResponse run_turn(PromptContent said, std::uint64_t epoch);
  acp::PromptResponse compact(std::uint64_t epoch);
  SessionMeta turns() const;
  std::string status() const;
  std::string context() const;
  std::string environment() const;
  std::string news_for_model();

  const CorvaleHost& host_;
  const CorvaleClient client_;
  const std::string workdir_;
  const std::filesystem::path directory_;
  const CorvaleLog log_;
  EngineSettings config_;  // as it is stored, with the way to the model
  const std::shared_ptr<Guarded<MidTurnChanges>> changes_;
  std::unique_ptr<const McpBridge> servers_;  // when there are any
  std::unique_ptr<KernelSession> kernel_;
};

// For any thread. Prompts and changes wait for each other.
class CorvaleSession {
 public:
  // As for a CorvaleTalk.
  CorvaleSession(const CorvaleHost& host, const CorvaleClient& client, const std::string& workdir,
                 McpServers servers)
      : workdir(workdir),
        talk(host, client, workdir, std::move(servers)),
        models_(host.models),
        kernel_(talk.lock()->kernel()),
        changes_(talk.lock()->changes()),
        queue_(kernel_.queue()) {}

  const std::string workdir;
  FairGuarded<CorvaleTalk> talk;

  std::uint64_t epoch() const { return queue_->cancel_epoch(); }
  // Stops the running turn, and those that wait.
  void cancel() { queue_->cancel(); }
  // Never waits for a turn.
  std::vector<acp::ConfigOption> set_option(const acp::SetConfigOptionRequest& wish);
  // False when no turn is running that would take it.
  bool steer(PromptContent said);

 private:
  const DaemonModelCatalog& models_;
  KernelSession& kernel_;
  const std::shared_ptr<Guarded<MidTurnChanges>> changes_;
  const std::shared_ptr<DualInputQueue> queue_;
};

}  // namespace brask
