// The releases of a repository, as a service with GitHub's REST API lists them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "base/net/http_client.h"

namespace brask {

struct ReleaseAsset {
  std::string name;
  std::string url;
  std::uint64_t size = 0;             // 0 when it isn't known
  std::optional<std::string> digest;  // "sha256:…"

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("browser_download_url", it.url, required);
    f("size", it.size);
    f("digest", it.digest);
  }
  // The SHA-256 digest in hexadecimal, if the service has told it.
  std::optional<std::string> sha256() const;
};

struct Release {
  std::string tag;
  std::optional<std::string> name;
  std::optional<std::string> body;
  std::string page;  // for people
  std::optional<std::string> published_at;
  bool draft = false;
  bool prerelease = false;
  std::vector<ReleaseAsset> assets;

  static void fields(auto& f, auto& it) {
    f("tag_name", it.tag, required);
    f("name", it.name);
    f("body", it.body);
    f("html_url", it.page);
    f("published_at", it.published_at);
    f("draft", it.draft);
    f("prerelease", it.prerelease);
    f("assets", it.assets);
  }
};

struct ReleaseFeedError : Failure {
  enum class Kind {
    no_reply,
    status,     // see `status`; the text is its name: "404 Not Found"
    unreadable  // no list of releases
  };
  ReleaseFeedError(Kind kind, const std::string& text, int status = 0)
      : Failure(text), kind(kind), status(status) {}
  const Kind kind;
  const int status;  // of the answer, when it is no good one
};

// The newest releases, as many as the service puts on a page of that size. `repository` is
// "owner/name". Without an answer in 15 seconds there is none. Throws ReleaseFeedError.
std::vector<Release> load_releases(const HttpClient& client, const std::string& api,
                                   const std::string& repository, int count,
                                   const std::optional<std::string>& token = {});

// The address of a server that a variable of the environment names, without slashes at its end.
// Empty when it names none.
std::string address_from_environment(const char* name);

}  // namespace brask
