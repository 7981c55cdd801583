// CallTrace: what exactly a session has sent to its models, for whoever has to find out later why
// one of them did what it did.
//
// Each item of a conversation, and each frame around one, stands in "blobs.jsonl" once, by its
// hash. A line of "requests.jsonl" tells what a request was put together from: the hashes that it
// has in common with the request before, and those that follow.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <unordered_set>
#include <vector>

#include "agent/history/history_file.h"
#include "models/wire/model_call.h"

namespace brask {

// Used by one task at a time. Several processes may go on with one trace.
class CallTrace {
 public:
  // Nothing is read or written before the first request.
  explicit CallTrace(std::filesystem::path directory) : directory_(std::move(directory)) {}

  // Beside the session in that directory, where no agent works.
  static std::filesystem::path directory_of(const std::filesystem::path& session);

  // What can't be written is missing in the trace: a request is never held up by that.
  void record(const SentRequest& request, std::uint64_t turn);

 private:
  struct Blobs;

  void write(const SentRequest& request, std::uint64_t turn);
  void catch_up(const HistoryFile& requests);

  const std::filesystem::path directory_;
  // As far as the requests have been read.
  std::uint64_t bytes_ = 0;
  std::uint64_t count_ = 0;
  std::vector<std::string> items_;  // of the last one
  std::unordered_set<std::string> known_;
};

}  // namespace brask
