/*
 * Runs the SSH layer against throwaway servers on this machine, against scripts that stand in for
 * docker, and, where only parsing or checking matters, against plain strings. The fixture connects
 * as "c1" before its tests; a test then asks the connections for a CommandTarget and gives it
 * commands to run, or hands it to RemoteFiles or a port forward. Settings, known hosts, keys and
 * the saved list lie in one temporary directory, so a test changes what the server accepts by
 * rewriting a file there. A further SshConnections over the same root plays a restarted program or
 * a second window. Lost connections are made by killing or stopping the process that carries them,
 * so a test must get its id while the connection still answers.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <csignal>
#include <fstream>
#include <functional>

#include "base/async/watched.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/failure_of.h"
#include "base/files/file_lock.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/net/http_client.h"
#include "base/net/sockets/connect.h"
#include "base/net/test_server.h"
#include "base/process/find_program.h"
#include "base/process/process_group.h"
#include "base/rpc/answer_of.h"
#include "ssh/client_config.h"
#include "ssh/commands.h"
#include "ssh/remote_files.h"
#include "ssh/remote_transfers.h"
#include "ssh/ssh_connections.h"
#include "ssh/test_machine.h"
#include "workspaces/files/save_file.h"

namespace brask {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(SshConfig, KnowsWhatHoldsForAHost) {
  const std::string text =
      "Port 1\nHost web db !old\n HostName = 10.0.0.1\n User deploy # admin\n Port abc\n Port "
      "2222\n IdentityFile /keys/a=b\n"
      "Match all\n User nobody\nhost *\n User admin\n ForwardAgent yes\nHost lone !lone\n";
  const auto hosts = ssh_config_hosts(text);
  // The three are "web", "db" and "lone": "!old" only excludes and "*" is a pattern, so neither
  // gives an entry of its own.
  ASSERT_EQ(hosts.size(), 3U);  // "lone" is there through the pattern for all
  // The host's own block comes first and "host *" fills the gaps: the user stays "deploy" though
  // "admin" follows, while the agent comes from the later block. Keywords count in any case, "="
  // may separate them from the value, "# admin" is cut off, "Port abc" is passed over for 2222,
  // and the "=" inside the key path stays.
  EXPECT_EQ(hosts[0], (SshConfigEntry{.host = "web",
                                      .hostname = "10.0.0.1",
                                      .port = 2222,
                                      .user = "deploy",
                                      .identity_file = "/keys/a=b",
                                      .agent = true}));
  // "!old" keeps this host out of the first block. That it gets "admin" and not "nobody" shows
  // that what stands under a Match line isn't taken.
  EXPECT_EQ(find_ssh_host(text, "old")->user, "admin");

  // "%h" in HostName is the name asked for, so "web" becomes "web.example.com"; in IdentityFile it
  // is already that result. "%r" is the user, "%d" and "~" are the home directory, "%%" gives one
  // "%", and the unknown "%x" is left as it stands.
  const auto filled = find_ssh_host(
      "Host *\n HostName %h.example.com\n User ada\n IdentityFile ~/.ssh/%r@%h.key\n"
      " CertificateFile %d/100%%/%x\n",
      "web");
  const std::string home = std::getenv("HOME");
  EXPECT_EQ(filled->hostname, "web.example.com");
  EXPECT_EQ(filled->identity_file, home + "/.ssh/ada@web.example.com.key");
  EXPECT_EQ(filled->certificate_file, home + "/100%/%x");
}

TEST(SshEndpoint, NeverLooksLikeAnOption) {
  // Only builds the target and connects to nothing, so the check must come before ssh is ever
  // started. The result is empty when nothing was thrown.
  const auto fault = [](SshConnectionConfig config) {
    return failure_of([&] { CommandTarget::of(config, {}); });
  };
  // IPv6 addresses may come with brackets, without them, or with a zone such as "%eth0".
  for (const char* host :
       {"[::1]", "fe80::1", "fe80::1%eth0", "192.168.1.20", "build-01.example"}) {
    EXPECT_EQ(fault({.host = host}), "") << host;
  }
  // ssh would read a host with a leading "-" as an option, and this one would start a program. A
  // port has a field of its own, brackets are for IPv6 addresses only, and "%" is for their zone,
  // so "a%b" is refused as well.
  for (const char* host : {"", "-oProxyCommand=x", "a b", "host:22", "[myhost]", "a%b"}) {
    EXPECT_EQ(fault({.host = host}), "Invalid SSH endpoint") << host;
  }
  EXPECT_EQ(fault({.host = "a", .username = "-x"}), "Invalid SSH endpoint");
  // Accounts of a domain have "@" or a backslash in their names, so these can't be turned down
  // along with the odd characters.
  for (const char* user : {"ada@corp.example", "CORP\\ada"}) {
    EXPECT_EQ(fault({.host = "a", .username = user}), "") << user;
  }
  // A jump of blanks counts as none. Otherwise the blanks around the commas are dropped, since ssh
  // takes the list as one word, and a host loses the brackets that only set an address off from a
  // port.
  EXPECT_EQ(fault({.host = "a", .proxy_jump = "  "}), "");
  EXPECT_EQ(CommandTarget::of({.host = "[::1]", .proxy_jump = "a, b"}, {}).ssh->proxy_jump, "a,b");
  EXPECT_EQ(CommandTarget::of({.host = "[::1]"}, {}).ssh->host, "::1");
  EXPECT_EQ(fault({.host = "a", .proxy_jump = "jump1,user@jump2:2222,[2001:db8::1]:22"}), "");
  // Each hop is checked by itself: "a," has an empty one, "@a" and "u@" lack a half, and a port
  // must lie between 1 and 65535, so 0, nothing and 70000 fail. A bare IPv6 address is refused
  // because its last group could be taken for a port.
  for (const char* jump : {"a,", "@a", "u@", "a:0", "a:", "a:70000", "-a", "2001:db8::1"}) {
    EXPECT_EQ(fault({.host = "a", .proxy_jump = jump}), "Invalid SSH endpoint") << jump;
  }
}

// Whatever shell the user has on the other machine hands scripts on to the one that can run them.
TEST(SshCommands, GoThroughAnyShell) {
  // The script has what shells treat differently: quotes within quotes, a backslash, "!",
  // backquotes and line breaks.
  const std::string script = "a='it'\\''s'\nprintf '%s\\t' \"$a\" 1!2 `echo 3`\necho \"\\\"x\\\"\"";
  // The last argument is the line that ssh sends, which a server hands to the user's shell with
  // "-c". The loop below does the same here, without a server.
  const std::string there = CommandTarget::of({.host = "a"}, {}).command(script).arguments.back();
  // tcsh expands "!" even between single quotes and takes no line break within them, so the line
  // must have neither, however the script is packed.
  EXPECT_EQ(there.find_first_of("\n!"), there.npos);
  const TemporaryDirectory files;
  const std::string directory = files / "it's new!";
  std::filesystem::create_directory(directory);
  const std::string terminal =
      CommandTarget::of({.host = "a"}, {}).terminal(directory).arguments.back();
  for (const char* shell : {"sh", "bash", "zsh", "tcsh", "fish"}) {
    // Shells that aren't installed are skipped, so the test covers as many as the machine has.
    if (!find_program(shell, split_search_path(own_search_path()))) continue;
    EXPECT_EQ(run({.program = shell, .arguments = {"-c", there}}).text, "it's\t1!2\t3\t\"x\"\n")
        << shell;
    // The directory has a blank, a quote and "!", and must come through each shell unharmed. SHELL
    // is set so that the outcome doesn't hang on the login shell of whoever runs the test.
    EXPECT_EQ(run({.program = shell,
                   .arguments = {"-c", terminal},
                   .environment = {{"SHELL", "/bin/sh"}},
                   .input = "pwd\n"})
                  .text,
              directory + "\n")
        << shell;
  }
}

class SshTest : public testing::Test, public TestMachine {
 protected:
  // Each test of the fixture thus begins with "c1" connected and with one entry in the saved list;
  // several count on that number.
  void SetUp() override { connect(connections); }

  // The client that carries the connection dies, and leaves its socket behind.
  void kill_carrier(const std::string& id) const {
    // "-O check" asks the client in the background through its control socket. It has to stand
    // before the other arguments, since ssh ends its options at the host.
    auto arguments = ssh_arguments(*connections.target(id).ssh);
    arguments.insert(arguments.begin(), {"-O", "check"});
    // The answer comes on standard error, as "Master running (pid=1234)". The number begins four
    // characters after "pid=", and stol stops at the bracket. SIGKILL leaves the client no chance
    // to remove its socket.
    const std::string said = run({.program = "ssh", .arguments = arguments}).errors;
    ::kill(static_cast<pid_t>(std::stol(said.substr(said.find("pid=") + 4))), SIGKILL);
  }

  // The base classes are built before this member and destroyed after it, so the directory it is
  // given exists for its whole life.
  SshConnections connections{StorageRoots::from_user_root(files.path())};
};

TEST_F(SshTest, ReachesFilesOfTheOtherSide) {
  const RemoteFiles there(connections.target("c1"));
  // The length is given because the text has a zero byte, at which a plain literal would end. The
  // byte 0xFF isn't valid UTF-8, so contents must pass through as bytes.
  const std::string path = files / "it's here/a b.sh", bytes("x\0\xFF\n", 4);
  // The directory "it's here" doesn't exist yet: writing creates it.
  there.write(path, bytes);
  EXPECT_EQ(read_file(path), bytes);
  EXPECT_EQ(there.read(path), bytes);
  ::chmod(path.c_str(), 0750);
  const std::string link = files / "link";
  std::filesystem::create_symlink(path, link);
  // Writing through a link must change the file it leads to. Putting a new file in the place of
  // the link would lose the link, and a new file without care for the old one would lose the mode
  // 0750.
  there.write(link, "new");
  EXPECT_EQ(read_file(path), "new");
  EXPECT_TRUE(std::filesystem::is_symlink(link));
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0750));

  const auto listed = there.list(files / "it's here");
  ASSERT_EQ(listed.size(), 1U);
  EXPECT_EQ(listed[0].path, path);
  EXPECT_EQ(listed[0].size, 3U);
  // What is looked at is the link itself, not its target. A path with nothing there gives an empty
  // result and no failure.
  EXPECT_TRUE(there.look_at(link)->is_symlink);
  EXPECT_FALSE(there.look_at(files / "none"));
  // "mv" would move the file into the directory here; a rename has to refuse instead. It also
  // refuses a name that is taken, and leaves both files as they were.
  EXPECT_THAT(failure_of([&] { there.rename(path, files.path()); }), HasSubstr("is a directory"));
  there.write(files / "taken", "mine");
  EXPECT_THAT(failure_of([&] { there.rename(path, files / "taken"); }),
              HasSubstr("exists already"));
  EXPECT_EQ(*read_file(files / "taken") + *read_file(path), "minenew");
  there.rename(files / "taken", files / "free");
  EXPECT_EQ(read_file(files / "free"), "mine");
  EXPECT_THAT(failure_of([&] { there.write(files.path(), ""); }), HasSubstr("Is a directory"));
  ::mkfifo((files / "pipe").c_str(), 0600);
  // Opening a pipe for writing would wait until somebody reads from it, so it is refused and the
  // call can't hang.
  EXPECT_THAT(failure_of([&] { there.write(files / "pipe", ""); }), HasSubstr("Not a regular"));
  // A shell drops line breaks at the end of what "$(...)" gives. A path handled that way would hit
  // "free" instead, and its "mine" would be gone.
  there.write(files / "free\n", "other");
  EXPECT_EQ(*read_file(files / "free") + *read_file(files / "free\n"), "mineother");
  there.remove(files / "it's here", true);
  EXPECT_FALSE(there.exists(path));
  // Removing what is gone already is no failure.
  there.remove(path, false);
  // The name has a byte that isn't UTF-8, which text can only show as U+FFFD. Somebody who asks to
  // remove the name as shown names no real file, so here "already gone" would be a false success
  // and it must fail.
  std::ofstream(files / "caf\xE9").flush();
  EXPECT_THAT(failure_of([&] { there.remove(files / "caf\uFFFD", false); }), HasSubstr("No such"));
  // Checked for the meaning of the path and not its spelling: "//" is the root too, and "~/" is
  // the home directory, which here is the test's own directory.
  EXPECT_THAT(failure_of([&] { there.remove("//", true); }), HasSubstr("root of the machine"));
  there.write("~/at home", "mine");
  EXPECT_EQ(read_file(files / "at home"), "mine");
  there.remove("~/at home", false);
  EXPECT_FALSE(there.exists(files / "at home"));
  EXPECT_THAT(failure_of([&] { there.remove("~/", true); }), HasSubstr("the user's home"));
}

TEST_F(SshTest, SavedConnectionsHaveNoSecretsAndOthersStay) {
  const auto file = files / "ssh_connections.json";
  ASSERT_EQ(connections.saved().size(), 1U);
  EXPECT_TRUE(connections.saved()[0].last_connected);
  std::string text = *read_file(file);
  // An entry of a kind this code doesn't know is put in front of the one for "c1".
  text.insert(text.find('[') + 1, R"({"id": "old", "kind": "of another version"},)");
  std::ofstream(file) << text;
  // The first "authType" in the text is the one of "c1", as the entry added before has none. So
  // this puts an unknown member into a known entry.
  text.insert(text.find("\"authType\""), R"("color": "red", )");
  std::ofstream(file) << text;
  SshConnectionConfig edited = config();
  edited.auth = AgentAuth{.key_fingerprint = "SHA256:of no agent here"};
  // Saving replaces what it knows of "c1" and has to carry the rest along: the unknown entry and
  // the unknown member stay in the file, though saved() lists just the one connection. It signs in
  // nowhere, so a fingerprint that no agent holds is no hindrance.
  connections.save(edited);
  EXPECT_THAT(*read_file(file), HasSubstr("of another version"));
  EXPECT_THAT(*read_file(file), HasSubstr("red"));
  ASSERT_EQ(connections.saved().size(), 1U);
  EXPECT_TRUE(connections.saved()[0].auth.as<AgentAuth>());
  // The list may also stand there alone.
  const Json stored = parse_json(*read_file(file));
  // Takes the array out of the object around it and stores it bare. Saving must read that form
  // too, and keep the unknown entry in it.
  std::ofstream(file) << write_json(stored["connections"]);
  connections.save(edited);
  EXPECT_EQ(connections.saved().size(), 1U);
  EXPECT_THAT(*read_file(file), HasSubstr("of another version"));

  connections.disconnect("c1");
  EXPECT_EQ(failure_of([&] { connections.target("c1"); }), "SSH connection 'c1' is not connected");
  // Somebody else answers there now.
  std::string known = *read_file(files / "known");
  // The key follows the last space. Six characters some way into it are changed, so that its
  // beginning, which tells the kind of key, stays readable and the key just isn't the server's any
  // more.
  known.replace(known.rfind(' ') + 30, 6, "AAAAAA");
  std::ofstream(files / "known") << known;
  EXPECT_THAT(connections.connect(config()).error.value_or(""), HasSubstr("verification failed"));
}

// Chats, schedules and projects there go by its id.
TEST(SavedConnections, HaveTheirIdsBackWhenTheyAreMadeAnew) {
  const TemporaryDirectory files;
  SavedConnections connections(StorageRoots::from_user_root(files.path()));
  SshConnectionConfig box{.id = "c1", .name = "Box", .host = "box", .username = "jo"};
  connections.put(box, {});
  SshConnectionConfig other = box;
  other.container = ContainerWorkspaceConfig{.name = "web"};
  // As long as "c1" is in the list, the same details get another id, or two entries would share
  // one.
  EXPECT_NE(connections.new_id(box), "c1");
  connections.forget("c1");
  const auto file = files / "ssh_connections.json";
  // After forgetting, neither host nor user may be read in the file, yet the id is found again
  // below. So what is kept must allow a comparison without showing the details.
  EXPECT_THAT(*read_file(file), AllOf(Not(HasSubstr("box")), Not(HasSubstr("jo"))));
  box.name = "The same";
  // What counts is where it leads: a container on the same host is another place, while the
  // changed name of the box makes no difference.
  EXPECT_NE(connections.new_id(other), "c1");
  EXPECT_EQ(connections.new_id(box), "c1");
  connections.put(box, {});
  // The id is taken again, so it is not given a second time.
  EXPECT_NE(connections.new_id(box), "c1");

  // Earlier versions kept where it has led.
  replace_file(file, R"({"connections": [], "storedPasswordIds": [], "forgotten": [{"id": "c1",
      "host": "box", "port": 22, "username": "jo", "proxyJump": null, "proxyCommand": null,
      "container": null, "wsl": null, "machine": "m"}]})");
  // The older record has its details in the clear and must be recognized as well.
  EXPECT_EQ(connections.new_id(box), "c1");
  // The record has "c1" at host "box" on machine "m". For another host a different machine is
  // turned down under this id; with the recorded details it is accepted.
  EXPECT_FALSE(connections.note_machine({.id = "c1", .host = "elsewhere"}, "another"));
  EXPECT_TRUE(connections.note_machine(box, "another"));
}

TEST_F(SshTest, DoesManyThingsAtOnce) {
  const CommandTarget machine = connections.target("c1");
  const RemoteFiles there(machine);
  std::ofstream(files / "local") << "x";
  // Three ways to put "x" into a file: through RemoteFiles, as an upload, and with a command of
  // the user. Each is tried with thirty at once, far more than a server takes on one connection by
  // default.
  const std::function<void(const std::string&)> kinds[] = {
      [&](const std::string& path) { there.write(path, "x"); },
      [&](const std::string& path) {
        upload_path(files / "local", machine, path, [](auto, auto) {});
      },
      [&](const std::string& path) {
        Output output;
        // The command is run inside the callback, so the output has to be carried out through the
        // variable around it.
        machine.run_user_command("printf x > " + path, {}, {}, [&](const Command& it) {
          output = machine.run(it, std::chrono::minutes(1));
        });
        EXPECT_TRUE(output.status.success()) << output.errors;
      }};
  for (const auto& kind : kinds) {
    std::vector<Task<void>> all;
    std::vector<std::string> paths;
    // The list is complete before the first task starts. The tasks refer to its elements, which
    // would move if it still grew.
    for (int at = 0; at < 30; ++at) paths.push_back(files / ("many" + std::to_string(at)));
    for (const std::string& path : paths) all.push_back(spawn([&] { kind(path); }));
    // All tasks are joined before a file is checked, and a failure is reported with its text
    // instead of ending the test.
    for (auto& one : all) EXPECT_EQ(failure_of([&] { one.join(); }), "");
    for (const std::string& path : paths) {
      EXPECT_EQ(read_file(path), "x");
      std::filesystem::remove(path);
    }
  }
}

// The next who uses it needn't connect by hand.
TEST_F(SshTest, GoesWhereTheUserHasCorrectedIt) {
  SshConnectionConfig corrected = config();
  // Port 1 stands for an address where nobody answers. The open connection led to the old address,
  // so target() has to fail now and may not go on using it.
  corrected.port = 1;
  connections.save(corrected);
  EXPECT_THROW(connections.target("c1"), Failure);
  connections.save(config());
  // With the right address saved again, target() connects by itself; nobody calls connect() in
  // between.
  EXPECT_EQ(connections.target("c1").read("", "echo there"), "there\n");
}

// Chats, edits and rules go by its id, and files of two machines may have the same paths.
TEST(SshConnections, AnotherMachineHasAnotherId) {
  if (::geteuid() != 0) GTEST_SKIP() << "nobody else can make such machines";
  const TemporaryDirectory files;
  for (const char* name : {"one", "two", "place"}) std::filesystem::create_directory(files / name);
  std::ofstream(files / "two/notes") << "theirs";
  // Each machine shows its own directory at the same path, "place". Only the second has "notes" in
  // it, so this file tells which of them has answered.
  const TestMachine one(files / "one", files / "place"), two(files / "two", files / "place");
  ::setenv("BRASK_SSH_CONFIG_PATH", (files / "config").c_str(), 1);
  std::ofstream(files / "config") << "UserKnownHostsFile " << (files / "known").string() << "\n";
  SshConnections connections{StorageRoots::from_user_root(files.path())};
  one.connect(connections);

  // This config has the id "c1" as well, so saving it points the first machine's id at the second
  // machine.
  SshConnectionConfig elsewhere = two.config();
  connections.save(elsewhere);
  EXPECT_THAT(failure_of([&] { connections.target("c1"); }), HasSubstr("another machine"));
  // In the first round the saved entry was edited by hand. In the second the machine has its own
  // id already, and the old "c1" form is saved once more. Both must lead to an id other than "c1",
  // and "c1" must be gone from the list.
  for (const char* reason : {"the user has changed it", "an old form of his is still open"}) {
    const std::string id = connections.connect(elsewhere).connection_id.value();
    EXPECT_NE(id, "c1") << reason;
    EXPECT_EQ(RemoteFiles(connections.target(id)).read(files / "place/notes"), "theirs");
    EXPECT_THROW(connections.target("c1"), Failure);
    EXPECT_TRUE(std::ranges::none_of(connections.saved(), [](auto& it) { return it.id == "c1"; }));
    connections.save(elsewhere);
  }
  connections.forget("c1");
  // Back on the first one all is there again.
  SshConnectionConfig back = one.config();
  // Without an id it is like a connection entered anew. The machine is recognized all the same and
  // gets "c1" back, though that was forgotten.
  back.id.clear();
  EXPECT_EQ(connections.connect(back).connection_id, "c1");
  // Now the form carries the id of the second machine but the address of the first. The machine
  // decides, not the id that was handed in.
  back.id = connections.connect(elsewhere).connection_id.value();
  EXPECT_EQ(connections.connect(back).connection_id, "c1");
  EXPECT_FALSE(RemoteFiles(connections.target("c1")).exists(files / "place/notes"));
  // The machine has a new address.
  back = one.config();
  // The reverse case: the address differs but the machine is the same, so the id has to stay.
  back.host = "localhost";
  connections.save(back);
  EXPECT_FALSE(RemoteFiles(connections.target("c1")).exists(files / "place/notes"));
  EXPECT_EQ(connections.connect(back).connection_id, "c1");
}

TEST_F(SshTest, NobodyWaitsInLineForAMachineThatIsSilent) {
  const std::string way = files / "way", tries = files / "tries";
  // Each try adds one line break to the file, so its size in bytes is the number of tries. The
  // script then sleeps and ends without a word from a server.
  replace_file(way, "#!/bin/sh\necho >> " + tries + "\nsleep 1\n", {.mode = 0700});
  SshConnectionConfig silent = config();
  silent.proxy_command = way;
  connections.save(silent);
  std::vector<Task<>> all;
  for (int at = 0; at < 8; ++at) all.push_back(spawn([&] { connections.target("c1"); }));
  for (auto& one : all) EXPECT_THROW(one.join(), Failure);
  // Eight callers want the same connection. If each made its own try after the one before, there
  // would be eight bytes and eight seconds of waiting; fewer bytes mean that callers share the
  // outcome of a try.
  EXPECT_LT(std::filesystem::file_size(tries), 8U);
}

TEST_F(SshTest, KeepsASavedPasswordWhateverHasBecomeOfOthers) {
  SshConnectionConfig other = config();
  other.id = "c2";
  other.auth = PasswordAuth();
  const auto vault = ssh_vault(StorageRoots::from_user_root(files.path())) / "passwords.json";
  connections.save(other, {"secret"});
  EXPECT_TRUE(connections.has_stored_password("c2"));
  // An empty file isn't valid JSON. Saving must cope with that and write the password anew instead
  // of failing.
  std::ofstream(vault, std::ios::trunc).flush();
  connections.save(other, {"secret"});
  EXPECT_THAT(*read_file(vault), HasSubstr("c2"));

  std::ofstream(vault, std::ios::trunc).flush();
  // This connection has no password there, and forgetting it must work even though the file can't
  // be read.
  connections.forget("c1");
  EXPECT_FALSE(connections.find("c1"));
}

// What people have in their login profiles is for their own terminals.
TEST_F(SshTest, ACommandMindsNothingOfTheProfileButItsEnvironment) {
  const CommandTarget there = connections.target("c1");
  std::filesystem::create_directory(files / "work");
  std::ofstream(files / ".bashrc") << "cd /\n";  // which the shell reads for each command
  // The first profile ends normally, so what it exports reaches the command. The second replaces
  // its shell and the third leaves it, so there is no environment to take over, but the command
  // must run anyway. Neither "cd /" nor "hello" may show: the output is the wanted directory and
  // the variable, nothing before them.
  for (const auto& [profile, added] : std::vector<std::pair<const char*, const char*>>{
           {"export ADDED=1; cd /; echo hello", "1"},
           {"export ADDED=1; exec sh", ""},
           {"export ADDED=1; [ -z \"$PS1\" ] && exit", ""}}) {
    std::ofstream(files / ".bash_profile") << profile;
    const Output output = there.run(
        there.user_command("pwd; echo \"$ADDED\"; exit 3", files / "work"), std::chrono::hours(1));
    EXPECT_EQ(output.text, (files / "work").string() + "\n" + added + "\n") << profile;
    EXPECT_EQ(output.status.code, 3) << profile;
  }
}

// Passwords are those of a machine with a list of its own, which only root can make.
void write_passwords(const std::filesystem::path& list, const std::string& mine) {
  // openssl ends its hash with a line break, which would split the entry, so only what stands
  // before it is used. The fields are those of a shadow file, and the name is the one the test
  // runs under.
  const std::string hash = run({.program = "openssl", .arguments = {"passwd", "-6", mine}}).text;
  std::ofstream(list) << ::getpwuid(::geteuid())->pw_name << ":" << hash.substr(0, hash.find('\n'))
                      << ":19000:0:99999:7:::\n";
}

TEST(SshSignIn, TakesASecretOnce) {
  const TemporaryDirectory files;
  const std::string me = ::getpwuid(::geteuid())->pw_name;
  // The quote in the password shows whether it gets through without being mangled by a shell.
  write_passwords(files / "shadow", "open 'sesame");
  std::optional<TestMachine> machine;
  ::geteuid() == 0 ? machine.emplace(files / "shadow", "/etc/shadow") : machine.emplace();
  SshConnections connections(StorageRoots::from_user_root(files.path()));
  SshConnectionConfig config = machine->config();
  const std::string key = machine->files / "user";
  // Puts a pass phrase on the key that had none, so that a sign-in with it needs a secret.
  run({.program = "ssh-keygen",
       .arguments = {"-q", "-p", "-P", "", "-N", "pass phrase", "-f", key}});

  machine->connect(connections, config, {"pass phrase"});
  EXPECT_EQ(connections.target("c1").read("", "echo there"), "there\n");
  // The pass phrase was for that one time: without it, or with a wrong one, the next attempt
  // fails. Such a failure may not take down the connection that is open.
  EXPECT_FALSE(connections.connect(config).success);
  EXPECT_FALSE(connections.connect(config, {"wrong"}).success);
  // The one that stands goes on.
  EXPECT_EQ(connections.target("c1").read("", "echo there"), "there\n");
  EXPECT_EQ(connections.test(config, {"pass phrase"})["success"], true);

  // The rest needs a password list of the machine's own. Without root the server started above has
  // none, so the test ends after the part about the key.
  if (::geteuid() != 0) return;
  config.auth = PasswordAuth();
  // The same words without the quote are a different password. This would succeed if the quote got
  // lost on both ways.
  EXPECT_FALSE(connections.connect(config, {"open sesame"}).success);
  EXPECT_TRUE(connections.connect(config, {"open 'sesame"}).success);
  // Removes the files that ssh was started with. The next target() has to make them anew,
  // including whatever a sign-in needs.
  std::filesystem::remove_all(connections.target("c1").ssh->settings.parent_path());
  EXPECT_EQ(run(connections.target("c1").user_command("echo there")).text, "there\n");
  {
    // A new object over the same root has only what was stored, so that it connects shows the
    // password was kept.
    SshConnections after_restart(StorageRoots::from_user_root(files.path()));
    EXPECT_TRUE(after_restart.has_stored_password("c1"));
    EXPECT_EQ(after_restart.target("c1").read("", "echo there"), "there\n");
    // It is for that machine alone.
    SshConnectionConfig other = config;
    // "localhost" is the same server under another name. The stored password still isn't used, as
    // it belongs to the address it was given for.
    other.host = "localhost";
    EXPECT_EQ(after_restart.test(other)["success"], false);
    EXPECT_EQ(after_restart.test(config)["success"], true);
    // Forgetting takes the password along, so connecting fails until it is given again.
    after_restart.forget("c1");
    EXPECT_FALSE(after_restart.connect(config).success);
    EXPECT_TRUE(after_restart.connect(config, {"open 'sesame"}).success);
  }
  // Stands in for docker and prints one container, with columns parted by tabs. It has to be
  // executable, hence the mode.
  replace_file(files / "docker", "#!/bin/sh\nprintf '1\\tbox\\tx\\tUp\\trunning\\n'\n",
               {.mode = 0700});
  Router router;
  add_ssh_commands(router, connections);
  Json asked = to_json(config);
  asked.member("auth").set("password", "open 'sesame");
  asked.set("container", {{"name", "box"},
                          {"access", "auto"},
                          {"local", false},
                          {"shell", "sh"},
                          {"dockerPath", (files / "docker").string()},
                          {"interactive", false}});
  EXPECT_THAT(answer_of(router, "ssh_list_docker_containers", write_json(asked), EventBus(1)),
              HasSubstr("\"name\":\"box\""));
  // A server takes no more than ten commands on one connection.
  std::vector<Task<std::string>> many;
  // Fourteen at once go past the limit, so they only succeed when further connections are opened,
  // and those need the password again without asking.
  for (int i = 0; i < 14; ++i) {
    // The target is captured by value and fetched before the task starts, one after the other on
    // this thread.
    many.push_back(spawn([&, there = connections.target("c1")] {
      return run(there.user_command("sleep 2; echo there")).text;
    }));
  }
  for (auto& one : many) EXPECT_EQ(one.join(), "there\n");
  // Neither does a terminal need to be among them.
  std::vector<std::unique_ptr<Child>> others;
  // Ten commands that stay open. "echo" sends one byte as a sign that the command runs on the
  // other side, and "cat" then waits until its input is closed.
  while (others.size() < 10) {
    Command other = connections.target("c1").command("echo; cat");
    other.pipe_input = other.pipe_output = true;
    others.push_back(std::make_unique<Child>(other));
    std::array<char, 1> begun;
    read_some(others.back()->output.get(), begun);
  }
  // With those ten still open a terminal must get a place as well; its exit status 7 shows that a
  // real shell has run.
  Command terminal = connections.target("c1").terminal("");
  terminal.input = "exit 7\n";
  EXPECT_EQ(run(terminal).status.code, 7);
  others.clear();
  // On the way nobody else hears of it.
  std::ofstream(machine->files / "config", std::ios::app) << "PubkeyAuthentication no\n";
  // The way now leads through the same server as a jump host. Its key sign-in was just turned off
  // for the client, so only the password would help there, and that is meant for the destination
  // alone.
  config.proxy_jump = me + "@localhost:" + std::to_string(machine->port);
  EXPECT_THAT(connections.connect(config, {"open 'sesame"}).error.value_or(""),
              AllOf(HasSubstr("Permission denied"), HasSubstr("aren't given the password")));
  // Goes through whatever the test has left on disk and finds the password in no file as plain
  // text.
  for (const auto& file : std::filesystem::recursive_directory_iterator(files.path())) {
    if (!file.is_regular_file()) continue;
    EXPECT_THAT(read_file(file.path()).value_or(""), Not(HasSubstr("sesame"))) << file.path();
  }
}

// A server counts what is tried after that, and an empty answer as well.
TEST(SshSignIn, TriesNoPasswordThatWasChanged) {
  if (::geteuid() != 0) GTEST_SKIP() << "nobody else can make such a machine";
  const TemporaryDirectory files;
  write_passwords(files / "shadow", "old");
  const TestMachine machine(files / "shadow", "/etc/shadow");
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  // Both objects share the stored passwords, but each has its own connections in memory.
  SshConnections connections(roots), other_window(roots);
  SshConnectionConfig config = machine.config();
  config.auth = PasswordAuth();
  machine.connect(connections, config, {"old"});
  const auto lose_connection = [&] {
    // The parent of the remote shell is the server's process for this connection; killing it cuts
    // the line. doubt() reports the suspicion, so that the loss is found without a command having
    // to fail first.
    const std::string carrier = connections.target("c1").read("", "echo $PPID");
    ::kill(static_cast<pid_t>(std::stol(carrier)), SIGKILL);
    connections.doubt("c1");
  };
  write_passwords(files / "shadow", "new");
  // The other window stores the new password. The first window, which signed in with the old one,
  // has to take what is stored now when it connects again, or it would be refused.
  machine.connect(other_window, config, {"new"});
  lose_connection();
  CommandTarget there = connections.target("c1");
  EXPECT_EQ(there.read("", "echo there"), "there\n");

  // ssh asks the program in SSH_ASKPASS for a password. If the command's environment has no such
  // entry, no password is offered.
  const auto is_tried = [&] { return there.command("").environment.contains("SSH_ASKPASS"); };
  // A command that itself uses ssh may print just this and end with 255. It says nothing about the
  // sign-in here, so the password must be kept.
  const char* const refused_elsewhere = "echo 'x: Permission denied (publickey).' >&2; exit 255";
  there.run(there.user_command(refused_elsewhere), std::chrono::minutes(1));
  EXPECT_TRUE(is_tried());

  // As a page in a browser that asks again and again.
  const PortForward forward = connections.forwards.start({.remote_port = 1}, there);
  write_passwords(files / "shadow", "newest");
  lose_connection();
  std::array<char, 1> nothing;
  // A visitor of the forwarded port makes the forward use the lost connection, and so the outdated
  // password. The read gives 0 because the connection is closed without an answer.
  const Descriptor page = connect_to("127.0.0.1:" + std::to_string(forward.local_port));
  EXPECT_EQ(read_some(page.get(), nothing), 0U);
  // The refusal is noted in the background, so this waits until the target stops offering the
  // password, a minute at most.
  for (const Deadline end = after(std::chrono::minutes(1)); is_tried();) {
    ASSERT_LT(Clock::now(), end);
    sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_THROW(connections.target("c1"), Failure);
  EXPECT_FALSE(connections.has_stored_password("c1"));

  machine.connect(connections, config, {"newest"});
  there = connections.target("c1");
  write_passwords(files / "shadow", "last");
  lose_connection();
  // The first finds the shell gone that has waited.
  for (int call = 0; call < 2; ++call) EXPECT_FALSE(there.run("true").status.success());
  EXPECT_FALSE(is_tried());
}

TEST_F(SshTest, ConnectsAgainAsLongAsTheUserWants) {
  // Nobody connects by hand here: the store says that the user was connected, and target() follows
  // it.
  SshConnections after_restart(StorageRoots::from_user_root(files.path()));
  const CommandTarget there = after_restart.target("c1");
  // The scripts share a shell that waits for them, so one may not spoil it for the next: a failed
  // "cd", an "exit 3", an unclosed bracket and a quote each have to leave it usable.
  EXPECT_EQ(there.read("", "echo there; cd /nowhere || printf a"), "there\na");
  EXPECT_EQ(there.run("exit 3").status.code, 3);
  EXPECT_EQ(there.run("(").status.success(), false);
  EXPECT_EQ(there.read("", "printf '%s' \"it's\""), "it's");
  // The shell that waited is gone.
  EXPECT_EQ(there.run("kill -9 $PPID; kill -9 $$; sleep 1").status.code, kLostConnection);
  EXPECT_EQ(there.read("", "echo there"), "there\n");
  // Without an id this ends all connections. It is stored, so an object made later doesn't connect
  // by itself either, until the user does so.
  after_restart.disconnect(std::nullopt);
  EXPECT_THROW(after_restart.target("c1"), Failure);
  SshConnections later(StorageRoots::from_user_root(files.path()));
  EXPECT_THROW(later.target("c1"), Failure);
  EXPECT_TRUE(later.connect(config()).success);
}

// Whoever tries again by himself would have the user locked out there.
TEST_F(SshTest, KnowsThatItsMachineRefusesTheUser) {
  const std::string way = files / "way", tries = files / "tries";
  // "sshd -i" serves one connection over its standard input and output, so no port is needed. The
  // line break written before counts the sign-ins, one byte for each.
  replace_file(way,
               "#!/bin/sh\necho >> " + tries + "\nexec /usr/sbin/sshd -i -f " +
                   (files / "sshd").string() + "\n",
               {.mode = 0700});
  SshConnectionConfig counted = config();
  counted.proxy_command = way;
  ASSERT_TRUE(connections.connect(counted).success);
  const std::string carrier = connections.target("c1").read("", "echo $PPID");
  const std::string key = read_file(files / "user.pub").value();
  // The server accepts the keys in this file. With only a remark in it, nobody gets in.
  replace_file(files / "user.pub", "# nobody\n");
  auto tried = std::filesystem::file_size(tries);
  ::kill(static_cast<pid_t>(std::stol(carrier)), SIGKILL);
  // As an agent that goes on all the same.
  std::string failure;
  for (int call = 0; call < 6; ++call) {
    failure = failure_of([&] { connections.target("c1").read("", "echo there"); });
  }
  EXPECT_THAT(failure, AllOf(HasSubstr("'c1' is not connected: "), HasSubstr("Permission denied")));
  // Six calls, but one byte more: the first refusal is remembered, and the others fail with its
  // reason without reaching the server.
  EXPECT_EQ(std::filesystem::file_size(tries), tried + 1);
  EXPECT_TRUE(connections.is_refused("c1"));
  SshConnections after_restart(StorageRoots::from_user_root(files.path()));
  tried = std::filesystem::file_size(tries);
  for (int call = 0; call < 3; ++call) {
    EXPECT_THROW(after_restart.target("c1"), Failure);
    EXPECT_THROW(connections.target("c1"), Failure);
  }
  // The new object has to find out for itself and costs one try. The old one still remembers and
  // costs none, so six calls add one byte again.
  EXPECT_EQ(std::filesystem::file_size(tries), tried + 1);
  replace_file(files / "user.pub", key);
  // A connect by the user does try again and clears the refusal. The other object notices that
  // too, and its next target() succeeds.
  EXPECT_TRUE(connections.connect(config()).success);
  EXPECT_FALSE(connections.is_refused("c1"));
  EXPECT_EQ(after_restart.target("c1").read("", "echo there"), "there\n");
}

TEST_F(SshTest, AShortScriptWaitsForNoLongOnes) {
  const CommandTarget there = connections.target("c1");
  std::vector<Task<Output>> busy;
  // Six scripts occupy their shells for a hundred seconds. The short one must get a shell of its
  // own and not stand in line behind them.
  for (int i = 0; i < 6; ++i) {
    busy.push_back(spawn([&] { return there.run("sleep 100", {}, std::chrono::hours(1)); }));
  }
  EXPECT_EQ(there.read("", "echo there"), "there\n");
}

// As a server that an agent starts.
TEST_F(SshTest, ACommandEndsAlsoWhenItLeavesSomethingRunning) {
  const CommandTarget there = connections.target("c1");
  const Deadline start = Clock::now();
  // The sleep inherits the command's output and holds it open for 300 seconds. Waiting for the end
  // of the output would thus take that long; the limit of two minutes below shows that the end of
  // the command itself counts.
  const Output output = run(there.user_command("sleep 300 & echo $!; echo to errors >&2; exit 3"),
                            {.time = std::chrono::minutes(4)});
  EXPECT_LT(Clock::now() - start, std::chrono::minutes(2));
  EXPECT_EQ(output.errors, "to errors\n");
  EXPECT_EQ(output.status.code, 3);
  // The kill succeeds only if the process still lives, so it shows that what was left running
  // wasn't ended, and cleans up as well.
  EXPECT_EQ(::kill(static_cast<pid_t>(std::stol(output.text)), SIGKILL), 0);
}

TEST_F(SshTest, WhatACommandLeavesRunningMaySaySomething) {
  const std::string done = files / "done";
  // The rest speaks three seconds after its command has ended. With a broken pipe the first "echo"
  // would kill it, and "done" would not be written.
  run(connections.target("c1").user_command("(sleep 3; echo a; echo b >&2; echo c >" + done +
                                            ") & echo started"));
  for (const Deadline end = after(std::chrono::minutes(1)); !read_file(done);) {
    ASSERT_LT(Clock::now(), end);
    sleep_for(std::chrono::milliseconds(10));
  }
}

TEST_F(SshTest, WhatRunsOnABusyMachineGoesOn) {
  SshConnectionConfig impatient = config();
  // A short time limit, so that the test needn't wait long until the stopped process is held to be
  // silent.
  impatient.options->connect_timeout_secs = 5;
  connect(connections, impatient);
  const CommandTarget there = connections.target("c1");
  const auto carrier = static_cast<pid_t>(std::stol(there.read("", "echo $PPID")));
  Command command = there.command("echo begun; read -r line; echo \"$line\"");
  command.pipe_input = command.pipe_output = true;
  Child work(command);
  std::array<char, 100> said;
  // "begun" and its line break are six bytes. Once they are here, the command runs on the
  // connection that is stopped next.
  EXPECT_EQ(read_some(work.output.get(), said), 6U);
  ::kill(carrier, SIGSTOP);
  connections.doubt("c1");
  // The carrier is stopped and can't answer, so this must go over a new connection. The old one
  // may not be ended for that: its command gets its line after SIGCONT and answers.
  EXPECT_EQ(connections.target("c1").read("", "echo there"), "there\n");
  ::kill(carrier, SIGCONT);
  write_all(work.input.get(), "done\n");
  EXPECT_EQ(std::string(said.data(), read_some(work.output.get(), said)), "done\n");
}

TEST_F(SshTest, StaysEndedWhateverIsUnderWay) {
  const std::string carrier = connections.target("c1").read("", "echo $PPID");
  const auto signal = [&](int number) { ::kill(static_cast<pid_t>(std::stol(carrier)), number); };
  // A stopped carrier keeps the check that follows in suspense for as long as the test wants.
  signal(SIGSTOP);
  connections.doubt("c1");
  auto looking = spawn([&] { return failure_of([&] { connections.target("c1"); }); });
  // Gives the other task time to be in the middle of its check. Then the user disconnects, and
  // only after that does the carrier answer; the good news may not bring the connection back.
  sleep_for(std::chrono::milliseconds(100));
  connections.disconnect("c1");
  signal(SIGCONT);
  EXPECT_EQ(looking.join(), "SSH connection 'c1' is not connected");
  EXPECT_FALSE(connections.find("c1"));
}

TEST(SshFiles, TakeNoBrokenAnswerForAWholeOne) {
  const TemporaryDirectory files;
  // The first three arguments belong to docker, the rest is the command. Its answer is cut after
  // 60 bytes and the status is a failure, as when the line breaks in the middle.
  replace_file(files / "docker", "#!/bin/sh\nshift 3\n\"$@\" | head -c 60\nexit 1\n",
               {.mode = 0700});
  const RemoteFiles there(CommandTarget{
      .container = CommandTarget::Container{.program = files / "docker", .name = "x"}});
  EXPECT_THROW(there.exists(files.path()), Failure);
  EXPECT_THROW(there.list("/usr"), Failure);
  // The long name makes the path alone exceed 60 bytes. The file doesn't exist, but a cut answer
  // may not be taken to say so.
  EXPECT_THROW(there.look_at(files / std::string(60, 'x')), Failure);
}

// A machine that has these programs, and otherwise those of this one.
CommandTarget with_programs(const TemporaryDirectory& directory,
                            const std::map<std::string, std::string>& programs) {
  for (const auto& [name, script] : programs) {
    replace_file(directory / name, "#!/bin/sh\n" + script, {.mode = 0700});
  }
  // Drops docker's own three arguments and runs the rest here, with the directory put before the
  // others in PATH. So the given scripts win over the real programs of the same name. The
  // directory must outlive the target, which only holds the path.
  replace_file(directory / "docker",
               "#!/bin/sh\nshift 3\nPATH=" + directory.path().string() + ":$PATH exec \"$@\"\n",
               {.mode = 0700});
  return {.container = CommandTarget::Container{.program = directory / "docker", .name = "x"}};
}

// Each window has a daemon of its own. What one of them saves while another compares would be lost.
TEST(SshFiles, AreComparedAndReplacedByOneAtATime) {
  const TemporaryDirectory files;
  std::ofstream(files / "a") << "old";
  // Plays the other daemon by holding the lock that a write needs.
  auto other = lock_directory(files.path());
  const auto writing = spawn([&] {
    // The write is bound to the content "old" by its hash. A target without a container or an
    // address is this machine itself.
    EXPECT_THROW(RemoteFiles(CommandTarget()).write(files / "a", "mine", sha256_hex("old")),
                 FileConflict);
  });
  // Lets the writer reach the lock. If it compared before waiting, it would have seen "old" by now
  // and would overwrite "theirs" after the release; it has to compare once it holds the lock.
  sleep_for(std::chrono::milliseconds(300));
  std::ofstream(files / "a") << "theirs";
  other.reset();
  wait_for(writing.end());
  EXPECT_EQ(read_file(files / "a"), "theirs");
}

TEST(SshFiles, StayAsTheyWereWhereNothingMoreFits) {
  const TemporaryDirectory files, programs;
  std::ofstream(files / "full") << "old";
  const std::string second = files / "second";
  // "mv" fails, so a finished file can't be moved into place and the content must go in directly.
  // The first "cat" whose output is the file "full" writes "ne" and fails, as on a full disk; the
  // file "second" records that, and later calls go to the real program.
  const RemoteFiles there(with_programs(
      programs,
      {{"mv", "exit 1"},
       {"cat", "case $(readlink /proc/$$/fd/1) in */full) [ -e " + second + " ] || { : > " +
                   second + "; printf ne; exit 1; } ;; esac; exec /bin/cat \"$@\""}}));
  EXPECT_THROW(there.write(files / "full", "new"), Failure);
  // The half-written "ne" has been undone from what was kept of the old content.
  EXPECT_EQ(read_file(files / "full"), "old");
  there.write(files / "full", "new");
  EXPECT_EQ(read_file(files / "full"), "new");
}

TEST(SshConnections, SayWhyThereIsNoShell) {
  const TemporaryDirectory files;
  // The container's shell only prints a sentence and ends. That sentence is the best reason there
  // is, so it has to be the error, with nothing added.
  const auto docker = with_programs(files, {{"sh", "echo This account is not available; exit 1"}});
  SshConnections connections(StorageRoots::from_user_root(files.path()));
  const ContainerWorkspaceConfig container{
      .name = "x", .local = true, .docker_path = docker.container->program};
  EXPECT_EQ(connections.connect({.host = "x", .container = container}).error,
            "This account is not available");
}

// Containers on two hosts, made from one image: it has no keys, and an empty machine-id.
TEST(SshConnections, TellContainersOfOneImageApart) {
  const TemporaryDirectory files;
  // "cat" prints nothing, so whatever is read with it to know a machine is empty. "uname" gives
  // the name in a file that the test changes.
  const auto docker =
      with_programs(files, {{"cat", ":"}, {"uname", "exec /bin/cat " + (files / "name").string()}});
  SshConnections connections(StorageRoots::from_user_root(files.path()));
  const auto connect = [&](const std::string& host) {
    std::ofstream(files / "name") << host << "\n";
    const ContainerWorkspaceConfig container{
        .name = "web", .local = true, .docker_path = docker.container->program};
    // Both calls ask for "c1". The first gets it, but the second may not, though the container's
    // name is the same: empty marks that agree are no proof of one machine.
    return connections.connect({.id = "c1", .host = host, .container = container}).connection_id;
  };
  EXPECT_EQ(connect("one"), "c1");
  EXPECT_NE(connect("two"), "c1");
}

// As on a Mac, and in many containers.
TEST(SshFiles, AreTheSameWithoutGnusFind) {
  const TemporaryDirectory files, programs;
  const RemoteFiles there(with_programs(programs, {{"find", "exit 1"}}));
  const RemoteFiles here{CommandTarget()};
  // In an empty directory a shell leaves "*" as it is, which must not be listed as a file.
  EXPECT_TRUE(there.list(files.path()).empty());
  std::filesystem::create_directory(files / "d");
  // Names that a listing by shell easily gets wrong: a hidden one, one like an option with a blank
  // in it, one over two lines, and one that is a pattern itself.
  for (const char* name : {".hidden", "-a b", "c\nd", "*"}) std::ofstream(files / name) << name;
  std::filesystem::create_symlink("-a b", files / "link");
  std::filesystem::create_symlink("nowhere", files / "gone");
  const auto all = there.list(files.path());
  // Four files, a directory and two links, of which "gone" leads nowhere and must be listed all
  // the same.
  EXPECT_EQ(all.size(), 7U);
  // "here" has the real "find", "there" one that fails. Comparing the written form covers each
  // field and the order as well.
  EXPECT_EQ(write_json(to_json(all)), write_json(to_json(here.list(files.path()))));
  for (const auto& it : all) {
    EXPECT_EQ(write_json(to_json(*there.look_at(it.path))), write_json(to_json(it)));
  }
}

TEST(SshConnections, TidyUpAfterKilledDaemons) {
  const TestMachine machine;
  const auto left = std::filesystem::temp_directory_path() / ("brask-ssh-test" + new_hex_id());
  const auto age = [&](const std::filesystem::path& path) {
    // Both times are set to one second after the epoch, far older than a living connection's files
    // would be.
    const timespec old[] = {{.tv_sec = 1}, {.tv_sec = 1}};
    ::utimensat(AT_FDCWD, path.c_str(), old, 0);
  };
  std::filesystem::create_directory(left);
  age(left);
  SshConnections living(StorageRoots::from_user_root(machine.files.path()));
  // Connecting clears away old directories of this kind in the temporary directory.
  machine.connect(living);
  // Another program may be just removing it.
  while (std::filesystem::exists(left)) sleep_for(std::chrono::milliseconds(5));
  const std::filesystem::path own = living.find("c1")->target.ssh->settings.parent_path();
  // Looks just as old, but is still in use by the first object. Age alone may not decide, or a
  // long-running program would lose its files.
  age(own);
  SshConnections other(StorageRoots::from_user_root(machine.files.path()));
  machine.connect(other);
  EXPECT_TRUE(std::filesystem::exists(own));
}

// Some systems empty "/tmp" while we run.
TEST_F(SshTest, ConnectsWithoutTheFilesOfBefore) {
  const auto tidy_up = [&] {
    // Has to be called while connected, as the directory is taken from the connection's own
    // target.
    std::filesystem::remove_all(connections.target("c1").ssh->settings.parent_path());
  };
  tidy_up();
  EXPECT_EQ(run(connections.target("c1").user_command("echo there")).text, "there\n");
  tidy_up();
  // Here the files are gone when the user connects by hand, a different path from target(), which
  // the case before has covered.
  EXPECT_EQ(connections.connect(config()).error.value_or(""), "");
  EXPECT_EQ(connections.target("c1").read("", "echo there"), "there\n");
}

TEST_F(SshTest, TakesOneKeyOfAnAgent) {
  // "-D" keeps the agent in the foreground, so it is a child of the test and doesn't outlive it
  // unseen.
  const Child agent({.program = "ssh-agent", .arguments = {"-D", "-a", files / "agent"}});
  ::setenv("SSH_AUTH_SOCK", (files / "agent").c_str(), 1);
  // It may take a moment until the agent listens.
  while (!run({.program = "ssh-add", .arguments = {"-q", files / "host", files / "user"}})
              .status.success()) {
    sleep_for(std::chrono::milliseconds(5));
  }
  // Without the private file, only the agent can sign with this key. The public half stays, for
  // the server and for the fingerprint.
  std::filesystem::rename(files / "user", files / "gone");
  const auto fingerprint = [&](const char* key) {
    // The line reads like "256 SHA256:abc name (KIND)"; the second word is the fingerprint.
    std::string text = run({.program = "ssh-keygen", .arguments = {"-lf", files / key}}).text;
    text.erase(0, text.find(' ') + 1);
    return text.substr(0, text.find(' '));
  };
  SshConnectionConfig config = this->config();
  config.auth = AgentAuth{.key_fingerprint = fingerprint("user.pub")};
  EXPECT_EQ(connections.connect(config).error.value_or(""), "");
  // The agent also holds the key that would be let in, but the one chosen here isn't accepted. It
  // must fail and not fall back on the other.
  config.auth = AgentAuth{.key_fingerprint = fingerprint("host.pub")};
  EXPECT_THAT(connections.connect(config).error.value_or(""), HasSubstr("Permission denied"));
  config.auth = AgentAuth{.key_fingerprint = "SHA256:x"};
  EXPECT_THAT(connections.connect(config).error.value_or(""), HasSubstr("has no identity"));
  ::unsetenv("SSH_AUTH_SOCK");
}

TEST_F(SshTest, GoesThroughAnotherMachine) {
  // The hosts on the way don't use the connection's own key setting, so the client's settings have
  // to name it for them.
  std::ofstream(files / "config", std::ios::app) << "IdentityFile " << (files / "user") << "\n";
  SshConnectionConfig far = config();
  far.id = "far";
  const std::string there = far.username + "@localhost:" + std::to_string(port);
  // Two hops, both this same server: "localhost" and "127.1" differ as names but lead to the same
  // place.
  far.proxy_jump = there + "," + far.username + "@127.1:" + std::to_string(port);
  far.options = SshConnectionOptions{.connect_timeout_secs = 40};
  EXPECT_EQ(connections.connect(far).error.value_or(""), "");
  EXPECT_EQ(connections.target("far").read("", "echo there"), "there\n");
  // Hosts on the way have as long to answer. They go by these settings alone.
  const std::string settings = connections.target("far").ssh->settings;
  // "-G" prints the settings that ssh would use for a host and connects to nothing. "between" is
  // an arbitrary name, so the limit holds for whatever host is on the way.
  EXPECT_THAT(run({.program = "ssh", .arguments = {"-F", settings, "-G", "between"}}).text,
              HasSubstr("\nconnecttimeout 40\n"));
  far.proxy_jump.reset();
  // The same way by means of a command in place of a jump: "-W" ties its input and output to the
  // destination.
  far.proxy_command = "ssh -F " + (files / "config").string() + " -W %h:%p ssh://" + there;
  EXPECT_EQ(connections.connect(far).error.value_or(""), "");
  EXPECT_EQ(connections.target("far").read("", "echo there"), "there\n");
}

// It may be a company's only way in, and lock out who tries too often.
TEST_F(SshTest, AsksAHostOnTheWayOnceOnly) {
  const std::string jump = config().username + "@localhost:" + std::to_string(port);
  std::ofstream(files / "config", std::ios::app)
      << "IdentityFile " << (files / "user")
      << "\nHost by-settings\n HostName 127.0.0.1\n ProxyJump " << jump << "\n";
  const ReservedPort off;
  SshConnectionConfig far = config();
  far.id = "far";
  far.proxy_jump = jump;
  const auto fails = [&](SshConnectionConfig wanted, const char* why) {
    // visits() counts who comes to the server. One more after a failed connect means that no
    // second try was made to learn the reason.
    const int before = visits();
    EXPECT_THAT(connections.connect(std::move(wanted)).error.value_or(""), HasSubstr(why));
    EXPECT_EQ(visits(), before + 1) << why;
  };
  SshConnectionConfig closed = far, unknown = far, by_settings = far;
  // Here the jump host lets the user in, but nobody listens at the destination.
  closed.port = off.number();
  fails(closed, "forwarding failed");
  unknown.host = "nobody.invalid";
  fails(unknown, "forwarding failed");
  by_settings.host = "by-settings";
  // The jump now stands only in the client's settings and not in the config, and must be treated
  // the same way.
  by_settings.proxy_jump.reset();
  EXPECT_EQ(connections.connect(by_settings).error.value_or(""), "");

  ASSERT_EQ(connections.connect(far).error.value_or(""), "");
  const std::string key = read_file(files / "user.pub").value();
  replace_file(files / "user.pub", "# nobody\n");
  fails(far, "Permission denied");
  fails(by_settings, "Permission denied");

  // As an agent that goes on all the same.
  Router router;
  add_remote_file_commands(router, connections);
  const auto execute = [&] {
    return answer_of(router, "remote_execute", R"({"connectionId":"far","command":"echo there"})",
                     EventBus(1));
  };
  kill_carrier("far");
  const int before = visits();
  // The first call finds the line cut, tries once and is refused. "hasn't begun" tells the caller
  // that the command can't have had an effect. The calls after it fail without a visit.
  EXPECT_THAT(execute(), AllOf(HasSubstr("hasn't begun"), HasSubstr("Permission denied")));
  EXPECT_FALSE(connections.find("far"));
  for (int call = 0; call < 3; ++call) {
    EXPECT_THAT(execute(), AllOf(HasSubstr("not connected: "), HasSubstr("Permission denied")));
  }
  EXPECT_EQ(visits(), before + 1);
  replace_file(files / "user.pub", key);
  EXPECT_EQ(connections.connect(far).error.value_or(""), "");
  EXPECT_THAT(execute(), HasSubstr("there"));
}

// A window asks for many things at once, and a machine that refuses the user counts each time.
TEST_F(SshTest, SignsInOnceForAllWhenTheLineWasCut) {
  // The round with the refusal has to come last, since it leaves the server without an accepted
  // key.
  for (const bool is_refused : {false, true}) {
    const CommandTarget machine = connections.target("c1");
    const std::string carrier = machine.read("", "echo $PPID");
    if (is_refused) replace_file(files / "user.pub", "# nobody\n");
    ::kill(static_cast<pid_t>(std::stol(carrier)), SIGKILL);
    while (SshClientDirectory::is_carried(machine)) sleep_for(std::chrono::milliseconds(5));
    const int before = visits();
    std::vector<Task<std::string>> all;
    while (all.size() < 8) {
      all.push_back(
          spawn([&] { return failure_of([&] { connections.target("c1").read("", "true"); }); }));
    }
    const auto failed = std::ranges::count_if(all, [](auto& it) { return !it.join().empty(); });
    EXPECT_EQ(failed, is_refused ? 8 : 0);
    // Eight callers share one sign-in, and in the second round also its refusal, so there is one
    // visit in either case.
    EXPECT_EQ(visits(), before + 1);
  }
}

TEST_F(SshTest, SaysWhatWentWrongAndNothingElse) {
  EXPECT_EQ(failure_of([&] { connections.target("c1").read("Failed to look", "exit 3"); }),
            "Failed to look: exit 3");
  EXPECT_EQ(failure_of([&] {
              connections.target("c1").read("Failed to look", "kill -KILL $PPID; sleep 9");
            }),
            "Failed to look: The connection is lost");
  // As most people have it, who come to a machine for the first time.
  replace_file(files / "config", "UserKnownHostsFile " + (files / "new").string() + "\n");
  replace_file(files / "user.pub", "# nobody\n");
  EXPECT_THAT(connections.connect(config()).error.value_or(""),
              testing::StartsWith(config().username + "@127.0.0.1: Permission denied"));
}

TEST_F(SshTest, SaysThatNothingHasRunOnAMachineThatIsOff) {
  Router router;
  add_remote_file_commands(router, connections);
  kill_carrier("c1");
  // With the carrier dead and the server gone, the command can't even be sent. The message has to
  // say so, and not leave open whether it has run.
  server.reset();
  EXPECT_THAT(
      answer_of(router, "remote_execute", R"({"connectionId":"c1","command":"true"})", EventBus(1)),
      AllOf(HasSubstr("hasn't begun"), HasSubstr("Connection refused")));
}

// The user leaves, or has no use for it any more, before the machine has answered.
TEST_F(SshTest, StaysAwayFromWhatWasGivenUpMeanwhile) {
  const std::string way = files / "way", begun = files / "begun", come = files / "come";
  // The script reports that it was started, and lets the server answer only when "come" is there.
  // So the test can act at a moment when the connect is certainly under way.
  replace_file(way,
               "#!/bin/sh\n: > " + begun + "\nwhile [ ! -e " + come +
                   " ]; do sleep 0.05; done\nexec /usr/sbin/sshd -i -f " +
                   (files / "sshd").string() + "\n",
               {.mode = 0700});
  SshConnectionConfig slow = config();
  slow.id = "slow";
  slow.proxy_command = way;
  for (const bool forgets : {false, true}) {
    for (const auto& file : {begun, come}) std::filesystem::remove(file);
    auto connecting = spawn([&] { return connections.connect(slow); });
    while (!std::filesystem::exists(begun)) sleep_for(std::chrono::milliseconds(5));
    forgets ? connections.forget("slow") : connections.disconnect("slow");
    std::ofstream(come).flush();
    // The server answers after the user gave up. The connect must end without success and leave
    // neither a connection nor a second saved entry.
    EXPECT_FALSE(connecting.join().success);
    EXPECT_FALSE(connections.find("slow"));
    EXPECT_EQ(connections.saved().size(), 1U);
  }
  // "come" still exists, so the script doesn't wait now. Giving up earlier doesn't stand in the
  // way of a new connect.
  EXPECT_TRUE(connections.connect(slow).success);
}

TEST_F(SshTest, WhatWasGivenUpHereIsBackWhenAnotherWindowConnectsIt) {
  SshConnections other_window(StorageRoots::from_user_root(files.path()));
  for (const bool forgets : {false, true}) {
    // Both ways end "c1" in this object. What the other window then stores makes target() work
    // here again without a connect of its own.
    forgets ? connections.forget("c1") : connections.disconnect("c1");
    EXPECT_THROW(connections.target("c1"), Failure);
    connect(other_window);
    EXPECT_EQ(failure_of([&] { connections.target("c1"); }), "");
  }
}

TEST_F(SshTest, TakesAlongWhatRunsThereWhenTheUserLeaves) {
  // More than one connection takes.
  std::vector<std::unique_ptr<Child>> all;
  std::vector<pid_t> there;
  while (all.size() < 12) {
    const CommandTarget machine = connections.target("c1");
    // Takes turns between the two kinds of command. Each prints its process id first, so that the
    // test can look for the process later.
    Command command = all.size() % 2 ? machine.user_command("echo $$; sleep 300")
                                     : machine.program("echo $$; sleep 300", "/");
    command.pipe_input = command.pipe_output = true;
    all.push_back(std::make_unique<Child>(command));
    std::array<char, 100> said;
    // Waits until the command has really begun; the id is also what the check after the disconnect
    // needs.
    const std::size_t size = read_some(all.back()->output.get(), said);
    there.push_back(static_cast<pid_t>(std::stol(std::string(said.data(), size))));
    // The user has connected again since; what runs on the old one is still his.
    if (all.size() == 6) connect(connections);
  }
  connections.disconnect("c1");
  // Not only the local clients but the processes on the other side have to end, those on the
  // connection from before the second connect included.
  for (const pid_t process : there) {
    for (const Deadline end = after(std::chrono::minutes(1)); is_alive(process);) {
      ASSERT_LT(Clock::now(), end);
      sleep_for(std::chrono::milliseconds(10));
    }
  }
}

// Status 255 is for a lost connection.
TEST_F(SshTest, AProgramTellsHowItHasEnded) {
  // 255 becomes 254 to keep it apart from ssh's own failure, and a signal gives 128 and its
  // number. In the last line two processes stay behind, one of them deaf to TERM, and the result 0
  // must still come within the time limit.
  for (const auto& [line, status] : std::vector<std::pair<const char*, int>>{
           {"exit 3", 3},
           {"exit 255", 254},
           {"sh -c 'kill -SEGV $$'", 128 + SIGSEGV},
           {"sleep 1000 & trap '' TERM; sleep 1000 & true", 0}}) {
    Command program = connections.target("c1").program(line, "/");
    EXPECT_EQ(run(program, {.time = std::chrono::seconds(20)}).status.code, status) << line;
  }
}

TEST_F(SshTest, ATerminalKnowsALostConnectionFromAShellThatFails) {
  // The first two are ends of the shell, even though "exit 255" gives the same status as a lost
  // connection. The third kills the process above the shell's parent and so cuts the line. The
  // status alone can't tell them apart.
  for (const auto& [line, is_lost] :
       std::vector<std::pair<const char*, bool>>{{"exit 255\n", false},
                                                 {"kill -9 $$\n", false},
                                                 {"kill -9 $(ps -o ppid= $PPID)\n", true}}) {
    Command terminal = connections.target("c1").terminal("");
    terminal.input = line;
    const Output output = run(terminal);
    EXPECT_EQ(output.text.find("The connection is lost.") != std::string::npos, is_lost)
        << line << output.text;
  }
}

TEST_F(SshTest, MindsNoSettingsForPeople) {
  // Only occupies a port, so that the LocalForward to it fails; with ExitOnForwardFailure that
  // would end the client.
  const TestServer taken([](auto&) {});
  // Each of these would do harm if it were heeded: a command or terminal of its own, and a line
  // "connected" in the output. The jump makes them matter for the hop as well.
  std::ofstream(files / "config", std::ios::app)
      << "IdentityFile " << (files / "user") << "\nRemoteCommand tmux\nRequestTTY force\n"
      << "PermitLocalCommand yes\nLocalCommand echo connected\nExitOnForwardFailure yes\n"
      << "LocalForward " << taken.port() << " localhost:1\n";
  SshConnectionConfig far = config();
  far.id = "far";
  far.proxy_jump = far.username + "@localhost:" + std::to_string(port);
  EXPECT_EQ(connections.connect(far).error.value_or(""), "");
  const CommandTarget there = connections.target("far");
  EXPECT_EQ(run(there.command("echo there")).text, "there\n");
  EXPECT_EQ(run(there.user_command("echo there")).text, "there\n");
}

TEST_F(SshTest, ShowsACertificate) {
  const std::string key = files / "host";
  SshConnectionConfig certified = config();
  // The server doesn't accept this key by itself, as the first connect shows. What makes the
  // difference later is the certificate alone.
  certified.auth = PrivateKeyAuth{.key_path = key};
  EXPECT_FALSE(connections.connect(certified).success);
  // The user's key signs the other one, so here it serves as an authority that the server trusts.
  // "-n" limits the certificate to the name that signs in.
  run({.program = "ssh-keygen",
       .arguments = {"-q", "-s", files / "user", "-I", "me", "-n", certified.username,
                     key + ".pub"}});
  // ssh finds a certificate by itself when it is named after the key. Under another name it is
  // only used if the path in the config is passed on.
  std::filesystem::rename(key + "-cert.pub", files / "certificate");
  certified.auth = PrivateKeyAuth{.key_path = key, .certificate_path = files / "certificate"};
  EXPECT_EQ(connections.connect(certified).error.value_or(""), "");
}

TEST_F(SshTest, APortLeadsToTheOtherSide) {
  TestServer behind([](TestServer::Connection& client) {
    while (!client.request().empty()) client.answer("hello");
  });
  // No local port is given; the forward picks one and reports it in local_port.
  PortForward forward = connections.forwards.start(
      {.connection_id = "c1", .remote_port = static_cast<std::uint16_t>(behind.port())},
      connections.target("c1"));
  const HttpClient http;
  const auto ask = [&] {
    return http.send({.url = "http://127.0.0.1:" + std::to_string(forward.local_port)})
        .read_all(100);
  };
  EXPECT_EQ(ask(), "hello");
  EXPECT_EQ(connections.forwards.list("c1")[0].total_connections, 1U);
  // Ending the connections ends their forwards too, so the port no longer answers.
  connections.disconnect(std::nullopt);
  EXPECT_THROW(ask(), HttpError);

  // Without a machine the forward leads to a port of this one, by the host name given.
  forward = connections.forwards.start(
      {.remote_port = static_cast<std::uint16_t>(behind.port()), .remote_host = "localhost"},
      CommandTarget());
  EXPECT_EQ(ask(), "hello");
}

// As browsers do. The other side may keep the connection for ever.
TEST_F(SshTest, APortForgetsWhoBreaksOff) {
  Watched<bool> done(false);
  Watched<bool> asked(false);
  TestServer behind([&](TestServer::Connection& client) {
    client.request();
    asked.set(true);
    // Holds the connection open without an answer until the end of the test, so only the client's
    // break can end it.
    wait_for(done.until(true));
  });
  for (const CommandTarget& target : {connections.target("c1"), CommandTarget()}) {
    const PortForward forward = connections.forwards.start(
        {.connection_id = "x", .remote_port = static_cast<std::uint16_t>(behind.port())}, target);
    Descriptor client = connect_to("127.0.0.1:" + std::to_string(forward.local_port));
    write_all(client.get(), "GET / HTTP/1.1\r\n\r\n");
    const auto active = [&] { return connections.forwards.list("x")[0].active_connections; };
    // Makes sure that the request has reached the other side, so the forward is fully set up when
    // the client breaks off.
    wait_for(asked.until(true));
    asked.set(false);
    // With a linger time of zero, closing resets the connection at once instead of ending it in
    // good order.
    const linger at_once{.l_onoff = 1, .l_linger = 0};
    ::setsockopt(client.get(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    client.close();
    for (const Deadline deadline = after(std::chrono::seconds(30));
         active() > 0 && Clock::now() < deadline;) {
      sleep_for(std::chrono::milliseconds(5));
    }
    EXPECT_EQ(active(), 0U);
    connections.forwards.stop(forward.id);
  }
  // Lets the waiting handlers of the server go, before the server and what they refer to are
  // destroyed.
  done.set(true);
}

}  // namespace
}  // namespace brask
