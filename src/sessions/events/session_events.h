// What happens to a session as a whole.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "sessions/events/event_ids.h"
#include "sessions/events/workspace_binding.h"

namespace brask::events {

// fields hands its own f to the binding, so the binding's members are listed on the same level as
// session_id and not under a key named workspace. A new member of the binding must not take a key
// that is used here, such as agent_type.
struct SessionCreated {
  static constexpr std::string_view tag = "SessionCreated";
  std::string session_id;
  std::string session_name;
  std::string agent_type;
  SessionWorkspaceBinding workspace;

  // The type of it is deduced, so one list can serve a const event that is read and a mutable one
  // that is filled.
  static void fields(auto& f, auto& it) {
    list_session(f, it);
    f("session_name", it.session_name, required);
    f("agent_type", it.agent_type, required);
    // The binding gives this mark to each of its six members, which have none of their own.
    SessionWorkspaceBinding::fields(f, it.workspace, required_in_array);
  }
};

struct SessionStateChanged {
  static constexpr std::string_view tag = "SessionStateChanged";
  std::string session_id;
  std::string new_state;  // "Processing" or "Idle"

  static void fields(auto& f, auto& it) {
    list_session(f, it);
    f("new_state", it.new_state, required);
  }
};

// The history ends elsewhere now.
struct SessionHistoryChanged {
  static constexpr std::string_view tag = "SessionHistoryChanged";
  std::string session_id;
  // Nullopt says that no turn is named, so test it before using the id. Its key is listed without
  // the required mark.
  std::optional<std::string> settled_turn_id;  // the last turn

  static void fields(auto& f, auto& it) {
    list_session(f, it);
    f("settled_turn_id", it.settled_turn_id);
  }
};

struct SessionDeleted {
  static constexpr std::string_view tag = "SessionDeleted";
  std::string session_id;

  static void fields(auto& f, auto& it) { list_session(f, it); }
};

struct SessionTitleGenerated {
  static constexpr std::string_view tag = "SessionTitleGenerated";
  std::string session_id;
  std::string title;
  std::string method;  // "ai", or "fallback" without a model

  static void fields(auto& f, auto& it) {
    list_session(f, it);
    f("title", it.title, required);
    f("method", it.method, required);
  }
};

struct PromptSuggestionGenerated {
  static constexpr std::string_view tag = "PromptSuggestionGenerated";
  std::string session_id;
  std::string source_turn_id;  // the turn after which it was made; the event belongs to none
  std::string suggestion;

  static void fields(auto& f, auto& it) {
    list_session(f, it);
    // The key differs from the member: code that holds the struct uses source_turn_id, while code
    // that reads the listed keys must ask for turn_id.
    f("turn_id", it.source_turn_id, required);
    f("suggestion", it.suggestion, required);
  }
};

struct ImageAnalysisStarted {
  static constexpr std::string_view tag = "ImageAnalysisStarted";
  std::string session_id;
  std::uint64_t image_count = 0;
  std::string user_input;
  Json image_metadata;

  static void fields(auto& f, auto& it) {
    list_session(f, it);
    f("image_count", it.image_count, required);
    f("user_input", it.user_input, required);
    f("image_metadata", it.image_metadata, required_in_array);
  }
};

struct ImageAnalysisCompleted {
  static constexpr std::string_view tag = "ImageAnalysisCompleted";
  std::string session_id;
  // Without the initialisers a bool or an integer could hold an indeterminate value; a
  // default-made event lists false and 0 instead.
  bool success = false;
  std::uint64_t duration_ms = 0;

  static void fields(auto& f, auto& it) {
    list_session(f, it);
    f("success", it.success, required);
    f("duration_ms", it.duration_ms, required);
  }
};

struct ThreadGoalUpdated {
  static constexpr std::string_view tag = "ThreadGoalUpdated";
  std::string session_id;
  Json goal;  // null when it was cleared

  static void fields(auto& f, auto& it) {
    list_session(f, it);
    // A cleared goal is still an event with its session_id. Only this value is null, and it is
    // listed without a mark.
    f("goal", it.goal);
  }
};

// An error outside any turn.
struct SystemError {
  static constexpr std::string_view tag = "SystemError";
  std::optional<std::string> session_id;
  std::string error;
  bool recoverable = false;

  static void fields(auto& f, auto& it) {
    // The id may be absent, so it is listed by hand with its own mark. The other events of this
    // header hold a plain string and go through list_session.
    f("session_id", it.session_id, required_in_array);
    f("error", it.error, required);
    f("recoverable", it.recoverable, required);
  }
};

// The model that the user chose can't be had.
struct SessionModelFallbackApplied {
  static constexpr std::string_view tag = "SessionModelFallbackApplied";
  // A second name kept beside tag. fields passes neither of them to f, so both are for code that
  // works with the type itself.
  static constexpr std::string_view old_tag = "SessionModelAutoMigrated";
  std::string session_id;
  std::string previous_model_id;
  std::string new_model_id;
  std::string reason;  // a sentence for the user

  static void fields(auto& f, auto& it) {
    list_session(f, it);
    f("previous_model_id", it.previous_model_id, required);
    f("new_model_id", it.new_model_id, required);
    f("reason", it.reason, required);
  }
};

// The session's model doesn't know the preset.
struct SessionReasoningPresetAutoCleared {
  static constexpr std::string_view tag = "SessionReasoningPresetAutoCleared";
  std::string session_id;
  std::string previous_preset_id;
  std::string reason;  // a sentence for the user

  static void fields(auto& f, auto& it) {
    list_session(f, it);
    f("previous_preset_id", it.previous_preset_id, required);
    f("reason", it.reason, required);
  }
};

}  // namespace brask::events
