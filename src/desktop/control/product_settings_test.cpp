/*
 * Runs the settings command and the control surface's commands on one router, over a configuration
 * in a temporary directory. The fixture parses answers that are an object or null and keeps others
 * as text, so failures can be compared by their message. The second test plays the window's part:
 * it declares the surface ready, takes requests from the event bus and reports on them while the
 * command still waits.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "desktop/commands.h"
#include "desktop/control/control_surface.h"
#include "settings/config/config_store.h"

namespace brask {
namespace {

class ProductSettingsTest : public testing::Test {
 protected:
  ProductSettingsTest() {
    add_product_control_command(router_, config_, surface_);
    add_control_surface_commands(router_, surface_);
  }
  Json ask(const std::string& command, const Json& params) {
    const std::string answer = answer_of(router_, command, write_json(params), events_);
    return answer.starts_with('{') || answer == "null" ? parse_json(answer) : Json(answer);
  }
  Json invoke(const Json& params) { return ask("product_control_invoke", params); }

  const TemporaryDirectory files_;
  const EventBus events_{64};
  ConfigStore config_{files_ / "app.json"};
  ControlSurface surface_;
  // Declared last and so destroyed first, before the configuration and the surface that its
  // commands refer to.
  Router router_;
};

TEST_F(ProductSettingsTest, AreFoundReadAndChanged) {
  const Json all = invoke({{"action", "list"}, {"cursor", 1}, {"limit", 1}});
  EXPECT_EQ(all["totalCount"], Json(3));
  EXPECT_EQ(all["nextCursor"], Json(2));
  // Upper case on purpose: the catalogue has the word only as "logging" and "Logging".
  const Json found = invoke({{"action", "search"}, {"query", "LOGGING"}});
  EXPECT_EQ(found["items"].array()->at(0)["capabilityId"], Json("setting.logging"));

  const std::string general = "setting.application.general";
  // "language" has no default and nothing is stored for it yet, so it doesn't appear.
  EXPECT_EQ(invoke({{"action", "get"}, {"capabilityId", general}})["currentOptionValues"],
            (Json{{"launch-at-login", false}, {"prevent-sleep", false}}));
  const auto configure = [&](const std::string& capability, const char* option, const Json& value) {
    return invoke({{"action", "configure"},
                   {"capabilityId", capability},
                   {"optionId", option},
                   {"value", value}});
  };
  EXPECT_EQ(configure(general, "prevent-sleep", "yes"),
            Json("Option 'prevent-sleep' requires a boolean value"));
  // The refused change before this one didn't count, so the first accepted one takes the revision
  // from 1 to 2.
  EXPECT_EQ(configure(general, "prevent-sleep", true)["revision"], Json(2));
  EXPECT_EQ(configure("my.cap", "opt x", 3)["changedPaths"],
            Json(JsonArray{"product_control.my_cap.opt_x"}));
  configure("setting.logging", "level", "error");
  // The change was made to logging.level; this is the second place, which gets a copy when the
  // text names a level.
  EXPECT_EQ((*config_.document())["app"]["logging"]["level"], Json("error"));
  EXPECT_EQ(invoke({{"action", "get"},
                    {"capabilityId", general}})["currentOptionValues"]["prevent-sleep"],
            Json(true));
}

TEST_F(ProductSettingsTest, TheWindowDoesWhatOnlyAWindowCan) {
  const Json open = {{"action", "open"}, {"capabilityId", "x"}, {"arguments", 7}};
  // Without a window that has said it's ready, the command fails at once instead of waiting.
  EXPECT_EQ(invoke(open), Json("Product control surface is unavailable"));
  ask("mark_marivex_control_surface_ready", {{"creationApiVersion", 2}});
  // Subscribed before the first request goes out, so that its event can't be missed.
  auto heard = events_.subscribe();
  const auto begin = [&] {
    // The command doesn't return until its request is settled, so it needs a task of its own. The
    // event's payload holds the requestId that a report must name.
    return std::pair(spawn([&] { return invoke(open); }), std::get<0>(wait_for(heard))->payload);
  };
  const auto report = [&](const Json& request, const Json& success, const Json& more) {
    return ask("report_marivex_control_result", {{"requestId", request["requestId"]},
                                                 {"success", success},
                                                 {"result", more},
                                                 {"error", more}});
  };
  {
    auto [opening, request] = begin();
    EXPECT_EQ(request["arguments"], Json(7));
    // A malformed report leaves the request pending, which is why the next one still succeeds.
    EXPECT_EQ(report(request, "yes", {}), Json("Missing success flag"));
    EXPECT_EQ(report(request, true, {{"a", 1}}), Json());
    EXPECT_EQ(opening.join(), (Json{{"a", 1}}));
    // The first valid report settles a request, and a second finds nothing to settle.
    EXPECT_EQ(report(request, true, {}), Json("Product control request is no longer pending"));
  }
  {
    auto [opening, request] = begin();
    report(request, false, {});
    // The report has no error text, so a general message takes its place.
    EXPECT_EQ(opening.join(), Json("Presentation request failed"));
  }
  auto [opening, request] = begin();
  ask("mark_marivex_control_surface_unready", {});
  // Detaching ends a waiting request, which would otherwise have no one left to answer it.
  EXPECT_EQ(opening.join(), Json("Product control surface detached"));
}

}  // namespace
}  // namespace brask
