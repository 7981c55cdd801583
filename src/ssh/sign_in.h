// SignIn: lets the system's SSH client sign in with a secret, as often as a connection is made. The
// secret stays in our memory and goes through pipes that only our own user can open, so it's in no
// file, no argument and no environment.
#pragma once

#include <atomic>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "base/async/deadline.h"
#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/process/command.h"
#include "ssh/connection_records.h"

namespace brask {

class SignIn {
 public:
  // The answers to what a client asks, in order: a password, the passphrase of a key, or what a
  // server wants to know. The directory has to be ours alone. Throws Failure.
  SignIn(const std::filesystem::path& directory, const SavedAuthType& way,
         std::vector<std::string> answers);
  ~SignIn();
  SignIn(SignIn&&) = delete;

  // Lets a run of the client ask us, until the secret is wrong. Nobody else gets an answer, such as
  // a client on the way to a host between.
  void prepare(Command& client) const;
  // The secret is wrong by now. A server may lock out who tries it again and again.
  void give_up() { is_wrong_ = true; }
  bool is_wrong() const { return is_wrong_; }
  const std::vector<std::string>& answers() const { return answers_; }
  // Whether the client still finds whom to ask.
  bool has_files() const;

 private:
  struct Asked {
    std::size_t times = 0;
    Deadline forgotten;
  };
  void answer_all();
  void answer(const std::string& client, const std::string& pipe);

  const std::filesystem::path directory_;
  const std::vector<std::string> answers_;
  std::vector<std::string> options_;
  std::map<std::string, Asked> asked_;  // by client
  std::atomic<bool> is_wrong_ = false;
  Descriptor questions_;
  Task<> answering_;
};

}  // namespace brask
