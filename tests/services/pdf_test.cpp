#include <cstdlib>

#include "foundation/text.hpp"
#include "tests/services/program.hpp"
#include "tests/support/card_setup.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/sample_pdf.hpp"
#include "tests/support/time_authority.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::StartsWith;

class PdfService : public ::testing::Test, protected Services<CardSetup> {
 protected:
  ~PdfService() override { unsetenv("VEZUZ_IZEV_TSA_URL"); }

  void switch_timestamp(bool is_on) {
    user->follow([is_on](const auto&) {
      ConfirmationAnswer answer = approval(PIN);
      answer.timestamp = is_on;
      return answer;
    });
  }

  const Workbench bench;
};

// The identifier of a time-stamp token among the signature's attributes.
bool has_timestamp(ByteView pdf) {
  return ascii_upper(as_text(pdf)).contains("060B2A864886F70D010910020E");
}

TEST_F(PdfService, verifiers_accept_a_signature_and_a_second_one) {
  const Bytes once = document_in(post(pdf, pdf_body(cairo_pdf(3), "first")));
  EXPECT_TRUE(pdf_verifiers_accept(once));
  const Bytes twice =
      document_in(post(pdf, replaced(pdf_body(once), "\"sigType",
                                     R"("signatureId":"buyer","visualSignatureMode":"manual","sigType)")));
  EXPECT_TRUE(pdf_verifiers_accept(twice));

  bench.write("signed.pdf", twice);
  EXPECT_THAT(bench.run("pdfsig -nocert signed.pdf").output,
              AllOf(HasSubstr("first"), HasSubstr("buyer"), HasSubstr("ETSI.CAdES.detached")));
  EXPECT_THAT(verdict(post(pdf, pdf_body(once, "first"))), StartsWith("409 Requester request_id_conflict"));
  EXPECT_THAT(verdict(post(pdf, pdf_body(as_bytes("%PDF-1.4 and no more")))),
              StartsWith("422 Requester invalid_pdf"));
}

TEST_F(PdfService, a_timestamp_needs_an_authority_and_the_persons_leave) {
  const auto sign = [&] { return post(pdf, pdf_body(sample_pdf())); };
  switch_timestamp(true);
  EXPECT_FALSE(has_timestamp(document_in(sign())));

  const TimeAuthority authority(bench);
  const HttpHandler stamp = [&](HttpRequest request) -> Task<HttpResponse> {
    co_return HttpResponse{.body = std::string(as_text(authority.answer(as_bytes(request.body))))};
  };
  const Listener server(runtime, {.routes = {{"/", Method::post, stamp}}});
  setenv("VEZUZ_IZEV_TSA_URL", fmt::format("http://127.0.0.1:{}/", server.port()).c_str(), 1);
  EXPECT_THAT(pdf.request("GET", "/health").body,
              AllOf(HasSubstr("Baseline T"), HasSubstr(R"("timestamping":true)")));
  const Bytes stamped = document_in(sign());
  EXPECT_TRUE(has_timestamp(stamped));
  EXPECT_TRUE(pdf_verifiers_accept(stamped));

  setenv("VEZUZ_IZEV_TSA_URL", "http://tsa.example/", 1);
  EXPECT_THAT(verdict(sign()), StartsWith("400 Requester invalid_tsa_configuration"));
  switch_timestamp(false);
  EXPECT_FALSE(has_timestamp(document_in(sign())));
}

}  // namespace
}  // namespace vezuz_izev::testing
