// Structs as JSON: one list of members serves reading, writing, defaults and
// error texts.
//
//   // note.h
//   struct Note {
//     std::string id;
//     std::string text;
//     std::optional<std::string> color;
//
//     static void fields(auto& f, auto& note) {
//       f("id", note.id, required);
//       f("text", note.text);
//       f("color", note.color);
//     }
//   };
//
//   // note.cpp
//   #include "base/json/record_code.h"
//   template struct brask::RecordCode<Note>;
//
// Everyone else calls to_json(note), from_json<Note>(value), parse_record<Note>(text)
// and write_record(note), and pays no compile time for it.
