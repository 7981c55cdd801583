/*
 * Keeps a list of deeds for each device and undoes what it still can when the device is removed.
 * note writes to the file, or to memory when that fails; take_back empties both and sends the
 * router a request for each deed that can be undone.
 */
#include "relay/device_deeds.h"

#include <algorithm>
#include <utility>

#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"

template struct brask::RecordCode<std::map<std::string, std::vector<brask::DeviceDeeds::Deed>>>;

namespace brask {

void DeviceDeeds::note(const std::string& device, Deed deed) {
  constexpr std::size_t kMost = 256;
  const bool is_saved = attempt<Failure>("relay", "", [&] {
    file_.change([&](Deeds& all) {
      std::vector<Deed>& its = all[device];
      its.push_back(deed);
      // The 257th deed pushes out the oldest, so 256 stay.
      if (its.size() > kMost) its.erase(its.begin());
    });
  });
  if (!is_saved) (*unsaved_.lock())[device].push_back(std::move(deed));
}

void DeviceDeeds::take_back(const std::string& device, const Router& router,
                            const EventBus& events) {
  // Taken out first, so these are handled even when the file can't be changed.
  std::vector<Deed> deeds = std::exchange((*unsaved_.lock())[device], {});
  attempt<Failure>("relay", "", [&] {
    file_.change([&](Deeds& all) {
      if (const auto its = all.extract(device)) {
        deeds.insert(deeds.end(), its.mapped().begin(), its.mapped().end());
      }
    });
  });
  // Only a turn still listed as unread is cancelled. A reply without Json counts as not waiting,
  // and the turn is left alone.
  const auto waits = [&](const Deed& deed) {
    const Reply reply = router.dispatch("brask_turn_queue_list",
                                        {{"sessionId", deed.session}, {"unread", true}}, events);
    const auto* const waiting = std::get_if<Json>(&reply);
    return waiting && std::ranges::any_of(elements(*waiting), [&](const Json& it) {
             return it["id"].text() == deed.turn;
           });
  };
  for (const Deed& it : deeds) {
    if (!it.allowed.empty()) {
      router.dispatch("revoke_session_permission",
                      {{"sessionId", it.session}, {"toolName", it.allowed}}, events);
    } else if (waits(it)) {
      router.dispatch("cancel_dialog_turn", {{"sessionId", it.session}, {"dialogTurnId", it.turn}},
                      events);
    }
  }
}

}  // namespace brask
