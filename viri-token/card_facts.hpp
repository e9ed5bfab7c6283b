#pragma once

#include <array>
#include <cstdint>

// All that a real token could contradict, in one place. These values come from public standards and from what
// is commonly known of the family; none was checked against a token in the hand. With a token and a trace of
// its talk, look here first.
//
// Four habits are guesses too. Three stand in the code of the secure channel: the command counter rises
// before each command and not for answers; the command's MAC covers the header in a block of its own, and a
// second block only when there are objects; an answer's MAC starts from its command's counter. One stands in
// the code of signing: the PIN command without data tells how many tries are left, and uses up none.
namespace vezuz_izev::card_facts {

template <std::size_t N>
using Octets = std::array<std::uint8_t, N>;

// The first words of the family. What stands between the two parts differs from batch to batch.
inline constexpr Octets<12> ATR_BEGINNING{0x3B, 0x9F, 0x95, 0x81, 0x31, 0xFE,
                                          0x9F, 0x00, 0x66, 0x46, 0x53, 0x05};
inline constexpr std::size_t ATR_FAMILY_OFFSET = 15;
inline constexpr Octets<4> ATR_FAMILY{0x71, 0xDF, 0x00, 0x00};

// The card's description, and what it says of the secure channel.
inline constexpr Octets<5> GET_DESCRIPTION{0x00, 0xCA, 0x01, 0x86, 0x00};
inline constexpr std::size_t CIPHER_OFFSET = 2;
inline constexpr std::uint8_t CIPHER_IS_AES = 0x01;
inline constexpr std::size_t CHANNEL_OFFSET = 14;
inline constexpr std::uint8_t CHANNEL_IS_KNOWN = 0x84;
inline constexpr std::size_t FIPS_OFFSET = 16;
inline constexpr std::uint8_t NOT_FIPS = 0x00;

// Both start keys of a token as delivered.
inline constexpr Octets<16> START_KEY{0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x08,
                                      0x09, 0x0A, 0x0B, 0x0C, 0x0D, 0x0E, 0x0F, 0x10};

// Opening the channel: class, instruction, P1, P2, length.
inline constexpr Octets<5> CHALLENGE_CARD{0x80, 0x50, 0x00, 0x00, 0x08};
inline constexpr Octets<5> PROVE_HOST{0x84, 0x82, 0x03, 0x00, 0x10};
inline constexpr std::size_t CARD_INFORMATION_SIZE = 12;  // stands before the card's challenge

// Files.
inline constexpr std::uint16_t MASTER_FILE = 0x3F00;
inline constexpr std::uint16_t APPLICATION = 0x5015;
inline constexpr std::uint16_t DIRECTORY = 0x5031;
inline constexpr std::uint8_t PRIVATE_KEY_LIST = 0xA0;  // tags in the directory
inline constexpr std::uint8_t CERTIFICATE_LIST = 0xA4;

// Limits of one command.
inline constexpr std::size_t LONGEST_READ = 216;

// No honest token has more; a dishonest one must not keep us reading.
inline constexpr std::size_t LARGEST_OBJECT = 0x2000;
inline constexpr std::size_t MOST_OBJECTS = 32;  // certificates, and keys

// PIN.
inline constexpr std::uint8_t PIN_REFERENCE = 0x81;
inline constexpr std::uint8_t PIN_METHOD = 0x01;
inline constexpr unsigned SHORTEST_PIN = 4;
inline constexpr unsigned LONGEST_PIN = 16;
inline constexpr unsigned LAST_TRIES_KEPT = 1;  // never presented with this many tries left, or fewer

// Signing: "manage security environment" and "perform security operation".
inline constexpr Octets<2> CHOOSE_KEY{0x41, 0xB8};
inline constexpr Octets<5> CHOOSE_KEY_DATA{0x80, 0x01, 0x84, 0x81, 0x02};  // then the key's file
inline constexpr Octets<2> SIGN{0x80, 0x86};

}  // namespace vezuz_izev::card_facts
