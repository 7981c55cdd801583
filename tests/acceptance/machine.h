// Machine: one of several that belong to the same user, with the application.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "base/files/json_file.h"
#include "base/files/vault.h"
#include "relay/test_relay.h"
#include "running_daemon.h"

namespace brask {

// The user has signed in to GitHub there.
struct Machine {
  // Only a reference, so the relay has to outlive the machine.
  const TestRelay& relay;
  const std::string id;
  const TemporaryDirectory files = {};
  std::optional<RunningDaemon> daemon = {};

  // The letter is repeated 32 times to make the id. In the body `id` is still the single letter,
  // hence `this->id` for the device.
  Machine(const TestRelay& relay, char id) : relay(relay), id(32, id) {
    const auto vault = files / "Library/Application Support/brask/data";
    std::filesystem::create_directories(vault);
    std::filesystem::create_directories(files / "home");
    // The access token has long expired while the refresh token is good for decades, so signing in
    // depends on a refresh. All of this is written before start(), so that the daemon finds it.
    Vault(vault / ".market_credentials_vault.key", vault / "market_credentials_vault.json")
        .set("github-oauth", write_json({{"accessExpiresAt", 1},
                                         {"accessToken", "old"},
                                         {"refreshExpiresAt", 4102444800},
                                         {"refreshToken", "again"}}));
    write_json_file(files / "home/device_identity.json", Json{{"device_id", "dev-" + this->id}});
    start();
  }

  void start() { daemon.emplace(places()); }
  std::map<std::string, std::string> places() const {
    // HOME is the temporary directory, so the vault written above lies in this machine's own
    // Library.
    return {{"BRASK_DATA_DIR", files / "data"},
            {"BRASK_HOME_DIR", files / "home"},
            {"BRASK_ACCOUNT_API_URL", relay.account_service()},
            {"HOME", files.path()}};
  }

  void start_again() {
    ::kill(daemon->id(), SIGKILL);
    // Replaces the killed daemon by one with the same files, then waits until it has heard of at
    // least one device.
    start();
    while (daemon->event("account://device-presence")["devices"].array()->empty()) continue;
  }

  void sign_in() {
    EXPECT_EQ(daemon->result("account_login", {{"relayUrl", relay.url()}}),
              (Json{{"user_id", "7"}}));
  }

  // What another device answers to a command.
  Json ask(const std::string& device, const Json& command) {
    const Json answer = daemon->answer(daemon->call(
        "account_device_rpc", {{"targetDeviceId", device}, {"commandJson", write_json(command)}}));
    const auto text = answer["result"].text();
    // The other device's reply is JSON within a string. Without such a string the whole answer is
    // returned, so the caller can see the error.
    return text ? parse_json(*text) : answer;
  }
};

}  // namespace brask
