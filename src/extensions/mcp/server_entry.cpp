/*
 * Reads the JSON entry of one MCP server into an McpServerEntry, and makes the entry that an add
 * or update request asks for. Reading doesn't reject an entry: several spellings are accepted, and
 * a member of the wrong type falls back to its default. The order in the reader counts, as the
 * transport is chosen from the url and the command that were read before it.
 */
#include "extensions/mcp/server_entry.h"

#include <algorithm>

#include "base/json/first_member.h"
#include "base/json/texts_in.h"
#include "base/text/ascii.h"

namespace brask {

namespace {

McpTransport transport_of(const Json& entry, const McpServerEntry& it) {
  // A known word decides alone, whatever its case and the blanks around it, so " SSE " gives sse.
  // With another word or none, a url without a command means streamable HTTP; both together, or
  // neither, mean stdio.
  const auto word = to_lower(trim(first_member(entry, {"type", "transport"}).text().value_or("")));
  const auto is = [&](auto... words) { return ((word == words) || ...); };
  if (is("stdio", "local")) return McpTransport::stdio;
  if (is("sse")) return McpTransport::sse;
  if (is("http", "remote", "streamablehttp", "streamable-http", "streamable_http")) {
    return McpTransport::streamable_http;
  }
  return it.url && !it.command ? McpTransport::streamable_http : McpTransport::stdio;
}

Environment environment_of(const Json& variables) {
  Environment environment;
  if (!variables.object()) return environment;
  for (const auto& [name, value] : *variables.object()) {
    if (const auto text = value.text()) {
      environment[std::string(name)] = *text;
    } else if (value.number() || value.boolean()) {
      // Numbers and booleans become their JSON text, so 8080 gives "8080" and true gives "true".
      // Null, arrays and objects are left out.
      environment[std::string(name)] = write_json(value);
    }
  }
  return environment;
}

void read_headers(const Json& entry, McpServerEntry& it) {
  if (const JsonObject* headers = entry["headers"].object()) {
    for (const auto& [name, value] : *headers) {
      const auto text = value.text();
      if (!text) continue;
      it.headers.emplace_back(name, *text);
      it.has_authorization |= equal_ignoring_case(name, "authorization") && !is_blank(*text);
    }
  }
  // A filled authorization header wins over the token members.
  if (it.has_authorization) return;
  const auto token = trimmed_text(first_member(entry, {"authToken", "bearerToken", "token"}));
  if (!token) return;
  // A token may come with its scheme in any case and is then sent as it is; "abc" becomes "Bearer
  // abc". has_authorization stays false, as it speaks only of the headers that the user wrote.
  const bool is_whole = to_lower(*token).starts_with("bearer ");
  it.headers.emplace_back("Authorization", is_whole ? *token : "Bearer " + *token);
}

void read_limit(const Json& milliseconds, Duration& limit) {
  constexpr std::uint64_t kLeast = 1000;
  constexpr std::uint64_t kMost = 1000ull * 60 * 60 * 24 * 365;  // more wouldn't fit
  if (const auto given = milliseconds.natural()) {
    // A number out of range is moved to the nearest bound, so 200 gives one second. Anything that
    // isn't a natural number leaves the limit at the default it came with.
    limit = std::chrono::milliseconds(std::clamp(*given, kLeast, kMost));
  }
}

}  // namespace

McpServerEntry read_mcp_server_entry(const std::string& id, const Json& entry) {
  // For oauth, "oauthEnabled" decides if it is a boolean, then a boolean "oauth"; failing both, an
  // object under "oauth" switches it on.
  McpServerEntry it{
      .id = id,
      .name = trimmed_text(entry["name"]).value_or(id),
      .enabled = entry["enabled"].boolean().value_or(true),
      .auto_start = first_member(entry, {"autoStart", "auto_start"}).boolean().value_or(false),
      .command = trimmed_text(entry["command"]),
      .arguments = texts_in(entry["args"]),
      .environment = environment_of(entry["env"]),
      .directory = trimmed_text(first_member(entry, {"workingDirectory", "cwd"})).value_or(""),
      .inherit_environment = entry["inheritParentEnvironment"].boolean().value_or(true),
      .url = trimmed_text(entry["url"]),
      .oauth = entry["oauthEnabled"].boolean().value_or(
          entry["oauth"].boolean().value_or(entry["oauth"].object() != nullptr)),
      .xaa = !entry["xaa"].is_null()};
  it.transport = transport_of(entry, it);
  read_headers(entry, it);
  const Json& limits = entry["timeouts"];
  read_limit(limits["startupMs"], it.limits.startup);
  read_limit(limits["catalogMs"], it.limits.listing);
  read_limit(limits["executionMs"], it.limits.call);
  if (const Json* origin = entry.find("_marivexImport")) it.import_origin = *origin;
  return it;
}

Json changed_mcp_server_entry(Json entry, const Json& request) {
  // A whole "config" replaces the entry: members that it lacks are gone, and the defaults below
  // aren't added. Otherwise only the members listed here are taken over, and the rest of the old
  // entry stays.
  if (const Json& whole = request["config"]; whole.object()) return whole;
  for (const char* name : {"name",
                           "type",
                           "transport",
                           "command",
                           "args",
                           "url",
                           "enabled",
                           "autoStart",
                           "env",
                           "headers",
                           "workingDirectory",
                           "cwd",
                           "inheritParentEnvironment",
                           "timeouts",
                           "authToken",
                           "bearerToken",
                           "oauth",
                           "oauthEnabled",
                           "xaa",
                           "cachedTools",
                           "cachedResources",
                           "cachedPrompts"}) {
    if (const Json* value = request.find(name)) entry.set(name, *value);
  }
  // Stored under the one spelling, and after the loop, so it wins when a request has both.
  if (const Json* value = request.find("auto_start")) entry.set("autoStart", *value);
  if (!std::as_const(entry).find("enabled")) entry.set("enabled", true);
  if (!std::as_const(entry).find("autoStart")) entry.set("autoStart", false);
  return entry;
}

}  // namespace brask
