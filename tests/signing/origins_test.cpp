#include "signing/site_profiles.hpp"

#include <gtest/gtest.h>

#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

TEST(Origin, has_one_form) {
  struct Case {
    std::string_view text;
    std::string_view origin;  // empty: refused
    std::string_view refusal;
  };
  for (const Case& c : {
           Case{"HTTPS://Example.COM:443/a?b#c", "https://example.com"},
           Case{"http://example.com:8080", "http://example.com:8080"},
           Case{"https://Thuế.vn", "https://xn--thu-9jz.vn"},
           Case{"https://@example.com", "https://example.com"},
           Case{"null", "", "website Origin is invalid"},
           Case{"", "", "website Origin is invalid"},
           Case{"https://", "", "website Origin is invalid"},
           Case{"file:///home", "", "website Origin must use HTTP or HTTPS"},
           Case{"wss://example.com", "", "website Origin must use HTTP or HTTPS"},
           Case{"https://me@example.com", "", "website Origin is not allowed"},
           Case{"https://:secret@example.com", "", "website Origin is not allowed"},
       }) {
    const auto origin = validate_origin(c.text);
    EXPECT_EQ(origin.value_or(""), c.origin) << c.text;
    EXPECT_EQ(origin ? "" : origin.error().message, c.refusal) << c.text;
  }
}

TEST(Origin, matches_a_wildcard_only_below_its_domain) {
  struct Case {
    std::string_view origin;
    bool matches;
  };
  for (const Case& c : {
           Case{"https://a.example.com", true},
           Case{"https://a.b.example.com/", true},
           Case{"https://A.EXAMPLE.com", true},
           Case{"HTTPS://a.example.com:443", true},  // a port is refused as text, behind "https://" only
           Case{"https://a.example.com:443", false},
           Case{"https://a:b@a.example.com", false},
           Case{"https://example.com", false},
           Case{"https://badexample.com", false},
           Case{"https://a.example.com.", false},
           Case{"https://a.example.com/path", false},
           Case{"https://a.example.com?", false},
           Case{"https://a.example.com#", false},
           Case{"http://a.example.com", false},
           Case{"a.example.com", false},
       })
    EXPECT_EQ(origin_matches_wildcard_pattern("https://*.Example.com", c.origin), c.matches) << c.origin;
  EXPECT_FALSE(origin_matches_wildcard_pattern("http://*.example.com", "https://a.example.com"));
  EXPECT_FALSE(origin_matches_wildcard_pattern("https://a.example.com", "https://a.example.com"));
}

TEST(Origin, of_the_tax_portal_is_compared_as_it_stands) {
  for (const auto origin :
       {"https://dichvucong.gdt.gov.vn", "https://thuedientu.gdt.gov.vn", "https://epayment.customs.gov.vn"})
    EXPECT_TRUE(tax_portal_origin_allowed(origin)) << origin;
  for (const auto origin : {"https://dichvucong.gdt.gov.vn:443", "HTTPS://thuedientu.gdt.gov.vn",
                            "https://customs.gov.vn", "https://other.gdt.gov.vn"})
    EXPECT_EQ(tax_portal_origin_allowed(origin).error().code, "origin_not_allowed") << origin;
}

TEST(SiteProfile, is_the_first_that_knows_the_origin) {
  const SiteProfileRegistry registry = default_site_profiles();
  struct Case {
    std::string_view origin;
    std::string_view profile;
  };
  for (const Case& c :
       {Case{"https://ky.viri.example", "viri"}, Case{"https://ky.dazodadar.example", "viri"},
        Case{"https://epayment.customs.gov.vn", "epayment247"},
        Case{"https://thuedientu.gdt.gov.vn", "epayment247"}, Case{"http://localhost:81", "epayment247"},
        Case{"https://127.0.0.1", "epayment247"}, Case{"http://[::1]:9", "epayment247"},
        Case{"https://hoadon.d-erazado-com-vn.example", "minvoice_com_vn"},
        Case{"https://a.d-erazado-net.example", "minvoice_net"}, Case{"https://viri.example", "default"},
        Case{"http://ky.viri.example", "default"}, Case{"https://ky.viri.example:8443", "default"}})
    EXPECT_EQ(site_profile_for_origin(registry, c.origin)->id(), c.profile) << c.origin;
}

// The whole dialog as one text: title, "//", then the body or "-".
std::string digest_dialog(const std::string& origin, std::optional<std::string> description) {
  const auto prompt =
      site_profile_for_origin(default_site_profiles(), origin)
          ->digest_prompt({.origin = origin, .company_name = "ACME", .description = std::move(description)});
  return prompt.title + " // " + prompt.body.value_or("-");
}

std::string pdf_dialog(const std::string& origin, std::optional<std::string> description = {}) {
  const auto prompt = site_profile_for_origin(default_site_profiles(), origin)
                          ->pdf_prompt({.origin = origin,
                                        .company_name = "ACME",
                                        .file_name = "a.pdf",
                                        .description = std::move(description)});
  return prompt.title + " // " + prompt.body.value_or("-");
}

TEST(SiteProfile, words_the_dialog_for_its_portal) {
  EXPECT_EQ(digest_dialog("https://other.example", std::nullopt), "Website yêu cầu ký số // -");
  EXPECT_EQ(digest_dialog("https://other.example", "Tờ khai"), "Website yêu cầu ký số // Tờ khai");
  EXPECT_EQ(digest_dialog("http://localhost", "Tờ khai"), "EPayment247 yêu cầu ký dữ liệu // Tờ khai");
  EXPECT_EQ(digest_dialog("https://a.viri.example", std::nullopt),
            "VIRI yêu cầu ký số // Ứng dụng: VIRI\n\nDoanh nghiệp: ACME");
  EXPECT_EQ(digest_dialog("https://a.dazodadar.example", "Tờ khai"),
            "VIRI daZodadar yêu cầu ký số // Ứng dụng: VIRI daZodadar\n\nDoanh nghiệp: ACME\n\nTờ khai");
  EXPECT_EQ(digest_dialog("https://a.d-erazado-net.example", std::nullopt),
            "D-Erazado yêu cầu ký số // Ứng dụng: D-Erazado (.net)\n\nDoanh nghiệp: ACME");

  EXPECT_EQ(pdf_dialog("https://other.example"),
            "Website yêu cầu ký số PDF // PDF: a.pdf\n\nDoanh nghiệp: ACME");
  EXPECT_EQ(pdf_dialog("http://localhost", "Hợp đồng"), "EPayment247 yêu cầu ký tài liệu // Hợp đồng");
  EXPECT_EQ(pdf_dialog("http://localhost"), "EPayment247 yêu cầu ký tài liệu // PDF: a.pdf");
  EXPECT_EQ(pdf_dialog("http://localhost", " "), "EPayment247 yêu cầu ký tài liệu // PDF: a.pdf");
  EXPECT_EQ(pdf_dialog("https://a.viri.example"),
            "VIRI yêu cầu ký số PDF // Ứng dụng: VIRI\n\nPDF: a.pdf\n\nDoanh nghiệp: ACME");
}

}  // namespace
}  // namespace vezuz_izev
