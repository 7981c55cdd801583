// The commands about what users add. Each family stands in the file of its name:
// add_hook_commands() in hook_commands.cpp. MCP servers have a header of their own.
#pragma once

#include "base/rpc/router.h"

namespace brask {

class ConfigStore;
class ManagedRuntimes;
class ProjectRoots;
struct UserPlaces;

// The user's skills: showing them, switching them on and off, taking them over from other tools and
// removing them.
void add_skill_commands(Router& router, ConfigStore& settings, const UserPlaces& places,
                        const ProjectRoots& projects);
// Looking around on marketplaces for skills, and installing from there.
void add_skill_market_commands(Router& router, const ConfigStore& settings,
                               const UserPlaces& places, const ProjectRoots& projects,
                               const ManagedRuntimes& runtimes);
// The agents that users describe themselves, as modes and as helpers.
void add_agent_commands(Router& router, ConfigStore& settings, const UserPlaces& places,
                        const ProjectRoots& projects);
// What modes there are, and how the user has set them up.
void add_mode_commands(Router& router, ConfigStore& settings, const UserPlaces& places,
                       const ProjectRoots& projects);
// The files in which users and projects tell coding agents what to heed, whatever tool they are
// for.
void add_instruction_commands(Router& router, const UserPlaces& places,
                              const ProjectRoots& projects);
// Showing hooks, writing our own, and taking over those of other tools.
void add_hook_commands(Router& router, const UserPlaces& places, const ProjectRoots& projects);

}  // namespace brask
