// EngineSession: where our own engine keeps a chat, and what lies there.
#pragma once

#include <filesystem>
#include <string_view>
#include <utility>

namespace brask {

// Names the places only: any of them may be missing. Stands for its directory wherever a path is
// asked for.
class EngineSession {
 public:
  explicit EngineSession(std::filesystem::path directory) : directory_(std::move(directory)) {}

  const std::filesystem::path& directory() const { return directory_; }
  operator const std::filesystem::path&() const { return directory_; }

  // All that was said, for a SessionTree.
  std::filesystem::path history() const { return directory_ / "session.jsonl"; }
  // What the engine has noted beside that, such as counters and locks. There from the first turn
  // on.
  std::filesystem::path notes() const { return directory_ / ".state"; }
  // What tools have answered, where that was too long for the history.
  std::filesystem::path outputs() const { return directory_ / "outputs"; }
  // Where agents work when the chat has no workspace. Nothing of the engine's lies there.
  std::filesystem::path scratch() const { return directory_ / "files"; }
  // Those of the agents that help in this one.
  std::filesystem::path helpers() const { return directory_ / "subagents"; }
  EngineSession helper(std::string_view session_id) const {
    return EngineSession(helpers() / session_id);
  }

 private:
  std::filesystem::path directory_;
};

// The directory with those of all chats, by their ids.
struct EngineSessions {
  static EngineSessions below(const std::filesystem::path& user_root) {
    return {user_root / "kernel_sessions"};
  }

  EngineSession of(std::string_view session_id) const {
    return EngineSession(directory / session_id);
  }

  std::filesystem::path directory;
};

}  // namespace brask
