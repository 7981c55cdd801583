// SignIn: what the system's SSH client needs to sign in with a secret, once. The secret goes
// through a pipe that only our own user can open, so it's in no file, no argument and no
// environment.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/async/descriptor.h"
#include "base/process/command.h"
#include "ssh/connection_records.h"

namespace brask {

class SignIn {
 public:
  // The answers to what the client asks, in order: a password, the passphrase of a key, or what a
  // server wants to know. The directory has to be ours alone. Throws Failure.
  SignIn(const std::filesystem::path& directory, const SavedAuthType& way,
         const std::vector<std::string>& answers);
  ~SignIn();
  SignIn(SignIn&&) = delete;

  // Lets a run of the client ask us. Nobody else gets an answer, such as a client on the way to a
  // host between.
  void prepare(Command& client) const;

 private:
  const std::filesystem::path script_;
  const std::filesystem::path pipe_;
  std::vector<std::string> options_;
  Descriptor answers_;  // waits in the pipe until it is asked for
};

}  // namespace brask
