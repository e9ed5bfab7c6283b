#include <cerrno>
#include <filesystem>

#include "drivers/card_driver.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

struct Authority {
  std::string_view name;
  std::string_view issuer_word;  // stands as a word of its own in the issuer's name
};

constexpr Authority VIRI = {"VIRI-CA", "VIRI"};
constexpr Authority FPT = {"FPT-CA", "FPT"};
constexpr Authority VNPT = {"VNPT-CA", "VNPT"};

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

std::function<bool(std::string_view)> issued_by(const Authority& authority) {
  return [&authority](std::string_view name) { return name == authority.name; };
}

std::shared_ptr<const CardRoad> road_over_pcsc(std::optional<std::string> reader = {}) {
  return std::make_shared<CardRoad>(CardRoad{[reader] { return pcsc_ports(reader); }});
}

std::shared_ptr<const CardRoad> road_over_usb() {
  return std::make_shared<CardRoad>(CardRoad{[] { return usb_ports(); }});
}

// A daemon that starts just while we hold a device never sees that device again. So the devices are left
// alone where a daemon runs or will be started.
class UsbPortsWithoutPcscd final : public TokenPorts {
 public:
  TokenResult<std::vector<std::string>> list() override {
    std::error_code unreadable;
    if (std::filesystem::exists(PCSCD_SOCKET, unreadable))
      return usb_failure("taking the USB devices", EBUSY);
    return ports_->list();
  }
  TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& device) override {
    return ports_->connect(device);
  }

 private:
  static constexpr const char* PCSCD_SOCKET = "/run/pcscd/pcscd.comm";
  std::unique_ptr<TokenPorts> ports_ = usb_ports();
};

std::shared_ptr<const CardRoad> road_over_usb_without_pcscd() {
  return std::make_shared<CardRoad>(CardRoad{[] { return std::make_unique<UsbPortsWithoutPcscd>(); }});
}

}  // namespace

std::string certification_authority(const Certificate& certificate) {
  const std::string issuer = ascii_upper(certificate.issuer());
  for (const Authority& authority : {VIRI, FPT, VNPT})
    if (has_word(issuer, authority.issuer_word)) return std::string(authority.name);
  return certificate.issuer_common_name().value_or("CA");
}

DriverRegistry register_token_drivers(TokenDriverMode mode, const std::optional<std::string>& reader) {
  DriverRegistry registry;
  const auto append = [&registry](CardDriverSettings settings) {
    registry.append(settings.name_space, std::make_unique<CardDriver>(settings));
  };

  switch (mode) {
    case TokenDriverMode::automatic: {
      const auto pcsc = road_over_pcsc();
      const auto usb = road_over_usb_without_pcscd();
      const auto has_no_other_driver = [](std::string_view authority) {
        return authority != FPT.name && authority != VNPT.name;
      };
      append({"viri", has_no_other_driver, {pcsc}});
      append({"fpt", issued_by(FPT), {pcsc, usb}});
      append({"vnpt", issued_by(VNPT), {pcsc, usb}});
      break;
    }
    case TokenDriverMode::viri:
      append({"viri", [](std::string_view) { return true; }, {road_over_pcsc(reader)}});
      break;
    case TokenDriverMode::fpt:
      append({"fpt", issued_by(FPT), {road_over_usb()}});
      break;
  }
  return registry;
}

}  // namespace vezuz_izev
