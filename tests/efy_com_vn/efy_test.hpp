#pragma once

#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "integrations/efy_com_vn/efy_com_vn.hpp"
#include "settings/settings.hpp"
#include "tests/support/page.hpp"
#include "tests/support/signing_setup.hpp"

namespace vezuz_izev::testing {

inline const std::string PORTAL(settings::EFY_PORTAL_ORIGIN);
inline constexpr char GET_CERTIFICATE[] = R"({"SvcName":"efy_GetCertificate","AppCode":"BHXH"})";

// `changes` are members in JSON5. They stand last, so they take the place of the usual ones.
inline std::string sign_request(std::string_view extension, ByteView document, std::string_view changes) {
  return "{SvcName:'efy_Sign',AppCode:'IHD',Data:{IdSession:'7',SerialNumber:'" +
         IdentityOptions().serial_hex +
         "',Name:'Tờ khai 600',NodeSign:'Hoso/CKy',DateSign:'2024-05-02 08:30:00',Taxcode:'0101234567',"
         "Extension:'" +
         std::string(extension) + "',Content:'" + base64(document) + "'," + std::string(changes) + "}}";
}

inline std::string xml_request(std::string_view xml = "<Hoso><CKy/></Hoso>", std::string_view changes = "") {
  return sign_request("xml", as_bytes(xml), changes);
}

inline std::string pdf_request(std::string_view changes = "", ByteView pdf = as_bytes("%PDF-1.7")) {
  return sign_request("pdf", pdf, changes);
}

inline std::string failed(std::string_view message, std::string_view service = "efy_Sign") {
  return write_json(JsonObject{{"SvcName", service}, {"Status", "error"}, {"Description", message}});
}

struct Efy : ::testing::Test, SigningSetup {
  Runtime runtime;
  Listener listener{runtime, efy_com_vn_rules(service)};
  Page page = listener.open("/", {{"Origin", PORTAL}});
};

// Requests, and the words that refuse them.
using Refusals = std::initializer_list<std::pair<std::string, std::string>>;

}  // namespace vezuz_izev::testing
