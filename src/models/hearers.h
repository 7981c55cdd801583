// Hearers: who may hear a text. Whoever lets one go out has to name them, be it to a model or to a
// service for embeddings: what is meant for a model on this machine reaches no other service
// untold.
//
//   model.apply_to(config, catalog.hearers_in_chat(own_model_of(session)));
#pragma once

#include <string_view>

#include "base/net/url.h"

namespace brask {

class Hearers {
 public:
  // The user has chosen the service for this text, or is told of it.
  static Hearers as_chosen() { return Hearers(false); }
  static Hearers here_only() { return Hearers(true); }
  // Of what is meant for the service at that address.
  explicit Hearers(std::string_view address) : here_only_(is_loopback_url(address)) {}

  bool are_here_only() const { return here_only_; }
  bool include(std::string_view address) const { return !here_only_ || is_loopback_url(address); }

  // Those who may hear both of two texts.
  Hearers operator&(Hearers other) const { return Hearers(here_only_ || other.here_only_); }

 private:
  explicit Hearers(bool here_only) : here_only_(here_only) {}
  bool here_only_;
};

}  // namespace brask
