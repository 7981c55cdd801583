#include "base/files/role.h"

#include <chrono>
#include <exception>
#include <optional>
#include <string>

#include "base/async/wait.h"
#include "base/files/file_lock.h"
#include "base/log/log.h"

namespace brask {

namespace {

// Between two looks whether the role is free. The holder may keep it for days.
constexpr auto kBetweenTries = std::chrono::seconds(1);

// Nothing while another daemon has the role, or nobody can tell: the log says why, once.
std::optional<FileLock> try_to_have(const std::filesystem::path& file, std::string& fault) {
  try {
    std::filesystem::create_directories(file.parent_path());
    return FileLock::try_acquire(file);
  } catch (const std::exception& failure) {
    if (std::exchange(fault, failure.what()) != failure.what()) log_warning("roles", fault);
    return std::nullopt;
  }
}

}  // namespace

void Role::start(std::function<void()> work, std::function<void()> end) {
  std::string fault;
  // At once, so that a daemon that is alone has its roles before anybody asks for something.
  std::optional<FileLock> held = try_to_have(file_, fault);
  is_mine_.set(held.has_value());
  const CancelShield shield;  // the role outlives the task that wants it
  task_ = spawn([this, held = std::move(held), fault = std::move(fault), work = std::move(work),
                 end = std::move(end)]() mutable {
    while (!held) {
      sleep_for(kBetweenTries);
      held = try_to_have(file_, fault);
    }
    is_mine_.set(true);
    serve(work, end);
  });
}

void Role::serve(const std::function<void()>& work, const std::function<void()>& end) {
  const auto run = [this](const std::function<void()>& step) {
    try {
      if (step) step();
    } catch (const std::exception& failure) {
      log_warning("roles", file_.string() + ": " + failure.what());
    }
  };
  try {
    run(work);
    wait_for(at(kNever));
  } catch (const Cancelled&) {
    const CancelShield shield;
    is_mine_.set(false);
    run(end);
    throw;
  }
}

}  // namespace brask
