// OwnWork: what in the working tree of a worker is his own doing.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "changes/checkpoints/checkpoint_store.h"
#include "changes/review/review_store.h"
#include "changes/worktrees/worker_worktrees.h"
#include "sessions/store/session_store.h"

namespace brask {

// For any number of tasks. All have to outlive it.
class OwnWork {
 public:
  // Says when background jobs of a session ran, which write whenever they like.
  struct Span {
    std::uint64_t begin_ms = 0;
    std::uint64_t end_ms = 0;
  };
  using JobsOf = std::function<std::vector<Span>(const std::string& session)>;

  OwnWork(SessionStore& sessions, CheckpointStore& checkpoints, ReviewStore& reviews,
          JobsOf jobs_of)
      : sessions_(sessions),
        checkpoints_(checkpoints),
        reviews_(reviews),
        jobs_of_(std::move(jobs_of)) {}

  // A command that goes through all files of a project finds those in the trees of workers, too.
  // What chats have done to a tree by such commands since the commit `from` goes back there, as it
  // does when these chats go back themselves. Gives sentences for the user on that, and on what
  // else is or may be the doing of their commands. `session` is the worker's. Never fails.
  std::string take_out_others(const std::string& session, const std::filesystem::path& tree,
                              const std::string& from) const;

  // What a session has changed in a directory where others are at work as well, by edits and by
  // commands, whatever the user has decided on it since. Says so where nobody knows all of it.
  WorktreeDifferences changes_of(const std::string& session, const std::string& directory) const;

 private:
  struct Others;
  struct Doing;
  Others others_in(const std::string& session, const std::filesystem::path& tree,
                   const std::string& from) const;
  void take_back(const std::string& session, Others& others) const;
  void bring_back(const std::string& session, const Others& others, Doing& back, Doing& left) const;
  bool tells_all(const std::string& session) const;
  std::string name_of(const std::string& session) const;

  SessionStore& sessions_;
  CheckpointStore& checkpoints_;
  ReviewStore& reviews_;
  const JobsOf jobs_of_;
};

}  // namespace brask
