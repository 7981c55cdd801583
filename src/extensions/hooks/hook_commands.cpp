/*
 * Answers the calls on hooks by turning their parameters into work for find_hooks and HookImports.
 * The hook files are searched anew for each call that needs them, so an answer shows them as they
 * stand now. Showing the catalogue, the import snapshot and planning only read; the other three
 * commands may write, and emit an event once they have. A client plans first and hands the plan's
 * fingerprint back to apply, or hands the last revision it saw to mutate.
 */
#include <memory>

#include "base/files/atomic_write_json.h"
#include "base/files/canonical_text.h"
#include "base/files/json_file.h"
#include "base/files/link_target.h"
#include "base/files/own_place.h"
#include "base/json/required_text.h"
#include "extensions/commands.h"
#include "extensions/hooks/hook_imports.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"

namespace brask {

namespace {

// The parameters may stand in a member of their own.
const Json& wrapped(const Call& call, const char* name, const char* older_name) {
  // A member that is null counts as absent, and then the fields are looked for directly in the
  // parameters.
  const Json& inner = call.value(name, older_name);
  return inner.is_null() ? call.params() : inner;
}

// The name serves the error message only; what is read is "source" in either case. Malformed keys
// come out as Failure, not as JsonError.
ExternalHookSourceKey source_key(const Json& params, const char* name) {
  const Json* source = params.find("source");
  if (!source) throw Failure("Missing '" + std::string(name) + "' parameter");
  try {
    return from_json<ExternalHookSourceKey>(*source);
  } catch (const JsonError& error) {
    throw Failure(std::string("Invalid 'source' parameter: ") + error.what());
  }
}

void tell_change(const Call& call, const std::string& action, Json about) {
  about.set("action", action);
  call.events().emit("extensions://hooks-changed", std::move(about));
}

Json write_definitions(const Call& call, const UserPlaces& places, const ProjectRoots& projects) {
  const std::string scope = call.optional_filled_text("scope").value_or("user");
  const Json* hooks = call.params().find("hooks");
  if (!hooks) throw Failure("Missing 'hooks' parameter");
  if (!hooks->object()) throw Failure("'hooks' parameter must be a JSON object");
  const auto project = projects.of(call);
  // Has to come before the path is built, which dereferences the project.
  if (scope == "project" && !project) {
    throw Failure("Project hook definitions require an open workspace");
  }
  // A link at the user's path is resolved first, so that the file behind it is written and the
  // link stays. In a project a link could lead the write out of it.
  const std::filesystem::path path = scope == "project" ? own_place(*project, kProjectHooks)
                                                        : link_target(user_hooks_file(places));
  // Stays empty when there is no file yet or when the old one was malformed and has been set
  // aside.
  JsonObject document;
  try {
    document = read_json_file<JsonObject>(path).value_or(JsonObject());
  } catch (const MalformedJsonFile& fault) {
    // Somebody has written it by hand, and wants to mend it.
    set_aside(path, fault.what());
  }
  // Replaces this one member as a whole, and leaves the others in the document as they were read.
  document.set("hooks", *hooks);
  atomic_write_json(path, std::move(document));
  tell_change(call, "update_definitions", {{"scope", scope}, {"path", canonical_text(path)}});
  return find_hooks(places, project).catalog();
}

}  // namespace

constexpr Taking kSavesHooks = saves("hooks");

void add_hook_commands(Router& router, const UserPlaces& places, const ProjectRoots& projects) {
  // Held jointly by the handlers that capture it, so it lives on after this function has returned.
  // The places and projects are held by reference and must outlive the router.
  const auto imports = std::make_shared<HookImports>(places);
  const auto find = [&places, &projects](const Call& call) {
    return find_hooks(places, projects.of(call));
  };
  router.add("get_external_hook_catalog", [find](Call& call) { return find(call).catalog(); });
  router.add("update_external_hook_definitions", kSavesHooks,
             [&](Call& call) { return write_definitions(call, places, projects); });
  router.add("get_external_hook_import_snapshot",
             [=](Call& call) { return imports->snapshot(find(call)); });
  router.add("plan_external_hook_import_command", [=](Call& call) {
    const ExternalHookSourceKey key = source_key(call.params(), "source");
    return imports->plan(find(call), key);
  });
  router.add("apply_external_hook_import_command", kSavesHooks, [=](Call& call) {
    const Json& request = wrapped(call, "importRequest", "import_request");
    const ExternalHookSourceKey key = source_key(request, "importRequest.source");
    const auto [kind, about, revision] = imports->apply(
        find(call), key, required_text(request, {"planFingerprint", "plan_fingerprint"}));
    // A stale or unchanged outcome has written nothing, so there is no change to tell.
    if (kind == "applied") {
      tell_change(call, "apply_import", {{"source", request["source"]}, {"revision", revision}});
    }
    return Json{
        {"schemaVersion", 1},
        {"outcome", {{"kind", kind}, {kind == "stale" ? "refreshedPlan" : "snapshot", about}}}};
  });
  router.add("mutate_external_hook_import_command", kSavesHooks, [=](Call& call) {
    const Json& mutation = wrapped(call, "mutation", "mutation");
    const std::string expected = required_text(mutation, {"expectedRevision", "expected_revision"});
    const Json& action = mutation["action"];
    // Both checks must precede mutate, which dereferences the text of the kind unchecked.
    if (!action.object()) throw Failure("Missing 'action' object parameter");
    if (!action["kind"].text()) throw Failure("Missing 'action.kind' parameter");
    const std::string revision = imports->mutate(expected, action);
    tell_change(call, std::string(*action["kind"].text()), {{"revision", revision}});
    return imports->snapshot(find(call));
  });
}

}  // namespace brask
