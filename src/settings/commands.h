// The commands about what the user sets, the account, the machine and the application's windows.
// Each family stands in the file of its name: add_shell_commands() in shell_commands.cpp.
#pragma once

#include <string>

#include "base/rpc/router.h"

namespace brask {

class AccountIdentity;
class ConfigStore;
struct StorageRoots;

// What these get has to outlive the router.
void add_config_commands(Router& router, ConfigStore& store);
void add_language_commands(Router& router, ConfigStore& store);  // of the user interface
void add_account_commands(Router& router, AccountIdentity& account);

void add_system_commands(Router& router, const StorageRoots& roots);
// By these the application learns how the daemon is doing, and has it pass on what only the
// application can do: windows, the tray, notifications.
void add_shell_commands(Router& router, const StorageRoots& roots, const std::string& version);

}  // namespace brask
