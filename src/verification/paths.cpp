#include "verification/paths.hpp"

#include <fmt/format.h>

#include "foundation/wanted_work.hpp"
#include "verification/path_rules.hpp"

namespace vezuz_izev::verification {
namespace {

constexpr std::size_t MAX_PATH_CERTIFICATES = 8;

// Eight intermediates with one name make 69,000 candidates, so what depends on one or two certificates alone
// is found out once.
class PathSearch {
 public:
  PathSearch(std::span<const PathCertificate> intermediates, std::span<const TrustAnchor> anchors,
             UnixTime time)
      : intermediates_(intermediates), anchors_(anchors), time_(time) {}

  Outcome<TrustedPath> run(const PathCertificate& end_entity) {
    const auto anchor = search_issuer_path(end_entity);
    if (!anchor) return std::unexpected("certificate path validation failed: " + anchor.error());
    TrustedPath found{.anchor = **anchor};
    for (const PathCertificate* certificate : path_) found.certificates.push_back(*certificate);
    return found;
  }

 private:
  // Goes on from `last`, which stays on the path only if that leads to an anchor.
  Outcome<const TrustAnchor*> search_issuer_path(const PathCertificate& last) {
    path_.push_back(&last);
    auto anchor = validate_candidate_path();
    for (const PathCertificate& issuer : intermediates_) {
      if (anchor || path_.size() == MAX_PATH_CERTIFICATES) break;
      end_if_unwanted();
      if (issuer.subject == last.issuer && std::ranges::find(path_, &issuer) == path_.end())
        anchor = search_issuer_path(issuer);
    }
    if (!anchor) path_.pop_back();
    return anchor;
  }

  Outcome<const TrustAnchor*> validate_candidate_path() {
    if (auto distinct = check_no_duplicates(); !distinct) return pass_on(distinct);
    Outcome<> valid = std::unexpected("no path to a trusted anchor");
    for (const TrustAnchor* anchor : anchors_above(*path_.back())) {
      valid = check_signatures_and_dates(*anchor);
      if (valid) valid = check_path_rules(path_, *anchor);
      if (valid) return anchor;
    }
    return pass_on(valid);
  }

  Outcome<> check_no_duplicates() const {
    for (std::size_t first = 0; first < path_.size(); ++first)
      for (std::size_t second = first + 1; second < path_.size(); ++second)
        if (path_[first]->issuer_and_serial == path_[second]->issuer_and_serial)
          return std::unexpected(
              fmt::format("duplicate certificate (issuer+serial) at chain indices {} and {}", first, second));
    return {};
  }

  // From the anchor down, so that no key is used before somebody trusted has vouched for it.
  Outcome<> check_signatures_and_dates(const TrustAnchor& anchor) {
    const PathCertificate* issuer = &anchor;
    for (std::size_t index = path_.size(); index-- > 0; issuer = path_[index]) {
      if (!is_signed_by(*path_[index], *issuer))
        return std::unexpected(fmt::format("signature invalid at chain index {}", index));
      if (!path_[index]->is_valid_at(time_))
        return std::unexpected(fmt::format("validity period check failed at chain index {}", index));
    }
    return {};
  }

  bool is_signed_by(const PathCertificate& certificate, const PathCertificate& issuer) {
    const auto [known, is_new] = signed_by_.try_emplace({&certificate, &issuer});
    if (is_new) known->second = certificate.is_signed_by(issuer);
    return known->second;
  }

  // A self-issued certificate ends a path only as a copy of the anchor.
  const std::vector<const TrustAnchor*>& anchors_above(const PathCertificate& last) {
    const auto [known, is_new] = anchors_above_.try_emplace(&last);
    if (!is_new) return known->second;
    for (const TrustAnchor& anchor : anchors_)
      if (anchor.subject == last.issuer &&
          (!last.is_self_issued() ||
           std::ranges::equal(anchor.original.public_key_der(), last.original.public_key_der())))
        known->second.push_back(&anchor);
    return known->second;
  }

  const std::span<const PathCertificate> intermediates_;
  const std::span<const TrustAnchor> anchors_;
  const UnixTime time_;
  CandidatePath path_;
  std::map<std::pair<const PathCertificate*, const PathCertificate*>, bool> signed_by_;
  std::map<const PathCertificate*, std::vector<const TrustAnchor*>> anchors_above_;
};

}  // namespace

Outcome<TrustedPath> find_trusted_path(const PathCertificate& end_entity,
                                       std::span<const PathCertificate> intermediates,
                                       std::span<const TrustAnchor> trust_anchors, UnixTime time) {
  if (trust_anchors.empty()) return std::unexpected("system trust store has no usable trust anchors");
  return PathSearch(intermediates, trust_anchors, time).run(end_entity);
}

}  // namespace vezuz_izev::verification
