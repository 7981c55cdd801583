// ToolEventData: a step in the life of one tool call.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// The same in every step of a call.
struct ToolEventIdentity {
  std::string tool_id;  // of the call
  std::string tool_name;
  std::optional<std::string> effective_tool_name;  // what runs, when that tool only passes on

  // Each step calls this with its own f, so these keys lie beside the step's own ones and not in a
  // nested object. subject_of in turn_projection.cpp relies on that: it reads tool_id and
  // event_type from the same object.
  static void fields(auto& f, auto& it) {
    f("tool_id", it.tool_id, required);
    f("tool_name", it.tool_name, required);
    f("effective_tool_name", it.effective_tool_name);
  }
};

struct ToolImageAttachment {
  std::string mime_type;
  // Base64 makes four characters of three bytes, so an image of 300,000 bytes takes 400,000
  // characters here. Copying such an event is costly.
  std::string data_base64;

  static void fields(auto& f, auto& it) {
    f("mime_type", it.mime_type, required);
    f("data_base64", it.data_base64, required);
  }
};

struct ToolErrorDetail {
  std::string code;
  std::string kind;

  static void fields(auto& f, auto& it) {
    f("code", it.code, required);
    f("kind", it.kind, required);
  }
};

// Where the time of a call went.
struct ToolTimes {
  // Nullopt says that no time is given, while 0 is a time. Test each of the four before adding
  // them up.
  std::optional<std::uint64_t> queue_wait_ms;
  std::optional<std::uint64_t> preflight_ms;
  std::optional<std::uint64_t> confirmation_wait_ms;
  std::optional<std::uint64_t> execution_ms;

  // Completed, Failed and Cancelled call this with their own f, so these keys too lie flat in the
  // step, next to duration_ms.
  static void fields(auto& f, auto& it) {
    f("queue_wait_ms", it.queue_wait_ms);
    f("preflight_ms", it.preflight_ms);
    f("confirmation_wait_ms", it.confirmation_wait_ms);
    f("execution_ms", it.execution_ms);
  }
};

namespace tool_events {

struct EarlyDetected {
  static constexpr std::string_view tag = "EarlyDetected";
  ToolEventIdentity tool;

  static void fields(auto& f, auto& it) { ToolEventIdentity::fields(f, it.tool); }
};

struct ParamsPartial {
  static constexpr std::string_view tag = "ParamsPartial";
  ToolEventIdentity tool;
  std::string params;  // a piece of the text, not yet JSON

  static void fields(auto& f, auto& it) {
    // Started and ConfirmationNeeded use the key params as well, but for a Json value. Here it is
    // a string that may break off anywhere, so a reader must look at event_type before it parses
    // params.
    f("params", it.params, required);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct GenUIStream {
  static constexpr std::string_view tag = "GenUIStream";
  ToolEventIdentity tool;
  std::string message_id;
  std::uint64_t seq = 0;
  std::string format;
  std::string text;
  bool reset = false;
  std::optional<std::string> app_id;
  std::optional<std::string> title;
  // template is a keyword in C++, so the member can't have the name of its key.
  std::optional<std::string> template_name;
  std::optional<std::string> library_id;
  std::optional<std::uint64_t> library_revision;

  static void fields(auto& f, auto& it) {
    f("message_id", it.message_id, required);
    f("seq", it.seq, required);
    f("format", it.format, required);
    f("text", it.text, required);
    f("reset", it.reset, required);
    f("app_id", it.app_id);
    f("title", it.title);
    f("template", it.template_name);
    f("library_id", it.library_id);
    f("library_revision", it.library_revision);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct Queued {
  static constexpr std::string_view tag = "Queued";
  ToolEventIdentity tool;
  std::uint64_t position = 0;

  static void fields(auto& f, auto& it) {
    f("position", it.position, required);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct Waiting {
  static constexpr std::string_view tag = "Waiting";
  ToolEventIdentity tool;
  // A plain vector can be empty but not absent, unlike image_attachments in Completed, which can
  // be either.
  std::vector<std::string> dependencies;

  static void fields(auto& f, auto& it) {
    f("dependencies", it.dependencies, required);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct Started {
  static constexpr std::string_view tag = "Started";
  ToolEventIdentity tool;
  Json params;
  std::optional<std::uint64_t> timeout_seconds;

  static void fields(auto& f, auto& it) {
    f("params", it.params, required);
    f("timeout_seconds", it.timeout_seconds);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct Progress {
  static constexpr std::string_view tag = "Progress";
  ToolEventIdentity tool;
  std::string message;
  float percentage = 0;

  static void fields(auto& f, auto& it) {
    f("message", it.message, required);
    f("percentage", it.percentage, required);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct Streaming {
  static constexpr std::string_view tag = "Streaming";
  ToolEventIdentity tool;
  std::uint64_t chunks_received = 0;

  static void fields(auto& f, auto& it) {
    f("chunks_received", it.chunks_received, required);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct StreamChunk {
  static constexpr std::string_view tag = "StreamChunk";
  ToolEventIdentity tool;
  // A Json value and not a string, unlike the pieces in ParamsPartial, so each chunk has to be a
  // whole value by itself.
  Json data;

  static void fields(auto& f, auto& it) {
    f("data", it.data, required);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct ConfirmationNeeded {
  static constexpr std::string_view tag = "ConfirmationNeeded";
  ToolEventIdentity tool;
  Json params;
  std::optional<std::uint64_t> timeout_at;

  static void fields(auto& f, auto& it) {
    f("params", it.params, required);
    f("timeout_at", it.timeout_at);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct Confirmed {
  static constexpr std::string_view tag = "Confirmed";
  ToolEventIdentity tool;

  static void fields(auto& f, auto& it) { ToolEventIdentity::fields(f, it.tool); }
};

struct Rejected {
  static constexpr std::string_view tag = "Rejected";
  ToolEventIdentity tool;

  static void fields(auto& f, auto& it) { ToolEventIdentity::fields(f, it.tool); }
};

struct Completed {
  static constexpr std::string_view tag = "Completed";
  ToolEventIdentity tool;
  Json result;
  std::optional<std::string> result_for_assistant;
  // There are two kinds of nothing: nullopt for no list, and an empty vector for a list without
  // images. Rule out both before reading the first image.
  std::optional<std::vector<ToolImageAttachment>> image_attachments;
  // A completed call has a duration in each case. Failed and Cancelled hold an optional one, so a
  // step without a measured time needs no made-up 0.
  std::uint64_t duration_ms = 0;
  ToolTimes times;

  static void fields(auto& f, auto& it) {
    f("result", it.result, required);
    f("result_for_assistant", it.result_for_assistant);
    f("image_attachments", it.image_attachments);
    f("duration_ms", it.duration_ms, required);
    ToolTimes::fields(f, it.times);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct Failed {
  static constexpr std::string_view tag = "Failed";
  ToolEventIdentity tool;
  std::string error;
  // Comes on top of the text in error: code that shows a failure can count on error, but must test
  // this.
  std::optional<ToolErrorDetail> error_detail;
  std::optional<std::uint64_t> duration_ms;
  ToolTimes times;

  static void fields(auto& f, auto& it) {
    f("error", it.error, required);
    f("error_detail", it.error_detail);
    f("duration_ms", it.duration_ms);
    ToolTimes::fields(f, it.times);
    ToolEventIdentity::fields(f, it.tool);
  }
};

struct Cancelled {
  static constexpr std::string_view tag = "Cancelled";
  ToolEventIdentity tool;
  std::string reason;
  std::optional<std::uint64_t> duration_ms;
  ToolTimes times;

  static void fields(auto& f, auto& it) {
    f("reason", it.reason, required);
    f("duration_ms", it.duration_ms);
    ToolTimes::fields(f, it.times);
    ToolEventIdentity::fields(f, it.tool);
  }
};

}  // namespace tool_events

// Holds one of the steps, and event_type is the key that tells which. A new step needs a tag
// unlike the others, a fields function and a member named tool, and it must be added to this list.
// Without tool the visitor below won't compile.
struct ToolEventData : Tagged<"event_type", tool_events::EarlyDetected, tool_events::ParamsPartial,
                              tool_events::GenUIStream, tool_events::Queued, tool_events::Waiting,
                              tool_events::Started, tool_events::Progress, tool_events::Streaming,
                              tool_events::StreamChunk, tool_events::ConfirmationNeeded,
                              tool_events::Confirmed, tool_events::Rejected, tool_events::Completed,
                              tool_events::Failed, tool_events::Cancelled> {
  using Tagged::Tagged;
  static constexpr bool object_only = true;

  // Gives the identity without asking which step is held. The reference points into this object,
  // so don't keep it beyond the object's life or past the assignment of another step.
  const ToolEventIdentity& tool() const {
    // The return type has to be spelled out: with a deduced one the lambda would return a copy,
    // and the method a reference to a dead temporary. The cast hands std::visit the variant base
    // and not the derived type.
    return std::visit([](const auto& step) -> const ToolEventIdentity& { return step.tool; },
                      static_cast<const variant&>(*this));
  }
};

}  // namespace brask
