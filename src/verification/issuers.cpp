#include "verification/issuers.hpp"

#include <set>

#include "verification/computing.hpp"
#include "verification/pem.hpp"
#include "verification/sources.hpp"

namespace vezuz_izev::verification {
namespace {

constexpr int MAX_ISSUER_FETCH_ROUNDS = 8;
constexpr std::size_t CA_ISSUERS_RESPONSE_LIMIT = 2 << 20;

Outcome<PathCertificate> read_der_or_pem(std::string_view body) {
  auto certificate = PathCertificate::parse(as_bytes(body));
  return certificate ? certificate : PathCertificate::parse(first_pem_content(body).value_or(Bytes()));
}

// What goes wrong here is not told: the page hears that there is no path.
Task<std::optional<PathCertificate>> fetch_issuer(PathCertificate certificate) {
  const auto urls = co_await compute([certificate] { return ca_issuers_urls(certificate); });
  for (const Url& url : urls) {
    auto body = co_await fetch_revocation_data({url, CA_ISSUERS_RESPONSE_LIMIT});
    if (!body) continue;
    auto issuer = co_await compute([body = std::move(*body)] { return read_der_or_pem(body); });
    if (issuer && issuer->subject == certificate.issuer) co_return std::move(*issuer);
  }
  co_return std::nullopt;
}

}  // namespace

Task<Outcome<TrustedPath>> find_path_offline(PathQuestion question) {
  return compute([question = std::move(question)] {
    return find_trusted_path(question.end_entity, question.intermediates, question.verifier->trust_anchors,
                             question.time);
  });
}

// Climbs from the end entity through the issuers at hand, and searches again after each one that was fetched.
Task<Outcome<TrustedPath>> find_path_fetching_issuers(PathQuestion question) {
  auto path = co_await find_path_offline(question);
  std::vector<PathCertificate>& at_hand = question.intermediates;
  PathCertificate current = question.end_entity;
  std::set<std::size_t> climbed;
  for (int round = 0; !path && round < MAX_ISSUER_FETCH_ROUNDS; ++round) {
    const auto place = static_cast<std::size_t>(
        std::ranges::find(at_hand, current.issuer, &PathCertificate::subject) - at_hand.begin());
    if (!climbed.insert(place).second) break;  // they issue each other
    if (place == at_hand.size()) {
      auto issuer = co_await fetch_issuer(current);
      if (!issuer) break;
      at_hand.push_back(std::move(*issuer));
      path = co_await find_path_offline(question);
    }
    current = at_hand[place];
  }
  co_return path;
}

}  // namespace vezuz_izev::verification
