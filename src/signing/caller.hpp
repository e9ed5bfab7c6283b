#pragma once

#include "signing/service.hpp"

namespace vezuz_izev {

// For how long an identifier stands for one payload, once it was asked for.
enum class Binding {
  for_good,
  once_signed,  // one that was not signed makes room for another
  while_open,   // so does any whose request has ended
};

// Who asks for a signature, and of whom.
struct Caller {
  std::shared_ptr<SigningService> service;
  std::string origin;
  std::string client_request_id;  // with the origin it is bound to one payload
  Binding binding = Binding::for_good;
  std::optional<std::string> preferred_token_id;
  std::optional<std::string> description;
  std::shared_ptr<CancellationSignal> cancellation = std::make_shared<CancellationSignal>();

  // Told that the person has agreed or refused, before a token of this machine gets the PIN; never for a
  // shared one. `cancellation` is looked at once more after it, so who decides here whether that may still
  // fire decides for good.
  std::function<void()> when_answered = nullptr;
};

}  // namespace vezuz_izev
