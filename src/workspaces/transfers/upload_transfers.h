// UploadTransfers: files that the application brings into a workspace, with proof that they
// arrived whole and replaced nothing that the user hadn't seen.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/async/fair_guarded.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "workspaces/transfers/staged_file.h"

namespace brask {

// Where a transfer goes.
struct UploadTarget {
  std::string scope;                  // of the workspace: "local:" and its id
  std::filesystem::path root;         // of the workspace
  std::filesystem::path destination;  // absolute
};

// What is to arrive. Digests are SHA-256 in hexadecimal.
struct UploadDeclaration {
  std::uint64_t total_bytes = 0;
  std::string sha256;
  std::string expected_hash;  // of the file that will be replaced; empty when there is none

  bool operator==(const UploadDeclaration&) const = default;
};

// For any number of tasks. Everything throws Failure or std::system_error, and then leaves a
// transfer as it was. Transfers are known by 64 hexadecimal digits, and live as long as the
// process. What answers with Json says how far the transfer is.
class UploadTransfers {
 public:
  static constexpr std::size_t kLargestChunk = 3 << 20;

  // Repeated with the same arguments it changes nothing.
  Json begin(const std::string& id, const UploadTarget& target, UploadDeclaration declared);
  // A chunk that is sent twice in a row counts once.
  Json append(const std::string& id, const UploadTarget& target, std::uint64_t offset,
              std::string_view bytes);
  Json status(const std::string& id, const UploadTarget& target);
  // Puts the file in its place, when it is whole and nobody has changed what is there.
  Json finish(const std::string& id, const UploadTarget& target);
  // Forgets the transfer, and what has come of it. Gives how far it was.
  Json cancel(const std::string& id, const UploadTarget& target);

  // Cancels everything.
  void close();

 private:
  struct Upload;
  std::shared_ptr<Upload> find(const std::string& id, const UploadTarget& target) const;

  Guarded<std::map<std::string, std::shared_ptr<Upload>>> uploads_;
  KeyedMutex<std::string> beginning_;
};

}  // namespace brask
