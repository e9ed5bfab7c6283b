#pragma once

#include "drivers/driver_adapter.hpp"
#include "drivers/token_readers.hpp"
#include "tests/support/signing_setup.hpp"
#include "tests/support/software-token/software_ccid.hpp"

namespace vezuz_izev::testing {

// The same service before the real drivers and a card in software: it counts PINs, and its documents carry
// real signatures. `backend` is not used.
struct CardSetup : SigningSetup {
  explicit CardSetup(const std::filesystem::path& state = ":memory:") : SigningSetup(state) {
    DriverRegistry registry({std::make_shared<CardRoad>([this] { return software_ports({&card}); })});
    registry.append({"viri", [](const Certificate&) { return true; }});
    const auto adapter = std::make_shared<DriverAdapter>(std::move(registry));
    service->backend = adapter;
    service->pdf_backend = adapter;
  }

  Identity person = make_identity();
  SoftwareCard card{{{person}}, std::string(PIN)};
};

}  // namespace vezuz_izev::testing
