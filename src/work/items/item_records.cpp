/*
 * Instantiates the JSON code of the item records and gives PatchText a form of its own, which has
 * to stand before the instantiation of UpdateItem that uses it.
 */
#include "work/items/item_records.h"

#include "base/json/record_code.h"

namespace brask {

template <>
struct JsonForm<PatchText> {
  // {"mailState": null} gives a PatchText that holds an empty string, which UpdateItem can tell
  // from a field left out.
  static PatchText read(JsonInput& in) {
    return in.take_null() ? "" : JsonForm<std::string>::read(in);
  }
  static void write(JsonOutput& out, const PatchText& text) {
    JsonForm<std::optional<std::string>>::write(out, text);
  }
};

}  // namespace brask

template struct brask::RecordCode<brask::ItemLink>;
template struct brask::RecordCode<brask::BraskItem>;
template struct brask::RecordCode<brask::ItemEvent>;
template struct brask::RecordCode<brask::ItemEventsPage>;
template struct brask::RecordCode<brask::ItemDetail>;
template struct brask::RecordCode<brask::ItemQuestion>;
template struct brask::RecordCode<brask::CreateItem>;
template struct brask::RecordCode<brask::UpdateItem>;
template struct brask::RecordCode<brask::CommentImage>;
