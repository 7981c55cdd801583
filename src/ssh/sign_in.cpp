/*
 * Answers the questions of the SSH client through named pipes in a directory of its own. The
 * constructor makes the pipe "questions" and the script "ask", then starts a task that reads from
 * that pipe. A client set up by prepare runs the script, which makes a pipe named by its process
 * number, reports the client's number and its own, and waits. The task writes the next answer for
 * that client there, or a refusal once the answers have run out or the secret is wrong.
 */
#include "ssh/sign_in.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/files/replace_file.h"
#include "base/text/lines.h"
#include "base/text/os_error.h"

namespace brask {

namespace {

// Its parent is who asks. Whether to trust a host isn't for us to say. Both ends of the pipe are
// open here, so nobody waits for the other to come.
constexpr std::string_view kScript = R"sh(#!/bin/sh
asks=$(sed -n 's/^PPid:.//p' "/proc/$PPID/status" 2>/dev/null || ps -o ppid= -p "$PPID") && [ "$((asks))" -eq "$BRASK_SSH_ASKS" ] || exit 1
case "$1" in *'(yes/no'*) exit 1 ;; esac
cd "$BRASK_SSH_ANSWERS" && mkfifo -m 600 "$$" || exit 1
exec 3<> "$$"
echo "$PPID $$" > questions
IFS= read -r answer <&3
rm -f "$$"
case "$answer" in =*) printf '%s\n' "${answer#=}" ;; *) exit 1 ;; esac
)sh";

// A password may also be asked for as a keyboard-interactive question, so that method is allowed
// beside it.
const char* methods(const SavedAuthType& way) {
  if (way.as<PasswordAuth>()) return "password,keyboard-interactive";
  if (way.as<KeyboardInteractiveAuth>()) return "keyboard-interactive";
  return "publickey";
}

// The text becomes a file name inside the directory, so only digits pass, as the script's process
// number has them. Something like ../x is ignored.
bool is_number(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

}  // namespace

SignIn::SignIn(const std::filesystem::path& directory, const SavedAuthType& way,
               std::vector<std::string> answers)
    : directory_(directory / ("sign-in-" + new_hex_id())),
      answers_(std::move(answers)),
      options_{"-o", "BatchMode=no",
               "-o", "NumberOfPasswordPrompts=1",
               "-o", std::string("PreferredAuthentications=") + methods(way)} {
  // The script reads one line, so a line break would cut the answer short.
  for (const std::string& answer : answers_) {
    if (answer.find('\n') != answer.npos) throw Failure("A password can't have several lines");
  }
  const std::filesystem::path questions = directory_ / "questions";
  if (::mkdir(directory_.c_str(), 0700) == 0 && ::mkfifo(questions.c_str(), 0600) == 0) {
    // Opened for reading and writing, it doesn't wait for a first client, and reading doesn't come
    // to an end when a client closes its side.
    questions_ = Descriptor(::open(questions.c_str(), O_RDWR | O_CLOEXEC));
  }
  if (!questions_) {
    // Taken before the cleanup, which may change errno.
    const std::error_code error(errno, std::generic_category());
    std::error_code ignored;
    std::filesystem::remove_all(directory_, ignored);
    throw Failure("Cannot hand a password to the SSH client: " + os_error(error));
  }
  replace_file(directory_ / "ask", kScript, {.mode = 0700});
  const CancelShield shield;  // it goes on after the request that has made it
  answering_ = spawn([this] { answer_all(); });
}

SignIn::~SignIn() {
  // The task uses this object and its pipe, so it is ended before the files go.
  answering_ = {};
  std::error_code ignored;
  std::filesystem::remove_all(directory_, ignored);
}

void SignIn::answer_all() {
  std::string text;
  std::array<char, 512> buffer;
  for (;;) {
    // A read may end in the middle of a line; the rest stays in `text` until its line break comes.
    // The line "812 815" means client 812 and pipe 815.
    text.append(buffer.data(), read_some(questions_.get(), buffer));
    for (std::size_t end; (end = text.find('\n')) != text.npos; text.erase(0, end + 1)) {
      std::string_view pipe = std::string_view(text).substr(0, end);
      const std::string_view client = take_until(' ', pipe);
      if (is_number(pipe)) answer(std::string(client), std::string(pipe));
    }
  }
}

void SignIn::answer(const std::string& client, const std::string& pipe) {
  // Another client may get the same number later.
  std::erase_if(asked_, [](const auto& it) { return it.second.forgotten < Clock::now(); });
  Asked& asked = asked_[client];
  asked.forgotten = after(std::chrono::minutes(1));
  // Each client counts on its own. With two answers, its third question within the minute gets a
  // bare line break.
  const bool is_known = !is_wrong_ && asked.times < answers_.size();
  // The leading "=" tells an empty answer from a refusal: the script strips it, and fails on a
  // line without it.
  const std::string text = is_known ? "=" + answers_[asked.times++] + "\n" : "\n";
  // Without O_NONBLOCK, opening a pipe that has no reader would wait and hold up all other
  // clients.
  const Descriptor to(
      ::open((directory_ / pipe).c_str(), O_WRONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
  // Who has gone away needs no answer.
  if (to) [[maybe_unused]]
    const ssize_t size = ::write(to.get(), text.data(), text.size());
}

bool SignIn::has_files() const {
  std::error_code none;
  return std::filesystem::exists(directory_ / "ask", none) &&
         std::filesystem::exists(directory_ / "questions", none);
}

void SignIn::prepare(Command& client) const {
  if (is_wrong_) return;  // a client that asked in vain would sign in with an empty text
  // They go in front because ssh keeps the first value it gets for an option.
  client.arguments.insert(client.arguments.begin(), options_.begin(), options_.end());
  client.environment["SSH_ASKPASS"] = directory_ / "ask";
  client.environment["SSH_ASKPASS_REQUIRE"] = "force";
  // The script compares this with the parent of the client, so the client has to be started
  // directly by this process.
  client.environment["BRASK_SSH_ASKS"] = std::to_string(::getpid());
  client.environment["BRASK_SSH_ANSWERS"] = directory_;
}

}  // namespace brask
