#include "drivers/timestamp_transport.hpp"

#include "foundation/encoding.hpp"
#include "net/client.hpp"

namespace vezuz_izev {
namespace {

std::string basic_authorization(const TimestampSettings& settings) {
  SecretBytes credentials(settings.username.size() + 1 + settings.password.size());
  credentials.append(as_bytes(settings.username));
  credentials.append(as_bytes(":"));
  credentials.append(settings.password.as_bytes());
  return "Basic " + base64(credentials.view());
}

}  // namespace

Result<TimestampReply> post_timestamp_request(const TimestampPost& post) {
  OutgoingRequest request{.method = "POST",
                          .url = post.settings.url,
                          .headers = {{"content-type", post.CONTENT_TYPE}},
                          .body = std::string(as_text(post.body)),
                          .total_limit = post.settings.timeout,
                          .response_limit = post.REPLY_LIMIT};
  if (!post.settings.username.empty())
    request.headers.add("authorization", basic_authorization(post.settings));

  const auto response = fetch_now(request);
  if (!response) return pass_on(response);
  return TimestampReply{.status = response->status, .body = copy_bytes(as_bytes(response->body))};
}

}  // namespace vezuz_izev
