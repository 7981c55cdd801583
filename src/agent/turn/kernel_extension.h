// KernelExtension: what joins an agent's turns from outside the engine, such as memory, skills,
// checks, or reminders. It overrides the moments it wants to have a say in.
//
//   struct Greeting : KernelExtension {
//     std::string_view id() const override { return "greeting"; }
//     void on_mount(ExtensionMountCtx& session) override {
//       session.append_system_prompt("Begin with a greeting.");
//     }
//   };
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "agent/turn/kernel_ports.h"
#include "agent/turn/tool_set.h"
#include "base/text/trim.h"
#include "models/wire/model_call.h"

namespace brask {

// The session that an extension joins.
struct ExtensionMountCtx {
  const std::string& session_id;
  const std::filesystem::path& session_dir;
  const EngineSettings& config;
  const KernelPorts& ports;

  // What the extension brings along. The session has it as long as the extension is mounted.
  std::vector<ToolSet::Tool> tools;
  std::vector<std::string> prompts;

  void append_system_prompt(std::string text) {
    if (!is_blank(text)) prompts.push_back(std::move(text));
  }
};

class KernelExtension;

// Makes new extensions for the session of an agent that helps another: they keep it to what the
// other may do in its own mode.
using HelperLimits = std::function<std::vector<std::shared_ptr<KernelExtension>>()>;

// Whether a text still stands in the conversation as the model reads it, which may have been summed
// up since, or gone back.
using HoldsText = std::function<bool(std::string_view)>;

// A turn that begins.
struct BeforeTurnCtx {
  const std::string& session_id;
  const std::string& turn_id;
  const std::string& mode_id;
  const std::string& input;  // what the user says
  // Nobody has said it: something has ended for which the agent waited.
  bool is_news = false;
  // A program waits for the end of the turn, and nobody may read what the agent says.
  bool is_awaited = false;
  std::uint64_t turn_number = 0;
  bool only_reads = false;                    // the mode has promised to change nothing
  bool wants_instructions = true;             // as AgentMode has it
  std::span<const std::string> helpers = {};  // the only agents that may help, if any are named
  HelperLimits helper_limits = {};            // may be missing
  const ToolSet* all_tools = nullptr;         // of the session, as long as the turn runs
  HoldsText holds = {};                       // may be missing
  // All that was said there, the oldest first. May be missing.
  std::function<std::vector<std::string>()> said = {};

  // The model reads these before it, and again in later turns, since the history keeps them.
  std::vector<std::string> extra_context = {};
  std::optional<std::string> abort_reason = {};  // ends the turn at once
  // In place of the tools that the extension has brought until now.
  std::optional<std::vector<ToolSet::Tool>> tools = {};
};

// A request to the model, which may be changed. The history stays as it is.
struct TransformContextCtx {
  const std::string& session_id;
  const std::string& turn_id;
  const EngineSettings& config;
  std::uint64_t round = 0;  // from 1
  WireItems& items;
  // Makes the items, as they are at that moment, the conversation: all that comes later builds on
  // them, also after a restart. Says whether that is an edit of what was said, which is counted.
  std::function<void(bool is_edit)> keep;
};

// What the model is asked when it sums up the conversation.
struct CompactionContribution {
  std::optional<std::string> instructions = {};
  std::optional<std::string> replacement_summary = {};  // then it isn't asked at all
};

struct ToolCallDecision {
  std::optional<std::string> blocked = {};       // why the call must not run
  std::optional<Json> rewritten_arguments = {};  // in place of the model's
  bool needs_user = false;                       // who decides, even where everything is allowed
};

// What came of a call that an extension has made.
struct OwnToolCall {
  ToolOutput output;
  bool is_refused = false;  // nobody has allowed it, so it never ran
  bool is_left = false;     // the user has said something meanwhile, which goes first
};

// The model has said its last word.
struct AfterTurnContext {
  const std::string& turn_id;
  const std::string& reply;
  std::uint64_t round = 0;
  const ToolCatalog& tools;

  // Runs a tool as if the model had called it: hooks, permissions and events are the same. The
  // model doesn't see the result. What the user says to the turn meanwhile ends it.
  std::function<OwnToolCall(const ExtractedToolCall&)> run_tool;
  // Keeps something in the history of the session, which nobody else reads.
  std::function<void(std::string_view extension, Json state)> keep;
};

struct SettlementDecision {
  enum class Kind {
    accept,  // the user reads the text below the answer, if there is one
    go_on,   // the model reads the text, and works on
    reject,  // the turn is aborted for that reason
  };
  Kind kind = Kind::accept;
  std::string text = {};
};

// Serves one session. The hooks run one after the other on the session's own task; only those
// about a tool call may run for several calls at once. A hook that throws ends the turn with
// that failure, and a cancel ends its waits.
class KernelExtension {
 public:
  virtual ~KernelExtension() = default;

  virtual std::string_view id() const = 0;

  // When it throws the extension isn't mounted, nor are those that come with it.
  virtual void on_mount(ExtensionMountCtx&) {}
  virtual void on_unmount() {}

  // What the extension has to know again wherever the conversation goes on: after a restart, in
  // another process, when the user has gone back. The history keeps it after each round, if it has
  // changed.
  virtual Json state() const { return JsonObject(); }
  // A turn is about to begin, and the conversation has this state, which is empty before the first.
  // Not called as long as the history has none at all.
  virtual void restore(const Json& /*state*/) {}

  virtual void before_turn(BeforeTurnCtx&) {}
  // The user has said something to the running turn.
  virtual void on_steering(const std::string& /*text*/) {}
  virtual void transform_context(TransformContextCtx&) {}
  // What has happened beside the turn since, and the model is to read before it goes on. Nothing is
  // told twice.
  virtual std::string news() { return {}; }
  virtual CompactionContribution before_compaction(std::uint64_t /*tokens*/,
                                                   std::string_view /*trigger*/) {
    return {};
  }
  // The conversation was summed up while the turn goes on. Gives what the model was told before it,
  // and still has to know.
  virtual std::string after_compaction(const HoldsText& /*holds*/) { return {}; }

  // Whether that tool can't be called at all, with no arguments.
  virtual bool rules_out(std::string_view /*tool*/) const { return false; }
  // Tools go by their own names here, also when they are deferred.
  virtual ToolCallDecision before_tool_call(std::string_view /*tool*/, std::string_view /*call*/,
                                            const Json& /*arguments*/) {
    return {};
  }
  virtual void after_tool_execution(std::string_view /*tool*/, std::string_view /*call*/,
                                    const Json& /*arguments*/, bool /*may_have_changed_files*/,
                                    const ToolOutput&) {}

  virtual SettlementDecision after_turn(const AfterTurnContext&) { return {}; }
  // Asked when all have accepted the end: a last reason against it.
  virtual std::optional<std::string> validate_settlement() { return std::nullopt; }

  // The turn is over, however it ended, and the next one begins with these items. Only those that
  // work in a session where the model is on its own hear of it.
  virtual void on_turn_end(const WireItems&) {}

  // The conversation goes on from that entry of its history, not from where it was.
  virtual void on_branch_switch(std::string_view /*leaf*/) {}
};

}  // namespace brask
