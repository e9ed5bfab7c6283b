#pragma once

#include "remote/requester/request_channel.hpp"
#include "signing/service.hpp"

// What keeps the requester's person in charge of the holder's tokens: a PIN of their own choosing for this
// one share, typed again for every signature. It never leaves the machine, and nothing is derived from it.
// Linux has no hardware key store that could stand in for it.
namespace vezuz_izev::remote {

inline constexpr std::string_view TEMPORARY_PIN_LABEL = "PIN tạm của phiên chia sẻ";

Task<Result<SecretText>> choose_temporary_pin(SigningService& service);

// The dialog for one request. It is up while the session goes on with other things, and goes when the caller
// does.
class TemporaryPinDialog {
 public:
  TemporaryPinDialog(const asio::any_io_executor& executor, std::shared_ptr<SigningService> service,
                     const RemoteSignRequest& request);

  Event& closed() { return answer_.settled(); }
  Result<> verdict(const SecretText& pin);  // once it has closed

 private:
  OneShot<Result<ConfirmationAnswer>>::Receiver answer_;
};

}  // namespace vezuz_izev::remote
