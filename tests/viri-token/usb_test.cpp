#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "tests/support/software-token/software_ccid.hpp"
#include "viri-token/viri_token.hpp"

namespace vezuz_izev {
namespace {

using testing::SoftwareCcid;
using Exchange = CcidDescriptor::Exchange;

struct UsbToken : ::testing::Test {
  testing::Identity person = testing::make_identity();
  testing::SoftwareCard card{{{person}}, "12345678"};

  std::string sign(SoftwareCcid::Habits habits) {
    const auto ports = testing::software_ports({&card}, std::move(habits));
    const auto found = read_token_certificates(*ports);
    if (!found) return found.error().display_text();
    if (found->empty()) return "no certificate";
    const Sha256 digest = sha256(as_bytes("x"));
    const auto signatures = sign_sha256_digests_on_token(*ports, {person.certificate.sha256_fingerprint()},
                                                         SecretText::copy_of("12345678"), {&digest, 1});
    return signatures ? "signed" : signatures.error().display_text();
  }
};

TEST_F(UsbToken, signs_however_its_reader_takes_commands) {
  struct Case {
    const char* outcome;
    SoftwareCcid::Habits habits;
  };
  const Case cases[] = {
      {"signed", {{Exchange::all_commands, 0x1000}}},
      {"signed", {{Exchange::all_commands, 271}}},  // a signature's command and answer come in parts
      {"signed", {{Exchange::blocks, 271}}},
      {"signed", {.descriptor = {}, .time_extensions = 20}},
      {"unsupported token: USB reader does not take extended commands", {{Exchange::short_commands, 271}}},
      {"USB token did not finish its command in time", {.descriptor = {}, .time_extensions = 100'000}},
      {"no certificate", {.descriptor = {}, .is_empty = true}},
  };
  for (const Case& c : cases)
    EXPECT_EQ(sign(c.habits), c.outcome)
        << static_cast<int>(c.habits.descriptor.exchange) << " " << c.habits.time_extensions;
}

TEST_F(UsbToken, outlives_an_answer_that_belongs_to_an_earlier_command) {
  const auto answer_late = [](Bytes& message) {
    const bool asks_for_time = message[7] == 0x80;
    if (!asks_for_time) return;
    --message[6];
    message[7] = 0x00;
  };
  EXPECT_EQ(sign({.descriptor = {}, .time_extensions = 1, .on_wire = answer_late}), "signed");
}

TEST_F(UsbToken, is_told_from_a_stranger_when_it_does_not_wake_up) {
  card.oversleep(2);
  const auto read = read_token_certificates(*testing::software_ports({&card}));
  ASSERT_FALSE(read);
  EXPECT_TRUE(read.error().card_is_silent()) << read.error().display_text();
  EXPECT_EQ(sign({}), "signed");
}

// A device as the kernel shows it: descriptors one after another, and a few attributes.
struct DeviceFolder {
  std::filesystem::path root =
      std::filesystem::path(::testing::TempDir()) / fmt::format("usb-devices-{}", ::getpid());
  DeviceFolder() { std::filesystem::remove_all(root); }
  ~DeviceFolder() { std::filesystem::remove_all(root); }

  void add(const std::string& name, std::uint8_t interface_class) const {
    std::filesystem::create_directories(root / name);
    Bytes smart_card(54);
    smart_card[0] = 54;
    smart_card[1] = 0x21;
    smart_card[42] = 0x04;
    const Bytes descriptors =
        joined({Bytes{18, 1, 0, 2, 0, 0, 0, 64, 0, 0, 0, 0, 0, 1, 0, 2, 3, 1},
                Bytes{9, 2, 93, 0, 1, 1, 0, 0x80, 50}, Bytes{9, 4, 0, 0, 2, interface_class, 0, 0, 0},
                smart_card, Bytes{7, 5, 0x81, 2, 64, 0, 0}, Bytes{7, 5, 0x02, 2, 64, 0, 0}});
    std::ofstream(root / name / "descriptors") << as_text(descriptors);
    std::ofstream(root / name / "busnum") << "1\n";
    std::ofstream(root / name / "devnum") << "7\n";
  }
};

TEST(UsbDevices, are_chosen_by_their_class) {
  const DeviceFolder devices;
  const UsbPlaces places{devices.root, devices.root / "nodes"};
  EXPECT_TRUE(list_usb_tokens(places).value().empty());
  devices.add("1-2", 0x0B);
  devices.add("1-1.4", 0x0B);
  devices.add("2-1", 0x03);
  std::filesystem::create_directories(devices.root / "1-0:1.0");

  using Cards = std::vector<CardInPort>;
  EXPECT_EQ(list_usb_tokens(places).value(), (Cards{{"1-1.4", {}, 7}, {"1-2", {}, 7}}));

  const auto unreachable = read_token_certificates(*usb_ports(places));
  ASSERT_FALSE(unreachable);
  EXPECT_EQ(unreachable.error().display_text(),
            "opening the USB device failed (2): No such file or directory");
}

}  // namespace
}  // namespace vezuz_izev
