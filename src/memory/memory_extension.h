// memory_extension: gives an agent the memory tools, and reminds it before a turn of what it knows
// about the matter: at first in general, later only of what is new.
#pragma once

#include <memory>
#include <set>
#include <string>

#include "agent/turn/kernel_extension.h"
#include "memory/memory_engine.h"

namespace brask {

// The project whose data a workspace shares, by the workspace's id. Nothing for one that isn't
// known, or isn't on this machine.
using ProjectOf = std::function<std::optional<std::filesystem::path>(const std::string& id)>;

// For one session. In a git worktree of its own it has the memories of the project.
std::shared_ptr<KernelExtension> memory_extension(
    MemoryEngine& engine, ProjectOf project_of = [](const auto&) { return std::nullopt; });

// What matters most, and what fits the first message. `ids` are those of the memories in it.
struct MemoryIntroduction {
  std::string text = {};  // empty when there is nothing to tell
  std::set<std::string> ids = {};
};
// Agents of other programs are told of the tools even when nothing is remembered yet.
MemoryIntroduction introduce_memories(const MemoryView& memory, const MemorySnapshot& snapshot,
                                      const std::string& message, bool tells_of_tools = false);

}  // namespace brask
