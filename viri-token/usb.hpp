#pragma once

#include <filesystem>

#include "viri-token/connection.hpp"

// Tokens reached straight over the kernel's USB files, where no PC/SC daemon holds them.
namespace vezuz_izev {

// Where the kernel shows its devices.
struct UsbPlaces {
  std::filesystem::path devices = "/sys/bus/usb/devices";
  std::filesystem::path nodes = "/dev/bus/usb";
};

// Devices that speak the smart-card class, by name. Without one, an empty list.
TokenResult<std::vector<CardInPort>> list_usb_tokens(const UsbPlaces& places = {});

// A device held by somebody else (as a running PC/SC daemon holds all it knows) fails with EBUSY, one that
// this user may not open with EACCES.
std::unique_ptr<TokenPorts> usb_ports(UsbPlaces places = {});

}  // namespace vezuz_izev
