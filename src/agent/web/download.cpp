/*
 * Gets the bytes behind a source, either from the workspace or over HTTP. `load_source_bytes`
 * chooses by the scheme, and its web route runs through `download`, which calls `fetch` and then
 * reads the body. `fetch` follows redirects by itself, so that each new address is authorised
 * before anything is sent to it. It doesn't catch HttpError, so whoever calls it has to, as
 * `download` does to turn it into a ToolError.
 */
#include "agent/web/download.h"

#include "agent/tools/tool_arguments.h"
#include "agent/web/web_tools.h"
#include "base/net/url.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "models/wire/endpoint.h"

namespace brask {

namespace {

[[noreturn]] void fail(const std::string& message) {
  throw ToolError(ToolError::Kind::failed, message);
}

std::string too_large(const std::string& what, std::string_view size, std::size_t most) {
  return what + " exceeds maximum allowed size (" + std::string(size) + " > " +
         std::to_string(most) + " bytes)";
}

// Without a permissions object nothing is checked. The target is the intent to be judged, and
// `from` goes along in `led_on_from`. `denied` is read only once `approved()` was false.
void require_permission(const std::string& from, const std::string& to, const KernelTool& tool,
                        const ToolCtx& context) {
  if (!context.permissions) return;
  const auto decision = context.permissions->authorize({.call_id = context.call_id,
                                                        .tool_name = tool.name(),
                                                        .description = "Follow a redirect to " + to,
                                                        .intents = {NetworkIntent{to}},
                                                        .policy = context.config.permission_policy,
                                                        .agent = context.agent,
                                                        .led_on_from = NetworkIntent{from}});
  if (decision.approved()) return;
  throw ToolError(ToolError::Kind::permission_denied,
                  from + " redirects to " + to + ", which was not followed: " + *decision.denied);
}

std::string download(const std::string& url, const KernelTool& tool, const ToolCtx& context,
                     std::size_t most) {
  const std::string remote = "Remote resource";
  const HttpReply reply = [&] {
    try {
      return fetch(research_client(context.config, std::chrono::seconds(30)),
                   {.url = url, .headers = {{"User-Agent", std::string(kResearchUserAgent)}}}, tool,
                   context);
    } catch (const HttpError& error) {
      fail("HTTP fetch failed for " + url + ": " + error.what());
    }
  }();
  const HttpHead head = wait_for(reply.head());
  if (head.status / 100 != 2) fail("HTTP " + status_text(head.status) + " fetching " + url);
  const std::string length(head.header("Content-Length").value_or(""));
  // A missing or unreadable length counts as 0 and passes here; `read_all` then keeps the limit
  // while reading. A number too large for the type becomes its largest value and is refused.
  if (std::strtoull(length.c_str(), nullptr, 10) > most) fail(too_large(remote, length, most));
  try {
    return load_within(kLongestLoad, url, [&] { return reply.read_all(most); });
  } catch (const HttpError& error) {
    if (error.kind == HttpError::Kind::too_large) {
      // Reading stopped at the limit, so the true size is unknown and the least possible one is
      // told: with `most` at 1000 the message says 1001 > 1000.
      fail(too_large(remote, std::to_string(most + 1), most));
    }
    fail(error.what());
  }
}

}  // namespace

HttpClient research_client(const EngineSettings& config, Duration patience) {
  return HttpClient({.read_timeout = patience,
                     .check_certificates = !config.skip_ssl_verify,
                     .proxy = proxy_of(config)});
}

bool is_web_url(std::string_view source) {
  return source.starts_with("http://") || source.starts_with("https://");
}

std::string source_argument(const Json& arguments) {
  return std::string(first_member(arguments, {"source", "path", "url"}).text().value_or(""));
}

HttpReply fetch(const HttpClient& client, HttpRequest request, const KernelTool& tool,
                const ToolCtx& context) {
  constexpr int kMostRedirects = 10;
  // The first request and ten redirects make at most eleven requests. A redirect in the eleventh
  // reply ends in the failure below.
  for (int redirects = 0; redirects <= kMostRedirects; ++redirects) {
    HttpReply reply = client.send(request);
    const HttpHead head = wait_for(reply.head());
    const auto location = head.header("Location");
    // A 3xx without a Location, such as 304, is returned like a final reply, so callers still have
    // to look at the status.
    if (head.status / 100 != 3 || !location) return reply;
    // A relative Location counts from the address that sent it, which is why `request.url` moves
    // on with each round.
    const auto next = resolve_url(request.url, std::string(*location));
    if (!next || !is_web_url(*next)) {
      fail(request.url + " redirects to what is no web address: " + std::string(*location));
    }
    require_permission(request.url, *next, tool, context);
    reply.finish();
    request.url = *next;
  }
  fail("There are more than " + std::to_string(kMostRedirects) + " redirects");
}

std::string load_source_bytes(const std::string& source, const KernelTool& tool,
                              const ToolCtx& context, std::size_t most) {
  if (is_web_url(source)) return download(source, tool, context, most);
  try {
    const WorkspaceStat stat = context.workspace.stat(source);
    // Checked before reading, so that a file over the limit is never loaded.
    if (stat.size_bytes > most) {
      fail(too_large("File `" + source + "`", std::to_string(stat.size_bytes), most));
    }
    return context.workspace.read_file(source);
  } catch (const WorkspaceError& error) {
    fail("Failed to read " + source + ": " + error.what());
  }
}

}  // namespace brask
