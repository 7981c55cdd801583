// SharedMemoryIndex: the one index that all tasks use, for the memories of all places.
#pragma once

#include <filesystem>
#include <optional>
#include <utility>

#include "base/async/fair_guarded.h"
#include "memory/index/memory_index.h"

namespace brask {

class SharedMemoryIndex {
 public:
  // Touches nothing yet.
  explicit SharedMemoryIndex(std::filesystem::path file) : file_(std::move(file)) {}

  // Gives `work` the index, and what it gives. The file is opened by the first who needs it, and
  // made anew when it turns out to be damaged: then `work` begins again. Throws Failure.
  template <class Work>
  auto use(const Work& work) {
    const auto index = index_.lock();
    try {
      try {
        return work(open(*index));
      } catch (const SqliteError& error) {
        if (!error.damaged()) throw;
        index->reset();
        MemoryIndex::put_aside(file_, error.what());
        return work(open(*index));
      }
    } catch (const SqliteError& error) {
      index->reset();
      throw Failure("Memory index error: " + std::string(error.what()));
    }
  }

  // Nobody has it, or opens it, as long as what this gives is held.
  [[nodiscard]] auto close() {
    auto index = index_.lock();
    index->reset();
    return index;
  }

 private:
  MemoryIndex& open(std::optional<MemoryIndex>& index) const;

  const std::filesystem::path file_;
  FairGuarded<std::optional<MemoryIndex>> index_;
};

}  // namespace brask
