// DispatchJobFiles: what the application reads of the files that a job on this machine has made.
#pragma once

#include <cstdint>
#include <string>

#include "agent/workspace_port.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/files/read_once.h"
#include "remote/dispatch/dispatch_records.h"

namespace brask {

// For any number of tasks. Paths are relative to the job's workspace and can't lead out of it.
// Everything throws Failure.
class DispatchJobFiles {
 public:
  // A file of another machine that nobody goes on with is forgotten after that time.
  explicit DispatchJobFiles(Duration patience = std::chrono::minutes(1)) : patience_(patience) {}

  // `files` are those where the job works.
  Json read(const DispatchJob& job, WorkspacePort& files, const std::string& path) const;
  // At most `limit` bytes. With a sum of the whole file, so that its reader notices a change.
  Json read_part(const DispatchJob& job, WorkspacePort& files, const std::string& path,
                 std::uint64_t offset, std::uint64_t limit) const;

 private:
  std::string digest(const std::string& path, int file) const;

  mutable ReadOnce<std::string> digests_{64};
  // A file of another machine comes as a whole. It stays here as it was when its first part was
  // asked for, until its last part is, or its reader has given up.
  struct Fetched {
    std::string name;  // with the job
    std::string text;
    std::string digest;
  };
  void keep(Fetched file) const;

  const Duration patience_;
  mutable Guarded<Fetched> fetched_;
  mutable Guarded<Task<>> forgetting_;
};

}  // namespace brask
