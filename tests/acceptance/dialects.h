// Dialects: the same replies of a model, as each kind of service writes them.
//
//   for (const Dialect& dialect : kDialects) {
//     server.reply(dialect.say({.thought = "Hm", .text = {"Hel", "lo"}}));
//   }
#pragma once

#include <array>

#include "model_server.h"

namespace brask {

struct ModelSays {
  std::string thought = {};
  std::vector<std::string> text = {};
  std::vector<ScriptedCall> calls = {};
  bool breaks_off = false;          // the connection, behind the text
  std::uint64_t input_tokens = 10;  // and 5 for the reply
};

struct Dialect {
  const char* provider;  // in the settings of a model
  const char* base;      // of its address
  ScriptedReply (*say)(const ModelSays& reply);
  const char* too_long;  // what the service answers when a conversation is

  // The settings of a model that speaks it. It has the provider's name as its id.
  Json model(const ModelServer& server) const;
};

extern const std::array<Dialect, 4> kDialects;

}  // namespace brask
