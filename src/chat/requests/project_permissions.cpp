/*
 * Answers the application's commands on the permissions noted for a workspace, and gives sessions
 * the rules that bind them. Reading goes through `find()`, which copies the workspace's bucket;
 * changes run inside `permissions.change()`, where the bucket is altered and `note()` adds to its
 * audit in the same step. The rules carry a revision, by which a save based on an older reading is
 * refused. Wherever rules are read or saved `refuse_damaged()` comes first, so that an unreadable
 * file doesn't pass for one without rules.
 */
#include "chat/requests/project_permissions.h"

#include <algorithm>

#include "agent/permission/written_rules.h"
#include "base/crypto/random.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "workspaces/files/file_routing.h"

namespace brask {

template struct RecordCode<ProjectPermissionGrantRecord>;
template struct RecordCode<ProjectPermissionRuleRecord>;
template struct RecordCode<ProjectPermissionAuditRecord>;
template struct RecordCode<ProjectPermissionsFile>;

namespace {

// Wraps the bare list from the call in an object, since records are read from objects. A list with
// one malformed rule is thus refused as a whole.
struct Rules {
  std::vector<ProjectPermissionRuleRecord> rules;

  static void fields(auto& f, auto& it) { f("rules", it.rules, required); }
};

// All the commands here find their workspace this way, so they agree on which bucket they mean.
std::string project_of(const Call& call) {
  return call.deciding_text("workspaceId", "workspace_id", "projectId");
}

// Gives a copy, and an empty bucket for a project that isn't known. Unlike `projects[project]` it
// never adds one.
ProjectPermissionBucket find(const ProjectPermissions& permissions, const std::string& project) {
  const auto all = permissions.get();
  const auto found = all->projects.find(project);
  return found == all->projects.end() ? ProjectPermissionBucket() : found->second;
}

// Has to be called inside `change()`, on the bucket that is being changed, so that the entry is
// saved along with what it tells of.
void note(ProjectPermissionBucket& bucket, const std::string& project, std::string action,
          std::string resource, std::string outcome, std::optional<std::string> detail = {}) {
  bucket.audit.push_back({.audit_id = "aud-" + new_hex_id(),
                          .project_id = project,
                          .action = std::move(action),
                          .resource = std::move(resource),
                          .outcome = std::move(outcome),
                          .timestamp_ms = static_cast<std::uint64_t>(unix_milliseconds()),
                          .detail = std::move(detail)});
}

Json remove_grant(Call& call, ProjectPermissions& permissions) {
  const std::string project = project_of(call);
  const std::string action = call.deciding_text("action");
  const std::string resource = call.deciding_text("resource");
  const auto is_meant = [&](const ProjectPermissionGrantRecord& it) {
    return it.action == action && it.resource == resource;
  };
  // Asked before `change()`, where `projects[project]` would add an empty bucket for an unknown
  // project. Inside it's asked again, by the count of what was erased, as the grant may have gone
  // in between.
  if (std::ranges::none_of(find(permissions, project).grants, is_meant)) return false;
  return permissions.change([&](ProjectPermissionsFile& all) {
    ProjectPermissionBucket& bucket = all.projects[project];
    if (std::erase_if(bucket.grants, is_meant) == 0) return false;
    note(bucket, project, action, resource, "grant_removed");
    return true;
  });
}

Json clear_grants(Call& call, ProjectPermissions& permissions) {
  const std::string project = project_of(call);
  if (find(permissions, project).grants.empty()) return 0;
  return permissions.change([&](ProjectPermissionsFile& all) {
    ProjectPermissionBucket& bucket = all.projects[project];
    // Empties the list and counts what was in it in one step. When that is 0 the audit gets no
    // entry.
    const std::size_t count = std::exchange(bucket.grants, {}).size();
    if (count > 0) {
      note(bucket, project, "*", "*", "grants_cleared",
           "Cleared " + std::to_string(count) + " grants");
    }
    return count;
  });
}

Json list_audit(Call& call, const ProjectPermissions& permissions) {
  const std::string project = project_of(call);
  const std::uint64_t page = first_natural(call.params(), {"page"}).value_or(0);
  // At least 1, as the size is divided by below, and at most 100.
  const std::uint64_t size = std::clamp<std::uint64_t>(
      first_natural(call.params(), {"pageSize", "page_size"}).value_or(20), 1, 100);
  auto records = find(permissions, project).audit;
  // Newest first. The id decides between entries of the same millisecond, so their order is the
  // same for every page.
  std::ranges::stable_sort(records, std::ranges::greater(),
                           [](const auto& it) { return std::pair(it.timestamp_ms, it.audit_id); });
  const std::size_t total = records.size();
  // Pages count from 0. With 45 records of 20 a page, page 2 gives 40 to 45 and page 3 starts at
  // 45, which is empty. Comparing with `total / size` first keeps `page * size` from overflowing
  // for a huge page.
  const std::size_t start = page > total / size ? total : std::min<std::size_t>(page * size, total);
  const std::size_t end = std::min<std::size_t>(start + size, total);
  return {{"projectId", project},
          {"page", page},
          {"pageSize", size},
          {"total", total},
          {"records", to_json(std::vector(records.begin() + start, records.begin() + end))}};
}

// Takes " Deny" for `deny`; nothing when the word is no effect. The rule itself keeps its
// spelling.
std::optional<PermissionEffect> written_effect(const ProjectPermissionRuleRecord& rule) {
  return from_word<PermissionEffect>(to_lower(trim(rule.effect)));
}

// A damaged file is no reason to forget what it forbids: reading it throws then.
void refuse_damaged(const ProjectPermissions& permissions, const ProjectPermissionsFile& all) {
  // With any project in memory the file was evidently read, so it's read again just when there is
  // none.
  if (all.projects.empty()) read_json_file<ProjectPermissionsFile>(permissions.path());
}

std::string revision_of(const ProjectPermissionBucket& bucket) {
  return bucket.revision.empty() ? "0" : bucket.revision;
}

// "7" becomes "8"; what is no number counts as 0 and becomes "1". The highest number stays as it
// is, since wrapping round would lead back to "0", which stands for rules never saved.
std::string next_revision(std::string_view revision) {
  const std::uint64_t number = parse_number<std::uint64_t>(revision).value_or(0);
  return std::to_string(number == ~0ull ? number : number + 1);
}

Json rules_and_revision(const ProjectPermissionBucket& bucket) {
  return {{"rules", to_json(bucket.rules)}, {"revision", revision_of(bucket)}};
}

Json save_rules(Call& call, ProjectPermissions& permissions, const FileRouting& files) {
  const std::string project = project_of(call);
  // They would bind nobody. Those of a project that is known no more can still be changed.
  refuse_damaged(permissions, *permissions.get());
  if (!permissions.get()->projects.contains(project) && !files.find_workspace(project)) {
    throw Failure(fill_in("Workspace not found: '{}'", project));
  }
  const Json* given = call.params().find("rules");
  if (!given) throw Failure("Missing 'rules' parameter");
  const auto rules = or_say("Invalid 'rules' payload", [&] {
    return RecordCode<Rules>::read({{"rules", *given}}).rules;
  });
  const auto known = find(permissions, project).rules;
  for (const ProjectPermissionRuleRecord& rule : rules) {
    // The tool of an old one may be gone since, which is no reason to refuse the others.
    if (std::ranges::find(known, rule) != known.end()) continue;
    check_rule(rule.action, rule.resource);
    if (written_effect(rule)) continue;
    throw Failure(
        fill_in("A permission rule can't say `{}`, only `allow`, `ask` or `deny`", rule.effect));
  }
  // Without a revision the save goes through whatever is there. With one, of two windows that both
  // read "4" the first saves and makes it "5", and the second is refused instead of undoing that.
  const auto expected = call.optional_deciding_text("revision");
  return rules_and_revision(permissions.change([&](ProjectPermissionsFile& all) {
    // Checked again on what is about to be changed, and before `projects[project]`: that adds a
    // bucket, after which `projects` is no longer empty and the check would pass.
    refuse_damaged(permissions, all);
    ProjectPermissionBucket& bucket = all.projects[project];
    const std::string current = revision_of(bucket);
    if (expected && *expected != current) {
      throw Failure("Permission rules revision conflict: expected '" + *expected + "', current '" +
                    current + "'");
    }
    bucket.revision = next_revision(current);
    bucket.rules = rules;
    note(bucket, project, "rules", "project", "rules_saved",
         "Saved " + std::to_string(rules.size()) + " rules (rev " + bucket.revision + ")");
    // Returned as a copy, from which the caller learns the new revision that his next save has to
    // name.
    return bucket;
  }));
}

}  // namespace

constexpr Taking kSavesPermissions = saves("project permissions");

// One that allows something may be anybody's.
std::vector<PermissionRule> strict_rules(const ProjectPermissions& permissions,
                                         const std::string& workspace_id) {
  refuse_damaged(permissions, *permissions.get());
  std::vector<PermissionRule> strict;
  for (const ProjectPermissionRuleRecord& rule : find(permissions, workspace_id).rules) {
    const auto effect = written_effect(rule);
    // Only `ask` and `deny` get through. An `allow` from this file loosens nothing.
    if (effect && effect != PermissionEffect::allow) {
      strict.push_back({rule.action, rule.resource, *effect});
    }
  }
  return strict;
}

// The handlers keep references to `files` as well as to `permissions`, so both have to outlive the
// router.
void add_project_permission_commands(Router& router, ProjectPermissions& permissions,
                                     const FileRouting& files) {
  router.add("list_project_permission_grants",
             [&](Call& call) { return to_json(find(permissions, project_of(call)).grants); });
  router.add("remove_project_permission_grant", kSavesPermissions,
             [&](Call& call) { return remove_grant(call, permissions); });
  router.add("clear_project_permission_grants", kSavesPermissions,
             [&](Call& call) { return clear_grants(call, permissions); });
  router.add("list_project_permission_audit",
             [&](Call& call) { return list_audit(call, permissions); });
  router.add("get_project_permission_rules", [&](Call& call) {
    // Otherwise a damaged file would be shown as an empty list at revision "0".
    refuse_damaged(permissions, *permissions.get());
    return rules_and_revision(find(permissions, project_of(call)));
  });
  router.add("save_project_permission_rules", kSavesPermissions,
             [&](Call& call) { return save_rules(call, permissions, files); });
}

}  // namespace brask
