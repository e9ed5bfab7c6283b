// Plays a USB token for whoever has none at hand.
#include <fmt/format.h>
#include <poll.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <iostream>
#include <thread>

#include "tests/support/software-token/token_file.hpp"
#include "tests/support/software-token/virtual_reader.hpp"

namespace vezuz_izev::testing {
namespace {

constexpr std::string_view HELP = R"(software-token [options]

Puts a token into a virtual reader of the PC/SC daemon (package vsmartcard-vpcd) and keeps it there until it ends.

  --certificate WISH   a certificate to hold; may be repeated. A wish is a list such as
                       "name=Lê An; company=Công ty A; issuer=VIRI ROOT CA; tax=0101234567;
                       serial=5404FF; expired; without-key"
  --folder PATH        keep the identities there; the next run with this folder is the same token
  --pin TEXT           default 12345678
  --tries N            PIN tries that are left; default 5
  --reader 1|2         the daemon has two virtual readers; default 1
  --fault NAME         switch a fault on from the start
  --removed            begin outside the reader
  --other-card         put in a card of another kind, such as an identity card

Commands, one a line on standard input:

  insert, remove       put the token in, pull it out (signal USR1 does the one or the other)
  tries N              set the PIN tries that are left
  fault NAME           switch a fault on; "fault none" ends all
  quit

Faults:

)";

constexpr std::string_view NOBODY_ANSWERS =
    "waiting for the PC/SC daemon's virtual reader; a daemon that ran before vsmartcard-vpcd came must be "
    "restarted";

constexpr std::uint8_t SIGN_INSTRUCTION = 0x2A;
constexpr std::uint8_t READ_INSTRUCTION = 0xB0;

struct Fault {
  std::string_view name;
  std::string_view what_happens;
  SoftwareCard::Faults (*make)(VirtualReader& reader);
};

SoftwareCard::Faults when_signing(std::function<void(SoftwareCard::Answer&)> change) {
  return {.in_answer = [change = std::move(change)](const SoftwareCard::Command& command,
                                                    SoftwareCard::Answer& answer) {
    if (command.instruction == SIGN_INSTRUCTION) change(answer);
  }};
}

constexpr Fault FAULTS[] = {
    {"none", "all is well", [](VirtualReader&) { return SoftwareCard::Faults{}; }},
    {"unplug-at-signature", "the token is pulled out while it signs",
     [](VirtualReader& reader) { return when_signing([&reader](auto&) { reader.remove(); }); }},
    {"refuse-signature", "the token refuses to sign",
     [](VirtualReader&) { return when_signing([](auto& answer) { answer = {{}, 0x6985}; }); }},
    {"wrong-signature", "the signature does not fit the certificate",
     [](VirtualReader&) {
       return when_signing([](auto& answer) {
         if (!answer.data.empty()) answer.data.back() ^= 1;
       });
     }},
    {"slow-signature", "each signature takes 3 seconds",
     [](VirtualReader&) {
       return when_signing([](auto&) { std::this_thread::sleep_for(std::chrono::seconds(3)); });
     }},
    {"unreadable", "every file is refused",
     [](VirtualReader&) {
       return SoftwareCard::Faults{.in_answer = [](const auto& command, auto& answer) {
         if (command.instruction == READ_INSTRUCTION) answer = {{}, 0x6982};
       }};
     }},
    {"noise", "every answer is damaged on its way",
     [](VirtualReader&) {
       return SoftwareCard::Faults{.on_wire = [](Bytes& answer) { answer.front() ^= 0x10; }};
     }},
};

struct Options {
  std::vector<std::string> wishes;
  std::filesystem::path folder;
  std::string pin = "12345678";
  unsigned tries = SoftwareCard::ALL_TRIES;
  std::uint16_t port = VirtualReader::FIRST_PORT;
  std::string fault = "none";
  bool removed = false;
  bool other_card = false;
};

void print_help() {
  std::cout << HELP;
  for (const Fault& fault : FAULTS) fmt::print("  {:20} {}\n", fault.name, fault.what_happens);
}

unsigned parse_tries(const std::string& text) {
  if (text.size() != 1 || text[0] < '0' || text[0] > '9')
    throw std::invalid_argument("tries are a digit from 0 to 9");
  return static_cast<unsigned>(text[0] - '0');
}

Options parse_options(const std::vector<std::string>& arguments) {
  Options options;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const std::string& name = arguments[i];
    const auto value = [&]() -> const std::string& {
      if (i + 1 == arguments.size()) throw std::invalid_argument(name + " needs a value");
      return arguments[++i];
    };
    if (name == "--certificate") {
      options.wishes.push_back(value());
    } else if (name == "--folder") {
      options.folder = value();
    } else if (name == "--pin") {
      options.pin = value();
    } else if (name == "--tries") {
      options.tries = parse_tries(value());
    } else if (name == "--reader") {
      options.port = value() == "2" ? VirtualReader::SECOND_PORT : VirtualReader::FIRST_PORT;
    } else if (name == "--fault") {
      options.fault = value();
    } else if (name == "--removed") {
      options.removed = true;
    } else if (name == "--other-card") {
      options.other_card = true;
    } else {
      throw std::invalid_argument("unknown option " + name + "; see --help");
    }
  }
  if (options.wishes.empty()) {
    options.wishes = {"name=Công ty TNHH Thử Nghiệm Một; issuer=VIRI ROOT CA; tax=0101234567",
                      "name=Công ty TNHH Thử Nghiệm Hai; issuer=FPT-CA SHA-256; tax=0109876543"};
  }
  return options;
}

std::vector<HeldIdentity> identities_for(const Options& options) {
  if (!options.folder.empty()) {
    auto kept = load_identities(options.folder);
    if (!kept.empty()) return kept;
  }
  std::vector<HeldIdentity> identities;
  for (const std::string& text : options.wishes) {
    const int number = static_cast<int>(identities.size());
    const CertificateWish wish = parse_certificate_wish(text, number);
    identities.push_back({make_identity(wish.options, number), wish.with_key});
  }
  if (!options.folder.empty()) keep_identities(options.folder, identities);
  return identities;
}

void introduce(const Options& options, const std::vector<HeldIdentity>& identities) {
  fmt::print("PIN {} ({} tries)\n", options.pin, options.tries);
  for (const auto& [identity, with_key] : identities) {
    const Certificate& certificate = identity.certificate;
    fmt::print("certificate {} until {}{}\n  {}\n  issued by {}\n", certificate.serial(),
               format_utc(certificate.not_after().value(), "%Y-%m-%d"), with_key ? "" : ", without a key",
               certificate.subject(), certificate.issuer());
  }
  std::fflush(stdout);
}

class Console {
 public:
  Console(SoftwareCard& card, VirtualReader& reader) : card_(card), reader_(reader) {}

  void switch_fault(std::string_view name) {
    for (const Fault& fault : FAULTS)
      if (fault.name == name) return card_.set_faults(fault.make(reader_));
    throw std::invalid_argument(fmt::format("there is no fault \"{}\"", name));
  }

  bool obey(const std::string& line) {
    const std::size_t space = std::min(line.find(' '), line.size());
    const std::string word = line.substr(0, space);
    const std::string value = line.substr(std::min(space + 1, line.size()));
    if (word == "quit") return false;
    if (word == "insert")
      reader_.insert();
    else if (word == "remove")
      reader_.remove();
    else if (word == "tries")
      card_.set_tries(parse_tries(value));
    else if (word == "fault")
      switch_fault(value);
    else if (!word.empty())
      throw std::invalid_argument("unknown command " + word);
    return true;
  }

  void toggle() { reader_.inserted() ? reader_.remove() : reader_.insert(); }

 private:
  SoftwareCard& card_;
  VirtualReader& reader_;
};

// Lines and signals, until one of them says to stop. A closed standard input only ends the lines.
void listen(Console& console, int signals) {
  std::string line;
  pollfd sources[] = {{signals, POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
  while (::poll(sources, 2, -1) >= 0) {
    if (sources[0].revents != 0) {
      signalfd_siginfo signal{};
      if (::read(signals, &signal, sizeof signal) != sizeof signal || signal.ssi_signo != SIGUSR1) return;
      console.toggle();
    }
    if (sources[1].revents == 0) continue;
    char character = 0;
    if (::read(STDIN_FILENO, &character, 1) != 1) {
      sources[1].fd = -1;
    } else if (character != '\n') {
      line += character;
    } else {
      try {
        if (!console.obey(std::exchange(line, {}))) return;
      } catch (const std::invalid_argument& complaint) {
        fmt::print(stderr, "{}\n", complaint.what());
      }
    }
  }
}

int run(const std::vector<std::string>& arguments) {
  if (std::ranges::find(arguments, "--help") != arguments.end()) {
    print_help();
    return 0;
  }
  const Options options = parse_options(arguments);

  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGUSR1, SIGTERM, SIGINT, SIGHUP}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  const auto identities = identities_for(options);
  SoftwareCard card(identities, options.pin, options.tries);
  OtherCard other_card;
  VirtualReader reader(options.other_card ? static_cast<PlayedCard&>(other_card) : card, options.port);
  Console console(card, reader);
  console.switch_fault(options.fault);
  if (!options.removed) {
    reader.insert();
    if (!reader.wait_until_powered(std::chrono::seconds(3))) fmt::print(stderr, "{}\n", NOBODY_ANSWERS);
  }
  introduce(options, identities);
  listen(console, ::signalfd(-1, &signals, SFD_CLOEXEC));
  return 0;
}

}  // namespace
}  // namespace vezuz_izev::testing

int main(int argc, char** argv) {
  try {
    return vezuz_izev::testing::run({argv + 1, argv + argc});
  } catch (const std::exception& complaint) {
    fmt::print(stderr, "software-token: {}\n", complaint.what());
    return 2;
  }
}
