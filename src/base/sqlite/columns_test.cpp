/*
 * Sends C++ records into SQLite tables and back, to check that each kind of member survives. A
 * record's columns() template names its columns once for both ways: insert_row and update_row
 * store them, columns_of builds the SELECT list, and readable_rows, all_rows or one_row turn rows
 * into records again. The tests share an in-memory database and two records, one filled and one
 * almost empty.
 */
#include "base/sqlite/columns.h"

#include <gmock/gmock.h>

#include "base/json/record_code.h"

namespace brask {

enum class NoteColor { yellow, blue };
constexpr auto words(NoteColor) { return std::array{"yellow", "blue"}; }

struct NotePlace {
  std::int64_t line = 0;

  bool operator==(const NotePlace&) const = default;
  static void fields(auto& f, auto& it) { f("line", it.line, required); }
};
template struct RecordCode<NotePlace>;

struct ColumnNote {
  std::string id;
  // Blue isn't the first enumerator, so a fallback to this default can be told from a zeroed
  // value.
  NoteColor color = NoteColor::blue;
  NoteColor border{};
  std::optional<NoteColor> shade;
  bool pinned = true;
  std::uint8_t size = 0;
  std::optional<double> weight;
  std::optional<std::string> topic;
  std::vector<std::string> tags;
  std::vector<NotePlace> places;
  std::optional<NotePlace> place;
  std::optional<Json> extra;

  bool operator==(const ColumnNote&) const = default;
  // Names ending in _json hold JSON text. border is required: an unknown word there costs the
  // whole row, while color falls back to its default.
  static void columns(auto& f, auto& it) {
    f("id", it.id);
    f("color", it.color);
    f("border", it.border, required);
    f("shade", it.shade);
    f("pinned", it.pinned);
    f("size", it.size);
    f("weight", it.weight);
    f("topic", it.topic);
    f("tags_json", it.tags);
    f("places_json", it.places);
    f("place_json", it.place);
    f("extra_json", it.extra);
  }
};

struct FiledNote {
  const ColumnNote& note;
  std::string folder;

  static void columns(auto& f, auto& it) {
    ColumnNote::columns(f, it.note);
    f("folder", it.folder);
  }
};

// As an application gets it, and a table has it.
struct SentNote {
  std::string id;
  std::optional<std::string> short_title;
  std::optional<NotePlace> first_place;
  std::vector<std::string> tags;
  bool unread = false;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("unread", it.unread);
    f("shortTitle", it.short_title, null_when_absent);
    f("firstPlace", it.first_place);
    f("tags", it.tags, omit_if(it.tags.empty()));
  }
  static void columns(auto& f, auto& it) {
    // Names come from fields(): shortTitle becomes short_title, and firstPlace, being a record,
    // first_place_json. The list overrides that: tags is called labels, without a suffix, and the
    // empty name leaves unread out.
    as_in_json(f, it, {{"tags", "labels"}, {"unread", ""}});
  }
};

namespace {

class ColumnsTest : public testing::Test {
 protected:
  // In another order than the record has them.
  void SetUp() override {
    // Without declared types SQLite keeps values as they are bound, and a primary key that isn't
    // INTEGER may be NULL, which the damage test needs.
    database.run_script(
        "CREATE TABLE notes(folder, extra_json, place_json, places_json, tags_json, topic, weight, "
        "size, pinned, shade, border, color, id PRIMARY KEY)");
  }
  std::vector<ColumnNote> notes() {
    Query rows(database, "SELECT " + columns_of<ColumnNote>("n") + " FROM notes AS n ORDER BY id");
    return readable_rows<ColumnNote>(rows);
  }

  Database database;
  // Each member differs from its default, so that a lost one would show. The empty topic must not
  // turn into NULL, nor the JSON null in extra into an absent value.
  const ColumnNote full{.id = "a",
                        .color = NoteColor::yellow,
                        .border = NoteColor::blue,
                        .shade = NoteColor::blue,
                        .pinned = false,
                        .size = 7,
                        .weight = 0.5,
                        .topic = "",
                        .tags = {"x", "\"y\""},
                        .places = {{1}, {2}},
                        .place = NotePlace{3},
                        .extra = Json()};
  const ColumnNote bare{.id = "b"};
};

TEST_F(ColumnsTest, EveryKindOfValueComesBack) {
  insert_row(database, "notes", full);
  insert_row(database, "notes", FiledNote{bare, "home"});
  EXPECT_THAT(notes(), testing::ElementsAre(full, bare));
  EXPECT_EQ(database.number("SELECT 1 FROM notes WHERE id = 'b' AND folder = 'home' AND color = "
                            "'blue' AND pinned = 1 AND tags_json = '[]' AND extra_json IS NULL"),
            1);
  EXPECT_EQ(database.number("SELECT 1 FROM notes WHERE extra_json = 'null' AND places_json = "
                            "'[{\"line\":1},{\"line\":2}]'"),
            1);
}

TEST_F(ColumnsTest, WritesOverAllButWhatIsKept) {
  insert_row(database, "notes", full);
  ColumnNote next = bare;
  next.id = full.id;
  insert_row(database, "notes", next,
             "ON CONFLICT(id) DO UPDATE SET " + replacing_all_but<ColumnNote>({"id", "topic"}));
  next.topic = full.topic;
  EXPECT_THAT(notes(), testing::ElementsAre(next));

  ColumnNote last = full;
  last.id = "elsewhere";
  // The last text continues the SET list, hence its comma, and its values follow the record's. id
  // and size aren't written: the row stays 'a' with size 0.
  EXPECT_EQ(
      update_row(database, "notes", last, {"id", "size"}, ", folder = ? WHERE id = ?", "f", "a"),
      1);
  last.id = full.id;
  last.size = next.size;
  EXPECT_THAT(notes(), testing::ElementsAre(last));
  EXPECT_EQ(update_row(database, "notes", last, {"id"}, "WHERE folder = ?", "none"), 0);
}

TEST_F(ColumnsTest, DamageCostsAsLittleAsItCan) {
  insert_row(database, "notes", full);
  // Each value is made good on its own: 300 becomes 255, the largest size, and only the 1 is
  // dropped from the tags.
  database.run(
      "UPDATE notes SET color = 'green', shade = 'green', size = 300, tags_json = '[\"x\", 1]', "
      "places_json = '[{}]', place_json = '{', extra_json = '{'");
  ColumnNote left = full;
  left.color = ColumnNote().color;
  left.shade.reset();
  left.size = 255;
  left.tags = {"x"};
  left.places.clear();
  left.place.reset();
  left.extra.reset();
  EXPECT_THAT(notes(), testing::ElementsAre(left));

  insert_row(database, "notes", bare);
  // Nothing can stand in for these, so readable_rows leaves the row out, and all_rows throws.
  for (const char* damage : {"border = 'green'", "topic = 5", "id = NULL"}) {
    SCOPED_TRACE(damage);
    // Takes the damage back after each round, so that the three don't add up.
    Transaction taken_back(database);
    database.run("UPDATE notes SET " + std::string(damage) + " WHERE id = 'a'");
    EXPECT_THAT(notes(), testing::ElementsAre(bare));
    Query rows(database, "SELECT " + columns_of<ColumnNote>() + " FROM notes");
    EXPECT_THROW(all_rows<ColumnNote>(rows), Failure);
  }
}

TEST_F(ColumnsTest, AreCalledAsInJson) {
  EXPECT_EQ(columns_of<SentNote>(), "id, short_title, first_place_json, labels");
  database.run_script("CREATE TABLE sent(id, short_title, first_place_json, labels)");
  insert_row(database, "sent", SentNote{"a", "Milk", NotePlace{7}, {"b"}});
  Query row(database, "SELECT " + columns_of<SentNote>() + " FROM sent");
  const auto sent = one_row<SentNote>(row);
  EXPECT_EQ(sent->short_title, "Milk");
  EXPECT_EQ(sent->first_place, NotePlace{7});
  EXPECT_THAT(sent->tags, testing::ElementsAre("b"));
}

}  // namespace
}  // namespace brask
