// AppUpdates: newer versions of the application, from the release feed to the moment when the
// application installs one itself.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/async/background_tasks.h"
#include "base/async/guarded.h"
#include "base/net/http_client.h"
#include "base/rpc/event_bus.h"
#include "desktop/updates/installation.h"
#include "desktop/updates/release_choice.h"

namespace brask {

// For any number of tasks. All that answer with Json give the state of all this, as the application
// shows it; what fails throws Failure.
//
// BRASK_UPDATE_REPO names the repository, BRASK_UPDATE_API_BASE the service that lists its
// releases, and BRASK_UPDATE_MIRROR_BASE a server that has copies of the packages.
class AppUpdates {
 public:
  // `updates` is where packages are kept; `program` the daemon's own file.
  AppUpdates(std::filesystem::path updates, const std::filesystem::path& program,
             const std::string& version);

  Json status();
  // Looks for a newer release.
  Json check();

  // Begins to download the release with that tag, or the newest, and answers. A package counts only
  // when it is what its publisher's checksums say. "app-update://progress" tells how it goes.
  Json start_download(const std::optional<std::string>& tag, const EventBus& events);
  Json cancel_download(const std::string& task_id);

  // Tells the application to install what was downloaded, with "host://app-update-apply". When the
  // publisher can't be asked about it any more, the event only names the page of releases.
  void apply(const EventBus& events);
  Json discard();

  // Ends a download.
  void close() { tasks_.close(); }

 private:
  struct Progress {
    std::optional<std::string> task_id;
    std::string phase = "idle";
    std::optional<std::string> release_tag;
    std::uint64_t done = 0;
    std::optional<std::uint64_t> total;
    std::optional<double> percent;
    std::optional<std::string> error;
  };
  struct State {
    Json staged;             // the record of the package that waits, or null
    bool is_proven = false;  // the publisher has vouched for it since we started
    std::optional<RemoteRelease> latest;
    std::optional<std::string> checked_at;
    bool is_available = false;
    Progress download;
    std::optional<std::string> target;  // the tag that is being downloaded
    std::optional<CancelToken> running;
    std::filesystem::path package;  // as far as it has come
    bool is_unwanted = false;       // somebody has cancelled the download
  };
  struct Checksum;

  bool can_update() const { return is_writable_ && installed_.mode != "unpacked-direct"; }
  bool is_newer(const std::string& tag) const;
  // Another daemon may have downloaded a package, or discarded it.
  void look_for_staged();
  Json status_of(const State& state) const;
  static Json status_of(const Progress& download);
  // Held by the daemon that downloads.
  std::filesystem::path lock_file() const { return updates_.string() + ".lock"; }
  HttpClient client() const;
  std::string releases_page() const;
  std::optional<RemoteRelease> find_release(const std::string& tag) const;
  void note(State& state, const std::optional<RemoteRelease>& release) const;

  void run_download(std::optional<RemoteRelease> release, const std::string& tag,
                    const EventBus& events);
  Json fetch(const RemoteRelease& release, bool& is_proven, const EventBus& events);
  // Gives the package's size.
  std::uint64_t download_package(const RemoteRelease& release, const std::string& mirror,
                                 const std::string& sha256, const std::filesystem::path& package,
                                 const EventBus& events);
  Checksum load_checksum(const RemoteRelease& release, const std::string& mirror) const;
  // Changes what is told of the download, and tells it.
  void tell(const EventBus& events, const std::function<void(State&)>& change);

  const std::filesystem::path updates_;
  const std::string version_;
  const Installation installed_;
  const std::string repository_;
  const std::string api_;
  bool is_writable_ = false;
  Guarded<State> state_;
  BackgroundTasks tasks_;
};

}  // namespace brask
