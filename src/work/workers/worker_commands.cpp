/*
 * Registers the worker commands on the router: each handler reads its request, checks the texts it
 * can't do without, calls Workers and answers in JSON. Starting and dispatching share one
 * function, as do steering and sending; they differ in what they demand and in how they answer
 * when there is no worker to tell.
 */
#include "base/text/trim.h"
#include "work/commands.h"
#include "work/workers/workers.h"

namespace brask {

namespace {

// Gives the text without the blanks around it. Blank text throws, so Workers isn't called with an
// empty id or message.
std::string needed(const std::string& text, const char* name) {
  if (is_blank(text)) throw Failure(std::string("Missing '") + name + "' parameter");
  return std::string(trim(text));
}

std::optional<WorkerSummaryView> send(Workers& workers, const WorkerSendRequest& request,
                                      const std::string& mode) {
  const std::string id = needed(request.worker_id, "workerId");
  return workers.send(id, needed(request.content, "content"), mode);
}

}  // namespace

constexpr Taking kTellsWorker = tells("worker", {"workerId", "worker_id"});

void add_worker_commands(Router& router, Workers& workers, IsForHere is_for_here) {
  // The handlers outlive this call, so they hold copies of this function, while Workers is held by
  // reference.
  const auto start = [&workers, is_for_here = std::move(is_for_here)](WorkerStartRequest request,
                                                                      bool begins_with_title) {
    // The request's fields() don't list this flag, so a caller can't set it; it is worked out anew
    // for each start.
    request.is_for_here = is_for_here(request);
    return to_json(workers.start(request, begins_with_title));
  };
  router.add("brask_worker_list", [&](Call& call) {
    return to_json(workers.list(call.read_leniently<WorkerListFilter>()));
  });
  router.add("brask_worker_start", [start](Call& call) {
    return start(call.read_or_default<WorkerStartRequest>(), true);
  });
  router.add("brask_worker_dispatch", [start](Call& call) {
    const auto request = call.read_or_default<WorkerStartRequest>();
    if (is_blank(request.title.value_or(""))) throw Failure("Worker title is required");
    return start(request, false);
  });
  router.add("brask_worker_steer", kTellsWorker, [&](Call& call) {
    // Answers false before the content is looked at, so even a blank message doesn't fail here.
    const auto request = call.read_or_default<WorkerSendRequest>();
    // An assistant's own session isn't steered from outside.
    if (trim(request.worker_id).starts_with("dlg_")) return Json(false);
    return Json(send(workers, request, "steer").has_value());
  });
  router.add("brask_worker_send", kTellsWorker, [&](Call& call) {
    const auto request = call.read_or_default<WorkerSendRequest>();
    // A missing or blank mode means "steer"; " queue " is passed on as "queue".
    const std::string_view mode = trim(request.mode ? std::string_view(*request.mode) : "");
    const auto worker = send(workers, request, mode.empty() ? "steer" : std::string(mode));
    // Steering answers false in this case, sending fails.
    if (!worker) {
      throw Failure("Worker not found or already terminal: " +
                    std::string(trim(request.worker_id)));
    }
    return to_json(*worker);
  });
  router.add("brask_worker_stop", urgent(), [&](Call& call) {
    const auto request = call.read_or_default<WorkerStopRequest>();
    const std::string reason(trim(request.reason ? std::string_view(*request.reason) : ""));
    return Json(workers.stop(needed(request.worker_id, "workerId"),
                             reason.empty() ? "Stopped by user" : reason));
  });
  router.add("brask_worker_read", [&](Call& call) {
    const auto request = call.read_or_default<WorkerReadRequest>();
    return to_json(workers.read(needed(request.worker_id, "workerId"), request.tail));
  });
}

}  // namespace brask
