// EditRecorder: finds out what an agent of another program does to files, so that the user can look
// at it and take it back. Such agents write by themselves, and tell of it in their own ways.
#pragma once

#include <cstddef>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "agent/tool.h"
#include "sessions/events/tool_event.h"

namespace brask {

// Of one turn, by its task.
class EditRecorder {
 public:
  // `root` is where relative paths begin.
  EditRecorder(std::shared_ptr<FileMutationPort> port, TurnOfTool turn, std::filesystem::path root)
      : port_(std::move(port)), turn_(std::move(turn)), root_(std::move(root)) {}

  // Gets every step of every tool, with the files that the agent names there. Marks the result of
  // a tool whose edits were recorded.
  void see(ToolEventData& step, const std::vector<std::string>& files = {});

  // The turn is over: what its tools have begun and changed is recorded as well.
  void end();

 private:
  // What files were like before a call has changed them.
  struct Begun {
    std::string tool;
    std::map<std::filesystem::path, FileState> before;
  };

  std::filesystem::path place_of(std::string_view path) const;
  void begin(const ToolEventIdentity& tool, std::string_view path);
  void complete(tool_events::Completed& step, const Begun& begun);
  void record_all(const Begun& begun);
  bool record(const std::string& tool, const std::filesystem::path& path, const FileState* begun,
              const std::vector<Json>& diffs);

  const std::shared_ptr<FileMutationPort> port_;
  TurnOfTool turn_;
  const std::filesystem::path root_;
  std::map<std::string, Begun> begun_;  // by call
  std::size_t kept_ = 0;                // of the contents in there, in bytes
};

}  // namespace brask
