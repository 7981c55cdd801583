// write_ahead: for databases that several processes read and write all the time.
#pragma once

#include <string>

#include "base/sqlite/database.h"

namespace brask {

// Gives the database a write-ahead log, for good: readers then never wait for a writer. `name` says
// which it is when that can't be done.
void write_ahead(Database& database, const std::string& name);

}  // namespace brask
