/*
 * Sends the card commands through a real router to a document in a temporary directory, so that
 * the whole way from parameters to the saved file is tested. The fixture writes one checklist card
 * that also has a command as its data source. One test changes the card and looks for what has to
 * survive, the other refreshes and then deletes it.
 */
#include <gmock/gmock.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/saved_document.h"
#include "base/files/temporary_directory.h"
#include "desktop/cards/card_records.h"
#include "desktop/commands.h"

namespace brask {
namespace {

using testing::HasSubstr;

class DesktopCardsTest : public testing::Test {
 protected:
  DesktopCardsTest() {
    add_desktop_card_commands(router, cards);
    // Written after `cards` was made, so the document has to read its file when a command first
    // needs it. "glow" is a member that the record doesn't know.
    replace_file(files / "cards.json", R"({"cards":[{"id":"a","title":"A","visible":true,
      "alwaysOnTop":false,"createdAtMs":1,"updatedAtMs":1,"desktopPinned":true,"glow":3,
      "template":{"kind":"checklist","items":[{"id":"x","text":"Buy milk"}]},
      "dataSource":{"kind":"command","parse":"json","command":"echo '{\"n\": 1}'"}}]})");
  }
  // An error comes back as its message, so tests compare failures and results in the same way.
  Json call(std::string_view command, const Json& params = {}) {
    const Reply reply = router.dispatch(command, params, events);
    const auto* error = std::get_if<RpcError>(&reply);
    return error ? Json(error->message) : std::get<Json>(reply);
  }

  const TemporaryDirectory files;
  const EventBus events{32};
  SavedDocument<DesktopCards> cards{files / "cards.json"};
  // Declared last and so destroyed first, while the cards that its handlers refer to still exist.
  Router router;
};

TEST_F(DesktopCardsTest, ChangeWithoutLosingWhatOthersWrote) {
  // The blanks around the id are meant: it is found without them.
  const Json done =
      call("desktop_card_set_checklist_item", {{"cardId", " a "}, {"itemId", "x"}, {"done", true}});
  EXPECT_EQ((*done["template"]["items"].array())[0]["done"], Json(true));
  // Asks for both at once; being on top wins, and the pin is taken off.
  const Json on_top = call("desktop_card_set_always_on_top",
                           {{"id", "a"}, {"alwaysOnTop", true}, {"desktopPinned", true}});
  EXPECT_EQ(on_top["desktopPinned"], Json(false));
  EXPECT_THAT(*read_file(files / "cards.json"), HasSubstr("\"glow\": 3"));
  EXPECT_EQ(call("desktop_card_set_visible", {{"id", "a"}, {"visible", "true"}}),
            Json("Missing 'visible' boolean parameter"));
}

TEST_F(DesktopCardsTest, ShowWhatTheirCommandSays) {
  // The source says "json", so the printed text arrives as an object and not as a string.
  EXPECT_EQ(call("desktop_card_refresh", {{"id", "a"}})["lastData"]["value"], Json({{"n", 1}}));
  cards.change([](DesktopCards& all) {
    all.cards[0].data_source = Json({{"kind", "command"}, {"command", "exit 3"}});
  });
  EXPECT_EQ(call("desktop_card_refresh", {{"id", "a"}})["lastData"]["error"],
            Json("Command exited with code 3"));
  EXPECT_EQ(call("desktop_card_delete", {{"id", "a"}}), Json());
  EXPECT_EQ(call("desktop_card_get", {{"id", "a"}}), Json("Desktop card 'a' not found"));
}

}  // namespace
}  // namespace brask
