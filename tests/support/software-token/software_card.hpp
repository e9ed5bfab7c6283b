#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "foundation/secret.hpp"
#include "tests/support/identity.hpp"
#include "tests/support/software-token/played_card.hpp"

// The inside of a token: files, secure channel, PIN with its tries, keys. What carries the commands to it
// stands beside it: a virtual reader of the PC/SC daemon, or a CCID device in software.
namespace vezuz_izev::testing {

struct HeldIdentity {
  Identity identity;
  bool with_key = true;
};

class SoftwareCard final : public PlayedCard {
 public:
  struct Command {
    std::uint8_t instruction = 0;
    std::uint8_t p1 = 0;
    std::uint8_t p2 = 0;
    Bytes data;
    std::size_t expected_length = 0;
  };
  struct Answer {
    Bytes data;
    std::uint16_t status = 0x9000;
  };

  // Both run while a command is served and must not call the card.
  struct Faults {
    // Before the answer is sealed, so that the host takes it for true.
    std::function<void(const Command&, Answer&)> in_answer;
    std::function<void(Bytes&)> on_wire;  // after that
  };

  struct Tally {
    int channels = 0;
    int pins_presented = 0;
    int signatures = 0;
  };

  static constexpr unsigned ALL_TRIES = 5;

  SoftwareCard(const std::vector<HeldIdentity>& identities, std::string pin, unsigned tries = ALL_TRIES);

  Bytes atr() const override;
  void reset() override;  // no channel is left, and no verified PIN
  Bytes transmit(ByteView command) override;

  void oversleep(int power_ups);  // the next ones are in vain
  void set_faults(Faults faults);
  void set_tries(unsigned tries);
  unsigned tries() const;
  Tally tally() const;
  bool pin_is_verified() const;

  // Replaces a file's contents. Certificates are numbered in their order.
  void write_file(std::uint16_t file, Bytes contents);
  Bytes file(std::uint16_t file) const;
  static constexpr std::uint16_t KEY_LIST = 0x4401, CERTIFICATE_LIST = 0x4404, PIN_LIST = 0x4408;
  static constexpr std::uint16_t FIRST_KEY = 0x3001, FIRST_CERTIFICATE = 0x3101;

 private:
  struct Channel {
    SecretBytes encryption_key;
    SecretBytes authentication_key;
    Bytes counter;
  };

  Bytes serve(ByteView command);
  Bytes serve_plain(ByteView command);
  Bytes open_channel(ByteView host_challenge);
  Bytes check_host(ByteView command);
  std::optional<Command> unseal(ByteView command);
  Bytes seal(Answer answer) const;

  Answer run(const Command& command);
  Answer select(const Command& command);
  Answer read(const Command& command) const;
  Answer challenge();
  Answer present_pin(const Command& command);
  Answer choose_key(const Command& command);
  Answer sign(const Command& command);

  const std::string pin_;
  std::map<std::uint16_t, Identity> keys_;

  mutable std::mutex mutex_;
  std::map<std::uint16_t, Bytes> files_;
  Faults faults_;
  Tally tally_;
  unsigned tries_;
  int vain_power_ups_ = 0;
  std::atomic<bool> is_asleep_ = false;

  std::optional<Channel> pending_;  // begun, the host not yet proven
  Bytes host_cryptogram_;
  std::optional<Channel> channel_;
  std::uint16_t folder_ = 0;
  std::uint16_t file_ = 0;
  std::uint16_t key_ = 0;
  std::optional<Bytes> pin_challenge_;
  bool pin_verified_ = false;
};

}  // namespace vezuz_izev::testing
