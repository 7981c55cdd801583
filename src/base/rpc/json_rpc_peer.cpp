#include "base/rpc/json_rpc_peer.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <map>
#include <system_error>
#include <utility>

#include "base/rpc/line_reader.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// What is known of a message that can't be read as a whole.
struct Unreadable {
  Json id;  // null when nobody can tell
  bool is_answer = false;

  explicit Unreadable(std::string_view line) {
    const std::size_t request = line.find("\"params\"");
    const std::size_t answer = std::min(line.find("\"result\""), line.find("\"error\""));
    is_answer = answer < request;
    id = id_before(line, std::min(request, answer));
  }
};

// By which we find our request again.
std::string key_of(const Json& id) { return id.text() ? std::string(*id.text()) : write_json(id); }

}  // namespace

// One request of ours. Whoever takes it off the list settles it, and nobody else.
struct JsonRpcPeer::Waiting {
  std::shared_ptr<Unanswered> list;
  Json id;
  std::string key;  // by which it stands in the list
  std::function<void(const Json&)> first;
  Json result;
  std::exception_ptr error;  // if there is none, the result counts
  Watched<bool> settled;

  void settle(JsonRpcOutcome outcome) {
    if (const auto* refusal = std::get_if<JsonRpcError>(&outcome)) {
      // With a text of its own: copies of an error share theirs, and this one changes its thread.
      auto own = std::make_exception_ptr(
          JsonRpcError(refusal->code, std::string(refusal->what()), refusal->data));
      return fail(std::move(own));
    }
    result = std::get<Json>(std::move(outcome));
    try {
      if (first) first(result);
      settled.set(true);
    } catch (const std::exception&) {
      fail(std::current_exception());
    } catch (...) {
      auto dropped = std::make_exception_ptr(JsonRpcEnded("The connection was dropped"));
      fail(std::move(dropped));
      throw;
    }
  }

  void fail(std::exception_ptr with) {
    error = std::move(with);
    settled.set(true);
  }
};

struct JsonRpcPeer::Unanswered {
  struct State {
    std::map<std::string, std::shared_ptr<Waiting>> requests;
    std::uint64_t last_id = 0;
    std::string ended;  // why there will be no answers
  };
  Guarded<State> state;

  std::shared_ptr<Waiting> take(const std::string& id) {
    const auto now = state.lock();
    const auto found = now->requests.extract(id);
    return found ? found.mapped() : nullptr;
  }
};

JsonRpcPeer::Request::~Request() {
  // If it is no longer on the list it is being settled, and `first` may be running.
  if (!waiting_ || waiting_->list->take(waiting_->key)) return;
  const CancelShield shield;
  wait_for(waiting_->settled.until(true));
}

std::optional<Json> JsonRpcPeer::Request::try_take() {
  if (!is_settled()) return std::nullopt;
  if (waiting_->error) std::rethrow_exception(std::exchange(waiting_->error, nullptr));
  return std::move(waiting_->result);
}

const Json& JsonRpcPeer::Request::id() const { return waiting_->id; }

bool JsonRpcPeer::Request::is_settled() const { return waiting_->settled.get(); }

Wake JsonRpcPeer::Request::wake() const { return waiting_->settled.until(true).wake(); }

JsonRpcPeer::JsonRpcPeer(Descriptor input, Descriptor output, JsonRpcHandlers handlers)
    : handlers_(std::move(handlers)), unanswered_(std::make_shared<Unanswered>()) {
  // It serves whoever comes, and not only the task that it was made in.
  const CancelShield shield;
  writer_ = spawn([this, output = std::move(output)] { write_lines(output); });
  reader_ = spawn([this, input = std::move(input)] { read_until_end(input); });
}

JsonRpcPeer::~JsonRpcPeer() = default;

JsonRpcPeer::Request JsonRpcPeer::start(std::string_view method, Params params,
                                        std::function<void(const Json&)> first) {
  const auto waiting = std::make_shared<Waiting>();
  waiting->list = unanswered_;
  waiting->first = std::move(first);
  Json id = handlers_.next_id ? handlers_.next_id() : Json();
  {
    const auto now = unanswered_->state.lock();
    if (!now->ended.empty()) throw JsonRpcEnded(now->ended);
    if (id.is_null()) id = ++now->last_id;
    waiting->id = id;
    waiting->key = key_of(id);
    now->requests[waiting->key] = waiting;
  }
  Request request(waiting);
  if (!put(json_rpc_request(std::move(id), method, std::move(params)))) {
    throw JsonRpcEnded("Nothing more can be asked: the connection is closed");
  }
  return request;
}

void JsonRpcPeer::notify(std::string_view method, Params params) {
  put(json_rpc_request({}, method, std::move(params)));
}

void JsonRpcPeer::send(const Json& message) { put(message); }

bool JsonRpcPeer::put(const Json& message) {
  std::string line = write_json(message) + '\n';
  const std::size_t size = line.size();
  if (unwritten_.fetch_add(size) > kMostLineBytes) {
    stuck_.set("The other side doesn't read what it is sent");
  }
  // What nobody will read has no answer: the end of the connection tells whoever waits for one.
  return !stuck_.get().empty() || outbox_.send(std::move(line));
}

void JsonRpcPeer::write_lines(const Descriptor& output) {
  try {
    while (const auto line = outbox_.take()) {
      write_all(output.get(), *line);
      unwritten_ -= line->size();
    }
  } catch (const std::system_error& error) {
    stuck_.set(std::string("The other side can't be written to: ") + error.what());
  }
}

void JsonRpcPeer::read_until_end(const Descriptor& input) {
  TaskGroup<> requests;
  try {
    end(read_lines(input, requests));
  } catch (const std::exception& error) {
    end(Failure::chain_of(error));
  } catch (...) {
    end("The connection was dropped");
    throw;
  }
}

// Gives the reason why there are no more.
std::string JsonRpcPeer::read_lines(const Descriptor& input, TaskGroup<>& requests) {
  // A program that has ended can't be written to, yet may have left its last answers.
  constexpr auto kLastWords = std::chrono::seconds(1);
  Deadline last = kNever;
  LineReader lines(input.get(), kMostLineBytes);
  const auto stuck =
      stuck_.until([&](const std::string& reason) { return last == kNever && !reason.empty(); });
  for (;;) {
    const auto won = wait_any(at(last), requests.next(), lines, stuck);
    if (won.index() == 0) return stuck_.get();
    if (last == kNever && !stuck_.get().empty()) last = after(kLastWords);
    if (won.index() != 2) continue;
    const auto& line = std::get<2>(won);
    if (std::holds_alternative<LineReader::End>(line)) {
      return std::string(kClosed);
    }
    if (const auto* too_long = std::get_if<LineReader::TooLong>(&line)) {
      if (!refuses_strays()) return "The other side sent a line of more than 64 MiB";
      refuse(too_long->beginning, "The message has more than 64 MiB");
      continue;
    }
    take_line(std::get<std::string>(line), requests);
  }
}

void JsonRpcPeer::take_line(std::string_view line, TaskGroup<>& requests) {
  line = trim(line);
  if (line.empty()) return;
  Json message;
  try {
    message = parse_json(line);
  } catch (const JsonError& error) {
    if (handlers_.stray) handlers_.stray(line);
    refuse(line, error.what());
    return;
  }
  if (JsonArray* batch = message.array()) {
    for (Json& each : *batch) look_at(each, requests);
  } else {
    look_at(message, requests);
  }
}

// Tells whoever waits for something that stands in there.
void JsonRpcPeer::refuse(std::string_view line, const std::string& why) {
  const Unreadable message(line);
  if (!message.is_answer) {
    if (refuses_strays()) {
      put(json_rpc_response(message.id, JsonRpcError(JsonRpcError::kNoJson, why)));
    }
  } else if (const auto waiting = unanswered_->take(key_of(message.id))) {
    waiting->settle(JsonRpcError(JsonRpcError::kNoJson, "The answer can't be read: " + why));
  }
}

void JsonRpcPeer::look_at(Json& message, TaskGroup<>& requests) {
  if (handlers_.look) handlers_.look(message);
  take(message, requests);
}

void JsonRpcPeer::take(const Json& message, TaskGroup<>& requests) {
  if (auto response = read_json_rpc_response(message)) {
    if (const auto waiting = unanswered_->take(response->id)) {
      waiting->settle(std::move(response->outcome));
    }
    return;
  }
  const auto name = message["method"].text();
  if (!name) return;
  const std::string method(*name);
  const Json* given = message.find("params");
  const Params params = given ? Params(*given) : std::nullopt;
  const Json& id = message["id"];
  if (id.is_null()) {
    if (handlers_.notice) handlers_.notice(method, params);
  } else if (!handlers_.answer) {
    put(json_rpc_response(
        id, JsonRpcError(JsonRpcError::kNoSuchMethod, "Method not found: " + method)));
  } else if (requests.size() >= kMostRequests) {
    put(json_rpc_response(id, JsonRpcError(JsonRpcError::kFailed, "Too many requests at once")));
  } else {
    try {
      requests.spawn([this, id, method, params] { answer(id, method, params); });
    } catch (const std::system_error& error) {
      put(json_rpc_response(id, JsonRpcError(JsonRpcError::kFailed,
                                             std::string("No thread for that: ") + error.what())));
    }
  }
}

void JsonRpcPeer::answer(const Json& id, const std::string& method, const Params& params) {
  put(json_rpc_response(id, json_rpc_outcome([&] { return handlers_.answer(method, params); })));
}

void JsonRpcPeer::end(const std::string& reason) {
  auto requests = [&] {
    const auto now = unanswered_->state.lock();
    now->ended = reason;
    return std::exchange(now->requests, {});
  }();
  for (const auto& [id, waiting] : requests) {
    // Made before it is handed over: then no copy is left here that shares its text.
    auto ended = std::make_exception_ptr(JsonRpcEnded(reason));
    waiting->fail(std::move(ended));
  }
  outbox_.close();
  ended_.set(reason);
}

}  // namespace brask
