#include <memory>

#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/json/required_text.h"
#include "base/time/rfc3339.h"
#include "desktop/commands.h"
#include "desktop/updates/app_updates.h"

namespace brask {

void add_app_update_commands(Router& router, AppUpdates& updates) {
  router.add("app_update_get_status", [&](Call&) { return updates.status(); });
  router.add("app_update_check", [&](Call&) { return updates.check(); });
  router.add("app_update_download", [&](Call& call) {
    if (call.value("action").text() != "cancel") {
      return updates.start_download(first_text(call.params(), {"releaseTag", "release_tag"}),
                                    call.events());
    }
    const auto task = call.value("taskId").text();
    if (!task) throw Failure("Missing taskId");
    return updates.cancel_download(std::string(*task));
  });
  router.add("app_update_apply_and_restart", [&](Call& call) {
    updates.apply(call.events());
    return Json();
  });
  router.add("app_update_discard_staged", [&](Call&) { return updates.discard(); });
}

void add_frontend_update_commands(Router& router) {
  using Known = Guarded<BoundedLruMap<std::string, Json>>;
  const auto known = std::make_shared<Known>(BoundedLruMap<std::string, Json>(64));
  const auto id_of = [](const Call& call) {
    return required_text(call.params(), {"transactionId", "transaction_id"});
  };
  const auto state = [](const std::string& id, std::string_view status, const Json& error = {}) {
    return Json{{"transactionId", id},
                {"status", status},
                {"confirmed", status == "confirmed"},
                {"rolledBack", status == "failed" || status == "rolled_back"},
                {"error", error},
                {"updatedAt", rfc3339_now()}};
  };
  struct Step {
    const char* command;
    const char* status;
    const char* event;
  };
  for (const auto& [command, status, event] :
       {Step{"frontend_update_candidate_ready", "ready", "frontend-update://ready"},
        Step{"frontend_update_candidate_failed", "failed", "frontend-update://failed"},
        Step{"confirm_frontend_update", "confirmed", "frontend-update://confirmed"},
        Step{"rollback_frontend_update", "rolled_back", "frontend-update://rolled-back"}}) {
    router.add(command, [=, status = std::string_view(status)](Call& call) {
      const std::string id = id_of(call);
      Json error;
      if (status == "failed") {
        error =
            first_text(call.params(), {"message", "error"}).value_or("Frontend candidate failed");
      }
      const Json now = state(id, status, error);
      known->lock()->put(id, now);
      call.events().emit(event, now);
      return now;
    });
  }
  router.add("get_frontend_update_status", [=](Call& call) {
    const std::string id = id_of(call);
    const auto all = known->lock();
    const Json* const found = all->find(id);
    return found ? *found : state(id, "unknown");
  });
}

}  // namespace brask
