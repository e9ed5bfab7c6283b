#pragma once

#include "bridge-protocol/records.hpp"

// Bodies read and held against their rules: `invalid_json` for what is not the record, `invalid_request` for
// a value that it must not have.
namespace vezuz_izev::pkcs11 {

Result<bridge_protocol::LoginRequest> read_login_request(std::string_view body);
Result<bridge_protocol::AgentSignRequest> read_sign_request(std::string_view body);  // but for its digest
Result<bridge_protocol::LogoutRequest> read_logout_request(std::string_view body);

// Alone among them it tells another version apart: `unsupported_protocol`.
Result<bridge_protocol::PrepareRequest> read_prepare_request(std::string_view body);
Result<bridge_protocol::CompleteRequest> read_complete_request(std::string_view body);

}  // namespace vezuz_izev::pkcs11
