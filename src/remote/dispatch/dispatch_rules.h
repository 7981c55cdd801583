// What jobs for other machines have to keep to.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "remote/dispatch/dispatch_records.h"

namespace brask {

// Throws Failure unless it can be the id of a job or a session on any machine. `label` says which.
void check_dispatch_id(std::string_view id, std::string_view label);

// Whether both are the same machine, whatever the workspace there.
bool is_same_machine(const DispatchTarget& a, const DispatchTarget& b);

// Requests that want the same have the same fingerprint, wherever the target puts its workspace.
std::string submit_fingerprint(const DispatchSubmitRequest& request);

// Throws Failure for images that can't travel with a job.
void validate_dispatch_images(const std::vector<Json>& attachments, bool for_device);

// Whether another machine may be told to fetch from there: the URL holds no secret, and names no
// place that means something else there.
bool is_shareable_remote(std::string_view url);

// Throws Failure unless a machine that says this of itself can run our jobs. Without a policy it
// has to know them all.
void validate_dispatch_protocol(const Json& answer,
                                std::optional<std::string_view> approval_policy);

}  // namespace brask
