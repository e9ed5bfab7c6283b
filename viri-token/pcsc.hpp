#pragma once

#include "viri-token/connection.hpp"

// Cards behind the system's PC/SC daemon.
namespace vezuz_izev {

class PcscContext {
 public:
  explicit PcscContext(long handle) : handle_(handle) {}
  PcscContext(PcscContext&& other) noexcept;
  PcscContext& operator=(PcscContext&& other) noexcept;
  ~PcscContext();

  long handle() const { return handle_; }

 private:
  long handle_;  // 0: none
};

TokenResult<PcscContext> establish_pcsc_context();

// All readers, or only the one named, in the order PC/SC lists them. No reader at all is an empty list.
TokenResult<std::vector<std::string>> select_pcsc_readers(const PcscContext& context,
                                                          const std::optional<std::string>& reader = {});

// Shared with other programs until a transaction begins. The connection must not outlive the context.
TokenResult<std::unique_ptr<CardConnection>> connect_pcsc_card(const PcscContext& context,
                                                               const std::string& reader);

// With a name, only that reader. The ports hold one context, made when it is first needed; use them from one
// thread at a time and make new ones for each operation.
std::unique_ptr<TokenPorts> pcsc_ports(std::optional<std::string> reader = {});

}  // namespace vezuz_izev
