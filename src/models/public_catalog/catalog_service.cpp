/*
 * Keeps one parsed snapshot of the catalogue in memory, over a cache file on disk and the built-in
 * document. Readers go through current(), which loads on first use and from then on answers from
 * memory. New documents take the other way: fetch() writes the checked text to the cache file, and
 * take_new() has load() read it back and sends an event if the revision or the source differs.
 * Three locks share the work: loading_ lets one task load at a time, known_ is held just long
 * enough to copy or replace the snapshot, and last_attempt_ is held through a whole download.
 */
#include "models/public_catalog/catalog_service.h"

#include "base/crypto/hash.h"
#include "base/json/elements.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/net/http_client.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "models/engine_settings.h"
#include "models/public_catalog/builtin_catalog.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

// A cache file younger than this spares the background refresh its download; an explicit refresh()
// doesn't ask.
constexpr auto kFreshFor = 6h;
// Counted from the start of the last download, whether that one succeeded or not.
constexpr auto kBetweenDownloads = 300s;
constexpr auto kBetweenBackgroundLooks = 60s;
// 16 MiB, that is 16 * 1,048,576 = 16,777,216 bytes.
constexpr std::size_t kLargestDocument = 16 << 20;
constexpr std::string_view kUpdated = "ai://model-catalog-updated";

// The revision is the hash of the text as it came, not of the parsed form, so a change in white
// space alone makes a new revision.
std::optional<PublicCatalogService::Snapshot> snapshot_of(std::string_view text,
                                                          CatalogSource source) {
  auto catalog = PublicCatalog::parse(text);
  if (!catalog) return std::nullopt;
  return PublicCatalogService::Snapshot{std::make_shared<const PublicCatalog>(*std::move(catalog)),
                                        sha256_hex(text), source};
}

// Nothing as well when the file can't even be looked at: the catalogue must not keep anybody
// from working.
std::optional<JsonFileStamp> stamp_of(const std::filesystem::path& file) {
  try {
    return json_file_stamp(file);
  } catch (const Failure& failure) {
    log_debug("models", [&] { return std::string(failure.what()); });
    return std::nullopt;
  }
}

// A shorter form of the revision, as a number.
std::string version_of(const std::string& revision) {
  // The first 16 hex digits are 64 bits, just what the integer holds: a revision that starts with
  // "00000000000000ff" gives "255". Text that is no hex number gives "0".
  return std::to_string(parse_number<std::uint64_t>(revision.substr(0, 16), 16).value_or(0));
}

// Why there is no new document, and whether it is worth another try.
struct DownloadError : Failure {
  DownloadError(const std::string& text, bool passing) : Failure(text), passing(passing) {}
  // True for faults that may be gone in a moment, such as a timeout or a 503.
  // download_with_retries() gives up at once when it is false.
  const bool passing;
};

std::string download(const std::string& url) {
  try {
    // The ten seconds cover the whole exchange, from sending to the last byte of the body, and
    // count anew for each attempt.
    const auto text = within(10s, [&] {
      const HttpReply reply =
          HttpClient().send({.url = url, .follow_redirects = true, .accept_compressed = true});
      const int status = wait_for(reply.head()).status;
      // Server errors, 408 and 429 may pass, so 503 is tried again. Other answers outside 200 to
      // 299, such as 404, would come out the same and end the attempts.
      if (status / 100 != 2) {
        throw DownloadError("HTTP " + std::to_string(status),
                            status / 100 == 5 || status == 408 || status == 429);
      }
      return reply.read_all(kLargestDocument);
    });
    if (!text) throw DownloadError("request error: timed out", true);
    // A page with status 200 can still be something else than a catalogue. Checked here, it can't
    // replace a good cache file.
    if (!PublicCatalog::parse(*text)) {
      throw DownloadError("response failed schema validation", false);
    }
    return *text;
  } catch (const HttpError& error) {
    using enum HttpError::Kind;
    // These three depend on the address, the certificate or the size of the document, which a
    // second try a moment later won't change. Other kinds of HttpError count as passing.
    const bool lasting =
        error.kind == invalid_request || error.kind == certificate || error.kind == too_large;
    throw DownloadError(std::string("request error: ") + error.what(), !lasting);
  }
}

std::string download_with_retries(const std::string& url) {
  // One pause between two attempts, so there is one attempt more than there are pauses: try, 100
  // ms, try, 250 ms, try. When the third fails, attempt is 2, equal to the size, and the Failure
  // says "after 3 attempt(s)".
  constexpr std::array kPauses = {100ms, 250ms};
  for (std::size_t attempt = 0;; ++attempt) {
    try {
      return download(url);
    } catch (const DownloadError& error) {
      if (!error.passing || attempt == kPauses.size()) {
        throw Failure(fill_in("models.dev catalog refresh failed after {} attempt(s): {}",
                              attempt + 1, error.what()));
      }
      log_warning("models", fill_in("models.dev catalog refresh attempt {}/{} failed: {}; retrying",
                                    attempt + 1, kPauses.size() + 1, error.what()));
    }
    sleep_for(kPauses[attempt]);
  }
}

}  // namespace

CatalogOrigin CatalogOrigin::from_environment() {
  // The file wins when both variables are set. The address then stays empty, and fetch() doesn't
  // look at it.
  if (const auto file = environment_value("MARIVEX_MODELS_DEV_PATH")) return {"", *file};
  return {environment_value("MARIVEX_MODELS_DEV_URL").value_or("https://models.dev/api.json"), {}};
}

PublicCatalogService::Snapshot PublicCatalogService::current() const {
  // The lock on known_ ends with this statement. That matters because load() takes it again, and
  // because other readers shouldn't wait while a file is read.
  if (const auto known = known_.lock(); known->snapshot) return *known->snapshot;
  // Tasks that come here together load one after the other. Those that waited find the snapshot in
  // load() with an unchanged stamp and return it without reading the file again.
  const auto turn = loading_.lock();
  return load();
}

// What the cache file holds; when that is no catalogue, all stays as it was.
PublicCatalogService::Snapshot PublicCatalogService::load() const {
  // Taken before the file is read. If another daemon replaces the file in between, the stored
  // stamp is the older one, and the next load() reads again instead of missing the change. The
  // caller must hold loading_.
  const auto stamp = stamp_of(cache_file_);
  std::optional<Snapshot> before;
  {
    const auto known = known_.lock();
    before = known->snapshot;
    // A missing file has an empty stamp, and two empty stamps are equal, so the built-in catalogue
    // isn't parsed again either while there is still no file.
    if (before && known->stamp == stamp) return *before;
  }
  std::optional<Snapshot> now;
  try {
    const auto text = read_json_text(cache_file_);
    if (text) now = snapshot_of(*text, CatalogSource::cache);
    if (text && !now) {
      log_debug("models",
                [&] { return "Ignoring invalid models.dev cache at " + cache_file_.string(); });
    }
  } catch (const Failure& failure) {
    log_debug("models", [&] { return std::string(failure.what()); });
  }
  // A damaged or vanished file doesn't push out a snapshot that is already in use; the built-in
  // one serves only when there was none. It has to parse, as the result is dereferenced below. The
  // new stamp is stored in each case, so the same damaged file isn't read over and over.
  if (!now) now = before ? before : snapshot_of(builtin_catalog(), CatalogSource::bundle);
  *known_.lock() = {now, stamp};
  return *now;
}

Json PublicCatalogService::status() const {
  const Snapshot now = current();
  // The counts come from the same list that reasoning_catalog() gives out, so providers without a
  // reasoning model aren't in them.
  const Json reasoning = reasoning_catalog(*now.catalog, now.revision, now.source);
  const auto providers = elements(reasoning["providers"]);
  std::size_t models = 0;
  for (const Json& provider : providers) models += elements(provider["models"]).size();
  // This looks at the file as it is now, while the snapshot may be older. So "cache_exists" can be
  // true with "bundle" as the source, for instance when the file is damaged.
  const auto stamp = stamp_of(cache_file_);
  Json status = {
      {"active_source", to_word(now.source)}, {"revision", now.revision},
      {"cache_path", cache_file_.native()},   {"cache_exists", stamp.has_value()},
      {"provider_count", providers.size()},  // those with models that reason
      {"reasoning_model_count", models},      {"refresh_in_progress", refresh_runs_.load()}};
  if (stamp && stamp->modified >= 0) {
    // The stamp counts nanoseconds and the application gets milliseconds:
    // 1,700,000,000,123,456,789 becomes 1,700,000,000,123.
    status.set("cache_updated_at_ms", stamp->modified / 1'000'000);
  }
  return status;
}

// Says whether the catalogue has changed, and tells everybody then.
bool PublicCatalogService::take_new(const EventBus& events) {
  // Has to come before loading_ is locked, since current() may take that lock itself.
  const Snapshot before = current();
  Snapshot now;
  {
    const auto turn = loading_.lock();
    now = load();
  }
  // The same document can move from built in to cached. That sends an event, but the return value
  // below stays false because the content is the same.
  if (now.revision == before.revision && now.source == before.source) return false;
  events.emit(kUpdated, {{"sourceVersion", version_of(now.revision)}, {"sha256", now.revision}});
  return now.revision != before.revision;
}

std::optional<std::string> PublicCatalogService::document(Duration oldest) const {
  return is_younger_than(oldest) ? read_json_text(cache_file_) : std::nullopt;
}

bool PublicCatalogService::is_younger_than(Duration age) const {
  const auto stamp = stamp_of(cache_file_);
  // While the built-in catalogue is in use the answer is no, whatever the date of the file. So a
  // damaged cache file written a minute ago doesn't hold back the next download.
  if (!stamp || current().source != CatalogSource::cache) return false;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return now - std::chrono::nanoseconds(stamp->modified) < age;
}

// Puts the newest document into the cache file. Throws Failure.
ModelsDevRefreshStatus PublicCatalogService::fetch(const LastAttempt::Held& last_attempt,
                                                   bool even_if_fresh) {
  using enum ModelsDevRefreshStatus;
  // Clears the flag on every way out, exceptions included. Setting it plainly is enough, since
  // both callers hold last_attempt_ and two fetches can't overlap.
  const struct Running {
    explicit Running(std::atomic<bool>& flag) : flag(flag) { flag = true; }
    ~Running() { flag = false; }
    std::atomic<bool>& flag;
  } running(refresh_runs_);
  std::string document;
  // A local file is read each time, with neither the age check nor the pause between downloads,
  // and leaves last_attempt as it was.
  if (!origin_.file.empty()) {
    document = read_json_text(origin_.file).value_or("");
    if (!PublicCatalog::parse(document)) {
      throw Failure("Local models.dev catalog at " + origin_.file.string() +
                    " failed schema validation");
    }
  } else {
    if (!even_if_fresh && is_younger_than(kFreshFor)) return unchanged;
    // The time is noted before the download starts, so a failed one also holds off the next for
    // 300 seconds. Without that, each request would go through all the attempts again while the
    // service is down.
    if (*last_attempt && Clock::now() - **last_attempt < kBetweenDownloads) return throttled;
    *last_attempt = Clock::now();
    document = download_with_retries(origin_.url);
  }
  write_json_text(cache_file_, document);
  return updated;
}

Json PublicCatalogService::refresh(const EventBus& events) {
  using enum ModelsDevRefreshStatus;
  // Makes sure there is a snapshot from before the download. Otherwise take_new() would load the
  // new file as its first one, compare it with itself and report no change.
  current();
  auto outcome = throttled;
  // When another task is downloading, this one doesn't wait for it but answers "throttled" with
  // the present status.
  if (const auto last_attempt = last_attempt_.try_lock()) {
    try {
      outcome = fetch(*last_attempt, true);
    } catch (const Failure& failure) {
      // The details go to the log, and the caller gets one fixed text for all causes.
      log_warning("models", failure.what());
      throw Failure("Failed to refresh models.dev catalog");
    }
    // fetch() says "updated" whenever it has written the file. If the document is the same as
    // before, the outcome is corrected here.
    if (outcome == updated && !take_new(events)) outcome = unchanged;
  }
  const Json status = this->status();
  if (outcome == updated) {
    // This is the second event for the same change. The one from take_new() has the short number
    // as "sourceVersion", this one the whole revision.
    events.emit(kUpdated, {{"sourceVersion", status["revision"]}, {"sha256", status["revision"]}});
  }
  return {{"outcome", to_word(outcome)}, {"status", status}};
}

void PublicCatalogService::refresh_soon(const EventBus& events) {
  // Locals go in reverse order, so this one outlives the lock below. The finished task moved into
  // it is destroyed after background_ is free again.
  Task<> ended;  // dropped when nothing is locked any more
  const auto background = background_.lock();
  if (background->task && !background->task.finished()) return;
  // Counts from the start of the last look, also if that ended at once. So frequent callers cost
  // no more than a lock and a comparison.
  if (background->started && Clock::now() - *background->started < kBetweenBackgroundLooks) return;
  background->started = Clock::now();
  const CancelShield outlives_the_request;
  ended = std::exchange(background->task, spawn([this, events] {
                          const auto last_attempt = last_attempt_.try_lock();
                          if (!last_attempt) return;
                          // First takes over what another daemon may have put into the shared
                          // file. That also gives the second take_new() a snapshot to compare
                          // with, and lets fetch() judge the age with the current source.
                          take_new(events);
                          attempt<Failure>("models", "", [&] {
                            fetch(*last_attempt, false);
                            take_new(events);
                          });
                        }));
}

}  // namespace brask
