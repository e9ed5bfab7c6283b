#include "desktop/details_card.hpp"

#include <fmt/format.h>

#include <ranges>

#include "desktop/display_text.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t LONGEST_SHOWN_PATH = 120;
constexpr float HIGHEST_ORIGIN_LIST = 170;

constexpr TextStyle LABEL{.face = Face::bold, .colour = palette::STRONG};
constexpr TextStyle VALUE{.size = 15.5F, .colour = palette::STRONG};
constexpr TextStyle CODE{.size = 13.5F, .face = Face::monospace};
constexpr TextStyle GRANT{.colour = palette::DIALOG_SUBTITLE};

enum Control { content_area, details_fold };

// `without` tells what the text is when that many of its characters are cut off. As many are as it takes.
std::string cut_to_fit(std::size_t length, const TextStyle& style, float width,
                       const std::function<std::string(std::size_t)>& without) {
  const auto cuts = std::views::iota(std::size_t{0}, length + 1);
  return without(*std::ranges::partition_point(
      cuts, [&](std::size_t characters) { return text_size(without(characters), style).x > width; }));
}

// A host belongs to whoever owns its end, and its beginning may be made to look like another's. So it is
// never wrapped, and a long one loses its beginning.
std::string fitted_origin(std::string_view origin, float width) {
  if (text_size(origin, VALUE).x <= width) return std::string(origin);
  const std::size_t scheme_size = origin.starts_with("https://") ? 8 : origin.starts_with("http://") ? 7 : 0;
  const std::string_view host = origin.substr(scheme_size);
  return cut_to_fit(character_count(host), VALUE, width, [&](std::size_t characters) {
    return fmt::format("{}…{}", origin.substr(0, scheme_size), host.substr(shorten(host, characters).size()));
  });
}

void origin_line(std::string_view origin) {
  const std::string shown = fitted_origin(origin, ImGui::GetContentRegionAvail().x - 1);
  text(shown, VALUE);
  if (shown != origin) tooltip(origin);
}

// Beside each other, and each in one piece. A list without end is counted; the content names it whole.
void origin_list(std::string_view list) {
  const std::vector<std::string_view> origins = split_words(list);
  const float top = ImGui::GetCursorPosY();
  for (std::size_t i = 0; i < origins.size(); ++i) {
    if (i > 0) next_in_row(8, text_size(origins[i], VALUE).x + 1);
    if (ImGui::GetCursorPosY() - top > pt(HIGHEST_ORIGIN_LIST))
      return text(fmt::format("… (+{})", origins.size() - i), GRANT);
    origin_line(origins[i]);
  }
}

void detail_row(const DetailRow& row) {
  text(row.label, LABEL);
  switch (row.kind) {
    case DetailRow::Kind::words:
      text(row.text, VALUE);
      break;
    case DetailRow::Kind::origin:
      origin_line(row.text);
      break;
    case DetailRow::Kind::origins:
      origin_list(row.text);
      break;
    case DetailRow::Kind::path:
      text(shorten_text(row.text, LONGEST_SHOWN_PATH), CODE);
      tooltip(row.text);
      break;
  }
  space(4);
}

// Another machine chose its name, which must not wrap into lines that read like more terms, and a number in
// an address is not broken in two. Only the list of sites takes the lines that it needs.
void share_terms(std::string_view terms) {
  for (const std::string_view term : split(terms, '\n')) {
    const float width = ImGui::GetContentRegionAvail().x - 1;
    if (term.starts_with("Origin: ") || text_size(term, {}).x <= width) {
      text(term);
      continue;
    }
    const std::size_t length = character_count(term);
    text(cut_to_fit(length, {}, width, [&](std::size_t characters) {
      return fmt::format("{}…", shorten(term, length - characters));
    }));
    tooltip(term);
  }
}

void content_box(const ConfirmationRequest& request, ScrollFit& fit) {
  text("Nội dung", LABEL);
  const Card box({.fill = palette::WINDOW, .margin = 8, .radius = 6});
  const FittedScroll scroll(content_area, fit);
  if (request.kind == ConfirmationKind::remote_pairing)
    share_terms(*request.content);
  else
    text(*request.content);
}

}  // namespace

void grant_notes(const ConfirmationRequest& request) {
  const Spacing spacing(3);
  for (const std::string& note : request.grant_notes) text(note, GRANT);
}

void details_card(PendingDialog& dialog, bool with_grant) {
  const ConfirmationRequest& request = dialog.request;
  const Card card({.fill = palette::DETAILS_CARD, .stroke = palette::DETAILS_CARD_STROKE});
  const Spacing spacing(3);
  for (const DetailRow& row : request_details(request)) detail_row(row);
  if (request.content && !request.content->empty()) content_box(request, dialog.content_fit);
  space(4);
  if (with_grant) grant_notes(request);
  if (!request.technical_details) return;
  if (fold(details_fold, "Thông tin kỹ thuật (SHA-256)", dialog.details_open))
    dialog.details_open = !dialog.details_open;
  if (dialog.details_open) text(*request.technical_details, CODE);
}

}  // namespace vezuz_izev
