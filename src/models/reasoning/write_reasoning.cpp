/*
 * Writes one chosen action, an effort, an on/off toggle or a token budget, into the JSON body of a
 * request. The format of the target picks one of four writers, and all but the Responses one go on
 * to choose by the family of the model or by the address. They edit the body in place, and often
 * erase a rival member so that an older setting doesn't contradict the new one. False means that
 * the action can't be said there, and a Failure that its value can't. True doesn't promise a
 * change, since a few cases leave the body alone on purpose.
 */
#include "models/reasoning/write_reasoning.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "models/public_catalog/vendor_endpoints.h"

namespace brask {

namespace {

using Family = ReasoningFamily;

// The member as an object, whatever it was.
JsonObject& object_at(JsonObject& body, std::string_view name) {
  Json& member = body.member(name);
  // Anything but an object is replaced and its value lost, while an object keeps its other
  // members. After this line object() can't be null, which the return relies on.
  if (!member.object()) member = JsonObject();
  return *member.object();
}

void remove(JsonObject& body, std::initializer_list<std::string_view> names) {
  for (const std::string_view name : names) body.erase(name);
}

// Replaces the whole member, so a budget_tokens that stood in it goes too.
void set_thinking(JsonObject& body, std::string_view type) {
  body.set("thinking", {{"type", type}});
}

// Hands back the same string untrimmed, as a reference that lives only as long as the argument.
// `format` is used for the message alone.
const std::string& filled(const std::string& effort, std::string_view format) {
  if (is_blank(effort)) {
    throw Failure(std::string(format) + " reasoning effort must not be empty");
  }
  return effort;
}

// Makes a Failure with the caller's message out of a missing translation, so the writers can use
// the word unchecked. They call it before their first change to the body.
std::string_view translated(const Family& family, std::string_view model, const std::string& effort,
                            const std::string& refusal) {
  const auto word = translated_effort(family, model, effort);
  if (!word) throw Failure(refusal);
  return *word;
}

std::string glm_refusal(const std::string& effort) {
  return "GLM reasoning effort '" + effort + "' is unsupported";
}

// --- Responses

bool write_responses(JsonObject& body, const ReasoningPresetAction& action) {
  const auto set = [&](std::string_view effort) {
    JsonObject& reasoning = object_at(body, "reasoning");
    reasoning.set("effort", effort);
    // A summary that the body already asks for is kept.
    if (!reasoning.find("summary")) reasoning.set("summary", "auto");
    return true;
  };
  if (const auto* effort = action.as<EffortAction>()) {
    return set(filled(effort->value, "Responses"));
  }
  const auto* toggle = action.as<ToggleAction>();
  // A toggle carries no effort, so on becomes "medium" and off "none". For a budget `toggle` is
  // null, and the result is false with the body untouched.
  return toggle && set(toggle->enabled ? "medium" : "none");
}

// --- Gemini

bool write_gemini(JsonObject& body, const ReasoningPresetDescriptor& preset,
                  const ReasoningPresetAction& action, const ReasoningRequest& request) {
  const std::string& model = preset.model.empty() ? request.target.model : preset.model;
  const Family family = reasoning_family(ProviderKind::gemini, "google", "", model);
  const auto set = [&](bool thoughts, std::string_view name, Json value) {
    // The whole thinkingConfig is replaced, so a budget and a level never stand in it together.
    // Other members of generationConfig stay.
    object_at(body, "generationConfig")
        .set("thinkingConfig", {{"includeThoughts", thoughts}, {name, std::move(value)}});
    return true;
  };
  if (const auto* toggle = action.as<ToggleAction>()) {
    if (!toggle->enabled) return set(false, "thinkingBudget", 0);
    constexpr int kAsMuchAsItLikes = -1;
    // On has two spellings: a special gemini25 model gets a budget of -1, the rest get a level.
    return family.kind == Family::gemini25 && family.special
               ? set(true, "thinkingBudget", kAsMuchAsItLikes)
               : set(true, "thinkingLevel", "MEDIUM");
  }
  if (const auto* budget = action.as<BudgetTokensAction>()) {
    // A short answer, such as a title, leaves no room for so many thoughts.
    if (request.output_limit && budget->value > *request.output_limit) return true;
    // With a limit of 1000, a budget of 1000 is written, while 1001 leaves the body as it was and
    // still counts as success.
    return set(true, "thinkingBudget", budget->value);
  }
  // Toggles and budgets have returned by now, so the action has to be an effort: the pointer is
  // used without a check.
  const std::string& effort = filled(action.as<EffortAction>()->value, "Gemini");
  const bool newest = family.kind == Family::gemini3;
  // Only a gemini3 model is named to the lookup. The others pass an empty name and get a different
  // refusal.
  const auto level = gemini_thinking_level(newest ? model : "", effort);
  if (!level) {
    throw Failure(fill_in(newest ? "Gemini reasoning effort '{}' is unsupported"
                                 : "Unsupported Gemini thinking level: {}",
                          effort));
  }
  return set(true, "thinkingLevel", *level);
}

// --- Anthropic Messages

bool write_anthropic(JsonObject& body, const ReasoningPresetDescriptor& preset,
                     const ReasoningPresetAction& action, const ReasoningRequest& request) {
  const std::string& model = preset.model.empty() ? request.target.model : preset.model;
  // A generic preset gets the family `other` even when the target is a Claude model, and so takes
  // the general branches below.
  const Family family =
      preset.is_generic()
          ? Family{.kind = Family::other}
          : request.target.family(preset.provider.empty() ? "anthropic" : preset.provider, model);
  // Without a limit 8192 is assumed, which makes the usual budget 6144, three quarters of it. The
  // product is taken in 64 bits so that it can't wrap, and a limit of 20,000 gives 10,000 because
  // of the cap.
  const std::uint32_t limit = request.output_limit.value_or(8192);
  const auto think = [&](std::uint32_t tokens) {
    constexpr std::uint32_t kLeast = 1024;  // the service refuses less
    // A budget that is too small isn't raised but takes thinking out of the body. With a limit of
    // 1200 the usual budget is 900, so none is asked for.
    if (tokens < kLeast) {
      remove(body, {"thinking"});
    } else {
      body.set("thinking", {{"type", "enabled"}, {"budget_tokens", tokens}});
    }
  };
  const auto set_effort = [&](std::string_view effort) {
    body.set("output_config", {{"effort", effort}});
  };
  const auto think_freely = [&](std::string_view effort) {
    set_thinking(body, "adaptive");
    set_effort(is_blank(effort) ? "medium" : effort);
  };
  // Room for the reply itself has to be left.
  const auto usual_budget = static_cast<std::uint32_t>(
      std::clamp<std::uint64_t>(std::uint64_t(limit) * 3 / 4, 1, 10'000));
  const bool is_claude = family.kind == Family::claude;

  // A budget has to stay below the limit: with a limit of 4096, 4000 is kept, but 4096 becomes
  // 3072.
  if (const auto* budget = action.as<BudgetTokensAction>()) {
    // A named preset may give a budget only to a Claude below level 3. The check stands before the
    // first write, so the body is unchanged on false.
    if (!preset.is_generic() && !(is_claude && family.level < 3)) return false;
    // A short answer, such as a title, leaves no room for the usual thoughts.
    think(budget->value < limit ? budget->value : usual_budget);
    // An effort from before would stand beside the budget and speak against it.
    remove(body, {"output_config"});
    return true;
  }
  if (const auto* toggle = action.as<ToggleAction>()) {
    // Has to come before the test for off, because on and off both end here for this family.
    if (family.kind == Family::glm53) {
      set_thinking(body, "adaptive");  // it can't be stopped
    } else if (!toggle->enabled) {
      // From level 3 on there is no off for Claude, and the caller learns it from false.
      if (is_claude && family.level >= 3) return false;
      set_thinking(body, "disabled");
      remove(body, {"output_config"});
    } else if (family.kind == Family::deepseek) {
      set_thinking(body, "enabled");
    } else if (family.kind == Family::glm52) {
      set_thinking(body, "adaptive");
    } else if (is_claude && family.level < 2) {
      think(usual_budget);
    } else {
      // The blank effort turns into "medium" in think_freely.
      think_freely("");
    }
    return true;
  }
  const std::string& effort = action.as<EffortAction>()->value;
  switch (family.kind) {
    case Family::deepseek:
      set_effort(translated(family, model, effort,
                            "DeepSeek reasoning effort '" + effort + "' has no enabled mapping"));
      set_thinking(body, "enabled");
      return true;
    case Family::glm52:
    case Family::glm53:
      set_effort(translated(family, model, effort, glm_refusal(effort)));
      set_thinking(body, "adaptive");
      return true;
    default:
      // Level 1 gets a fixed budget and the effort together. Where the budget falls below 1024,
      // the effort stands alone.
      if (is_claude && family.level == 1) {
        think(usual_budget);
        set_effort(effort);
      } else {
        // A blank effort means "medium" for a Claude from level 2 on, and a Failure for whatever
        // else gets here.
        think_freely(is_claude && family.level >= 2 ? effort : filled(effort, "Anthropic"));
      }
      return true;
  }
}

// --- Chat completions

// The template of a model that somebody runs themselves may have a switch as well.
void remove_template_switch(JsonObject& body) {
  Json* const arguments = body.find("chat_template_kwargs");
  if (!arguments || !arguments->object()) return;
  arguments->object()->erase("enable_thinking");
  // Other arguments of the template stay, and the member goes only when nothing is left in it.
  if (arguments->object()->empty()) body.erase("chat_template_kwargs");
}

// Stops the thinking in the way that the user has found to work. False for an unknown one.
bool stop_as_told(JsonObject& body, std::string_view strategy) {
  const std::string way = to_lower(trim(strategy));
  constexpr std::array kWays = {"omit", "thinking_disabled", "reasoning_effort_none",
                                "chat_template_kwargs_disable"};
  // An unknown word returns before the first change, so write_chat can go on as if no strategy
  // were set.
  if (std::ranges::find(kWays, way) == kWays.end()) return false;
  // All the rival switches go first, then at most one is written. "omit" writes none.
  remove(body, {"reasoning_effort", "thinking", "enable_thinking"});
  if (way == "chat_template_kwargs_disable") {
    object_at(body, "chat_template_kwargs").set("enable_thinking", false);
    return true;
  }
  remove_template_switch(body);
  if (way == "thinking_disabled") set_thinking(body, "disabled");
  if (way == "reasoning_effort_none") body.set("reasoning_effort", "none");
  return true;
}

bool write_usual_chat(JsonObject& body, const ReasoningPresetAction& action) {
  std::string_view effort;
  if (const auto* chosen = action.as<EffortAction>()) {
    effort = filled(chosen->value, "OpenAI Chat");
  } else if (const auto* toggle = action.as<ToggleAction>()) {
    effort = toggle->enabled ? "medium" : "none";
  } else {
    // A budget can't be said in this form, and nothing has been changed yet.
    return false;
  }
  remove(body, {"thinking", "enable_thinking"});
  body.set("reasoning_effort", effort);
  return true;
}

// By the address alone: false where it has no switch of its own.
bool switch_at_vendor(JsonObject& body, bool on, std::string_view url) {
  // The body is changed only for a vendor with a switch, so after false the caller can try another
  // way.
  const auto vendor = vendor_at(url);
  if (vendor == Vendor::dashscope || vendor == Vendor::siliconflow) {
    body.set("enable_thinking", on);
  } else if (vendor == Vendor::deepseek) {
    set_thinking(body, on ? "enabled" : "disabled");
  } else {
    return false;
  }
  return true;
}

bool write_generic_chat(JsonObject& body, const ReasoningPresetAction& action,
                        std::string_view url) {
  const auto* toggle = action.as<ToggleAction>();
  // write_chat sends no budgets here, so what isn't a toggle is an effort.
  if (!toggle) {
    remove_template_switch(body);
    return write_usual_chat(body, action);
  }
  if (toggle->enabled) {
    if (!switch_at_vendor(body, true, url)) set_thinking(body, "enabled");
  } else if (switch_at_vendor(body, false, url)) {
    // An effort left in the body would contradict the switch just turned off.
    remove(body, {"reasoning_effort"});
  } else {
    // Without a switch at the vendor, off is said by the effort "none", and whatever could say
    // otherwise goes first.
    remove(body, {"thinking", "enable_thinking"});
    remove_template_switch(body);
    body.set("reasoning_effort", "none");
  }
  return true;
}

// DeepSeek and GLM.
bool write_thinking_chat(JsonObject& body, const Family& family, const std::string& model,
                         const ReasoningPresetAction& action) {
  const bool deepseek = family.kind == Family::deepseek;
  if (const auto* effort = action.as<EffortAction>()) {
    const auto word = translated(
        family, model, effort->value,
        deepseek ? fill_in("DeepSeek reasoning effort '{}' is unsupported for model '{}'",
                           effort->value, to_lower(trim(model)))
                 : glm_refusal(effort->value));
    set_thinking(body, "enabled");
    body.set("reasoning_effort", word);
    return true;
  }
  const auto* toggle = action.as<ToggleAction>();
  // This is a budget, for which write_usual_chat returns false.
  if (!toggle) return write_usual_chat(body, action);
  const bool on = toggle->enabled || family.kind == Family::glm53;  // which can't be stopped
  set_thinking(body, on ? "enabled" : "disabled");
  if (!on) remove(body, {"reasoning_effort"});
  return true;
}

// DashScope and SiliconFlow.
bool write_platform_chat(JsonObject& body, const Family& family, const std::string& model,
                         const ReasoningPresetAction& action) {
  if (const auto* effort = action.as<EffortAction>()) {
    // Only special models have a translation of efforts here. The others take the effort as it is
    // given.
    if (!family.special) return write_usual_chat(body, action);
    const auto word = translated(family, model, effort->value,
                                 "Reasoning effort '" + effort->value + "' is unsupported");
    body.set("enable_thinking", true);
    body.set("reasoning_effort", word);
    // The effort takes the place of a budget set earlier.
    remove(body, {"thinking_budget"});
  } else if (const auto* toggle = action.as<ToggleAction>()) {
    // Such a model can't be switched off: the body stays as it is, and the request goes on as a
    // success.
    if (family.always_thinks && !toggle->enabled) return true;
    body.set("enable_thinking", toggle->enabled);
    if (!toggle->enabled) remove(body, {"reasoning_effort"});
  } else {
    body.set("enable_thinking", true);
    body.set("thinking_budget", action.as<BudgetTokensAction>()->value);
  }
  return true;
}

bool write_chat(JsonObject& body, const ReasoningPresetDescriptor& preset,
                const ReasoningPresetAction& action, const ReasoningRequest& request) {
  const auto* toggle = action.as<ToggleAction>();
  // What the user has said about stopping goes before the preset and the model, but only for off.
  if (toggle && !toggle->enabled && request.off_strategy &&
      stop_as_told(body, *request.off_strategy)) {
    return true;
  }
  const std::string& url = request.target.url;
  // A budget passes by the generic writer, which has no words for it, because the family found
  // below may be a platform that takes one.
  if (preset.is_generic() && !action.as<BudgetTokensAction>()) {
    return write_generic_chat(body, action, url);
  }
  const std::string& model = preset.model.empty() ? request.target.model : preset.model;
  const Family family = reasoning_family(
      ProviderKind::openai_chat, preset.provider.empty() ? "openai" : preset.provider, url, model);
  switch (family.kind) {
    case Family::deepseek:
    case Family::glm52:
    case Family::glm53:
      return write_thinking_chat(body, family, model, action);
    case Family::dashscope:
    case Family::siliconflow:
      return write_platform_chat(body, family, model, action);
    default:
      // The second writer runs only where the address has no switch or the action is no toggle.
      return (toggle && switch_at_vendor(body, toggle->enabled, url)) ||
             write_usual_chat(body, action);
  }
}

}  // namespace

// Responses is written from the action alone. The others also need the preset and the request, for
// the model's family, the output limit or the way to stop.
bool write_reasoning(JsonObject& body, const ReasoningPresetDescriptor& preset,
                     const ReasoningPresetAction& action, const ReasoningRequest& request) {
  switch (request.target.format()) {
    case ProviderKind::openai_responses:
      return write_responses(body, action);
    case ProviderKind::anthropic:
      return write_anthropic(body, preset, action, request);
    case ProviderKind::gemini:
      return write_gemini(body, preset, action, request);
    case ProviderKind::openai_chat:
      return write_chat(body, preset, action, request);
  }
  return false;
}

}  // namespace brask
