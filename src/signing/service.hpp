#pragma once

#include "drivers/drivers.hpp"
#include "signing/confirmation.hpp"
#include "signing/remote_tokens.hpp"
#include "signing/site_profiles.hpp"
#include "signing/store.hpp"

namespace vezuz_izev {

// A signature that the PKCS#11 bridge has under way.
struct BridgeRequest {
  std::string token_type;
  std::chrono::steady_clock::time_point started;
};

// Somebody for whom a document is being signed.
struct PdfCaller {
  std::shared_ptr<const CancellationSignal> gone;
};

// What every way in shares: one per process, built at start-up, never replaced.
struct SigningService {
  std::shared_ptr<SignerStore> store;
  std::shared_ptr<SignerBackend> backend;
  std::shared_ptr<PdfSignerBackend> pdf_backend;
  std::shared_ptr<UiBridge> ui;
  SiteProfileRegistry site_profiles = default_site_profiles();
  std::chrono::nanoseconds confirmation_timeout = std::chrono::seconds(120);
  WallClock clock = system_time;
  TokenInventory tokens;  // registry, PIN cache and epoch
  std::shared_ptr<RemoteTokenRegistry> remote_tokens = std::make_shared<RemoteTokenRegistry>();

  // The PDF lock: one of those we know, and one stranger.
  std::mutex pdf_lock_mutex;
  std::weak_ptr<const PdfCaller> pdf_caller, strange_pdf_caller;

  std::mutex bridge_requests_mutex;
  std::map<std::string, BridgeRequest> bridge_requests;  // by signing request identifier
};

}  // namespace vezuz_izev
