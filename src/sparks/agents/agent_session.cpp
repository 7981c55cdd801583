/*
 * Opens the session in which an agent works for a Spark, either by looking up the one that the
 * parameters name or by making a new one. A session is a directory whose workspace.json records
 * the workspace and the key it was opened with, and a lookup reads that record back and refuses a
 * caller who does not fit it. A new session settles its workspace first and writes the record
 * last, so a workspace that is refused leaves no record behind.
 */
#include "sparks/agents/agent_session.h"

#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/files/confined.h"
#include "base/files/json_file.h"
#include "base/json/first_member.h"
#include "base/or_say.h"
#include "base/text/is_uuid.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kPrefix = "spark-";

// The id becomes a path component in find(), so its form is checked before any path is built from
// it.
bool is_session_id(std::string_view id) {
  return id.starts_with(kPrefix) && is_uuid(id.substr(kPrefix.size()));
}

SparkAgentSession find(const std::vector<fs::path>& sessions, const std::string& id,
                       std::optional<std::string_view> key, std::string_view workspace) {
  if (!is_session_id(id)) throw Failure("Unknown Spark session");
  fs::path directory;
  // The first root that has the directory wins. If none has it, `directory` is left at the last
  // candidate, and the absence of a record there is what gets reported.
  for (const fs::path& place : sessions) {
    directory = place / id;
    if (fs::exists(directory)) break;
  }
  std::optional<Json> binding;
  try {
    binding = read_json_file(directory / "workspace.json");
  } catch (const MalformedJsonFile&) {
    throw Failure("Invalid Spark session binding");
  }
  if (!binding) throw Failure("Unknown session for this Spark");
  const auto bound = (*binding)["workspace"].text();
  if (!bound) throw Failure("Invalid Spark workspace");
  // With a key, the key alone decides and the workspace is not looked at. Without one, an empty
  // workspace accepts whatever is bound. Otherwise both paths get a trailing separator by `/ ""`,
  // so "/w" and "/w/" are equal.
  const bool fits = key ? (*binding)["key"].text() == key
                        : workspace.empty() || fs::path(workspace) / "" == fs::path(*bound) / "";
  if (!fits) throw Failure("Spark workspace mismatch");
  return {id, std::string(*bound), directory, false};
}

// A directory of the Spark's own, made when it is missing.
fs::path own_workspace(const fs::path& spark, std::string_view name) {
  fs::path relative;
  for (const fs::path& part : fs::path(name)) {
    // "notes/" and "notes/./" are "notes".
    if (part.empty() || (part == "." && !relative.empty())) continue;
    // A "." is refused only in front: "./a" throws, while "a/./b" becomes "a/b". A ".." throws
    // wherever it stands.
    if (part.is_absolute() || part == "." || part == "..") {
      throw Failure("appDataWorkspace must be a clean relative path");
    }
    relative /= part;
  }
  or_say("Cannot open app-owned workspace", [&] {
    // So that the Spark's own directory is no link either.
    confined::Directory::open(spark.parent_path()).mkdir_all(spark.filename() / relative);
  });
  return spark / relative;
}

}  // namespace

SparkAgentSession open_agent_session(const SparkStore& store, const std::vector<fs::path>& sessions,
                                     const std::string& spark, const Json& params,
                                     bool asked_for_itself) {
  const fs::path home = store.existing_directory(spark);
  const auto key = deciding_text(params, {"appDataWorkspace", "app_data_workspace"});
  const std::string_view workspace =
      trim(deciding_text(params, {"workspacePath", "workspace_path"}).value_or(""));
  if (const auto id = deciding_text(params, {"sessionId", "session_id"})) {
    return find(sessions, std::string(*id), key, workspace);
  }
  if (asked_for_itself && !key) throw Failure("Missing appDataWorkspace");
  SparkAgentSession session = {.id = std::string(kPrefix) + new_uuid(), .created = true};
  // "default" is used only if neither a key nor a workspace was given. A key of blanks trims to
  // nothing and leaves the choice to the explicit workspace.
  const std::string_view own = trim(key.value_or(workspace.empty() ? "default" : ""));
  if (!own.empty()) {
    session.workspace = own_workspace(home, own);
  } else if (workspace.empty()) {
    throw Failure("workspacePath is required for Spark agent runs");
  } else {
    session.workspace = workspace;
    if (!session.workspace.is_absolute() || !fs::is_directory(session.workspace)) {
      throw Failure("Explicit Spark workspace must be an existing local directory");
    }
  }
  // `sessions` must have an element, as front() of an empty vector is undefined.
  session.directory = sessions.front() / session.id;
  // The key is stored as given, not as the directory made of it, so a session opened with "notes"
  // does not fit a later "notes/".
  atomic_write_json(session.directory / "workspace.json",
                    {{"workspace", to_utf8(session.workspace.string())}, {"key", key}});
  return session;
}

}  // namespace brask
