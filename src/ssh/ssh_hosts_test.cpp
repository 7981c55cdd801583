#include "ssh/ssh_hosts.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/saved_document.h"
#include "base/rpc/answer_of.h"
#include "base/text/trim.h"
#include "ssh/commands.h"
#include "ssh/remote_files.h"
#include "ssh/remote_transfers.h"
#include "ssh/ssh_connections.h"
#include "ssh/test_machine.h"
#include "workspaces/files/file_commands.h"

namespace brask {
namespace {

// The application's own commands for files, with a workspace on another machine. A directory of
// the same name on this one would show if anything went wrong; here both are one machine, so
// only what the commands answer tells.
class SshHostsTest : public testing::Test, public TestMachine {
 protected:
  void SetUp() override {
    connect(connections_);
    std::filesystem::create_directory(files / "app");
    workspaces_.change([&](RemoteWorkspaces& all) {
      all.entries.push_back({.workspace_id = "remote-ws-1",
                             .connection_id = "c1",
                             .connection_name = "c1",
                             .remote_path = files / "app"});
      all.active = all.entries.back();
    });
    add_file_commands(router_, routing_, catalog_);
    add_remote_file_commands(router_, connections_);
    add_remote_transfer_commands(router_, connections_, transfers_);
    add_remote_workspace_commands(router_, connections_, workspaces_);
  }

  // With "$" for the directory of the workspace.
  std::string ask(const std::string& method, std::string params) {
    const std::string root = files / "app";
    for (std::size_t at; (at = params.find('$')) != params.npos;) params.replace(at, 1, root);
    std::string answer = answer_of(router_, method, params, events_);
    for (std::size_t at; (at = answer.find(root)) != answer.npos;) {
      answer.replace(at, root.size(), "$");
    }
    return answer;
  }

  const StorageRoots roots_ = StorageRoots::from_user_root(files / "home");
  SshConnections connections_{roots_};
  RemoteWorkspaceList workspaces_{files / "remote_workspaces.json"};
  const SshHosts hosts_{connections_, workspaces_};
  WorkspaceStore catalog_{roots_};
  const WorkspaceExtState remote_{workspace_ext_state_path(roots_)};
  const FileRouting routing_{catalog_, remote_, &hosts_};
  RemoteTransfers transfers_;
  Router router_;
  const EventBus events_{64};
};

TEST_F(SshHostsTest, FileCommandsReachTheOtherMachine) {
  EXPECT_EQ(routing_.path_there("c1", "~/app"), files / "app");
  const std::string hash = to_hex(sha256("one"));
  const std::tuple<const char*, std::string, const char*> steps[] = {
      {"create_file", R"({"path": "$/d/B.txt", "content": "one"})", "null"},
      {"create_file", R"({"path": "$/d/B.txt", "content": "two"})",
       "SSH 'c1': File already exists: '$/d/B.txt'"},
      {"read_file_content", R"({"workspaceId": "remote-ws-1", "path": "d/B.txt"})", "\"one\""},
      {"write_file_content",
       R"({"path": "$/d/B.txt", "content": "it's two", "expectedHash": ")" + hash + "\"}", "null"},
      {"write_file_content",
       R"({"path": "$/d/B.txt", "content": "three", "expectedHash": ")" + hash + "\"}",
       "FILE_CONFLICT: File changed after it was read; refresh before saving"},
      {"write_file_content", R"({"path": "$/new", "content": "", "expectedHash": "1"})",
       "FILE_CONFLICT: File was removed after it was read"},
      {"write_file_content", R"({"path": "$/d/a", "content": "", "expectedHash": ""})", "null"},
      {"create_directory", R"({"path": "$/d/C/deep"})", "null"},
      {"check_file_exists", R"({"path": "$/d/C"})", "true"},
      {"check_path_exists", R"({"path": "$/d/no"})", "false"},
      {"delete_file", R"({"path": "$/d/C"})",
       "SSH 'c1': Failed to remove file '$/d/C': Is a directory"},
      {"delete_directory", R"({"path": "$/d/C/deep"})", "null"},
      {"delete_directory", R"({"path": "/", "recursive": true, "connectionId": "c1"})",
       "SSH 'c1': Recursive deletion requires an absolute non-root directory path"},
      {"rename_file", R"({"from": "$/d/a", "to": "$/e/f/a"})", "null"},
      {"get_file_metadata", R"({"path": "$/d/no"})",
       "SSH 'c1': Remote file does not exist: $/d/no"},
      {"get_file_tree", R"({"path": "$/d"})",
       "'get_file_tree' is not supported for SSH workspaces"},
      {"read_file_content", R"({"path": "x", "connectionId": "c2", "workspacePath": "/w"})",
       "SSH 'c2': SSH connection 'c2' is not connected"},
  };
  for (const auto& [method, params, answer] : steps) EXPECT_EQ(ask(method, params), answer);
  EXPECT_EQ(read_file(files / "app/d/B.txt"), "it's two");

  std::filesystem::create_symlink("B.txt", files / "app/d/link");
  std::filesystem::create_symlink("nowhere", files / "app/d/gone");
  const Json page = parse_json(
      ask("get_directory_children_paginated", R"({"path": "$/d", "offset": 1, "limit": 2})"));
  EXPECT_EQ(page["total"], 4);
  EXPECT_EQ(page["hasMore"], true);
  const JsonArray& children = *page["children"].array();
  ASSERT_EQ(children.size(), 2U);  // behind the directory "C"
  EXPECT_EQ(children[0]["name"], "B.txt");
  EXPECT_EQ(children[0]["extension"], "txt");
  EXPECT_EQ(children[1]["name"], "gone");
  const Json link = parse_json(ask("get_file_metadata", R"({"path": "$/d/link"})"));
  EXPECT_EQ(link["isSymlink"], true);
  EXPECT_EQ(link["isFile"], true);
  EXPECT_EQ(link["size"], 8);
  EXPECT_EQ(link["isRemote"], true);

  EXPECT_EQ(ask("delete_directory", R"({"path": "$/d", "recursive": true})"), "null");
  EXPECT_FALSE(std::filesystem::exists(files / "app/d"));
  connections_.disconnect("c1");
  EXPECT_EQ(ask("delete_file", R"({"path": "$/e/f/a"})"),
            "SSH 'c1': SSH connection 'c1' is not connected");
  EXPECT_TRUE(std::filesystem::exists(files / "app/e/f/a"));
}

// The directory that isn't active is on the other machine all the same, also when nobody has
// reached that since the start.
TEST_F(SshHostsTest, EveryOpenedDirectoryStaysThereWithoutAConnection) {
  std::filesystem::create_directories(files / "other/d");
  std::ofstream(files / "other/a") << "old";
  const std::string other = files / "other";
  for (const std::string& path : {other, std::string(files / "app")}) {
    const Json opened{{"connectionId", "c1"}, {"remotePath", path}};
    ASSERT_EQ(ask("remote_open_workspace", write_json(opened)), "null");
  }
  // Written otherwise it's the same one, and one that can't be read costs no other.
  ask("remote_open_workspace", R"({"connectionId": "c1", "remotePath": "$/"})");
  Json stored = parse_json(read_file(workspaces_.path()).value());
  EXPECT_EQ(stored["entries"].array()->size(), 2);
  stored.array("entries")->push_back({{"connectionId", 1}});
  replace_file(workspaces_.path(), write_json(stored));
  const auto expect_refusals = [&](const Router& router) {
    const std::pair<const char*, Json> requests[] = {
        {"write_file_content", {{"path", other + "/a"}, {"content", "new"}}},
        {"delete_directory", {{"path", other + "/d"}, {"recursive", true}}}};
    for (const auto& [method, params] : requests) {
      EXPECT_THAT(answer_of(router, method, write_json(params), events_),
                  testing::StartsWith("SSH 'c1': SSH connection 'c1' is not connected"));
    }
    EXPECT_EQ(read_file(files / "other/a"), "old");
    EXPECT_TRUE(std::filesystem::exists(files / "other/d"));
  };

  server.reset();
  const SshConnections connections(roots_);
  const RemoteWorkspaceList workspaces(workspaces_.path());
  const SshHosts hosts(connections, workspaces);
  const FileRouting routing(catalog_, remote_, &hosts);
  Router after_restart;
  add_file_commands(after_restart, routing, catalog_);
  expect_refusals(after_restart);

  connections_.disconnect("c1");
  expect_refusals(router_);
}

std::size_t count_in(const std::filesystem::path& directory) {
  return static_cast<std::size_t>(
      std::distance(std::filesystem::directory_iterator(directory), {}));
}

TEST_F(SshHostsTest, FilesTravelWhole) {
  std::string bytes(3'000'000, 'x');
  bytes += "end";
  std::ofstream(files / "big") << bytes;
  std::ofstream(files / "app/tool") << "old";
  std::filesystem::permissions(files / "app/tool", std::filesystem::perms(0750));
  const std::string here = R"({"connectionId": "c1", "transferId": "t", "localPath": "$/../)";
  auto heard = events_.subscribe();
  EXPECT_EQ(ask("remote_upload_from_local_path", here + R"(big", "remotePath": "$/tool"})"),
            R"({"wasDirectory":false})");
  EXPECT_EQ(read_file(files / "app/tool"), bytes);
  EXPECT_EQ(std::filesystem::status(files / "app/tool").permissions(),
            std::filesystem::perms(0750));
  std::string last;
  while (const auto event = heard.try_take()) {
    last = std::get<0>(*event)->name + write_json(std::get<0>(*event)->payload);
  }
  EXPECT_EQ(last, R"(upload_progress{"total":3000003,"transferId":"t","uploaded":3000003})");

  std::ofstream(files / ".bashrc") << "echo Welcome\n";
  EXPECT_EQ(ask("remote_download_to_local_path", here + R"(new/copy", "remotePath": "$/tool"})"),
            "null");
  EXPECT_EQ(read_file(files / "new/copy"), bytes);
  EXPECT_THAT(ask("remote_download_to_local_path", here + R"(new/copy", "remotePath": "$/no"})"),
              testing::HasSubstr("transport exited with exit status: 1: cat: "));
  EXPECT_THAT(ask("remote_upload_from_local_path", here + R"(big", "remotePath": "$"})"),
              testing::HasSubstr("Is a directory"));
  EXPECT_EQ(ask("remote_upload_from_local_path", here + R"(new", "remotePath": "$/new"})"),
            "remote_upload_from_local_path: Directory upload over standalone SSH requires an SFTP "
            "transport");
  EXPECT_EQ(read_file(files / "new/copy"), bytes);
  EXPECT_EQ(count_in(files / "new"), 1U);
  EXPECT_EQ(count_in(files / "app"), 1U);
}

TEST_F(SshHostsTest, ATransferEndsWhenItIsCancelled) {
  const std::string endless = R"({"connectionId": "c1", "transferId": "t",
      "localPath": "$/../new/copy", "remotePath": "/dev/zero"})";
  auto heard = events_.subscribe();
  auto running = spawn([&] { return ask("remote_download_to_local_path", endless); });
  wait_for(heard);
  EXPECT_EQ(ask("remote_download_to_local_path", endless), "Transfer 't' is already active");
  EXPECT_EQ(ask("cancel_transfer", R"({"transferId": "t"})"), "null");
  EXPECT_EQ(running.join(), "remote_download_to_local_path: Transfer cancelled");
  EXPECT_EQ(count_in(files / "new"), 0U);

  // The wish may be quicker than the transfer. It holds once.
  ask("cancel_transfer", R"({"transferId": "t"})");
  EXPECT_EQ(ask("remote_download_to_local_path", endless), "Transfer cancelled");
  EXPECT_THAT(ask("remote_download_to_local_path", R"({"connectionId": "c1", "transferId": "t",
      "localPath": "$/x", "remotePath": "$/no"})"),
              testing::HasSubstr("exit status: 1"));
}

TEST_F(SshHostsTest, ALostConnectionLeavesNoHalfFile) {
  std::ofstream(files / "app/tool") << "old";
  const CommandTarget there = connections_.target("c1");
  const std::string carrier(trim(there.read("", "echo $PPID")));
  Command write = there.command(write_script(files / "app/tool", {.size = 100}));
  write.pipe_input = true;
  const Child writer(write);
  write_all(writer.input.get(), "new");
  const auto wait_for_files = [&](std::size_t count) {
    while (count_in(files / "app") != count) sleep_for(std::chrono::milliseconds(5));
  };
  wait_for_files(2);
  const std::string kill =
      R"({"connectionId": "c1", "command": "kill -9 )" + carrier + "; sleep 99\"}";
  EXPECT_EQ(ask("remote_execute", kill),
            R"(["","The connection to 'c1' was lost while the command ran\n",255])");
  wait_for_files(1);
  EXPECT_EQ(read_file(files / "app/tool"), "old");
  EXPECT_EQ(ask("remote_execute", R"({"connectionId": "c1", "command": "echo a; exit 255"})"),
            R"(["a\n","",255])");
  // What a busy server says to the SSH client may also be said by the command.
  const Json command{{"connectionId", "c1"},
                     {"command", "echo x >> " + (files / "runs").string() +
                                     "; echo kex_exchange_identification: >&2; exit 255"}};
  ask("remote_execute", write_json(command));
  EXPECT_EQ(read_file(files / "runs"), "x\n");
}

TEST_F(SshHostsTest, ShowsATreeOfThisMachine) {
  connections_.connect({.id = "here", .host = "Local"});
  std::filesystem::create_directories(files / "app/b/c/d");
  std::filesystem::create_symlink("nowhere", files / "app/b/gone");
  std::ofstream(files / "app/a") << "a";
  const std::string a = R"({"isDir":false,"name":"a","path":"$/a"})";
  EXPECT_EQ(ask("remote_get_tree", R"({"connectionId": "here", "path": "$"})"),
            R"({"children":[{"children":[{"children":[],"isDir":true,"name":"c","path":"$/b/c"}],)"
            R"("isDir":true,"name":"b","path":"$/b"},)" +
                a + R"(],"isDir":true,"name":"app","path":"$"})");
  EXPECT_EQ(ask("remote_get_tree", R"({"connectionId": "here", "path": "$/a", "depth": 9})"), a);
  EXPECT_EQ(ask("remote_get_tree", R"({"connectionId": "here", "path": "$/no"})"),
            "Failed to inspect '$/no': No such file or directory (os error 2)");
}

}  // namespace
}  // namespace brask
