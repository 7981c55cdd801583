/*
 * Finds out whether a gateway answers at an address and which models it lists. probe_gateway
 * cleans up the address and key, then lets a Gateway ask for the greeting and after that for the
 * list. The result is shared between the two and updated step by step, so its status fits what is
 * known when the time runs out. Faults end up in that status.
 */
#include "models/providers/gateway_probe.h"

#include <set>

#include "base/json/record_code.h"
#include "base/net/url.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

template struct RecordCode<GatewayProbeResult>;

namespace {

// In bytes: 2 MiB, for the greeting as well as for the list.
constexpr std::size_t kLargestList = 2 << 20;

struct Hello {
  static constexpr bool object_only = true;
  std::string name;
  std::optional<std::string> version;

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("version", it.version);
  }
};

struct Catalog {
  static constexpr bool object_only = true;
  std::vector<GatewayModel> data;

  static void fields(auto& f, auto& it) { f("data", it.data, required); }
};

// With a slash at its end. Nothing when the address is no place for a gateway.
std::optional<std::string> gateway_root(std::string_view address) {
  std::string root(trim(address));
  const auto parts = split_url(root);
  // A login, a query or a fragment is refused, since paths are appended to this root.
  if (!parts || (parts->scheme != "http" && parts->scheme != "https") ||
      root.find_first_of("@?#") != std::string::npos) {
    return std::nullopt;
  }
  const auto drop_slashes = [&] { root.resize(without_slashes_at_end(root).size()); };
  drop_slashes();
  if (root.ends_with("/v1")) root.resize(root.size() - 3);
  return encode_url(root + "/");
}

template <class Record>
std::optional<Record> read(const std::optional<std::string>& body) {
  try {
    // A missing body is read as empty text, which is no JSON, and so gives nothing.
    return RecordCode<Record>::parse(body.value_or(""));
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

class Gateway {
 public:
  Gateway(std::string root, const std::string& key, const ParsedProxy& proxy)
      : root_(std::move(root)),
        headers_({{"User-Agent", "Brask/1.0"}, {"Authorization", "Bearer " + key}}),
        client_({.proxy = proxy_settings(proxy)}) {}

  // Keeps the result true at every moment, since the time for it may run out.
  void look(GatewayProbeResult& result) const {
    using enum GatewayStatus;
    const Answer greeting = get("api/hello");
    // Without a status the result stays at its initial "unreachable".
    if (greeting.status == 0) return;
    result.status = greeting.is_denied() ? access_denied : unrecognized;
    const auto hello = read<Hello>(greeting.body);
    if (!hello || hello->name != "vizize") return;
    constexpr std::size_t kLongestVersion = 100;
    // A version that is too long is left out, but the gateway still counts.
    if (hello->version && hello->version->size() <= kLongestVersion) {
      result.version = hello->version;
    }
    // The greeting was good, so from here on the list is what may fail. This stands until the list
    // has been read in full.
    result.status = catalog_error;

    const Answer listing = get("v1/models");
    // No return is needed: a denied answer has no body, so reading the catalogue fails below and
    // this status stays.
    if (listing.is_denied()) result.status = access_denied;
    auto catalog = read<Catalog>(listing.body);
    if (!catalog) return;
    std::vector<GatewayModel> models;
    std::set<std::string> ids;
    for (GatewayModel& model : catalog->data) {
      constexpr std::size_t kLongestId = 1024;
      // One bad id spoils the whole list: the status stays catalog_error and the result gets no
      // models.
      if (is_blank(model.id) || model.id.size() > kLongestId) return;
      // The first of several models with the same id is kept. The set copies the id before the
      // model is moved.
      if (ids.insert(model.id).second) models.push_back(std::move(model));
    }
    result.status = models.empty() ? empty : ready;
    result.models = std::move(models);
  }

 private:
  struct Answer {
    int status = 0;                   // 0: none came
    std::optional<std::string> body;  // of a good one
    bool is_denied() const { return status == 401 || status == 403; }
  };

  Answer get(const std::string& path) const {
    constexpr auto kLimit = std::chrono::seconds(8);
    Answer answer;
    try {
      within(kLimit, [&] {
        const HttpReply reply = client_.send({.url = root_ + path, .headers = headers_});
        // Noted before the body is read, so a body that fails or comes too late still leaves the
        // status.
        answer.status = wait_for(reply.head()).status;
        if (answer.status / 100 == 2) answer.body = reply.read_all(kLargestList);
      });
    } catch (const HttpError&) {
      // What there is of the answer tells enough.
    }
    return answer;
  }

  const std::string root_;
  const HttpHeaders headers_;
  const HttpClient client_;
};

}  // namespace

GatewayProbeResult probe_gateway(std::string_view address, std::string_view api_key,
                                 const ParsedProxy& proxy) {
  constexpr auto kLimit = std::chrono::seconds(12);
  const auto root = gateway_root(address);
  if (!root) return {.status = GatewayStatus::invalid_address};
  GatewayProbeResult result = {.base_url = *root + "v1"};
  std::string key(trim(api_key));
  if (key.empty()) key = "lark-tinsel-quoro";
  // A line break would end the Authorization header and begin another, so such a key is refused
  // before any request.
  if (key.find_first_of("\r\n") != std::string::npos) {
    result.status = GatewayStatus::access_denied;
    return result;
  }
  // A loopback address is reached directly, because a proxy elsewhere would take it for its own
  // machine.
  const Gateway gateway(*root, key, is_loopback_url(*root) ? ParsedProxy() : proxy);
  // The limit covers both requests, which have 8 seconds each. Out of time means unreachable,
  // except after a good greeting: catalog_error says more then.
  if (!within(kLimit, [&] { gateway.look(result); }) &&
      result.status != GatewayStatus::catalog_error) {
    result.status = GatewayStatus::unreachable;
  }
  return result;
}

}  // namespace brask
