#include "sparks/workers/spark_worker.h"

#include <sys/stat.h>

#include "base/crypto/random.h"
#include "base/process/tools.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "sparks/store/app_storage.h"

namespace brask {

namespace {

Child start_process(const SparkWorker::Start& start) {
  if (!std::filesystem::is_directory(start.directory)) {
    throw Failure(fill_in("Spark worker dir not found: {}", to_utf8(start.directory.string())));
  }
  std::vector<std::string> arguments = start.options;
  arguments.insert(arguments.end(), {start.host_script, start.policy});
  Command command = tool(start.runtime, std::move(arguments));
  command.directory = start.directory;
  command.never_outlives_us = true;
  command.pipe_input = true;
  command.pipe_errors = true;
  try {
    return Child(command);
  } catch (const std::system_error& error) {
    throw Failure("Failed to spawn JS Worker: " + os_error(error.code()));
  }
}

ino_t inode_of(const std::filesystem::path& directory) {
  struct stat found;
  return ::stat(directory.c_str(), &found) == 0 ? found.st_ino : 0;
}

}  // namespace

SparkWorker::SparkWorker(const Start& start)
    : directory_(start.directory),
      inode_(inode_of(start.directory)),
      listener_(start.listener),
      last_activity_(unix_milliseconds()) {
  Child process = start_process(start);
  Descriptor answers = std::move(process.errors);
  Descriptor requests = std::move(process.input);
  *process_.lock() = std::make_unique<Child>(std::move(process));
  peer_.emplace(std::move(answers), std::move(requests),
                JsonRpcHandlers{.look = [this](Json& message) { look_at(message); },
                                .stray = [](std::string_view) {},
                                .next_id = [] { return Json("rpc-" + new_uuid()); }});
  is_ready_.set(true);
}

void SparkWorker::look_at(Json& message) {
  last_activity_ = unix_milliseconds();
  if (message["hostRequest"].text() == "storage") {
    const Json answer = answer_storage(message);
    message = Json();
    wait_for(is_ready_.until(true));
    peer_->send(answer);
  } else if (message["id"].text()) {
    if (message["error"].is_null() && !message.find("result")) message.set("result", Json());
  } else if (const auto event = message["event"].text()) {
    if (listener_) listener_(*event, message["data"]);
    message = Json();
  }
}

Json SparkWorker::answer_storage(const Json& request) {
  JsonObject answer = {{"hostResponse", request["id"]}};
  try {
    const std::string_view method = request["method"].text().value_or("");
    answer.set("result", call_app_storage(directory_, method, request["params"]));
  } catch (const std::exception& error) {
    answer.set("error", error.what());
  }
  return answer;
}

Json SparkWorker::call(std::string_view method, const Json& params,
                       std::chrono::milliseconds limit) {
  const auto turn = turn_.lock();
  if (!is_running()) throw WorkerGone();
  last_activity_ = unix_milliseconds();
  try {
    const auto result = within(limit, [&] { return peer_->request(method, params); });
    if (result) return *result;
  } catch (const JsonRpcEnded&) {
    const bool was_stopped = stopped_;
    stop();
    if (was_stopped) throw Failure("Worker dropped response");
    throw WorkerCrashed();
  } catch (const JsonRpcError& error) {
    throw Failure(error.what());
  } catch (const Cancelled&) {
    stop();
    throw;
  }
  stop();
  throw Failure(fill_in("Worker call timeout ({}ms)", limit.count()));
}

void SparkWorker::stop() {
  stopped_ = true;
  std::unique_ptr<Child> process;
  process_.lock()->swap(process);
  const CancelShield shield;
  process.reset();
}

bool SparkWorker::has_directory() const { return inode_ != 0 && inode_of(directory_) == inode_; }

bool SparkWorker::is_running() const { return !stopped_ && !peer_->ended().try_take(); }

}  // namespace brask
