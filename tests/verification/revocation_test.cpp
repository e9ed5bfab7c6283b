#include "verification/revocation.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "async/process.hpp"
#include "foundation/der.hpp"
#include "tests/support/stand_in.hpp"
#include "verification/sources.hpp"
#include "verifying.hpp"

namespace vezuz_izev::testing {
namespace {

using namespace std::chrono_literals;
using namespace verification;
using ::testing::HasSubstr;
using ::testing::StartsWith;

const std::string OCSP = "authorityInfoAccess=OCSP;URI:http://ca.example/ocsp";
const std::string CRL = "crlDistributionPoints=URI:http://ca.example/list";

HttpResponse serving(std::string body) {
  return {.body = std::move(body)};
}

// An authority whose answers and lists are made by the OpenSSL command.
class Revocation : public Verifying {
 protected:
  void SetUp() override {
    if (!StandIn::is_possible()) GTEST_SKIP() << "no private network here";
    std::filesystem::current_path(home);
    write(home / "index", "");
  }

  Issued enrol(const Issued& issuer, std::vector<std::string> extensions, bool is_revoked = false) {
    Issued person = issuer.issue({"Person", std::move(extensions)});
    std::ofstream(home / "index", std::ios::app)
        << fmt::format("{0}\t991231235959Z\t{1}\t{2}\tunknown\t/CN={2}\n", is_revoked ? 'R' : 'V',
                       is_revoked ? "210101000000Z,keyCompromise" : "", person.serial_hex);
    return person;
  }

  std::string openssl(const std::string& arguments, const Issued& signer) {
    write(home / "signer", signer.pem() + signer.key_pem());
    const auto run = run_command({.arguments = {"sh", "-c", "rm -f made; openssl " + arguments}}).value();
    EXPECT_TRUE(run.succeeded()) << run.error_output;
    return read(home / "made");
  }

  std::string ocsp_answer(std::string_view request, const Issued& issuer, const Issued& signer,
                          const std::string& options = "-nmin 60") {
    write(home / "request", request);
    write(home / "issuer", issuer.pem());
    return openssl("ocsp -index index -CA issuer -rsigner signer -reqin request -respout made " + options,
                   signer);
  }

  Answer responder(const Issued& issuer, const Issued& signer, const std::string& options = "-nmin 60") {
    return [=, this](const HttpRequest& request) {
      return serving(ocsp_answer(request.body, issuer, signer, options));
    };
  }

  // In PEM.
  std::string list(const Issued& signer, const std::string& extensions = "",
                   const std::string& options = "") {
    write(home / "settings",
          "[ca]\ndatabase=index\ndefault_md=sha256\ndefault_crl_days=1\n[list]\n" + extensions);
    return openssl(
        "ca -gencrl -config settings -name ca -crlexts list -cert signer -keyfile signer -out made " +
            options,
        signer);
  }

  // "good by ocsp", or why it is unknown.
  std::string outcome(const Issued& person, const Issued& issuer) {
    const auto found = verify({person, issuer}, {}).revocation;
    if (!found.method) return found.detail.value_or("");
    return (found.status == RevocationStatus::good ? "good by " : "revoked by ") + *found.method;
  }

  const Issued ca = root.issue(authority("CA", {"keyUsage=keyCertSign,cRLSign"}));
};

TEST_F(Revocation, is_asked_of_the_responder_first_and_always_for_now) {
  const Issued good = enrol(root, {OCSP, CRL}), revoked = enrol(root, {OCSP, CRL}, true);
  const StandIn server("ca.example",
                       {post("/ocsp", responder(root, root)), get("/list", serving(list(root)))});

  const auto passed = verify({good}, {});
  EXPECT_EQ(passed.decision(), VerificationDecision::valid);
  EXPECT_EQ(passed.revocation.method, "ocsp");
  EXPECT_EQ(passed.revocation.source, "http://ca.example/ocsp");
  EXPECT_EQ(passed.revocation.detail, std::nullopt);

  const auto failed = verify({revoked}, {.check_at = parse_rfc3339("2020-06-01T00:00:00Z")});
  EXPECT_EQ(failed.decision(), VerificationDecision::revoked);
  EXPECT_EQ(failed.revocation.detail, "OCSP responder reports that the certificate is revoked");

  EXPECT_EQ(verify({good}, {.online = false}).decision(), VerificationDecision::indeterminate);
  const auto requests = server.requests();
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(requests[0].headers.first("content-type"), "application/ocsp-request");
  EXPECT_EQ(requests[0].headers.first("accept"), "application/ocsp-response");
  EXPECT_EQ(requests[0].body,
            openssl("ocsp -no_nonce -issuer signer -reqout made -serial 0x" + good.serial_hex, root));
}

TEST_F(Revocation, believes_only_the_issuer_and_whom_it_has_appointed) {
  const Issued person = enrol(ca, {OCSP}), neighbour = enrol(ca, {OCSP}),
               forger = Issued::root(authority("CA"));
  const Profile appointed{"Responder", {"extendedKeyUsage=OCSPSigning"}};
  Profile retired = appointed;
  retired.valid_until = "20210101000000Z";
  const auto about = [&](const Issued& issuer, const Issued& subject) {
    const auto request =
        openssl("ocsp -no_nonce -sha256 -issuer signer -reqout made -serial 0x" + subject.serial_hex, issuer);
    return [answer = ocsp_answer(request, issuer, ca)](const HttpRequest&) { return serving(answer); };
  };
  const std::pair<Answer, std::string> cases[] = {
      {responder(ca, ca, "-nmin 60 -resp_key_id -resp_no_certs"), "good by ocsp"},
      {responder(ca, ca.issue(appointed)), "good by ocsp"},
      {about(ca, person), "good by ocsp"},
      {about(ca, neighbour), "OCSP CertID issuer hashes do not match the expected issuer"},
      {about(forger, person), "OCSP CertID issuer hashes do not match the expected issuer"},
      {responder(ca, forger), "OCSP response signature is invalid"},
      {responder(ca, ca.issue(appointed), "-nmin 60 -badsig"), "OCSP response signature is invalid"},
      {responder(ca, root, "-nmin 60 -resp_no_certs"),
       "OCSP ResponderId does not match the expected issuer identity"},
      {responder(ca, root.issue(appointed)), "responder cert was not issued by the certificate's CA"},
      {responder(ca, forger.issue(appointed)), "CA signature on delegated OCSP responder cert is invalid"},
      {responder(ca, person), "responder cert lacks id-kp-OCSPSigning Extended Key Usage"},
      {responder(ca, ca.issue(retired)),
       "responder cert validity does not include the response's producedAt"},
      {responder(ca, ca, ""), "OCSP response is stale or has no nextUpdate"},
      {responder(root, ca), "OCSP responder returned unknown status"},
      {[](const HttpRequest&) { return serving("\x30\x03\x0A\x01\x03"); },
       "OCSP response is structurally invalid"},
      {[](const HttpRequest&) { return serving("<html>"); }, "OCSP response parse error: "},
  };
  for (const auto& [answer, expected] : cases) {
    const StandIn server("ca.example", {post("/ocsp", answer)});
    EXPECT_THAT(outcome(person, ca), HasSubstr(expected));
  }
}

TEST_F(Revocation, takes_an_answer_that_is_younger_than_its_question) {
  const Issued person = enrol(ca, {OCSP});
  const StandIn server("ca.example", {post("/ocsp", [this](const HttpRequest& request) {
                         std::this_thread::sleep_for(1100ms);
                         return serving(ocsp_answer(request.body, ca, ca));
                       })});
  EXPECT_EQ(outcome(person, ca), "good by ocsp");
}

TEST_F(Revocation, takes_an_answer_only_while_it_is_fresh) {
  RevocationQuestion question{PathCertificate::parse(enrol(ca, {}).der).value(),
                              PathCertificate::parse(ca.der).value()};
  const std::string answer = ocsp_answer(as_text(build_ocsp_request(question)), ca, ca);
  const auto after = [&](std::chrono::minutes time) {
    question.now = std::chrono::floor<std::chrono::seconds>(system_time()) + time;
    return check_ocsp_response(as_bytes(answer), question);
  };
  EXPECT_EQ(after(30min), RevocationStatus::good);
  for (const auto time : {-30min, 61min})
    EXPECT_EQ(after(time), std::unexpected("OCSP response is stale or has no nextUpdate"));
}

TEST_F(Revocation, reads_lists_in_pem_and_der) {
  const Issued good = enrol(ca, {CRL}), revoked = enrol(ca, {CRL}, true);
  const std::string pem = list(ca);
  write(home / "list", pem);
  for (const std::string& body : {pem, openssl("crl -in list -outform DER -out made", ca)}) {
    const StandIn server("ca.example", {get("/list", serving(body))});
    EXPECT_EQ(outcome(good, ca), "good by crl");
    EXPECT_EQ(outcome(revoked, ca), "revoked by crl");
  }
}

TEST_F(Revocation, trusts_only_a_list_that_would_have_to_hold_the_certificate) {
  const Issued person = enrol(ca, {CRL});
  const auto scoped = [&](const std::string& scope) {
    return list(ca, "issuingDistributionPoint=critical,@scope\n[scope]\n" + scope);
  };
  const Bytes nothing = der::sequence({});
  const Bytes unreadable = der::sequence({der::sequence({nothing, ca.subject, nothing}), nothing, nothing});
  const std::pair<std::string, std::string> cases[] = {
      {std::string(as_text(unreadable)), "CRL signature is invalid"},  // and so it is not read
      {scoped("onlyuser=TRUE\nfullname=URI:http://ca.example/list"), "good by crl"},
      {list(ca, "1.2.3=DER:0500"), "good by crl"},
      {list(ca, "1.2.3=critical,DER:0500"), "CRL has an unhandled critical extension"},
      {list(ca, "2.5.29.27=DER:020101"), "delta CRL"},
      {scoped("onlyCA=TRUE"), "CRL does not cover this kind of certificate"},
      {scoped("onlyAA=TRUE"), "CRL does not cover this kind of certificate"},
      {scoped("onlysomereasons=keyCompromise"), "CRL covers only some revocation reasons"},
      {scoped("fullname=URI:http://ca.example/part2"), "CRL belongs to another distribution point"},
      {scoped("indirectCRL=TRUE"), "CRL declares indirectCRL=TRUE"},
      {list(root), "CRL issuer does not match certificate issuer"},
      {list(Issued::root(authority("CA"))), "CRL signature is invalid"},
      {list(ca, "", "-crl_lastupdate 20200101000000Z -crl_nextupdate 20200102000000Z"),
       "CRL validity window check failed"},
      {list(ca, "", "-crl_lastupdate 29990101000000Z -crl_nextupdate 29990102000000Z"),
       "CRL validity window check failed"},
      {"-----BEGIN X509 CRL-----\n", "response is neither DER nor PEM"},
      {"<html>", "CRL parse error: "},
  };
  for (const auto& [body, expected] : cases) {
    const StandIn server("ca.example", {get("/list", serving(body))});
    EXPECT_THAT(outcome(person, ca), HasSubstr(expected));
  }

  const Issued no_lists = root.issue(authority("No lists", {"keyUsage=keyCertSign"}));
  const StandIn server("ca.example", {get("/list", serving(list(no_lists)))});
  EXPECT_THAT(outcome(enrol(no_lists, {CRL}), no_lists),
              HasSubstr("CRL issuer KeyUsage does not include cRLSign"));
}

TEST_F(Revocation, tries_three_addresses_of_each_kind_and_tells_of_every_attempt) {
  const StandIn server("ca.example", {post("/moved", {.status = 302, .headers = {{"location", "/ocsp"}}}),
                                      post("/long", serving(std::string((1 << 20) + 1, 'x'))),
                                      post("/ocsp", responder(ca, ca))});
  const Issued person =
      enrol(ca, {"authorityInfoAccess=OCSP;URI:http://ca.example/" + std::string(4096, 'x') +
                     ",OCSP;URI:ldap://ca.example/,OCSP;URI:http://me@ca.example/ocsp,"
                     "OCSP;URI:http://CA.example:80/moved?a,OCSP;URI:https://ca.example/long,OCSP;URI:http://"
                     "ca.example/gone,"
                     "OCSP;URI:http://ca.example/ocsp",
                 "crlDistributionPoints=URI:http://ca.example:81/,URI:http://nowhere.example"});
  EXPECT_THAT(outcome(person, ca),
              ::testing::MatchesRegex("OCSP http://ca.example:80/moved: HTTP redirects are not followed; "
                                      "OCSP https://ca.example/long: response exceeds 1048576 bytes; "
                                      "OCSP http://ca.example/gone: server returned HTTP 404 Not Found; "
                                      "CRL http://ca.example:81/: request failed: [^;]+; "
                                      "CRL http://nowhere.example/: DNS lookup failed: [^;]+"));
  EXPECT_EQ(outcome(enrol(ca, {}), ca), "certificate has no usable HTTP(S) OCSP or CRL endpoint");
}

TEST_F(Revocation, never_knocks_at_a_private_address) {
  const StandIn server("ca.example", {get("/list", serving(list(ca)))});
  const auto listed_at = [&](const std::string& host) {
    return outcome(enrol(ca, {"crlDistributionPoints=URI:http://" + host + "/list"}), ca);
  };
  EXPECT_EQ(listed_at(server.address()), "good by crl");
  EXPECT_EQ(listed_at("[::ffff:" + server.address() + "]"), "good by crl");

  const HostName also_inside("ca.example", "127.0.0.2");
  for (const std::string host : {"ca.example", "localhost", "0x7f.1", "[::1]"})
    EXPECT_THAT(listed_at(host), HasSubstr(": destination resolves to a non-public network address"));
  EXPECT_EQ(server.requests().size(), 2u);
}

TEST(Addresses, are_public_outside_the_reserved_ranges) {
  for (const char* address :
       {"1.1.1.1", "100.63.255.255", "100.128.0.0", "172.32.0.0", "198.20.0.0", "223.255.255.255", "2a00::1",
        "::ffff:8.8.8.8", "64:ff9b::808:808", "2002:808:808::1"})
    EXPECT_TRUE(is_public_address(address)) << address;
  for (const char* address : {"0.1.2.3",
                              "10.1.2.3",
                              "100.127.255.255",
                              "127.9.9.9",
                              "169.254.169.254",
                              "172.31.255.255",
                              "192.0.0.8",
                              "192.0.2.1",
                              "192.168.1.1",
                              "198.19.0.1",
                              "198.51.100.1",
                              "203.0.113.1",
                              "224.0.0.1",
                              "255.255.255.255",
                              "::",
                              "::1",
                              "::ffff:127.0.0.1",
                              "::10.0.0.1",
                              "64:ff9b::a00:1",
                              "2002:c0a8:101::1",
                              "ff02::1",
                              "fd00::1",
                              "fec0::1",
                              "fe80::1%eth0",
                              "2001:db8::1"})
    EXPECT_FALSE(is_public_address(address)) << address;
}

using MissingIssuers = Revocation;

std::string issuer_at(const std::string& path) {
  return "authorityInfoAccess=caIssuers;URI:http://ca.example" + path;
}

TEST_F(MissingIssuers, are_fetched_from_where_the_certificates_say) {
  const Issued middle = ca.issue(authority("Middle", {issuer_at("/ca.pem")}));
  const Issued lowest =
      middle.issue(authority("Lowest", {issuer_at("/gone"), issuer_at("/ca.pem"), issuer_at("/middle.cer")}));
  const Issued person = enrol(lowest, {OCSP});
  const StandIn server("ca.example", {get("/ca.pem", serving(ca.pem())),
                                      get("/middle.cer", serving(std::string(as_text(middle.der)))),
                                      post("/ocsp", responder(lowest, lowest))});

  EXPECT_EQ(verify({person, lowest}, {.online = false}).decision(), VerificationDecision::invalid);
  EXPECT_TRUE(server.requests().empty());
  const auto fetched = verify({person, lowest}, {});
  EXPECT_EQ(fetched.decision(), VerificationDecision::valid) << fetched.chain.status;
  EXPECT_EQ(fetched.chain.depth, 3u);
}

TEST_F(MissingIssuers, that_issue_each_other_are_fetched_once) {
  const Issued first = Issued::root(authority("Second")).issue(authority("First", {issuer_at("/second")}));
  const Issued second = first.issue(authority("Second", {issuer_at("/first")}));
  const StandIn server("ca.example",
                       {get("/first", serving(first.pem())), get("/second", serving(second.pem()))});
  EXPECT_THAT(verify({first.issue({"Person", {issuer_at("/first")}})}, {}).chain.status,
              StartsWith("certificate path validation failed: no path"));
  EXPECT_EQ(server.requests().size(), 2u);
}

}  // namespace
}  // namespace vezuz_izev::testing
