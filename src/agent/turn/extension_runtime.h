// ExtensionRuntime: the extensions of a session, and how what they say is put together.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "agent/history/session_tree.h"
#include "agent/turn/kernel_extension.h"
#include "base/async/laps.h"

namespace brask {

// Extensions are asked in the order in which they were mounted.
class ExtensionRuntime {
 public:
  using Extensions = std::vector<std::shared_ptr<KernelExtension>>;
  // Names extensions that come and go together.
  using Group = std::uint64_t;

  // Mounts all of them, or none when one throws.
  void mount(Group group, const Extensions& extensions, const ExtensionMountCtx& session,
             ToolSet& tools);
  void unmount(Group group, ToolSet& tools);

  // The system prompt with what the extensions add.
  std::string extend(std::string system_prompt) const;

  // Gives the extensions the states that the conversation has of them.
  void restore(const SessionTree& history);
  // Their states that differ from those that the history has.
  std::vector<ExtensionState> new_states();

  // Stops with the first that aborts the turn. `laps` tells how long each has taken.
  void before_turn(BeforeTurnCtx& turn, ToolSet& tools, Laps& laps) const;
  // Whether any has changed the items.
  bool transform_context(TransformContextCtx request) const;
  std::string news() const;
  CompactionContribution before_compaction(std::uint64_t tokens, std::string_view trigger) const;
  std::string after_compaction(const HoldsText& holds) const;
  bool rules_out(std::string_view tool) const;
  // Each sees what those before it have made of the arguments. Stops with the first that blocks.
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view call,
                                    const Json& arguments) const;
  void after_tool_execution(std::string_view tool, std::string_view call, const Json& arguments,
                            bool may_have_changed_files, const ToolOutput& output) const;
  // Stops with the first that doesn't accept the end.
  SettlementDecision after_turn(const AfterTurnContext& turn) const;
  void on_steering(const std::string& text) const;
  void on_turn_end(const WireItems& items) const;
  void on_branch_switch(std::string_view leaf) const;

 private:
  struct Mounted {
    Group group;
    std::shared_ptr<KernelExtension> extension;
    ToolSet::Scope tools;
    std::vector<std::string> prompts;
    Json kept = JsonObject();  // its state, as the history has it
  };
  std::vector<Mounted> mounted_;
};

}  // namespace brask
