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
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/files/json_file.h"
#include "base/rpc/event_bus.h"
#include "settings/config/account_guard.h"

namespace brask {

struct GlobalConfig;

// Reading never waits for a write, and notices what other processes have written. A write is on
// the disk when it returns, or has thrown a Failure and changed nothing.
//
// The log of the process speaks as "app.logging.level" says.
class ConfigStore {
 public:
  // Reads the file. One that is missing or broken makes an empty document.
  explicit ConfigStore(std::filesystem::path path);

  // Somebody who reads a part of the document with records of his own, and gives a sentence for
  // each thing there that he can't read. What set() or import() would add of these is refused; what
  // was written by hand gets into the log. To be called before these.
  using Reader = std::function<std::vector<std::string>(const Json& document)>;
  void add_reader(Reader reader);
  // What the readers can't read.
  std::vector<std::string> faults_in(const Json& document) const;

  const std::filesystem::path& path() const { return path_; }

  // The document as it is: always an object, empty on a fresh machine. When somebody has broken
  // the file since, the last one that could be read.
  std::shared_ptr<const Json> document() const;

  // The same with every default, mended where it had to be. When the document is
  // beyond that, the last good settings; a Failure when there never were any.
  std::shared_ptr<const GlobalConfig> config() const;

  // Why the file can't be read, if it is so. Then the document is the last one that could be, or
  // empty when there never was any.
  std::optional<std::string> fault() const;

  // Sets what stands at "app.language", and makes the objects that lead there. Throws Failure for
  // what would make the settings unreadable, and so useless to all services.
  void set(std::string_view path, Json value, const EventBus& events);
  // The same with what `change` makes of the present value, null when there is none. Nobody
  // else changes the document meanwhile, in whatever process.
  void update(std::string_view path, const std::function<Json(const Json* now)>& change,
              const EventBus& events);
  // Does nothing when the path leads nowhere.
  void remove(std::string_view path, const EventBus& events);
  // Empties the document. Gives the path of the backup that was made first.
  std::filesystem::path reset(const EventBus& events);

  // Takes over what stands in `values`, whose names are key paths; all else stays. Throws Failure
  // for what set() would refuse, or what is wrong with the document as a whole. A file that can't
  // be read is replaced only by settings that are whole.
  struct Import {
    std::vector<std::string> paths;
    std::optional<std::filesystem::path> backup;  // of the file as it was, if there was one
  };
  Import import(const JsonObject& values, bool are_whole, const EventBus& events);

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
    std::string fault;                          // why the file could not be read when we started
    std::string later_fault;                    // why it can't be read any more
    std::optional<JsonFileStamp> stamp;         // of the file that the document is from
    std::optional<JsonFileStamp> broken_stamp;  // of one that came later and can't be read
    std::shared_ptr<const GuardSources> guard_sources;
  };
  struct Typed {
    std::shared_ptr<const Json> document;  // what the rest was made from
    std::shared_ptr<const GlobalConfig> config;
    std::string fault;
    std::vector<std::string> faults_of_readers;
  };

  File read() const;
  // Who reads without a turn names the document that was known before: when that has been replaced
  // since, the file may be an older one, and isn't taken.
  bool take(File file, const Json* instead_of = nullptr) const;
  Current current() const;
  Turn take_turn();
  void check_readers(const Json& before, const Json& after) const;
  Json writable_document();
  void save(Json document);

  const std::filesystem::path path_;
  std::vector<Reader> readers_;
  FairMutex writers_;
  mutable Guarded<Current> current_;
  mutable Guarded<Typed> typed_;
};

}  // namespace brask
