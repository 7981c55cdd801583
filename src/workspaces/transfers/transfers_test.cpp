/*
 * Drives the transfer commands through a router as a client would, with JSON in and text out, on
 * real files in a temporary directory. The fixture gives each of its tests a fresh workspace, and
 * its helpers add the action, the workspace and, for transfers with proof, the id and the path.
 * Refusals arrive as plain messages in the same answer, so they are compared just like results.
 * What lies on the disk afterwards is checked too, staged files included.
 */
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <fstream>

#include "base/crypto/encoding.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "workspaces/catalog/opened_workspaces.h"
#include "workspaces/transfers/file_reference.h"
#include "workspaces/transfers/transfer_commands.h"
#include "workspaces/transfers/transfer_content.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

// Members refer to those above them, such as routing_ to workspaces_ and remote_, so their order
// counts. home_ comes first and is thus destroyed last, after whatever may still have files open
// in it.
class TransfersTest : public testing::Test {
 protected:
  TransfersTest() {
    fs::create_directory(root_);
    workspace_ = open_workspace_path(workspaces_, root_).id;
    add_transfer_commands(router_, transfers_, workspaces_, routing_);
  }

  std::string ask(const std::string& action, Json params,
                  const char* command = "workspace_file_upload") {
    params.set("action", action);
    params.set("workspaceId", workspace_);
    return answer_of(router_, command, write_json(params), events_);
  }
  // In a transfer of its own.
  std::string verified(const std::string& action, Json params = JsonObject()) {
    params.set("transferId", id_);
    params.set("path", path_);
    return ask(action, std::move(params));
  }
  std::string begin(const std::string& text, const std::string& expected = "") {
    return verified("begin", {{"totalBytes", text.size()},
                              {"sha256", to_hex(sha256(text))},
                              {"expectedHash", expected}});
  }
  std::string append(std::uint64_t offset, const std::string& text) {
    return verified("append", {{"offset", offset}, {"contentBase64", to_base64(text)}});
  }
  // Counts the entries directly in the workspace, so a staged file that was left behind shows up
  // as one too many.
  std::size_t files() const {
    return static_cast<std::size_t>(
        std::distance(fs::directory_iterator(root_), fs::directory_iterator()));
  }

  const TemporaryDirectory home_;
  // Canonical because the temporary directory may itself lie behind a link, and paths are compared
  // as text. The last name is added afterwards, as that directory doesn't exist yet.
  const fs::path root_ = fs::canonical(home_.path()) / "workspace";
  const EventBus events_{8};
  WorkspaceStore workspaces_{StorageRoots::from_user_root(home_.path())};
  const WorkspaceExtState remote_{
      workspace_ext_state_path(StorageRoots::from_user_root(home_.path()))};
  std::vector<std::string> written_;  // by the user, as others hear it
  // The callback stands in for the listeners: it notes the places that it is told of, for
  // DownloadToAnyPlace to check.
  const FileRouting routing_{workspaces_, remote_, nullptr, [this](const auto& places) {
                               for (const fs::path& it : places) written_.push_back(it);
                               return nullptr;
                             }};
  std::string workspace_;
  Transfers transfers_;
  Router router_;
  // 64 hexadecimal digits, as begin demands. A test that needs another transfer sets another id
  // here.
  std::string id_ = std::string(64, 'a');
  std::string path_ = "a.txt";
};

TEST_F(TransfersTest, PublishWhatHasArrivedWhole) {
  EXPECT_THAT(begin("one two"), HasSubstr(R"("nextOffset":0)"));
  // Same id, but another length and digest, so it can't be a repetition of the first begin.
  EXPECT_EQ(begin("other"), "Upload transfer id was already used for a different request");
  EXPECT_THAT(append(0, "one"), HasSubstr(R"("nextOffset":3)"));
  EXPECT_THAT(append(0, "one"), HasSubstr(R"("nextOffset":3)")) << "sent again";
  // The offset is that of the last chunk but the text isn't, so it counts as a new chunk, and that
  // has to start at 3.
  EXPECT_EQ(append(0, "two"), "Upload offset mismatch: expected 3");
  EXPECT_EQ(verified("finish"), "Upload is incomplete");
  // 7 bytes are declared and 3 are there, so 4 may still come; these are 9.
  EXPECT_EQ(append(3, " two more"), "Upload exceeds its declared length");
  // The right length with one wrong letter: only the digest can tell.
  append(3, " twO");
  EXPECT_EQ(verified("finish"), "Upload SHA-256 mismatch");
  EXPECT_FALSE(fs::exists(root_ / "a.txt"));
  EXPECT_THAT(verified("cancel"), HasSubstr(R"("completed":false)"));
  EXPECT_EQ(files(), 0u);

  begin("one two");
  append(0, "one two");
  EXPECT_THAT(verified("finish"), HasSubstr(R"("completed":true)"));
  // Finishing again gives the same answer, for a client that missed the first one.
  EXPECT_THAT(verified("finish"), HasSubstr(R"("completed":true)"));
  EXPECT_EQ(read_file(root_ / "a.txt"), "one two");
  EXPECT_EQ(files(), 1u);
}

// Three transfers with ids of their own meet the same existing file: one expects no file, one
// expects other content, and one expects just what is there.
TEST_F(TransfersTest, ReplaceOnlyWhatTheUserHasSeen) {
  const std::string conflict = "FILE_CONFLICT: destination changed during upload";
  begin("new");
  append(0, "new");
  // Appears after begin, which saw a free place, so that only finish can notice it.
  std::ofstream(root_ / "a.txt") << "old";
  constexpr gid_t kColleagues = 12345;
  // Giving a file to a foreign group takes privileges. Without them the call fails and the group
  // isn't checked below.
  const bool is_shared = ::chown((root_ / "a.txt").c_str(), -1, kColleagues) == 0;  // as root
  ::chmod((root_ / "a.txt").c_str(), 0750);
  EXPECT_EQ(verified("finish"), conflict);
  id_ = std::string(64, 'b');
  begin("new", to_hex(sha256("older")));
  append(0, "new");
  EXPECT_EQ(verified("finish"), conflict);
  EXPECT_EQ(read_file(root_ / "a.txt"), "old");
  id_ = std::string(64, 'c');
  begin("new", to_hex(sha256("old")));
  append(0, "new");
  EXPECT_THAT(verified("finish"), HasSubstr(R"("completed":true)"));
  EXPECT_EQ(read_file(root_ / "a.txt"), "new");
  struct stat status;
  ::stat((root_ / "a.txt").c_str(), &status);
  // The new file takes over the mode of the one it replaces, and its group where that could be
  // set.
  EXPECT_EQ(status.st_mode & 0777, 0750u);
  if (is_shared) EXPECT_EQ(status.st_gid, kColleagues);
}

TEST_F(TransfersTest, StayInTheirWorkspace) {
  // Leads to the parent of the workspace, so "out/a" looks as if it were inside and isn't.
  fs::create_directory_symlink(home_.path(), root_ / "out");
  // Its target doesn't exist. The link itself is looked at, so it is refused all the same and not
  // taken for a free place.
  fs::create_symlink("x", root_ / "link");
  for (const auto& [path, why] : std::vector<std::pair<std::string, std::string>>{
           {"out/a", "Upload is outside its workspace"},
           {"../a", "Upload is outside its workspace"},
           {"/etc/passwd", "Upload is outside its workspace"},
           {"link", "Upload destination is not a regular file"},
           {"missing/a", "No such file or directory (os error 2)"},
           {"marivex://a", "Runtime artifact uploads require a runtime URI provider"}}) {
    path_ = path;
    EXPECT_EQ(begin("x"), why) << path;
  }
  // A single upload goes by rules of its own: ".." is refused by the look of the path, and
  // "/new/a" counts from the workspace, whereas begin takes "/etc/passwd" as a place on the
  // machine.
  const auto single = [&](const char* path) {
    return ask("single", {{"path", path}, {"content", "x"}});
  };
  EXPECT_EQ(single("out/a"), "Upload is outside its workspace");
  EXPECT_EQ(single("a/../../b"), "Path traversal is not allowed: 'a/../../b'");
  // The two links from above; none of the refused uploads left a staged file.
  EXPECT_EQ(files(), 2u);
  EXPECT_THAT(single("/new/a"), HasSubstr(R"("bytesWritten":1)"));
  EXPECT_EQ(read_file(root_ / "new/a"), "x");
}

// The name of the staged file follows from the id, so a leftover with that very name must not stop
// a new transfer or get into its content.
TEST_F(TransfersTest, TakeTheIdOfACrashedOne) {
  std::ofstream(root_ / (".marivex-upload-" + id_ + ".tmp")) << "left by a process that died";
  begin("one");
  append(0, "one");
  verified("finish");
  EXPECT_EQ(read_file(root_ / "a.txt"), "one");
}

TEST_F(TransfersTest, UploadInSessions) {
  const Json begun = parse_json(ask("begin", {{"path", "a/b"}}));
  const Json id = begun["uploadId"];
  // The number comes from next_upload, which starts at 1 for each Transfers.
  EXPECT_THAT(std::string(*id.text()), testing::StartsWith("upload-1-"));
  // 104 and 105 are "hi", and "IQ" is "!" in base64 without its padding, so the count after both
  // writes is 2 + 1 = 3.
  ask("write", {{"uploadId", id}, {"bytes", JsonArray{104, 105}}});
  EXPECT_THAT(ask("write", {{"uploadId", id}, {"contentBase64", "IQ"}}),
              HasSubstr(R"("bytesWritten":3)"));
  EXPECT_FALSE(fs::exists(root_ / "a/b"));
  EXPECT_THAT(ask("finish", {{"uploadId", id}}), HasSubstr(R"("status":"completed")"));
  EXPECT_EQ(read_file(root_ / "a/b"), "hi!");
  // Unlike a transfer with proof, a session is gone once it has finished.
  EXPECT_THAT(ask("finish", {{"uploadId", id}}), HasSubstr("Unknown upload session"));
}

// As on a full disk.
TEST_F(TransfersTest, KeepTheOldFileWhenAPartIsMissing) {
  std::ofstream(root_ / "a") << "old";
  const auto begin = [&] { return parse_json(ask("begin", {{"path", "a"}}))["uploadId"]; };
  // A file size limit of 0 makes the write fail as a full disk would. The signal that comes with
  // it would end the process, so it is ignored. The limit holds for the whole process and is put
  // back before anything is checked.
  const auto write = [&](const Json& id, const std::string& text, bool has_room) {
    ::signal(SIGXFSZ, SIG_IGN);
    rlimit whole;
    ::getrlimit(RLIMIT_FSIZE, &whole);
    // Only the soft limit is lowered, since raising a hard one again takes privileges.
    const rlimit none{.rlim_cur = 0, .rlim_max = whole.rlim_max};
    if (!has_room) ::setrlimit(RLIMIT_FSIZE, &none);
    const std::string answer = ask("write", {{"uploadId", id}, {"contentBase64", to_base64(text)}});
    ::setrlimit(RLIMIT_FSIZE, &whole);
    EXPECT_EQ(answer.starts_with("Failed to write upload chunk"), !has_room) << answer;
  };
  // "one" is lost and "two" arrives. Finishing would put a file without its beginning in place of
  // the old one, so it has to be refused.
  const Json id = begin();
  write(id, "one", false);
  write(id, "two", true);
  EXPECT_THAT(ask("finish", {{"uploadId", id}}), HasSubstr("could not be written"));
  EXPECT_EQ(read_file(root_ / "a"), "old");
  EXPECT_EQ(files(), 1u);

  // The part that failed is sent again and arrives, so nothing is missing and the session can
  // finish.
  const Json again = begin();
  write(again, "one", false);
  write(again, "one", true);
  EXPECT_THAT(ask("finish", {{"uploadId", again}}), HasSubstr("completed"));
  EXPECT_EQ(read_file(root_ / "a"), "one");
}

// A single upload follows a link that stays inside the workspace and replaces the file behind it,
// not the link. A transfer with proof refuses such a destination.
TEST_F(TransfersTest, WriteWhereALinkLeads) {
  fs::create_directory(root_ / "d");
  std::ofstream(root_ / "d/real.md") << "old";
  fs::create_symlink("d/real.md", root_ / "link.md");
  // Its target doesn't exist yet, so writing through it would create a file outside; the last
  // check makes sure that none appeared.
  fs::create_symlink(home_.path() / "outside", root_ / "out");
  // Points to itself, so following it never ends at a file.
  fs::create_symlink("loop", root_ / "loop");
  const auto single = [&](const char* path) {
    return ask("single", {{"path", path}, {"content", "new"}});
  };
  EXPECT_THAT(single("link.md"), HasSubstr("completed"));
  EXPECT_TRUE(fs::is_symlink(root_ / "link.md"));
  EXPECT_EQ(read_file(root_ / "d/real.md"), "new");
  EXPECT_EQ(single("out"), "Upload is outside its workspace");
  EXPECT_THAT(single("loop"), HasSubstr("Too many levels of symbolic links"));
  EXPECT_FALSE(fs::exists(home_.path() / "outside"));
}

TEST_F(TransfersTest, DownloadToAnyPlace) {
  const auto download = [&](const char* action, Json params) {
    return ask(action, std::move(params), "local_file_download");
  };
  const Json to = (root_ / "new/file").string();
  EXPECT_EQ(download("begin", {{"destination", to}}), R"({"id":1})");
  EXPECT_EQ(download("write", {{"id", 1}, {"content", "ab"}}), R"({"id":1})");
  // Without an offset a write counts as one at 0. That suits the first, but 2 bytes have come by
  // now.
  EXPECT_EQ(download("write", {{"id", 1}, {"content", "c"}}), "Download offset mismatch");
  // 2 bytes came and 3 are claimed. The failed download is over: its partial file is gone and the
  // next one gets id 2.
  EXPECT_EQ(download("finish", {{"id", 1}, {"size", 3}}), "Incomplete download");
  EXPECT_TRUE(fs::is_empty(root_ / "new"));
  download("begin", {{"destination", to}});
  download("write", {{"id", 2}, {"content", "ab"}});
  EXPECT_EQ(download("finish", {{"id", 2}, {"size", 2}}), R"({"id":2})");
  EXPECT_EQ(read_file(root_ / "new/file"), "ab");
  // One entry for two downloads: the one that failed was never announced.
  EXPECT_THAT(written_, testing::ElementsAre((root_ / "new/file").string()));
}

TEST(FileReference, BecomesAPath) {
  // Escapes are decoded after "file:" and "computer:" only, and "%zz" stays because it isn't
  // hexadecimal. The slash before a drive letter goes, and so does the placeholder for the
  // workspace folder, which leaves a relative path.
  for (const auto& [reference, path] : std::vector<std::pair<const char*, const char*>>{
           {"file:///a%20b%zz", "/a b%zz"},
           {"file:///c:/x", "c:/x"},
           {"computer://%7B%7BworkspaceFolder%7D%7D/a", "a"},
           {"a%20b", "a%20b"},
           {"marivex://a%20", "marivex://a%20"}}) {
    EXPECT_EQ(normalize_file_reference(reference), path);
  }
  // A scheme or a placeholder alone leaves no path, and %FF gives a byte that UTF-8 never
  // contains.
  for (const char* reference : {"", "file://", "{{workspaceFolder}}/", "file:%FF"}) {
    EXPECT_THROW(normalize_file_reference(reference), Failure) << reference;
  }
}

}  // namespace
}  // namespace brask
