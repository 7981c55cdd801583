#include "memory/memory_engine.h"

#include <algorithm>
#include <vector>

#include "base/crypto/hash.h"
#include "base/files/entries_in.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/device_name.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "memory/embeddings/embed_each.h"
#include "memory/records/memory_failure.h"
#include "settings/assistant_workspaces.h"
#include "settings/earlier_layouts.h"
#include "settings/workspace_directories.h"

namespace brask {

namespace {

// A directory of its own for each session, which people can find.
std::string session_directory(std::string_view id) {
  constexpr std::size_t kLongest = 64, kReadable = 48, kHash = 8;
  std::string name;
  for (const char c : first_characters(id, kLongest)) {
    const bool is_plain = is_letter_or_digit(c) || c == '-' || c == '_';
    if ((c & 0xC0) != 0x80) name += is_plain ? c : '-';
  }
  name.erase(0, name.find_first_not_of('-'));
  name.erase(name.find_last_not_of('-') + 1);
  if (name.empty() || is_device_name(name)) return "session-" + sha256_hex(id, 2 * kHash);
  if (name == id) return name;
  name.resize(std::min(name.size(), kReadable));
  name.erase(name.find_last_not_of('-') + 1);
  return name + "-" + sha256_hex(id, kHash);
}

}  // namespace

std::filesystem::path MemoryEngine::here_of_assistant(const std::filesystem::path& home) const {
  return settle_project_data(storage_, home) / "assistant-memory";
}

MemoryRoots MemoryEngine::roots_for(const Place& place) const {
  MemoryRoots roots{.global = global_};
  // With the home directory as a project, its memory would be the one of all projects. Neither may
  // be there yet.
  const auto real = [](const std::filesystem::path& path) {
    std::error_code error;
    const auto found = std::filesystem::weakly_canonical(path, error);
    return error ? path : found;
  };
  if (place.workspace && real(memory_in(*place.workspace)) != real(global_)) {
    roots.project = memory_in(*place.workspace);
    roots.project_here = memory_in(settle_project_data(storage_, *place.workspace));
    roots.project_workspace = place.workspace;
  }
  roots.assistant = place.assistant;
  if (place.assistant) roots.assistant_here = here_of_assistant(*place.assistant);
  if (const auto id = trim(place.session_id); !id.empty()) {
    roots.session = global_ / "sessions" / session_directory(id);
  }
  return roots;
}

void MemoryEngine::follow(const ProjectMove& move) {
  move.follow_in(withdrawn_.path());
  // What it said that lies with the chats goes by the place of these.
  const auto data_of = [&](const std::string& project) {
    return project_data(storage_, project).string();
  };
  ProjectMove{data_of(move.before), data_of(move.now)}.follow_in(withdrawn_.path());
}

// Wherever chats have their memories: whose chat it was nobody can tell any more. False when some
// of them can't be changed.
bool MemoryEngine::forget_learnt(const std::function<bool(const MemoryEntry&)>& goes) {
  std::vector<MemoryRoots> places{{.global = global_}};
  const auto folders_in = [](const std::filesystem::path& directory) {
    auto folders = entries_in(directory);  // with a lock beside them
    std::erase_if(folders, [](const auto& it) {
      std::error_code error;
      return !std::filesystem::is_directory(it, error);
    });
    return folders;
  };
  for (const auto& data : folders_in(projects_root(storage_))) {
    places.push_back({.global = global_, .project = memory_in(data)});
  }
  for (const auto& assistant : folders_in(assistant_workspace_base_dir(storage_))) {
    places.push_back({.global = global_,
                      .assistant = assistant,
                      .assistant_here = here_of_assistant(assistant)});
  }
  std::vector<WithdrawnFact> gone;
  bool is_done = true;
  for (const MemoryRoots& roots : places) {
    const MemoryScope scope = roots.scopes().back();
    try {
      const MemoryView memories = whole(roots);
      const auto known = memories.snapshot(scope);
      for (const LocatedEntry* located : entries_of(known)) {
        if (located->is_shared() || !goes(located->entry)) continue;
        // As long as the entry is there, whoever comes next tries again.
        memories.drop_from_history(scope, located->entry.id);
        memories.drop(located->entry.id);
        gone.push_back(WithdrawnFact::only_gone(located->entry.text, *roots.of(scope)));
        memories.drop_from_history(scope, located->entry.id);  // somebody may have kept it again
      }
    } catch (const Failure& failure) {
      log_warning("memory",
                  "What a deleted chat has told goes later: " + std::string(failure.what()));
      is_done = false;
    }
  }
  if (!gone.empty()) withdrawn_.change([&](WithdrawnFacts& all) { all.add(std::move(gone)); });
  return is_done;
}

void MemoryEngine::forget_session(const std::string& id) {
  const auto is_its = [&](const Origins::Turn& it) { return it.session == id; };
  const auto origins = origins_.get();
  const bool is_done = forget_learnt([&](const MemoryEntry& entry) {
    const auto known = origins->entries.find(entry.id);
    if (known == origins->entries.end()) return entry.source == kDigestOf + id;
    return entry.source.value_or("").starts_with(kDigestOf) &&
           !known->second.any(std::not_fn(is_its));
  });
  if (std::ranges::any_of(origins->entries, [&](auto& it) { return it.second.any(is_its); })) {
    origins_.change([&](Origins& all) {
      for (auto& [entry, origin] : all.entries) {
        std::erase_if(origin.others, is_its);
        if (!is_its(origin) || origin.others.empty()) continue;
        Origins::Turn next = std::move(origin.others.front());
        next.others.assign(std::next(origin.others.begin()), origin.others.end());
        origin = std::move(next);
      }
      // By what is left of it the upkeep finds out that it has to go on.
      if (is_done) std::erase_if(all.entries, [&](const auto& it) { return is_its(it.second); });
    });
  }
  const auto root = roots_for({.session_id = id}).session;
  if (!root || !std::filesystem::exists(*root)) return;
  ScopeFiles files = *reader_.read(MemoryScope::session, *root);
  std::error_code error;
  std::filesystem::remove_all(*root, error);
  if (error) throw memory_file_failed("remove", *root, error);
  files.files.clear();
  index_.use([&](MemoryIndex& index) {
    index.update({std::make_shared<const ScopeFiles>(std::move(files))});
  });
}

void MemoryEngine::embed_all() {
  constexpr std::size_t kBatch = 64;
  const auto client = embeddings.client(Hearers::as_chosen());
  if (!client) return;
  const Hearers service(client->address());
  const auto turn = embedding_.lock();
  using Embedded = std::vector<std::pair<MemoryIndex::Unembedded, std::vector<float>>>;
  const auto keep = [&](const Embedded& vectors) {
    return index_.use([&](MemoryIndex& index) {
      return index.add_vectors(client->model(), client->fingerprint(), vectors);
    });
  };
  Embedded refused;
  bool takes_others = false;
  for (std::string after;;) {
    const auto entries = index_.use([&](MemoryIndex& index) {
      return index.unembedded(client->model(), client->fingerprint(), after, kBatch, service);
    });
    if (entries.empty()) break;
    after = entries.back().id;
    std::vector<std::string> texts;
    for (const auto& entry : entries) texts.push_back(entry.text);
    auto vectors = embed_each(*client, texts);
    Embedded embedded;
    for (std::size_t at = 0; at < entries.size(); ++at) {
      auto& those = vectors[at].empty() ? refused : embedded;
      those.emplace_back(entries[at], std::move(vectors[at]));
    }
    takes_others |= !embedded.empty();
    if (!keep(embedded)) return;
  }
  // What the service refuses beside others is noted without a vector, so it isn't asked again. When
  // it refuses all, that may have another reason.
  if (takes_others && !refused.empty()) keep(refused);
}

void MemoryEngine::embed_soon(std::function<void()> done) {
  if (done) *when_embedded_.lock() = std::move(done);
  written_.update([](int& count) { ++count; });
  const auto feeder = feeder_.lock();
  if (*feeder) return;
  const CancelShield lasting;
  *feeder = spawn([this] {
    for (int done = 0;;) {
      done = wait_for(written_.until([done](int count) { return count != done; }));
      attempt<Failure>("memory", "embedding deferred", [&] {
        const auto tell = std::exchange(*when_embedded_.lock(), nullptr);
        embed_all();
        if (tell) tell();
      });
    }
  });
}

// At one moment all of it is there, and at the next nothing is. So no crash leaves a part.
void MemoryEngine::forget_all() {
  finish_forgetting();
  withdraw_all();
  const auto closed = index_.close();
  write_memory_file(global_ / kForgotten, "");
  std::error_code error;
  std::filesystem::rename(global_, forgotten_, error);
  if (error) throw memory_file_failed("empty", global_, error);
  remove_forgotten();
}

// Open chats still know it.
void MemoryEngine::withdraw_all() {
  attempt<Failure>("memory", "open chats aren't told what is forgotten", [&] {
    const auto files = reader_.read(MemoryScope::global, global_);
    std::vector<WithdrawnFact> all;
    for (const auto* located : entries_of({files})) {
      auto fact = WithdrawnFact::of(located->entry.text, "");
      if (!fact || located->entry.superseded()) continue;
      fact->at = static_cast<std::uint64_t>(unix_milliseconds());
      fact->root = files->root.native();
      all.push_back(*std::move(fact));
    }
    if (!all.empty()) withdrawn_.change([&](WithdrawnFacts& now) { now.add(std::move(all)); });
  });
}

void MemoryEngine::finish_forgetting() {
  const auto closed = index_.close();
  if (std::filesystem::exists(forgotten_)) remove_forgotten();
}

void MemoryEngine::remove_forgotten() {
  std::error_code error;
  std::filesystem::create_directories(global_ / ".index", error);
  if (error) throw memory_file_failed("make", global_, error);
  // How far conversations were read must not be forgotten: they would be read again, and the same
  // facts come back.
  // Nor are the services that the user has chosen any memory.
  std::filesystem::create_directories(global_ / "chief", error);
  if (error) throw memory_file_failed("make", global_ / "chief", error);
  for (const char* file :
       {kReadSoFar, kForgotten, kWithdrawn, "config.json", "chief/vector-config.json"}) {
    std::filesystem::rename(forgotten_ / file, global_ / file, error);
    if (error && error != std::errc::no_such_file_or_directory) {
      throw memory_file_failed("keep", forgotten_ / file, error);
    }
  }
  do {
    std::filesystem::remove_all(forgotten_, error);
  } while (error == std::errc::no_such_file_or_directory);  // another process does the same
  if (error) throw memory_file_failed("remove", forgotten_, error);
}

}  // namespace brask
