#pragma once

#include "foundation/result.hpp"
#include "viri-token/error.hpp"

// What went wrong at a token, in words for the person who holds it.
namespace vezuz_izev {

ServiceError token_service_error(const ViriTokenError& error);

// For a signature that was asked for: a token that was there and spoke has refused it.
ServiceError signing_error(const ViriTokenError& error);

}  // namespace vezuz_izev
