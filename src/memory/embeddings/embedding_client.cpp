/*
 * Sends texts to an embedding service over HTTP and checks the answer before a caller gets any
 * vector. The settings are normalized once, on construction, and the address and the fingerprint
 * are derived from that copy. embed cuts the texts into batches; embed_batch makes one POST, puts
 * the items back in the order of the request and compares their sizes. A status outside 200 to 299
 * becomes EmbeddingRejected, which callers can tell from the plain Failure of a lost connection, a
 * timeout or a malformed reply.
 */
#include "memory/embeddings/embedding_client.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"

template struct brask::RecordCode<brask::CloudEmbeddingSettings>;

namespace brask {

namespace {

Failure unavailable(const std::string& why) {
  return Failure("Memory embedding is unavailable: " + why);
}
Failure failed(const std::string& why) {
  return Failure("Memory embedding request failed: " + why);
}
Failure invalid(const std::string& why) {
  return Failure("Memory embedding response was invalid: " + why);
}

// The address of a service, with the path if it lacks one.
std::string request_url(std::string_view endpoint) {
  // A query or fragment is set apart first, so that the path goes in front of it: "host/v1/?a=1"
  // becomes "host/v1/embeddings?a=1", and a bare "host" becomes "host/v1/embeddings".
  const std::size_t end = std::min(endpoint.find_first_of("?#"), endpoint.size());
  std::string url(without_slashes_at_end(endpoint.substr(0, end)));
  if (!url.ends_with("/embeddings")) url += url.ends_with("/v1") ? "/embeddings" : "/v1/embeddings";
  return url + std::string(endpoint.substr(end));
}

// Limits only the connecting, to 10 seconds or to the whole timeout if that is shorter. The
// request as a whole is limited in embed_batch.
HttpSettings http_settings(const CloudEmbeddingSettings& settings) {
  const std::chrono::milliseconds patience(settings.timeout_ms);
  return {.user_agent = "Brask-Memory/2.0",
          .connect_timeout = std::min<Duration>(patience, std::chrono::seconds(10))};
}

// May return an empty vector; embed_batch refuses that, as it knows the place of the item.
std::vector<float> vector_in(const Json& item) {
  std::vector<float> vector;
  for (const Json& number : elements(item["embedding"])) {
    if (!number.number()) throw invalid("an embedding holds something else than numbers");
    vector.push_back(static_cast<float>(*number.number()));
  }
  return vector;
}

// In the order of the request, whatever order they came in.
std::vector<const Json*> in_order(const JsonArray& items) {
  // A null pointer marks a place that isn't filled yet. Every item must fill a free place below
  // items.size(), so none is null at the end.
  std::vector<const Json*> ordered(items.size());
  const auto indexed =
      std::ranges::count_if(items, [](const Json& item) { return !item["index"].is_null(); });
  if (indexed == 0) {
    std::ranges::transform(items, ordered.begin(), [](const Json& item) { return &item; });
    return ordered;
  }
  if (static_cast<std::size_t>(indexed) != items.size()) {
    throw invalid("embedding response mixes indexed and unindexed items");
  }
  for (const Json& item : items) {
    const auto index = item["index"].natural();
    // With three items, the indices 0, 2, 2 fail at the second 2, and an index of 3 fails as out
    // of range.
    if (!index || *index >= items.size() || ordered[*index]) {
      throw invalid("embedding response indices are not a permutation of the request");
    }
    ordered[*index] = &item;
  }
  return ordered;
}

}  // namespace

CloudEmbeddingSettings CloudEmbeddingSettings::normalized() const {
  constexpr std::uint64_t kLargestBatch = 256, kShortestTime = 500;
  const CloudEmbeddingSettings usual;
  CloudEmbeddingSettings settings = *this;
  // The endpoint wins over base_url. Clearing base_url afterwards leaves one address, so
  // normalizing twice changes nothing more.
  settings.endpoint = trim(is_blank(endpoint) ? base_url : endpoint);
  settings.base_url.clear();
  settings.model = trim(model);
  // Both 0 and 257 become the usual 32, not the nearest limit. A size of 0 would keep the loop in
  // embed from ever advancing.
  if (batch_size < 1 || batch_size > kLargestBatch) settings.batch_size = usual.batch_size;
  if (timeout_ms < kShortestTime) settings.timeout_ms = usual.timeout_ms;
  if (dimensions == 0) settings.dimensions.reset();
  return settings;
}

// The members are initialized in the order of their declaration: url_ needs settings_, and
// fingerprint_ needs both. The fingerprint leaves out the key, the batch size and the timeout, so
// changing those keeps old vectors comparable, while another address, model or number of
// dimensions doesn't.
EmbeddingClient::EmbeddingClient(const CloudEmbeddingSettings& settings, std::string key)
    : settings_(settings.normalized()),
      url_(request_url(settings_.endpoint)),
      key_(trim(key)),
      fingerprint_(sha256_hex(url_) + "|" + settings_.model + "|" +
                   (settings_.dimensions ? std::to_string(*settings_.dimensions) : "auto")),
      http_(http_settings(settings_)) {
  // url_ can't be asked instead, since request_url adds a path even to an empty endpoint.
  if (settings_.endpoint.empty()) throw unavailable("cloud embedding endpoint is not configured");
  if (settings_.model.empty()) throw unavailable("cloud embedding model is not configured");
  if (key_.empty() && !is_loopback_url(url_)) {
    throw unavailable("cloud embedding API key is not configured");
  }
}

std::vector<std::vector<float>> EmbeddingClient::embed(
    const std::vector<std::string>& texts) const {
  std::vector<std::vector<float>> vectors;
  // 70 texts with a batch size of 32 go out as 32, 32 and 6. No texts means no request. A failure
  // in a later batch throws away the vectors of the earlier ones.
  for (std::size_t at = 0; at < texts.size(); at += settings_.batch_size) {
    const auto end = std::min(at + settings_.batch_size, texts.size());
    const std::vector batch(texts.begin() + at, texts.begin() + end);
    std::vector<std::vector<float>> some;
    try {
      some = embed_batch(batch, settings_.dimensions);
    } catch (const EmbeddingRejected& rejected) {
      // Some models have one size only, and refuse to be told any.
      const std::string said = to_lower(rejected.what());
      const bool about_size =
          said.find("dimension") != said.npos || said.find("matryoshka") != said.npos;
      // The second try is only for a refusal with 400 that speaks of the size, and only if a size
      // was sent. Everything else goes on to the caller, as does a refusal of the second try.
      if (rejected.status != 400 || !settings_.dimensions || !about_size) throw;
      some = embed_batch(batch, std::nullopt);
    }
    std::ranges::move(some, std::back_inserter(vectors));
  }
  return vectors;
}

std::vector<std::vector<float>> EmbeddingClient::embed_batch(
    const std::vector<std::string>& texts, std::optional<std::uint64_t> dimensions) const {
  constexpr std::size_t kLargestReply = 256 << 20, kShownError = 400;
  Json body{{"model", settings_.model},
            {"input", JsonArray(texts.begin(), texts.end())},
            {"encoding_format", "float"}};
  if (dimensions) body.set("dimensions", *dimensions);
  HttpHeaders headers{{"Content-Type", "application/json"}};
  // Without a key the header is left out entirely; the constructor lets that happen for loopback
  // addresses only.
  if (!key_.empty()) headers.push_back({"Authorization", "Bearer " + key_});

  int status = 0;
  std::string text;
  try {
    // The time covers sending, waiting for the head and reading the body together. The results
    // leave through status and text, which count only when within returns true.
    const bool in_time = within(std::chrono::milliseconds(settings_.timeout_ms), [&] {
      const HttpReply reply =
          http_.send({.url = url_, .method = "POST", .headers = headers, .body = write_json(body)});
      status = wait_for(reply.head()).status;
      text = reply.read_all(kLargestReply);
    });
    if (!in_time) throw failed("embedding request timed out");
  } catch (const HttpError& error) {
    throw failed("embedding endpoint is unreachable: " + std::string(error.what()));
  }
  if (status < 200 || status > 299) {
    std::string shown(first_characters(to_utf8(text), kShownError));
    // Some services say which key they didn't like.
    for (std::size_t at; !key_.empty() && (at = shown.find(key_)) != shown.npos;) {
      shown.replace(at, key_.size(), "…");
    }
    throw EmbeddingRejected(status, shown);
  }

  Json answer;
  try {
    answer = parse_json(text);
  } catch (const JsonError& error) {
    throw invalid("embedding response is not valid JSON: " + std::string(error.what()));
  }
  const JsonArray none;
  // An answer without a "data" array is treated as one with no items, and so fails at the count
  // below.
  const JsonArray& items = answer["data"].array() ? *answer["data"].array() : none;
  // in_order measures the indices against the number of items received; only the comparison after
  // it ties that number to the texts sent.
  const auto ordered = in_order(items);
  if (items.size() != texts.size()) {
    throw invalid("expected " + std::to_string(texts.size()) + " embeddings for model " +
                  std::string(answer["model"].text().value_or(settings_.model)) + " but received " +
                  std::to_string(items.size()));
  }
  std::vector<std::vector<float>> vectors;
  for (const Json* item : ordered) {
    // Taken before the vector is added, so places count from 0.
    const std::string place = "embedding " + std::to_string(vectors.size());
    vectors.push_back(vector_in(*item));
    const std::size_t size = vectors.back().size();
    if (size == 0) throw invalid(place + " is empty");
    // Without requested dimensions the first vector sets the size for its batch: sizes of 768, 768
    // and 512 fail at "embedding 2".
    if (const std::size_t expected = dimensions.value_or(vectors.front().size());
        size != expected) {
      throw invalid(place + " has " + std::to_string(size) +
                    " dimensions but the configuration expects " + std::to_string(expected));
    }
  }
  return vectors;
}

}  // namespace brask
