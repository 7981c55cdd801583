/*
 * Asks an MCP server one thing over a connection of its own, and turns the result into text for a
 * model. `read_mcp_servers` makes entries of what the client sent; listing and calling each open
 * an Exchange, which greets the server, passes the question on and closes the connection however
 * it ends. `mcp_result_text` needs no server any more: it joins the blocks of a result and puts
 * images and sounds into files.
 */
#include "external_agents/corvale/mcp_calls.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>

#include "base/crypto/encoding.h"
#include "base/files/replace_file.h"
#include "base/json/elements.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/letters.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "extensions/mcp/connection.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

// Both limits are for one answer and not for the whole exchange: a listing of three pages asks
// four times, with the greeting, and may take up to 60 seconds each time.
constexpr auto kListing = 60s;
constexpr auto kCall = 120s;

// With the values of variables in the place of "${NAME}".
std::string expanded(std::string_view text) {
  // Collects what is done, while `text` shrinks to what is still to be read. With X=1, "a${X}b"
  // gives "a1" and leaves "b". Values aren't searched again, so a "${" inside one stays as it is,
  // and a variable that isn't set becomes nothing.
  std::string all;
  for (std::size_t start; (start = text.find("${")) != text.npos;) {
    const std::size_t end = text.find('}', start);
    // Without a closing brace there can be no more variables, and the rest is kept unchanged.
    if (end == text.npos) break;
    const std::string name(text.substr(start + 2, end - start - 2));
    const bool is_name = !name.empty() && !is_digit(name[0]) && is_plain_word(name, "_");
    all += text.substr(0, start);
    if (is_name) {
      const char* value = std::getenv(name.c_str());
      all += value ? value : "";
      text.remove_prefix(end + 1);
    } else {
      // Only the two signs are passed over, not all up to the brace, as a variable may begin in
      // between: with X=1, "${a ${X}}" becomes "${a 1}".
      all += "${";
      text.remove_prefix(start + 2);
    }
  }
  return all.append(text);
}

// A server for as long as somebody asks it. For each answer it has `limit`, also for the first: it
// may have to be fetched before it can start.
class Exchange {
 public:
  Exchange(const McpServerEntry& server, Duration limit)
      : limit_(limit),
        connection_(server.url ? connect_by_http(server, handlers())
                               : connect_by_stdio(server, handlers())) {
    // The destructor doesn't run for an object whose constructor throws, so a failed greeting has
    // to close the connection here.
    try {
      // MCP wants this order: the request, its answer, then the notification, and only after that
      // other requests. The answer itself isn't looked at.
      connection_->request("initialize",
                           Json{{"protocolVersion", "2025-06-18"},
                                {"capabilities", JsonObject()},
                                {"clientInfo", {{"name", "brask-corvale"}, {"version", "1.2.0"}}}},
                           limit_);
      connection_->notify("notifications/initialized", limit_);
    } catch (...) {
      close();
      throw;
    }
  }
  ~Exchange() { close(); }

  Json ask(const std::string& method, Json params) const {
    return connection_->request(method, std::move(params), limit_);
  }

 private:
  // May run while the task is being cancelled, as when the caller of `McpBridge::answer` has gone;
  // the shield is there so that the connection is closed in that case too.
  void close() const {
    const CancelShield shield;
    connection_->close();
  }

  static McpConnection::Handlers handlers() {
    // Requests from the server are refused, except for "ping". This fits the empty capabilities in
    // the greeting, which promise nothing more.
    return {.answer = [](const std::string& method, const McpConnection::Params&) -> Json {
              if (method == "ping") return JsonObject();
              throw JsonRpcError(JsonRpcError::kNoSuchMethod, "not supported by this client");
            },
            .lost = [](const std::string&) {}};
  }

  const Duration limit_;
  const std::shared_ptr<McpConnection> connection_;
};

// "image/svg+xml" gives "svg". "application/octet-stream" gives "bin", since "octet-stream" has a
// hyphen and is longer than 10. The media type comes from the server, so only letters and digits
// may get into the name of a file.
std::string extension_of(std::string_view media_type) {
  const std::size_t slash = media_type.find('/');
  if (slash == media_type.npos) return "bin";
  media_type.remove_prefix(slash + 1);
  const std::string name = to_lower(trim(media_type.substr(0, media_type.find_first_of("/;+"))));
  const bool is_usual =
      !name.empty() && name.size() <= 10 && std::ranges::all_of(name, is_letter_or_digit);
  return is_usual ? name : "bin";
}

// Tells where the data are now.
std::string keep_file(const std::string& kind, const Json& block, std::size_t number,
                      const std::filesystem::path& directory) {
  const std::string media_type(block["mimeType"].text().value_or("application/octet-stream"));
  // The caller has to have checked that "data" is text.
  const auto bytes = from_base64(*block["data"].text());
  if (!bytes) return fill_in("[{} ({}) invalid base64]", kind, media_type);
  try {
    // Counts on until a name is free, so files of earlier calls are never written over. Any other
    // trouble with the file throws, and becomes a remark in the result instead of losing its other
    // parts.
    for (;; ++number) {
      const auto file = directory / fill_in("{}-{}.{}", kind, number, extension_of(media_type));
      if (create_file(file, *bytes, kOwnerOnly)) {
        return fill_in("[{} ({}) saved to {}]", kind, media_type, file.native());
      }
    }
  } catch (const std::system_error& error) {
    return fill_in("[{} ({}) could not be saved: {}]", kind, media_type, os_error(error.code()));
  }
}

std::string resource_mark(const Json& resource) {
  return fill_in("[resource {}]", resource["uri"].text().value_or(""));
}

}  // namespace

McpServers read_mcp_servers(const std::vector<acp::McpServer>& servers) {
  McpServers all;
  for (const acp::McpServer& it : servers) {
    McpServerEntry entry{.id = it.name, .name = it.name};
    // An entry without a type counts as stdio. One that lacks what its type needs, a URL or a
    // command, is skipped without a word.
    if (it.type == "http" && it.url) {
      entry.transport = McpTransport::streamable_http;
      entry.url = it.url;
      for (const auto& [name, value] : it.headers)
        entry.headers.emplace_back(name, expanded(value));
    } else if ((!it.type || it.type == "stdio") && it.command) {
      entry.transport = McpTransport::stdio;
      entry.command = it.command;
      entry.arguments = it.arguments;
      // Variables are filled in for the values of headers and of the environment only; the
      // command, its arguments and the URL stay as they were sent.
      for (const auto& [name, value] : it.environment) entry.environment[name] = expanded(value);
    } else {
      continue;
    }
    // When two servers have the same name, the later one wins.
    all.insert_or_assign(it.name, std::move(entry));
  }
  return all;
}

JsonArray list_mcp_tools(const McpServerEntry& server) {
  // Ends the loop for a server that always names a further page. What was found until then is
  // still returned.
  constexpr int kMostPages = 50;
  // One exchange for all pages, because a cursor need not mean anything to a server that was
  // started anew.
  const Exchange exchange(server, kListing);
  JsonArray tools;
  Json params = JsonObject();
  for (int page = 0; page < kMostPages; ++page) {
    const Json answer = exchange.ask("tools/list", params);
    if (const JsonArray* more = answer["tools"].array()) {
      std::ranges::copy_if(*more, std::back_inserter(tools),
                           [](const Json& tool) { return tool["name"].text().has_value(); });
    }
    const auto cursor = answer["nextCursor"].text();
    // An empty cursor ends the list like a missing one; asking with it could bring the first page
    // again.
    if (!cursor || cursor->empty()) break;
    params = {{"cursor", *cursor}};
  }
  return tools;
}

Json call_mcp_tool(const McpServerEntry& server, const std::string& tool,
                   const JsonObject& arguments) {
  // The exchange lives until the end of this statement, so the connection is closed once the
  // answer is there. An error of the tool itself is part of the result, and isn't thrown.
  return Exchange(server, kCall).ask("tools/call", {{"name", tool}, {"arguments", arguments}});
}

std::string mcp_result_text(const Json& result, const std::filesystem::path& directory) {
  std::vector<std::string> parts;
  for (const Json& block : elements(result["content"])) {
    if (!block.object()) continue;
    const std::string type(block["type"].text().value_or(""));
    if (type == "text") {
      parts.emplace_back(block["text"].text().value_or(""));
    } else if (type == "image" || type == "audio") {
      if (!block["data"].text()) continue;
      // The number starts from the place among the parts: an image after one text is tried as
      // "image-2" first.
      parts.push_back(keep_file(type, block, parts.size() + 1, directory));
    } else if (type == "resource") {
      const Json& resource = block["resource"];
      if (!resource.object()) continue;
      const auto text = resource["text"].text();
      parts.push_back(text ? std::string(*text) : resource_mark(resource));
    } else if (type == "resource_link") {
      parts.push_back(resource_mark(block));
    } else {
      // Kinds that aren't known here are shown as JSON, so that the model at least sees them.
      parts.push_back(write_json(block));
    }
  }
  const Json& structured = result["structuredContent"];
  // Servers are meant to repeat structured content as text, so it is only used when no block gave
  // a part. Even an empty text block counts as one.
  if (parts.empty() && !structured.is_null()) parts.push_back(write_json_pretty(structured));
  return joined(parts, "\n");
}

}  // namespace brask
