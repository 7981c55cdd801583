// ChiefMemory: what the Chief remembers of all that assistants have done, and what he thinks of
// them. It lies in his database; files beside it show the same to people.
#pragma once

#include "memory/memory_engine.h"
#include "work/chief/ledger/chief_store.h"
#include "work/chief/ledger/timeline_ledger.h"
#include "work/chief/memory/vector_settings.h"
#include "work/chief/records/missions.h"
#include "work/chief/records/overview.h"

namespace brask {

struct ChiefEvent {
  std::string assistant_id;
  DigestCategory category{};
  std::string title;
  std::string summary;
  std::vector<std::string> tags = {};
  std::optional<std::string> item_id = {};
};

// An assistant as the catalogue of workspaces knows him.
struct KnownAssistant {
  std::string id;
  std::string display_name;
  std::string engine;
  std::optional<std::string> model_id;
  std::optional<std::string> description;
  std::optional<std::string> root;  // of his workspace
};

// For any number of tasks. All have to outlive it. Everything throws Failure.
class ChiefMemory {
 public:
  ChiefMemory(const StorageRoots& roots, ChiefStore& store, MemoryEngine& memories)
      : vectors(roots, memories.embeddings),
        directory_(roots.product_home_dir / "memory" / "chief"),
        store_(store),
        memories_(memories) {}

  VectorSettings vectors;

  // By words and, when the user has chosen a service for that, by meaning. The answer says why the
  // meaning wasn't compared.
  ChiefMemorySearchResponse search(const std::string& query, std::uint64_t limit,
                                   ledger::TimelineWish wish, Hearers text);

  GlobalTimelineEntry record(const ChiefEvent& event, Hearers text);
  // What is worth keeping of a session that has come to rest. Once for each watermark.
  DistillCooldownResult distill(const DistillCooldownRequest& request, Hearers text);
  // The same for what an assistant has remembered by himself since the last time.
  DistillCooldownResult distill_memories_of(const KnownAssistant& assistant);
  // Lets an assistant remember what one of his workers has said, in place of what that has said
  // before.
  void remember_handoff(const std::string& assistant_root, const WorkerHandoff& handoff,
                        const std::optional<std::string>& project);
  // The user has refused that work.
  void forget_handoff(const std::string& assistant_root, const std::string& worker_id);

  AssistantProfileCard count_handoff(const WorkerHandoff& handoff);
  // Also remembers what has come of it.
  AssistantProfileCard count_delegation(const DelegationRecord& delegation,
                                        const std::optional<std::string>& workspace_path,
                                        const std::optional<std::string>& model_id, Hearers text);
  AssistantProfileCard update_profile(const UpdateAssistantProfileRequest& request);
  // False when there was nothing new.
  bool sync_profile(const KnownAssistant& assistant);

  // For a chat or an assistant that the user has deleted.
  void forget_session(const std::string& session_id);
  void forget_assistant(const std::string& assistant_id);

 private:
  std::vector<ChiefMemoryHit> rank(const std::string& fingerprint,
                                   const std::vector<float>& meaning,
                                   std::vector<ledger::ScoredEntry> by_words,
                                   ledger::TimelineWish wish);
  void learn_meanings(const EmbeddingClient& client);
  void show_timeline();
  void show_profile(const std::string& assistant_id);

  const std::filesystem::path directory_;
  ChiefStore& store_;
  MemoryEngine& memories_;
};

}  // namespace brask
