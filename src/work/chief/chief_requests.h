// What can be asked of the Chief beside what he keeps records of.
#pragma once

#include "work/chief/records/approvals.h"
#include "work/chief/records/awareness.h"

namespace brask {

struct CancelMissionRequest {
  std::optional<std::string> mission_id;
  bool clear_interrupted = false;
  std::optional<std::string> reason;

  // Takes the record as auto&, so that one list of names serves a const record as well as one that
  // is being filled.
  static void fields(auto& f, auto& it) {
    f("missionId", it.mission_id);
    f("clearInterrupted", it.clear_interrupted);
    f("reason", it.reason);
  }
};

struct DismissAlertRequest {
  std::optional<std::string> alert_id;
  bool dismiss_all = false;
  std::optional<ProactiveAlertKind> kind;
  // Missing and zero differ: dismiss() in alerts.cpp dismisses when there is no value, and snoozes
  // for at least 60 seconds when there is one.
  std::optional<std::int64_t> snooze_secs;

  static void fields(auto& f, auto& it) {
    f("alertId", it.alert_id);
    f("dismissAll", it.dismiss_all);
    f("kind", it.kind);
    f("snoozeSecs", it.snooze_secs);
  }
};

struct ChiefMemorySearchRequest {
  std::string query;
  bool include_superseded = false;
  // ChiefDesk::search() takes 12 when this is missing; a given 0 is passed on as 0.
  std::optional<std::uint32_t> limit;

  static void fields(auto& f, auto& it) {
    // The sole required member: the others have a default or may stay empty.
    f("query", it.query, required);
    f("includeSuperseded", it.include_superseded);
    f("limit", it.limit);
  }
};

struct ResolveApprovalsRequest {
  std::vector<std::string> approval_ids;
  // The braces give it a definite value in a record made by code, where `required` has no say.
  BatchDecision decision{};
  std::optional<std::string> note;

  static void fields(auto& f, auto& it) {
    f("approvalIds", it.approval_ids, required);
    f("decision", it.decision, required);
    f("note", it.note);
  }
};

struct ListTimelineRequest {
  bool include_superseded = false;
  std::optional<std::uint32_t> limit;

  static void fields(auto& f, auto& it) {
    f("includeSuperseded", it.include_superseded);
    f("limit", it.limit);
  }
};

struct ListApprovalsRequest {
  std::optional<ApprovalStatus> status;

  static void fields(auto& f, auto& it) { f("status", it.status); }
};

struct DraftRequest {
  std::string draft_id;

  static void fields(auto& f, auto& it) { f("draftId", it.draft_id, required); }
};

struct OverviewRequest {
  std::optional<std::string> mission_id;

  static void fields(auto& f, auto& it) { f("missionId", it.mission_id); }
};

}  // namespace brask
