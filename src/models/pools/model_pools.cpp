/*
 * Stores pools of models in the settings, binds sessions to a member and tells how each member
 * stands. Reading goes through read(), which takes the settings or, while they have no pools, the
 * old file. Changes go through change(), which reads, alters and writes under one lock and then
 * copies the result to that file. Events are emitted only after a change has gone through. Apart
 * from the stored pools, the models marked by retry() are kept in memory.
 */
#include "models/pools/model_pools.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "models/providers/provider_access.h"
#include "models/wire/refused_keys.h"
#include "settings/config/key_path.h"

namespace brask {

template struct RecordCode<ModelPoolBinding>;

namespace {

constexpr std::string_view kPath = "ai.model_pools";

void check(const ModelPoolDefinition& pool) {
  const bool is_named = !is_blank(pool.id) && !is_blank(pool.name);
  // A bad strategy is named only when id and name are there. Otherwise fault() speaks first, so a
  // pool with a blank name and the strategy "x" is told about its name.
  if (is_named && pool.strategy != "balanced" && pool.strategy != "ordered") {
    throw Failure("Unsupported model pool strategy: '" + pool.strategy + "'");
  }
  if (const auto fault = pool.fault()) throw Failure(*fault);
}

// "model-pool-k3x9qa"
std::string new_pool_id() {
  constexpr std::string_view kCharacters = "abcdefghijklmnopqrstuvwxyz0123456789";
  // 252 is 7 * 36, so each of the 36 characters belongs to exactly 7 of the bytes allowed. With
  // all 256, the first four would have 8.
  constexpr int kFair = 252;  // from there on some characters would come more often
  std::array<unsigned char, 6> bytes;
  // One byte that is too high has all six drawn again.
  do {
    bytes = random_value<decltype(bytes)>();
  } while (std::ranges::any_of(bytes, [](unsigned char byte) { return byte >= kFair; }));
  std::string id = "model-pool-";
  for (const unsigned char byte : bytes) id += kCharacters[byte % kCharacters.size()];
  return id;
}

// The result refers to `id` and must not outlive it.
auto with_id(const std::string& id) {
  return [&id](const Json& pool) { return pool["id"] == id; };
}

}  // namespace

std::string pool_fingerprint(const ModelPoolDefinition& pool) {
  constexpr char kEnd = '\xFF';  // stands in no text
  // The end mark after each part keeps the members "ab", "c" apart from "a", "bc". Members are
  // added in their order, so swapping two changes the fingerprint.
  std::string bytes = pool.id + kEnd + pool.strategy + kEnd;
  for (const std::string& member : pool.member_model_ids) bytes += member + kEnd;
  return fnv1a_hex(bytes);
}

// Older versions had the pools in a file of their own, which counts until the settings have
// some.
ModelPoolDocument ModelPools::read(const Json* stored) const {
  // Stays as it is, without pools, when neither the settings nor the file has any.
  ModelPoolDocument document;
  if (stored) {
    try {
      document = from_json<ModelPoolDocument>(*stored);
    } catch (const JsonError& error) {
      throw Failure(std::string("Invalid ai.model_pools config: ") + error.what());
    }
  } else {
    std::optional<std::string> text;
    try {
      text = read_json_text(file_);
    } catch (const Failure& failure) {
      throw Failure(std::string("Failed to read model pools file: ") + failure.what());
    }
    try {
      if (text) document = parse_record<ModelPoolDocument>(*text);
    } catch (const JsonError& error) {
      throw Failure(std::string("Failed to parse model pools file: ") + error.what());
    }
  }
  if (document.version != 1) {
    throw Failure("Unsupported model pool document version: " + std::to_string(document.version));
  }
  return document;
}

ModelPoolDocument ModelPools::document() const {
  // Held in a variable because find_at_path() gives a pointer into the document, which read()
  // still uses.
  const auto settings = settings_.document();
  return read(find_at_path(*settings, kPath));
}

ModelPoolDefinition ModelPools::find(std::string_view id) const {
  auto pool = document().read(id);
  check(pool);
  return pool;
}

std::optional<ModelPoolBinding> ModelPools::bind(std::string_view id) const {
  const ModelPoolDefinition pool = find(id);
  // Without this, front() would be called on an empty list.
  if (pool.member_model_ids.empty()) return std::nullopt;
  return ModelPoolBinding{pool.id, pool.member_model_ids.front(), pool_fingerprint(pool)};
}

ModelPoolDocument ModelPools::change(const std::function<void(ModelPoolDocument&)>& change,
                                     const EventBus& events) {
  // Held until the file is copied too, so that two changes can't leave the older one in the file.
  const auto alone = writing_.lock();
  ModelPoolDocument document;
  Json written;
  settings_.update(
      kPath,
      [&](const Json* stored) {
        // Read again inside the update, so the change starts from what is stored now and not from
        // an earlier reading. When reading or changing throws, there is no new value to store.
        document = read(stored);
        change(document);
        return written = to_json(document);
      },
      events);
  // The settings have them, and they are what counts.
  attempt<Failure>("models", "The pools could not be copied",
                   [&] { atomic_write_json(file_, written); });
  return document;
}

ModelPoolDocument ModelPools::save(ModelPoolDefinition pool, const EventBus& events) {
  // Noted before an id is given, since the id is no longer blank when the event is chosen.
  const bool is_new = is_blank(pool.id);
  auto document = change(
      [&](ModelPoolDocument& now) {
        const auto count = [&] { return std::ranges::count_if(now.pools, with_id(pool.id)); };
        if (is_new) {
          // The id is drawn against the pools of this very update, and again if one of them has
          // it.
          do {
            pool.id = new_pool_id();
          } while (count() > 0);
        }
        // Comes after the id is given, as a pool with a blank id would be refused.
        check(pool);
        // With two entries of this id it would be unclear which one to replace.
        if (count() > 1) throw Failure("Duplicate model pool ID: " + pool.id);
        if (is_new) {
          now.pools.push_back(to_json(pool));
          return;
        }
        const auto stored = std::ranges::find_if(now.pools, with_id(pool.id));
        if (stored == now.pools.end()) throw Failure("Model pool no longer exists: " + pool.id);
        try {
          // Members that this program doesn't know are carried over unless the caller sends them
          // too. A stored "color": "red" thus survives a new name.
          for (const auto& [name, value] : from_json<ModelPoolDefinition>(*stored).others) {
            if (!pool.others.find(name)) pool.others.set(name, value);
          }
        } catch (const JsonError&) {
          // It needed repair, which this is.
        }
        *stored = to_json(pool);
      },
      events);
  // The change has filled in `pool.id` through its reference, so a new pool is announced with its
  // final id.
  events.emit("model_pool://changed",
              {{"action", is_new ? "created" : "updated"}, {"poolId", pool.id}});
  return document;
}

ModelPoolDocument ModelPools::remove(const std::string& id, const EventBus& events) {
  // Takes out every entry with this id, so it also clears up duplicates that save() refuses.
  auto document =
      change([&](ModelPoolDocument& now) { std::erase_if(now.pools, with_id(id)); }, events);
  events.emit("model_pool://changed", {{"action", "deleted"}, {"poolId", id}});
  return document;
}

JsonArray ModelPools::status(std::string_view id) const {
  const ModelPoolDefinition pool = find(id);
  const auto configured = models_.configured();
  const ModelSummaries& models = configured->summaries;
  JsonArray members;
  for (const std::string& member : pool.member_model_ids) {
    // "available" holds unless something below speaks against it.
    Json status = {{"modelId", member}, {"status", "available"}};
    const auto set = [&](const char* word, const std::string& reason) {
      status.set("status", word);
      status.set("reason", reason);
    };
    const auto found = models.find(member);
    if (found != models.end()) {
      const ModelConfigSummary& model = found->second;
      // The budget is told for a disabled model too. Without a limit of its own the whole window
      // counts as input: a window of 1000 gives an input limit of 1000.
      if (const auto window = model.context_window) {
        status.set("contextBudget", {{"contextWindow", *window},
                                     {"inputLimit", model.input_limit.value_or(*window)}});
      }
      // Being disabled comes before a refused key, so only one reason is given.
      if (!model.enabled) {
        set("disabled", "Model configuration is disabled");
      } else if (const auto answer = refused_key(member)) {
        set("needs_attention", provider_message(*answer, configured->proxy).value_or(*answer));
      }
    } else if (!models.empty()) {
      set("missing", "Model configuration not found: " + member);
    } else if (!retried_.lock()->contains(member)) {
      // With no models configured at all, a member can't be called missing. It is unverified until
      // retry() has been called for it.
      status.set("status", "unverified");
    }
    members.push_back(std::move(status));
  }
  return members;
}

void ModelPools::retry(const std::string& model_id, const EventBus& events) {
  // The mark matters only while no models are configured; for a configured one, forgetting the
  // refused key is what changes its status.
  retried_.lock()->insert(model_id);
  forget_refused_key(model_id);
  events.emit("model_pool://status_changed", {{"modelId", model_id}, {"status", "available"}});
}

}  // namespace brask
