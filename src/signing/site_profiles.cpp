#include "signing/site_profiles.hpp"

#include <fmt/format.h>

#include "foundation/text.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

using Lines = std::vector<std::optional<std::string>>;

// The lines that are there, with a blank line between them.
ApprovalPrompt prompt(std::string title, const Lines& lines) {
  ApprovalPrompt prompt{std::move(title), std::nullopt};
  for (const auto& line : lines) {
    if (!line) continue;
    prompt.body = prompt.body ? *prompt.body + "\n\n" + *line : *line;
  }
  return prompt;
}

std::string application_line(std::string_view name) {
  return fmt::format("Ứng dụng: {}", name);
}
std::string company_line(std::string_view name) {
  return fmt::format("Doanh nghiệp: {}", name);
}
std::string file_line(std::string_view name) {
  return fmt::format("PDF: {}", name);
}

class DefaultProfile : public SiteProfile {
 public:
  std::string_view id() const override { return "default"; }
  std::span<const std::string_view> origin_patterns() const override { return {}; }

  ApprovalPrompt digest_prompt(const DigestPromptInput& input) const override {
    return prompt("Website yêu cầu ký số", {input.description});
  }
  ApprovalPrompt pdf_prompt(const PdfPromptInput& input) const override {
    return prompt("Website yêu cầu ký số PDF",
                  {file_line(input.file_name), company_line(input.company_name), input.description});
  }
};

class MinvoiceProfile final : public DefaultProfile {
 public:
  MinvoiceProfile(std::string_view id, std::string_view pattern, std::string_view application)
      : id_(id), pattern_(pattern), application_(application) {}

  std::string_view id() const override { return id_; }
  std::span<const std::string_view> origin_patterns() const override { return {&pattern_, 1}; }
  ApprovalPrompt digest_prompt(const DigestPromptInput& input) const override {
    return prompt("D-Erazado yêu cầu ký số",
                  {application_line(application_), company_line(input.company_name), input.description});
  }

 private:
  std::string_view id_;
  std::string_view pattern_;
  std::string_view application_;
};

class Epayment247Profile final : public SiteProfile {
 public:
  std::string_view id() const override { return "epayment247"; }
  std::span<const std::string_view> origin_patterns() const override { return settings::EPAYMENT247_ORIGINS; }
  bool matches_origin(std::string_view origin) const override { return is_epayment247_origin(origin); }
  ApprovalPrompt digest_prompt(const DigestPromptInput& input) const override {
    return prompt("EPayment247 yêu cầu ký dữ liệu", {input.description});
  }
  ApprovalPrompt pdf_prompt(const PdfPromptInput& input) const override {
    const bool described = input.description && !trim(*input.description).empty();
    return prompt("EPayment247 yêu cầu ký tài liệu",
                  {described ? *input.description : file_line(input.file_name)});
  }
};

class ViriProfile final : public SiteProfile {
 public:
  std::string_view id() const override { return "viri"; }
  std::span<const std::string_view> origin_patterns() const override { return settings::VIRI_ORIGINS; }
  ApprovalPrompt digest_prompt(const DigestPromptInput& input) const override {
    const std::string_view brand = brand_of(input.origin);
    return prompt(fmt::format("{} yêu cầu ký số", brand),
                  {application_line(brand), company_line(input.company_name), input.description});
  }
  ApprovalPrompt pdf_prompt(const PdfPromptInput& input) const override {
    const std::string_view brand = brand_of(input.origin);
    return prompt(fmt::format("{} yêu cầu ký số PDF", brand),
                  {application_line(brand), file_line(input.file_name), company_line(input.company_name),
                   input.description});
  }

 private:
  static std::string_view brand_of(std::string_view origin) {
    const bool dazodadar = origin_matches_wildcard_pattern(settings::DAZODADAR_SUBDOMAINS, origin);
    return dazodadar ? "VIRI daZodadar" : "VIRI";
  }
};

}  // namespace

SiteProfileRegistry default_site_profiles() {
  return {.profiles = {std::make_shared<ViriProfile>(), std::make_shared<Epayment247Profile>(),
                       std::make_shared<MinvoiceProfile>(
                           "minvoice_com_vn", settings::MINVOICE_COM_VN_SUBDOMAINS, "D-Erazado (.com.vn)"),
                       std::make_shared<MinvoiceProfile>("minvoice_net", settings::MINVOICE_NET_SUBDOMAINS,
                                                         "D-Erazado (.net)")},
          .fallback = std::make_shared<DefaultProfile>()};
}

std::shared_ptr<const SiteProfile> site_profile_for_origin(const SiteProfileRegistry& registry,
                                                           std::string_view canonical_origin) {
  for (const auto& profile : registry.profiles)
    if (profile->matches_origin(canonical_origin)) return profile;
  return registry.fallback;
}

}  // namespace vezuz_izev
