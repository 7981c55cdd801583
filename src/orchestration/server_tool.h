// ServerTool: something that the daemon does for agents, ours and those of other programs.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "agent/permission.h"
#include "base/json/record.h"
#include "base/json/schema.h"
#include "base/rpc/json_rpc.h"
#include "models/hearers.h"

namespace brask {

// What a call is about to do.
struct ToolQuestion {
  std::string tool;
  Json arguments;  // as the agent has written them
  std::vector<PermissionIntent> intents;
  bool is_own_work = false;  // it keeps to what the agent itself has begun
};

// On whose behalf a tool is called.
struct ToolCaller {
  std::filesystem::path root;          // of the workspace, without links
  std::optional<std::string> session;  // nothing for an agent that works outside our chats
  bool only_reads = false;             // the user lets it look, and do no more
  // Whether the user allows a call. Nothing where he was asked before.
  std::function<ApprovalDecision(const ToolQuestion&)> allows = nullptr;
  bool unasked = false;  // as ApprovalDecision has it
  // The model of the caller's chat, where that is on this machine: whoever goes on with what was
  // said there has it as well, whatever the agent wishes.
  std::optional<std::string> model = {};

  // Who may hear what he says.
  Hearers hearers() const { return model ? Hearers::here_only() : Hearers::as_chosen(); }
};

// Its name with the title or id that it's about, and all that another agent will read of it.
// Nothing for a tool that only looks.
std::vector<PermissionIntent> usual_intents(const std::string& tool, const Json& arguments);

struct ServerTool {
  std::string name;
  std::string description;
  Json input_schema;

  // The arguments fit the schema. It may be called by any number of tasks, and waits as long as it
  // has to. Throws JsonRpcError, or Failure when something went wrong by itself.
  std::function<Json(const ToolCaller& caller, const Json& arguments)> run;
  // Brings arguments into the form of the schema, which agents may have written otherwise.
  std::function<void(const ToolCaller& caller, Json& arguments)> complete = nullptr;
  // What a call does, for the rules and for the user, who allows no more than he reads;
  // usual_intents() unless there is more to say.
  std::function<std::vector<PermissionIntent>(const ToolCaller& caller, const Json& arguments)>
      intents = nullptr;
  // Whether the call keeps to what the agent itself has begun. Then those of other programs needn't
  // ask.
  std::function<bool(const ToolCaller& caller, const Json& arguments)> is_own_work = nullptr;

  std::vector<PermissionIntent> intents_for(const ToolCaller& caller, const Json& arguments) const {
    return intents ? intents(caller, arguments) : usual_intents(name, arguments);
  }
};

// The tools of one service, in the order in which agents see them.
using ToolFamily = std::vector<ServerTool>;

// What agents are told when a tool refuses.
struct ToolCode {
  static constexpr std::int64_t kNotFound = -32001, kVersionConflict = -32002, kTooMuch = -32004,
                                kForbidden = -32005;
};

[[noreturn]] inline void refuse_arguments(const std::string& text) {
  throw JsonRpcError(JsonRpcError::kInvalidParams, text);
}

// What a tool's arguments say, as a record. `what` they are for stands in messages: "dispatch".
template <class Record>
Record read_arguments(const Json& arguments, const std::string& what = "") {
  try {
    return from_json<Record>(arguments);
  } catch (const JsonError& error) {
    refuse_arguments("Invalid " + what + (what.empty() ? "" : " ") + "arguments: " + error.what());
  }
}

}  // namespace brask
