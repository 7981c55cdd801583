// memory_extension: gives an agent the memory tools, and reminds it before a turn of what it knows
// about the matter: at first in general, later only of what is new.
#pragma once

#include <memory>
#include <set>
#include <string>

#include "agent/turn/kernel_extension.h"
#include "memory/memory_engine.h"

namespace brask {

// For one session, with the memories of its project.
std::shared_ptr<KernelExtension> memory_extension(MemoryEngine& engine);
// For one that the application tells of memories before its first turn, and that has the tools from
// there: it hears what has changed since.
std::shared_ptr<KernelExtension> memory_news(MemoryEngine& engine);

// What matters most, and what fits the first message. `ids` are those of the memories in it.
struct MemoryIntroduction {
  std::string text = {};  // empty when there is nothing to tell
  std::set<std::string> ids = {};
};
struct MemoryReader {
  bool hears_of_tools = false;       // even when nothing is remembered yet
  bool knows_project_rules = false;  // those of AGENTS.md, so they aren't told again
};
MemoryIntroduction introduce_memories(const MemoryView& memory, const MemorySnapshot& snapshot,
                                      const std::string& message, const MemoryReader& reader);

}  // namespace brask
