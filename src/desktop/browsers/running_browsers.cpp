#include "desktop/browsers/running_browsers.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <sstream>

#include "base/files/read_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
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

// `there` is a browser that runs, or what was wished of one that is about to start. A request
// without an engine takes any.
bool fits(const BrowserWish& wish, const auto& there) {
  const bool is_seen_alike = wish.mode == LaunchMode::cdp || wish.headed == there.headed;
  return wish.mode == there.mode && is_seen_alike && (!wish.engine || wish.engine == there.engine);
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

  void wait() const {
    wait_for(outcome.until([](const auto& value) { return value.has_value(); }));
  }
  // Gives whether there was a browser that still ran.
  bool end_old() {
    const auto browser = std::move(old);
    const bool runs = browser && !has_ended(*browser);
    if (browser) end(*browser);
    return runs;
  }

  const std::string profile;
  const std::optional<BrowserWish> launched;  // nothing when it only keeps the profile free
  std::unique_ptr<OwnedBrowser> old;
  const CancelToken token = CancelToken().child();
  Watched<std::optional<Outcome>> outcome = {};
};

const RunningBrowserInstance* RunningBrowsers::Slot::running() const {
  return browser && !has_ended(*browser) ? &browser->instance : nullptr;
}

std::shared_ptr<RunningBrowsers::Work> RunningBrowsers::Slot::begin(
    const std::string& profile, std::optional<BrowserWish> wish) {
  return work = std::make_shared<Work>(profile, std::move(wish), std::move(browser));
}

RunningBrowsers::Launched RunningBrowsers::launch(const std::string& profile,
                                                  const BrowserWish& wish, const Plan& plan) {
  for (Start start;;) {
    std::shared_ptr<Work> work;
    bool is_new = false;
    {
      const auto slots = slots_.lock();
      Slot& slot = (*slots)[profile];
      const RunningBrowserInstance* const browser = slot.running();
      if (slot.work) {
        work = slot.work;
        if (work->launched && !fits(wish, *work->launched)) {
          throw Failure("Fingerprint browser profile '" + profile +
                        "' is starting in another mode");
        }
      } else if (browser && fits(wish, *browser)) {
        slot.last_used = Clock::now();
        return {*browser};
      } else if (browser && wish.spares_login && browser->mode == LaunchMode::login) {
        throw Failure("Somebody signs in with the browser of profile '" + profile +
                      "'; its window has to be closed first");
      } else if (start) {
        work = slot.begin(profile, wish);
        is_new = true;
      }
    }
    if (!work) {
      start = plan();
      continue;
    }
    if (is_new) begin(work, start);
    work->wait();
    if (!work->launched) continue;  // the profile is free again
    const auto outcome = work->outcome.get();
    if (!outcome->browser) throw Failure(outcome->fault);
    return {*outcome->browser, is_new};
  }
}

void RunningBrowsers::begin(const std::shared_ptr<Work>& work, Start start) {
  try {
    tasks_.start(work->token, [this, work, start = std::move(start)] { replace(*work, start); });
  } catch (const std::system_error& refused) {
    finish(*work, std::move(work->old), os_error(refused.code()));
  }
}

void RunningBrowsers::replace(Work& work, const Start& start) {
  try {
    work.end_old();
    finish(work, start ? std::make_unique<OwnedBrowser>(start()) : nullptr);
  } catch (const std::exception& error) {
    finish(work, nullptr, error.what());
  } catch (...) {
    finish(work, nullptr, kStopped);
    throw;
  }
}

void RunningBrowsers::finish(Work& work, std::unique_ptr<OwnedBrowser> browser,
                             const std::string& fault) {
  Work::Outcome outcome{.fault = fault};
  if (browser && fault.empty()) outcome.browser = browser->instance;
  {
    const auto slots = slots_.lock();
    if (browser) {
      (*slots)[work.profile] = {.browser = std::move(browser), .last_used = Clock::now()};
    } else {
      slots->erase(work.profile);
    }
  }
  work.outcome.set(std::move(outcome));
}

RunningBrowsers::Vacancy::~Vacancy() {
  if (work_) browsers_.finish(*work_, nullptr);
}

RunningBrowsers::Vacancy RunningBrowsers::vacate(const std::string& profile) {
  for (bool was_running = false;;) {
    std::shared_ptr<Work> other, own;
    {
      const auto slots = slots_.lock();
      Slot& slot = (*slots)[profile];
      other = slot.work;
      if (!other) own = slot.begin(profile);
    }
    if (own) {
      Vacancy vacancy(*this, own, was_running);
      vacancy.was_running_ |= own->end_old();
      return vacancy;
    }
    if (other->launched) {
      was_running = true;
      other->token.cancel();
    }
    other->wait();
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
  std::vector<std::shared_ptr<Work>> idle;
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
        idle.push_back(slot.begin(profile));
      } else {
        running.push_back(it);
      }
    }
    std::erase_if(*slots,
                  [](const auto& entry) { return !entry.second.browser && !entry.second.work; });
  }
  for (const auto& work : idle) {
    log(LogLevel::info, "browsers",
        fill_in("Recycling idle fingerprint browser profile '{}' after {}s without use",
                work->profile, idle_limit.count()));
    begin(work);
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
  return slot->second.work || slot->second.running();
}

bool RunningBrowsers::has_login(const std::string& profile) const {
  const auto slots = slots_.lock();
  const auto found = slots->find(profile);
  if (found == slots->end()) return false;
  const Slot& slot = found->second;
  if (slot.work) return slot.work->launched && slot.work->launched->mode == LaunchMode::login;
  return slot.running() && slot.running()->mode == LaunchMode::login;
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
