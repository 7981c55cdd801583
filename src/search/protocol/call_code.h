// Reading and writing envelopes that have a call among their members: "method" and
// "params" stand beside those that the envelope lists. For .cpp files only.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "base/json/record_code.h"
#include "search/protocol/call.h"

namespace brask::search::protocol {

// The member of that name, from an object that `in` has just entered.
template <class T>
T read_only(TextInput in, std::string_view name) {
  std::optional<T> value;
  while (const auto next = in.next_member()) {
    if (*next != name) {
      in.skip();
    } else if (value) {
      fail_duplicate(in, name);
    } else {
      value = JsonForm<T>::read(in);
    }
  }
  if (!value) fail_missing(in, name);
  return *std::move(value);
}

template <class... Calls>
std::variant<Calls...> read_call(const TextInput& members, std::variant<Calls...>*) {
  TextInput in = members;
  const Json method = read_only<Json>(in, "method");
  if (!method.text()) fail_type(in, ValueInput(method).next(), "variant identifier");

  std::variant<Calls...> call;
  const auto take = [&]<class One>(std::type_identity<One>) {
    if (*method.text() != One::method) return false;
    One& one = call.template emplace<One>();
    if constexpr (requires { one.params; }) {
      one.params = read_only<decltype(one.params)>(in, "params");
    }
    return true;
  };
  if (!(take(std::type_identity<Calls>()) || ...)) {
    fail_unknown(in, "variant", *method.text(), {Calls::method...});
  }
  return call;
}

// Throws JsonError. The members may come in any order, so the call is read when all are
// known: what is wrong with it is said to be at the closing brace.
template <class Envelope, class Call>
Envelope read_envelope(std::string_view text, Call Envelope::*call) {
  TextInput in(text);
  if (const auto found = in.next(); found.kind != Json::Kind::object) {
    fail_type(in, found, "struct " + std::string(type_name<Envelope>()));
  }
  const TextInput members = in;
  Envelope envelope;
  record::read_members(in, envelope);
  try {
    envelope.*call = read_call(members, static_cast<Call*>(nullptr));
  } catch (const JsonError& error) {
    const JsonError behind = in.error("");
    throw JsonError(error.fault, behind.line, behind.column - 1);
  }
  in.end();
  return envelope;
}

template <class Envelope, class Call>
std::string write_envelope(const Envelope& envelope, Call Envelope::*call) {
  std::string text;
  TextOutput out(text);
  out.begin(Json::Kind::object);
  record::MemberWriter member{out};
  Envelope::fields(member, envelope);
  member("method", std::string(method_of(envelope.*call)));
  std::visit(
      [&](const auto& one) {
        if constexpr (requires { one.params; }) member("params", one.params);
      },
      envelope.*call);
  out.end();
  return text;
}

}  // namespace brask::search::protocol
