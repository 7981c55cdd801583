// The commands about what goes on without an open window. Each family stands in the file of its
// name: add_cron_commands() in cron_commands.cpp. Items have a header of their own.
#pragma once

#include <functional>

#include "base/rpc/router.h"

namespace brask {

class Automations;
class BackgroundJobs;
struct ChiefDesk;
class CronJobs;
struct WorkerStartRequest;
class Workers;

// What these get has to outlive the router.
void add_job_commands(Router& router, BackgroundJobs& jobs);
void add_cron_commands(Router& router, CronJobs& jobs);  // prompts that are sent by the clock
void add_automation_commands(Router& router, Automations& automations);
// After the commands of the memories.
void add_chief_commands(Router& router, const ChiefDesk& desk);

// Whether what such a worker says is meant for a model on this machine.
using IsForHere = std::function<bool(const WorkerStartRequest& request)>;
void add_worker_commands(Router& router, Workers& workers, IsForHere is_for_here);

}  // namespace brask
