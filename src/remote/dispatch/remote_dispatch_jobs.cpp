/*
 * Sends jobs to other machines and keeps a record here of how they are doing. submit() agrees on a
 * protocol version, has prepare() make a claimed worktree here and a workspace there, sends the
 * job, and stores it once the receipt matches. Until then a prepared record lets the same request
 * go on without preparing twice. forward() passes later requests on and takes over the state from
 * certain replies; a final state releases the worktree. give_up() does the same for a job that has
 * only a prepared record.
 */
#include "remote/dispatch/remote_dispatch_jobs.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/text/trim.h"
#include "remote/dispatch/baseline.h"
#include "remote/dispatch/dispatch_rules.h"

namespace brask {

namespace {

// In bytes: 32 * 1024 = 32768.
constexpr std::size_t kLongestText = 32 << 10;

// Made from the job's id alone, so that release() can name the claim that prepare() took, even in
// a later process.
std::string claim_of(const std::string& job_id) { return "dispatch:" + job_id; }

// Asks the machine anew at each submission, since its program may have been replaced since the
// last one.
std::uint64_t negotiate(const DispatchHost& host, const std::string& approval_policy) {
  const Json answer = host.call("probe", JsonObject(), kDispatchCallTime);
  or_say("Incompatible dispatch target; update the target CLI",
         [&] { validate_dispatch_protocol(answer, approval_policy); });
  // Relies on the validation above having refused an answer without a proper version.
  return *answer["protocolVersion"].natural();
}

// The workspace path is the one on the target, from the job; the request only knows the project
// here. Optional values that aren't set are left out rather than sent as null.
Json submission(const DispatchSubmitRequest& request, const DispatchJob& job,
                std::uint64_t protocol_version) {
  Json params = {{"protocolVersion", protocol_version},      {"jobId", request.job_id},
                 {"sessionId", request.session_id},          {"workspacePath", job.workspace_path},
                 {"agentType", request.agent_type},          {"prompt", request.prompt},
                 {"approvalPolicy", request.approval_policy}};
  const auto add = [&](const char* name, const std::optional<std::string>& value) {
    if (value) params.set(name, *value);
  };
  add("model", request.model);
  add("reasoningPreset", request.reasoning_preset);
  add("title", request.title);
  if (!request.attachments.empty()) params.set("attachments", request.attachments);
  return params;
}

void check_message(const Json& params, bool for_device) {
  constexpr std::size_t kLongestId = 128;
  const auto id = params["messageId"].text();
  // The id is what makes a retry recognizable, so a message without one is refused before it is
  // sent.
  if (!id || is_blank(*id) || id->size() > kLongestId) {
    throw Failure("Supply a stable messageId for remote dispatch append and reuse it on retries");
  }
  const Json& attachments = params["attachments"];
  // Null or missing attachments mean none. Anything else that is no array is refused.
  if (!attachments.is_null() && !attachments.array()) {
    throw Failure("Invalid dispatch attachments");
  }
  const JsonArray images = attachments.array() ? *attachments.array() : JsonArray();
  validate_dispatch_images(images, for_device);
  const auto content = params["content"].text();
  if (!content) throw Failure("Provide dispatch message content");
  // Both texts share one limit: 20000 bytes of content and 13000 to display make 33000, which is
  // more than 32768 and is refused.
  const std::size_t size = content->size() + params["displayContent"].text().value_or("").size();
  // Blank content will do when there is an image, but it has to be there as text.
  if ((images.empty() && is_blank(*content)) || size > kLongestText) {
    throw Failure("Append requires text or an attachment, with at most 32 KiB of text");
  }
}

// What is sent may have arrived although nobody has confirmed it, so the same has the same id.
Json append(const DispatchHost& host, const Json& params) {
  check_message(params, host.target.is_device());
  Json reply = or_say("Append not confirmed; retry with the same messageId",
                      [&] { return host.call("append", params, kDispatchCallTime); });
  // A receipt for another id proves nothing about this message, so it counts as unconfirmed.
  if (reply["messageId"] != params["messageId"] || !reply["accepted"].boolean()) {
    throw Failure(
        "Dispatch target returned a mismatched append receipt; verify the target and retry with "
        "the same messageId");
  }
  return reply;
}

// Takes a copy of the parameters, since the version that the machine reports now replaces whatever
// the caller has put in.
Json continue_job(const DispatchHost& host, Json params) {
  const Json answer = host.call("probe", JsonObject(), kDispatchCallTime);
  validate_dispatch_protocol(answer, params["approvalPolicy"].text());
  params.set("protocolVersion", answer["protocolVersion"]);
  return host.call("continue", params, kDispatchCallTime);
}

}  // namespace

void announce_job(const EventBus& events, const std::string& job_id, const std::string& state) {
  events.emit("dispatch://job-updated", {{"jobId", job_id}, {"state", state}});
}

// `verify` matters for devices only. A submission asks for it; requests about a job that is
// already there don't.
DispatchHost RemoteDispatchJobs::find_host(const DispatchTarget& target, bool verify) const {
  if (const auto* ssh = target.as<SshDispatch>()) return find_ssh_host(ssh_, ssh->connection_id);
  if (const auto* device = target.as<DeviceDispatch>()) {
    return find_device_host(relay_, device->device_id, verify);
  }
  throw Failure("Select an SSH or account-device dispatch target");
}

// What can be checked here is checked before a host is looked for, so a bad request leaves nothing
// behind on either machine.
Json RemoteDispatchJobs::submit(const DispatchSubmitRequest& request) {
  check_dispatch_id(request.job_id, "jobId");
  check_dispatch_id(request.session_id, "sessionId");
  if (is_blank(request.prompt) || request.prompt.size() > kLongestText ||
      is_blank(request.agent_type)) {
    throw Failure("Provide an agent and a nonempty dispatch prompt of at most 32 KiB");
  }
  validate_dispatch_images(request.attachments, request.target.is_device());
  const DispatchHost host = find_host(request.target, true);
  // Comes before the preparation, which needs the version for the workspace there, and which would
  // be wasted on a machine that can't take the job.
  const std::uint64_t protocol_version = negotiate(host, request.approval_policy);
  DispatchJob job = prepare(request, host, protocol_version);

  const Json receipt =
      or_say("No confirmed target receipt; retry with the same jobId and sessionId", [&] {
        return host.call("submit", submission(request, job, protocol_version), kDispatchCallTime);
      });
  // Both ids have to come back unchanged, or the reply may be about another job. On a mismatch
  // nothing is stored and the prepared record stays for a retry.
  if (receipt["accepted"] != true || receipt["jobId"] != request.job_id ||
      receipt["sessionId"] != request.session_id) {
    throw Failure(
        "Dispatch target did not acknowledge the requested jobId and sessionId; verify the target "
        "and retry with the same IDs");
  }
  const auto state = receipt["state"].text();
  if (!state) throw Failure("Dispatch receipt is missing target state");
  job.last_state = *state;
  or_say("Target accepted the job but the observer could not be saved; retry with the same IDs",
         [&] {
           // What is stored of it may be newer by now than what was read before.
           const auto known = jobs_.find(job.job_id);
           // A job already stored with a fingerprint only gets its new state; putting the older
           // copy back would undo other changes. One without a fingerprint is replaced by the full
           // record.
           if (known && known->submit_fingerprint) {
             jobs_.set_state(job.job_id, job.last_state);
           } else {
             jobs_.put(job);
           }
         });
  announce_job(events_, job.job_id, job.last_state);
  // Last, because the job is stored by now. Had storing failed, the prepared record would still be
  // there, and a retry would find its workspace again.
  jobs_.forget_prepared(job.job_id);
  return receipt;
}

// Goes through three cases in order: a job that was submitted before, one that was only prepared,
// and a new one. The first two give back the stored record, so a retry makes no second worktree or
// workspace.
DispatchJob RemoteDispatchJobs::prepare(const DispatchSubmitRequest& request,
                                        const DispatchHost& host, std::uint64_t protocol_version) {
  const std::string fingerprint = submit_fingerprint(request);
  // The fingerprint tells a retry from another request that happens to use the same id. The latter
  // is refused, since one id can't stand for two jobs.
  if (auto known = jobs_.find(request.job_id); known && known->submit_fingerprint) {
    if (*known->submit_fingerprint == fingerprint) return *std::move(known);
    throw Failure("Dispatch jobId conflicts with the original submission");
  }
  if (auto prepared = jobs_.prepared(request.job_id)) {
    DispatchJob& job = prepared->record;
    // Machine and session are compared besides the fingerprint, because the workspace in the
    // record exists on that one machine only.
    if (prepared->intent_hash == fingerprint && is_same_machine(job.target, request.target) &&
        job.job_id == request.job_id && job.session_id == request.session_id) {
      return std::move(job);
    }
    throw Failure("Dispatch jobId is already bound to another preparation");
  }
  const std::string project = request.source_workspace_path.value_or("");
  if (is_blank(project)) {
    throw Failure("Select a local Git workspace for the dispatch baseline");
  }
  const DispatchWorktree worktree =
      or_say("Could not prepare the controller's managed dispatch worktree", [&] {
        // Request id, claim and task name all follow from the job's id, so they are the same at
        // each try. The task name takes 16 hex digits of the hash, which are 64 bits, and so has a
        // fixed length whatever the id looks like.
        return worktrees_.create(
            {.request_id = request.job_id,
             .project = project,
             .base_ref = request.base_ref,
             .claim = claim_of(request.job_id),
             .task = "dispatch-" + to_hex(sha256(request.job_id)).substr(0, 16),
             .copy_local_changes = request.include_uncommitted},
            events_);
      });
  // From here on the worktree is claimed, so each way out by an exception has to release it.
  try {
    const DispatchBaseline baseline = make_baseline(worktree, request.include_uncommitted);
    DispatchJob job = DispatchJob::of(request);
    job.submit_fingerprint = fingerprint;
    job.workspace_path = provision_workspace(host, baseline, request.job_id, protocol_version);
    // Only now is the path there known, so the target is completed with it after the workspace has
    // been provided.
    job.target = host.with_workspace(job.workspace_path);
    job.baseline_worktree_id = worktree.id;
    job.baseline_worktree_path = worktree.path;
    job.baseline_project_workspace_path = worktree.project;
    job.base_commit = baseline.commit;
    job.branch = worktree.branch;
    job.remote_url = baseline.remote_url;
    job.last_state = "prepared";
    // Saved as the last step, so a prepared record stands for a job whose workspace is there
    // already. If saving fails, the claim is released as well.
    jobs_.save_prepared({fingerprint, job});
    return job;
  } catch (const std::exception&) {
    or_say("Dispatch preparation failed and the worktree claim could not be released",
           [&] { worktrees_.release(worktree.project, worktree.id, claim_of(request.job_id)); });
    // Passes on the failure of the preparation itself, not that of the cleaning up.
    throw;
  }
}

Json RemoteDispatchJobs::forward(const DispatchJob& job, const std::string& method,
                                 const Json& params) {
  // Refused here, before the machine is even looked for.
  if (method == "sync_result") {
    throw Failure(
        "Remote result sync is not supported by this daemon; inspect the result on the target");
  }
  const DispatchHost host = find_host(job.target, false);
  // These two need checks of their own; other methods are passed on as they are.
  Json reply = method == "append"     ? append(host, params)
               : method == "continue" ? continue_job(host, params)
                                      : host.call(method, params, kDispatchCallTime);
  take_state(job, method, reply);
  return reply;
}

// "status" and "continue" tell the state themselves, while "cancel" counts only when the reply
// confirms it. After other methods, such as "append", the stored state stays as it was.
void RemoteDispatchJobs::take_state(const DispatchJob& job, const std::string& method,
                                    const Json& reply) {
  std::string state;
  if (method == "status" || method == "continue") state = reply["state"].text().value_or("");
  if (method == "cancel" && reply["cancelled"] == true) state = "cancelled";
  // Stores first and releases afterwards, and only if the store took the state. A worktree must
  // not be freed for a job that the store still holds to be running.
  if (!state.empty() && jobs_.set_state(job.job_id, state) && is_final_state(state)) release(job);
}

Json RemoteDispatchJobs::give_up(const std::string& job_id, const Json& params) {
  const auto prepared = jobs_.prepared(job_id);
  // Without a prepared record there is no target to ask, so nothing was cancelled.
  if (!prepared) return {{"cancelled", false}};
  const DispatchJob& job = prepared->record;
  // If the call throws, record and claim both stay, and giving up can be tried again.
  Json reply = find_host(job.target, false).call("cancel", params, kDispatchCallTime);
  jobs_.forget_prepared(job_id);
  release(job);
  return reply;
}

void RemoteDispatchJobs::release(const DispatchJob& job) const {
  // A job without a worktree here has nothing to release.
  if (!job.baseline_worktree_id || !job.baseline_project_workspace_path) return;
  attempt("dispatch", "The working tree of a job that is over stays claimed", [&] {
    worktrees_.release(*job.baseline_project_workspace_path, *job.baseline_worktree_id,
                       claim_of(job.job_id));
  });
}

}  // namespace brask
