// OtherDaemons: those of the user's other windows, which work with the same data. What belongs to
// one of them is asked of it, and what happens to the data all windows hear.
//
//   others.share(router, "cancel_job", [&](const Call& call) { return jobs.runs(id_of(call)); });
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/descriptor.h"
#include "base/async/fair_guarded.h"
#include "base/async/task.h"
#include "base/files/living_processes.h"
#include "base/rpc/json_rpc_peer.h"
#include "base/rpc/router.h"

namespace brask {

// Each daemon has a file in a directory that they share, and listens for the same user only. One
// that is gone is nobody's business: what it had to do is undone, or another has it by now. For any
// number of tasks.
class OtherDaemons {
 public:
  // Those of our `events` that concern all come to the others' `events` as well. Touches nothing
  // yet.
  OtherDaemons(std::filesystem::path directory, const EventBus& events,
               std::function<bool(const HostEvent&)> concerns_all);
  ~OtherDaemons() { close(); }

  // A command that only one daemon can carry out: the one where `is_here` holds, which must be
  // quick. It is asked, whichever has got the command. If there is none, the command runs where it
  // came. To be called before the start.
  using IsHere = std::function<bool(const Call&)>;
  void share(Router& router, const std::string& command, IsHere is_here);
  // The same for a command whose service asks the others by itself, when it has to.
  void answer_others(const Router& router, const std::string& command, IsHere is_here);

  // Something that a daemon tells may hold only as long as it lives: these events are to follow
  // when it's gone, unless it has told the first of them itself. To be called before the start.
  using WhenGone = std::function<std::vector<HostEvent>(const HostEvent& told)>;
  void expect_end(WhenGone when_gone) { when_gone_ = std::move(when_gone); }

  // A list of which every daemon has a part, when `is_for_all` holds: whoever is asked for it gives
  // all. The command is shared already, or answers others.
  void gather(Router& router, const std::string& command, IsHere is_for_all);

  // Some events concern no window of the others, but who listens to heard() there: these get them
  // in their order with all that the others' windows hear. To be called before the start.
  void also_tell(std::function<bool(const HostEvent&)> is_told) { is_told_ = std::move(is_told); }

  // From here on others find this daemon. Throws std::system_error.
  void start();
  // Nobody finds it any more. The others still hear of what happens here, until close().
  void hide();
  void close();

  // Has whoever can carry out a shared command do so: nothing when nobody can. Throws Failure with
  // what it fails with there, or when that daemon ends meanwhile.
  std::optional<Json> ask(const std::string& command, const Json& params);

  // Whether there is one that doesn't answer, as on another machine with the same home, or one that
  // was stopped.
  bool has_strangers();

  // Whether an event of ours comes to the others' events as well.
  bool reaches_all(const HostEvent& event) const { return concerns_all_(event); }
  // Tells the windows of the others of an event that those of this daemon have no need of.
  void show(const HostEvent& event) { tell("event", event); }
  // Tells the others of an event that concerns no window of theirs: only who listens to heard()
  // there gets it.
  void tell(const HostEvent& event) { tell("told", event); }
  // All that the others tell, and what follows when one is gone.
  const EventBus& heard() const { return heard_; }

 private:
  // What we have told that holds as long as we live, by the first event that would follow: for who
  // finds us later.
  using Holding = std::map<std::string, HostEvent>;
  // Who is in the directory that all daemons share.
  struct Neighbourhood {
    std::unique_ptr<LivingProcesses> living;  // null when nobody is to find us
    std::map<std::string, std::shared_ptr<JsonRpcPeer>> others;
    bool has_strangers = false;
    Holding holding;
  };

  // Calls `use` with one after the other that can carry the command out, as long as it is true.
  using UseDaemon = std::function<bool(JsonRpcPeer& daemon, const Json& request)>;
  void find_able(const std::string& command, const Json& params, const UseDaemon& use);

  std::shared_ptr<JsonRpcPeer> reach(const std::string& name) const;
  // Who is found later than the result hears of what `note` adds.
  using Note = std::function<void(Holding&)>;
  std::vector<std::shared_ptr<JsonRpcPeer>> neighbours(const Note& note = [](Holding&) {});
  void listen(const Descriptor& socket);
  void serve(Descriptor accepted);
  Json answer(const std::string& method, const Json& params);
  void tell(
      std::string_view how, const HostEvent& event, const Note& note = [](Holding&) {});
  void pass_on(EventBus::Receiver events);

  const std::filesystem::path directory_;
  const EventBus events_;
  const std::function<bool(const HostEvent&)> concerns_all_;
  const Router* router_ = nullptr;  // which has the shared commands
  std::map<std::string, IsHere, std::less<>> shared_;
  WhenGone when_gone_ = [](const HostEvent&) { return std::vector<HostEvent>(); };
  std::function<bool(const HostEvent&)> is_told_ = [](const HostEvent&) { return false; };
  const EventBus heard_{4096};
  FairGuarded<Neighbourhood> neighbourhood_;
  Task<> listening_;
  Task<> passing_on_;
};

}  // namespace brask
