#include "document-signing/pdf_page.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace vezuz_izev {
namespace {

constexpr PdfRectangle LETTER{0, 0, 612, 792};  // what readers assume for a page without a size
constexpr double LARGEST_COORDINATE = 1'000'000;

constexpr double SIGNATURE_WIDTH = 200, SIGNATURE_HEIGHT = 52, MARGIN = 24, GAP = 4;

bool overlap(const PdfRectangle& one, const PdfRectangle& other) {
  return one.x < other.x + other.width && other.x < one.x + one.width && one.y < other.y + other.height &&
         other.y < one.y + one.height;
}

PdfRectangle common_part(const PdfRectangle& one, const PdfRectangle& other) {
  const double left = std::max(one.x, other.x), bottom = std::max(one.y, other.y);
  return {left, bottom, std::min(one.x + one.width, other.x + other.width) - left,
          std::min(one.y + one.height, other.y + other.height) - bottom};
}

}  // namespace

Result<std::vector<PdfPage>> read_pdf_pages(PdfFile& file, std::string_view root) {
  struct OpenNode {
    std::string_view kids;
    PdfPage inherited;
  };
  const auto damaged = [] { return failure("invalid_pdf", "PDF is damaged: its page tree is unreadable"); };

  std::vector<PdfPage> pages;
  std::vector<bool> seen(file.next_number());
  std::vector<OpenNode> open;
  // The root is read like any other node, as the only child of nothing.
  for (open.push_back({root, {}}); !open.empty();) {
    const std::string_view kid = take_pdf_value(open.back().kids);
    if (kid.empty()) {
      open.pop_back();
      continue;
    }
    const auto number = pdf_reference(kid);
    const PdfDictionary node = file.dictionary(kid);
    if (!number || node.empty()) return damaged();
    PdfPage page = open.back().inherited;
    page.object = *number;
    if (const auto value = node["/MediaBox"]; !value.empty()) page.media_box = value;
    if (const auto value = node["/CropBox"]; !value.empty()) page.crop_box = value;
    if (const auto value = node["/Rotate"]; !value.empty()) page.rotate = value;
    const std::string_view kids = node["/Kids"];
    if (kids.empty()) {
      if (!is_pdf_name(node["/Type"], "/Pages")) pages.push_back(page);  // one may come again
      continue;
    }
    if (seen[*number]) return damaged();
    seen[*number] = true;
    open.push_back({pdf_array_items(file.resolve(kids)), page});
  }
  if (pages.empty()) return damaged();
  return pages;
}

PdfPageView PdfPageView::of(PdfFile& file, const PdfPage& page) {
  const PdfRectangle media = pdf_rectangle(file, page.media_box).value_or(LETTER);
  const PdfRectangle visible = common_part(media, pdf_rectangle(file, page.crop_box).value_or(media));
  const double degrees = pdf_number(file.resolve(page.rotate)).value_or(0);
  const int turns = static_cast<int>(std::remainder(degrees, 360) / 90);
  return {visible.width > 0 && visible.height > 0 ? visible : media, (turns + 4) % 4};
}

PdfRectangle PdfPageView::stored(const PdfRectangle& seen) const {
  const auto [x, y, width, height] = seen;
  switch (quarter_turns) {
    case 1:
      return {box.x + box.width - y - height, box.y + x, height, width};
    case 2:
      return {box.x + box.width - x - width, box.y + box.height - y - height, width, height};
    case 3:
      return {box.x + y, box.y + box.height - x - width, height, width};
    default:
      return {box.x + x, box.y + y, width, height};
  }
}

PdfRectangle PdfPageView::seen(const PdfRectangle& stored) const {
  const PdfPageView turned_back{{0, 0, width(), height()}, (4 - quarter_turns) % 4};
  return turned_back.stored({stored.x - box.x, stored.y - box.y, stored.width, stored.height});
}

std::optional<PdfRectangle> pdf_rectangle(PdfFile& file, std::string_view value) {
  std::string_view items = pdf_array_items(file.resolve(value));
  double corners[4];
  for (double& corner : corners) {
    corner = pdf_number(file.resolve(take_pdf_value(items))).value_or(LARGEST_COORDINATE + 1);
    if (std::abs(corner) > LARGEST_COORDINATE) return std::nullopt;
  }
  const auto [left, right] = std::minmax(corners[0], corners[2]);
  const auto [bottom, top] = std::minmax(corners[1], corners[3]);
  if (left == right || bottom == top) return std::nullopt;
  return PdfRectangle{left, bottom, right - left, top - bottom};
}

std::string pdf_rectangle_array(const PdfRectangle& rectangle) {
  const auto [x, y, width, height] = rectangle;
  return fmt::format("[{:.2f} {:.2f} {:.2f} {:.2f}]", x, y, x + width, y + height);
}

PdfRectangle place_signature(const PdfPageView& view, const std::optional<PdfRectangle>& wanted,
                             std::vector<PdfRectangle> earlier_signatures) {
  const double page_width = view.width(), page_height = view.height();
  const PdfRectangle corner{page_width - MARGIN - SIGNATURE_WIDTH, MARGIN, SIGNATURE_WIDTH, SIGNATURE_HEIGHT};
  PdfRectangle place = wanted.value_or(corner);
  place.width = std::min(place.width, page_width);
  place.height = std::min(place.height, page_height);
  place.x = std::clamp(place.x, 0.0, page_width - place.width);
  place.y = std::clamp(place.y, 0.0, page_height - place.height);

  // From the lowest up, so that each needs one look.
  for (PdfRectangle& earlier : earlier_signatures) earlier = view.seen(earlier);
  std::ranges::sort(earlier_signatures, {}, &PdfRectangle::y);
  PdfRectangle free = place;
  for (const PdfRectangle& earlier : earlier_signatures)
    if (overlap(free, earlier)) free.y = earlier.y + earlier.height + GAP;
  return free.y + free.height <= page_height ? free : place;
}

}  // namespace vezuz_izev
