#include "viri-token/usb.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <linux/usbdevice_fs.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "foundation/files.hpp"
#include "foundation/text.hpp"
#include "viri-token/ccid_transport.hpp"

namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;

constexpr std::uint8_t INTERFACE_DESCRIPTOR = 0x04;
constexpr std::uint8_t ENDPOINT_DESCRIPTOR = 0x05;
constexpr std::uint8_t CLASS_DESCRIPTOR = 0x21;
constexpr std::uint8_t SMART_CARD_CLASS = 0x0B;
constexpr std::uint8_t TRANSFER_KIND_MASK = 0x03;
constexpr std::uint8_t BULK = 0x02;
constexpr std::uint8_t TOWARDS_HOST = 0x80;

constexpr unsigned WRITE_PATIENCE_MS = 5000;

constexpr const char* DEVICE_NUMBER = "devnum";  // another one each time that a device is plugged in

struct SmartCardInterface {
  unsigned number = 0;
  unsigned endpoint_in = 0;
  unsigned endpoint_out = 0;
  CcidDescriptor descriptor;
};

// Descriptors stand one after another, each with its size and its kind; an interface's own follow it.
std::optional<SmartCardInterface> find_smart_card_interface(ByteView descriptors) {
  std::optional<SmartCardInterface> found;
  bool inside = false;
  while (descriptors.size() >= 2 && descriptors[0] >= 2 && descriptors[0] <= descriptors.size()) {
    const ByteView descriptor = descriptors.first(descriptors[0]);
    descriptors = descriptors.subspan(descriptor.size());
    if (descriptor[1] == INTERFACE_DESCRIPTOR && descriptor.size() >= 9) {
      if (found) break;
      inside = descriptor[5] == SMART_CARD_CLASS;
      if (inside) found = SmartCardInterface{.number = descriptor[2]};
    } else if (inside && descriptor[1] == CLASS_DESCRIPTOR) {
      if (const auto parsed = CcidDescriptor::parse(descriptor)) found->descriptor = *parsed;
    } else if (inside && descriptor[1] == ENDPOINT_DESCRIPTOR && descriptor.size() >= 4 &&
               (descriptor[3] & TRANSFER_KIND_MASK) == BULK) {
      ((descriptor[2] & TOWARDS_HOST) != 0 ? found->endpoint_in : found->endpoint_out) = descriptor[2];
    }
  }
  if (!found || found->endpoint_in == 0 || found->endpoint_out == 0) return std::nullopt;
  return found;
}

unsigned read_number(const fs::path& device, const char* attribute) {
  std::string text = read_file(device / attribute).value_or("");
  while (text.ends_with('\n')) text.pop_back();
  return parse_decimal<unsigned>(text).value_or(0);
}

std::optional<SmartCardInterface> smart_card_interface(const fs::path& device) {
  const std::string descriptors = read_file(device / "descriptors").value_or("");
  return find_smart_card_interface(as_bytes(descriptors));
}

class UsbPipe : public BulkPipe {
 public:
  UsbPipe(int file, const SmartCardInterface& interface) : file_(file), interface_(interface) {}
  ~UsbPipe() override {
    if (claimed_) ::ioctl(file_, USBDEVFS_RELEASEINTERFACE, &interface_.number);
    ::close(file_);
  }

  TokenResult<> claim() {
    if (::ioctl(file_, USBDEVFS_CLAIMINTERFACE, &interface_.number) != 0)
      return usb_failure("USBDEVFS_CLAIMINTERFACE", errno);
    claimed_ = true;
    return {};
  }

  TokenResult<> write(ByteView message) override {
    Bytes buffer = copy_bytes(message);
    const auto written = transfer(interface_.endpoint_out, buffer, WRITE_PATIENCE_MS);
    if (!written) return pass_on(written);
    if (*written != buffer.size()) return usb_failure("USBDEVFS_BULK", EIO);
    return {};
  }

  TokenResult<Bytes> read(std::size_t longest, std::chrono::milliseconds patience) override {
    Bytes buffer(longest);
    const auto size = transfer(interface_.endpoint_in, buffer, static_cast<unsigned>(patience.count()));
    if (!size) return pass_on(size);
    buffer.resize(*size);
    return buffer;
  }

 private:
  TokenResult<std::size_t> transfer(unsigned endpoint, Bytes& buffer, unsigned patience_ms) {
    usbdevfs_bulktransfer bulk{endpoint, static_cast<unsigned>(buffer.size()), patience_ms, buffer.data()};
    const int count = ::ioctl(file_, USBDEVFS_BULK, &bulk);
    if (count < 0) return usb_failure("USBDEVFS_BULK", errno);
    return static_cast<std::size_t>(count);
  }

  const int file_;
  SmartCardInterface interface_;
  bool claimed_ = false;
};

class UsbPorts : public TokenPorts {
 public:
  explicit UsbPorts(UsbPlaces places) : places_(std::move(places)) {}

  TokenResult<std::vector<CardInPort>> look() override { return list_usb_tokens(places_); }

  TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& name) override {
    const fs::path device = places_.devices / name;
    const auto interface = smart_card_interface(device);
    if (!interface) return usb_failure("reading the USB descriptors", ENODEV);

    const fs::path node = places_.nodes / fmt::format("{:03}/{:03}", read_number(device, "busnum"),
                                                      read_number(device, DEVICE_NUMBER));
    const int file = ::open(node.c_str(), O_RDWR | O_CLOEXEC);
    if (file < 0) return usb_failure("opening the USB device", errno);
    auto pipe = std::make_unique<UsbPipe>(file, *interface);
    const auto claimed = pipe->claim();
    if (!claimed) return pass_on(claimed);
    return connect_ccid_card(std::move(pipe), interface->descriptor);
  }

 private:
  const UsbPlaces places_;
};

}  // namespace

TokenResult<std::vector<CardInPort>> list_usb_tokens(const UsbPlaces& places) {
  std::vector<CardInPort> tokens;
  std::error_code failure;
  for (fs::directory_iterator entry(places.devices, failure), end; !failure && entry != end;
       entry.increment(failure))
    if (smart_card_interface(entry->path()))
      tokens.push_back({.port = entry->path().filename(),
                        .insertions_and_removals = read_number(entry->path(), DEVICE_NUMBER)});
  if (failure && failure != std::errc::no_such_file_or_directory)
    return usb_failure("reading the list of USB devices", failure.value());
  std::ranges::sort(tokens, {}, &CardInPort::port);
  return tokens;
}

std::unique_ptr<TokenPorts> usb_ports(UsbPlaces places) {
  return std::make_unique<UsbPorts>(std::move(places));
}

}  // namespace vezuz_izev
