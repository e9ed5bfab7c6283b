#include "integrations/minvoice/jobs/diagnostics/xml_outline.hpp"

#include "foundation/text.hpp"
#include "foundation/xml.hpp"
#include "integrations/minvoice/jobs/diagnostics/redaction.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::size_t MOST_OPEN_ELEMENTS = 128;
constexpr std::size_t MOST_ELEMENTS = 100'000;
constexpr std::size_t MOST_ATTRIBUTES = 1000;  // that are looked at, of one element
constexpr std::size_t LONGEST_NAME = 256;
constexpr std::size_t LONGEST_PATH = 1024;

constexpr std::string_view SPACE = " \t\r\n";
constexpr std::string_view MALFORMED = "XML is malformed";

struct Section {
  std::string_view front;
  std::string_view back;
};

constexpr Section SKIPPED[] = {{"<!--", "-->"}, {"<![CDATA[", "]]>"}, {"<?", "?>"}};

// Takes `size` bytes off the front of the text, or all that is left.
std::string_view take(std::string_view& text, std::size_t size) {
  const std::string_view taken = text.substr(0, size);
  text.remove_prefix(taken.size());
  return taken;
}

void skip_space(std::string_view& text) {
  take(text, text.find_first_not_of(SPACE));
}

// Of the first ">" that stands in no quotes.
std::size_t end_of_tag(std::string_view text) {
  char quote = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (quote == 0 && text[at] == '>') return at;
    if (quote == 0 && (text[at] == '"' || text[at] == '\''))
      quote = text[at];
    else if (text[at] == quote)
      quote = 0;
  }
  return text.npos;
}

// Nothing for a malformed one, which is passed over.
std::optional<XmlAttribute> take_attribute(std::string_view& text) {
  const std::string_view name = take(text, text.find_first_of("= \t\r\n"));
  skip_space(text);
  if (!text.starts_with('=')) return std::nullopt;
  text.remove_prefix(1);
  skip_space(text);
  if (!text.starts_with('"') && !text.starts_with('\'')) {
    take(text, text.find_first_of(SPACE));
    return std::nullopt;
  }
  const std::string_view quote = take(text, 1);
  const std::string_view value = take(text, text.find(quote));
  if (take(text, 1).empty()) return std::nullopt;
  return XmlAttribute{name, value};
}

std::optional<std::string_view> diagnostic_local_name(std::string_view name) {
  const std::string_view local = xml_local_name(name);
  if (local.empty() || has_control_character(local)) return std::nullopt;
  return shorten(local, LONGEST_NAME);
}

std::string build_element_path(std::string parent, std::string_view local_name) {
  if (parent.size() >= LONGEST_PATH) return parent;
  parent += '/';
  parent += shorten(local_name, LONGEST_PATH - parent.size());
  return parent;
}

// Every step gives the reason to stop, if there is one.
class Outliner {
 public:
  Outliner(std::string_view xml, OutlineBudget& budget) : rest_(xml), budget_(budget) {}

  XmlOutline run() {
    while (!outline_.parse_error) {
      take(rest_, rest_.find('<'));
      if (rest_.empty()) break;
      outline_.parse_error = read_markup();
    }
    if (!outline_.parse_error && !open_.empty()) outline_.parse_error = "XML ended with unclosed elements";
    return std::move(outline_);
  }

 private:
  using Stop = std::optional<std::string_view>;

  struct OpenElement {
    std::string_view name;
    std::string path;
  };

  Stop read_markup() {
    for (const auto& [front, back] : SKIPPED) {
      if (!rest_.starts_with(front)) continue;
      const std::size_t end = rest_.find(back, front.size());
      if (end == rest_.npos) return MALFORMED;
      rest_.remove_prefix(end + back.size());
      return std::nullopt;
    }
    if (equal_ignoring_ascii_case(rest_.substr(0, 9), "<!DOCTYPE"))
      return "DTD is not allowed in diagnostic XML parsing";
    const std::size_t end = end_of_tag(rest_);
    if (end == rest_.npos || rest_.starts_with("<!")) return MALFORMED;
    const std::string_view tag = take(rest_, end + 1).substr(1, end - 1);
    return tag.starts_with('/') ? close(trim(tag.substr(1))) : open(tag);
  }

  Stop open(std::string_view tag) {
    const bool is_empty = tag.ends_with('/');
    tag.remove_suffix(is_empty);
    const std::string_view name = take(tag, tag.find_first_of(SPACE));
    const auto local_name = diagnostic_local_name(name);
    if (!local_name) return "XML contains an invalid element name";
    if (open_.size() == MOST_OPEN_ELEMENTS || outline_.element_count == MOST_ELEMENTS) {
      outline_.is_truncated = true;
      return "XML structure exceeds diagnostics limits";
    }

    std::string path = build_element_path(open_.empty() ? "" : open_.back().path, *local_name);
    if (!outline_.root_element) outline_.root_element = *local_name;
    if (!outline_.element_paths.contains(path) && spend(budget_.paths)) outline_.element_paths.insert(path);
    collect_id_attributes(tag, path);
    ++outline_.element_count;
    if (!is_empty) open_.push_back({name, std::move(path)});
    return std::nullopt;
  }

  Stop close(std::string_view name) {
    if (open_.empty() || open_.back().name != name) return MALFORMED;
    open_.pop_back();
    return std::nullopt;
  }

  void collect_id_attributes(std::string_view attributes, const std::string& path) {
    std::set<std::string_view> seen;
    for (skip_space(attributes); !attributes.empty(); skip_space(attributes)) {
      if (seen.size() == MOST_ATTRIBUTES) attributes = {};
      const auto attribute = take_attribute(attributes);
      if (!attribute || !seen.insert(attribute->name).second)
        outline_.is_truncated = true;
      else if (equal_ignoring_ascii_case(xml_local_name(attribute->name), "id") && spend(budget_.ids))
        outline_.id_attributes.emplace_back(JsonObject{
            {"path", path}, {"value", canonical_guid(attribute->source, "[non-GUID Id redacted]")}});
    }
  }

  bool spend(std::size_t& left) {
    if (left == 0) {
      outline_.is_truncated = true;
      return false;
    }
    --left;
    return true;
  }

  std::string_view rest_;
  OutlineBudget& budget_;
  std::vector<OpenElement> open_;
  XmlOutline outline_;
};

}  // namespace

JsonObject XmlOutline::json() const {
  return {
      {"rootElement", root_element},
      {"elementCount", element_count},
      {"elementPaths", JsonArray(element_paths.begin(), element_paths.end())},
      {"idAttributes", id_attributes},
      {"metadataTruncated", is_truncated},
      {"parseError", parse_error},
  };
}

XmlOutline outline_xml(std::string_view xml, OutlineBudget& budget) {
  return Outliner(xml, budget).run();
}

}  // namespace vezuz_izev::minvoice
