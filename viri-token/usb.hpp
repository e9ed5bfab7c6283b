#pragma once

#include <filesystem>

#include "viri-token/connection.hpp"

// Tokens reached straight over the kernel's USB files, where no PC/SC daemon holds them.
namespace vezuz_izev {

// Each text that is present must match.
struct UsbDeviceFilter {
  std::optional<std::string> device;  // "1-2.3", the name under /sys/bus/usb/devices
  std::optional<std::string> serial_number;
  std::optional<std::string> product;  // in either letter case
};

// Where the kernel shows its devices.
struct UsbPlaces {
  std::filesystem::path devices = "/sys/bus/usb/devices";
  std::filesystem::path nodes = "/dev/bus/usb";
};

struct UsbOptions {
  UsbDeviceFilter filter = {};
  bool detach_other_driver = false;  // take the device from a driver or program that holds it
  UsbPlaces places = {};
};

// Devices that speak the smart-card class, by name. Without one, an empty list.
TokenResult<std::vector<CardInPort>> list_usb_tokens(const UsbDeviceFilter& filter = {},
                                                     const UsbPlaces& places = {});

// A device held by somebody else (as a running PC/SC daemon holds all it knows) fails with EBUSY, one that
// this user may not open with EACCES.
std::unique_ptr<TokenPorts> usb_ports(UsbOptions options = {});

}  // namespace vezuz_izev
