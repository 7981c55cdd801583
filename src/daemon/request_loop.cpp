#include "daemon/request_loop.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <system_error>
#include <utility>
#include <variant>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/permits.h"
#include "base/async/task.h"
#include "base/json/first_member.h"
#include "daemon/frames.h"

namespace brask {

namespace {

// Lines that are taken before anything else is looked at again.
constexpr int kMostAtOnce = 256;
// How long a handler may go on after it was cancelled.
constexpr auto kLastWords = std::chrono::seconds(5);

// What comes last has to hold: keys that are typed into one terminal, files and values that are
// written again and again. Such requests go one after the other, in the order in which they came.
struct Order {
  std::string subject;  // what they have in common
  bool is_typing;
};

// Which session, file or value the parameters are about. Some stand in an object of their own.
std::string subject_of(const Json& params) {
  static const MemberNames kNames = {"sessionId", "session_id", "id",
                                     "filePath",  "file_path",  "path"};
  if (const auto own = first_text(params, kNames)) return *own;
  if (const JsonObject* members = params.object()) {
    for (const auto& [name, value] : *members) {
      if (const auto inner = first_text(value, kNames)) return *inner;
    }
  }
  return "";
}

std::optional<Order> order_of(const RpcRequestFrame& frame) {
  static constexpr std::array<std::string_view, 3> kTyping = {
      "terminal_write", "terminal_send_command", "terminal_resize"};
  static constexpr std::array<std::string_view, 4> kSaving = {"save", "set", "update", "write"};
  const auto is_among = [](const auto& names, std::string_view name) {
    return std::ranges::find(names, name) != names.end();
  };
  const std::string_view method = frame.method;
  const bool is_typing = is_among(kTyping, method);
  if (!is_typing && !is_among(kSaving, method.substr(0, method.find('_')))) return std::nullopt;
  return Order{std::string(is_typing ? "terminal" : method) + " " + subject_of(frame.params),
               is_typing};
}

// A place among those who save the same.
struct Queued {
  using InOrder = KeyedMutex<std::string>;

  Queued(std::shared_ptr<InOrder> all, const std::string& subject, Duration patience)
      : all(std::move(all)), place(*this->all, subject), latest(after(patience)) {}

  const std::shared_ptr<InOrder> all;  // has to go last
  InOrder::Place place;
  const Deadline latest;
};

// A place among those who type into the same terminal. One that nobody reads takes keys all the
// same, and each of them has a place here. So behind one that hangs the others go on after a
// moment: the terminal has a queue of its own. Who is only slow isn't overtaken.
class Typed {
 public:
  // When the next one begins at the latest: never, until this one has begun.
  using Next = std::shared_ptr<Watched<Deadline>>;
  static constexpr Deadline kHasEnded = Deadline::min();

  // Takes the place behind the last, and is the last then.
  explicit Typed(Next& last) : before_(last), next_(std::make_shared<Watched<Deadline>>(kNever)) {
    last = next_;
  }
  ~Typed() { next_->set(kHasEnded); }
  Typed(const Typed&) = delete;
  Typed& operator=(const Typed&) = delete;

  void begin() {
    Deadline latest = before_ ? kNever : kHasEnded;
    while (Clock::now() < latest) {
      wait_any(before_->until([&](Deadline now) { return now != latest; }), at(latest));
      latest = before_->get();
    }
    before_.reset();
    next_->set(latest == kHasEnded ? after(kPatience) : latest);
  }

 private:
  static constexpr auto kPatience = std::chrono::seconds(1);

  Next before_;
  const Next next_;
};

// One running request and its one answer. The handler's task writes it, or the
// loop that ends does: whoever claims it first.
struct Request {
  RpcRequestFrame frame;
  std::atomic<bool> answered = false;

  explicit Request(RpcRequestFrame frame) : frame(std::move(frame)) {}

  void answer(LineOutput& output, const Reply& reply) {
    if (!answered.exchange(true)) output.put(response_line(frame.id, reply));
  }
};

const RpcError kEnding{RpcError::kFailed, "Daemon is shutting down"};
const RpcError kCancelled{RpcError::kFailed, "The request was cancelled"};
const RpcError kStuck{RpcError::kFailed,
                      "Nothing was changed: an earlier change of the same still goes on. Try again "
                      "when it has ended."};

class RequestLoop {
 public:
  RequestLoop(LineOutput& output, const Router& router, const EventBus& events,
              Watched<bool>& ending, Duration patience)
      : output_(output), router_(router), events_(events), ending_(ending), patience_(patience) {}

  void read_all(LineReader& input) {
    for (bool has_ended = false; !has_ended;) {
      // Who reads no answers gets to ask no more, or we would keep them all.
      if (wait_any(ending_.until(true), output_.has_room()).index() == 0) return;
      auto won = wait_any(ending_.until(true), tasks_.next(), input, output_.loss());
      if (won.index() == 0) return;
      if (won.index() == 1) {
        forget_answered();
        continue;
      }
      // What has come along with the line is answered along with it.
      std::optional<LineReader::Line> line = std::get<2>(std::move(won));
      for (int count = 1; line && !has_ended; ++count) {
        has_ended = !take(*line);
        line.reset();
        if (count < kMostAtOnce && !ending_.get()) line = input.try_take();
      }
      output_.put(std::exchange(answers_, ""));
    }
  }

  void let_requests_finish() {
    while (!tasks_.empty() && wait_any(ending_.until(true), tasks_.next()).index() != 0) {
    }
    for (const auto& request : running_) request->answer(output_, kEnding);
  }

  // False when some had to be left behind.
  bool stop_requests() {
    for (const auto& request : running_) request->answered = true;
    tasks_.cancel();
    const CancelShield shield;
    const bool stopped = within(kLastWords, [this] {
      while (!tasks_.empty()) wait_for(tasks_.next());
      try {
        output_.write("");  // returns when all is written
      } catch (const std::system_error&) {
        // Nobody is there to read it.
      }
    });
    if (!stopped) tasks_.abandon();
    return stopped;
  }

 private:
  // False at the end of the input.
  bool take(const LineReader::Line& line) {
    if (std::holds_alternative<LineReader::End>(line)) return false;
    if (const auto* text = std::get_if<std::string>(&line)) {
      take(*text);
    } else {
      refuse("", kFrameTooLong,
             "JSON-RPC request frame exceeds " + std::to_string(kMostRequestBytes) + " bytes");
    }
    return true;
  }

  void take(const std::string& line) {
    if (line.find_first_not_of(" \t\n\f\r") == std::string::npos) return;
    RpcRequestFrame frame;
    try {
      frame = parse_record<RpcRequestFrame>(line);
    } catch (const JsonError& error) {
      return refuse("", kUnreadableFrame,
                    std::string("Invalid JSON-RPC request frame: ") + error.what());
    }
    if (frame.jsonrpc != "2.0") {
      return refuse(frame.id, kUnsupportedVersion,
                    "Unsupported jsonrpc version '" + frame.jsonrpc + "'");
    }
    if (frame.method == "daemon_ping" || frame.method == "daemon_shutdown") {
      const Reply reply = router_.dispatch(frame.method, std::move(frame.params), events_);
      answers_ += response_line(frame.id, reply);
      return;
    }
    auto permit = (is_control_request(frame.method) ? control_places_ : places_).try_take();
    if (!permit) {
      return refuse(frame.id, kBusy, "Daemon RPC concurrency limit reached; retry later");
    }
    start(std::move(frame), *std::move(permit));
  }

  void refuse(std::string_view id, int code, std::string message) {
    answers_ += response_line(id, RpcError{code, std::move(message)});
  }

  void start(RpcRequestFrame frame, Permit permit) {
    const auto request = std::make_shared<Request>(std::move(frame));
    running_.push_back(request);
    std::unique_ptr<Queued> queued;
    std::unique_ptr<Typed> typed;
    if (const auto order = order_of(request->frame); order && order->is_typing) {
      typed = std::make_unique<Typed>(typed_[order->subject]);
    } else if (order) {
      queued = std::make_unique<Queued>(saves_, order->subject, patience_);
    }
    // Uses nothing of the loop itself, which a stuck handler outlives.
    tasks_.spawn([request, permit = std::move(permit), &router = router_, &events = events_,
                  &output = output_, &ending = ending_, queued = std::move(queued),
                  typed = std::move(typed)]() mutable {
      Reply reply = kEnding;
      try {
        const std::unique_ptr<Typed> typing = std::move(typed);
        if (typing) typing->begin();
        std::optional<std::variant<Queued::InOrder::Held, std::monostate>> turn;
        if (queued) turn.emplace(wait_any(queued->place, at(queued->latest)));
        const bool may_start = !turn || turn->index() == 0;
        reply = may_start ? router.dispatch(request->frame.method, std::move(request->frame.params),
                                            events)
                          : kStuck;
      } catch (const Cancelled&) {
        reply = kCancelled;  // by us, or because it waited for something that was
      }
      if (ending.get()) reply = kEnding;
      request->answer(output, reply);
    });
  }

  void forget_answered() {
    std::erase_if(running_, [](const auto& request) { return request->answered.load(); });
    std::erase_if(typed_, [](const auto& it) { return it.second->get() == Typed::kHasEnded; });
  }

  LineOutput& output_;
  const Router& router_;
  const EventBus& events_;
  Watched<bool>& ending_;
  const Duration patience_;
  Permits places_{kMostRequests};
  Permits control_places_{kMostControlRequests};
  const std::shared_ptr<Queued::InOrder> saves_ = std::make_shared<Queued::InOrder>();
  std::map<std::string, Typed::Next> typed_;  // the last of each terminal
  std::string answers_;                       // of our own, to be written together
  std::vector<std::shared_ptr<Request>> running_;
  TaskGroup<> tasks_;
};

}  // namespace

bool is_control_request(std::string_view method) {
  static constexpr std::array<std::string_view, 5> kByName = {
      "brask_worker_stop", "confirm_tool_execution", "report_marivex_control_result",
      "mark_marivex_control_surface_unready", "brask_spark_surface_report_result"};
  if (std::ranges::find(kByName, method) != kByName.end()) return true;
  for (;;) {
    const std::size_t end = method.find('_');
    const std::string_view word = method.substr(0, end);
    if (word == "interrupt" || word == "cancel") return true;
    if (end == std::string_view::npos) return false;
    method.remove_prefix(end + 1);
  }
}

bool serve_requests(LineReader& input, LineOutput& output, const Router& router,
                    const EventBus& events, Watched<bool>& ending, Duration patience) {
  RequestLoop loop(output, router, events, ending, patience);
  try {
    loop.read_all(input);
    loop.let_requests_finish();
  } catch (...) {
    loop.stop_requests();
    throw;
  }
  return loop.stop_requests();
}

}  // namespace brask
