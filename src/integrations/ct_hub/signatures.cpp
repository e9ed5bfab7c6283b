#include "integrations/ct_hub/signatures.hpp"

#include <fmt/format.h>

#include "dialect/certificate_facts.hpp"
#include "dialect/signed_digest.hpp"
#include "foundation/encoding.hpp"
#include "integrations/ct_hub/requests.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::ct_hub {
namespace {

Result<PreparedSignXml> prepare(ByteView xml, const SignXmlTarget& target, UtcTime signing_time) {
  auto document = prepare_signature_container(as_text(xml), target);
  if (!document) return pass_on(document);
  return build_signature_plan(std::move(*document), signing_time);
}

Outcome<Certificate> check_token_answer(const SignedDigest& answer, const SelectedCertificate& selected) {
  if (auto accepted = accept_signed_digest(answer, selected); !accepted)
    return refuse(accepted.error().message);
  if (answer.signature_base64.empty()) return refuse("token returned an empty signature");
  auto certificate = chosen_certificate(selected);
  if (!certificate) return refuse(std::move(certificate.error().message));
  return std::move(*certificate);
}

std::string ct_hub_sign_success(std::string_view signed_xml) {
  return write_ct_hub_envelope({SUCCEEDED, "Ký xml thành công", base64(as_bytes(signed_xml))});
}

}  // namespace

// Each large value moves into the step that reads it, so that one copy is left while the person thinks.
Task<Outcome<std::string>> handle_sign_xml(Caller caller, std::string body) {
  auto order = co_await run_blocking([json = std::move(body)] { return read_sign_xml_order(json); });
  if (!order) co_return refuse(std::move(order.error().message));
  const SignXmlTarget& target = order->target;
  auto plan = co_await run_blocking([xml = std::move(order->xml), target, now = caller.service->clock()] {
    return prepare(xml, target, now);
  });
  if (!plan) co_return refuse(std::move(plan.error().message));

  auto selected = co_await select_tax_portal_certificate(*caller.service, caller.origin, order->serial,
                                                         *caller.cancellation);
  if (!selected) co_return map_service_error(std::move(selected.error()));

  caller.client_request_id = "ct-hub:" + order->request_id;
  caller.preferred_token_id = selected->token_id;
  caller.description = fmt::format("Dịch vụ công Thuế ký XML · {}/{} -> {} · {}", target.root,
                                   target.container, target.node, plan->signing_time);
  auto answer = co_await sign_digest(std::move(caller), base64(plan->signed_info_digest));
  if (!answer) co_return map_service_error(std::move(answer.error()));
  auto certificate = check_token_answer(*answer, *selected);
  if (!certificate) co_return pass_on(certificate);

  co_return co_await run_blocking(
      [prepared = std::move(*plan), value = answer->signature_base64, signer = *certificate]() mutable {
        return ct_hub_sign_success(write_xmldsig_signature(std::move(prepared), value, signer));
      });
}

}  // namespace vezuz_izev::ct_hub
