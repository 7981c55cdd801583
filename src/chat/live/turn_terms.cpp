/*
 * Instantiates the JSON code of TurnTerms in this one place.
 */
#include "chat/live/turn_terms.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::TurnTerms>;
