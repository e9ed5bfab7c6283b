#pragma once

#include "integrations/minvoice/hub/invocation.hpp"
#include "net/server.hpp"

// A SignalR 2 hub (protocol 1.5) over WebSockets and long polling, with one method and one callback. An
// invocation is acknowledged at once; its answer follows whenever it is ready, on whichever transport the
// page has by then.
namespace vezuz_izev::minvoice {

struct HubDialect {
  std::string_view name;
  std::string_view method;
  std::string_view callback;
  std::span<const std::string_view> origins;  // the pages that may invoke, as `origin_is_listed` reads them
};

struct HubTimes {
  Milliseconds keep_alive = std::chrono::seconds(20);
  Milliseconds long_poll = std::chrono::seconds(55);

  // Without a socket or a poll for so long, a page has gone. One whose socket was ended is back in two
  // seconds, or three when its tab is hidden.
  Milliseconds absence = std::chrono::seconds(5);
};

struct HubCall {
  HubInvocation invocation;
  bool names_our_method;  // else it asks for another hub or method
  std::string origin;     // canonical
  std::string page;       // its connection's token

  // A UUID under which each invocation id comes once: the page's token, and a new one after each reconnect of
  // its socket, when it counts from zero again, and for a call that begins anew.
  std::string numbering;

  // Fires when the page has gone: it has said so, or stayed away, or has to show that it is still there. A
  // token's eviction does not say so, since another page of the website can bring it about.
  std::shared_ptr<CancellationSignal> cancellation;

  // To be called for what a person orders: other pages of the site that wait then have to show that they are
  // still there.
  std::function<void()> person_is_here;
};

struct HubAnswer {
  HubAnswer(std::string text, bool is_called_off = false)
      : text(std::move(text)), is_called_off(is_called_off) {}

  std::string text;    // the callback's one argument
  bool is_called_off;  // by `cancellation`: for a page that is there, the call begins anew
};

// Runs as a task of its own for each invocation, which outlives it.
using HubHandler = std::function<Task<HubAnswer>(const HubCall& call)>;

ListenerRules hub_rules(const HubDialect& dialect, HubHandler handler, HubTimes times);

}  // namespace vezuz_izev::minvoice
