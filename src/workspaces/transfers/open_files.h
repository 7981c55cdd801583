// OpenFiles: files that are being received, by the numbers or names that the application knows
// them by.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "workspaces/transfers/staged_file.h"

namespace brask {

// For any number of tasks.
template <class Key>
class OpenFiles {
 public:
  struct Received {
    Received(std::filesystem::path staging, std::filesystem::path destination)
        : file(std::in_place, std::move(staging), std::move(destination)) {}

    std::optional<StagedFile> file;  // empty once somebody has finished or cancelled it
    std::set<std::string> missing;   // digests of the parts that couldn't be written yet

    // For the last who works with the file.
    struct Closing {
      Received& received;
      ~Closing() { received.file.reset(); }
    };
  };
  using OpenFile = FairGuarded<Received>;
  using Pointer = std::shared_ptr<OpenFile>;

  void add(Key key, Pointer file) { (*files_.lock())[std::move(key)] = std::move(file); }

  // Null when there is none.
  Pointer find(const Key& key) const {
    const auto files = files_.lock();
    const auto found = files->find(key);
    return found == files->end() ? nullptr : found->second;
  }
  // Nobody else finds it afterwards.
  Pointer take(const Key& key) {
    const auto files = files_.lock();
    auto taken = files->extract(key);
    return taken ? std::move(taken.mapped()) : nullptr;
  }
  // Forgets the file, and what has come of it.
  void cancel(const Key& key) {
    if (const Pointer file = take(key)) file->lock()->file.reset();
  }
  void close() {
    for (const auto& [key, file] : std::exchange(*files_.lock(), {})) file->lock()->file.reset();
  }

 private:
  Guarded<std::map<Key, Pointer>> files_;
};

}  // namespace brask
