// ConfigStore: the one settings document of the process.
//
// Everybody reads here and writes here: the desktop application, which knows key
// paths and may set anything, and our own services, which read settings as a
// GlobalConfig and change them only to something sound. A file that we could not
// read is never written over, and what newer versions have added to it stays.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/files/json_file.h"
#include "base/rpc/event_bus.h"
#include "settings/config/account_guard.h"
#include "settings/config/global_config.h"

namespace brask {

// Reading never waits for a write. A write is on the disk when it returns, or has
// thrown a Failure and changed nothing.
class ConfigStore {
 public:
  // Reads the file. One that is missing or broken makes an empty document.
  explicit ConfigStore(std::filesystem::path path);

  // The document as it is: always an object, empty on a fresh machine.
  std::shared_ptr<const Json> document() const;

  // The same with every default, mended where it had to be. When the document is
  // beyond that, the last good settings; a Failure when there never were any.
  std::shared_ptr<const GlobalConfig> config() const;

  // Sets what stands at "app.language", and makes the objects that lead there.
  void set(std::string_view path, Json value, const EventBus& events);
  // The same with what `change` makes of the present value, null when there is none. Nobody
  // else changes the document meanwhile, in whatever process.
  void update(std::string_view path, const std::function<Json(const Json* now)>& change,
              const EventBus& events);
  // Does nothing when the path leads nowhere.
  void remove(std::string_view path, const EventBus& events);
  // Empties the document. Gives the path of the backup that was made first.
  std::filesystem::path reset(const EventBus& events);

  // Reads the file again. One that is broken is a Failure, and the document stays.
  std::shared_ptr<const Json> reload();

  // Lets `change` work on a copy of the document and saves that, unless it would
  // break settings that worked: then Failure says which.
  void edit(const std::function<void(Json& document)>& change);

 private:
  struct File;
  struct Turn;
  struct Current {
    std::shared_ptr<const Json> document;
    std::string fault;  // why the file could not be read when we started
  };
  struct Typed {
    std::shared_ptr<const Json> document;  // what the rest was made from
    std::shared_ptr<const GlobalConfig> config;
    std::string fault;
  };

  File read() const;
  void take(File file);
  Turn take_turn();
  Json writable_document();
  void save(Json document);

  const std::filesystem::path path_;
  FairMutex writers_;

  // For the writer whose turn it is.
  std::optional<JsonFileStamp> stamp_;  // of the file as we know it
  GuardSources guard_sources_;

  Guarded<Current> current_;
  mutable Guarded<Typed> typed_;
};

}  // namespace brask
