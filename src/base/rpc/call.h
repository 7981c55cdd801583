// Call: what a command handler gets to see of one call.
#pragma once

#include <concepts>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/json/first_member.h"
#include "base/json/record.h"
#include "base/rpc/event_bus.h"

namespace brask {

// Callers may wrap all parameters in one member "request".
inline const Json& request_in(const Json& params) {
  const Json* request = params.find("request");
  return request && request->object() ? *request : params;
}

// The readers take a parameter's name and, after it, further names that are
// accepted as well: call.text("sessionId", "session_id"). What is missing fails with
// "Missing 'sessionId' parameter".
//
// When several names are there, families of commands differ in which one counts:
//
//   value, text, filled_text, flag   the first that isn't null; of another type it is missing
//   deciding_text                    the first that is a text; when that is blank, it is missing
//   first_text (first_member.h)      the first text that isn't blank
class Call {
 public:
  Call(Json params, EventBus events) : raw_(std::move(params)), events_(std::move(events)) {}

  const Json& params() const { return request_in(raw_); }
  // Exactly as they came.
  const Json& raw_params() const { return raw_; }

  // The first of the names that is there and not null, or null.
  const Json& value(std::convertible_to<std::string_view> auto... names) const {
    return first({names...});
  }

  std::string text(std::string_view name,
                   std::convertible_to<std::string_view> auto... others) const {
    return std::string(present(first({name, others...}).text(), name));
  }
  std::optional<std::string> optional_text(
      std::convertible_to<std::string_view> auto... names) const {
    const auto text = first({names...}).text();
    return text ? std::optional(std::string(*text)) : std::nullopt;
  }
  // Without white space around it; one that is blank counts as missing.
  std::string filled_text(std::string_view name,
                          std::convertible_to<std::string_view> auto... others) const {
    return present(trimmed_text(first({name, others...})), name);
  }
  std::optional<std::string> optional_filled_text(
      std::convertible_to<std::string_view> auto... names) const {
    return trimmed_text(first({names...}));
  }
  std::string deciding_text(std::string_view name,
                            std::convertible_to<std::string_view> auto... others) const {
    return present(optional_deciding_text(name, others...), name);
  }
  std::optional<std::string> optional_deciding_text(
      std::convertible_to<std::string_view> auto... names) const {
    return filled_deciding_text(params(), {names...});
  }
  bool flag(std::string_view name, std::convertible_to<std::string_view> auto... others) const {
    return present(first({name, others...}).boolean(), name);
  }

  // All parameters as one record. Throws Failure with what is wrong about them.
  template <class Record>
  Record read(std::string_view complaint = "Invalid request parameters") const {
    try {
      return from_json<Record>(params());
    } catch (const JsonError& error) {
      throw Failure(std::string(complaint) + ": " + error.what());
    }
  }
  // The same for a command that needs no parameters: Record() when there are none.
  template <class Record>
  Record read_or_default(std::string_view complaint = "Invalid request parameters") const {
    return params().is_null() ? Record() : read<Record>(complaint);
  }
  // For parameters that only say what one would like to see: Record() when they make no sense.
  template <class Record>
  Record read_leniently() const {
    try {
      return from_json<Record>(params());
    } catch (const Failure&) {
      return {};
    }
  }

  const EventBus& events() const { return events_; }

 private:
  const Json& first(std::initializer_list<std::string_view> names) const;

  template <class T>
  static T present(std::optional<T> value, std::string_view name) {
    if (!value) throw Failure("Missing '" + std::string(name) + "' parameter");
    return *value;
  }

  Json raw_;
  EventBus events_;
};

}  // namespace brask
