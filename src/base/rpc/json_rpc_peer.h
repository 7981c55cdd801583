// JsonRpcPeer: another program that speaks JSON-RPC 2.0 with us, one message a line, where both
// sides may ask.
//
//   Child server({.program = "server", .pipe_input = true, .pipe_output = true});
//   JsonRpcPeer peer(std::move(server.output), std::move(server.input));
//   const Json tools = peer.request("tools/list");
#pragma once

#include <atomic>
#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/channel.h"
#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/rpc/json_rpc.h"

namespace brask {

// The connection is over, and with it every request that had no answer yet.
class JsonRpcEnded : public Failure {
 public:
  using Failure::Failure;
};

// What we do with the words of the other side. Each may be missing.
struct JsonRpcHandlers {
  using Params = std::optional<Json>;

  // Answers a request, in a task of its own that is cancelled when the connection ends. What it
  // throws is an answer too. Without it, we know no method.
  std::function<Json(const std::string& method, const Params& params)> answer = nullptr;

  // The next three are called for one line after the other, and nothing more is read until they
  // return. So they can't wait for an answer of the same peer. What they throw ends the
  // connection.
  std::function<void(const std::string& method, const Params& params)> notice = nullptr;
  // Sees every message before anything is done with it. It may change the message, or keep it to
  // itself by leaving null.
  std::function<void(Json& message)> look = nullptr;
  // Gets what is no JSON, such as words that a program prints by mistake; it needn't be UTF-8. Who
  // answers requests and has no place for such words refuses them as a request.
  std::function<void(std::string_view line)> stray = nullptr;

  // Gives an id to each request of ours. Otherwise they are counted from 1.
  std::function<Json()> next_id = nullptr;
};

// For any number of tasks. Lines go out whole and in the order they were given, whoever is
// cancelled meanwhile, and nobody ever waits for a program that doesn't read.
class JsonRpcPeer {
  struct Waiting;
  struct Unanswered;

 public:
  // A longer line ends the connection, or is refused by who would refuse what is no JSON. A program
  // that leaves that much unread ends it as well.
  static constexpr std::size_t kMostLineBytes = 64 * 1024 * 1024;
  // How many requests of the other side may run at once; the next ones are refused.
  static constexpr std::size_t kMostRequests = 128;

  // The reason of an end that is in good order.
  static constexpr std::string_view kClosed = "The other side closed the connection";

  using Params = JsonRpcHandlers::Params;

  JsonRpcPeer(Descriptor input, Descriptor output, JsonRpcHandlers handlers = {});
  // Cancels and joins the handlers. What wasn't written yet is lost.
  ~JsonRpcPeer();

  // The source of an answer: gives the result, or throws JsonRpcError or JsonRpcEnded. Dropping
  // it forgets the request; the other side isn't told. Used by one thread. It may outlive the
  // peer.
  class Request {
   public:
    Request(Request&&) = default;
    Request& operator=(Request&&) = delete;
    ~Request();

    std::optional<Json> try_take();
    Wake wake() const;
    // By which the other side knows the request.
    const Json& id() const;
    // Whether there is something to take. All that came before the answer has been handled by then.
    bool is_settled() const;

   private:
    friend class JsonRpcPeer;
    explicit Request(std::shared_ptr<Waiting> waiting) : waiting_(std::move(waiting)) {}
    std::shared_ptr<Waiting> waiting_;
  };

  // Asks, and returns at once. `first` gets the result before the next line is read, for what
  // has to be in place when that line comes; the rules of the handlers hold for it, but what it
  // throws, the request throws. It is never called once the request is dropped.
  [[nodiscard]] Request start(std::string_view method, Params params = {},
                              std::function<void(const Json& result)> first = nullptr);

  // Asks and waits for the answer.
  Json request(std::string_view method, Params params = {}) {
    return wait_for(start(method, std::move(params)));
  }

  // Neither waits. Nobody hears it when the connection is over.
  void notify(std::string_view method, Params params = {});
  void send(const Json& message);

  // Ends the other side's input once it has got all that was sent. Its answers still come.
  void close_output() { outbox_.close(); }

  // The source of the connection's end: gives the reason, and stays ready.
  auto ended() const {
    return ended_.until([](const std::string& reason) { return !reason.empty(); });
  }

 private:
  bool refuses_strays() const { return handlers_.answer && !handlers_.stray; }
  void refuse(std::string_view line, const std::string& why);
  bool put(const Json& message);
  void write_lines(const Descriptor& output);
  void read_until_end(const Descriptor& input);
  std::string read_lines(const Descriptor& input, TaskGroup<>& requests);
  void take_line(std::string_view line, TaskGroup<>& requests);
  void look_at(Json& message, TaskGroup<>& requests);
  void take(const Json& message, TaskGroup<>& requests);
  void answer(const Json& id, const std::string& method, const Params& params);
  void end(const std::string& reason);

  const JsonRpcHandlers handlers_;
  const std::shared_ptr<Unanswered> unanswered_;
  Channel<std::string> outbox_;
  std::atomic<std::size_t> unwritten_ = 0;  // bytes in the outbox
  Watched<std::string> stuck_;              // why nothing can be written any more
  Watched<std::string> ended_;
  Task<> writer_;
  Task<> reader_;
};

}  // namespace brask
