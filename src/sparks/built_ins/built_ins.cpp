/*
 * Makes the one table of the Sparks that come with the program, out of texts held in the headers
 * above. It is built at the first call and then shared by all callers.
 */
#include "sparks/built_ins/built_ins.h"

#include "sparks/built_ins/brask_cinema.css.h"
#include "sparks/built_ins/brask_cinema.html.h"
#include "sparks/built_ins/brask_cinema.js.h"
#include "sparks/built_ins/brask_cinema.json.h"
#include "sparks/built_ins/brask_focus.css.h"
#include "sparks/built_ins/brask_focus.html.h"
#include "sparks/built_ins/brask_focus.js.h"
#include "sparks/built_ins/brask_focus.json.h"
#include "sparks/built_ins/brask_notes.css.h"
#include "sparks/built_ins/brask_notes.html.h"
#include "sparks/built_ins/brask_notes.js.h"
#include "sparks/built_ins/brask_notes.json.h"
#include "sparks/built_ins/brask_wave.css.h"
#include "sparks/built_ins/brask_wave.html.h"
#include "sparks/built_ins/brask_wave.js.h"
#include "sparks/built_ins/brask_wave.json.h"
#include "sparks/built_ins/brask_wave_worker.js.h"
#include "sparks/built_ins/opening.js.h"
#include "sparks/built_ins/ppt_live.css.h"
#include "sparks/built_ins/ppt_live.html.h"
#include "sparks/built_ins/ppt_live.js.h"
#include "sparks/built_ins/ppt_live.json.h"
#include "sparks/built_ins/regex_playground.css.h"
#include "sparks/built_ins/regex_playground.html.h"
#include "sparks/built_ins/regex_playground.js.h"
#include "sparks/built_ins/regex_playground.json.h"

namespace brask {

const std::vector<BuiltInSpark>& built_in_sparks() {
  // Each page script begins with the shared opening, which is why ui_js owns its text while the
  // other fields are views. A change to the opening therefore changes the hash of every entry, and
  // install_built_in takes each for an update even when its version stays.
  const auto page = [](std::string_view script) { return std::string(opening_js).append(script); };
  // The tests pick the notes by their place, index 4, so a new entry belongs at the end. An entry
  // that names no worker gets the empty module from the struct's default.
  static const std::vector<BuiltInSpark> all = {
      {"builtin-regex-playground", 17, regex_playground_json, regex_playground_html,
       regex_playground_css, page(regex_playground_js)},
      {"builtin-ppt-live", 262, ppt_live_json, ppt_live_html, ppt_live_css, page(ppt_live_js)},
      {"builtin-brask-wave", 2, brask_wave_json, brask_wave_html, brask_wave_css,
       page(brask_wave_js), brask_wave_worker_js},
      {"builtin-brask-cinema", 1, brask_cinema_json, brask_cinema_html, brask_cinema_css,
       page(brask_cinema_js)},
      {"builtin-brask-notes", 1, brask_notes_json, brask_notes_html, brask_notes_css,
       page(brask_notes_js)},
      {"builtin-brask-focus", 1, brask_focus_json, brask_focus_html, brask_focus_css,
       page(brask_focus_js)},
  };
  return all;
}

}  // namespace brask
