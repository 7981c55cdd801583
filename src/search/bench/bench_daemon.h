// BenchDaemon: a server of our own, with one repository open.
#pragma once

#include <memory>
#include <string>

#include "base/process/child.h"
#include "search/bench/bench_repo.h"
#include "search/bench/bench_report.h"
#include "search/client/daemon_client.h"

namespace brask::search {

class BenchDaemon {
 public:
  // Returns when the repository can be searched, which outlives the server. Throws AppError
  // when the server doesn't come up, and whatever keeps it from opening the repository.
  explicit BenchDaemon(const BenchRepo& repo);
  // Returns when the server has ended. One that doesn't end when it is asked to is killed.
  ~BenchDaemon();

  // Counts the matching lines. Gives everything but the time. Throws what DaemonClient does.
  Sample count(const std::string& pattern, bool case_insensitive, std::uint64_t top_k_tokens);

 private:
  std::string wait_for_address();

  const BenchRepo& repo_;
  const std::filesystem::path state_file_;
  Child process_;
  std::unique_ptr<DaemonClient> client_;
  std::string repo_id_;
};

}  // namespace brask::search
