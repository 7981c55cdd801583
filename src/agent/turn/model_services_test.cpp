// A long chat with model services as they are: each refuses something that others take.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "agent/turn/test_session.h"
#include "base/json/elements.h"

namespace brask {
namespace {

// One answer of the fake model. A tool takes the place of the text in reply_of, and a null end
// stands for an answer that is whole.
struct Said {
  std::string text;
  std::optional<std::string> tool = {};  // that it calls
  const char* end = nullptr;             // why it ends, where it isn't whole
};

// The whole reply, as each kind of service writes it.
Json reply_of(ProviderKind kind, const Said& said, int number) {
  // The number makes the ids differ from reply to reply, so the third answer calls with "call_3".
  const std::string id = "call_" + std::to_string(number);
  const std::string end = said.end ? said.end : "";
  switch (kind) {
    case ProviderKind::openai_chat: {
      Json message = says(said.text);
      if (said.tool) message = calls({{*said.tool, ""}});
      return {{"choices",
               JsonArray{{{"message", message}, {"finish_reason", end.empty() ? "stop" : end}}}}};
    }
    case ProviderKind::openai_responses: {
      Json item = {{"type", "message"},
                   {"role", "assistant"},
                   {"content", JsonArray{{{"type", "output_text"}, {"text", said.text}}}}};
      // The call replaces the message and leaves its arguments empty. A history that sent them
      // back as they came would be refused by wants_whole_arguments.
      if (said.tool) {
        item = {
            {"type", "function_call"}, {"call_id", id}, {"name", *said.tool}, {"arguments", ""}};
      }
      Json reply = {{"status", end.empty() ? "completed" : "incomplete"},
                    {"output", JsonArray{item}}};
      // Here the end is told in two places: "length" gives the status "incomplete" with the reason
      // "max_output_tokens", while another end such as "content_filter" is passed on as it is.
      if (said.end) {
        const bool is_long = end == "length";
        reply.set("incomplete_details", {{"reason", is_long ? "max_output_tokens" : end}});
      }
      return reply;
    }
    case ProviderKind::anthropic: {
      Json block = {{"type", "text"}, {"text", said.text}};
      if (said.tool) {
        block = {{"type", "tool_use"}, {"id", id}, {"name", *said.tool}, {"input", JsonObject()}};
      }
      // An end other than "length" becomes "refusal" here, so the "content_filter" of the rows
      // reaches the engine under another name, as it does for Gemini with "RECITATION".
      return {{"type", "message"},
              {"role", "assistant"},
              {"content", JsonArray{block}},
              {"stop_reason", end.empty()       ? "end_turn"
                              : end == "length" ? "max_tokens"
                                                : "refusal"}};
    }
    case ProviderKind::gemini: {
      Json part = {{"text", said.text}};
      if (said.tool) part = {{"functionCall", {{"name", *said.tool}, {"args", JsonObject()}}}};
      return {
          {"candidates", JsonArray{{{"content", {{"role", "model"}, {"parts", JsonArray{part}}}},
                                    {"finishReason", end.empty()       ? "STOP"
                                                     : end == "length" ? "MAX_TOKENS"
                                                                       : "RECITATION"}}}}};
    }
  }
  return {};
}

// Each kind of service has its own name for the list of messages, and the first that holds an
// array is taken. The span owns nothing, so the body must outlive it.
std::span<const Json> conversation_in(const Json& body) {
  for (const char* name : {"messages", "input", "contents"}) {
    if (body[name].array()) return elements(body[name]);
  }
  return {};
}

// Only the conversation is written out, so the traits that search this text don't trip over what
// stands beside it in the body, such as the list of tools. They count on write_json putting no
// space after a colon.
std::string all_of(const Json& body) {
  return write_json(JsonArray(conversation_in(body).begin(), conversation_in(body).end()));
}

// Why a service with this trait refuses the request; empty when it takes it.
using Trait = std::string (*)(const Json& body);

// Goes from one "name" key to the next and reads up to the closing quote. "Read" passes, but
// "functions.Read File" is refused for its dot and its space, and so is a name of 65 characters.
std::string wants_plain_names(const Json& body) {
  const std::string said = all_of(body);
  constexpr std::string_view kName = R"("name":")";
  for (std::size_t at = 0; (at = said.find(kName, at)) != said.npos;) {
    at += kName.size();
    const std::string name = said.substr(at, said.find('"', at) - at);
    const bool is_plain = std::ranges::all_of(
        name, [](unsigned char c) { return std::isalnum(c) || c == '_' || c == '-'; });
    if (!is_plain || name.size() > 64) return "Invalid 'name': " + name;
  }
  return "";
}

std::string wants_whole_arguments(const Json& body) {
  return all_of(body).find(R"("arguments":"")") == std::string::npos ? "" : "Invalid arguments";
}

// Compares each role with the one before. Two user messages in a row are refused, but two tool
// results may follow each other, since one message can make several calls. A missing role counts
// as an empty one.
std::string wants_turns(const Json& body) {
  if (body["input"].array()) return "";  // there, messages are no turns
  std::string last;
  for (const Json& item : conversation_in(body)) {
    const std::string role(item["role"].text().value_or(""));
    if (role == last && role != "tool") return "roles must alternate user/assistant";
    last = role;
  }
  return "";
}

// Whatever the service calls its limit, one of these four places has it, and those that are
// missing count as 0. A limit of 4096 passes, and the 9000 of the row is refused.
std::string wants_short_answers(const Json& body) {
  constexpr std::uint64_t kMost = 4096;
  for (const Json* limit :
       {&body["max_tokens"], &body["max_completion_tokens"], &body["max_output_tokens"],
        &body["generationConfig"]["maxOutputTokens"]}) {
    const std::uint64_t asked = limit->natural().value_or(0);
    if (asked > kMost) return "max_tokens: " + std::to_string(asked) + " > 4096, the maximum";
  }
  return "";
}

// In its row each answer begins with "<think>Hm</think>", so the engine has to take the thoughts
// out before it sends an answer back as part of the history.
std::string hears_no_thoughts(const Json& body) {
  return all_of(body).find("<think>") == std::string::npos ? "" : "These were my thoughts";
}

// Some 4 bytes are a token.
constexpr std::size_t kWindow = 6000;
// The whole body counts, with prompt and tools. The division rounds down: 24,003 bytes make 6000
// tokens and still fit, 24,004 make 6001 and don't.
bool is_too_long(const Json& body) { return write_json(body).size() / 4 > kWindow; }

std::string has_a_small_window(const Json& body) {
  return is_too_long(body) ? "the request exceeds the available context size: too many tokens" : "";
}

// Such a service gives no error that the engine could react to, so the test itself fails as soon
// as a request is too long.
std::string forgets_the_beginning(const Json& body) {
  EXPECT_FALSE(is_too_long(body)) << "The model doesn't see all of it";
  return "";
}

std::string takes_all(const Json&) { return ""; }

// The defaults describe a service that takes everything and has the window that the settings name.
// A row changes only what is odd about its service.
struct Row {
  const char* name;
  Trait refuses = takes_all;
  std::uint64_t window = kWindow;  // as the settings have it
  std::optional<std::uint32_t> answer_limit = {};
  const char* end_of_first_summary = nullptr;
  const char* before_answers = "";
};

struct ModelServicesTest : testing::Test {
  // Ten turns with tools, of which one is stopped, and a compaction.
  void chat(const Row& row, ProviderKind kind) {
    SCOPED_TRACE(std::string(row.name) + ", " + std::string(to_word(kind)));
    TemporaryDirectory directory;
    // These are shared with the server's handler, which has to answer while session.run() waits in
    // the test, hence the lock and the atomics.
    Guarded<std::vector<std::string>> refused;
    std::atomic<int> number = 0, summaries = 0;
    // The server must exist before the session, whose settings need its address, so the handler
    // gets at the session through this pointer. It has to be set before the first turn runs.
    KernelSession* running = nullptr;
    std::atomic<bool> stops = false;
    TestServer server([&](TestServer::Connection& connection) {
      for (std::string request; !(request = connection.request()).empty();) {
        const Json body = parse_json(request.substr(request.find("\r\n\r\n") + 4));
        if (const std::string why = row.refuses(body); !why.empty()) {
          refused.lock()->push_back(why);
          const std::string text = write_json({{"error", {{"message", why}}}});
          connection.send("HTTP/1.1 400 No\r\nContent-Length: " + std::to_string(text.size()) +
                          "\r\n\r\n" + text);
          // The connection stays open after a refusal, so that the next attempt can come over the
          // same one. Content-Length tells the client where the error ends.
          continue;
        }
        // Cancels while the engine waits for its answer, and hangs up without one. The history
        // then has a question with no answer before the next question, which is what wants_turns
        // would refuse if it were sent like that.
        if (stops) {
          running->queue()->cancel();
          return;
        }
        ++number;
        Said said{.text = "done"};
        if (request.find("context summarization assistant") != request.npos) {
          said = {.text = "SUMMARY"};
          const bool is_first = ++summaries == 1;
          // Only the first summary breaks off. The engine has to throw it away and ask again,
          // since the check at the end accepts no summary but "SUMMARY".
          if (row.end_of_first_summary && is_first) {
            said = {.text = "Two words", .end = row.end_of_first_summary};
          }
          // Looks for the user's own limit as a JSON value, such as ":77 after a closing quote. A
          // summary that is asked for with so small a limit is cut short, so the engine must allow
          // more for it.
          const std::string limited = "\":" + std::to_string(row.answer_limit.value_or(0));
          if (row.answer_limit && request.find(limited) != request.npos) {
            said = {.text = "Too", .end = "length"};
          }
        } else if (const Json& last = conversation_in(body).back();
                   write_json(last).find("Question") != std::string::npos) {
          // A question as the last item gets a call, and the tool's result after it gets "done",
          // so a turn takes two answers. Odd answers use the tool's real name, even ones a name
          // that wants_plain_names refuses when it comes back in the history.
          said.tool = number % 2 ? "Read" : "functions.Read File";
        }
        said.text = row.before_answers + said.text;
        connection.answer(write_json(reply_of(kind, said, number)),
                          "Content-Type: application/json\r\n");
      }
    });
    EngineSettings config;
    config.provider = kind;
    config.api_base = server.url(kind == ProviderKind::anthropic ? "" : "/v1");
    config.api_key = "key";
    // reply_of writes whole replies and no streams.
    config.stream = false;
    config.compaction.enabled = true;
    config.context_window = row.window;
    config.max_output_tokens = row.answer_limit;
    auto read = std::make_shared<TestTool>();
    read->name_ = "Read";
    // With one read in each of the nine turns that finish, the outputs alone come to 45,000 bytes,
    // some 11,250 tokens as is_too_long counts them. That is nearly twice kWindow, so the history
    // has to shrink on the way.
    read->run = [] { return std::string(5000, 'Z'); };
    const auto events = std::make_shared<Events>();
    KernelSession session(directory / "s", "s", {"standard", "prompt", {read}}, config,
                          {.workspace = std::make_shared<NoWorkspace>(),
                           .permissions = std::make_shared<AllowAll>(),
                           .events = events},
                          {});
    running = &session;
    for (int turn = 1; turn <= 10; ++turn) {
      stops = turn == 4;
      const TurnOutcome end = session.run({.text = "Question " + std::to_string(turn)},
                                          session.queue()->cancel_epoch());
      EXPECT_EQ(end.status, stops ? TerminalStatus::cancelled : TerminalStatus::completed)
          << turn << ": " << end.text;
      if (!stops) EXPECT_EQ(end.text, "done");
      // Where the window is as wide as 30,000 tokens, the chat may never fill it, so one
      // compaction is asked for by hand. The check below needs at least one in each row.
      if (turn == 7) session.compact("c", session.queue()->cancel_epoch());
    }
    const auto compactions = events->compactions.lock();
    EXPECT_GE(compactions->size(), 1u);
    for (const auto& compaction : *compactions) {
      EXPECT_EQ(compaction.summary, "SUMMARY");
    }
    // A window smaller than the settings say shows itself only by refusals, so many are allowed.
    // The limit for answers may be refused once in the whole chat, so the engine has to remember
    // it from turn to turn. All other traits must be met without a single refusal.
    const std::size_t most = row.refuses == has_a_small_window    ? 100
                             : row.refuses == wants_short_answers ? 1
                                                                  : 0;
    // The text after << is made only on failure, and then the list has at least one entry for
    // front().
    EXPECT_LE(refused.lock()->size(), most) << refused.lock()->front();
  }
};

TEST_F(ModelServicesTest, KeepALongChatGoing) {
  const Row kRows[] = {
      {"takes only plain names", wants_plain_names},
      {"takes only whole arguments", wants_whole_arguments},
      {"wants user and assistant in turns", wants_turns},
      {"has a smaller window than the settings say", has_a_small_window, 128'000},
      {"drops what is too long without a word", forgets_the_beginning},
      {"breaks off a summary", takes_all, kWindow, {}, "content_filter"},
      {"keeps to a thrifty limit for answers", takes_all, kWindow, 77},
      {"refuses long answers", wants_short_answers, 30'000, 9000},
      {"leaves thoughts in the text",
       hears_no_thoughts,
       kWindow,
       {},
       nullptr,
       "<think>Hm</think>\n"},
  };
  // Nine rows with four kinds of service make 36 chats, each with a server and a session of its
  // own.
  for (const Row& row : kRows) {
    for (const auto kind : {ProviderKind::openai_chat, ProviderKind::openai_responses,
                            ProviderKind::anthropic, ProviderKind::gemini}) {
      chat(row, kind);
    }
  }
}

}  // namespace
}  // namespace brask
