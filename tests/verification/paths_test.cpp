#include "verification/paths.hpp"

#include <gmock/gmock.h>

#include "verifying.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::ElementsAre;

constexpr std::uint8_t PRINTABLE = 19, VISIBLE = 26, BMP = 30;

struct Paths : Verifying {
  std::string status(const std::vector<Issued>& certificates, const char* at = "2030-01-01T00:00:00Z") {
    std::string text = verify(certificates, {.online = false, .check_at = parse_rfc3339(at)}).chain.status;
    constexpr std::string_view FAILED = "certificate path validation failed: ";
    return text.starts_with(FAILED) ? text.replace(0, FAILED.size(), "...") : text;
  }

  std::vector<Issued> through(const Profile& intermediate, const Profile& person = {"Person"}) const {
    const Issued issuer = root.issue(intermediate);
    return {issuer.issue(person), issuer};
  }

  std::vector<Issued> ladder(int intermediates) const {
    std::vector<Issued> path{root};
    for (int i = 0; i < intermediates; ++i)
      path.push_back(path.back().issue(authority("CA " + std::to_string(i))));
    path.front() = path.back().issue({"Person"});
    return path;
  }
};

// The same key under a name that is written in another way.
Issued renamed(Issued issuer, const Profile& name) {
  issuer.subject = Issued::root(name).subject;
  return issuer;
}

Profile with(Profile profile, auto change) {
  change(profile);
  return profile;
}

TEST_F(Paths, say_which_rule_a_certificate_breaks) {
  const Profile ca = authority("CA");
  const Issued last = root.issue({"Last", {"basicConstraints=critical,CA:TRUE,pathlen:0"}});
  const Issued below_last = last.issue(ca);
  const Issued issuer = root.issue(ca), forger = Issued::root(ca);
  const struct {
    std::vector<Issued> certificates;
    std::string status;
  } cases[] = {
      {{root.issue({"Person", {"keyUsage=nonRepudiation"}}), issuer}, "valid"},
      {ladder(7), "valid"},
      {ladder(8), "...no path to a trusted anchor"},
      {{issuer.issue({"Person"})}, "...no path to a trusted anchor"},
      {{forger.issue({"Person"}), issuer}, "...signature invalid at chain index 0"},
      {{Issued::root(authority("Root")).issue({"Person"})}, "...signature invalid at chain index 0"},
      {{Issued::root({"Root"})}, "...no path to a trusted anchor"},
      {{forger.issue({"Person"}), forger, forger},
       "...duplicate certificate (issuer+serial) at chain indices 1 and 2"},
      {through({"CA"}), "...certificate at index 1 is not a CA"},
      {through({"CA", {"keyUsage=keyCertSign"}}), "...certificate at index 1 is not a CA"},
      {through(authority("CA", {"keyUsage=cRLSign"})), "...keyCertSign missing at chain index 1"},
      {{below_last.issue({"Person"}), below_last, last}, "...path length exceeds maximum"},
      {through(authority("CA", {"1.2.3=critical,DER:0500"})),
       "...unhandled critical extension at chain index 1"},
      {through(authority("CA", {"subjectAltName=DER:0500"})), "...malformed certificate at chain index 1"},
      {through(authority("CA", {"nameConstraints=permitted;DNS:a.vn"}), {"b.vn"}), "valid"},
      {through(authority("CA", {"nameConstraints=permitted;DNS:a.vn"}),
               {"Person", {"subjectAltName=DNS:b.vn"}}),
       "...name constraints violated at certificate index 0"},
      {through(authority("CA", {"policyConstraints=requireExplicitPolicy:0", "certificatePolicies=1.2.3"}),
               {"Person", {"certificatePolicies=1.2.3"}}),
       "valid"},
      {through(authority("CA", {"policyConstraints=requireExplicitPolicy:0", "certificatePolicies=1.2.3"})),
       "...certificate policy violation at chain index 0"},
      {through(ca, {.name = "Person", .digest = "SHA1"}),
       "...signature algorithm not allowed at chain index 0"},
      {through(with(ca, [](Profile& p) { p.key = rsa_key(1024); })), "...RSA key too small at chain index 1"},
      {through(with(ca, [](Profile& p) { p.valid_until = "20291231235959Z"; })),
       "...validity period check failed at chain index 1"},
      {through(ca, {"Person", {"keyUsage=keyCertSign,cRLSign"}}),
       "certificate KeyUsage does not permit digital signatures"},
      {through(ca, {"Person", {"keyUsage=digitalSignature", "keyUsage=digitalSignature"}}),
       "certificate KeyUsage does not permit digital signatures"},
  };
  for (std::size_t row = 0; row < std::size(cases); ++row)
    EXPECT_EQ(status(cases[row].certificates), cases[row].status) << "row " << row;
}

TEST_F(Paths, include_both_ends_of_a_validity) {
  const Issued person =
      root.issue({.name = "Person", .valid_from = "20210101000000Z", .valid_until = "20220101000000Z"});
  EXPECT_EQ(status({person}, "2020-12-31T23:59:59Z"), "certificate is outside its validity period");
  EXPECT_EQ(status({person}, "2021-01-01T00:00:00Z"), "valid");
  EXPECT_EQ(status({person}, "2022-01-01T00:00:00Z"), "valid");
  EXPECT_EQ(status({person}, "2022-01-01T00:00:01Z"), "certificate is outside its validity period");
}

TEST_F(Paths, link_names_however_they_are_written) {
  const Issued issuer = root.issue(authority("Viet CA"));
  const auto issued_as = [&](std::string name, std::uint8_t tag) {
    return status({renamed(issuer, {.name = std::move(name), .name_tag = tag}).issue({"Person"}), issuer});
  };
  EXPECT_EQ(issued_as("  VIET   ca ", PRINTABLE), "valid");
  EXPECT_EQ(issued_as("Viet CA", VISIBLE), "valid");
  EXPECT_EQ(issued_as(std::string("\0V\0i\0e\0t\0 \0C\0A", 14), BMP), "valid");
  EXPECT_EQ(issued_as("VietCA", PRINTABLE), "...no path to a trusted anchor");

  const auto damaged = verify({root.issue({"Nguy\xE1n"})}, {.online = false});
  EXPECT_EQ(damaged.certificate.subject, "<X509Error: Invalid X.509 name>");
  EXPECT_THAT(damaged.chain.certificates, ElementsAre("2.5.4.3=#0c064e677579e16e,C=VN"));
  EXPECT_TRUE(damaged.chain.trusted);
}

TEST_F(Paths, try_namesakes_in_turn_whatever_their_key_identifiers_say) {
  const Issued old_key = root.issue(authority("CA", {"subjectKeyIdentifier=01"}));
  const Issued new_key = old_key.issue(authority("CA"));
  const Issued person = new_key.issue({"Person", {"authorityKeyIdentifier=DER:3003800101"}});
  const auto chain =
      verify({person, Issued::root(authority("CA")), old_key, new_key}, {.online = false}).chain;
  EXPECT_EQ(chain.status, "valid");
  EXPECT_EQ(chain.depth, 2u);
  EXPECT_THAT(chain.certificates, ElementsAre("CN=Person,C=VN", "CN=CA,C=VN", "CN=CA,C=VN"));
  EXPECT_EQ(chain.trust_anchor_subject, "CN=Root,C=VN");
}

TEST_F(Paths, take_of_a_root_only_its_name_key_and_name_constraints) {
  const Issued odd =
      Issued::root({.name = "Root",
                    .extensions = {"basicConstraints=critical,CA:FALSE", "1.2.3=critical,DER:0500",
                                   "nameConstraints=excluded;DNS:b.vn"},
                    .valid_until = "20200102000000Z",
                    .digest = "SHA1"});
  trust(root.pem() + odd.pem());
  EXPECT_EQ(status({root.issue({"Person"})}), "valid");
  EXPECT_EQ(status({odd.issue({"Person"})}), "valid");
  EXPECT_EQ(status({root}), "valid");
  trust(odd.pem());
  EXPECT_EQ(status({odd.issue({"Person", {"subjectAltName=DNS:b.vn"}})}),
            "...name constraints violated at certificate index 0");
  trust("");
  EXPECT_EQ(status({root}), "system trust store has no usable trust anchors");
}

// Whoever verifies them is told their names and serial number again, each byte as up to seven.
TEST_F(Paths, hold_only_certificates_with_names_of_a_bearable_length) {
  const auto is_read = [&](const Profile& person) {
    return Runtime().run(verify_certificate({root.issue(person).base64(), {}, false}, verifier)).has_value();
  };
  EXPECT_TRUE(is_read({std::string(16'000, '\1')}));
  EXPECT_FALSE(is_read({std::string(17'000, '\1')}));
  EXPECT_TRUE(is_read({.name = "Person", .serial_hex = std::string(2000, '1')}));
  EXPECT_FALSE(is_read({.name = "Person", .serial_hex = std::string(2100, '1')}));
}

TEST_F(Paths, are_not_searched_for_a_caller_who_has_gone) {
  using verification::PathCertificate;
  const auto path = through(authority("CA"));
  const std::vector intermediates{PathCertificate::parse(path[1].der).value()};
  std::stop_source caller;
  const auto search = [&] {
    return find_trusted_path(PathCertificate::parse(path[0].der).value(), intermediates,
                             verifier->trust_anchors, intermediates[0].not_before)
        .has_value();
  };
  const WantedWork work(caller.get_token());
  EXPECT_TRUE(search());
  caller.request_stop();
  EXPECT_THROW(search(), WorkUnwanted);
}

}  // namespace
}  // namespace vezuz_izev::testing
