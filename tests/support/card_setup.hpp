#pragma once

#include "drivers/card_driver.hpp"
#include "drivers/driver_adapter.hpp"
#include "tests/support/signing_setup.hpp"
#include "tests/support/software-token/software_ccid.hpp"

namespace vezuz_izev::testing {

// The same service before the real drivers and a card in software: it counts PINs, and its documents carry
// real signatures. `backend` is not used.
struct CardSetup : SigningSetup {
  explicit CardSetup(const std::filesystem::path& state = ":memory:") : SigningSetup(state) {
    const auto road = std::make_shared<CardRoad>(CardRoad{[this] { return software_ports({&card}); }});
    DriverRegistry registry;
    registry.append("viri", std::make_unique<CardDriver>(
                                CardDriverSettings{"viri", [](std::string_view) { return true; }, {road}}));
    const auto adapter = std::make_shared<DriverAdapter>(std::move(registry));
    service->backend = adapter;
    service->pdf_backend = adapter;
  }

  Identity person = make_identity();
  SoftwareCard card{{{person}}, std::string(PIN)};
};

}  // namespace vezuz_izev::testing
