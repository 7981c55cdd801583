// RemoteRequirements: which agents other machines had when somebody looked last. To look takes a
// while, and the application shows it often.
#pragma once

#include <filesystem>
#include <string>

#include "base/files/saved_document.h"

namespace brask {

// For any thread. All throw Failure when the file can't be read or written.
class RemoteRequirements {
 public:
  explicit RemoteRequirements(std::filesystem::path file) : snapshots_(std::move(file)) {}

  // What probe_agents() has found there; an empty list when nobody has looked.
  Json of(const std::string& connection_id) const;
  void keep(const std::string& connection_id, Json probes);
  // For when the user has other settings than those that were looked for.
  void clear();

 private:
  SavedDocument<Json> snapshots_;
};

}  // namespace brask
