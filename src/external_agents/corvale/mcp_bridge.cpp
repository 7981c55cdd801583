/*
 * Answers HTTP requests from a bash script that it writes itself, and so turns a shell command
 * into a question to an MCP server. The constructor starts the HTTP server, then writes the list
 * of servers and the script, which carries the address and a fresh secret. A request has to show
 * that secret and be valid UTF-8; its path then leads to `list_tools` or `call_tool`, which start
 * the MCP server anew through the functions of mcp_calls. What goes wrong comes back as an HTTP
 * status with plain text, so that curl prints the reason and the script fails.
 */
#include "external_agents/corvale/mcp_bridge.h"

#include "agent/engine_session.h"
#include "base/crypto/mac.h"
#include "base/crypto/random.h"
#include "base/files/replace_file.h"
#include "base/json/json_or_null.h"
#include "base/json/text_of.h"
#include "base/net/url.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/utf8_fault.h"

namespace brask {

namespace {

// The space at the end belongs to it: what is left after cutting it off is the secret alone.
constexpr std::string_view kBearer = "Bearer ";

// The secret is never on a command line, where everybody could read it.
constexpr std::string_view kCommand = R"sh(#!/usr/bin/env bash
# Lists and calls the tools of this session's MCP servers.
set -euo pipefail
url=@URL@
secret=@SECRET@

usage() {
  echo "Usage: $1" >&2
  exit 2
}
json() {
  local text=${1//\\/\\\\}
  printf '"%s"' "${text//\"/\\\"}"
}
post() {
  curl --noproxy '*' --silent --show-error --fail-with-body --data-binary @- \
    --header 'Content-Type: application/json; charset=utf-8' \
    --header @<(printf 'Authorization: Bearer %s\n' "$secret") "${@:2}" "$url$1"
}

server=${2:-} tool=${3:-}
[[ $server$tool != *[[:cntrl:]]* ]] || usage "names have no control characters"
case ${1:-} in
  tools)
    [ -n "$server" ] || usage 'brask-mcp tools <server> [tool]'
    printf '{"server":%s,"tool":%s}' "$(json "$server")" "$(json "$tool")" | post /tools
    ;;
  call)
    [ -n "$server" ] && [ -n "$tool" ] ||
      usage "brask-mcp call <server> <tool> '<JSON arguments>'"
    arguments=${4:-{\}}
    [ "$arguments" != - ] || arguments=$(cat)
    [ -n "$arguments" ] || usage "nothing has come on standard input, so the tool was not run"
    printf '%s' "$arguments" |
      post /call --header "X-MCP-Server: $server" --header "X-MCP-Tool: $tool"
    ;;
  *) usage "brask-mcp tools <server> [tool] | brask-mcp call <server> <tool> '<JSON>'" ;;
esac
)sh";

// Adds the line break that ends the output in the shell: "unauthorized" is sent as
// "unauthorized\n".
HttpAnswer says(int status, const std::string& text) {
  return {.status = status,
          .headers = {{"Content-Type", "text/plain; charset=utf-8"}},
          .body = text + "\n"};
}

// Takes the first place only, and the mark has to be in the text: with `npos` as the position,
// `replace` would throw std::out_of_range. `kCommand` has each of its two marks once.
std::string replaced(std::string text, std::string_view mark, const std::string& by) {
  return text.replace(text.find(mark), mark.size(), by);
}

}  // namespace

// `server_` has to stay the last member: its callbacks use all the others, so they must be there
// before it starts and until after it has ended. It runs before the body has made the directories,
// but nobody can know the secret until `write_command` has put it into the script.
McpBridge::McpBridge(McpServers servers, const std::filesystem::path& session)
    : servers_(std::move(servers)),
      programs_(session / ".bin"),
      list_(EngineSession(session).notes() / "mcp_servers.json"),
      outputs_(session / "log" / "outputs"),
      secret_(new_hex_id() + new_hex_id()),
      server_([this](const HttpCall& call) { return answer(call); },
              {.most_body = 16 * 1024 * 1024,
               .knows = [this](const HttpCall& head) { return knows(head); }}) {
  // Directories that are there already are no error, so a session that is taken up again passes
  // here too. `mcp_result_text` counts on `outputs_` being there and doesn't make it.
  std::filesystem::create_directories(programs_);
  std::filesystem::create_directories(outputs_);
  std::filesystem::create_directories(list_.parent_path());
  write_list();
  write_command();
}

// Without their keys, which are no concern of a model.
void McpBridge::write_list() const {
  JsonObject all;
  for (const auto& [name, server] : servers_) {
    Json entry = JsonObject();
    // An entry has either a command or a URL, as `read_mcp_servers` lets no other through. That is
    // why the URL can be read without a check in the other branch.
    if (server.command) {
      entry = {{"command", *server.command},
               {"args", JsonArray(server.arguments.begin(), server.arguments.end())}};
    } else {
      entry = {{"url", public_url(*server.url)}};
    }
    all.set(name, std::move(entry));
  }
  replace_file(list_, write_json_pretty({{"mcp_servers", std::move(all)}}), {.mode = kOwnerOnly});
}

void McpBridge::write_command() const {
  // Can only be made when `server_` exists, since its address goes into the text. A later bridge
  // for the same session writes over the script, with its own address and secret.
  const std::string text =
      replaced(replaced(std::string(kCommand), "@URL@", server_.url()), "@SECRET@", secret_);
  // The owner has to be able to run it, and nobody else may read it, for the secret stands in it.
  replace_file(programs_ / "brask-mcp", text, {.mode = 0700});
}

std::string McpBridge::note() const {
  std::string note =
      "<mcp_servers>\n"
      "MCP servers available on demand from bash (zero context tax until inspected): `brask-mcp "
      "tools <server>` lists a server's tools, `brask-mcp tools <server> <tool>` shows one with "
      "its JSON input schema, and `brask-mcp call <server> <tool> '<JSON arguments>'` invokes "
      "it.\n";
  // In the order of the map, which is by name: "gone" comes before "stub". No server is started
  // for this, so one that can't run is listed as well.
  for (const auto& [name, server] : servers_) note += "- " + name + "\n";
  return note + "</mcp_servers>";
}

bool McpBridge::knows(const HttpCall& call) const {
  // A missing header becomes an empty text, which fails at the prefix. Only after that test is it
  // certain that `substr` starts within the text.
  const auto sent = call.header("Authorization").value_or("");
  return sent.starts_with(kBearer) && is_same_secret(secret_, sent.substr(kBearer.size()));
}

HttpAnswer McpBridge::answer(const HttpCall& call) const {
  // Comes before all else, so that a stranger can't even find out which paths there are.
  if (!knows(call)) return says(401, "unauthorized");
  if (!is_utf8(call.body)) {
    return says(400, fill_in("invalid UTF-8 request body ({}): MCP JSON arguments must be encoded "
                             "as valid UTF-8",
                             utf8_fault(call.body)));
  }
  // A Failure, such as a server that can't be started, becomes a 502 with its message. The model
  // then reads the reason in its shell, and the next request is served as usual.
  const auto handle = [&]() -> HttpAnswer {
    try {
      if (call.path() == "/tools") return list_tools(call);
      if (call.path() == "/call") return call_tool(call);
      return says(404, "not found");
    } catch (const Failure& failure) {
      return says(502, failure.what());
    }
  };
  // The model's command may have been stopped: then nothing goes on for it.
  auto work = spawn(handle);
  // The index tells what ended first: 0 is the work, 1 the caller going away. In the second case
  // the answer is empty, as nobody is left to read it.
  if (wait_any(work.end(), call.gone()).index() == 1) return {};
  return work.join();
}

HttpAnswer McpBridge::list_tools(const HttpCall& call) const {
  const Json wish = json_or_null(call.body);
  // Refuses text that can't be parsed, and also the valid JSON `null`, which looks the same here.
  if (wish.is_null()) return says(400, "invalid JSON body");
  const std::string name = text_or(wish["server"]);
  const std::string wanted(trim(wish["tool"].text().value_or("")));
  const auto server = servers_.find(name);
  if (server == servers_.end()) {
    // The names are written as JSON strings, so that one with quotes or commas can be told from
    // its neighbours: stub "1" is shown as "stub \"1\"".
    std::vector<std::string> known;
    for (const auto& [each, entry] : servers_) known.push_back(write_json(each));
    return says(404,
                fill_in("unknown MCP server '{}'; available: [{}]", name, joined(known, ", ")));
  }
  const JsonArray tools = list_mcp_tools(server->second);
  std::vector<std::string> lines;
  for (const Json& tool : tools) {
    // Can be read without a check because `list_mcp_tools` leaves out tools that have no name as
    // text.
    const std::string_view title = *tool["name"].text();
    if (title == wanted) return says(200, write_json_pretty(tool));
    // Only the first line of a description goes into the list, to keep it short: "echo: Says the
    // same." A tool without one stands there by its name alone, with no colon. The whole
    // description comes when the tool is asked for by name.
    const auto lines_about = split_lines(tool["description"].text().value_or(""));
    const std::string about(lines_about.empty() ? "" : lines_about[0]);
    lines.push_back(std::string(title) + (about.empty() ? "" : ": " + about));
  }
  // Has to wait until the loop is over: without a wanted name the lines are the answer, and with
  // one, getting here means that no tool matched.
  if (wanted.empty()) return says(200, joined(lines, "\n"));
  return says(404, fill_in("tool '{}' not found on server '{}'", wanted, name));
}

// The names come in headers so that the body can be the arguments just as the model wrote them. A
// line break in a name would break the header, which is why the script refuses control characters.
HttpAnswer McpBridge::call_tool(const HttpCall& call) const {
  const std::string name(call.header("X-MCP-Server").value_or(""));
  const std::string tool(call.header("X-MCP-Tool").value_or(""));
  const auto server = servers_.find(name);
  if (server == servers_.end()) return says(404, fill_in("unknown MCP server '{}'", name));
  // A blank body counts as no arguments, which is an empty object for the MCP server.
  Json arguments = JsonObject();
  try {
    if (!is_blank(call.body)) arguments = parse_json(call.body);
  } catch (const JsonError& error) {
    return says(400, fill_in("invalid JSON args: {}", error.what()));
  }
  // Valid JSON isn't enough: `[]`, `3` and `null` all end here, before a server is started.
  if (!arguments.object()) return says(400, "MCP tool arguments must be a JSON object");
  const Json result = call_mcp_tool(server->second, tool, *arguments.object());
  // A tool that reports an error gives 400, so the command fails in the shell too, with curl's
  // status 22, while `--fail-with-body` still prints the text. A result without "isError" counts
  // as a success.
  return says(result["isError"] == true ? 400 : 200, mcp_result_text(result, outputs_));
}

}  // namespace brask
