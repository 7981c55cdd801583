/*
 * Wipes with OPENSSL_cleanse(), because a compiler may drop a plain memset() before memory is
 * freed.
 */
#include "base/crypto/secret.h"

#include <openssl/crypto.h>

namespace brask {

Secret::~Secret() { ::OPENSSL_cleanse(bytes_.data(), bytes_.size()); }

}  // namespace brask
