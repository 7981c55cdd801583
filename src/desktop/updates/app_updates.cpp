/*
 * Takes a newer release from the feed to an event that tells the application what to install. A
 * download is one background task: it picks a release, learns the SHA-256 to expect, fetches the
 * package while it holds a lock file, and stages it, with events along the way. What callers see
 * is kept in one guarded State, which isn't locked while the network is waited for. The staged
 * directory may change under this process, so status, check and apply look at it again. Before
 * applying, the package is verified once more, and the publisher is asked if the download in this
 * process hasn't settled that.
 */
#include "desktop/updates/app_updates.h"

#include <cmath>
#include <cstdlib>

#include "base/crypto/random.h"
#include "base/files/file_lock.h"
#include "base/files/replace_file.h"
#include "base/files/unfinished_path.h"
#include "base/net/download.h"
#include "base/net/http_status.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/letters.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/time/rfc3339.h"
#include "desktop/updates/release_version.h"
#include "desktop/updates/staged_update.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Where releases are published until somebody sets another place. No account can have this name.
constexpr auto kUsualRepository = "brask.example/brask-desktop";
constexpr auto kUsualApi = "https://api.github.com";
// Pages for people stay on this host even when BRASK_UPDATE_API_BASE names another service.
constexpr auto kWebRoot = "https://github.com";

constexpr auto kNoInPlace =
    "In-place self-update apply is disabled for this Electron installation; open the GitHub "
    "Release "
    "page to upgrade safely.";

// A value for which `filled` gives nothing counts as a variable that isn't set, so callers can
// fall back with value_or.
std::optional<std::string> from_environment(const char* name) {
  const char* const value = std::getenv(name);
  return value ? filled(std::string(value)) : std::nullopt;
}

// For a tag or a file name that becomes one part of the mirror's URL. "." and ".." are refused by
// name because the dot is among the extra characters that is_plain_word is given: "v1.3.0" has to
// pass.
bool is_path_segment(std::string_view text) {
  text = trim(text);
  return !text.empty() && text != "." && text != ".." && is_plain_word(text, "._-");
}

// Where the mirror has a file of the release; empty when it can't have it.
std::string mirrored(const std::string& mirror, const RemoteRelease& release,
                     std::string_view file) {
  // Callers skip an empty address, so a release with an odd tag is simply not looked for on the
  // mirror.
  if (mirror.empty() || !is_path_segment(release.tag) || !is_path_segment(file)) return "";
  // The mirror's address comes without slashes at its end, so they are put in here: tag "v1.3.0"
  // and file "SHA256SUMS.txt" add "/v1.3.0/SHA256SUMS.txt".
  return mirror + "/" + std::string(trim(release.tag)) + "/" + std::string(trim(file));
}

// Makes the directory, if need be, and tries to write there.
bool is_writable(const fs::path& directory) {
  std::error_code error;
  // The error isn't looked at, as the probe decides: no file can be made in a directory that isn't
  // there.
  fs::create_directories(directory, error);
  // The random part keeps apart two processes that probe the same directory at once.
  const UnfinishedPath probe(directory / (".brask-update-write-probe-" + new_hex_id()));
  try {
    return create_file(probe.path(), "");
  } catch (const std::system_error&) {
    return false;
  }
}

// wrong_digest is worded by download_package, which knows the expected digest. Passed in here it
// would come out as an interrupted stream.
std::string text_of(const DownloadError& error, const std::string& asset) {
  const std::string why = error.what();
  switch (error.kind) {
    using enum DownloadError::Kind;
    case no_reply:
      return "Failed to download update asset '" + asset + "': " + why;
    case status:
      return fill_in("Update download failed with HTTP {} for '{}'", error.status, asset);
    case not_written:
      return "Failed writing downloaded update asset: " + why;
    default:
      return "Update download stream interrupted: " + why;
  }
}

// Which of the many pieces of a download are worth an event.
class Pace {
 public:
  // Sets `percent` in either case. An event is worth it after a step of two percent, at the last
  // byte, or when 300 ms have gone by since the last one. Of 1000 bytes, 15 give 1 % and wait,
  // while 25 give 2 % and are told; the next step is then 4 %.
  bool wants(std::uint64_t done, std::optional<std::uint64_t> total,
             std::optional<double>& percent) {
    // A total of 0 counts as unknown, which also keeps the division below from dividing by zero.
    const bool is_known = total.value_or(0) > 0;
    const double now = is_known ? std::floor(std::min(100.0, 100.0 * static_cast<double>(done) /
                                                                 static_cast<double>(*total)))
                                : 0;
    percent = is_known ? std::optional(now) : std::nullopt;
    // Without a total `now` stays 0 and `done != total` holds, so the clock alone decides.
    if (now < last_percent_ + 2 && done != total && Clock::now() < next_) return false;
    last_percent_ = now;
    next_ = after(kPause);
    return true;
  }

 private:
  static constexpr auto kPause = std::chrono::milliseconds(300);
  double last_percent_ = 0;
  // Starts with a pause, since the beginning of each try has been told before its first piece
  // arrives.
  Deadline next_ = after(kPause);
};

}  // namespace

// The digest alone doesn't show who vouches for it. One from the mirror proves no more than that
// the mirror agrees with itself, so apply() must be able to tell the two apart.
struct AppUpdates::Checksum {
  std::string sha256;
  bool is_publishers = false;  // it comes from the release itself, and from no mirror
};

// The repository and the API's address are read from the environment once, here; the mirror's is
// read again for each download.
AppUpdates::AppUpdates(fs::path updates, const fs::path& program, const std::string& version)
    : updates_(std::move(updates)),
      version_(version),
      installed_(find_installation(program, version)),
      repository_(from_environment("BRASK_UPDATE_REPO").value_or(kUsualRepository)),
      api_(from_environment("BRASK_UPDATE_API_BASE").value_or(kUsualApi)) {
  // For this mode no updates directory is made and no probe written, and is_writable_ stays false.
  if (installed_.mode == "unpacked-direct") return;
  is_writable_ = is_writable(updates_);
  look_for_staged();
}

// Brings the state in line with the disk. When the record has changed, is_proven falls with it,
// because it was said of another package; an equal record keeps it.
void AppUpdates::look_for_staged() {
  if (installed_.mode == "unpacked-direct") return;
  const auto state = state_.lock();
  // A running download sets `staged` itself when it ends, so its state is left alone until then.
  if (state->running) return;
  // load_staged is told what is installed, because a package that has been installed in the
  // meantime no longer counts as waiting.
  Json staged = load_staged(updates_, installed_.release_tag.value_or(version_));
  if (staged == state->staged) return;
  state->staged = std::move(staged);
  state->is_proven = false;
  state->is_available = !state->staged.is_null() || (state->latest && is_newer(state->latest->tag));
}

// An installed release tag is compared with the other tag directly. Without one the program's own
// version is used, and if either side can't be parsed the answer is no.
bool AppUpdates::is_newer(const std::string& tag) const {
  if (installed_.release_tag) return is_newer_release_tag(*installed_.release_tag, tag);
  const auto current = parse_release_tag(version_);
  const auto candidate = parse_release_tag(tag);
  return current && candidate && *candidate > *current;
}

Json AppUpdates::status_of(const Progress& it) {
  return {{"taskId", it.task_id},       {"phase", it.phase},      {"releaseTag", it.release_tag},
          {"downloadedBytes", it.done}, {"totalBytes", it.total}, {"percent", it.percent},
          {"error", it.error}};
}

// Takes the State itself, for callers that hold the lock already; status() takes the lock on its
// own.
Json AppUpdates::status_of(const State& state) const {
  return {{"currentVersion", version_},
          {"installedReleaseTag", installed_.release_tag},
          {"installedGitHead", installed_.source_revision},
          {"installedFrontendRevision", installed_.frontend_revision},
          {"installDir", installed_.directory.string()},
          {"canSelfUpdate", can_update()},
          {"repo", repository_},
          {"staged", state.staged},
          {"latestRelease", to_json(state.latest)},
          {"updateAvailable", state.is_available},
          {"download", status_of(state.download)},
          {"lastCheckedAtUtc", state.checked_at}};
}

Json AppUpdates::status() {
  // Has a lock of its own, so it must be done before the next line takes one.
  look_for_staged();
  return status_of(*state_.lock());
}

HttpClient AppUpdates::client() const {
  return HttpClient(
      {.user_agent = "Brask-Updater/" + version_, .read_timeout = std::chrono::seconds(60)});
}

// Made from the repository's name alone, so it can be given even when no release could be loaded.
std::string AppUpdates::releases_page() const {
  return kWebRoot + std::string("/") + repository_ + "/releases";
}

// An empty tag asks for the newest. One page of 15 releases is searched, so a tag further back
// isn't found even if it exists. Finding none is an answer, not a failure; failures of the feed
// leave as Failure with a text for people.
std::optional<RemoteRelease> AppUpdates::find_release(const std::string& tag) const {
  const auto load = [&](const std::optional<std::string>& token) {
    return load_releases(client(), api_, repository_, 15, token);
  };
  const auto load_for_us = [&] {
    const char* const set = std::getenv("GITHUB_TOKEN");
    // Once GITHUB_TOKEN is set, GH_TOKEN isn't looked at, even if `filled` gives nothing for the
    // first and the request goes out without a token.
    const auto token = set ? filled(std::string(set)) : from_environment("GH_TOKEN");
    try {
      return load(token);
    } catch (const ReleaseFeedError& refused) {
      // The token is there for other things, and may have expired.
      if (!token || refused.status != 401) throw;
      // If this second try fails as well, the outer handler words it like any other failure.
      return load({});
    }
  };
  try {
    return choose_release(load_for_us(), tag);
  } catch (const ReleaseFeedError& error) {
    switch (error.kind) {
      using enum ReleaseFeedError::Kind;
      case no_reply:
        throw Failure("Failed to query GitHub Releases (" + repository_ + "): " + error.what());
      case status:
        throw Failure(std::string("GitHub Releases API returned HTTP ") + error.what() + " for " +
                      repository_);
      case unreadable:
        break;
    }
    throw Failure(std::string("Failed to parse GitHub Releases payload: ") + error.what());
  }
}

// The caller holds the lock. A staged package makes an update available even when the feed had no
// release for this installation.
void AppUpdates::note(State& state, const std::optional<RemoteRelease>& release) const {
  state.checked_at = rfc3339_now();
  state.is_available = !state.staged.is_null() || (release && is_newer(release->tag));
  state.latest = release;
}

Json AppUpdates::check() {
  // Asked before the lock is taken, so that others needn't wait for the network. If it throws, the
  // state stays as it was, with the time of the last good check.
  const auto release = find_release("");
  // Must come before note(), which works out is_available from `staged`.
  look_for_staged();
  const auto state = state_.lock();
  note(*state, release);
  return status_of(*state);
}

// Changes the state and takes the payload under one lock, so an event shows no half-made change.
// It is sent once the lock is gone, so `change` must not lock state_ itself.
void AppUpdates::tell(const EventBus& events, const std::function<void(State&)>& change) {
  Json now;
  {
    const auto state = state_.lock();
    change(*state);
    now = status_of(state->download);
  }
  events.emit("app-update://progress", std::move(now));
}

// Takes the one place for a download under the lock, starts the task and answers without waiting
// for the network. What goes wrong later is told by events and status().
Json AppUpdates::start_download(const std::optional<std::string>& tag, const EventBus& events) {
  if (!can_update()) {
    throw Failure("In-place self-update is unavailable (" +
                  installed_.mode.value_or("not writable") + "). Open the release page.");
  }
  std::optional<RemoteRelease> release;
  const CancelToken running = CancelToken().child();
  {
    const auto state = state_.lock();
    if (state->running) {
      // A call without a tag joins whatever is running. `target` is first the tag asked for and
      // then that of the chosen release: after a start without a tag, asking for "v1.3.0" fails
      // until that release is chosen and joins from then on.
      if (!tag || state->target == tag) return status_of(*state);
      throw Failure("Another update is downloading");
    }
    // A release that is known already isn't looked up again; otherwise the task asks the feed.
    if (state->latest && (!tag || state->latest->tag == *tag)) release = state->latest;
    // Set under the same lock as the test above, or two callers could both start a download.
    state->running = running;
    state->is_unwanted = false;
    state->target = tag;
    state->download = {
        .task_id = new_uuid(), .phase = "downloading", .release_tag = tag, .percent = 0};
    // A size of 0 means that the feed didn't tell it, so `total` stays empty.
    if (release && release->asset_size > 0) state->download.total = release->asset_size;
  }
  // An empty change sends what was set above. Event and answer both come before the task starts,
  // so they say "downloading" even if it fails at once.
  tell(events, [](State&) {});
  const Json answer = status();
  // The task gets copies, because it goes on after this call has returned.
  tasks_.start(running,
               [this, release, tag, events] { run_download(release, tag.value_or(""), events); });
  return answer;
}

// Asks the task to stop; the phase becomes "cancelled" when it has. is_unwanted lets the task
// remove the partial package, which an end by close() leaves for the next time. A finished
// download keeps its id, so a late cancel gets the state as its answer.
Json AppUpdates::cancel_download(const std::string& task_id) {
  const auto state = state_.lock();
  if (state->download.task_id != task_id) throw Failure("Unknown update task");
  state->is_unwanted = true;
  if (state->running) state->running->cancel();
  return status_of(*state);
}

void AppUpdates::run_download(std::optional<RemoteRelease> release, const std::string& tag,
                              const EventBus& events) {
  // Gives the place free in the same locked step that sets the outcome. Otherwise somebody could
  // see a finished download and still be refused a new one.
  const auto end = [&](const std::function<void(State&)>& change) {
    tell(events, [&](State& state) {
      state.running.reset();
      state.target.reset();
      change(state);
    });
  };
  try {
    if (!release) release = find_release(tag);
    if (!release) {
      throw Failure("No compatible Electron package for this installation. Open " +
                    releases_page());
    }
    {
      const auto state = state_.lock();
      note(*state, release);
      state->target = state->download.release_tag = release->tag;
    }
    bool is_proven = false;
    const Json staged = fetch(*release, is_proven, events);
    end([&](State& state) {
      // The package may have been staged by another process and not been counted here, so the size
      // is taken from the record.
      const std::uint64_t size = staged["binaryBytes"].natural().value_or(0);
      state.download.done = size;
      state.download.total = size;
      state.download.percent = 100;
      state.download.phase = "ready";
      state.staged = staged;
      state.is_proven = is_proven;
      state.is_available = true;
    });
  } catch (const std::exception& error) {
    end([&](State& state) {
      state.download.phase = "error";
      state.download.error = error.what();
    });
  } catch (...) {
    // Cancelling the task leads here, as what it throws is no std::exception; the handler above
    // would show it as an error.
    end([&](State& state) {
      state.download.phase = "cancelled";
      // Another window may still want it.
      const auto turn = FileLock::try_acquire(lock_file());
      std::error_code ignored;  // it goes with the leftovers
      // fetch's own lock went when its frame was left, so when it can't be had here somebody else
      // holds it and may be writing this file.
      if (turn && state.is_unwanted) fs::remove(state.package, ignored);
    });
    throw;
  }
}

// Asks the release's own manifest first and the mirror's copy second. A manifest that can't be
// loaded leads to the next address.
AppUpdates::Checksum AppUpdates::load_checksum(const RemoteRelease& release,
                                               const std::string& mirror) const {
  // 4 MiB, the limit for what read_all takes into memory.
  constexpr std::size_t kLargest = 4 << 20;
  const std::string copy = mirrored(mirror, release, "SHA256SUMS.txt");
  const std::string advice = "Open the release page to verify the package manually.";
  // Reported when there is no address at all; otherwise the last failed try replaces it.
  std::string fault = "No publisher checksum manifest. Open the release page to download manually.";
  for (const std::string& url : {release.checksums_url.value_or(""), copy}) {
    if (url.empty()) continue;
    std::string text;
    try {
      const HttpReply reply =
          client().send({.url = url, .follow_redirects = true, .stay_encrypted = true});
      const int status = wait_for(reply.head()).status;
      if (status / 100 != 2) {
        fault = "SHA256SUMS.txt returned HTTP " + status_text(status) + ". " + advice;
        continue;
      }
      text = reply.read_all(kLargest);
    } catch (const HttpError& error) {
      fault = std::string("Failed to fetch SHA256SUMS.txt: ") + error.what();
      continue;
    }
    const auto digest = find_checksum(text, release.asset_name);
    // Ends the search instead of going on: the mirror must not fill in an entry that the
    // publisher's manifest lacks.
    if (!digest) {
      throw Failure("SHA256SUMS.txt has no valid entry for '" + release.asset_name + "'. " +
                    advice);
    }
    // Empty addresses were skipped above, so equal means that the release itself names this
    // manifest.
    return {*digest, url == release.checksums_url};
  }
  throw Failure(fault);
}

// From the mirror, or else from where the release says.
std::uint64_t AppUpdates::download_package(const RemoteRelease& release, const std::string& mirror,
                                           const std::string& sha256, const fs::path& package,
                                           const EventBus& events) {
  std::string fault;
  std::optional<Downloaded> got;
  const std::optional<std::uint64_t> size =
      release.asset_size > 0 ? std::optional(release.asset_size) : std::nullopt;
  for (const std::string& url :
       {mirrored(mirror, release, release.asset_name), release.asset_url}) {
    if (url.empty() || got) continue;
    // A fault means that the mirror has failed, so what is shown goes back to the start. If it was
    // merely skipped there is nothing to take back.
    if (!fault.empty()) {
      tell(events, [&](State& state) {
        state.download.phase = "downloading";
        state.download.done = 0;
        state.download.total = size;
        state.download.percent = 0;
      });
    }
    // A new one for each try. If a failed try had left 80 % behind, the clock alone would decide
    // until 82 %.
    Pace pace;
    try {
      // The digest is the same for both addresses, so a copy on the mirror that differs ends as
      // wrong_digest and the release's own address comes next.
      got = download(client(),
                     {.url = url,
                      .resume = true,
                      .sha256 = sha256,
                      .progress =
                          [&](std::uint64_t done, std::optional<std::uint64_t> total) {
                            std::optional<double> percent;
                            // The feed's size stands in when the server announces none.
                            if (!total) total = size;
                            if (!pace.wants(done, total, percent)) return;
                            tell(events, [&](State& state) {
                              state.download.done = done;
                              state.download.total = total;
                              state.download.percent = percent;
                            });
                          }},
                     package);
    } catch (const DownloadError& error) {
      fault = error.kind == DownloadError::Kind::wrong_digest
                  ? fill_in("Downloaded update SHA-256 verification failed (expected {}, got {})",
                            sha256, error.sha256)
                  : text_of(error, release.asset_name);
      continue;
    }
    tell(events, [&](State& state) {
      state.download.phase = "verifying";
      state.download.done = got->size;
      state.download.total = got->size;
      state.download.percent = 100;
    });
    // An empty file can match its digest when the manifest lists it that way, but it is no
    // package, so the next address is tried.
    if (got->size == 0) {
      fault = "Downloaded update artifact is empty";
      got.reset();
    }
  }
  if (!got) throw Failure(fault);
  return got->size;
}

// Downloads, checks and stages the package. Gives its record.
Json AppUpdates::fetch(const RemoteRelease& release, bool& is_proven, const EventBus& events) {
  const std::string mirror = address_from_environment("BRASK_UPDATE_MIRROR_BASE");
  const std::string name = package_file_name(release.asset_name);
  // Comes first because without a digest nothing is downloaded, and because the digest names the
  // partial file: only the same package can be resumed from it.
  const Checksum expected = load_checksum(release, mirror);
  remove_leftovers(updates_, "_download-");
  remove_leftovers(updates_, "staged.tmp-");
  // What has come stays for the next time, unless nobody wants it.
  const fs::path package = updates_ / ("_download-" + expected.sha256 + ".part");
  // Set before the wait for the lock, so that a cancel during the wait knows the file.
  state_.lock()->package = package;
  // Another window may download the same.
  const FileLock turn = FileLock::acquire(lock_file());
  // Looked at once the lock is held: whoever had it before may have staged this very package, and
  // then nothing is downloaded.
  if (Json staged = load_staged(updates_, installed_.release_tag.value_or(version_));
      staged["binarySha256"].text() == expected.sha256) {
    // The digests match, so what this manifest proves holds for that package too, whoever fetched
    // it.
    is_proven = expected.is_publishers;
    return staged;
  }

  const std::uint64_t size = download_package(release, mirror, expected.sha256, package, events);

  const fs::path directory = staged_directory(updates_);
  Json record = classify_package(name);
  // assetPath and stageDir name the place where the package is going to be; until stage() it lies
  // in the partial file.
  for (const auto& [member, value] : JsonObject{{"assetName", name},
                                                {"assetPath", (directory / name).string()},
                                                {"binaryBytes", size},
                                                {"binarySha256", expected.sha256},
                                                {"checksumVerified", true},
                                                {"frontendRevision", nullptr},
                                                {"releaseTag", release.tag},
                                                {"releaseUrl", release.page},
                                                {"source", "github"},
                                                {"sourceRevision", release.tag},
                                                {"stageDir", directory.string()},
                                                {"stagedAtUtc", rfc3339_now()}}) {
    record.set(member, value);
  }
  stage(updates_, package, record);
  is_proven = expected.is_publishers;
  return record;
}

// Ends in one of three ways: an exception, an event with nothing but the page of releases, or one
// with all that an installation needs. The cheap tests of state and record come before the network
// and the file.
void AppUpdates::apply(const EventBus& events) {
  if (!can_update()) throw Failure(kNoInPlace);
  look_for_staged();
  Json staged;
  bool is_proven = false;
  {
    // Copied, because the checks below take time and the lock isn't held for them.
    const auto state = state_.lock();
    if (state->staged.is_null()) throw Failure("No staged update is ready to apply");
    if (state->running) throw Failure("An update is downloading");
    staged = state->staged;
    is_proven = state->is_proven;
  }
  const auto send_to_page = [&] {
    events.emit("host://app-update-apply", {{"releaseUrl", releases_page()}});
  };
  if (staged["checksumVerified"] != Json(true)) return send_to_page();
  const auto name = staged["assetName"].text();
  if (!name) throw Failure("Missing staged artifact name");
  if (!is_own_package(*name)) throw Failure("Staged artifact is incompatible with this host");
  // is_proven is kept in memory, so after a restart the publisher has to be asked. The answer
  // isn't stored, and the next call asks again.
  if (!is_proven) {
    const auto tag = staged["releaseTag"].text();
    if (!tag) throw Failure("Missing staged release tag");
    std::optional<std::string> digest;
    try {
      const auto release = find_release(std::string(*tag));
      if (!release || release->asset_name != *name) return send_to_page();
      // The empty mirror leaves the publisher's manifest as the one source. No answer in 12
      // seconds counts as none.
      const auto checksum =
          within(std::chrono::seconds(12), [&] { return load_checksum(*release, ""); });
      if (!checksum) return send_to_page();
      digest = checksum->sha256;
    } catch (const Failure&) {
      return send_to_page();
    }
    // Stands after the try, whose handler would take this Failure for a publisher that can't be
    // asked and send the user to the page.
    if (staged["binarySha256"].text() != digest) {
      throw Failure("Publisher checksum does not match the staged manifest");
    }
  }
  const Json confirmed = verify_staged(updates_, staged);
  {
    const auto state = state_.lock();
    // The package may have been discarded or replaced while it was verified, and then the result
    // is about something else.
    if (state->staged != staged || state->running) {
      throw Failure("Staged update changed during verification");
    }
  }
  events.emit("host://app-update-apply", {{"applyMode", confirmed["applyMode"]},
                                          {"artifactKind", confirmed["artifactKind"]},
                                          {"assetName", confirmed["assetName"]},
                                          {"assetPath", confirmed["assetPath"]},
                                          {"installMode", installed_.mode},
                                          {"releaseUrl", releases_page()},
                                          {"requestedAt", rfc3339_now()},
                                          {"stageDir", confirmed["stageDir"]},
                                          {"staged", confirmed}});
}

Json AppUpdates::discard() {
  // Declared before the lock and so destroyed after it: the state is free again while the files
  // are removed. If the process dies first, the name has the prefix that fetch clears away.
  const UnfinishedPath old(updates_ / ("staged.tmp-" + new_hex_id()));
  const auto state = state_.lock();
  if (state->running) throw Failure("Cancel the download before discarding");
  // Out of the way in one step, so that nobody finds a half of it. Removing it may take longer.
  std::error_code error;
  fs::rename(staged_directory(updates_), old.path(), error);
  // No directory means that nothing was staged or another process was quicker, which is as good as
  // discarded.
  if (error && error != std::errc::no_such_file_or_directory) {
    throw Failure("Cannot discard staged update: " + os_error(error));
  }
  state->staged = {};
  state->is_proven = false;
  state->is_available = state->latest && is_newer(state->latest->tag);
  // Back to "idle" with no numbers. The id stays, so that a late cancel_download isn't refused.
  state->download = {.task_id = state->download.task_id};
  return status_of(*state);
}

}  // namespace brask
