#pragma once

#include "services/replies.hpp"

namespace vezuz_izev::services {

struct Base64Data {
  std::string value;
  std::string media_type;
};

struct InputDocument {
  std::string id;
  Base64Data data;
};

struct OptionalInputs {
  std::string signature_type;
  std::optional<std::string> visual_signature_mode;  // these two are the PDF service's
  std::optional<std::string> signature_id;
};

// The body as it was sent.
struct SignRequest {
  std::vector<std::string> profile;
  std::string request_id;
  std::vector<InputDocument> documents;
  std::optional<OptionalInputs> optional_inputs;
};

// What is left of it when every field has been checked.
struct DocumentToSign {
  std::string id;
  Bytes content;
  std::string signature_id;
  VisualSignatureMode visual_signature_mode = VisualSignatureMode::automatic;
};

// Both take their time over a large document.
Outcome<SignRequest> parse_sign_request(const ServiceFacts& facts, const HttpRequest& request);
Outcome<DocumentToSign> validate_sign_request(const ServiceFacts& facts, const SignRequest& request);

}  // namespace vezuz_izev::services
