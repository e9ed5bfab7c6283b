#pragma once

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "services/services.hpp"
#include "tests/support/page.hpp"
#include "tests/support/signing_setup.hpp"

// A program that has documents signed, and both services on free ports.
namespace vezuz_izev::testing {

inline const std::string XML_PROFILE = "urn:zarvo:profile:dss-x:xml-xades-baseline-b:1";
inline const std::string PDF_PROFILE = "urn:zarvo:profile:dss-x:pdf-pades-baseline-b:1";

inline std::string body_for(std::string_view profile, std::string_view type, std::string_view media,
                            ByteView document, std::string_view id) {
  return fmt::format(R"({{"profile":["{}"],"reqID":"{}","optInp":{{"sigType":"{}"}},)"
                     R"("inDocs":{{"doc":[{{"ID":"d1","b64Data":{{"mimeType":"{}","val":"{}"}}}}]}}}})",
                     profile, id, type, media, base64(document));
}

inline std::string xml_body(std::string_view xml, std::string_view id = new_uuid()) {
  return body_for(XML_PROFILE, "urn:ietf:rfc:3275", "text/XML", as_bytes(xml), id);
}

inline std::string pdf_body(ByteView pdf, std::string_view id = new_uuid()) {
  return body_for(PDF_PROFILE, "urn:ietf:rfc:3369", "application/PDF", pdf, id);
}

inline std::string replaced(std::string text, std::string_view before, std::string_view after) {
  return text.replace(text.find(before), before.size(), after);
}

// The usual ones, with `changes` in their place; "-" takes one away.
inline HttpHeaders headers_with(const HttpHeaders& changes = {}) {
  HttpHeaders wanted{{"X-Signer-Origin", "HTTP://LOCALHOST:3000/"},
                     {"Content-Type", "application/json"},
                     {"X-Signer-File-Name", "UTF-8''h%C3%B3a%20%C4%91%C6%A1n"}};
  for (const auto& [name, value] : changes) wanted.set(name, value);
  HttpHeaders headers;
  for (const auto& [name, value] : wanted)
    if (value != "-") headers.add(name, value);
  return headers;
}

inline HttpResponse post(const Listener& listener, std::string_view body, const HttpHeaders& changes = {}) {
  return listener.request("POST", "/v1/sign", headers_with(changes), body);
}

// "400 Requester invalid_json: the message", or "200".
inline std::string verdict(const HttpResponse& response) {
  if (response.status == 200) return "200";
  const Json reply = parse_json(response.body).value();
  const auto last_part = [](const std::string& urn) { return urn.substr(urn.rfind(':') + 1); };
  return fmt::format(
      "{} {} {}: {}", response.status, replaced(last_part(text_at(reply, {"result", "maj"})), "Error", ""),
      last_part(text_at(reply, {"result", "min"})), text_at(reply, {"result", "msg", "value"}));
}

inline Bytes document_in(const HttpResponse& response) {
  if (response.status != 200) throw std::runtime_error(verdict(response));
  const Json reply = parse_json(response.body).value();
  const Json& first = reply.find("optOutp")->find("docWithSignature")->array()->at(0);
  return decode_base64(text_at(first, {"doc", "b64Data", "val"})).value();
}

template <class Setup = SigningSetup>
struct Services : Setup {
  SigningRequestRecord last_request() { return this->service->store->list_recent_requests(1).value().at(0); }

  Runtime runtime;
  Listener xml{runtime, xml_signer_rules(this->service)};
  Listener pdf{runtime, pdf_signer_rules(this->service)};
};

}  // namespace vezuz_izev::testing
