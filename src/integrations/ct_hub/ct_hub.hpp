#pragma once

#include "net/server.hpp"
#include "signing/service.hpp"

// The VUVazovodAvi client, for the tax public-service portal alone: GetCert lists the certificates, SignXml
// signs one element of a document. Plain HTTP; the outcome stands in the body, under status 200.
namespace vezuz_izev {

ListenerRules ct_hub_rules(std::shared_ptr<SigningService> service);

}  // namespace vezuz_izev
