/*
 * Gives a router the commands that list, read, change, refresh and delete desktop cards in a saved
 * document. Most changes go through one helper, which finds the card, alters it, stamps the time,
 * sends an event and returns the card as the caller is to see it. Deletion has its own path, since
 * no card is left to return. A refresh first runs the card's shell command and only then changes
 * the document, so the document isn't being changed while the command runs.
 */
#include <algorithm>

#include "base/files/saved_document.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/process/run.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "desktop/cards/card_records.h"
#include "desktop/commands.h"

// Explicit instantiation puts the code for both records into this translation unit, where other
// units can link to it.
template struct brask::RecordCode<brask::DesktopCard>;
template struct brask::RecordCode<brask::DesktopCards>;

namespace brask {

namespace {

using Cards = SavedDocument<DesktopCards>;

// One run of a card's command gets 60 seconds and 1,048,576 bytes of output.
constexpr auto kRefreshTime = std::chrono::seconds(60);
constexpr std::size_t kMostData = 1024 * 1024;
// What a command has started in the background may go on.
constexpr auto kLastWords = std::chrono::milliseconds(200);

// Takes a copy, so the member set here changes the answer and not the saved document.
Json shown(DesktopCard card) {
  card.desktop_pinning_supported = false;  // whatever another program has noted
  return to_json(card);
}

// Serves constant and changeable documents alike. The iterator points into `all`, so it may be
// used only as long as that lives and its cards aren't added to or removed.
auto find_card(auto& all, const std::string& id) {
  const auto found = std::ranges::find(all.cards, id, &DesktopCard::id);
  if (found == all.cards.end()) throw Failure(fill_in("Desktop card '{}' not found", id));
  return found;
}

std::string card_id_of(const Call& call) { return call.deciding_text("cardId", "card_id", "id"); }

// A value of another type counts as missing: "true" as a text fails just as no value does. The
// message names the first of the accepted names.
bool boolean_of(const Call& call, MemberNames names) {
  const auto value = first_member(call.params(), names).boolean();
  if (!value) throw Failure(fill_in("Missing '{}' boolean parameter", *names.begin()));
  return *value;
}

// The lookup happens inside of the document's change, so `change` gets the card as it is then.
// When either throws, no event is sent.
Json change(Cards& cards, const Call& call, const std::string& id, auto change) {
  const Json card = shown(cards.change([&](DesktopCards& all) {
    const auto found = find_card(all, id);
    change(*found);
    found->updated_at_ms = unix_milliseconds();
    return *found;
  }));
  call.events().emit("desktop-card://changed",
                     {{"cardId", id}, {"card", card}, {"deleted", false}});
  return card;
}

void check_off(DesktopCard& card, const std::string& item, bool done) {
  if (card.content["kind"].text() != "checklist") {
    throw Failure(fill_in("Desktop card '{}' is not a checklist card", card.id));
  }
  JsonArray* items = card.content.array("items");
  if (!items) throw Failure(fill_in("Checklist card '{}' has no items array", card.id));
  // By reference, so that the mark is written into the card itself. The first item with the id is
  // taken; later ones with the same id stay as they are.
  for (Json& each : *items) {
    if (each["id"].text() != item) continue;
    each.set("done", done);
    return;
  }
  throw Failure(fill_in("Checklist item '{}' not found", item));
}

// What the user's own command says, for the card to show.
Json fetch(const Json& source) {
  // The time is noted in any case, so a card without a command still gets a result, with nothing
  // but that.
  JsonObject result = {{"fetchedAtMs", unix_milliseconds()}};
  const auto command = source["command"].text();
  if (source["kind"].text() != "command" || !command) return result;
  try {
    const Output output = run(
        {.program = "sh", .arguments = {"-c", std::string(*command)}, .never_outlives_us = true},
        {.time = kRefreshTime, .output = kMostData, .leave_rest_after = kLastWords});
    const std::string errors(trim(to_utf8(output.errors)));
    // What the command writes to its error stream is the error when it fails, but only a warning
    // beside the value when it succeeds. A silent `exit 3` gives "Command exited with code 3".
    if (!output.status.success()) {
      result.set("error", errors.empty()
                              ? fill_in("Command exited with code {}", output.status.code)
                              : errors);
      return result;
    }
    const std::string text(trim(to_utf8(output.text)));
    // The text is set before it is parsed: when parse_json() throws, it stays as the value.
    result.set("value", text);
    if (!errors.empty()) result.set("warning", errors);
    if (source["parse"].text() == "json") result.set("value", parse_json(text));
  } catch (const JsonError&) {
    // Then it is a text.
  } catch (const std::system_error& error) {
    result.set("error", os_error(error.code()));
  } catch (const Failure& failure) {
    // Kept in the result instead of thrown on, so the refresh still saves it and the card can show
    // what went wrong.
    result.set("error", failure.what());
  }
  return result;
}

}  // namespace

constexpr Taking kSavesCard = saves("card", {"cardId", "card_id", "id"});

void add_desktop_card_commands(Router& router, Cards& cards) {
  // `cards` is a reference, so the handlers hold the caller's document and not a local of this
  // function.
  router.add("desktop_card_list", [&](Call&) -> Json {
    const auto all = cards.get();
    JsonArray list;
    for (const DesktopCard& card : all->cards) list.push_back(shown(card));
    return {
        {"enabled", all->enabled}, {"cards", std::move(list)}, {"desktopPinningSupported", false}};
  });
  router.add("desktop_card_get", [&](Call& call) {
    const auto all = cards.get();
    return shown(*find_card(*all, card_id_of(call)));
  });
  router.add("desktop_card_set_visible", kSavesCard, [&](Call& call) {
    const std::string id = card_id_of(call);
    const bool visible = boolean_of(call, {"visible"});
    return change(cards, call, id, [&](DesktopCard& card) { card.visible = visible; });
  });
  router.add("desktop_card_delete", kSavesCard, [&](Call& call) {
    const std::string id = card_id_of(call);
    cards.change([&](DesktopCards& all) {
      // Called only for its Failure: erase_if() would silently do nothing for an unknown id. It
      // removes all cards with the id, should there be several.
      find_card(all, id);
      std::erase_if(all.cards, [&](const DesktopCard& card) { return card.id == id; });
    });
    call.events().emit("desktop-card://changed",
                       {{"cardId", id}, {"card", Json()}, {"deleted", true}});
    return Json();
  });
  router.add("desktop_card_refresh", [&](Call& call) {
    const std::string id = card_id_of(call);
    // value_or() makes a copy, which outlives the temporary that get() returns.
    const Json source = find_card(*cards.get(), id)->data_source.value_or(Json());
    const Json data = fetch(source);
    // Looks the card up again. If it was deleted while its command ran, this fails with "not
    // found" and doesn't bring it back.
    return change(cards, call, id, [&](DesktopCard& card) { card.last_data = data; });
  });
  router.add("desktop_card_set_checklist_item", kSavesCard, [&](Call& call) {
    const std::string id = card_id_of(call);
    const std::string item = call.deciding_text("itemId", "item_id");
    const bool done = boolean_of(call, {"done"});
    return change(cards, call, id, [&](DesktopCard& card) { check_off(card, item, done); });
  });
  router.add("desktop_card_set_always_on_top", kSavesCard, [&](Call& call) {
    const std::string id = card_id_of(call);
    const bool on_top = boolean_of(call, {"alwaysOnTop", "always_on_top"});
    // Stays optional, unlike alwaysOnTop: a call that leaves it out, with alwaysOnTop false, keeps
    // the pinning as it was.
    const auto pinned = first_member(call.params(), {"desktopPinned", "desktop_pinned"}).boolean();
    return change(cards, call, id, [&](DesktopCard& card) {
      card.always_on_top = on_top;
      // It can't float above all windows and lie below them.
      if (on_top) {
        card.desktop_pinned = false;
      } else if (pinned) {
        card.desktop_pinned = pinned;
      }
      // An earlier failure to pin says nothing about the new setting.
      card.desktop_pin_failure.reset();
    });
  });
}

}  // namespace brask
