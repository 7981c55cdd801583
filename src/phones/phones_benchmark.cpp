/*
 * Measures how long a piece of text takes from the hub to all of 1 or 20 phones, and calls
 * answer_phone on its own. For the first, each phone has a real PhoneSession in a task of its own,
 * which writes to one end of a socket pair while the benchmark waits at the other. The second has
 * no session, so neither a line nor a cipher is in its time.
 */
#include <benchmark/benchmark.h>
#include <sys/socket.h>

#include "base/files/temporary_directory.h"
#include "phones/phone_methods.h"
#include "phones/phone_session.h"

namespace brask {
namespace {

// A phone at the other end of a socket.
struct Phone : PhoneLine {
  static std::pair<WebSocket, WebSocket> connect() {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) std::abort();
    const auto end = [&](int number, WebSocket::Side side) {
      return WebSocket(std::make_unique<SocketStream>(Descriptor(ends[number])), side, "", {});
    };
    return {end(0, WebSocket::Side::server), end(1, WebSocket::Side::client)};
  }

  Phone(PhoneHost& host, const std::string& id)
      : client(std::make_shared<ActiveClient>(
            id, ClientTransportKind::lan, SessionCipher(new_device_secret(), random_b64u(32)))) {
    // Has to come before the session: admit gives an untrusted phone a reason to close, and serve
    // would return with it.
    host.store.trust(id, id, "", 1);
    *client->subscription.lock() = MobileSessionSubscribeParams{};
    // The subscription set above names neither a chat nor an assistant, so `wants` lets through
    // text that belongs to no assistant. Without one it would drop each piece, and the benchmark
    // would wait for ever.
    session.emplace(host, client);
    task = spawn([this] { session->serve(*this, ending); });
  }

  // This phone never speaks, so the session has only events to deal with.
  std::optional<Received> try_take() override { return std::nullopt; }
  Wake wake() override { return {}; }
  void put(const ProtocolFrame& frame) override { sockets.first.put(write_record(frame)); }
  WebSocket::Sent sent() const override { return sockets.first.sent(); }

  std::pair<WebSocket, WebSocket> sockets = connect();
  const std::shared_ptr<ActiveClient> client;
  std::optional<PhoneSession> session;
  Watched<bool> ending;
  // Declared last and so destroyed first, while the session, `ending` and the sockets that it uses
  // are still there.
  Task<> task;
};

// Until the last of them has a piece of text.
void BM_TellPhones(benchmark::State& state) {
  const TemporaryDirectory files;
  const Router router;
  PhoneHost host(files.path(), "1.0", router, EventBus(32));
  host.hub.begin_epoch();
  std::vector<std::unique_ptr<Phone>> phones;
  for (int i = 0; i < state.range(0); ++i) {
    phones.push_back(std::make_unique<Phone>(host, std::to_string(i)));
  }
  const Json text = {{"delta", "A few words more"}, {"sessionId", "s"}, {"turnId", "t"}};
  for (auto _ : state) {
    host.hub.publish(MobileEventKind::chat_delta, text);
    for (const auto& phone : phones) wait_for(phone->sockets.second.incoming());
  }
}
// Real time, since the sessions work in their own tasks while this thread waits: its processor
// time would leave that out.
BENCHMARK(BM_TellPhones)->Arg(1)->Arg(20)->Unit(benchmark::kMicrosecond)->UseRealTime();

void BM_ReadHistory(benchmark::State& state) {
  const TemporaryDirectory files;
  JsonArray turns;
  for (int i = 0; i < 5000; ++i) {
    const Json round = {{"textItems", JsonArray{{{"content", std::string(2000, 'x')}}}}};
    turns.push_back({{"turnId", std::to_string(i)},
                     {"userMessage", {{"content", "What is that?"}}},
                     {"modelRounds", JsonArray{round}}});
  }
  Router router;
  router.add("load_session_turns", [&](Call&) -> Json { return turns; });
  PhoneHost host(files.path(), "1.0", router, EventBus(32));
  ActiveClient client("a", ClientTransportKind::lan,
                      SessionCipher(new_device_secret(), random_b64u(32)));
  const Json request = {{"jsonrpc", "2.0"},
                        {"id", 1},
                        {"method", "mobile.session.history"},
                        {"params", JsonArray{"", "s"}}};
  for (auto _ : state) {
    benchmark::DoNotOptimize(answer_phone(host, client, request));
  }
}
BENCHMARK(BM_ReadHistory)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
