// download: what is at a URL, into a file.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <limits>
#include <optional>
#include <string>

#include "base/net/http_client.h"

namespace brask {

struct Download {
  std::string url;
  HttpHeaders headers = {};
  // Goes on behind what the file holds already, if the server can. Without a digest that is for
  // URLs whose content never changes.
  bool resume = false;
  // What the file has to be like in the end, if that is known. The digest is in hexadecimal.
  std::optional<std::uint64_t> size = {};
  std::optional<std::string> sha256 = {};
  std::uint64_t largest = std::numeric_limits<std::uint64_t>::max();
  // Hears of each piece that is in the file, often thousands of times a second, with the size of
  // the whole if the server has told.
  std::function<void(std::uint64_t done, std::optional<std::uint64_t> total)> progress = {};
};

struct Downloaded {
  std::uint64_t size = 0;
  std::string sha256;  // in lower case
};

struct DownloadError : Failure {
  enum class Kind {
    no_reply,
    status,       // it isn't 200 or the like: see `status`
    interrupted,  // the rest may come next time
    not_written,  // the disk refused it
    too_large,
    wrong_size,
    wrong_digest,
  };
  DownloadError(Kind kind, const std::string& text, int status = 0, std::string sha256 = {})
      : Failure(text), kind(kind), status(status), sha256(std::move(sha256)) {}
  const Kind kind;
  const int status;
  const std::string sha256;  // of what came, when the digest is wrong
};

// Follows redirects, but none from https to http. The client's `read_timeout` limits how long the
// server may say nothing; a download may take as long as it likes. Throws DownloadError. What has
// come by then stays in the file, also after a cancel, unless it can't become right any more: then
// the file is removed.
Downloaded download(const HttpClient& client, const Download& what,
                    const std::filesystem::path& file);

}  // namespace brask
