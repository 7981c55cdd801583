#include "desktop/browsers/running_browsers.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <sstream>

#include "base/files/read_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/os_error.h"

template struct brask::RecordCode<brask::RunningBrowserInstance>;

namespace brask {

namespace {

constexpr auto kStopped = "Fingerprint browser startup was stopped";

bool has_ended(const OwnedBrowser& browser) { return browser.child.end().try_take().has_value(); }

// Chromium saves cookies up to 30 seconds late, and for SIGINT at once, but not for SIGTERM.
void end(OwnedBrowser& browser) {
  const CancelShield shield;
  try {
    browser.child.terminate(std::chrono::seconds(5), SIGINT);
  } catch (const std::system_error& refused) {
    log_warning("browsers", fill_in("Failed to stop fingerprint Chromium profile '{}': {}",
                                    browser.instance.profile_id, os_error(refused.code())));
  }
}

// A request without an engine takes any.
bool is_same_engine(std::optional<BrowserEngineKind> wanted,
                    std::optional<BrowserEngineKind> there) {
  return !wanted || *wanted == there.value_or(BrowserEngineKind::chromium);
}

bool fits(const BrowserWish& wish, const RunningBrowserInstance& browser) {
  const bool is_seen_alike = wish.mode == LaunchMode::cdp || wish.headed == browser.headed;
  return wish.mode == browser.mode && is_seen_alike && is_same_engine(wish.engine, browser.engine);
}

bool fits(const BrowserWish& wish, const BrowserWish& launched) {
  const bool is_seen_alike = wish.mode == LaunchMode::cdp || wish.headed == launched.headed;
  return wish.mode == launched.mode && is_seen_alike &&
         (!wish.engine || wish.engine == launched.engine);
}

// The ports of this machine that some program is connected to right now, as the system tells.
std::set<std::uint16_t> visited_ports() {
  constexpr std::string_view kLoopback = "0100007F", kEstablished = "01";
  std::set<std::uint16_t> ports;
  std::istringstream table(read_file("/proc/net/tcp").value_or(""));
  for (std::string line; std::getline(table, line);) {
    std::istringstream words(line);
    std::string number, here, there, state;
    words >> number >> here >> there >> state;
    if (state != kEstablished || !here.starts_with(kLoopback)) continue;
    ports.insert(
        static_cast<std::uint16_t>(std::strtoul(here.c_str() + kLoopback.size() + 1, nullptr, 16)));
  }
  return ports;
}

}  // namespace

struct RunningBrowsers::Work {
  struct Outcome {
    std::optional<RunningBrowserInstance> browser;
    std::string fault;
  };
  explicit Work(std::optional<BrowserWish> launched = {}) : launched(std::move(launched)) {}

  void wait() const {
    wait_for(outcome.until([](const auto& value) { return value.has_value(); }));
  }

  const std::optional<BrowserWish> launched;  // nothing when it only keeps the profile free
  const CancelToken token = CancelToken().child();
  std::unique_ptr<OwnedBrowser> old;  // which the work is to end
  Watched<std::optional<Outcome>> outcome;
};

RunningBrowsers::Launched RunningBrowsers::launch(const std::string& profile,
                                                  const BrowserWish& wish, const Plan& plan) {
  for (Start start;;) {
    std::shared_ptr<Work> work;
    bool is_new = false;
    {
      const auto slots = slots_.lock();
      Slot& slot = (*slots)[profile];
      const bool runs = slot.browser && !has_ended(*slot.browser);
      if (slot.work) {
        work = slot.work;
        if (work->launched && !fits(wish, *work->launched)) {
          throw Failure("Fingerprint browser profile '" + profile +
                        "' is starting in another mode");
        }
      } else if (runs && fits(wish, slot.browser->instance)) {
        slot.last_used = Clock::now();
        return {slot.browser->instance};
      } else if (runs && wish.spares_login && slot.browser->instance.mode == LaunchMode::login) {
        throw Failure("Somebody signs in with the browser of profile '" + profile +
                      "'; its window has to be closed first");
      } else if (start) {
        work = slot.work = std::make_shared<Work>(wish);
        work->old = std::move(slot.browser);
        is_new = true;
      }
    }
    if (!work) {
      start = plan();
      continue;
    }
    if (is_new) begin(profile, work, [=, this] { run_launch(profile, work, start); });
    work->wait();
    if (!work->launched) continue;  // the profile is free again
    const auto outcome = work->outcome.get();
    if (!outcome->browser) throw Failure(outcome->fault);
    return {*outcome->browser, is_new};
  }
}

void RunningBrowsers::begin(const std::string& profile, const std::shared_ptr<Work>& work,
                            std::function<void()> function) {
  try {
    tasks_.start(work->token, std::move(function));
  } catch (const std::system_error& refused) {
    finish(profile, work, std::move(work->old), os_error(refused.code()));
  }
}

void RunningBrowsers::run_launch(const std::string& profile, const std::shared_ptr<Work>& work,
                                 const Start& start) {
  try {
    if (work->old) end(*work->old);
    work->old.reset();
    finish(profile, work, std::make_unique<OwnedBrowser>(start()), "");
  } catch (const std::exception& error) {
    finish(profile, work, nullptr, error.what());
  } catch (...) {
    finish(profile, work, nullptr, kStopped);
    throw;
  }
}

void RunningBrowsers::finish(const std::string& profile, const std::shared_ptr<Work>& work,
                             std::unique_ptr<OwnedBrowser> browser, const std::string& fault) {
  Work::Outcome outcome{.fault = fault};
  if (browser && fault.empty()) outcome.browser = browser->instance;
  {
    const auto slots = slots_.lock();
    if (browser) {
      (*slots)[profile] = {.browser = std::move(browser), .last_used = Clock::now()};
    } else {
      slots->erase(profile);
    }
  }
  work->outcome.set(std::move(outcome));
}

RunningBrowsers::Vacancy::~Vacancy() {
  if (work_) browsers_.finish(profile_, work_, nullptr, "");
}

RunningBrowsers::Vacancy RunningBrowsers::vacate(const std::string& profile) {
  Vacancy vacancy(*this, profile, nullptr);
  for (;;) {
    std::shared_ptr<Work> other;
    std::unique_ptr<OwnedBrowser> browser;
    {
      const auto slots = slots_.lock();
      Slot& slot = (*slots)[profile];
      if (slot.work) {
        other = slot.work;
      } else {
        browser = std::move(slot.browser);
        vacancy.work_ = slot.work = std::make_shared<Work>();
      }
    }
    if (other) {
      if (other->launched) vacancy.was_running_ = true;
      if (other->launched) other->token.cancel();
      other->wait();
      continue;
    }
    if (browser) {
      vacancy.was_running_ = vacancy.was_running_ || !has_ended(*browser);
      end(*browser);
    }
    return vacancy;
  }
}

void RunningBrowsers::stop_all() {
  std::vector<std::string> profiles;
  for (const auto slots = slots_.lock(); const auto& [profile, slot] : *slots) {
    profiles.push_back(profile);
  }
  std::vector<Task<>> stopping;
  for (const std::string& profile : profiles) {
    stopping.push_back(spawn([this, profile] { stop(profile); }));
  }
  for (Task<>& task : stopping) task.join();
}

std::vector<RunningBrowserInstance> RunningBrowsers::list(std::chrono::seconds idle_limit) {
  if (slots_.lock()->empty()) return {};
  const auto visited = visited_ports();
  const Deadline now = Clock::now();
  std::vector<RunningBrowserInstance> running;
  std::vector<std::pair<std::string, std::shared_ptr<Work>>> idle;
  std::vector<std::unique_ptr<OwnedBrowser>> gone;
  {
    const auto slots = slots_.lock();
    for (auto& [profile, slot] : *slots) {
      if (!slot.browser) continue;
      const RunningBrowserInstance& it = slot.browser->instance;
      if (it.cdp_port && visited.contains(*it.cdp_port)) slot.last_used = now;
      if (has_ended(*slot.browser)) {
        gone.push_back(std::move(slot.browser));
      } else if (idle_limit.count() > 0 && !it.headed && now - slot.last_used >= idle_limit) {
        slot.work = std::make_shared<Work>();
        slot.work->old = std::move(slot.browser);
        idle.emplace_back(profile, slot.work);
      } else {
        running.push_back(it);
      }
    }
    std::erase_if(*slots,
                  [](const auto& entry) { return !entry.second.browser && !entry.second.work; });
  }
  for (const auto& [profile, work] : idle) {
    log(LogLevel::info, "browsers",
        fill_in("Recycling idle fingerprint browser profile '{}' after {}s without use", profile,
                idle_limit.count()));
    begin(profile, work, [this, profile = profile, work = work] {
      end(*work->old);
      work->old.reset();
      finish(profile, work, nullptr, "");
    });
  }
  return running;
}

std::optional<RunningBrowserInstance> RunningBrowsers::find(const std::string& profile) const {
  const auto slots = slots_.lock();
  const auto slot = slots->find(profile);
  if (slot == slots->end() || !slot->second.browser) return std::nullopt;
  return slot->second.browser->instance;
}

bool RunningBrowsers::has(const std::string& profile) const {
  const auto slots = slots_.lock();
  const auto slot = slots->find(profile);
  if (slot == slots->end()) return false;
  return slot->second.work || (slot->second.browser && !has_ended(*slot->second.browser));
}

bool RunningBrowsers::has_login(const std::string& profile) const {
  const auto slots = slots_.lock();
  const auto found = slots->find(profile);
  if (found == slots->end()) return false;
  const Slot& slot = found->second;
  if (slot.work) return slot.work->launched && slot.work->launched->mode == LaunchMode::login;
  return slot.browser && slot.browser->instance.mode == LaunchMode::login &&
         !has_ended(*slot.browser);
}

Task<> hold_until_end(FileLock lock, const Child& program) {
  Descriptor end(static_cast<int>(::syscall(SYS_pidfd_open, program.id(), 0)));
  if (!end) throw Failure("Can't watch the browser: " + os_error(errno));
  const CancelShield shield;
  return spawn(
      [lock = std::move(lock), end = std::move(end)] { wait_for(ready::to_read(end.get())); });
}

std::uint16_t new_browser_port() {
  // A browser takes a moment until it listens, and meanwhile the system would give the port again.
  static Guarded<std::vector<std::uint16_t>> latest;
  constexpr std::size_t kRemembered = 256;
  for (;;) {
    const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    if (::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), size) != 0) {
      throw Failure("Failed to reserve loopback CDP port: " + os_error(errno));
    }
    ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
    const std::uint16_t port = ntohs(address.sin_port);
    const auto known = latest.lock();
    if (std::ranges::count(*known, port) > 0) continue;
    if (known->size() == kRemembered) known->erase(known->begin());
    known->push_back(port);
    return port;
  }
}

}  // namespace brask
