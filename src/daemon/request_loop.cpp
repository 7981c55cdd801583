#include "daemon/request_loop.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <list>
#include <memory>
#include <optional>
#include <system_error>
#include <utility>
#include <variant>
#include <vector>

#include "base/async/permits.h"
#include "base/async/task.h"
#include "base/files/drive_answers.h"
#include "base/json/first_member.h"
#include "base/rpc/json_rpc.h"
#include "base/rpc/named_places.h"
#include "daemon/frames.h"

namespace brask {

namespace {

// Lines that are taken before anything else is looked at again.
constexpr int kMostAtOnce = 256;
// How long a handler may go on after it was cancelled.
constexpr auto kLastWords = std::chrono::seconds(5);

// So many may wait for a drive that hangs, each with a place for as long as that lasts. Then others
// ask first whether there's an answer.
constexpr std::size_t kMostInVain = kMostRequests / 4;

// One running request and its one answer. The handler's task writes it, or the
// loop that ends does: whoever claims it first.
struct Request {
  RpcRequestFrame frame;
  const Taking::Place place;
  std::atomic<bool> answered = false;

  Request(RpcRequestFrame frame, Taking::Place place) : frame(std::move(frame)), place(place) {}

  bool is_for_worker() const { return place == Taking::Place::for_worker; }

  void answer(LineOutput& output, const Reply& reply) {
    if (!answered.exchange(true)) output.put(response_line(frame.id, reply));
  }
};

const RpcError kEnding{RpcError::kFailed, "Daemon is shutting down"};
const RpcError kTooMany{kBusy, "Daemon RPC concurrency limit reached; retry later"};
const RpcError kCancelled{RpcError::kFailed, "The request was cancelled"};

// What Sparks have asked and has no place yet. They take turns, so who asks a lot waits longer.
class SparkLine {
 public:
  explicit SparkLine(SparkPlaces places) : most_(places), places_(places.all) {}

  struct Next {
    std::shared_ptr<Request> request;
    std::vector<Permit> permits;
  };

  // False when too many wait.
  bool add(std::shared_ptr<Request> request) {
    if (size_ == kMostWaiting) return false;
    const std::string spark =
        first_text(request_in(request->frame.params), {"sparkId", "spark_id", "appId", "app_id"})
            .value_or("");
    const auto found = std::ranges::find(sparks_, spark, &Spark::id);
    Spark& asking = found == sparks_.end() ? sparks_.emplace_back(spark, most_.each) : *found;
    (request->is_for_worker() ? asking.for_worker : asking.waiting).push_back(std::move(request));
    ++size_;
    return true;
  }

  // The next that may run, if there is a place for it among all.
  std::optional<Next> next(Permits& all) {
    for (auto spark = sparks_.begin(); spark != sparks_.end(); ++spark) {
      // None may overtake another that its page has sent before.
      auto turn = spark->for_worker.empty() ? std::nullopt : spark->worker.try_take();
      auto& waiting = turn ? spark->for_worker : spark->waiting;
      if (waiting.empty()) continue;
      auto own = spark->places.try_take();
      if (!own) continue;
      auto common = places_.try_take();
      auto usual = common ? all.try_take() : std::nullopt;
      if (!usual) return std::nullopt;
      Next next{std::move(waiting.front()), {}};
      if (turn) next.permits.push_back(*std::move(turn));
      next.permits.push_back(*std::move(own));
      next.permits.push_back(*std::move(common));
      next.permits.push_back(*std::move(usual));
      waiting.pop_front();
      --size_;
      sparks_.splice(sparks_.end(), sparks_, spark);
      return next;
    }
    return std::nullopt;
  }

  void drop() {
    for (Spark& spark : sparks_) {
      spark.waiting.clear();
      spark.for_worker.clear();
    }
    size_ = 0;
  }

 private:
  struct Spark {
    Spark(std::string id, int places) : id(std::move(id)), places(places) {}
    std::string id;
    std::deque<std::shared_ptr<Request>> waiting, for_worker;
    Permits places, worker{1};
  };
  const SparkPlaces most_;
  std::list<Spark> sparks_;  // whose turn it is comes first
  std::size_t size_ = 0;
  Permits places_;
};

class RequestLoop {
 public:
  RequestLoop(LineOutput& output, const Router& router, const EventBus& events,
              Watched<bool>& ending, std::function<void()> write_events)
      : output_(output),
        router_(router),
        events_(events),
        ending_(ending),
        write_events_(std::move(write_events)) {}

  void read_all(LineReader& input) {
    for (bool has_ended = false; !has_ended;) {
      // Who reads no answers gets to ask no more, or we would keep them all.
      if (wait_any(ending_.until(true), output_.has_room()).index() == 0) return;
      auto won = wait_any(ending_.until(true), tasks_.next(), input, output_.loss());
      if (won.index() == 0) return;
      if (won.index() == 1) {
        forget_answered();
        start_waiting();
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

  void let_requests_finish(Duration limit) {
    const Deadline latest = after(limit);
    for_sparks_.drop();
    while (!tasks_.empty() &&
           wait_any(ending_.until(true), at(latest), tasks_.next()).index() == 2) {
      start_waiting();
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
      // Whoever waits for an answer has to get one.
      const std::string& beginning = std::get<LineReader::TooLong>(line).beginning;
      const Json id = id_before(beginning, beginning.find("\"params\""));
      refuse(id.text().value_or(""), kFrameTooLong,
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
    const Taking::Place place = router_.taking_of(frame.method, frame.params).place;
    if (place == Taking::Place::immediate) {
      const Reply reply = router_.dispatch(frame.method, std::move(frame.params), events_);
      answers_ += response_line(frame.id, reply);
      return;
    }
    const auto request = std::make_shared<Request>(std::move(frame), place);
    const bool is_quick = place == Taking::Place::quick_for_spark;
    if (is_quick || place == Taking::Place::for_spark || request->is_for_worker()) {
      if (!(is_quick ? quick_for_sparks_ : for_sparks_).add(request))
        return refuse_busy(request->frame.id);
      running_.push_back(request);
      return start_waiting();
    }
    std::vector<Permit> permits;
    const auto try_take = [&](Permits& places) {
      if (auto permit = places.try_take()) permits.push_back(*std::move(permit));
      return !permits.empty();
    };
    const bool is_urgent = place == Taking::Place::urgent;
    if (!(is_urgent && try_take(urgent_places_)) && !try_take(places_)) {
      return refuse_busy(request->frame.id);
    }
    running_.push_back(request);
    start(request, std::move(permits));
  }

  void start_waiting() {
    for (SparkLine* line : {&quick_for_sparks_, &for_sparks_}) {
      while (auto next = line->next(places_)) start(next->request, std::move(next->permits));
    }
  }

  void refuse_busy(std::string_view id) { refuse(id, kTooMany.code, kTooMany.message); }

  void refuse(std::string_view id, int code, std::string message) {
    answers_ += response_line(id, RpcError{code, std::move(message)});
  }

  void start(const std::shared_ptr<Request>& request, std::vector<Permit> permits) {
    Router::Turn turn = router_.line_up(request->frame.method, request->frame.params);
    // Uses nothing of the loop itself, which a stuck handler outlives.
    auto run = [request, permits = std::move(permits), &router = router_, &events = events_,
                &output = output_, &ending = ending_, turn = std::move(turn),
                is_one_of_many = running_.size() > kMostInVain,
                write_events = request->is_for_worker() ? write_events_ : nullptr]() mutable {
      Reply reply = kEnding;
      try {
        RpcRequestFrame& frame = request->frame;
        if (is_one_of_many) require_answers(named_places(frame.params));
        reply = router.dispatch(frame.method, std::move(frame.params), events, std::move(turn));
        if (write_events) write_events();
      } catch (const Cancelled&) {
        reply = kCancelled;  // by us, or because it waited for something that was
      } catch (const std::exception& failure) {
        reply = RpcError{RpcError::kFailed, failure.what()};
      }
      if (ending.get()) reply = kEnding;
      permits.clear();  // whoever has the answer may ask again at once
      request->answer(output, reply);
    };
    try {
      tasks_.spawn(std::move(run));
    } catch (const std::system_error&) {  // there are too many threads on this machine
      request->answer(output_, kTooMany);
    }
  }

  void forget_answered() {
    std::erase_if(running_, [](const auto& request) { return request->answered.load(); });
  }

  LineOutput& output_;
  const Router& router_;
  const EventBus& events_;
  Watched<bool>& ending_;
  const std::function<void()> write_events_;
  Permits places_{kMostRequests};
  Permits urgent_places_{kMostUrgentRequests};
  SparkLine for_sparks_{kForSparks};
  SparkLine quick_for_sparks_{kQuickForSparks};
  std::string answers_;                            // of our own, to be written together
  std::vector<std::shared_ptr<Request>> running_;  // or waiting
  TaskGroup<> tasks_;
};

}  // namespace

bool serve_requests(LineReader& input, LineOutput& output, const Router& router,
                    const EventBus& events, Watched<bool>& ending, const ServeOptions& options) {
  RequestLoop loop(output, router, events, ending, options.write_events);
  try {
    loop.read_all(input);
    if (options.ended && !ending.get()) options.ended();
    loop.let_requests_finish(options.last_requests);
  } catch (...) {
    loop.stop_requests();
    throw;
  }
  return loop.stop_requests();
}

}  // namespace brask
