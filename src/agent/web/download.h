// What the tools for the web and for documents have in common: getting the bytes.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "agent/tool.h"
#include "base/async/cancel.h"
#include "base/net/http_client.h"
#include "base/net/http_status.h"

namespace brask {

// Servers treat all research alike that comes with this User-Agent.
inline constexpr std::string_view kResearchUserAgent =
    "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/131.0.0.0 Safari/537.36 BraskResearch/1.2";

// Looked up when they are needed, and run side by side.
class ResearchTool : public KernelTool {
 public:
  explicit ResearchTool(bool deferred = true) : deferred_(deferred) {}

  bool is_deferred() const override { return deferred_; }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }

 private:
  const bool deferred_;
};

// Goes through the same proxy as the requests to models. `patience` is how long a server may
// say nothing.
HttpClient research_client(const EngineSettings& config, Duration patience);

// What `load` gives. Throws ToolError when it takes longer than `limit`. For reading alone: the
// user may take his time to allow a redirect.
auto load_within(Duration limit, const std::string& url, const auto& load) {
  auto loaded = within(limit, load);
  if (loaded) return *std::move(loaded);
  throw ToolError(ToolError::Kind::failed,
                  url + " was given up, as the server hasn't come to an end: it may be a stream");
}

bool is_web_url(std::string_view source);

// The "source" of a document or an image, or what stands in "path" or "url" instead. Empty
// unless it is a text.
std::string source_argument(const Json& arguments);

// The reply to a GET, at the end of all redirects. Each of them is judged like a call with that
// address, but nobody is asked: throws ToolError then, with what the agent has to know.
HttpReply fetch(const HttpClient& client, HttpRequest request, const KernelTool& tool,
                const ToolCtx& context);

// A file of the workspace, or what is at a URL. Throws ToolError, also for more than `most`
// bytes.
std::string load_source_bytes(const std::string& source, const KernelTool& tool,
                              const ToolCtx& context, std::size_t most);

}  // namespace brask
