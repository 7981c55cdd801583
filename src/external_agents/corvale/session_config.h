// What a Corvale session works with: the file it is kept in, and what a client may choose of it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/rpc/json_rpc.h"
#include "external_agents/client/acp_sessions.h"
#include "models/catalog/model_catalog.h"

namespace brask {

struct EngineSettings;

// Why a request can't be served, as the protocol says it.
JsonRpcError invalid_params(const std::string& why);
JsonRpcError internal_error(const std::string& why);

// "config.json" in the directory of a session. One that can't be read is set aside, and nothing
// comes back. What can't be saved holds as long as the session is open.
std::optional<EngineSettings> load_session_config(const std::filesystem::path& session);
void save_session_config(const std::filesystem::path& session, EngineSettings config);

// Notes the chat of the application that a session belongs to; blank for one of another client.
void note_session_chat(EngineSettings& config, const std::string& chat);

// Notes how a session began, for lists. False when that is known.
bool note_session_title(EngineSettings& config, const std::string& first_words);

// How many turns were no more than a wish to sum up what was said.
std::uint64_t compaction_turns(const EngineSettings& config);
void note_compaction_turns(EngineSettings& config, std::uint64_t more);

struct StoredSession {
  std::filesystem::path directory;
  std::string workdir = {};
  std::optional<std::string> chat = {};  // as it was noted; nobody knows it of old sessions
  std::string title = {};                // empty as long as nothing was said
};
// All that are in a CorvaleHost's directory.
std::vector<StoredSession> stored_sessions(const std::filesystem::path& sessions);
// With all that was said there. Throws std::system_error.
void delete_stored_session(const std::filesystem::path& session);

// The model of the catalogue that a session works with.
std::string session_model_id(const EngineSettings& config);
// Takes over the way to a model, and as much thinking as is usual for it.
void choose_session_model(const ResolvedModelConfig& model, const DaemonModelCatalog& models,
                          EngineSettings& config);
// Notes the model that was chosen for the session, where `config` has another one because that
// can't be used at the moment.
void keep_wanted_model(const EngineSettings& stored, EngineSettings& config);
// The model that was chosen for a stored session, or else the one that it had, as the settings have
// it now. Nothing when both are gone.
std::optional<ResolvedModelConfig> find_session_model(const EngineSettings& config,
                                                      const DaemonModelCatalog& models);

// The choices that a client shows the user.
acp::ModelState session_models(const EngineSettings& config, const DaemonModelCatalog& models);
std::vector<acp::ConfigOption> session_options(const EngineSettings& config,
                                               const DaemonModelCatalog& models);
// Throws JsonRpcError for what can't be chosen, and changes nothing then.
void set_session_option(const acp::SetConfigOptionRequest& wish, const DaemonModelCatalog& models,
                        EngineSettings& config);

}  // namespace brask
