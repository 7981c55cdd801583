// merge_turns: which turns a chat has, and how they have ended, by all that is known of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "sessions/store/engine_turns.h"
#include "sessions/store/turn_files.h"

namespace brask {

bool is_running(const DialogTurnData& turn);

// The latest turn of that id, or null.
const ViewTurn* find_turn(const std::vector<ViewTurn>& turns, const std::string& turn_id);

// Of a stored turn that is in progress.
struct OpenTurn {
  enum class Worker {
    alive,    // is at work on it, in this process or another one
    ours,     // this process has stored it, and isn't at work on it
    unknown,  // somebody has stored it since this process began
    gone,
  };
  Worker worker = Worker::gone;
  std::optional<TurnReceipt> receipt = {};  // how it has ended, if the engine has noted that
};
using OpenTurns = std::map<std::string, OpenTurn>;  // by their ids

struct MergedTurns {
  std::vector<ViewTurn> turns;                 // in their order
  std::vector<std::size_t> ended;              // those that had no end
  std::vector<DialogTurnData> added;           // that nobody has stored, behind all others
  std::vector<std::filesystem::path> doubles;  // files of turns that stand elsewhere as well
};

// `stored` are in their order, those in progress with all that is stored of them. `told` is what
// the engine tells of the chat. What it adds gets the places from `next` on, if anything may be
// added.
MergedTurns merge_turns(std::vector<ViewTurn> stored, const OpenTurns& open,
                        std::vector<EngineTurn> told, std::optional<std::uint64_t> next);

// Whether that would change nothing that is stored. Outlines are enough.
bool are_merged(const std::vector<ViewTurn>& stored, const OpenTurns& open);

}  // namespace brask
