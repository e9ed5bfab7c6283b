#pragma once

#include "remote/holder/handshake.hpp"

namespace vezuz_izev::remote {

// Answers what a requester asks for within a grant, one message at a time, and moves the grant's counters
// before the answer can be sent. So an answer that is lost with its link has still been paid for; it is kept,
// and given again when the same operation comes under the next number.
class OperationDesk {
 public:
  OperationDesk(std::shared_ptr<SigningService> service, HolderGrant& grant)
      : service_(std::move(service)), grant_(grant) {}

  // A result, or an `Error`, which has no sequence when the message was not the requester's next operation.
  Task<RemoteMessage> handle_remote_operation(RemoteMessage message);

  // For an answer that cannot be sent: the error that stands in its place from now on.
  RemoteMessage withdraw_last_answer(ServiceError error);

 private:
  struct LastOperationRecord {
    OperationEnvelope envelope;
    RemoteMessage answer;
  };

  template <class Operation>
  Task<RemoteMessage> handle(Operation operation);
  template <class Operation>
  Task<Result<RemoteMessage>> carry_out(Operation operation, std::string origin);

  template <class Operation>
  Result<std::string> admitted_origin(const Operation& operation) const;

  std::shared_ptr<SigningService> service_;
  HolderGrant& grant_;
  std::optional<LastOperationRecord> last_;
};

}  // namespace vezuz_izev::remote
