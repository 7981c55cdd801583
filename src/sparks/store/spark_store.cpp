/*
 * Keeps Sparks as directories below one root and reads them back when a file is damaged or was
 * written by something else. A load takes the newer of "spark.json" and "meta.json", fills gaps
 * from the source files, and turns to version copies or snapshots when the record is missing or
 * can't be parsed. A save first preserves what it is about to replace, then writes sources,
 * derived files, the version copy, the record and its metadata, in that order. Neither takes a
 * lock, so reading and saving again has to happen under lock(), as follow() does it.
 */
#include "sparks/store/spark_store.h"

#include <algorithm>
#include <map>

#include "base/files/entries_in.h"
#include "base/files/json_file.h"
#include "base/json/json_or_null.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "sparks/page/compile_page.h"
#include "sparks/records/names.h"
#include "sparks/store/customization.h"
#include "sparks/store/spark_files.h"
#include "sparks/store/spark_snapshots.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::string pretty(const Json& value) { return write_json_pretty(value) + "\n"; }

// Resolves the part of the path that exists, so the root need not be there yet. On an error the
// path stays as it was given.
fs::path real_path(const fs::path& root) {
  std::error_code error;
  fs::path real = fs::weakly_canonical(root, error);
  return error ? root : real;
}

std::string version_file(std::string_view number) { return fill_in("versions/{}.json", number); }

// "7.json"; agents of older versions wrote "v7.json".
std::optional<std::uint32_t> version_of(const fs::path& file) {
  std::string stem = file.stem().string();
  if (stem.starts_with('v')) stem.erase(0, 1);
  // "7.json" and "v7.json" both give 7, so one number may turn up twice; versions() removes such
  // pairs.
  return parse_number<std::uint32_t>(stem);
}

// Older versions let agents write "meta.json" alone, and the sources beside it.
bool is_newer(const Json& metadata, const Json& record) {
  // With equal times the record wins, and a time that is missing or no integer counts as 0. So 101
  // beats 100, but 100 doesn't beat 100.
  return metadata["updated_at"].integer().value_or(0) > record["updated_at"].integer().value_or(0);
}

// Nothing means that there is no such file. Text that isn't JSON throws JsonError instead, and
// load_from() treats the two differently.
std::optional<Json> read_json_entry(const fs::path& directory, std::string_view name) {
  const auto text = read_spark_file(directory, name);
  return text ? std::optional(parse_json(*text)) : std::nullopt;
}

Json package_file(const SparkRecord& spark) {
  JsonObject dependencies;
  for (const NpmDep& package : npm_packages(spark.source)) {
    dependencies.set(package.name, package.version);
  }
  return {
      {"dependencies", std::move(dependencies)}, {"name", "Spark-" + spark.id}, {"private", true}};
}

// Packages as "package.json" names them.
std::vector<Json> packages_in(const Json& package_file) {
  std::vector<Json> packages;
  const JsonObject* dependencies = package_file["dependencies"].object();
  if (!dependencies) return packages;
  for (const auto& [name, version] : *dependencies) {
    // A version that isn't text becomes "*", which npm takes as any version, so the package stays
    // in the list.
    packages.push_back(
        {{"name", std::string_view(name)}, {"version", version.text().value_or("*")}});
  }
  return packages;
}

// Does nothing for a Spark without the built-in marker. If there is no note yet, one is made from
// the version in the marker, or from 1 when the marker has no usable number.
void mark_as_customized(const fs::path& directory, const std::string& id) {
  const auto marker = read_spark_file(directory, kBuiltInMarker);
  if (!marker) return;
  auto state = take_customization(directory);
  // The note already says so. Returning here also leaves its time as it was.
  if (state && state->local_override) return;
  if (!state) {
    const Json version = json_or_null(*marker)["version"];
    state = customized_built_in(id, static_cast<std::uint32_t>(version.natural().value_or(1)));
  }
  state->local_override = true;
  state->updated_at = unix_milliseconds();
  save_customization(directory, *state);
}

// What somebody has written by hand, say.
void set_aside_damaged_record(const fs::path& directory) {
  // The parsed record is thrown away; what matters is whether parsing throws. save() calls this
  // just before it replaces "spark.json", the last moment at which the damaged text can still be
  // moved aside.
  try {
    if (const auto text = read_spark_file(directory, "spark.json"))
      parse_record<SparkRecord>(*text);
  } catch (const JsonError& error) {
    set_aside(directory / "spark.json", error.what());
  }
}

// Null when there is none, or it can't be read.
Json readable_entry(const fs::path& directory, std::string_view name) {
  try {
    return read_json_entry(directory, name).value_or(Json());
  } catch (const Failure&) {
    return {};
  }
}

// What says the least of a Spark and is whole. Nothing when none of it is.
std::optional<Json> metadata_in(const fs::path& directory) {
  for (const auto name : {"meta.json", "spark.json", "manifest.json"}) {
    // Valid JSON that isn't an object is passed over like a missing file. With an empty
    // "meta.json", for instance, the answer comes from "spark.json".
    if (Json metadata = readable_entry(directory, name); metadata.object()) return metadata;
  }
  return std::nullopt;
}

// Where the files of its snapshots lie, those of the latest first.
std::vector<fs::path> snapshots_of(const fs::path& directory) {
  std::vector<fs::path> copies;
  for (const SparkSnapshot& snapshot : list_snapshots(directory)) {
    copies.push_back(files_of_snapshot(directory, snapshot.version_id));
  }
  return copies;
}

// A type of its own, so that load() can tell a missing or unparsable record, for which it tries
// copies, from other failures such as a wrong id, for which it doesn't.
struct DamagedSpark : Failure {
  using Failure::Failure;
};

void write_if_changed(const fs::path& directory, const std::string& name, std::string_view text,
                      ReplaceOptions options = {}) {
  // A missing file differs from any text, even from an empty one, so it gets written.
  if (read_spark_file(directory, name) != text) write_spark_file(directory, name, text, options);
}

}  // namespace

void remove_late_storage(const fs::path& directory) {
  constexpr std::string_view kNames[] = {"storage.json", "storage.json.lock"};
  // Asks about the entry itself, so a link to a directory is left alone.
  if (!fs::is_directory(fs::symlink_status(directory))) return;
  for (const fs::directory_entry& entry : fs::directory_iterator(directory)) {
    // One other entry means that this is more than late storage. The whole directory is looked
    // through before anything is removed, so in that case nothing is lost.
    if (std::ranges::find(kNames, entry.path().filename().string()) == std::end(kNames)) return;
  }
  for (const std::string_view name : kNames) fs::remove(directory / name);
  // Removes just an empty directory: should another file have appeared since the loop above, this
  // throws and the file stays.
  fs::remove(directory);
}

SparkStore::SparkStore(const fs::path& root) : root_(real_path(root)) {}

// Takes the turn among the tasks of this store first, then the lock on the directory that other
// processes see. Held gives them back in reverse order, as its members are destroyed from the last
// to the first.
SparkStore::Held SparkStore::lock(const std::string& id) const {
  Held held = {turns_.lock(id), std::nullopt};
  // No path is made of an invalid id; the caller holds just the turn.
  if (!is_valid_spark_id(id)) return held;
  const fs::path directory = root_ / id;
  do {
    // Not for ever: a Spark that keeps the lock could never be deleted.
    held.directory = lock_directory(directory);
    // Somebody may have deleted it meanwhile, and it may be back.
  } while (held.directory && !held.directory->is_at(directory));
  return held;
}

// Whether the id is free is asked under its lock. Asked before, two tasks could both find "same"
// free; now the second finds the directory that the first has saved and gets an id made of its
// name.
SparkStore::Held SparkStore::lock_new(std::string& id, std::string_view name) const {
  if (is_valid_spark_id(id)) {
    Held held = lock(id);
    remove_late_storage(directory(id));
    if (!fs::exists(directory(id))) return held;
  }
  // The lock on the taken id ended with the block above, so this waits for the new one without
  // holding another.
  id = new_spark_id(name);
  return lock(id);
}

// Checks the form of the id and doesn't look at the disk, so the directory may be missing. As the
// id becomes part of a path, it has to be checked before it is joined to the root.
fs::path SparkStore::directory(std::string_view id) const {
  if (!is_valid_spark_id(id)) throw Failure(fill_in("Invalid spark id: '{}'", id));
  return root_ / id;
}

fs::path SparkStore::existing_directory(std::string_view id) const {
  if (!is_valid_spark_id(id)) throw Failure(fill_in("Invalid Spark id: '{}'", id));
  const fs::path directory = root_ / id;
  const fs::file_status status = fs::symlink_status(directory);
  // Has to come before the next test: the status of a link is not that of a directory, so a link
  // would be reported as missing.
  if (fs::is_symlink(status)) throw UnsafeSparkPath(to_utf8(directory.string()));
  if (!fs::is_directory(status)) {
    throw Failure(fill_in("Missing snapshot directory '{}'", to_utf8(directory.string())));
  }
  return directory;
}

std::vector<InstalledSpark> SparkStore::installed() const {
  std::vector<InstalledSpark> found;
  for (const fs::path& directory : entries_in(root_)) {
    const std::string id = directory.filename();
    std::error_code ignored;
    // Names with a dot are for what isn't finished, or for all Sparks.
    if (id.starts_with('.') || !is_utf8(id) || !fs::is_directory(directory, ignored)) continue;
    auto metadata = metadata_in(directory);
    // One that is damaged can still be put back.
    if (!metadata) {
      // Stops at the first snapshot with usable metadata, which is the latest such one. The
      // assignment inside the condition is meant. A directory where this fails too is left out of
      // the list.
      for (const fs::path& copy : snapshots_of(directory)) {
        if ((metadata = metadata_in(copy))) break;
      }
    }
    if (metadata) found.push_back({id, directory, *std::move(metadata)});
  }
  std::ranges::sort(found, {}, &InstalledSpark::id);
  return found;
}

SparkRecord SparkStore::load(const std::string& id) const {
  const fs::path directory = existing_directory(id);
  try {
    return load_from(directory, id);
  } catch (const DamagedSpark&) {
    // Each save has left a copy.
    const auto copies = versions(id);
    // versions() is sorted, so the last is the highest. Snapshots get their turn just when there
    // are no version copies.
    if (!copies.empty()) return load_version(id, copies.back());
    // Older versions haven't, but they took snapshots.
    for (const fs::path& copy : snapshots_of(directory)) {
      try {
        return load_from(copy, id);
      } catch (const Failure&) {
        // An earlier one may be whole.
      }
    }
    // Throws the DamagedSpark of the directory itself again, not what went wrong with the last
    // snapshot.
    throw;
  }
}

// Picks the record, then the sources. Without "spark.json" the metadata stands in for it; with
// both, the newer one counts. If the metadata was taken, sources and packages come from their
// files, because it was written without them.
SparkRecord SparkStore::load_from(const fs::path& directory, const std::string& id) const {
  SparkRecord spark;
  bool sources_are_newer = false;
  try {
    auto record = read_json_entry(directory, "spark.json");
    if (!record) {
      record = read_json_entry(directory, "meta.json");
      if (!record) throw DamagedSpark(fill_in("Spark '{}' not found", id));
      sources_are_newer = true;
    } else {
      Json metadata = readable_entry(directory, "meta.json");  // the record is whole without it
      sources_are_newer = metadata.object() && is_newer(metadata, *record);
      if (sources_are_newer) record = std::move(metadata);
    }
    spark = from_json<SparkRecord>(*record);
  } catch (const JsonError& error) {
    // JsonError becomes DamagedSpark here, which is what sends load() to the copies.
    throw DamagedSpark(fill_in("Failed to parse spark '{}': {}", id, error.what()));
  }
  // A plain Failure: the record is readable but belongs to another id, so load() doesn't go on to
  // copies.
  if (spark.id != id) throw Failure(fill_in("Spark '{}' has inconsistent record identity", id));
  if (sources_are_newer) {
    // Whatever the record says of them is missing, or older.
    for (const SourceText& text : kSourceTexts) {
      // Looks for the old file name, the one that agents of older versions wrote, and replaces
      // whatever text is there. A file that is missing leaves the text as it is.
      const auto found = read_spark_file(directory, fill_in("source/{}", text.old_file));
      if (found) spark.source.*text.text = to_utf8(*found);
    }
    try {
      const auto modules = read_json_entry(directory, "source/esm_dependencies.json");
      if (modules && modules->array()) spark.source.esm_dependencies = *modules->array();
      const auto packages = read_json_entry(directory, "package.json");
      if (packages) spark.source.npm_dependencies = packages_in(*packages);
    } catch (const JsonError&) {
      // It has no packages that anybody could install.
    }
  }
  // Comes last, since a page that has to be compiled needs the final sources and packages.
  fill_from_files(spark, directory);
  return spark;
}

void SparkStore::fill_from_files(SparkRecord& spark, const fs::path& directory) const {
  for (const SourceText& text : kSourceTexts) {
    std::string& source = spark.source.*text.text;
    // Text in the record has precedence over the file. An edit made to a file alone is therefore
    // not seen by a load.
    if (!source.empty()) continue;
    auto found = read_spark_file(directory, fill_in("source/{}", text.file));
    if (!found) found = read_spark_file(directory, fill_in("source/{}", text.old_file));
    if (found) source = to_utf8(*found);
  }
  if (!spark.compiled_html.empty()) return;
  if (const auto page = read_spark_file(directory, "compiled.html")) {
    spark.compiled_html = to_utf8(*page);
  } else {
    // Compiled in memory for the caller; the file appears with the next save.
    spark.compiled_html = compile_spark_page(spark, directory);
  }
}

// What a save is about to replace. Older versions have left no copy of that, so it gets one.
std::optional<SparkRecord> SparkStore::keep_former(const SparkRecord& spark) const {
  const fs::path directory = this->directory(spark.id);
  // A new Spark has neither file, so there is nothing to keep.
  if (inspect_spark_entry(directory, "spark.json") == SparkEntry::missing &&
      inspect_spark_entry(directory, "meta.json") == SparkEntry::missing) {
    return std::nullopt;
  }
  std::optional<SparkRecord> kept;
  attempt<Failure>("sparks", fill_in("What was there of Spark '{}' can't be kept", spark.id), [&] {
    SparkRecord former = load(spark.id);
    // The same version needs no copy, since save() writes its own file under that number.
    // Otherwise a copy is made if none exists: with 3 on disk, 4 being saved and no copies,
    // "versions/3.json" is written here. The binary search relies on versions() being sorted.
    if (former.version != spark.version &&
        !std::ranges::binary_search(versions(spark.id), former.version)) {
      write_spark_file(directory, version_file(std::to_string(former.version)),
                       pretty(to_json(former)));
    }
    // Set as the last step, so that the result is there only once the copy is too.
    kept = std::move(former);
  });
  return kept;
}

void SparkStore::save(const SparkRecord& spark, bool customizes) const {
  const fs::path directory = this->directory(spark.id);
  std::error_code error;
  fs::create_directories(directory, error);
  if (error) {
    throw Failure(fill_in("Failed to create spark directory '{}': {}", to_utf8(directory.string()),
                          os_error(error)));
  }
  // create_directories() is content with a link to a directory; this isn't, and throws before
  // anything is written through it.
  existing_directory(spark.id);
  if (customizes) mark_as_customized(directory, spark.id);

  // Has to run before the writes below, because it loads what they replace.
  const auto former = keep_former(spark);
  const std::string record = pretty(to_json(spark));
  // People edit these files, and have them read when they are done.
  std::map<std::string, std::string_view> sources;  // to be written
  bool has_edit = false;
  for (const SourceText& text : kSourceTexts) {
    const std::string name = fill_in("source/{}", text.file);
    const std::string& source = spark.source.*text.text;
    const auto found = read_spark_file(directory, name);
    if (found == source) continue;
    // An empty file counts as no edit and is written again. For other text, what the former record
    // says decides whether this save means to change that source.
    if (former && found && !found->empty()) {
      const std::string& before = former->source.*text.text;
      // The save doesn't touch this source, so an edit in its file stays. With "b{}" before and
      // now, a file that says "mine{}" is kept; saving "theirs{}" instead replaces it, after a
      // snapshot.
      if (before == source) continue;
      has_edit = has_edit || *found != before;
    }
    sources[name] = source;
  }
  // The sources were collected first so that one snapshot, taken before the first write, holds the
  // edits of all of them.
  if (has_edit) take_snapshot(directory, "pre-save");
  for (const auto& [name, source] : sources) write_spark_file(directory, name, source);
  // These can be made of the record again.
  constexpr ReplaceOptions kRemade = {.may_be_lost = true};
  write_if_changed(directory, "compiled.html", spark.compiled_html, kRemade);
  write_if_changed(directory, "package.json", pretty(package_file(spark)), kRemade);
  // granted() goes by the manifest. An isolated Spark that has one keeps it, so permissions added
  // to its record give it nothing. Its first save still writes the manifest.
  const bool is_reviewed =
      spark.is_isolated() && inspect_spark_entry(directory, "manifest.json") == SparkEntry::file;
  if (!is_reviewed) {
    write_if_changed(directory, "manifest.json", pretty(to_json(manifest_of(spark))));
  }
  // Written before "spark.json", so that load() finds this copy should the record itself turn out
  // damaged.
  write_spark_file(directory, version_file(std::to_string(spark.version)), record);
  set_aside_damaged_record(directory);
  write_spark_file(directory, "spark.json", record);
  // Comes after the record: metadata newer than the record would make load_from() prefer it and
  // read the old source files.
  write_spark_file(directory, "meta.json", pretty(metadata_of(spark)), kRemade);
}

void SparkStore::follow(const ProjectMove& move) const {
  const auto follow = [&](const InstalledSpark& it) {
    const auto turn = lock(it.id);
    // Loaded again under the lock, since installed() read the metadata without it and the Spark
    // may have changed meanwhile.
    SparkRecord spark = load(it.id);
    const auto now = move.follow(spark.workspace_dir.value_or(""));
    if (!now) return;
    spark.workspace_dir = now;
    spark.compiled_html = compile_spark_page(spark, it.directory);  // which names it as well
    // False, because following a project is no edit by the user and must not mark a built-in Spark
    // as customized. The version stays the same.
    save(spark, false);
  };
  for (const InstalledSpark& it : installed()) {
    // Asks the metadata first, so that Sparks of other projects are neither locked nor compiled.
    if (!move.follow(it.metadata["workspace_dir"].text().value_or(""))) continue;
    attempt<Failure>("sparks", fill_in("Spark '{}' doesn't find its project", it.id),
                     [&] { follow(it); });
  }
}

std::vector<SparkPermission> SparkStore::granted(const std::string& id) const {
  const auto manifest = read_spark_file(existing_directory(id), "manifest.json");
  // The record is asked just when there is no manifest. A manifest that can't be parsed is an
  // error, not a reason to go by the record.
  if (!manifest) return permission_kinds(load(id).permissions);
  return or_say(fill_in("Invalid spark manifest for '{}'", id),
                [&] { return parse_record<SparkManifest>(*manifest).permissions; });
}

void SparkStore::restore_manifest(const std::string& id, const fs::path& copy) const {
  const auto text = read_spark_file(copy, "manifest.json");
  if (!text) return;
  auto manifest = parse_record<SparkManifest>(*text);
  const std::vector<SparkPermission> permissions = granted(id);
  // Leaves what both the copy and the present grant have. If db was withdrawn since the copy was
  // made, it doesn't come back with it.
  std::erase_if(manifest.permissions, [&](SparkPermission permission) {
    return std::ranges::find(permissions, permission) == permissions.end();
  });
  write_if_changed(existing_directory(id), "manifest.json", pretty(to_json(manifest)));
}

void SparkStore::require(const std::string& id, SparkPermission permission,
                         const std::string& refusal) const {
  const auto all = granted(id);
  if (std::ranges::find(all, permission) == all.end()) throw Failure(refusal);
}

std::vector<std::uint32_t> SparkStore::versions(const std::string& id) const {
  std::vector<std::uint32_t> numbers;
  for (const fs::path& file : entries_in(directory(id) / "versions")) {
    if (const auto number = version_of(file)) numbers.push_back(*number);
  }
  std::ranges::sort(numbers);
  // unique() finds neighbours only, hence the sort before it. Callers rely on the order as well:
  // they search it by halves and take the last as the highest.
  numbers.erase(std::ranges::unique(numbers).begin(), numbers.end());
  return numbers;
}

std::uint32_t SparkStore::last_version(const SparkRecord& spark) const {
  const auto copies = versions(spark.id);
  // With the record at 3 and copies up to 5 this gives 5, so a next version of 6 meets no existing
  // copy.
  return copies.empty() ? spark.version : std::max(spark.version, copies.back());
}

SparkRecord SparkStore::load_version(const std::string& id, std::uint32_t version) const {
  const fs::path directory = existing_directory(id);
  const std::string number = std::to_string(version);
  auto text = read_spark_file(directory, version_file(number));
  if (!text) text = read_spark_file(directory, version_file("v" + number));
  if (!text) {
    throw Failure(fill_in("Spark '{}' version {} not found: {}", id, version,
                          "No such file or directory (os error 2)"));
  }
  SparkRecord spark =
      or_say("Failed to parse spark version", [&] { return parse_record<SparkRecord>(*text); });
  // A copy that names another Spark is refused, or a later save would go to that Spark's
  // directory.
  if (spark.id != id) throw Failure("Spark version has inconsistent record identity");
  return spark;
}

}  // namespace brask
