#include "agent/web/download.h"

#include "agent/tools/tool_arguments.h"
#include "base/net/http_status.h"
#include "base/text/trim.h"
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

std::string download(const std::string& url, const CorvaleConfig& config, std::size_t most) {
  const std::string remote = "Remote resource";
  HttpReply reply = research_client(config, std::chrono::seconds(30))
                        .send({.url = url,
                               .headers = {{"User-Agent", std::string(kResearchUserAgent)}},
                               .follow_redirects = true});
  HttpHead head;
  try {
    head = wait_for(reply.head());
  } catch (const HttpError& error) {
    fail("HTTP fetch failed for " + url + ": " + error.what());
  }
  if (head.status / 100 != 2) fail("HTTP " + status_text(head.status) + " fetching " + url);
  const std::string length(head.header("Content-Length").value_or(""));
  if (std::strtoull(length.c_str(), nullptr, 10) > most) fail(too_large(remote, length, most));
  try {
    return reply.read_all(most);
  } catch (const HttpError& error) {
    if (error.kind == HttpError::Kind::too_large) {
      fail(too_large(remote, std::to_string(most + 1), most));
    }
    fail(error.what());
  }
}

}  // namespace

HttpClient research_client(const CorvaleConfig& config, Duration patience) {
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

std::string load_source_bytes(const std::string& source, const ToolCtx& context, std::size_t most) {
  if (is_web_url(source)) return download(source, context.config, most);
  try {
    const WorkspaceStat stat = context.workspace.stat(source);
    if (stat.size_bytes > most) {
      fail(too_large("File `" + source + "`", std::to_string(stat.size_bytes), most));
    }
    return context.workspace.read_file(source);
  } catch (const WorkspaceError& error) {
    fail("Failed to read " + source + ": " + error.what());
  }
}

}  // namespace brask
