#pragma once

#include "drivers/records.hpp"
#include "foundation/json.hpp"
#include "signing/store.hpp"

// What pages receive. The members of every object stand in ascending byte order, and an absent value is null.
namespace vezuz_izev::api {

std::string success_reply(std::string_view request_id, JsonObject data);
std::string error_reply(std::string_view request_id, const ServiceError& error);

JsonObject greeting(std::string_view origin);
JsonObject token_record(const TokenCertificateEntry& entry, bool website_authorized);
JsonObject request_record(const SigningRequestRecord& request);

}  // namespace vezuz_izev::api
