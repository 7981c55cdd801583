// github_proof: what proves to a relay who the user is. The application has signed him in with his
// GitHub account, and left the tokens in a vault of this machine.
#pragma once

#include <string>

namespace brask {

struct GithubProof {
  std::string access_token;
  std::string user_id;  // by which relays know him
  std::string login;
};

// A token that is about to end is renewed first. Tokens that the account service doesn't take any
// more are forgotten. Throws Failure, "Sign in to continue" when there are none.
GithubProof github_proof();

}  // namespace brask
