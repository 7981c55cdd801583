// AgySignIn: adds an account of Google's to those of Antigravity's agent. The agent itself does
// that, and tells the address where the user has to say yes; his answer goes back to it.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/channel.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "external_agents/accounts/agy_accounts.h"
#include "external_agents/accounts/agy_usage.h"

namespace brask {

enum class SignInPhase { starting, waiting, verifying, signed_in, failed, cancelled, expired };
constexpr auto words(SignInPhase) {
  return std::array{"starting", "waiting",   "verifying", "signed_in",
                    "failed",   "cancelled", "expired"};
}

struct SignInFlow {
  std::string id;
  SignInPhase phase = SignInPhase::starting;
  std::optional<std::string> verification_url = {};
  std::optional<std::string> error = {};

  static void fields(auto& f, auto& it) {
    f("flowId", it.id);
    f("phase", it.phase);
    f("verificationUrl", it.verification_url);
    f("error", it.error);
  }
  bool is_active() const { return phase <= SignInPhase::verifying; }
  bool operator==(const SignInFlow&) const = default;
};

// An address that the agent has printed: where the user signs in, and where Google sends him then.
struct SignInLink {
  std::string url;
  std::string callback;

  // Nothing for any other line.
  static std::optional<SignInLink> read(std::string_view line);
};
// What the user has pasted, without white space around it: the code, or the address that he was
// sent to with it. Nothing when it's neither.
std::optional<std::string> read_sign_in_answer(std::string_view text, const std::string& callback);

// For any thread. One flow at a time, also among several daemons. What they throw is an AgyFailure.
class AgySignIn {
 public:
  AgySignIn(const AgyAccounts& accounts, AgyUsage& usage) : accounts_(accounts), usage_(usage) {}
  // Ends what is going on.
  ~AgySignIn() = default;

  SignInFlow start(const AcpClientConfig& client, const std::optional<std::string>& home);
  // Both are about the flow that is going on.
  SignInFlow complete(const std::string& flow_id, const std::string& answer);
  SignInFlow cancel(const std::string& flow_id);

  // The latest; nothing when there was none.
  std::optional<SignInFlow> flow() const;

 private:
  struct Running;

  std::shared_ptr<Running> find(const std::string& flow_id) const;
  void run(Running& flow) const;

  const AgyAccounts& accounts_;
  AgyUsage& usage_;
  mutable Guarded<std::shared_ptr<Running>> latest_;
  Guarded<Task<>> task_;
};

}  // namespace brask
