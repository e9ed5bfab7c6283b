#pragma once

#include "services/replies.hpp"

// What a program says in headers. Texts beyond ASCII come as UTF-8'' and percent escapes.
namespace vezuz_izev::services {

// Canonical. `Origin` beats `X-Signer-Origin`, so a web page cannot pass as another.
Outcome<std::string> read_signer_origin(const ServiceFacts& facts, const HttpHeaders& headers);

Outcome<std::string> read_signer_file_name(const HttpHeaders& headers);

// A value that breaks the rules is passed over.
std::string read_signer_token_id(const ServiceFacts& facts, const HttpHeaders& headers);  // empty: none
std::optional<std::string> read_signer_description(const HttpHeaders& headers);           // empty is not none

// The XML service takes just "application/json", and no type such as application/ld+json.
bool has_plain_json_content_type(const HttpHeaders& headers);

}  // namespace vezuz_izev::services
