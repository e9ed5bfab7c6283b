#include "integrations/dvc/dvc.hpp"
#include "integrations/dvc/replies.hpp"
#include "integrations/dvc/session.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t LONGEST_MESSAGE = 1 << 20;

Admission admit(const HttpRequest& request) {
  auto origin = page_origin(request.headers, settings::TAX_PUBLIC_SERVICE_ORIGIN);
  if (request.headers.count("origin") > 1 || !origin || !tax_portal_origin_allowed(*origin))
    return std::unexpected(dvc::tax_portal_refusal(403, "INVALID_ORIGIN"));
  return std::move(*origin);
}

}  // namespace

ListenerRules tax_portal_rules(std::shared_ptr<SigningService> service, UploadLimits limits) {
  Dialect dialect{
      .path = "/plugin/sign",
      .message_limit = LONGEST_MESSAGE,
      .admit = admit,
      .answer = std::bind_front(dvc::dispatch_tax_portal_request, limits),
      .binary_frame = dvc::refuse_binary_frame,
      .text_during_wait = dvc::refuse_as_busy,
      .binary_during_wait = dvc::refuse_as_busy,
  };
  return {.host = HostRule{.refusal = dvc::tax_portal_refusal(421, "INVALID_HOST")},
          .routes = {plug_in_route(std::move(service), std::move(dialect))},
          .not_found = dvc::tax_portal_refusal(404, "NOT_FOUND")};
}

}  // namespace vezuz_izev
