/*
 * Brings a built-in Spark into the user's store or, where he has changed it, only notes that an
 * update is there. install_built_in holds the Spark's lock throughout, mends the record, compares
 * the marker with the hash of the bundled texts, finds out whose the Spark is, and then goes to
 * install() or offer_update(). The marker is written last and ends later calls early. The order
 * matters, since the later steps load a record that mend_record() has made readable.
 */
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/json_file.h"
#include "base/files/rename.h"
#include "base/json/elements.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"
#include "sparks/built_ins/built_ins.h"
#include "sparks/page/compile_page.h"
#include "sparks/store/customization.h"
#include "sparks/store/spark_drafts.h"
#include "sparks/store/spark_files.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Each text goes in behind its name and its length, so that moving characters from the end of one
// file to the start of the next gives another hash.
std::string hash_of(const BuiltInSpark& built_in) {
  Sha256 hash;
  for (const auto& [name, text] : std::initializer_list<std::pair<std::string, std::string_view>>{
           {"meta.json", built_in.metadata},
           {"index.html", built_in.html},
           {"style.css", built_in.css},
           {"ui.js", built_in.ui_js},
           {"worker.js", built_in.worker_js},
           {"esm_dependencies.json", "[]"}}) {
    std::string size;
    // Eight bytes, the lowest first, whatever the machine: a length of 300 gives 0x2c, 0x01 and
    // six zeros.
    for (std::size_t rest = text.size(), i = 0; i < 8; ++i, rest >>= 8) {
      size += static_cast<char>(rest & 0xff);
    }
    hash.add(name + '\0' + size + '\0');
    hash.add(text);
  }
  return "sha256:" + to_hex(hash.digest());
}

bool is_installed(const fs::path& directory, const BuiltInSpark& built_in,
                  const std::string& hash) {
  const auto text = read_spark_file(directory, kBuiltInMarker);
  if (!text) return false;
  try {
    const Json marker = parse_json(*text);
    // Both must hold. Changed texts under the same version are installed again, and so is a higher
    // version with the same texts. A marker without a number counts as version 0.
    return marker["version"].natural().value_or(0) >= built_in.version && marker["hash"] == hash;
  } catch (const JsonError& error) {
    log_warning("sparks", fill_in("{} says nothing: {}", (directory / kBuiltInMarker).string(),
                                  error.what()));
    return false;
  }
}

bool is_there(const fs::path& directory, std::string_view name) {
  return inspect_spark_entry(directory, name) != SparkEntry::missing;
}

// Either file is enough, because mend_record() can have put one of them aside.
bool holds_spark(const fs::path& directory) {
  return is_there(directory, "spark.json") || is_there(directory, "meta.json");
}

// Whether the user has put a Spark of his own there, such as a copy from another machine. One of
// ours without its marker is as we have made it: somebody was killed in the middle.
bool is_of_others(const SparkStore& store, const BuiltInSpark& built_in) {
  const fs::path directory = store.directory(built_in.id);
  if (is_there(directory, kBuiltInMarker) || !holds_spark(directory)) return false;
  const SparkSource source = store.load(std::string(built_in.id)).source;
  // Only the sources count. A Spark that differs in its metadata alone is still taken for ours.
  return source.html != built_in.html || source.css != built_in.css ||
         source.ui_js != built_in.ui_js || source.worker_js != built_in.worker_js;
}

// Older versions took a Spark for the user's own as soon as he had let it read a folder. All else
// that he can change begins a version, but for the icon.
bool is_as_installed(const SparkStore& store, const BuiltInSpark& built_in) {
  const SparkRecord spark = store.load(std::string(built_in.id));
  SparkSource source = spark.source;
  read_sources(source, store.directory(spark.id));
  // The present version must be the only one: {1} at version 1 passes, {1, 2} at version 2
  // doesn't. The icon is compared by itself, as changing it leaves no version behind.
  return store.versions(spark.id) == std::vector{spark.version} && spark.runtime &&
         spark.runtime->content_hash == source_hash(source) &&
         spark.icon == parse_record<SparkRecord>(built_in.metadata).icon;
}

void offer_update(const SparkStore& store, const BuiltInSpark& built_in, const std::string& hash,
                  SparkCustomization state) {
  const SparkRecord spark = store.load(std::string(built_in.id));
  const bool is_declined = state.has_declined(hash, spark.version, spark.updated_at);
  log(LogLevel::info, "sparks",
      fill_in("preserved customized builtin spark '{}' and {} bundled update v{}", built_in.id,
              is_declined ? "skipped previously declined" : "recorded", built_in.version));
  // Declined and with no offer standing, there is nothing to write. An older offer that still
  // stands is cleared below, even when the new one is declined.
  if (is_declined && !state.available_builtin_update) return;
  state.available_builtin_update.reset();
  if (!is_declined) {
    state.updated_at = unix_milliseconds();
    state.available_builtin_update = {{"builtin_version", built_in.version},
                                      {"source_hash", hash},
                                      {"detected_at", state.updated_at}};
  }
  save_customization(store.directory(built_in.id), state);
}

// One that can't be read would be there for ever and never work. Mostly what lies beside it says
// the same.
void mend_record(const SparkStore& store, const std::string& id) {
  const fs::path directory = store.directory(id);
  bool is_damaged = false;
  for (const std::string_view name : {"spark.json", "meta.json"}) {
    const auto text = read_spark_file(directory, name);
    if (!text) continue;
    try {
      parse_record<SparkRecord>(*text);
      // The first file that can be read ends the search, so meta.json is looked at only when
      // spark.json is missing or damaged.
      break;
    } catch (const JsonError& error) {
      set_aside(directory / name, error.what());
      is_damaged = true;
    }
  }
  // Writes the record anew from the file that is left. When both were put aside there is nothing
  // to load, and install_built_in starts afresh.
  if (is_damaged && holds_spark(directory)) store.save(store.load(id), false);
}

// What the user has saved with them once lay where snapshots and bundles take it along.
void move_exports(const fs::path& directory) {
  if (inspect_spark_entry(directory, "exports") != SparkEntry::directory) return;
  const fs::path place = directory / "data" / "exports";
  fs::create_directories(place);
  for (const fs::directory_entry& file : fs::directory_iterator(directory / "exports")) {
    // Looks at the entry itself and not at where a link leads: a link to nothing also holds its
    // name, and plain exists() would call that place free.
    const fs::path target = place / file.path().filename();
    if (!fs::exists(fs::symlink_status(target))) rename_to_new(file.path(), target);
  }
  std::error_code not_empty;  // what has the name of another stays
  fs::remove(directory / "exports", not_empty);
}

// Adds what the user has let the former one have.
void keep_grants(Json& permissions, const Json& former) {
  if (former["brask.workspace"] == true) grant_workspaces(permissions);
  for (const Json& place : elements(former["fs"]["read"])) {
    const auto path = place.text();
    // Only absolute paths are carried over: "/home/me/Notes" is, "Notes" isn't. Other permissions
    // of the former record are dropped, and the new metadata decides on them.
    if (path && path->starts_with('/')) grant_reading(permissions, *path);
  }
}

void install(const SparkStore& store, const BuiltInSpark& built_in, const std::string& hash) {
  const fs::path directory = store.directory(built_in.id);
  SparkRecord spark = parse_record<SparkRecord>(built_in.metadata);
  spark.source = {.html = std::string(built_in.html),
                  .css = std::string(built_in.css),
                  .ui_js = built_in.ui_js,
                  .worker_js = std::string(built_in.worker_js)};
  // Makes up for the step that begin_next_version takes, so that the Spark keeps the number from
  // its metadata.
  --spark.version;
  begin_next_version(spark, nullptr, false);
  spark.created_at = spark.updated_at;
  // The former record has to be read before the save below replaces it. Its creation date, display
  // name and grants stay; name, icon and sources come from the bundle.
  if (holds_spark(directory)) {
    const SparkRecord former = store.load(spark.id);
    spark.created_at = former.created_at;
    spark.display_name = former.display_name;
    keep_grants(spark.permissions, former.permissions);
    move_exports(directory);
  }
  // Comes after the merging, since the page is compiled from the whole record, and before the
  // save, which is to include it.
  spark.compiled_html = compile_spark_page(spark, directory);
  store.save(spark, false);
  log(LogLevel::info, "sparks",
      fill_in("seeded builtin spark '{}' (v{}, {})", built_in.id, built_in.version, hash));
}

}  // namespace

bool install_built_in(const SparkStore& store, const BuiltInSpark& built_in) {
  const std::string id(built_in.id);
  // Held to the end, so that what is read here is still true when it is written. The helpers take
  // no lock of their own.
  const auto turn = store.lock(id);
  const fs::path directory = store.directory(id);
  // Its page may have stored something since.
  if (!holds_spark(directory) && is_deleted_built_in(store.root(), id)) return false;
  mend_record(store, id);
  const std::string hash = hash_of(built_in);
  // The record is asked for again because mending may have put both files aside. A matching marker
  // alone mustn't keep a lost Spark from coming back.
  if (holds_spark(directory) && is_installed(directory, built_in, hash)) return false;
  std::optional<SparkCustomization> state;
  try {
    state = load_customization(directory);
  } catch (const DamagedCustomization& damaged) {
    set_aside(damaged.file, damaged.what());
    // What he had changed can't be known any more, so it is treated as customized, which at worst
    // delays an update and never overwrites his work.
    state = customized_built_in(id, built_in.version);
  }
  const bool is_ours =
      state ? state->origin.kind == SparkOriginKind::builtin : !is_of_others(store, built_in);
  if (!is_ours) return false;
  bool is_users = state && state->local_override && holds_spark(directory);
  // Corrects a mark that was set for a grant alone. Once he has declined an update the mark stays,
  // whatever the files look like.
  if (is_users && state->declined_builtin_updates.empty() && is_as_installed(store, built_in)) {
    is_users = state->local_override = false;
    state->available_builtin_update.reset();
    save_customization(directory, *state);
  }
  if (is_users) {
    offer_update(store, built_in, hash, *state);
  } else {
    install(store, built_in, hash);
  }
  // Written last, so that a start cut short before this is repeated in full. It is also written
  // when the update was only offered, or every start would offer the same one again.
  write_spark_file(directory, kBuiltInMarker,
                   write_json_pretty({{"version", built_in.version}, {"hash", hash}}));
  return !is_users;
}

}  // namespace brask
