// Desktop cards: small panels that the application shows outside of its window.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// One card as it stands in the JSON document. fields() ties each member to its JSON name and
// serves for reading and writing, so a member left out there is neither loaded nor saved by name.
struct DesktopCard {
  std::string id;
  std::string title;
  std::optional<std::string> subtitle;
  std::optional<std::string> icon;
  std::optional<std::string> accent;
  // Called "template" in JSON, which is a keyword in C++.
  Json content;  // its template
  std::optional<Json> data;
  std::optional<Json> data_source;
  std::optional<std::string> link;
  std::optional<Json> size;
  std::optional<Json> position;
  bool visible = false;
  bool always_on_top = false;
  // Absent, true and false are three different states; a change that doesn't mention pinning keeps
  // the one there is.
  std::optional<bool> desktop_pinned;
  std::optional<std::string> desktop_pin_failure;
  std::optional<bool> desktop_pinning_supported;
  std::optional<Json> origin;
  std::int64_t created_at_ms = 0;
  // Milliseconds of Unix time, set anew by the changes that the card commands make.
  std::int64_t updated_at_ms = 0;
  // The result of the last refresh: "fetchedAtMs", and "value", "warning" or "error" where there
  // is one.
  std::optional<Json> last_data;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("title", it.title, required);
    f("subtitle", it.subtitle);
    f("icon", it.icon);
    f("accent", it.accent);
    f("template", it.content, required);
    f("data", it.data);
    f("dataSource", it.data_source);
    f("link", it.link);
    f("size", it.size);
    f("position", it.position);
    f("visible", it.visible, required);
    f("alwaysOnTop", it.always_on_top, required);
    f("desktopPinned", it.desktop_pinned);
    f("desktopPinFailure", it.desktop_pin_failure);
    f("desktopPinningSupported", it.desktop_pinning_supported);
    f("origin", it.origin);
    f("createdAtMs", it.created_at_ms, required);
    f("updatedAtMs", it.updated_at_ms, required);
    f("lastData", it.last_data);
    // Members without a field of their own pass through here, so saving a card keeps what other
    // programs noted in it.
    f.others(it.others);
  }
};

// "desktop_cards.json". Other programs add cards there.
struct DesktopCards {
  bool enabled = true;
  std::vector<DesktopCard> cards;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("cards", it.cards);
    f.others(it.others);
  }
};

}  // namespace brask
