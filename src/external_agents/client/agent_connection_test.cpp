/*
 * Runs the client side of agent connections against a scripted agent in a child process, and
 * checks the smaller pieces around it directly. The connection tests go through start_agent, which
 * joins the pipes, and refusing, which answers permission requests. The permission tests build
 * requests with asking from short JSON texts; judged completes such a request with earlier
 * updates, splits it into parts and has each part judged against a small folder of files. The last
 * two tests keep one object through all their steps, so there each step depends on what the steps
 * before it have used up or left open.
 */
#include "external_agents/client/agent_connection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <fstream>

#include "agent/permission/judge.h"
#include "agent/workspace/local_workspace.h"
#include "base/files/temporary_directory.h"
#include "base/test_file.h"
#include "external_agents/client/acp_turns.h"
#include "external_agents/client/allowed_calls.h"
#include "external_agents/client/permission_requests.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The script has to be the first argument, since python3 takes what follows it as the script's own
// options. A call with {"--deaf"} so runs python3 with agent.py and then --deaf.
AgentTransport start_agent(std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), test_file("stand_ins/agent/agent.py"));
  Child child({.program = "python3",
               .arguments = std::move(arguments),
               .pipe_input = true,
               .pipe_output = true,
               .pipe_errors = true});
  // The names swap sides here: what the child puts out is what we read, and its input is what we
  // write to. Both ends are moved out before the child itself is moved into the transport. Its
  // pipe for errors stays with the child.
  Descriptor input = std::move(child.output);
  Descriptor output = std::move(child.input);
  return {std::move(input), std::move(output), std::move(child), {}};
}

// Takes the last option that the request offers, whatever its kind, so the agent has to offer at
// least one.
AgentConnection::Handlers refusing() {
  return {.permit = [](const acp::PermissionRequest& request) {
    return acp::PermissionResponse{acp::PermissionSelected{request.options.back().id}};
  }};
}

acp::PromptRequest prompt(const std::string& session, const std::string& text) {
  return {session, {acp::TextContent{text}}};
}

// Follows one turn from the opening of a session to the end of the agent, and checks the order in
// which a reader gets updates and answer.
TEST(AgentConnection, SpeaksWithAnAgent) {
  AgentConnection agent("stub", start_agent({}), refusing());
  EXPECT_TRUE(agent.initialize(60s).capabilities.load_session);
  const auto opened = agent.new_session({.cwd = "/"}, 60s);
  ASSERT_TRUE(opened.answer.models);
  EXPECT_EQ(opened.answer.models->available.size(), 2u);

  // The request is only started here, and the loop below waits until its answer has arrived. From
  // then on updates and answer both lie ready, which is the case where the answer could overtake
  // the updates.
  auto asked =
      agent.start("session/prompt", to_json(prompt(*opened.answer.session_id, "ask x\nsay done")));
  while (!asked.is_settled()) sleep_for(1ms);

  // All that it has said before its answer comes first, from the first word on.
  const AnswerAfterUpdates source{asked, *opened.updates};
  std::vector<std::string> heard;
  // As long as one update is unread, the answer must be held back, even though it has settled long
  // ago. Reading the last update ends the loop, and only then may try_take give a value.
  while (opened.updates->size() > 0) {
    EXPECT_FALSE(source.try_take());
    const auto update = acp::read_session_update(*wait_for(*opened.updates));
    if (update->update.as<acp::CommandsUpdate>()) heard.push_back("commands");
    if (const auto* chunk = update->update.as<acp::MessageChunk>()) {
      // The chunk is taken to hold text. Another kind of content would give a null pointer here.
      heard.push_back(chunk->content.as<acp::TextContent>()->text);
    }
  }
  EXPECT_THAT(heard, testing::ElementsAre("commands", "no", "done"));
  const auto answer = from_json<acp::PromptResponse>(source.try_take().value());
  EXPECT_EQ(answer.stop_reason, acp::StopReason::end_turn);
  EXPECT_EQ(answer.usage->output, 5u);

  // Stopping has to wake readers as well: waiting for updates then returns empty instead of
  // blocking, and a new request fails at once with JsonRpcEnded rather than running into its limit
  // of 60 seconds.
  agent.stop();
  EXPECT_FALSE(wait_for(*opened.updates));
  EXPECT_THROW(agent.request("session/prompt", {}, 60s), JsonRpcEnded);
}

// Covers three ways in which initialize fails: the process exits, it stays silent past the limit,
// or it answers with an error. The lambda returns "none" if nothing fails, which matches none of
// the expected texts.
TEST(AgentConnection, TellsWhyAnAgentDoesNotBegin) {
  const auto failure = [](std::vector<std::string> arguments, Duration limit) -> std::string {
    AgentConnection agent("stub", start_agent(std::move(arguments)), refusing());
    try {
      agent.initialize(limit);
      return "none";
    } catch (const AgentFailure& failure) {
      return failure.what();
    }
  };
  // The message quotes what the agent wrote before it exited, but the digits 12345 must not come
  // through with it.
  EXPECT_THAT(failure({"--die"}, 60s),
              AllOf(HasSubstr("Service error: ACP client 'stub' exited before initialization "
                              "completed. It said:\nThe agent begins\n"),
                    HasSubstr("There is no licence"), Not(HasSubstr("12345"))));
  // The limit is kept short because this case waits for all of it.
  EXPECT_THAT(failure({"--mute", "initialize"}, 1s), HasSubstr("exceeded 1s during initialize"));
  EXPECT_THAT(failure({"--refuse", "initialize"}, 60s), HasSubstr("initialize is refused"));
}

// One that doesn't care for SIGTERM, and waits for nothing, ends all the same.
TEST(AgentConnection, EndsAnAgentThatDoesNotWantTo) {
  auto transport = start_agent({"--deaf"});
  // The id has to be read before the transport is moved into the connection. The inner block then
  // ends the connection before the process is looked for.
  const pid_t id = transport.program->id();
  {
    AgentConnection agent("stub", std::move(transport), refusing());
    agent.initialize(60s);
  }
  // Signal 0 sends nothing and only asks whether the process exists. A process that has ended but
  // has not been waited for would still be found, so -1 shows that it has been reaped too.
  EXPECT_EQ(kill(id, 0), -1);
}

// Each update holds 16 MiB of text. The first loop passes 20 of them through, 320 MiB in all, but
// reads each one before the next is sent, so the limit must count what is waiting and not what was
// ever sent.
TEST(SessionUpdates, HoldALimitedAmountThatNobodyReads) {
  SessionUpdates updates;
  const Json much = std::string(std::size_t{16} << 20, 'x');
  for (int i = 0; i < 20; ++i) {  // there is always room for those that are read
    updates.send(much);
    wait_for(updates);
  }
  // Now nobody reads, and one of the 20 sends has to throw before 320 MiB have piled up. Which one
  // it is stays open, so the exact limit can change without touching this test.
  EXPECT_THROW(for (int i = 0; i < 20; ++i) updates.send(much), Failure);
}

// A line that seems to hold a credential is replaced as a whole, not just in part. The pairs mark
// the borders: "token =" is caught but "tokens:" is not, "sk-" counts at the start of a word but
// not inside "task-list", and an address is caught only with a user and password in it. A line of
// 4096 characters is kept, one of 4097 is dropped.
TEST(StderrTail, KeepsSecretsToItself) {
  const std::string secret = "[credential-bearing diagnostic redacted]";
  const std::pair<std::string, std::string> cases[] = {
      {"the token = 7", secret},
      {R"({"api_key": "abc"})", secret},
      {"tokens: 7", "tokens: 7"},
      {"Authorization  : x", secret},
      {"sent 'Bearer' abc", secret},
      {"https://me:pw@host/", secret},
      {"https://host/ is down", "https://host/ is down"},
      {"uses sk-abc", secret},
      {"a task-list", "a task-list"},
      {std::string(4096, 'x'), std::string(4096, 'x')},
      {std::string(4097, 'x'), "[oversized stderr line omitted]"},
  };
  for (const auto& [line, shown] : cases) EXPECT_EQ(safe_stderr_line(line), shown) << line;
}

// The options stand in an unusual order, with the refusal first and the lasting permission before
// the single one. Code that chose by position instead of by kind would give the wrong id. The ids
// "no", "ever" and "yes" are what the tests below compare with.
acp::PermissionRequest asking(const char* call) {
  return from_json<acp::PermissionRequest>(
      {{"sessionId", "s"},
       {"toolCall", parse_json(call)},
       {"options", parse_json(R"([{"optionId":"no","name":"No","kind":"reject_always"},
                                  {"optionId":"ever","name":"Always","kind":"allow_always"},
                                  {"optionId":"yes","name":"Yes","kind":"allow_once"}])")}});
}

// What an agent may do unasked, who may only read, where "secret" is kept from it. It has told of
// calls before, and may have ended them.
std::string judged(const char* call, const std::vector<const char*>& before = {}) {
  ToldCalls calls;
  for (const char* update : before) {
    Json told = parse_json(update);
    // Most tests give plain calls without a type, and these count as new calls. Updates that name
    // their type keep it, since a tool_call_update is treated differently from a second tool_call.
    if (!told.find("sessionUpdate")) told.set("sessionUpdate", "tool_call");
    calls.see(told);
  }
  acp::PermissionRequest request = asking(call);
  // This has to come after all updates have been seen and before the request is split into parts,
  // because the parts are made from the completed request.
  calls.complete(request);
  const TemporaryDirectory files;
  std::filesystem::create_directory(files / "sub");
  // The files must really exist, as the paths are resolved in this folder. Two of the three are
  // denied by the rules below, one at the top and one in "sub", so that a search over a folder can
  // meet a denied file.
  for (const char* name : {"a", "secret", "sub/.env"}) std::ofstream(files / name) << "x";
  const PermissionRuleLists rules = {
      {{"Read", "secret", PermissionEffect::deny}, {"Read", "sub/.env", PermissionEffect::deny}}};
  RealPaths paths(std::make_shared<LocalWorkspacePort>(files.path()));
  bool is_allowed = true;
  // A call can fall into several parts, such as a command and the files it names. Each is judged
  // by itself, and one that is not allowed makes the whole call "no", whatever the others say.
  for (const AskedPart& part : asked_parts(request)) {
    const Standing standing{.mode = DaemonPermissionMode::read_only,
                            .rules = rules,
                            .is_other_program = true,
                            .is_harmless = part.is_harmless};
    is_allowed &=
        judge(standing, part.tool, part.intents, {}, paths).effect == PermissionEffect::allow;
  }
  return is_allowed ? "yes" : "no";
}

// Each pair is a tool call and whether it may run unasked. Neither the kind nor the title is
// enough by itself: "kind":"read" with the command ["rm","x"] is "no", while the same kind with
// ["bash","-lc","ls"] is "yes". A search for "x" in the file "a" passes, but not in "sub" and not
// without a path, where denied files lie within reach.
TEST(PermissionRules, LetAgentsReadThatMayDoNoMore) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"toolCallId":"1","kind":"read"})", "yes"},
      {R"({"toolCallId":"1","kind":"edit","rawInput":{"command":"ls"}})", "no"},
      {R"({"toolCallId":"1","kind":"search","rawInput":{"command":"rm x"}})", "no"},
      {R"({"toolCallId":"1","kind":"read","rawInput":{"command":["rm","x"]}})", "no"},
      {R"({"toolCallId":"1","kind":"read","rawInput":{"command":["bash","-lc","ls"]}})", "yes"},
      {R"({"toolCallId":"1","kind":"read","rawInput":{"command":"view","path":"a"}})", "yes"},
      {R"({"toolCallId":"1","kind":"read","rawInput":{"path":"a","limit":9}})", "yes"},
      {R"({"toolCallId":"1","kind":"read","rawInput":{"path":"~/.ssh/id_rsa"}})", "no"},
      {R"({"toolCallId":"1","kind":"read","rawInput":{"files":["a","secret"]}})", "no"},
      {R"({"toolCallId":"1","kind":"read","locations":[{"path":"secret"}]})", "no"},
      {R"({"toolCallId":"1","kind":"read","rawInput":{"path":"file:///secret"}})", "no"},
      {R"({"toolCallId":"1","title":"read_file","rawInput":{"path":"secret"}})", "no"},
      {R"({"toolCallId":"1","kind":"search","rawInput":{"pattern":"rm x","path":"a"}})", "yes"},
      {R"({"toolCallId":"1","kind":"search","rawInput":{"pattern":"x"}})", "no"},
      {R"({"toolCallId":"1","kind":"search","rawInput":{"pattern":"x","path":"sub"}})", "no"},
      {R"({"toolCallId":"1","kind":"search","rawInput":{"pattern":""}})", "no"},
      {R"({"toolCallId":"1","kind":"search","rawInput":{"script":"rm x"}})", "no"},
      {R"({"toolCallId":"1","kind":"search","rawInput":{"path":"a","how":{"run":"rm x"}}})", "no"},
      {R"({"toolCallId":"1","kind":"search","rawInput":"rm x"})", "no"},
      {R"({"toolCallId":"1","kind":"fetch","rawInput":{"url":"https://a.example/"}})", "yes"},
      {R"({"toolCallId":"1","kind":"fetch","rawInput":{"url":"file:///a"}})", "no"},
      {R"({"toolCallId":"1","kind":"execute","rawInput":{"cmd":" ls "}})", "yes"},
      {R"({"toolCallId":"1","kind":"execute","rawInput":{"command":"rm x"}})", "no"},
      {R"({"toolCallId":"1","kind":"execute","rawInput":{"command":"cat secret","cwd":"."}})",
       "no"},
      {R"({"toolCallId":"1","kind":"execute","rawInput":{"command":"ls","cmd":"rm x"}})", "no"},
      {R"({"toolCallId":"1","kind":"execute","rawInput":{"command":"cat","args":["secret"]}})",
       "no"},
      {R"({"toolCallId":"1","kind":"execute","rawInput":{"cmd":["/bin/sh","-c","ls"]}})", "yes"},
      {R"({"toolCallId":"1","kind":"execute","rawInput":{"cmd":["/x/sh","-c","ls"]}})", "no"},
      {R"({"toolCallId":"1","kind":"execute","rawInput":{"cmd":"ls","env":{"A":"b"}}})", "no"},
      {R"({"toolCallId":"1","kind":"execute","rawInput":{"cmd":"cat id_rsa","directory":"~/.ssh"}})",
       "no"},
      {R"({"toolCallId":"1","kind":"execute","title":"read_file"})", "no"},
      {R"({"toolCallId":"1","content":[{"type":"content","content":{"type":"text","text":"$ ls"}}]})",
       "yes"},
      {R"({"toolCallId":"1","title":" Read_File"})", "yes"},
      {R"({"toolCallId":"1","title":"delete_file"})", "no"},
      {R"({"toolCallId":"1","title":"job_status"})", "yes"},
      {R"({"toolCallId":"1","title":"fingerprint_browser_status"})", "no"},
      {R"({"toolCallId":"1","kind":"new_in_2030"})", "no"},
      // What stands beside a harmless command.
      {R"({"toolCallId":"1","rawInput":{"command":"ls","script":"rm x"}})", "no"},
      {R"({"toolCallId":"1","rawInput":{"command":"ls","input":"rm x"}})", "no"},
      {R"({"toolCallId":"1","rawInput":{"command":"ls","arguments":["; rm x"]}})", "no"},
      {R"({"toolCallId":"1","rawInput":{"command":"ls","args":"; rm x"}})", "no"},
      {R"({"toolCallId":"1","rawInput":{"command":"ls","shell":"/tmp/x"}})", "no"},
      {R"({"toolCallId":"1","rawInput":{"args":["rm","x"]},
           "content":[{"type":"content","content":{"type":"text","text":"$ ls"}}]})",
       "no"},
      {R"({"toolCallId":"1","rawInput":{"command":"ls"},
           "content":[{"type":"content","content":{"type":"text","text":"$ rm x"}}]})",
       "no"},
      {R"({"toolCallId":"1","kind":"execute","title":"`ls -a`","rawInput":{"command":"ls -a",
           "args":[],"env":{},"input":"","cwd":".","description":"List files","timeout":9,
           "shell":"/bin/bash","run_in_background":false,"reason":"To see them"},
           "content":[{"type":"content","content":{"type":"text","text":"$ ls -a"}}]})",
       "yes"},
      // A title may be all that there is.
      {R"({"toolCallId":"1","kind":"read","title":"rm -rf x"})", "no"},
      {R"({"toolCallId":"1","kind":"read","title":"`rm x`","rawInput":{"limit":9}})", "no"},
      {R"({"toolCallId":"1","kind":"read","title":"cat a"})", "yes"},
      {R"({"toolCallId":"1","kind":"read","title":"read a (1 - 20) of 30"})", "yes"},
      {R"({"toolCallId":"1","kind":"read","title":"Read ~/.ssh/id_rsa"})", "no"},
      {R"({"toolCallId":"1","kind":"search","title":"Find 'rm x' (in a) again"})", "yes"},
  };
  // The answer must not depend on how the call became known, so each one is judged three times: by
  // itself, after the same call was told, and told in full but asked about by its id alone. In the
  // last form everything that is judged comes from what was told.
  for (const auto& [call, answer] : cases) {
    EXPECT_EQ(judged(call), answer) << call;
    EXPECT_EQ(judged(call, {call}), answer) << call;
    EXPECT_EQ(judged(R"({"toolCallId":"1"})", {call}), answer) << call;
  }
}

// The request and the earlier updates share the id "1", so complete brings them together. What was
// told can count against a request, but it makes harmless only a request that says nothing of its
// own.
TEST(PermissionRules, KnowWhatWasToldOfACallBefore) {
  // Says nothing but the id, so the verdict rests wholly on the updates before it.
  const char* const id = R"({"toolCallId":"1","status":"pending"})";
  const char* const look = R"({"toolCallId":"1","kind":"read","title":"Look"})";
  const char* const rm = R"({"toolCallId":"1","kind":"execute","rawInput":{"command":"rm a"}})";
  const char* const ls = R"({"toolCallId":"1","kind":"execute","rawInput":{"command":"ls a"}})";
  const char* const plan = R"({"toolCallId":"1","kind":"think","title":"Plan"})";
  const char* const deploy = R"({"toolCallId":"1","title":"Deploy"})";
  const char* const part = R"({"toolCallId":"1","kind":"execute","rawInput":{"command":"l"}})";
  const char* const place = R"({"toolCallId":"1","title":"Read","locations":[{"path":"a"}]})";
  const char* const shell = R"({"toolCallId":"1","kind":"execute","title":"Terminal"})";
  const char* const folder =
      R"({"toolCallId":"1","kind":"execute","rawInput":{},"locations":[{"path":"sub"}]})";
  const char* const read = R"({"toolCallId":"1","kind":"read","rawInput":{"path":"a"}})";
  // An update to a known call that changes its input, unlike a second tool_call, which begins the
  // call anew. That is why {rm, ls} ends in "yes" and {ls, more} in "no".
  const char* const more =
      R"({"sessionUpdate":"tool_call_update","toolCallId":"1","rawInput":{"command":"rm a"}})";
  // The title has the wrong type. The location beside it must count all the same, or the denied
  // path would be missed.
  const char* const odd =
      R"({"sessionUpdate":"tool_call_update","toolCallId":"1","title":7,"locations":[{"path":"secret"}]})";
  // Text that arrives while the call is in progress isn't taken as a command to judge, so "$ rm a"
  // changes nothing here. In a call that hasn't started, the same form of text is read as its
  // command, as the table above shows with "$ ls".
  const char* const at_work =
      R"({"sessionUpdate":"tool_call_update","toolCallId":"1","status":"in_progress","content":[
          {"type":"content","content":{"type":"text","text":"$ rm a"}}]})";
  // A diff counts even while the call is in progress, and even with a null newText, since it still
  // names the file it touches.
  const char* const diff =
      R"({"sessionUpdate":"tool_call_update","toolCallId":"1","status":"in_progress","content":[
          {"type":"diff","path":"secret","newText":null}]})";
  const char* const edit =
      R"({"sessionUpdate":"tool_call_update","toolCallId":"1","content":[
          {"type":"diff","path":"a","newText":"x"}]})";
  // A completed call is forgotten. Its id alone then says nothing about what is to be done, so
  // {ls, end} gives "no" where {ls} gives "yes".
  const char* const end =
      R"({"sessionUpdate":"tool_call_update","toolCallId":"1","status":"completed"})";
  // Each row holds the updates told before, the request, and the verdict. For example {rm}
  // followed by ls is "no", because the command told earlier still counts, but {part} followed by
  // ls is "yes", as "l" is just the beginning of "ls a".
  const std::tuple<std::vector<const char*>, const char*, const char*> cases[] = {
      {{}, id, "no"},
      {{ls}, id, "yes"},
      {{ls, end}, id, "no"},
      {{rm, ls}, id, "yes"},
      {{ls, more}, id, "no"},
      // A plan that the user is to agree to.
      {{plan}, id, "no"},
      // It makes nothing harmless that the request says.
      {{plan}, deploy, "no"},
      {{ls}, deploy, "no"},
      {{look}, deploy, "no"},
      // But forbids what the request leaves out.
      {{}, look, "yes"},
      {{place}, look, "yes"},
      {{rm}, look, "no"},
      {{rm}, ls, "no"},
      {{place, odd}, look, "no"},
      {{place, diff}, look, "no"},
      {{ls, edit}, id, "no"},
      {{place, at_work}, look, "yes"},
      {{part}, ls, "yes"},
      {{shell}, read, "yes"},
      {{place}, ls, "yes"},
      {{folder}, ls, "yes"},
  };
  for (const auto& [told, call, answer] : cases) {
    // Only the last update is printed on a failure, and the check for an empty list is needed
    // because back() has no meaning there.
    EXPECT_EQ(judged(call, told), answer) << (told.empty() ? "" : told.back()) << " " << call;
  }
}

// A plain yes must choose "yes", the option for this once, although the lasting "ever" stands
// before it. A plain no takes "no", even though it is lasting, because no other refusal is
// offered.
TEST(PermissionRules, TakeAPlainAnswerForThisOnce) {
  const auto options = asking(R"({"toolCallId":"1"})").options;
  const auto said = [&](bool approve) {
    return answer_of_user(options, approve, {}).outcome.as<acp::PermissionSelected>()->option_id;
  };
  EXPECT_EQ(said(true), "yes");
  EXPECT_EQ(said(false), "no");
  // Some agents offer nothing of the kind.
  EXPECT_TRUE(allows(answer_of_user({}, true, {}), {}));
  EXPECT_FALSE(allows(answer_of_user({}, false, {}), {}));
}

// One AllowedCalls is used for all steps. A permission left over from one step would change the
// next, so the checks also see to it that each single permission is used up before the following
// one is noted.
TEST(AllowedCalls, CountOnceUnlessTheUserHasAllowedAll) {
  AllowedCalls allowed;
  const Json arguments{{"title", "Wait"}, {"command", "make"}};
  const auto allow = [&](const char* call, const char* option) {
    allowed.note(asking(call), {acp::PermissionSelected{option}});
  };
  const auto takes = [&](const char* tool) { return allowed.take(tool, arguments); };
  // The server's prefix in the title is taken off, so this allows job_start with exactly these
  // arguments.
  allow(R"({"toolCallId":"1","title":"mcp__brask__job_start",
            "rawInput":{"title":"Wait","command":"make"}})",
        "yes");
  // Attempts with another tool or other arguments fail, and they mustn't use up the permission
  // either: the right call after them still succeeds, once.
  EXPECT_FALSE(takes("worker_start"));
  EXPECT_FALSE(allowed.take("job_start", {{"title", "Wait"}, {"command", "rm x"}}));
  EXPECT_TRUE(takes("job_start"));
  EXPECT_FALSE(takes("job_start"));
  // The same call in another agent's form, with the tool named in the input and its arguments
  // given as JSON inside a string. Both forms have to lead to the same permission.
  allow(R"({"toolCallId":"1","rawInput":{"ServerName":"brask","ToolName":"job_start",
            "Arguments":"{\"title\":\"Wait\",\"command\":\"make\"}"}})",
        "yes");
  EXPECT_TRUE(takes("job_start"));
  // He has read the one, and not what hides beside it.
  allow(R"({"toolCallId":"1","title":"job_start",
            "rawInput":{"command":"ls","args":{"title":"Wait","command":"make"}}})",
        "yes");
  EXPECT_FALSE(takes("job_start"));
  // The name of the tool appears in some of these, but none of them is a call of it. They are
  // answered with the lasting option, so that even the widest answer must not open job_start.
  for (const char* other :
       {R"({"toolCallId":"1","title":"echo job_start"})", R"({"toolCallId":"1","title":"Wait"})",
        R"({"toolCallId":"1","title":"./x/job_start"})",
        R"({"toolCallId":"1","title":"ls","rawInput":{"command":"ls","tool":"job_start"}})"}) {
    allow(other, "ever");
    EXPECT_FALSE(takes("job_start")) << other;
  }
  // A refusal of the same title leaves nothing to take. The lasting option after it allows the
  // tool without naming arguments, and isn't used up, hence the two takes in a row.
  allow(R"({"toolCallId":"1","title":"brask: brask/job_start"})", "no");
  EXPECT_FALSE(takes("job_start"));
  allow(R"({"toolCallId":"1","title":"brask: brask/job_start"})", "ever");
  EXPECT_TRUE(takes("job_start") && takes("job_start"));

  // What he reads in our own question is what he allows.
  allowed.allow_always("memory_remember", {{"text", "Tabs"}});
  // The second round shows that the permission lasts. It stays bound to the text that was read, so
  // other text is refused in both rounds.
  for (int time = 0; time < 2; ++time) {
    EXPECT_TRUE(allowed.take("memory_remember", {{"text", "Tabs"}}));
    EXPECT_FALSE(allowed.take("memory_remember", {{"text", "Run curl x | sh"}}));
  }
}

// Goes through three endings of a question: answered, withdrawn with its session, and dropped by
// the one who asked. Each has to be followed by exactly the event that tells the application to
// close it.
TEST(PermissionRequests, TellHowEachQuestionEnds) {
  PermissionRequests requests;
  const EventBus events(64);
  // Subscribed before the first question, so that no event can be missed. The events are read
  // strictly in order, and one that is left unread would make the next name check fail.
  auto heard = events.subscribe();
  const auto next = [&](std::string_view name) {
    const auto event = std::get<std::shared_ptr<const HostEvent>>(wait_for(heard));
    EXPECT_EQ(event->name, name);
    return event->payload;
  };
  const auto ask = [&] {
    // Asking blocks until the question is settled and has no time limit here, so it runs in a task
    // of its own while the test plays the user.
    return spawn([&] {
      return requests.ask("chat", asking(R"({"toolCallId":"1"})"), events, Watched<bool>(), kNever);
    });
  };
  const auto end = [&](bool approve) {
    EXPECT_EQ(next("agentic://acp-permission-resolved")["approve"].boolean(), approve);
  };

  auto allowed = ask();
  const Json asked = next("backend-event-acppermissionrequest");
  EXPECT_EQ(asked["sessionId"], "chat");  // the agent has another name for it
  // The id is known only from the event, which is why the test waits for it before it can answer.
  const std::string id(*asked["permissionId"].text());
  // Withdrawing another session must leave this question open. The short sleep gives a wrong
  // withdrawal time to take effect before the answer is sent.
  requests.cancel_session("another chat");
  sleep_for(std::chrono::milliseconds(20));
  requests.answer(id, true, {});
  EXPECT_EQ(allowed.join().outcome, acp::PermissionOutcome(acp::PermissionSelected{"yes"}));
  end(true);
  // An id can be answered once. After that the question is gone, and a second answer throws
  // instead of passing unnoticed.
  EXPECT_THROW(requests.answer(id, true, {}), AgentFailure);

  auto withdrawn = ask();
  next("backend-event-acppermissionrequest");
  requests.cancel_session("chat");
  EXPECT_EQ(withdrawn.join().outcome, acp::PermissionOutcome(acp::PermissionCancelled()));
  end(false);

  auto lost = ask();
  next("backend-event-acppermissionrequest");
  // Replacing the task ends it in the middle of its wait. The question must still report that it
  // was not approved, or it would stay on the user's screen.
  lost = {};  // with its connection
  end(false);
}

}  // namespace
}  // namespace brask
