#pragma once

#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "integrations/dvc/dvc.hpp"
#include "tests/support/home.hpp"
#include "tests/support/page.hpp"
#include "tests/support/signing_setup.hpp"

namespace vezuz_izev::testing {

// Of two equal keys the last counts, so a case only adds what it changes.
inline std::string changed(JsonObject request, const JsonObject& changes) {
  for (const JsonMember& member : changes.members()) request.add(member.name, member.value);
  return write_json(request);
}

inline std::string failed(std::string_view code, std::string_view message) {
  return R"({"CERT":"","CERT_CHAIN":"","CODE":)" + write_json(code) + R"(,"MESSAGE":)" + write_json(message) +
         R"(,"PIN_CODE":"","SIGNED_CONTENT":"","SUCCESS":"FALSE"})";
}

inline constexpr char REGISTER[] = "NTDT_CER_001", SIGN[] = "OFFLINE_XML_SIGN_002",
                      UPLOAD[] = "OFFLINE_XML_SIGN_003";
inline constexpr char SIGNED[] = R"({"CODE":"OFFLINE_XML_SIGN_002","SUCCESS":"TRUE"})";

struct TaxPortal : HomeTest, SigningSetup {
  static std::string registration(std::string_view xml, const JsonObject& changes = {}) {
    return changed({{"CODE", REGISTER},
                    {"GDT_SIGN_PATH", "/R/D"},
                    {"BANK_SIGN_PATH", ""},
                    {"BASE64_VALUE", base64(as_bytes(xml))},
                    {"TIN_VALID", "0101234567"},
                    {"TIMEZONE_SIGNING", "Asia/Ho_Chi_Minh"},
                    {"SERIAL_NUMBER", ""},
                    {"DATE_SIGNING", "13/12/2026"}},
                   changes);
  }

  std::string signing(const JsonObject& changes = {}) const {
    return changed({{"CODE", SIGN},
                    {"URL_FILE_NAME", file},
                    {"XPATH_DATA", "/R/D"},
                    {"XPATH_SIGN", "/R/S"},
                    {"TIN_VALID", "0101234567"},
                    {"TIMEZONE_SIGNING", "Asia/Ho_Chi_Minh"},
                    {"SERIAL_NUMBER", ""},
                    {"DATE_SIGNING", "13/12/2026"}},
                   changes);
  }

  std::string upload(std::string_view url, const JsonObject& changes = {}) const {
    return changed({{"CODE", UPLOAD},
                    {"URL_FILE_NAME", file},
                    {"REQUEST_URL_ACTION", url},
                    {"CHUNKSIZE", "1000000"},
                    {"UPLOADED_FILE_NAME", "hồ sơ 7"},
                    {"COOKIE_NAME", "JSESSIONID"},
                    {"COOKIE_VALUE", "đ=1"}},
                   changes);
  }

  const std::string file = home / "tờ khai.xml";
  Runtime runtime;
  Listener listener{runtime, tax_portal_rules(service)};
  Page page = listener.open("/plugin/sign");
};

}  // namespace vezuz_izev::testing
