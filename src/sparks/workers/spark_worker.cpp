/*
 * Runs one worker process and exchanges JSON messages with it over two pipes: requests go to its
 * input, and what it sends comes back on its error stream. Calls take turns. Meanwhile the peer
 * shows each message to look_at, which serves storage requests and passes events on, and gives
 * other lines to hear_stray, whose text explains a later failure. The process lies in a guarded
 * pointer, and whoever swaps it out, stop or fail_ended, is the one to end it.
 */
#include "sparks/workers/spark_worker.h"

#include <signal.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/crypto/random.h"
#include "base/process/tools.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/os_error.h"
#include "base/text/shortened.h"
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
  // The runtime's options must come before the script, since what follows the script is an
  // argument of the script: options, host script, policy.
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

constexpr std::size_t kMostWords = 4096;

// What a runtime says when it ends, without the places in the code, which are indented.
std::string last_words_in(std::string_view said) {
  std::string words;
  for (const std::string_view line : split_lines(said)) {
    // Of the lines "TypeError: x is undefined", "^" and "Node.js v20.1.0" only the first is left.
    const bool is_detail = line.empty() || line.starts_with("at ") || line.starts_with('^') ||
                           line.starts_with("Node.js v") || line.starts_with("<---") ||
                           line.starts_with("-----") || line.find("0x") != line.npos;
    if (!is_detail) words.append(words.empty() ? "" : "\n").append(line);
  }
  return to_utf8(shortened(words, 1000));
}

// Zero stands for a directory that can't be examined. has_directory takes it for gone, so two
// failures never look like the same directory.
ino_t inode_of(const std::filesystem::path& directory) {
  struct stat found;
  return ::stat(directory.c_str(), &found) == 0 ? found.st_ino : 0;
}

}  // namespace

SparkWorker::SparkWorker(const Start& start)
    : claim_(start.claim),
      directory_(start.directory),
      inode_(inode_of(start.directory)),
      listener_(start.listener),
      last_activity_(unix_milliseconds()) {
  Child process = start_process(start);
  Descriptor answers = std::move(process.errors);
  Descriptor requests = std::move(process.input);
  *process_.lock() = std::make_unique<Child>(std::move(process));
  peer_.emplace(std::move(answers), std::move(requests),
                JsonRpcHandlers{.look = [this](Json& message) { look_at(message); },
                                .stray = [this](std::string_view line) { hear_stray(line); },
                                .next_id = [] { return Json("rpc-" + new_uuid()); }});
  // Only now may look_at use peer_. A storage request that arrived while the peer was being made
  // has waited for this.
  is_ready_.set(true);
}

void SparkWorker::look_at(Json& message) {
  last_activity_ = unix_milliseconds();
  if (message["hostRequest"].text() == "storage") {
    // The worker asks this in the middle of a call too, so the answer goes out without turn_,
    // which that call holds.
    const Json answer = answer_storage(message);
    message = Json();
    wait_for(is_ready_.until(true));
    peer_->send(answer);
  } else if (message["id"].text()) {
    // JSON leaves out undefined, so a method that returns nothing answers {"id": "rpc-1"}. It gets
    // a null result here.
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
  // Asked only after the turn has come, since the worker may have been stopped while we waited for
  // it. Nothing has been sent yet, so the caller may try another worker.
  if (!is_running() || takes_no_more_) throw WorkerGone();
  last_activity_ = unix_milliseconds();
  words_.lock()->clear();
  try {
    auto answer = peer_->start(method, params);
    const Deadline latest = after(limit);
    try {
      auto won = wait_any(answer, at(latest));
      if (won.index() == 0) return std::get<0>(std::move(won));
    } catch (const Cancelled&) {
      const CancelShield shield;
      // The shield lets us wait although we are cancelled. With a limit of 30 s, a call cancelled
      // after 5 s gets 4 s more, but one cancelled after 28 s only 2.
      auto won = wait_any(answer, at(std::min(latest, after(kLastWords))));
      if (won.index() == 0) return std::get<0>(std::move(won));
      stop();
      throw;
    }
  } catch (const JsonRpcEnded&) {
    fail_ended();
  } catch (const JsonRpcError& error) {
    throw Failure(error.what());
  }
  stop();
  throw Failure(fill_in("Worker call timeout ({}ms)", limit.count()));
}

void SparkWorker::hear_stray(std::string_view line) {
  const auto words = words_.lock();
  words->append(line).push_back('\n');
  // Cut only beyond 8192 bytes, and then down to the last 4096, so that not every further line
  // moves the whole text.
  if (words->size() > 2 * kMostWords) words->erase(0, words->size() - kMostWords);
}

void SparkWorker::fail_ended() {
  const CancelShield shield;
  std::unique_ptr<Child> process;
  // The first to set stopped_ decides what this end means. If stop was first, the pointer stays
  // empty, and the exit status says nothing about the worker itself.
  if (!stopped_.exchange(true)) process_.lock()->swap(process);
  if (!process) throw Failure("Worker dropped response");  // somebody has stopped it
  // It may also have closed its output only.
  if (wait_any(process->end(), at(after(std::chrono::seconds(1)))).index() == 1) {
    throw Failure("Worker dropped response");
  }
  const ExitStatus status = process->wait();
  constexpr int kFromOutside[] = {SIGKILL, SIGTERM, SIGINT, SIGHUP, SIGQUIT};
  if (std::ranges::find(kFromOutside, status.signal) != std::end(kFromOutside)) {
    throw WorkerKilled();
  }
  const std::string words = last_words_in(*words_.lock());
  throw Failure(fill_in("The worker of the Spark has ended during this call ({}){}",
                        status.describe(), words.empty() ? "" : ": " + words));
}

void SparkWorker::finish(Duration patience) {
  takes_no_more_ = true;
  const CancelShield shield;
  // takes_no_more_ is set before this, so calls that still queue for the turn end with WorkerGone.
  // Without the turn in time, the running call is cut off.
  const auto turn = within(patience, [&] { return turn_.lock(); });
  turn ? retire() : stop();
}

void SparkWorker::retire() {
  const CancelShield shield;
  peer_->close_output();
  wait_any(peer_->ended(), at(after(kLastSaves)));
  stop();
}

void SparkWorker::stop() {
  stopped_ = true;
  std::unique_ptr<Child> process;
  // Swapped under the lock but ended after it, so nobody waits at the lock for a process to end. A
  // second stop finds nothing.
  process_.lock()->swap(process);
  const CancelShield shield;
  process.reset();
}

bool SparkWorker::has_directory() const { return inode_ != 0 && inode_of(directory_) == inode_; }

bool SparkWorker::is_running() const { return !stopped_ && !peer_->ended().try_take(); }

}  // namespace brask
