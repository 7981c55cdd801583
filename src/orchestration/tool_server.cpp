/*
 * Serves the host's tools over HTTP at /mcp. A request passes checks of its path, method, encoding
 * and bearer token; the token yields the caller, who is then given the user's rights and goes with
 * the body to answer_mcp(). The address in url_ is guarded by a lock, and endpoint() joins it with
 * a token for an agent to use.
 */
#include "orchestration/tool_server.h"

#include <algorithm>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/log/attempt.h"
#include "base/text/utf8.h"
#include "orchestration/mcp_messages.h"

namespace brask {

namespace {

HttpAnswer json_answer(int status, std::string body = {}) {
  return {
      .status = status, .headers = {{"Content-Type", "application/json"}}, .body = std::move(body)};
}

// "Bearer abc" gives "abc". Another scheme, or a value with a byte that is neither a tab nor
// printable ASCII, gives an empty token.
std::string_view bearer_token(const HttpCall& call) {
  constexpr std::string_view kScheme = "Bearer ";
  const std::string_view value = call.header("Authorization").value_or("");
  const bool is_plain =
      std::ranges::all_of(value, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
  return is_plain && value.starts_with(kScheme) ? value.substr(kScheme.size()) : "";
}

}  // namespace

void ToolServer::start() {
  constexpr const char* kComplaint =
      "Brask Daemon Orchestration MCP loopback server failed to start: Brask Orchestration MCP "
      "loopback bind failed";
  // The address is stored last, so a server that couldn't be made leaves url_ empty and endpoint()
  // gives nothing.
  attempt<std::system_error>("brask_daemon_rpc", kComplaint, [&] {
    server_ =
        std::make_unique<HttpServer>([this](const HttpCall& call) { return answer(call); },
                                     HttpServerSettings{.knows = [this](const HttpCall& head) {
                                       // The same test as in answer(), which looks the token up
                                       // again because it needs the caller himself.
                                       return access_.caller(bearer_token(head)).has_value();
                                     }});
    *url_.lock() = server_->url() + "/mcp";
  });
}

void ToolServer::stop() {
  // The address goes first, so that endpoint() doesn't hand out one whose server is being
  // destroyed.
  url_.lock()->reset();
  server_.reset();
}

std::optional<McpEndpoint> ToolServer::endpoint(std::string_view root,
                                                const std::optional<std::string>& session) const {
  auto address = url();
  auto token = address ? access_.token(root, session) : std::nullopt;
  if (!token) return std::nullopt;
  return McpEndpoint{*std::move(address), *std::move(token)};
}

HttpAnswer ToolServer::answer(const HttpCall& call) const {
  if (call.path() != "/mcp") return {.status = 404};
  const bool is_post = call.method == "POST", is_get = call.method == "GET";
  if (!is_post && !is_get && call.method != "DELETE") return {.status = 405};
  if (is_post && !is_utf8(call.body)) {
    return {.status = 400,
            .headers = {{"Content-Type", "text/plain; charset=utf-8"}},
            .body = "Request body didn't contain valid UTF-8"};
  }
  auto caller = access_.caller(bearer_token(call));
  if (!caller) return json_answer(401, R"({"error":"unauthorized"})");
  if (is_get) return json_answer(405, R"({"error":"SSE stream is not offered; use POST /mcp"})");
  // DELETE ends a session in MCP. Nothing is kept between requests here, so there is nothing to
  // remove.
  if (!is_post) return json_answer(204);
  if (caller->session) {
    // Looked up for each request, so a changed mode holds from the next one.
    caller->only_reads = rights_.only_reads(*caller->session);
    caller->model = rights_.local_model(*caller->session);
    // A question ends when the agent doesn't wait for the answer any more.
    caller->allows = [&](const ToolQuestion& question) {
      // The question runs as a task of its own, so that this one can wait for the answer and for
      // the agent's leaving at once. Index 0 means that the question ended first. The lambda
      // refers to locals of this function and mustn't be kept beyond it.
      auto asking = spawn([&] { return rights_.allows(*caller->session, question); });
      return wait_any(asking.end(), call.gone()).index() == 0
                 ? asking.join()
                 : ApprovalDecision::deny("nobody waits for the answer");
    };
  } else {
    caller->allows = [&](const ToolQuestion& question) {
      return rights_.allows_in(caller->root, question);
    };
  }
  auto said = answer_mcp(host_, *caller, call.body);
  // A JSON-RPC notification has no answer, which is the case for 202.
  return said ? json_answer(200, *std::move(said)) : json_answer(202);
}

}  // namespace brask
