#include "desktop/updates/staged_update.h"

#include <algorithm>
#include <system_error>

#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/files/file_digest.h"
#include "base/files/is_within.h"
#include "base/files/readable_json.h"
#include "base/files/unfinished_path.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "desktop/updates/release_version.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

constexpr auto kRecord = "staged-update.json";

bool is_digest(std::string_view text) {
  return text.size() == 64 && text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

std::string text_in(const Json& record, std::string_view name, const char* missing) {
  const auto text = record[name].text();
  if (!text || is_blank(*text)) throw Failure(missing);
  return std::string(*text);
}

}  // namespace

std::optional<std::string> find_checksum(std::string_view checksums, std::string_view file) {
  std::optional<std::string> found;
  while (checksums.starts_with("\uFEFF")) checksums.remove_prefix(3);
  for (std::string_view line : split_lines(checksums)) {
    line = trim(line);
    const std::size_t end = line.find_first_of(" \t");
    if (end == line.npos) continue;
    std::string_view name = trim_start(line.substr(end));
    if (name.starts_with('*')) name.remove_prefix(1);
    if (!equal_ignoring_case(name, file)) continue;
    const std::string digest = to_lower(line.substr(0, end));
    if (!is_digest(digest) || (found && *found != digest)) return std::nullopt;
    found = digest;
  }
  return found;
}

std::string package_file_name(const std::string& name) {
  const std::string trimmed(trim(name));
  if (trimmed.empty() || trimmed == "." || trimmed == ".." ||
      trimmed.find_first_of("/\\:") != trimmed.npos || has_control_character(trimmed)) {
    throw Failure("Unsafe update asset filename: '" + name + "'");
  }
  return trimmed;
}

Json classify_package(std::string_view name) {
  struct Kind {
    std::string_view end, word, kind, mode;
  };
  constexpr Kind kKinds[] = {{"-portable.exe", "", "portable-exe", "reveal-package"},
                             {".msi", "", "nsis-installer", "launch-installer"},
                             {".exe", "setup", "nsis-installer", "launch-installer"},
                             {".exe", "installer", "nsis-installer", "launch-installer"},
                             {".exe", "", "portable-exe", "reveal-package"},
                             {".dmg", "", "dmg", "open-package"},
                             {".appimage", "", "appimage", "reveal-package"},
                             {".zip", "", "archive", "open-package"},
                             {".tar.gz", "", "archive", "open-package"},
                             {".tgz", "", "archive", "open-package"},
                             {"", "", "unknown", "reveal-package"}};
  const std::string lower = to_lower(trim(name));
  const auto* const found = std::ranges::find_if(kKinds, [&](const Kind& kind) {
    return lower.ends_with(kind.end) && lower.find(kind.word) != lower.npos;
  });
  return {{"artifactKind", found->kind}, {"applyMode", found->mode}};
}

fs::path staged_directory(const fs::path& updates) { return updates / "staged"; }

Json load_staged(const fs::path& updates, const std::string& installed) {
  const fs::path directory = staged_directory(updates);
  Json record = readable_json(directory / kRecord);
  const fs::path package = record["assetPath"].text().value_or("");
  std::error_code error;
  const auto size = record["binaryBytes"].natural();
  if (!size || *size == 0 || !lies_in(package, directory) ||
      fs::file_size(package, error) != *size) {
    return {};
  }
  const std::string_view tag = trim(record["releaseTag"].text().value_or(""));
  if (!tag.empty() && !is_newer_release_tag(installed, tag)) {
    fs::remove_all(directory, error);
    return {};
  }
  return record;
}

void stage(const fs::path& updates, const fs::path& package, const Json& record) {
  const UnfinishedPath fresh(updates / ("staged.tmp-" + new_hex_id()));
  const UnfinishedPath old(updates / ("staged.tmp-" + new_hex_id()));
  or_os_error("Failed to create temporary update stage dir",
              [&] { fs::create_directory(fresh.path()); });
  or_os_error("Failed to stage downloaded update",
              [&] { fs::rename(package, fresh.path() / *record["assetName"].text()); });
  atomic_write_json(fresh.path() / kRecord, record);
  const fs::path place = staged_directory(updates);
  if (fs::exists(place)) {
    or_os_error("Failed to replace previous staged update directory",
                [&] { fs::rename(place, old.path()); });
  }
  std::error_code error;
  fs::rename(fresh.path(), place, error);
  if (!error) return;
  std::error_code ignored;
  fs::rename(old.path(), place, ignored);
  throw Failure("Failed to finalize staged update directory: " + os_error(error));
}

Json verify_staged(const fs::path& updates, const Json& record) {
  if (record["checksumVerified"] != Json(true)) {
    throw Failure("No publisher checksum for this update; use the release page");
  }
  const std::string package =
      text_in(record, "assetPath", "Staged update manifest is missing assetPath");
  const std::string name = package_file_name(text_in(record, "assetName", "Missing asset name"));
  const fs::path directory = staged_directory(updates);
  if (fs::path(package) != directory / name) {
    throw Failure("Staged filename does not match verified package");
  }
  std::error_code error;
  if (!fs::is_regular_file(package, error)) {
    throw Failure("Staged update file no longer exists: " + package);
  }
  if (!lies_in(package, directory)) {
    throw Failure("Staged update file path escapes the update staging directory");
  }
  const std::string expected(record["binarySha256"].text().value_or(""));
  if (expected.size() != 64) {
    throw Failure("Staged update manifest is missing valid binarySha256");
  }
  const std::string digest =
      or_os_error("Failed reading " + package, [&] { return file_digest(fs::path(package)); });
  if (!equal_ignoring_case(digest, expected)) {
    throw Failure(fill_in("Staged update integrity check failed (expected SHA-256 {}, got {})",
                          expected, digest));
  }
  const std::uint64_t size = fs::file_size(package, error);
  if (const auto noted = record["binaryBytes"].natural(); noted && *noted != size) {
    throw Failure(fill_in("Staged update size mismatch (expected {} bytes, got {})", *noted, size));
  }
  Json confirmed = record;
  confirmed.set("stageDir", directory.string());
  const Json kind = classify_package(name);
  for (const auto& [member, value] : *kind.object()) confirmed.set(member, value);
  return confirmed;
}

}  // namespace brask
