#pragma once

#include "foundation/bytes.hpp"
#include "foundation/result.hpp"
#include "integrations/ct_hub/xml_signature.hpp"

namespace vezuz_izev::ct_hub {

// What a SignXml call asks for, once its fields have passed.
struct SignXmlOrder {
  std::string request_id;  // as it was sent, with the spaces around it
  std::string serial;      // the same
  SignXmlTarget target;
  Bytes xml;  // UTF-8, not empty
};

// Takes its time over a large body.
Result<SignXmlOrder> read_sign_xml_order(std::string_view body);

}  // namespace vezuz_izev::ct_hub
