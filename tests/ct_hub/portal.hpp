#pragma once

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "integrations/ct_hub/ct_hub.hpp"
#include "tests/support/page.hpp"
#include "tests/support/signing_setup.hpp"

// The tax portal's page, and the endpoint on a free port.
namespace vezuz_izev::testing {

inline constexpr char PORTAL[] = "https://dichvucong.gdt.gov.vn";
inline constexpr char GET_CERT[] = "/api/hubclient/GetCert";
inline constexpr char SIGN_XML[] = "/api/hubclient/signxml";
inline const std::string NOTICE = "Dịch vụ công Thuế (CT-Hub): ";

// Asks to sign N into R/C with the usual token; `changes` stand in place of that.
inline std::string order_for(std::string_view xml, const JsonObject& changes = {}) {
  JsonObject order{{"requestId", new_uuid()},
                   {"serinumber", IdentityOptions().serial_hex},
                   {"dataFile", base64(as_bytes(xml))},
                   {"dataBV", JsonArray{"N"}},
                   {"cks", "R/C"}};
  for (const JsonMember& change : changes.members()) order.add(change.name, change.value);
  return write_sorted_json(std::move(order));
}

// "500 the message"
inline std::string verdict(const HttpResponse& response) {
  if (response.status != 200) return fmt::format("HTTP {}", response.status);
  const Json reply = parse_json(response.body).value();
  return text_at(reply, {"status"}) + " " + text_at(reply, {"message"});
}

struct CtHub : ::testing::Test, SigningSetup {
  HttpResponse ask(std::string_view method, std::string_view path, std::string_view body = {}) const {
    return listener.request(method, path, {{"Origin", PORTAL}}, body);
  }
  HttpResponse sign(std::string_view xml, const JsonObject& changes = {}) const {
    return ask("POST", SIGN_XML, order_for(xml, changes));
  }
  SigningRequestRecord last_request() const { return service->store->list_recent_requests(1).value().at(0); }

  Runtime runtime;
  Listener listener{runtime, ct_hub_rules(service)};
};

}  // namespace vezuz_izev::testing
