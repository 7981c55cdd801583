/*
 * Turns a bundle's archive into a ReviewedBundle, or throws Failure at the first broken rule.
 * review_bundle parses the text, checks the manifest and goes through the files once: each is
 * decoded, checked, and sorted into what gets installed and what is only listed. The maker's
 * spark.json is among the latter, and yields warnings and host names. spark_from then makes a
 * SparkRecord and compiles its page, so some callers use it as a trial and drop the result.
 * faults_of_bundle runs both over a bundle just written, and collects their Failures as messages.
 */
#include "sparks/store/review_bundle.h"

#include <algorithm>
#include <array>

#include "base/containers/add_once.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/read_file.h"
#include "base/json/elements.h"
#include "base/json/json_or_null.h"
#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "sparks/page/compile_page.h"
#include "sparks/records/names.h"
#include "sparks/store/spark_snapshots.h"

template struct brask::RecordCode<brask::SparkBundle>;

namespace brask {

namespace fs = std::filesystem;

namespace {

// Base64 needs a third more: 8 MiB of contents take about 10.7 MiB here, and the manifest, paths
// and digests come on top.
constexpr std::uintmax_t kMostArchive = 16 * 1024 * 1024;
constexpr std::size_t kMostFiles = 512;
// This and the next limit are told to users by shifting right by 20, so they should stay whole
// MiB: 2097152 >> 20 is 2.
constexpr std::uint64_t kMostFile = 2 * 1024 * 1024;
constexpr std::uint64_t kMostTotal = 8 * 1024 * 1024;
constexpr std::size_t kMostManifest = 1024 * 1024;
// Octal: the bit for a regular file, and nine permission bits. A setuid file, 0104755, keeps 04000
// after the mask and is refused; a plain 0644 passes.
constexpr std::uint32_t kAllowedMode = 0100777;

constexpr auto kNotesOfStore =
    std::to_array<std::string_view>({"schedules.json", "schedules.json.lock", "storage.json.lock",
                                     ".customization.json", "customization.json", kBuiltInMarker});

// Indexed by the number of the permission, so the order must be that of the enum. Each ends in a
// full stop, which describe() counts on.
constexpr std::string_view kDescriptions[] = {"Read or write local files allowed by the Spark.",
                                              "Execute shell commands.",
                                              "Make outbound network requests.",
                                              "Read or update durable Brask Items.",
                                              "Access active Brask workspace metadata and events.",
                                              "Use the Spark's local persistent database.",
                                              "Schedule background runs or timers."};

std::string describe(SparkPermission permission, const std::vector<std::string>& hosts) {
  std::string text(kDescriptions[static_cast<std::size_t>(permission)]);
  if (permission != SparkPermission::net || hosts.empty()) return text;
  // The full stop makes way for the hosts: with a and b it becomes "Make outbound network requests
  // to a, b."
  text.back() = ' ';
  const bool is_any = std::ranges::find(hosts, "*") != hosts.end();
  return text + "to " + (is_any ? "any address" : joined(hosts, ", ")) + ".";
}

void check(bool is_right, std::string_view complaint, std::string_view what) {
  if (!is_right) throw Failure(fill_in(complaint, what));
}

// Whether the file becomes a part of the Spark. The rest is shown, and left.
bool is_installed(const std::string& path, const std::string& entry) {
  check(!is_data_of_spark(path), "Spark bundle contains a host data path: '{}'", path);
  // Some file systems take "Meta.JSON" and "meta.json" for one file, so names are compared in
  // lower case. A path without a slash is its own first part.
  const std::string lower = to_lower(path);
  const std::string first = lower.substr(0, lower.find('/'));
  // Older versions pack what their store has noted.
  if (std::ranges::find(kNotesOfStore, first) != kNotesOfStore.end()) return false;
  for (const auto reserved : {"meta.json", "manifest.json", "compiled.html", "spark.json"}) {
    // Such a name may only stand alone, in this very spelling, and not as the entry: "Meta.json"
    // and "meta.json/x" both have this first part, and both throw.
    if (first != reserved) continue;
    check(path == reserved && path != entry, "Invalid use of reserved Spark bundle path: '{}'",
          path);
    return false;
  }
  // "Assets/x" and a mere file "assets" get here too, and fail: neither starts with "assets/".
  if (first == "source" || first == "assets") {
    check(path.starts_with(first + "/"), "Invalid Spark bundle directory: '{}'", path);
  }
  for (const SourceText& text : kSourceTexts) {
    const std::string name = fill_in("source/{}", text.file);
    check(!lower.starts_with(name + "/"), "Invalid Spark source directory: '{}'", path);
    // From here on the path differs from a known source in case at most. Another spelling could
    // land on the real file or beside it, depending on the file system, so it throws.
    if (lower != name) continue;
    check(path == name, "Aliased Spark source: '{}'", path);
    return true;
  }
  // Anything else is left out without a complaint, such as an unknown file in "source".
  return path == entry || path.starts_with("assets/");
}

std::string contents_of(const SparkBundleFile& file) {
  const std::string& path = file.path;
  check(is_safe_bundle_path(path), "Invalid Spark bundle path: '{}'", path);
  check((file.mode & ~kAllowedMode) == 0, "Invalid Spark bundle file mode: '{}'", path);
  // Three bytes become four symbols, rounded up: 5 bytes give (5 + 2) / 3 * 4 = 8. The limit is
  // tested first, which also keeps a huge count from wrapping around in the sum.
  check(file.bytes <= kMostFile && file.content_base64.size() == (file.bytes + 2) / 3 * 4,
        "Invalid Spark bundle file length: '{}'", path);
  auto bytes = from_base64(file.content_base64);
  if (!bytes) throw Failure(fill_in("Invalid base64 for '{}': {}", path, "Invalid symbol"));
  check(!file.sha256 || equal_ignoring_case(*file.sha256, to_hex(sha256(*bytes))),
        "Spark bundle checksum mismatch: '{}'", path);
  // The length of the base64 doesn't settle this: 8 symbols hold 4, 5 or 6 bytes.
  check(bytes->size() == file.bytes, "Spark bundle byte count mismatch: '{}'", path);
  return *std::move(bytes);
}

// What a permission opens at first: the hosts that the review has named. Else the Spark may ask for
// it, and the user says where.
Json rights_of(const std::vector<SparkPermission>& approved,
               const std::vector<std::string>& hosts) {
  JsonObject rights = {{"node", {{"enabled", false}}}};
  for (const SparkPermission permission : approved) {
    switch (permission) {
      case SparkPermission::fs:
        rights.set("fs", {{"read", JsonArray()}, {"write", JsonArray()}});
        break;
      case SparkPermission::shell:
        rights.set("shell", {{"allow", JsonArray()}});
        break;
      case SparkPermission::net:
        rights.set("net", {{"allow", JsonArray(hosts.begin(), hosts.end())}});
        break;
      default:
        // These have no places to name, so they are granted whole.
        rights.set(to_word(permission), true);
    }
  }
  return rights;
}

std::string text_in(const ReviewedBundle& bundle, const std::string& path) {
  const auto file = bundle.contents.find(path);
  // Styles and scripts are optional, so none is the same as an empty one. review_bundle has seen
  // to it that the entry exists.
  if (file == bundle.contents.end()) return "";
  if (!is_utf8(file->second)) {
    throw Failure(fill_in("Invalid UTF-8 in '{}': {}", path, "invalid utf-8 sequence"));
  }
  return file->second;
}

// The Spark as its maker's store has it. Null when nobody can tell.
Json record_in(const std::map<std::string, std::string>& contents) {
  const auto record = contents.find("spark.json");
  return record == contents.end() ? Json() : json_or_null(record->second);
}

// The hosts that it may reach there. What can't be shown as one line is none.
std::vector<std::string> hosts_in(const Json& spark) {
  constexpr std::size_t kMostHosts = 64, kLongest = 253;
  std::vector<std::string> hosts;
  for (const Json& entry : elements(spark["permissions"]["net"]["allow"])) {
    const std::string host(trim(entry.text().value_or("")));
    // These strings go both into the text that the user approves and into the net right. A space,
    // a control character or a byte beyond ASCII drops the whole entry, whether char is signed or
    // not. After 64 hosts the rest is dropped.
    const bool is_host = !host.empty() && host.size() <= kLongest &&
                         std::ranges::all_of(host, [](char c) { return c > ' ' && c < 127; });
    if (is_host && hosts.size() < kMostHosts) hosts.push_back(host);
  }
  return hosts;
}

// What works at its maker's, and for no imported one.
void add_warnings(JsonArray& warnings, const Json& spark) {
  std::vector<std::string> modules, programs;
  for (const Json& module : elements(spark["source"]["esm_dependencies"])) {
    // A placeholder keeps an entry without a readable name in the list, so that the warning still
    // comes.
    modules.emplace_back(module["name"].text().value_or("?"));
  }
  for (const Json& program : elements(spark["permissions"]["shell"]["allow"])) {
    programs.emplace_back(program.text().value_or("?"));
  }
  const auto warn = [&](const char* why, const std::vector<std::string>& what) {
    if (!what.empty()) warnings.push_back(why + joined(what, ", "));
  };
  warn("The page won't work, since an imported Spark loads no modules: ", modules);
  warn("Something won't work, since an imported Spark can't start programs: ", programs);
  const Json& rights = spark["permissions"];
  if (rights["ai"]["enabled"] == true || rights["agent"]["enabled"] == true) {
    warnings.push_back("Something won't work, since an imported Spark can't ask AI models");
  }
}

std::string read_archive(const std::string& archive) {
  std::error_code error;
  std::string fault = "spark bundle validation failed with 1 issue(s)";
  // With an error code file_size doesn't throw but gives the largest number there is, which fails
  // the comparison. So a file that vanishes in between ends in the general message below.
  if (fs::is_regular_file(archive, error) && fs::file_size(archive, error) <= kMostArchive) {
    try {
      // Somebody may write on.
      auto bytes = read_file(archive);
      if (bytes && bytes->size() <= kMostArchive) return *std::move(bytes);
    } catch (const std::system_error& failed) {
      fault = fill_in("spark bundle io failed for {}: {}", archive, os_error(failed.code()));
    }
  }
  throw Failure("Failed to read Spark bundle: " + fault);
}

void check_manifest(SparkManifest& manifest) {
  const std::string& id = manifest.id;
  // The id also names the Spark's directory, so it has to pass as a file name.
  check(is_valid_spark_id(id) && is_safe_bundle_path(id), "Invalid spark id in bundle: '{}'", id);
  check(is_safe_bundle_path(manifest.entry) && to_lower(manifest.entry).ends_with(".html"),
        "Invalid Spark HTML entry: '{}'", manifest.entry);
  // Dropped before the size is measured and before review_bundle copies the manifest, so it
  // neither counts nor gets installed.
  manifest.metadata.clear();
  if (write_record(manifest).size() > kMostManifest) {
    throw Failure("Spark manifest exceeds byte limit");
  }
  std::vector<SparkPermission> permissions;
  // Named twice, a permission would be shown to the user twice.
  for (const SparkPermission permission : manifest.permissions) add_once(permissions, permission);
  manifest.permissions = std::move(permissions);
}

}  // namespace

bool is_safe_bundle_path(std::string_view path) {
  // Windows may give a long name a short alias such as "PROGRA~1", so a path with '~' could mean
  // another file.
  if (!is_safe_spark_relative_path(path) || path.find('~') != path.npos) return false;
  const fs::path names(path);
  return std::ranges::none_of(names, [](const fs::path& name) {
    const std::string text = name.string();
    // Windows looks for devices in what comes before the first dot, in any case: "Aux.txt" gives
    // "aux" and is refused, "auxiliary.txt" isn't.
    const std::string stem = to_lower(trim_end(std::string_view(text).substr(0, text.find('.'))));
    constexpr auto kDevices = std::to_array<std::string_view>(
        {"con", "prn", "aux", "nul", "conin$", "conout$", "clock$"});
    // "com1.css" is refused, while "com10" is five characters long and passes. The size is tested
    // first, so stem[3] exists.
    const bool is_port = stem.size() == 4 && (stem.starts_with("com") || stem.starts_with("lpt")) &&
                         stem[3] >= '0' && stem[3] <= '9';
    return is_port || std::ranges::find(kDevices, stem) != kDevices.end();
  });
}

SparkRecord spark_from(const ReviewedBundle& bundle, const fs::path& directory) {
  const SparkManifest& manifest = bundle.manifest;
  SparkRecord spark = {.id = manifest.id,
                       .name = manifest.name,
                       .description = manifest.description.value_or(""),
                       .icon = manifest.icon.value_or(std::string(kSparkIcon)),
                       .version = 1,
                       .created_at = unix_milliseconds(),
                       .permissions = rights_of(manifest.permissions, bundle.hosts),
                       .runtime_profile = std::string(kMarketStrict)};
  spark.updated_at = spark.created_at;
  spark.source = {.html = text_in(bundle, manifest.entry),
                  .css = text_in(bundle, "source/styles.css"),
                  .ui_js = text_in(bundle, "source/ui.js"),
                  .worker_js = text_in(bundle, "source/worker.js")};
  // Comes last, since it compiles the record as filled in above. A page that doesn't compile makes
  // the whole call throw.
  spark.compiled_html = or_say("Spark failed strict marketplace compilation",
                               [&] { return compile_spark_page(spark, directory); });
  return spark;
}

JsonArray faults_of_bundle(const SparkBundle& bundle, const std::string& archive,
                           const std::map<std::string, std::string>& contents) {
  JsonArray faults;
  std::uint64_t total = 0;
  // review_bundle would stop at the first file that is too large. Here each one gets its own
  // message.
  for (const SparkBundleFile& file : bundle.files) {
    total += file.bytes;
    if (file.bytes <= kMostFile) continue;
    faults.push_back(
        fill_in("Can't be imported: '{}' is larger than {} MiB", file.path, kMostFile >> 20));
  }
  if (total > kMostTotal) {
    faults.push_back(
        fill_in("Can't be imported: all files together are larger than {} MiB", kMostTotal >> 20));
  }
  try {
    // When a size is already at fault, the review would only say so again.
    const bool is_small = faults.empty();
    spark_from({.manifest = bundle.manifest, .contents = contents}, "/");
    // Reads the archive back from the disk, so what gets tested is what others will get.
    if (is_small) review_bundle(archive);
  } catch (const Failure& failure) {
    faults.push_back(fill_in("Can't be imported: {}", failure.what()));
  }
  if (const auto worker = contents.find("source/worker.js");
      worker != contents.end() && !is_blank(worker->second)) {
    faults.push_back(
        "No bundle can bring a worker. Give the Spark's folder instead: who imports that can allow "
        "its worker. The folder also has all that you have entered there: leave out \"data\", "
        "\"spark.db\", \"storage.json\" and \"schedules.json\" before you give it away");
  }
  add_warnings(faults, record_in(contents));
  return faults;
}

ReviewedBundle review_bundle(const std::string& archive) {
  const std::string text = read_archive(archive);
  SparkBundle bundle =
      or_say("Invalid Spark bundle archive", [&] { return parse_record<SparkBundle>(text); });
  if (bundle.format_version != 1 || bundle.manifest.format_version != 1 ||
      bundle.manifest.kind != "spark") {
    throw Failure("Unsupported Spark bundle format");
  }
  check_manifest(bundle.manifest);
  if (bundle.files.size() > kMostFiles) throw Failure("Too many files in Spark bundle");
  std::vector<std::string> paths;
  for (const SparkBundleFile& file : bundle.files) paths.push_back(file.path);
  // The maps below are keyed by path, where a second file of one name would silently take the
  // place of the first.
  check_distinct(paths);

  // Copied only now, after check_manifest has changed the manifest. The digest is that of the text
  // as it was read.
  ReviewedBundle reviewed = {.manifest = bundle.manifest, .digest = to_hex(sha256(text))};
  std::map<std::string, std::string> left_out;
  JsonArray files, warnings, permissions;
  for (const SparkBundleFile& file : bundle.files) {
    std::string bytes = contents_of(file);
    // Files that don't get installed count as well. Exactly 8 MiB in all still passes.
    reviewed.total_bytes += bytes.size();
    if (reviewed.total_bytes > kMostTotal) {
      throw Failure("Spark bundle exceeds total byte limit");
    }
    if (is_installed(file.path, bundle.manifest.entry)) {
      reviewed.contents[file.path] = std::move(bytes);
    } else {
      warnings.push_back("Not installed: " + file.path);
      left_out[file.path] = std::move(bytes);
    }
    files.push_back({{"path", file.path}, {"bytes", file.bytes}, {"mode", file.mode}});
  }
  const std::string& entry = bundle.manifest.entry;
  const auto page = reviewed.contents.find(entry);
  check(page != reviewed.contents.end(), "Missing Spark bundle entry: '{}'", entry);
  if (!is_utf8(page->second)) throw Failure("Spark bundle entry is not UTF-8");
  check(!is_blank(page->second), "Empty Spark bundle entry: '{}'", entry);
  // is_installed never lets spark.json into the contents, so it can only be found here.
  const Json record = record_in(left_out);
  add_warnings(warnings, record);
  // Has to be set before the descriptions are made, so that they name the same hosts that
  // rights_of later opens.
  reviewed.hosts = hosts_in(record);
  for (const SparkPermission permission : bundle.manifest.permissions) {
    permissions.push_back({{"permission", to_word(permission)},
                           {"description", describe(permission, reviewed.hosts)}});
  }
  // Taken now, because the list is moved away below.
  const bool needs_approval = !permissions.empty();
  reviewed.review = {{"archivePath", archive},
                     {"archiveSha256", reviewed.digest},
                     {"manifest", to_json(reviewed.manifest)},
                     {"files", std::move(files)},
                     {"totalBytes", reviewed.total_bytes},
                     {"permissions", std::move(permissions)},
                     {"warnings", std::move(warnings)},
                     {"requiresPermissionApproval", needs_approval}};
  return reviewed;
}

}  // namespace brask
