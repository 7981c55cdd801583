/*
 * Lets the agent sign a user in and records the account that comes of it. start() takes the lease,
 * prepares a home, starts the agent and leaves the rest to run() in a task of its own. complete()
 * and cancel() never touch the agent: they pass the answer or the wish to stop through the shared
 * Running, and run() acts on it. run() waits for the link, hands over the answer, checks the
 * login, saves the account and tidies up. The phase in Running::flow tells everybody how far it
 * is, and the lease is released only at the end.
 */
#include "external_agents/accounts/agy_sign_in.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include "base/crypto/random.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"
#include "base/net/web_url.h"
#include "base/process/child.h"
#include "base/rpc/line_reader.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/percent_decoded.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "external_agents/agents/agent_requirements.h"
#include "external_agents/agents/antigravity.h"

namespace brask {

template struct RecordCode<SignInFlow>;

namespace {

namespace fs = std::filesystem;

// Callers get these as the text of an AgyFailure or as the error of a flow. Where there is more to
// say, it follows after a colon.
constexpr const char* kRejected = "antigravity.code_rejected";
constexpr const char* kNoFlow = "antigravity.flow_not_found";
// In bytes. It bounds a line of the agent, a link and the user's answer alike.
constexpr std::size_t kLongestText = 16384;

// The values of a parameter, as forms write them.
std::vector<std::string> values_of(std::string_view query, std::string_view wanted) {
  // The plus signs have to go first: "a+b%2Bc" means "a b+c", and the other way round the encoded
  // plus would become a space too.
  const auto decoded = [](std::string text) {
    std::ranges::replace(text, '+', ' ');
    return percent_decoded(text);
  };
  std::vector<std::string> values;
  while (!query.empty()) {
    // For "a=1&b=2" this takes "a=1", of which the next line takes the name "a" and leaves "1" as
    // the value. Names are decoded as well, so a second "state" can't hide behind "st%61te".
    std::string_view value = take_until('&', query);
    const std::string_view name = take_until('=', value);
    if (decoded(std::string(name)) == wanted) values.push_back(decoded(std::string(value)));
  }
  return values;
}

// The only value that it has.
std::optional<std::string> value_of(const WebUrl& url, std::string_view name) {
  auto values = values_of(url.query.value_or(""), name);
  // With two values nobody could say which one counts, so "code=a&code=b" gives nothing, as does a
  // missing parameter.
  return values.size() == 1 ? std::optional(std::move(values[0])) : std::nullopt;
}

bool is_plain_https(const WebUrl& url) {
  return url.scheme == "https" && !url.port && url.username.empty() && url.password.empty() &&
         !url.fragment;
}

// This is for decoded values: an address that is one word itself can still hold "%20" or bytes
// that aren't UTF-8.
bool is_word(const std::optional<std::string>& text) {
  return text && is_utf8(*text) && is_one_word(*text);
}

}  // namespace

std::optional<SignInLink> SignInLink::read(std::string_view line) {
  constexpr std::string_view kHost = "accounts.google.com";
  line = trim(line);
  // The slash after the host is part of the prefix, so neither "accounts.google.com.other.test"
  // nor a port gets through. Backslashes are refused since browsers read them as slashes, and the
  // parser might see another address than the browser does.
  if (line.size() > kLongestText || !is_utf8(line) || !is_one_word(line) ||
      !line.starts_with("https://" + std::string(kHost) + "/") || line.find('\\') != line.npos) {
    return std::nullopt;
  }
  const auto url = parse_web_url(line);
  if (!url || !is_plain_https(*url) || url->host != kHost ||
      (url->path != "/o/oauth2/v2/auth" && url->path != "/o/oauth2/auth")) {
    return std::nullopt;
  }
  const auto state = value_of(*url, "state");
  const auto callback = value_of(*url, "redirect_uri");
  // A missing response_type is an empty optional and so isn't equal to "code" either.
  if (value_of(*url, "response_type") != "code" || !is_word(state) || state->size() > 512 ||
      !is_word(callback)) {
    return std::nullopt;
  }
  // The callback mustn't have a query of its own, because read_sign_in_answer() expects the user's
  // address to go on with "?" right after it.
  const auto back = parse_web_url(*callback);
  if (!back || !is_plain_https(*back) || back->path != "/oauth-callback" || back->query) {
    return std::nullopt;
  }
  return SignInLink{std::string(line), *callback};
}

std::optional<std::string> read_sign_in_answer(std::string_view text, const std::string& callback) {
  // The answer becomes one line of the agent's input, so a line break inside it would turn it into
  // two.
  if (text.size() > kLongestText || !is_utf8(text) || has_control_character(text)) {
    return std::nullopt;
  }
  std::string answer(trim(text));
  if (!is_one_word(answer)) return std::nullopt;
  // Whatever parses as an address is judged as one only, so an address that leads elsewhere is
  // refused and never passed on as a code. The "?" belongs to the prefix:
  // "/oauth-callback2?code=a" doesn't fit "/oauth-callback".
  if (const auto url = parse_web_url(answer)) {
    const bool is_callback = answer.starts_with(callback + "?") && is_plain_https(*url) &&
                             answer.find('\\') == answer.npos && is_word(value_of(*url, "code"));
    return is_callback ? std::optional(std::move(answer)) : std::nullopt;
  }
  return is_plain_word(answer, "-._~/+=") ? std::optional(std::move(answer)) : std::nullopt;
}

// All that the task and the callers share about one flow. They hold it by shared_ptr, so it stays
// alive for whoever is still waiting when a newer flow takes its place in latest_. start() fills
// in the account, the two flags and the agent before the task begins; after that, only what is
// watched, guarded or a channel passes between threads.
struct AgySignIn::Running {
  Running(AcpClientConfig client, FileLock alone)
      : client(std::move(client)), alone(std::move(alone)) {}

  const AcpClientConfig client;
  std::optional<FileLock> alone;  // until it has ended
  SavedAccount account;
  bool made_home = false;  // else it was there, and empty
  bool owns_home = false;  // else the user has chosen it, and may put files of his there
  std::optional<Child> agent;
  Watched<SignInFlow> flow;
  Guarded<std::string> callback;
  Channel<std::string> answer;
  Watched<bool> cancelled;

  // Has to come last, after the home has been tidied up: it gives the lease away and wakes those
  // who wait for the end.
  void end(SignInPhase phase, std::optional<std::string> error = {}) {
    alone.reset();  // whoever sees the end may begin anew
    flow.update([&](SignInFlow& now) {
      now.phase = phase;
      now.error = std::move(error);
      now.verification_url.reset();
    });
  }
};

std::optional<SignInFlow> AgySignIn::flow() const {
  const auto latest = *latest_.lock();
  return latest ? std::optional(latest->flow.get()) : std::nullopt;
}

// A flow that has ended is treated like one that never was, so an answer or a cancellation that
// comes too late gets the same error as a wrong id.
std::shared_ptr<AgySignIn::Running> AgySignIn::find(const std::string& flow_id) const {
  auto latest = *latest_.lock();
  if (!latest || latest->flow.get().id != flow_id || !latest->flow.get().is_active()) {
    throw AgyFailure(kNoFlow);
  }
  return latest;
}

SignInFlow AgySignIn::start(const AcpClientConfig& client, const std::optional<std::string>& home) {
  // The lease is taken before anything else is touched. If a later step throws, it goes with the
  // last reference to running.
  const auto running = std::make_shared<Running>(client, accounts_.lease());
  Command command = agent_program(client.command, {"acp", "--login", "--gemini-dir"}, client.env);
  if (!find_agent_program(command)) throw AgyFailure("antigravity.cli_missing");

  SavedAccount& account = running->account;
  account.id = new_uuid();
  std::error_code error;
  running->owns_home = !home;
  // Has to be found out before prepare_home(), after which the directory is there in any case.
  running->made_home = !home || !fs::exists(*home, error);
  account.gemini_dir = accounts_.prepare_home(client, home, account.id);
  const auto undo = [&] {
    // Removes the directory only if it's empty, and never one that was there before.
    if (running->made_home) fs::remove(account.gemini_dir, error);
  };
  try {
    accounts_.begin_anew_if_unreadable();
    AgyAccounts::require_free(accounts_.load(), account.gemini_dir);
    // This is the value of --gemini-dir, the last argument so far, so it has to be added before
    // anything else is.
    command.arguments.push_back(account.gemini_dir);
    command.directory = account.gemini_dir;
    run_beside_chats(command);
    use_isolated_home(command, account.gemini_dir);
    // Input takes the answer. Both outputs are read, since the link may come on either.
    command.pipe_input = command.pipe_output = command.pipe_errors = true;
    command.never_outlives_us = true;
    running->agent.emplace(command);
  } catch (const std::system_error&) {
    undo();
    throw AgyFailure("antigravity.cli_missing: could not start Antigravity CLI");
  } catch (const AgyFailure&) {
    undo();
    throw;
  }
  const SignInFlow flow{.id = new_uuid()};
  // Set before latest_ gets it, so that nobody can see a flow without an id.
  running->flow.set(flow);
  *latest_.lock() = running;
  const CancelShield shield;  // it outlives the request
  // The earlier task moves into before and is destroyed on return, not while task_ is locked, and
  // still under the shield. Its flow has given up the lease, or start() wouldn't have got this
  // far.
  const Task<> before = std::exchange(*task_.lock(), spawn([this, running] { run(*running); }));
  return flow;
}

SignInFlow AgySignIn::complete(const std::string& flow_id, const std::string& answer) {
  const auto running = find(flow_id);
  const std::string callback = *running->callback.lock();
  auto checked = read_sign_in_answer(answer, callback);
  // Nothing has changed yet, so after a mistyped answer the flow is still waiting and the user can
  // try again.
  if (!checked) throw AgyFailure(kRejected);
  bool is_awaited = false;
  SignInFlow now;
  // Looking at the phase and changing it is one step, so of two answers that come at once only one
  // is sent and the other is rejected.
  running->flow.update([&](SignInFlow& flow) {
    is_awaited = flow.phase == SignInPhase::waiting;
    if (is_awaited) flow.phase = SignInPhase::verifying;
    now = flow;
  });
  if (!is_awaited) throw AgyFailure(kRejected);
  // The phase has to be verifying by now: the agent may end right after the answer, and run() then
  // takes the phase as proof that there was one.
  running->answer.send(*std::move(checked));
  return now;
}

SignInFlow AgySignIn::cancel(const std::string& flow_id) {
  const auto running = find(flow_id);
  running->cancelled.set(true);
  // Waits until the task has tidied up. The flow may have ended in another way just before, so the
  // phase isn't always cancelled.
  return wait_for(running->flow.until([](const SignInFlow& flow) { return !flow.is_active(); }));
}

void AgySignIn::run(Running& running) const {
  constexpr std::chrono::minutes kLimit(5);
  // One deadline for the whole flow, so neither a repeated link nor an answer prolongs it.
  const Deadline deadline = after(kLimit);
  Child& agent = *running.agent;
  const fs::path home = running.account.gemini_dir;

  Channel<SignInLink> links;
  const auto read_links = [&links](int output) {
    LineReader lines(output, kLongestText);
    for (;;) {
      const auto line = wait_for(lines);
      if (std::holds_alternative<LineReader::End>(line)) return;
      const auto* text = std::get_if<std::string>(&line);
      // What is neither the end nor text is skipped like any line that isn't a link, and reading
      // goes on.
      if (auto link = text ? SignInLink::read(*text) : std::nullopt) links.send(*std::move(link));
    }
  };
  std::optional<std::string> link;
  // Gives how it has ended, and why it failed if so.
  const auto watch = [&]() -> std::pair<SignInPhase, std::optional<std::string>> {
    // Both pipes are read to the end even after the link was found, since the agent would block
    // once an unread pipe is full. The tasks belong to this lambda and so are gone before
    // tidy_up() lets go of the agent.
    const Task<> first = spawn([&] { read_links(agent.output.get()); });
    const Task<> second = spawn([&] { read_links(agent.errors.get()); });
    for (;;) {
      // The index of the winner follows the order of these arguments: 0 is the deadline, 1 a link,
      // 2 the cancellation, 3 the answer and 4 the end of the agent. Who reorders them has to
      // change the branches below.
      auto won =
          wait_any(at(deadline), links, running.cancelled.until(true), running.answer, agent.end());
      if (won.index() == 0) return {SignInPhase::expired, "antigravity.expired"};
      if (won.index() == 2) return {SignInPhase::cancelled, std::nullopt};
      if (won.index() == 1) {
        const SignInLink found = *std::get<1>(std::move(won));
        if (link && *link != found.url) {
          return {SignInPhase::failed,
                  std::string(kRejected) + ": CLI returned two different authorization URLs"};
        }
        // Stores the link and tells whether there was one before. The same link printed twice,
        // perhaps on both outputs, thus changes nothing.
        if (std::exchange(link, found.url)) continue;
        *running.callback.lock() = found.callback;
        // The callback is stored before the phase changes, because whoever sees the flow waiting
        // may answer at once, and complete() needs the callback to check that answer.
        running.flow.update([&](SignInFlow& flow) {
          flow.verification_url = found.url;
          flow.phase = SignInPhase::waiting;
        });
      } else if (won.index() == 3) {
        try {
          write_all(agent.input.get(), *std::get<3>(won) + "\n");
        } catch (const std::system_error&) {
          return {SignInPhase::failed, kRejected};
        }
        // There is only one answer, so an agent that reads on meets the end of its input instead
        // of waiting.
        agent.input.close();
      } else {
        const bool has_answer = running.flow.get().phase == SignInPhase::verifying;
        // A good exit code isn't enough. An agent that ends without having got an answer, or
        // without leaving a login, has failed.
        const bool is_good = agent.wait().success() && has_answer &&
                             AgyAccounts::credential(running.account) == Presence::present;
        if (!is_good) return {SignInPhase::failed, kRejected};
        return {SignInPhase::signed_in, std::nullopt};
      }
    }
  };

  // Becomes true only when a new account is recorded with this home. In all other cases tidy_up()
  // removes what the login has left there.
  bool keeps_home = false;
  // The account of the same person gets the new login.
  const auto save = [&] {
    SavedAccount fresh = running.account;
    fresh.identity = AgyAccounts::stored_identity(home);
    fresh.last_verified_at = to_rfc3339(std::chrono::system_clock::now());
    const auto is_same_person = [&](const SavedAccount& it) {
      // An account with an API key is never the same person, and without an address in the new
      // login nobody can be recognized, so a new account is made.
      if (it.kind != AgyAuthKind::google_oauth || !fresh.identity.email) return false;
      auto email = it.identity.email;
      if (!email) email = AgyAccounts::stored_identity(it.gemini_dir).email;
      if (!email || !equal_ignoring_case(*email, *fresh.identity.email)) return false;
      try {
        accounts_.isolated(running.client, it.gemini_dir);
        return true;
      } catch (const AgyFailure&) {
        return false;  // no agent may use that home any more
      }
    };
    // Looking for the person and adding or renewing the account happen in one change, so that the
    // list can't become another one in between.
    accounts_.change([&](AccountRegistry& now) {
      const auto known = std::ranges::find_if(now.accounts, is_same_person);
      if (known == now.accounts.end()) {
        keeps_home = true;
        now.accounts.push_back(fresh);
        now.active = fresh.id;
        return;
      }
      // The known account keeps its id and its home and only gets the new login. The home of this
      // flow is no longer needed then and goes in tidy_up().
      const fs::path target =
          AgyAccounts::token_file(accounts_.isolated(running.client, known->gemini_dir));
      const auto login = read_file(AgyAccounts::token_file(home));
      fs::create_directories(target.parent_path());
      replace_file(target, login.value_or(""), {.mode = kOwnerOnly});
      known->identity = fresh.identity;
      known->last_verified_at = fresh.last_verified_at;
      now.active = known->id;
      usage_.expire(known->id);  // it may say that the account is signed out
    });
  };

  std::pair<SignInPhase, std::optional<std::string>> end{SignInPhase::cancelled, std::nullopt};
  const auto tidy_up = [&] {
    const CancelShield shield;
    std::error_code error;
    // The agent goes first, so that it can't write into the home while that is being removed.
    running.agent.reset();
    if (keeps_home) return;
    fs::remove_all(running.owns_home ? home : AgyAccounts::token_file(home).parent_path(), error);
    if (running.made_home) fs::remove(home, error);  // unless something else is there
  };
  try {
    end = watch();
    if (end.first == SignInPhase::signed_in) {
      // Once the login is good, a cancellation mustn't interrupt the saving halfway.
      const CancelShield shield;
      save();
    }
  } catch (const AgyFailure& failure) {
    // The change may have failed after the flag was set. The account isn't recorded then, so its
    // home has to go.
    keeps_home = false;
    end = {SignInPhase::failed, failure.what()};
  } catch (const std::system_error&) {
    keeps_home = false;
    end = {SignInPhase::failed, "antigravity.secret_store_unavailable"};
  } catch (const Cancelled&) {
    // The task itself is being cancelled, not just the flow. Those who wait still need an end, and
    // the exception has to go on so that the task ends as cancelled.
    tidy_up();
    running.end(SignInPhase::cancelled);
    throw;
  }
  tidy_up();
  running.end(end.first, std::move(end.second));
}

}  // namespace brask
