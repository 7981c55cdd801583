// EditRecorder: finds out what an agent of another program does to files, so that the user can look
// at it and take it back. Such agents write by themselves, and tell of it in their own ways.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include "agent/tool.h"
#include "sessions/events/tool_event.h"

namespace brask {

// Of one turn, by its task.
class EditRecorder {
 public:
  // `root` is where relative paths begin.
  EditRecorder(std::shared_ptr<FileMutationPort> port, TurnOfTool turn, std::filesystem::path root)
      : port_(std::move(port)), turn_(std::move(turn)), root_(std::move(root)) {}

  // Gets every step of every tool. Marks the result of an edit that was recorded.
  void see(ToolEventData& step);

 private:
  struct Begun {
    std::filesystem::path path;
    FileState before;
  };
  void end(tool_events::Completed& step, const Begun* begun);

  const std::shared_ptr<FileMutationPort> port_;
  TurnOfTool turn_;
  const std::filesystem::path root_;
  std::map<std::string, Begun> begun_;  // by call
};

}  // namespace brask
