// CorvaleSession: a conversation with our own small agent, which somebody holds over the Agent
// Client Protocol.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/turn/kernel_session.h"
#include "base/async/fair_mutex.h"
#include "external_agents/corvale/mcp_bridge.h"
#include "external_agents/corvale/prompt_content.h"
#include "external_agents/corvale/session_updates.h"
#include "models/catalog/model_catalog.h"
#include "settings/config/config_store.h"

namespace brask {

// What Corvale uses of the program that it runs in. All has to outlive it.
struct CorvaleHost {
  const DaemonModelCatalog& models;
  const ConfigStore& settings;
  std::filesystem::path sessions;  // each has a directory of its own in there
};

// Lives in its directory: what was said in "session.jsonl", and its settings in "config.json" and
// "prompt.md", which people may edit. For any thread; prompts and changes of one session wait for
// each other. All throw JsonRpcError.
class CorvaleSession {
 public:
  // Makes the session, or goes on with it. Throws Failure as well.
  CorvaleSession(const CorvaleHost& host, CorvaleClient client, std::string workdir,
                 McpServers servers);

  const std::string& id() const { return client_.session_id; }
  const std::string& workdir() const { return workdir_; }

  acp::ModelState models() const;
  std::vector<acp::ConfigOption> options() const;

  // `epoch` is that of the moment when the prompt came. Returns when the turn has ended.
  acp::PromptResponse prompt(PromptContent said, std::uint64_t epoch);
  std::uint64_t epoch() const { return queue_->cancel_epoch(); }
  // Stops the running turn, and those that wait.
  void cancel() { queue_->cancel(); }
  // False when no turn is running that would take it.
  bool steer(PromptContent said);

  void choose_model(const std::string& model_id);
  std::vector<acp::ConfigOption> set_option(const acp::SetConfigOptionRequest& wish);

 private:
  // With the session alone.
  EngineSettings first_config(const std::optional<EngineSettings>& stored) const;
  std::string instructions() const;
  AgentMode mode() const;
  EngineSettings engine_settings() const;
  HooksConfig hooks() const;
  void apply();
  void refresh_access();

  FileLock lock_alone() const;
  acp::PromptResponse run_turn(PromptContent said, std::uint64_t epoch);
  acp::PromptResponse compact(std::uint64_t epoch);
  std::string status() const;
  std::string context() const;
  std::string environment() const;
  std::string news_for_model();

  const CorvaleHost& host_;
  const CorvaleClient client_;
  const std::string workdir_;
  const std::filesystem::path directory_;
  const CorvaleLog log_;
  EngineSettings config_;                     // as it is stored, with the way to the model
  std::unique_ptr<const McpBridge> servers_;  // when there are any
  std::unique_ptr<KernelSession> kernel_;
  std::shared_ptr<DualInputQueue> queue_;
  mutable FairMutex use_;  // of the last three
};

}  // namespace brask
