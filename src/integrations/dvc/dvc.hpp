#pragma once

#include "net/server.hpp"
#include "signing/service.hpp"

// The plug-in of the tax and customs portals: a certificate, a signed registration form, and a declaration on
// the person's disk, which is chosen, signed where it lies, and uploaded in chunks.
namespace vezuz_izev {

// The whole upload has none: a large declaration may take long over a slow line.
struct UploadLimits {
  Milliseconds connect = std::chrono::seconds(30);
  Milliseconds without_progress = std::chrono::seconds(120);
};

// What its listener serves.
ListenerRules tax_portal_rules(std::shared_ptr<SigningService> service, UploadLimits limits = {});

}  // namespace vezuz_izev
