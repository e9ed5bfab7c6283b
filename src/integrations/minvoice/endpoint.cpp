#include "integrations/minvoice/jobs/dispatcher.hpp"
#include "integrations/minvoice/jobs/password_reset.hpp"
#include "integrations/minvoice/minvoice.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

using namespace minvoice;

constexpr std::array COM_VN_ORIGINS{settings::MINVOICE_COM_VN_SUBDOMAINS};

constexpr HubDialect INVOICE_HUB{
    .name = "InvoiceHub",
    .method = "execCommand",
    .callback = "resCommand",
    .origins = COM_VN_ORIGINS,
};

constexpr HubDialect HANDLER_HUB{
    .name = "HandlerHub",
    .method = "processMessage",
    .callback = "reponseResult",  // as the pages spell it
    .origins = settings::MINVOICE_NET_ORIGINS,
};

}  // namespace

ListenerRules minvoice_rules(std::shared_ptr<SigningService> service, MinvoiceFlavor flavor, HubTimes times,
                             SteadyClock clock) {
  const bool is_older = flavor == MinvoiceFlavor::com_vn;
  const auto dispatch = is_older ? dispatch_legacy_command : dispatch_minvoice_command;
  return hub_rules(
      is_older ? INVOICE_HUB : HANDLER_HUB,
      std::bind_front(dispatch, std::move(service), std::make_shared<CommandsAtWork>(std::move(clock))),
      times);
}

}  // namespace vezuz_izev
