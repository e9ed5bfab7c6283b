#pragma once

#include "document-signing/timestamp.hpp"

namespace vezuz_izev {

// How a request reaches a timestamp authority. Blocks until the authority has answered or its time is up.
Result<TimestampReply> post_timestamp_request(const TimestampPost& post);

}  // namespace vezuz_izev
