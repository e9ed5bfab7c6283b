#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "drivers/token_driver.hpp"
#include "drivers/token_readers.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

using namespace std::string_view_literals;

struct TokenFamily {
  const char* name_space;
  std::string_view authority;
  std::string_view issuer_word;  // stands as a word of its own in the issuer's name
  bool uses_usb;
};

// The first one also takes what authorities without a row have issued.
constexpr TokenFamily FAMILIES[] = {
    {"viri", "VIRI-CA", "VIRI", false},
    {"fpt", "FPT-CA", "FPT", true},
    {"vnpt", "VNPT-CA", "VNPT", true},
};

bool is_letter_or_digit(char character) {
  return (character >= 'A' && character <= 'Z') || (character >= '0' && character <= '9') ||
         (character & 0x80) != 0;  // a letter beyond ASCII
}

bool has_word(std::string_view upper_case_text, std::string_view word) {
  for (auto place = upper_case_text.find(word); place != std::string_view::npos;
       place = upper_case_text.find(word, place + 1)) {
    const auto end = place + word.size();
    const bool begins = place == 0 || !is_letter_or_digit(upper_case_text[place - 1]);
    const bool ends = end == upper_case_text.size() || !is_letter_or_digit(upper_case_text[end]);
    if (begins && ends) return true;
  }
  return false;
}

const TokenFamily* issuing_family(const Certificate& certificate) {
  const std::string issuer = ascii_upper(certificate.issuer());
  const auto family = std::ranges::find_if(
      FAMILIES, [&](const TokenFamily& row) { return has_word(issuer, row.issuer_word); });
  return family == std::end(FAMILIES) ? nullptr : family;
}

// A daemon that starts just while we hold a device never sees that device again. So the devices are left
// alone where a daemon runs or will be started.
class UsbPortsWithoutPcscd final : public TokenPorts {
 public:
  TokenResult<std::vector<CardInPort>> look() override {
    std::error_code unreadable;
    if (std::filesystem::exists(PCSCD_SOCKET, unreadable))
      return usb_failure("taking the USB devices", EBUSY);
    return ports_->look();
  }
  TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& device) override {
    return ports_->connect(device);
  }

 private:
  static constexpr const char* PCSCD_SOCKET = "/run/pcscd/pcscd.comm";
  std::unique_ptr<TokenPorts> ports_ = usb_ports();
};

std::shared_ptr<const CardRoad> road_over_pcsc(std::optional<std::string> reader = {}) {
  return std::make_shared<CardRoad>([reader] { return pcsc_ports(reader); });
}

template <class Ports>
std::shared_ptr<const CardRoad> road_over_usb(Ports open) {
  return std::make_shared<CardRoad>(std::move(open), true);
}

TokenDriver driver_of(const TokenFamily& family) {
  const auto takes = [&family](const Certificate& certificate) {
    const TokenFamily* const issuer = issuing_family(certificate);
    return (issuer ? issuer : FAMILIES) == &family;
  };
  return {family.name_space, takes, family.uses_usb};
}

}  // namespace

std::string certification_authority(const Certificate& certificate) {
  if (const TokenFamily* const family = issuing_family(certificate)) return std::string(family->authority);
  return certificate.issuer_common_name().value_or("CA");
}

DriverRegistry register_token_drivers(TokenDriverMode mode, const std::optional<std::string>& reader) {
  switch (mode) {
    case TokenDriverMode::viri: {
      DriverRegistry registry({road_over_pcsc(reader)});
      registry.append({"viri", [](const Certificate&) { return true; }});
      return registry;
    }
    case TokenDriverMode::fpt: {
      DriverRegistry registry({road_over_usb([] { return usb_ports(); })});
      registry.append(driver_of(*std::ranges::find(FAMILIES, "fpt"sv, &TokenFamily::name_space)));
      return registry;
    }
    case TokenDriverMode::automatic:
      break;
  }
  DriverRegistry registry(
      {road_over_pcsc(), road_over_usb([] { return std::make_unique<UsbPortsWithoutPcscd>(); })});
  for (const TokenFamily& family : FAMILIES) registry.append(driver_of(family));
  return registry;
}

}  // namespace vezuz_izev
