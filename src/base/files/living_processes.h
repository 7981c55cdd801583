// LivingProcesses: which of the processes that work with the same data are alive, so that others
// take over what a dead one has left.
//
//   job.owner = processes.mine();                                     // in one process
//   if (!processes.all().contains(job.owner)) take_over(job);         // in another
#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>

#include "base/async/guarded.h"
#include "base/files/file_lock.h"

namespace brask {

// For any number of tasks.
class LivingProcesses {
 public:
  // The directory is for nobody else. Touches nothing yet.
  explicit LivingProcesses(std::filesystem::path directory);
  LivingProcesses(const LivingProcesses&) = delete;
  LivingProcesses& operator=(const LivingProcesses&) = delete;
  // From here on this process counts as dead.
  ~LivingProcesses();

  // What this process is called. No other ever has that name.
  const std::string& name() const { return name_; }
  // The same, once all others see that it lives: for what they are to take over. Throws
  // std::system_error.
  const std::string& mine();

  // The names of all that live, this one included. Whoever isn't among them never comes back.
  // Throws std::system_error.
  std::set<std::string> all() const;

 private:
  const std::filesystem::path directory_;  // has a file for each, locked as long as it lives
  const std::string name_;
  Guarded<std::optional<FileLock>> life_;
};

}  // namespace brask
