/*
 * Checks the catalog through tables of requests and expected texts. Catalogs are built from JSON,
 * and an answer is put into one short text, with the message of a Failure in its place when there
 * is one, so that successes and refusals can stand in the same table. Directories opened on other
 * machines go through with_opened first, as resolve sees only what is registered. The last test
 * looks at the path keys on which the comparisons rest.
 */
#include "workspaces/files/file_catalog.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

// "local /w", "ssh c1 /srv", or why it isn't clear.
std::string owner(const FileCatalog& catalog, const char* request) {
  std::string owner;
  const std::string failure = failure_of([&] {
    const FileOwner found = catalog.resolve(parse_json(request));
    // Stays untouched when resolve throws; the message is returned then.
    owner = found.host.connection ? "ssh " + *found.host.connection : "local";
    if (found.root) owner += " " + *found.root;
  });
  return failure.empty() ? owner : failure;
}

// The member names become the IDs. The second text holds the workspaces of the remote list, which
// are registered as known to be remote.
FileCatalog catalog_of(const char* workspaces, const char* remote = "{}") {
  FileCatalog catalog;
  // Kept in variables, because the loops run over objects inside them.
  const Json local = parse_json(workspaces), others = parse_json(remote);
  for (const auto& [id, record] : *local.object()) catalog.add(std::string(id), record, false);
  for (const auto& [id, record] : *others.object()) catalog.add(std::string(id), record, true);
  return catalog;
}

TEST(FileCatalog, FindsWhoseFilesTheyAre) {
  // "b" stands among the local ones but has a connection, and lies inside "a". "r1" and "r2" share
  // a root on two connections. "odd" and "r3" can be registered, yet are refused when asked for by
  // ID: one has an unknown kind, the other is remote with a local kind.
  const FileCatalog catalog = catalog_of(
      R"({"a": {"rootPath": "/w"}, "b": {"rootPath": "/w/sub", "sshHost": "h",
                                         "metadata": {"connectionId": "c1"}},
          "odd": {"rootPath": "/odd", "workspaceKind": "other"}})",
      R"({"r1": {"rootPath": "/srv", "connectionId": "c1"},
          "r2": {"rootPath": "/srv", "connectionId": "c2"},
          "home": {"rootPath": ".", "connectionId": "c2"},
          "r3": {"rootPath": "/home/u", "connectionId": "c3", "workspaceKind": "normal"}})");
  // The first two touch no workspace and say nothing about a machine, so they come out as local
  // and without a root.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"path": "x"})", "local"},
      {R"({"path": "/elsewhere"})", "local"},
      {R"({"workspaceId": "a", "path": "x", "workspacePath": "/w/"})", "local /w"},
      {R"({"workspaceId": "a", "workspacePath": "/x"})",
       "Workspace ID and workspace path conflict"},
      {R"({"workspaceId": "z"})", "Unknown workspace ID 'z'"},
      {R"({"workspaceId": "a", "workspace_id": "b"})", "Conflicting 'workspaceId' identities"},
      {R"({"workspaceId": "odd"})", "Invalid local workspace 'odd'"},
      {R"({"workspaceId": "r3"})", "Conflicting local and SSH ownership for workspace 'r3'"},
      // The innermost workspace counts.
      {R"({"path": "/w/sub/x"})", "ssh c1"},
      {R"({"path": "/w/other"})", "local"},
      {R"({"path": "/w/sub/../other", "isRemote": false})", "local"},
      {R"({"path": "/w/submarine"})", "local"},
      {R"({"workspaceId": "a", "path": "sub/x"})", "local /w"},
      {R"({"workspaceId": "a", "path": "../srv/x"})",
       "Requested host conflicts with registered workspace"},
      // Copying from one machine to another is none of these commands' business.
      {R"({"sourcePath": "/w/a", "destinationPath": "/w/sub/a"})",
       "Operands belong to different filesystem hosts"},
      {R"({"sourcePaths": ["/w/a", "/w/sub/a"], "targetDirectory": "/w"})",
       "Operands belong to different filesystem hosts"},
      // Two connections with one root.
      {R"({"path": "/srv/x"})",
       "Ambiguous filesystem host: supply a workspace ID or SSH connection"},
      {R"({"path": "/srv/x", "connectionId": "c2"})", "ssh c2"},
      {R"({"workspacePath": "/srv", "path": "x", "remote": {"connectionId": "c2"}})",
       "ssh c2 /srv"},
      {R"({"workspacePath": "/srv", "connectionId": "c9"})",
       "Requested host conflicts with registered workspace"},
      {R"({"workspacePath": "/new", "path": "x", "connectionId": "c9"})", "ssh c9 /new"},
      // What a request says about the machine has to fit.
      {R"({"controllerLocal": true, "connectionId": "c1"})", "Conflicting local and SSH identity"},
      {R"({"isRemote": false, "remoteSshHost": "localhost", "path": "/x"})", "local"},
      {R"({"isRemote": false, "remoteSshHost": "h"})", "Conflicting local and SSH identity"},
      {R"({"isRemote": true, "path": "/x"})", "Missing or conflicting SSH workspace connection"},
      {R"({"remote": null})", "Invalid remote filesystem identity"},
      {R"({"connectionId": null})", "Missing or invalid 'connectionId' identity"},
      {R"({"connectionId": "c1", "remote": {"connection_id": "c2"}})",
       "Conflicting 'connectionId' identities"},
      {R"({"path": "../x"})", "Unscoped parent-relative operand requires a filesystem owner"},
      {R"({"path": "../x", "isRemote": false})", "local"},
      {R"({"workspacePath": 7})", "Invalid workspace path"},
  };
  // Prints the request with a mismatch, since all cases share this one line.
  for (const auto& [request, expected] : cases)
    EXPECT_EQ(owner(catalog, request), expected) << request;
}

TEST(FileCatalog, KnowsWhatIsOpenedOnOtherMachines) {
  const FileCatalog catalog = catalog_of(R"({"a": {"rootPath": "/w"}})");
  // The same request goes to both steps: with_opened picks the directories by it, resolve then
  // decides.
  const auto owner_with = [&](std::vector<OpenedRemoteDirectory> opened, const char* request) {
    std::string found;
    const std::string failure = failure_of([&] {
      found = owner(catalog.with_opened(opened, parse_json(request), "/home/assistants"), request);
    });
    return failure.empty() ? found : failure;
  };
  // The first two are one directory, once as the active workspace and once as a live connection.
  // The last two aren't connected, and one of them lies inside the local workspace "/w".
  const std::vector<OpenedRemoteDirectory> opened = {
      {.workspace_id = "r", .connection = "c1", .path = "/srv", .is_active = true},
      {.connection = "c1", .path = "/srv", .is_connected = true},
      {.connection = "c2", .path = "/srv/app/", .is_connected = true},
      {.connection = "c3", .path = "/home", .is_connected = true},
      {.connection = "c4", .path = "/gone"},
      {.connection = "c4", .path = "/w/inside"}};
  // "/srv/app/" has the key "/srv/app", which is longer than "/srv", so c2 wins over the active
  // c1.
  EXPECT_EQ(owner_with(opened, R"({"path": "/srv/app/main.rs"})"), "ssh c2");
  // Whole names are compared: "/srv/app" isn't around "/srv/application". Both directories left
  // are on c1, so there is nothing to choose.
  EXPECT_EQ(owner_with(opened, R"({"path": "/srv/application"})"), "ssh c1");
  // The active directory is registered under its ID "r", and resolve finds it there without any
  // search by paths.
  EXPECT_EQ(owner_with(opened, R"({"workspaceId": "r", "path": "x"})"), "ssh c1 /srv");
  // c4 isn't connected and its directory lies in the local "/w", so it is passed over.
  EXPECT_EQ(owner_with(opened, R"({"path": "/w/inside/x"})"), "local");
  // Nobody has used that connection since the start.
  EXPECT_EQ(owner_with(opened, R"({"path": "/gone/x"})"), "ssh c4");
  // c3 has "/home" open and is connected, but the directory passed as ours comes first.
  EXPECT_EQ(owner_with(opened, R"({"path": "/home/assistants/x"})"), "local");

  std::vector<OpenedRemoteDirectory> twice = {
      {.connection = "c1", .path = "/srv", .is_connected = true},
      {.connection = "c2", .path = "/srv", .is_connected = true}};
  // Both are connected, have the same root, and neither is active, so none is left to choose.
  EXPECT_EQ(owner_with(twice, R"({"path": "/srv/x"})"),
            "Ambiguous live SSH workspace; provide a workspace ID and connection");
  // The connection in the request strikes out c1 before the two are compared.
  EXPECT_EQ(
      owner_with(twice, R"({"path": "/srv/x", "workspacePath": "/srv", "connectionId": "c2"})"),
      "ssh c2 /srv");
  // Now c2 is active and decides. c1 isn't registered at all, so resolve sees a single host.
  twice[1].is_active = true;
  EXPECT_EQ(owner_with(twice, R"({"path": "/srv/x"})"), "ssh c2");
}

// "b" has its path under "root", a name that isn't read as a workspace root.
TEST(FileCatalog, TakesNoPathForLocalWhileAWorkspaceHasNoRoot) {
  const FileCatalog catalog = catalog_of(R"({"a": {"rootPath": "/w"}, "b": {"root": "/x"}})");
  // "/y" could belong to "b", whose place is unknown, so it isn't taken for local.
  EXPECT_EQ(owner(catalog, R"({"path": "/y"})"), "Invalid registered workspace root");
  // With an ID and a path inside its root nothing is looked up by path, so "b" doesn't matter.
  EXPECT_EQ(owner(catalog, R"({"workspaceId": "a", "path": "y"})"), "local /w");
  EXPECT_EQ(owner(catalog, R"({"workspaceId": "b"})"), "Workspace 'b' has no root");
}

TEST(FileCatalog, KeysIgnoreHowAPathIsWritten) {
  // Covers empty names and dots, ".." above the root, which is dropped, and ".." above a relative
  // start, which stays. "/" keeps its slash, and an empty path stays empty.
  const std::pair<const char*, const char*> cases[] = {
      {"/a/b/../c/", "/a/c"}, {"//a/./b", "/a/b"}, {"/../x", "/x"},
      {"a/../../b", "../b"},  {"/", "/"},          {"", ""}};
  for (const auto& [path, key] : cases) EXPECT_EQ(ownership_key(path), key);
}

}  // namespace
}  // namespace brask
