/*
 * Runs SessionModels against a configuration store, a model catalog and a session store kept in a
 * temporary directory, and checks what a turn gets and what the user hears of it. A test changes
 * the settings or the session's record, asks for a turn or makes a choice, and compares the model
 * and preset that come back. Then it drains the event queue for the notices. SessionModels
 * remembers what each session last worked with, so the steps within a test build on one another
 * and can't be reordered freely. A second SessionModels over the same store plays the part of a
 * restart or of another window: it knows what was stored, but not what was merely in use.
 */
#include "chat/live/session_model.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

using testing::ElementsAre;

// The members are built in the order they are declared, and each takes earlier ones: the catalog
// reads the settings, the store needs the workspaces, and SessionModels keeps references to store
// and catalog. The receiver subscribes before anything is configured, so a notice from the very
// first step would be caught too.
struct SessionModelsTest : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{32};
  EventBus::Receiver receiver = events.subscribe();
  ConfigStore settings{files / "app.json"};
  const PublicCatalogService known{files / "catalog.json", {}};
  const DaemonModelCatalog catalog{settings, known};
  const WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore store{workspaces};
  SessionModels models{store, catalog};
  const std::string id = store.create_session({}, {.session_name = "Chat"}, events).session_id;

  // The two models share no preset, so one that was chosen for either can't pass unnoticed to the
  // other. No default is configured; the tests count on "a" being what a session without a choice
  // gets.
  SessionModelsTest() {
    settings.set("ai.models", parse_json(R"([
        {"id": "a", "model_name": "wire-a", "supported_reasoning_efforts": ["low", "high"]},
        {"id": "b", "model_name": "wire-b", "supported_reasoning_efforts": ["max"]}])"),
                 events);
  }

  // "wire-a high", as a turn gets them that asks for these.
  std::string turn(const std::optional<std::string>& model = {},
                   const std::optional<std::string>& preset = {}) {
    // The record is read afresh for each turn, because the turn before may have stored something
    // in it.
    return shown(models.for_turn(id, store.find_metadata(id),
                                 {.model = model, .reasoning_preset = preset}, events));
  }
  static std::string shown(const EngineModel& engine) {
    // The model is taken without a check, so this is for turns that are sure to get one. A dash
    // stands for no preset.
    return engine.model->model + " " + engine.reasoning_preset.value_or("-");
  }
  // Empties the queue, so each call tells what came since the last one. Events whose payload has
  // no text as "reason" are dropped, which leaves the notices about models and presets.
  std::vector<std::string> heard() {
    std::vector<std::string> heard;
    while (const auto received = receiver.try_take()) {
      const HostEvent& event = *std::get<0>(*received);
      if (const auto reason = event.payload["reason"].text()) heard.emplace_back(*reason);
    }
    return heard;
  }
};

TEST_F(SessionModelsTest, WhatATurnAsksForHoldsOn) {
  EXPECT_EQ(turn(), "wire-a -");
  // The preset is matched whatever its case and comes back as the model spells it: "HIGH" gives
  // "high".
  EXPECT_EQ(turn("a", "HIGH"), "wire-a high");
  EXPECT_EQ(turn(), "wire-a high");
  EXPECT_EQ(turn("b"), "wire-b -") << "it was chosen for the other model";
  EXPECT_THAT(heard(), ElementsAre());

  // A choice changes the record, and that ends what the earlier turns had asked for: the next one
  // gets "a" with "low", not "b".
  models.choose({.session_id = id, .model = "a", .reasoning_preset = "low"}, events);
  EXPECT_EQ(turn(), "wire-a low");
  EXPECT_EQ(turn("b", "max"), "wire-b max");
  EXPECT_EQ(turn(), "wire-b max") << "nothing else was stored since";
  // Such a turn passes over the "b" that is still in use and takes the "a" from the record.
  const auto queued =
      models.for_turn(id, store.find_metadata(id), {.takes_stored_model = true}, events);
  EXPECT_EQ(queued.model->catalog_model_id, "a") << "as the chat shows it";
  EXPECT_EQ(turn("b", "max"), "wire-b max");
  // A new object has nothing in use yet, so it goes by the record, which still holds the user's
  // "low" and not the "max" of the last turn.
  EXPECT_EQ(SessionModels(store, catalog)
                .for_turn(id, store.find_metadata(id), {}, events)
                .reasoning_preset,
            "low")
      << "what was stored survives a restart";

  // Both wishes fail in one turn: "a" stands in for the unknown model, and then "huge" is tried on
  // "a", which has just "low" and "high". That makes two notices, in this order.
  EXPECT_EQ(turn("gone", "huge"), "wire-a -");
  EXPECT_EQ(turn("a"), "wire-a -") << "a preset that was dropped isn't tried again";
  EXPECT_THAT(heard(), ElementsAre("Configured model `gone` is unavailable; fell back to `a`",
                                   "Reasoning preset `huge` is not supported by model `a`"));

  // This session has no choice of its own, so the model its turn asks for goes into the record,
  // where another object finds it. The first session kept its stored "a" when a turn asked for
  // "b".
  const std::string fresh = store.create_session({}, {.session_name = "New"}, events).session_id;
  models.for_turn(fresh, store.find_metadata(fresh), {.model = "b"}, events);
  SessionModels other_window(store, catalog);
  EXPECT_EQ(other_window.for_turn(fresh, store.find_metadata(fresh), {}, events).model->model,
            "wire-b")
      << "nobody has chosen another";
}

TEST_F(SessionModelsTest, AServiceTierHoldsAndAMissingModelIsToldOfOnce) {
  // The name is written straight into the record, since choose() refuses a model that can't be
  // resolved.
  store.change_native(id, {}, [](SessionMetadata& chat) { chat.model_name = "gone"; });
  const auto tier = [&](SessionModels& now, const std::optional<std::string>& wish) {
    return now.for_turn(id, store.find_metadata(id), {.service_tier = wish}, events)
        .service_tier.value_or("");
  };
  EXPECT_EQ(tier(models, "flex"), "flex");
  EXPECT_EQ(tier(models, {}), "flex");
  EXPECT_THAT(heard(), ElementsAre("Configured model `gone` is unavailable; fell back to `a`"));
  SessionModels after_restart(store, catalog);
  EXPECT_EQ(tier(after_restart, {}), "flex");
}

TEST_F(SessionModelsTest, NoOtherServiceHearsAChatWhileNobodyLooksOn) {
  // Configures "a" as the one model that is switched on. "b" is either listed but switched off, or
  // not listed at all; both count as gone.
  const auto put = [&](const char* address_of_b, bool is_there) {
    const auto entry = [](const char* name, const char* address, bool is_on) -> Json {
      return {{"id", name}, {"model_name", name}, {"base_url", address}, {"enabled", is_on}};
    };
    JsonArray all{entry("a", "https://a.example/v1", true)};
    if (is_there) all.push_back(entry("b", address_of_b, false));
    settings.set("ai.models", std::move(all), events);
  };
  const auto model_for = [&](const TurnTerms& terms) -> std::string {
    try {
      return models.for_turn(id, store.find_metadata(id), terms, events).model->model;
    } catch (const Failure&) {
      return "refused";
    }
  };
  store.change_native(id, {}, [](SessionMetadata& chat) { chat.model_name = "b"; });
  // The two kinds of turn that may start without the user looking on: one that is part of a run,
  // and one that waited in the queue.
  const TurnTerms scheduled = {.part_of = {"run"}}, waited = {.takes_stored_model = true};
  for (const bool is_there : {true, false}) {
    put("http://localhost/v1", is_there);
    // The order matters. These two turns are refused while the user knows nothing; the plain turn
    // after them tells him that "a" stands in, and from then on the waiting turn may go to "a" as
    // well. In the second round the settings have changed, so what he heard before no longer
    // counts.
    EXPECT_EQ(model_for(scheduled), "refused") << is_there;
    EXPECT_EQ(model_for(waited), "refused") << is_there;
    EXPECT_EQ(model_for({}), "a") << is_there;
    EXPECT_EQ(model_for(waited), "a") << "he has heard of it";
  }
  put("https://b.example/v1", true);
  EXPECT_EQ(model_for(scheduled), "a") << "it never was on this machine";
}

// The user deletes the model of a chat, and says one more word there.
TEST_F(SessionModelsTest, OnlyHisChoiceTakesAChatAwayFromThisMachine) {
  // "here" is the one model with an address on this machine; the others get an address elsewhere.
  const auto configure = [&](const char* usual, const std::vector<const char*>& there) {
    JsonArray all;
    for (const std::string name : there) {
      const std::string host = name == "here" ? "http://localhost" : "https://" + name + ".example";
      all.push_back({{"id", name}, {"model_name", name}, {"base_url", host + "/v1"}});
    }
    settings.set("ai.models", std::move(all), events);
    settings.set("ai.default_models", {{"primary", usual}}, events);
  };
  // In the second row nothing is chosen, so the chat goes by the usual model, "here", and is held
  // back just as if it had been chosen. In the third the lost model was elsewhere already, so
  // "far" may take over.
  const struct {
    const char *usual, *chosen, *deleted, *answers;
  } cases[] = {{"far", "here", "here", "refused"},
               {"here", "", "here", "refused"},
               {"far", "other", "other", "far"}};
  for (const auto& [usual, chosen, deleted, answers] : cases) {
    SCOPED_TRACE(std::string(usual) + ", " + chosen);
    configure(usual, {"far", "here", "other"});
    const std::string chat =
        store.create_session({}, {.session_name = "Chat", .model_name = chosen}, events).session_id;
    const auto say = [&]() -> std::string {
      const auto stored = store.find_metadata(chat);
      const auto model = *models.for_turn(chat, stored, {}, events).model;
      try {
        // Called with the model that for_turn() settled on, as a turn would before it sends
        // anything. The first call also notes that the model is on this machine, which is what the
        // later refusal rests on.
        models.let_hear(chat, stored, {}, model.catalog_model_id, Hearers(model.address()));
      } catch (const Failure&) {
        return "refused";
      }
      return model.catalog_model_id;
    };
    EXPECT_EQ(say(), deleted);
    // Takes away the deleted model and makes "far" the usual one. The names are compared as text
    // through string_view, as two plain pointers would be compared by address.
    configure("far", {"far", std::string_view(deleted) == "here" ? "other" : "here"});
    EXPECT_EQ(say(), answers);
    EXPECT_EQ(say(), answers) << "he may not have read it";
    // Naming "far" outright is what lets the chat go there; saying the same thing again was not
    // enough.
    models.choose({.session_id = chat, .model = "far"}, events);
    EXPECT_EQ(say(), "far");
  }
}

// What a chat works with while the user changes his settings, and what he hears of that.
TEST_F(SessionModelsTest, AnotherModelStandsInOnlyWhileTheChosenOneIsGone) {
  const auto told = [](const std::string& from, const std::string& to) {
    return "Configured model `" + from + "` is unavailable; fell back to `" + to + "`";
  };
  // "b" stays in the list and is merely switched off, while "a" is always on and so is there to
  // stand in.
  const auto switch_b = [&](bool on) {
    JsonArray all;
    for (const std::string id : {"a", "b"}) {
      all.push_back({{"id", id},
                     {"name", id},
                     {"provider", "openai"},
                     {"model_name", "wire-" + id},
                     {"base_url", "http://localhost/v1"},
                     {"enabled", on || id == "a"}});
    }
    settings.set("ai.models", std::move(all), events);
  };
  switch_b(true);
  // The pool is ordered with "b" first, so it yields "b" as long as that is switched on.
  const Json pool = parse_json(R"({"version": 1, "pools": [
      {"id": "p", "name": "P", "strategy": "ordered", "member_model_ids": ["b", "a"]}]})");
  const struct {
    const char* what;
    std::function<void()> choose;
    std::string missing;
  } cases[] = {
      {"the user's choice for the chat",
       [&] { models.choose({.session_id = id, .model = "b"}, events); }, "b"},
      {"what a turn asked for", [&] { turn("b"); }, "b"},
      {"the member of a pool that the chat is bound to",
       [&] {
         settings.set("ai.model_pools", pool, events);
         models.choose({.session_id = id, .model = "b", .binding = ModelPoolBinding{"p", "b", "f"}},
                       events);
       },
       "b"},
      {"the user's primary model",
       [&] {
         settings.set("ai.default_models", {{"primary", "b"}}, events);
         models.choose({.session_id = id, .model = "auto"}, events);
       },
       "b"},
  };
  for (const auto& [what, choose, missing] : cases) {
    choose();
    // The second round shows that "b" comes back by itself once it is switched on, without a
    // notice, and that losing it again is told again.
    for (int again = 0; again < 2; ++again) {
      EXPECT_EQ(turn(), "wire-b -") << what;
      EXPECT_THAT(heard(), ElementsAre()) << what;
      switch_b(false);
      EXPECT_EQ(turn(), "wire-a -") << what;
      EXPECT_EQ(turn(), "wire-a -") << what;
      EXPECT_THAT(heard(), ElementsAre(told(missing, "a"))) << what;
      // No turn has run with "b" in between, yet the notice comes once more, because the settings
      // are no longer those under which the user heard it.
      switch_b(true);  // for a while in which nothing is said here
      switch_b(false);
      EXPECT_EQ(turn(), "wire-a -") << what;
      EXPECT_THAT(heard(), ElementsAre(told(missing, "a"))) << what;
      switch_b(true);
    }
  }

  // A chat for which nothing was chosen goes by what the user has chosen for all.
  const std::string usual = store.create_session({}, {.session_name = "New"}, events).session_id;
  const auto next = [&] {
    return models.for_turn(usual, store.find_metadata(usual), {}, events).model->model;
  };
  settings.set("ai.default_models", {{"primary", "a"}}, events);
  // The default of the mode goes before the primary model, so the chat gets "b" and not "a".
  settings.set("ai.agent_model_defaults.mode", "b", events);
  EXPECT_EQ(next(), "wire-b");
  switch_b(false);
  EXPECT_EQ(next(), "wire-a");
  EXPECT_THAT(heard(), ElementsAre(told("b", "a")));
  switch_b(true);
  settings.set("ai.agent_model_selections.mode", {{"kind", "pool"}, {"pool_id", "p"}}, events);
  for (int again = 0; again < 2; ++again) {
    EXPECT_EQ(next(), "wire-b");
    EXPECT_THAT(heard(), ElementsAre());
    switch_b(false);
    EXPECT_EQ(next(), "wire-a");
    EXPECT_EQ(next(), "wire-a");
    EXPECT_THAT(heard(), ElementsAre(told("b", "a"))) << "what is said leaves that model";
    switch_b(true);
  }
  EXPECT_EQ(next(), "wire-b");
  // The selection still names the pool, which is now gone as a whole. So the notice speaks of "p",
  // where before it named the member "b".
  settings.set("ai.model_pools", {{"version", 1}, {"pools", JsonArray()}}, events);
  EXPECT_EQ(next(), "wire-a");
  EXPECT_THAT(heard(), ElementsAre(told("p", "a")));
}

TEST_F(SessionModelsTest, OneChoiceChangesAllOrNothing) {
  models.choose({.session_id = id, .model = "a", .reasoning_preset = "high"}, events);
  // What target() gives is kept as JSON and compared after each refusal, which shows that a failed
  // choice leaves model, preset and binding as they were.
  const Json before = to_json(models.target(id, {}));
  const ModelPoolBinding binding{"pool", "b", "f"};
  // The session is on "a" with "high", and each wish fails for one reason. With the binding, for
  // example, the wish names "a" while the binding's member is "b"; the same binding is accepted
  // further down, where the model is "b".
  const std::pair<ModelWish, const char*> refused[] = {
      {{.model = " "}, "modelName or modelId is required"},
      {{.model = "gone"}, "unable to resolve configured model `gone`"},
      {{.model = "b", .reasoning_preset = "low"},
       "Unsupported reasoning preset `low` for model `b`"},
      {{.model = "a", .binding = binding}, "Model pool member is not an available deployment"},
      {{.model = "a", .expected_model = "b"}, "Session model changed before applying reasoning"},
      {{.model = "a", .expected_deployment = "b"},
       "Draft or session model deployment changed before applying reasoning"},
  };
  // The wish is taken as a copy, since the table is constant and the session's id has yet to be
  // filled in.
  for (auto [wish, why] : refused) {
    wish.session_id = id;
    EXPECT_EQ(failure_of([&] { models.choose(wish, events); }), why);
    EXPECT_EQ(to_json(models.target(id, {})), before) << why;
  }
  EXPECT_EQ(failure_of([&] {
              models.choose({.session_id = "other", .model = "a", .must_exist = true}, events);
            }),
            "Session not found in the selected workspace");

  // Another name for the same model keeps the preset; another model can't have it.
  EXPECT_EQ(
      models.choose({.session_id = id, .model = "wire-a", .expected_model = "primary"}, events)
          .reasoning_preset,
      "high");
  // No preset is given, and "high" was chosen for "a", so the session is left without one. Once it
  // is bound to a pool, a caller that expects plain "b" is refused, though the model is the same.
  const auto pooled = models.choose({.session_id = id, .model = "b", .binding = binding}, events);
  EXPECT_EQ(pooled.reasoning_preset, std::nullopt);
  EXPECT_EQ(pooled.binding->generation, 1u);
  EXPECT_EQ(failure_of([&] {
              models.choose({.session_id = id, .model = "b", .expected_model = "b"}, events);
            }),
            "Session model changed to a model pool");
  EXPECT_THAT(heard(), ElementsAre());
}

TEST_F(SessionModelsTest, SwitchingKeepsThePresetWhereItCan) {
  EXPECT_EQ(turn("a", "high"), "wire-a high");
  // "a" stands in for the unknown model and has "high", so the preset stays. The switch to "b",
  // which has just "max", drops it.
  EXPECT_EQ(shown(models.switch_to(id, "gone", events)), "wire-a high");
  EXPECT_EQ(shown(models.switch_to(id, "b", events)), "wire-b -");
  EXPECT_THAT(heard(), ElementsAre("Configured model `gone` is unavailable; fell back to `a`",
                                   "Reasoning preset `high` is not supported by model `b`"));
}

}  // namespace
}  // namespace brask
