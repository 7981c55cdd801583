// only_checked: a setting that the application reads, and nobody here. It stands in the list of a
// record, in the place of a member, so that what the application couldn't read is refused.
#pragma once

#include <string>
#include <string_view>

#include "base/json/record.h"

namespace brask {

// `usual` holds when it is missing, and tells its type.
template <class T>
void only_checked(auto& f, std::string_view name, T usual, auto... marks) {
  f(name, usual, marks...);
}
void only_checked(auto& f, std::string_view name, const char* usual, auto... marks) {
  only_checked(f, name, std::string(usual), marks...);
}

}  // namespace brask
