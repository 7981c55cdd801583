#include "desktop/updates/installation.h"

#include <vector>

#include "base/files/readable_json.h"
#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "desktop/updates/release_version.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

constexpr MemberNames kReleaseTag = {"releaseTag", "release_tag"};

fs::path application_of(const fs::path& program) {
  const fs::path folder = program.parent_path();
  const fs::path above = folder.parent_path();
  const bool is_packed = equal_ignoring_case(folder.filename().native(), "bin") &&
                         equal_ignoring_case(above.filename().native(), "resources");
  return is_packed ? above.parent_path() : folder;
}

// The first of the files that holds JSON; null when none does.
Json first_record(const std::vector<fs::path>& files) {
  for (const fs::path& file : files) {
    if (Json record = readable_json(file); !record.is_null()) return record;
  }
  return {};
}

void fill(std::optional<std::string>& value, const Json& record, MemberNames names) {
  if (!value) value = first_text(record, names);
}

}  // namespace

Installation find_installation(const fs::path& program, const std::string& version) {
  const fs::path directory = application_of(program);
  Installation found{.directory = directory};

  const Json runtime = first_record(
      {directory / "active-runtime.json", directory.parent_path() / "active-runtime.json"});
  fill(found.release_tag, runtime, kReleaseTag);
  fill(found.mode, runtime, {"installMode", "install_mode"});

  const Json product = first_record({directory / "brask-product-guard.json"});
  fill(found.release_tag, product, kReleaseTag);
  fill(found.source_revision, product, {"sourceRevision", "source_revision", "gitHead"});
  fill(found.frontend_revision, product, {"frontendRevision", "frontend_revision"});

  const Json frontend =
      first_record({directory / "resources/web-ui/dist/version.json",
                    directory / "frontend/dist/version.json", directory / "version.json"});
  fill(found.release_tag, frontend, kReleaseTag);
  fill(found.source_revision, frontend, {"gitCommit", "git_commit", "gitHead"});

  const auto own = parse_release_tag(version);
  if (!found.release_tag && own && !own->pre_release.empty()) {
    found.release_tag =
        "v" + version.substr(std::min(version.find_first_not_of("vV"), version.size()));
  }
  return found;
}

}  // namespace brask
