// Families of models by how they are told to think, which differs by vendor, model and the
// format that is spoken.
#pragma once

#include <optional>
#include <string_view>

#include "models/provider_kind.h"

namespace brask {

struct ReasoningFamily {
  enum class Kind {
    deepseek,
    glm52,
    glm53,
    dashscope,
    siliconflow,
    claude,
    gemini3,
    gemini25,
    codex,   // the service behind a ChatGPT subscription
    native,  // a vendor that has a format of its own, but is spoken with in another's
    other
  };
  using enum Kind;

  Kind kind = other;
  // deepseek, gemini25: a flash model; gemini3: it can think minimally; dashscope, siliconflow:
  // it takes efforts.
  bool special = false;
  bool always_thinks = false;  // dashscope
  int level = 0;               // claude, 0 to 4: how much it decides by itself
};

// `provider` is the name in the public catalogue, as far as there is one.
ReasoningFamily reasoning_family(ProviderKind format, std::string_view provider,
                                 std::string_view url, std::string_view model);

// What can be said to models of a family.
struct ReasoningCapabilities {
  bool effort = false;
  bool toggle = false;
  bool budget_tokens = false;
  bool null_effort_is_none = false;  // a catalogue writes null for the effort "none"
};
ReasoningCapabilities reasoning_capabilities(const ReasoningFamily& family, ProviderKind format);

// Whether the family has words of its own for efforts, and the word it has for this one. Nothing
// when it has none.
bool translates_efforts(const ReasoningFamily& family);
std::optional<std::string_view> translated_effort(const ReasoningFamily& family,
                                                  std::string_view model, std::string_view effort);
// "LOW", "HIGH" and the like.
std::optional<std::string_view> gemini_thinking_level(std::string_view model,
                                                      std::string_view effort);

// These take ids in lower case.
bool is_deepseek_v4(std::string_view model);
bool is_newest_deepseek_flash(std::string_view model);
bool is_glm52(std::string_view model);
bool is_glm53(std::string_view model);
int claude_level(std::string_view model);
// Whether the Codex service takes efforts for it.
bool has_codex_efforts(std::string_view model);

}  // namespace brask
