// MemoryEngine: what agents and users remember, over all sessions.
//
//   MemoryView memory = engine.view(engine.roots_for({.workspace = "/home/me/shop"}), hearers);
//   memory.remember({.text = "We deploy on Fridays."});
//   memory.search({.query = "deploying"});
//
// The Markdown files are the truth, and people edit them; the index is made from them whenever it
// is behind. All daemons, and several of them, share both.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/files/saved_document.h"
#include "memory/embeddings/embedding_settings.h"
#include "memory/index/shared_index.h"
#include "memory/memory_view.h"
#include "memory/records/origins.h"
#include "memory/records/withdrawn_fact.h"
#include "settings/project_move.h"
#include "settings/storage_roots.h"

namespace brask {

// Notes in the global scope about what was said and remembered. They stay when all is forgotten: it
// would be learnt anew.
//
// How far conversations were read for facts, a mark that all that was said before it counts as
// read, and what holds no longer.
inline constexpr const char* kReadSoFar = ".index/auto-digest-state.json";
inline constexpr const char* kForgotten = ".index/forgotten";
inline constexpr const char* kWithdrawn = ".index/withdrawn.json";
// In which turns of chats entries were remembered.
inline constexpr const char* kOrigins = ".index/origins.json";

class MemoryEngine {
 public:
  explicit MemoryEngine(const StorageRoots& roots)
      : embeddings(roots),
        storage_(roots),
        global_(roots.product_home_dir / "memory"),
        forgotten_(roots.product_home_dir / "memory.forgotten"),
        withdrawn_(global_ / kWithdrawn, {kOwnerOnly}),
        origins_(global_ / kOrigins, {kOwnerOnly}),
        index_(global_ / ".index/memory2.sqlite3") {}

  EmbeddingSettings embeddings;

  // Asks the service for the meaning of all entries that the index knows, that it may hear, and
  // whose meaning isn't known yet. Throws Failure.
  void embed_all();
  // The same in the background, without failing. Whoever writes doesn't wait for the network.
  void embed_soon(std::function<void()> done = {});

  // Removes all that isn't kept with a project or an assistant. Which services the user has chosen
  // stays. Throws Failure.
  void forget_all();
  // The same for what a process has left of them that died meanwhile. Nobody remembers it any more.
  void finish_forgetting();

  // What was remembered in which turns.
  SavedDocument<Origins>& origins() { return origins_; }

  void follow(const ProjectMove& move);

  // What a chat has remembered for itself goes with it, and so does what was learnt from it alone
  // without anybody asking for that. What can't be changed now stays among the origins, for the
  // next time. Throws Failure.
  void forget_session(const std::string& id);

  struct Place {
    std::optional<std::filesystem::path> workspace;  // unless it is the assistant's own
    std::optional<std::filesystem::path> assistant;
    std::string session_id = {};
  };
  MemoryRoots roots_for(const Place& place) const;
  // For an agent of whose chat these hear. What was said to a model on this machine it sees only
  // when nobody else does.
  MemoryView view(MemoryRoots roots, Hearers text) {
    return {*this, std::move(roots), text, text.are_here_only()};
  }
  // For the user himself, and for who keeps the memories in order.
  MemoryView whole(MemoryRoots roots) {
    return {*this, std::move(roots), Hearers::as_chosen(), true};
  }

 private:
  friend class MemoryView;

  bool forget_learnt(const std::function<bool(const MemoryEntry&)>& goes);
  void withdraw_all();
  void remove_forgotten();
  // Gives `work` the index when it is in line with these files, and notes what they say no longer.
  template <class Work>
  auto use_index(const MemorySnapshot& files, const Work& work) {
    std::vector<WithdrawnFact> withdrawn;
    auto result = index_.use([&](MemoryIndex& index) {
      index.update(files);
      withdrawn = index.take_withdrawn();
      return work(index);
    });
    if (!withdrawn.empty()) {
      withdrawn_.change([&](WithdrawnFacts& all) { all.add(std::move(withdrawn)); });
    }
    return result;
  }

  // Where the memories lie that belong to a directory.
  static std::filesystem::path memory_in(const std::filesystem::path& directory) {
    return directory / ".brask" / "memory";
  }

  std::filesystem::path here_of_assistant(const std::filesystem::path& home) const;

  const StorageRoots storage_;
  const std::filesystem::path global_;
  const std::filesystem::path forgotten_;  // where that is until it's removed
  SavedDocument<WithdrawnFacts> withdrawn_;
  SavedDocument<Origins> origins_;
  ScopeReader reader_;
  SharedMemoryIndex index_;
  FairMutex embedding_;   // held by whoever asks the service
  Watched<int> written_;  // counts what embed_soon() is asked for
  Guarded<std::function<void()>> when_embedded_;
  Guarded<Task<>> feeder_;
};

}  // namespace brask
