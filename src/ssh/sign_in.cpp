#include "ssh/sign_in.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/files/replace_file.h"
#include "base/text/os_error.h"

namespace brask {

namespace {

// Its parent is who asks. Whether to trust a host isn't for us to say.
constexpr std::string_view kScript = R"sh(#!/bin/sh
asks=$(ps -o ppid= -p "$PPID") && [ "$((asks))" -eq "$BRASK_SSH_ASKS" ] || exit 1
case "$1" in *'(yes/no'*) exit 1 ;; esac
IFS= read -r answer < "$BRASK_SSH_ANSWERS" && printf '%s\n' "$answer"
)sh";

const char* methods(const SavedAuthType& way) {
  if (way.as<PasswordAuth>()) return "password,keyboard-interactive";
  if (way.as<KeyboardInteractiveAuth>()) return "keyboard-interactive";
  return "publickey";
}

}  // namespace

SignIn::SignIn(const std::filesystem::path& directory, const SavedAuthType& way,
               const std::vector<std::string>& answers)
    : script_(directory / "ask"),
      pipe_(directory / ("answers-" + new_hex_id())),
      options_{"-o", "BatchMode=no",
               "-o", "NumberOfPasswordPrompts=1",
               "-o", std::string("PreferredAuthentications=") + methods(way)} {
  std::string text;
  for (const std::string& answer : answers) {
    if (answer.find('\n') != answer.npos) throw Failure("A password can't have several lines");
    text += answer + "\n";
  }
  replace_file(script_, kScript, {.mode = 0700});
  if (::mkfifo(pipe_.c_str(), 0600) == 0) {
    answers_ = Descriptor(::open(pipe_.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
  }
  if (!answers_ ||
      ::write(answers_.get(), text.data(), text.size()) != static_cast<ssize_t>(text.size())) {
    const std::error_code error(errno, std::generic_category());
    ::unlink(pipe_.c_str());
    throw Failure("Cannot hand a password to the SSH client: " + os_error(error));
  }
}

SignIn::~SignIn() { ::unlink(pipe_.c_str()); }

void SignIn::prepare(Command& client) const {
  client.arguments.insert(client.arguments.begin(), options_.begin(), options_.end());
  client.environment["SSH_ASKPASS"] = script_;
  client.environment["SSH_ASKPASS_REQUIRE"] = "force";
  client.environment["BRASK_SSH_ASKS"] = std::to_string(::getpid());
  client.environment["BRASK_SSH_ANSWERS"] = pipe_;
}

}  // namespace brask
