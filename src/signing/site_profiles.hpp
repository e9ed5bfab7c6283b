#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "signing/origins.hpp"

// How a dialog is worded for the website that asks.
namespace vezuz_izev {

struct ApprovalPrompt {
  std::string title;
  std::optional<std::string> body;
};

struct DigestPromptInput {
  std::string origin;
  std::string company_name;
  std::optional<std::string> description;
};

struct PdfPromptInput {
  std::string origin;
  std::string company_name;
  std::string file_name;
  std::optional<std::string> description;
};

class SiteProfile {
 public:
  virtual ~SiteProfile() = default;
  virtual std::string_view id() const = 0;
  virtual std::span<const std::string_view> origin_patterns() const = 0;
  virtual bool matches_origin(std::string_view canonical_origin) const {
    return origin_is_listed(origin_patterns(), canonical_origin);
  }
  virtual ApprovalPrompt digest_prompt(const DigestPromptInput& input) const = 0;
  virtual ApprovalPrompt pdf_prompt(const PdfPromptInput& input) const = 0;
};

struct SiteProfileRegistry {
  std::vector<std::shared_ptr<const SiteProfile>> profiles;
  std::shared_ptr<const SiteProfile> fallback;
};

SiteProfileRegistry default_site_profiles();
std::shared_ptr<const SiteProfile> site_profile_for_origin(const SiteProfileRegistry& registry,
                                                           std::string_view canonical_origin);

}  // namespace vezuz_izev
