#include <algorithm>
#include <set>

#include "foundation/xml.hpp"
#include "foundation/xml_parser.hpp"
#include "foundation/xml_text.hpp"

// Canonical XML 1.0 (www.w3.org/TR/2001/REC-xml-c14n-20010315). Expat already gives line ends, attribute
// values and references as the standard wants them.
namespace vezuz_izev {
namespace {

constexpr XmlEscapes TEXT_ESCAPES =
    xml_escapes({{'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}, {'\r', "&#xD;"}});
constexpr XmlEscapes VALUE_ESCAPES = xml_escapes(
    {{'&', "&amp;"}, {'<', "&lt;"}, {'"', "&quot;"}, {'\t', "&#x9;"}, {'\n', "&#xA;"}, {'\r', "&#xD;"}});

class CanonicalWriter : public XmlParser {
 public:
  // Writes the element that begins at `start`, or the whole document without one.
  CanonicalWriter(std::string_view document, std::optional<std::size_t> start, XmlComments comments,
                  UndeclaredPrefixes prefixes = UndeclaredPrefixes::refused)
      : XmlParser(document), start_(start), prefixes_(prefixes), is_writing_(!start) {
    XML_SetCharacterDataHandler(expat(), [](void* self, const char* text, int size) {
      static_cast<CanonicalWriter*>(self)->on_text({text, static_cast<std::size_t>(size)});
    });
    XML_SetProcessingInstructionHandler(expat(), [](void* self, const char* target, const char* data) {
      static_cast<CanonicalWriter*>(self)->on_aside("<?", target, *data ? " " : "", data, "?>");
    });
    if (comments == XmlComments::kept)
      XML_SetCommentHandler(expat(), [](void* self, const char* text) {
        static_cast<CanonicalWriter*>(self)->on_aside("<!--", "", "", text, "-->");
      });
  }

  XmlResult<void> write(const std::function<void(std::string_view)>& sink) {
    while (advance()) {
      sink(output_);
      output_.clear();
    }
    if (fault) return std::unexpected(std::move(*fault));
    if (start_ && element_depth_ == 0)
      return std::unexpected(XmlFault{XmlFault::Kind::malformed, "no element begins there", *start_});
    return {};
  }

  XmlResult<std::string> write_whole(std::size_t expected_size) {
    std::string whole;
    whole.reserve(expected_size);
    auto written = write([&](std::string_view piece) { whole += piece; });
    if (!written) return pass_on(written);
    return whole;
  }

 private:
  struct Attribute {
    std::string_view uri;
    std::string_view local_name;
    std::string_view name;
    std::string_view value;

    auto operator<=>(const Attribute&) const = default;
  };

  struct InheritedAttribute {
    std::size_t depth;
    std::string name;
    std::string value;
  };

  void on_start(std::string_view name, Attributes attributes) override {
    namespaces_.open();
    declarations_.clear();
    for (auto pair = attributes; *pair; pair += 2)
      if (const std::string_view prefixed = pair[0]; prefixed.starts_with("xmlns"))
        declare(prefixed, pair[1]);

    const bool is_apex = start_ && offset() == *start_;
    if (is_apex) {
      is_writing_ = true;
      element_depth_ = depth();
      declarations_.assign(namespaces_.all().begin(), namespaces_.all().end());
    }
    if (!is_writing_) return keep_xml_attributes(attributes);

    output_.append("<").append(name);
    std::ranges::sort(declarations_);
    for (const auto& [prefix, uri] : declarations_) {
      output_.append(prefix.empty() ? " xmlns" : " xmlns:").append(prefix);
      append_value(uri);
    }
    write_attributes(attributes, is_apex);
    output_ += '>';
  }

  void on_end(std::string_view name) override {
    if (is_writing_) output_.append("</").append(name).append(">");
    if (depth() == element_depth_) return end_early();
    while (!inherited_.empty() && inherited_.back().depth == depth()) inherited_.pop_back();
    namespaces_.close();
  }

  void on_text(std::string_view text) {
    if (is_writing_) append_escaped(output_, text, TEXT_ESCAPES);
  }

  // Comments and processing instructions. Outside the root each stands on a line of its own.
  void on_aside(const char* open, const char* target, const char* space, const char* text,
                const char* close) {
    if (!is_writing_) return;
    const bool is_outside = depth() == 0;
    if (is_outside && has_root()) output_ += '\n';
    output_.append(open).append(target).append(space).append(text).append(close);
    if (is_outside && !has_root()) output_ += '\n';
  }

  void declare(std::string_view name, std::string_view uri) {
    if (name != "xmlns" && !name.starts_with("xmlns:")) return;
    const std::string_view prefix = name == "xmlns" ? "" : name.substr(6);
    if (prefix == "xml") return;
    // An element repeats no declaration that its parent has in force, "none" included.
    if (namespaces_.find(prefix).value_or("") != uri) declarations_.emplace_back(prefix, uri);
    namespaces_.declare(prefix, uri);
  }

  void keep_xml_attributes(Attributes attributes) {
    for (auto pair = attributes; *pair; pair += 2)
      if (std::string_view(pair[0]).starts_with("xml:")) inherited_.push_back({depth(), pair[0], pair[1]});
  }

  void write_attributes(Attributes attributes, bool is_apex) {
    attributes_.clear();
    for (auto pair = attributes; *pair; pair += 2) {
      const std::string_view name = pair[0], prefix = xml_prefix(name);
      if (name == "xmlns" || prefix == "xmlns") continue;
      const auto uri = prefix.empty() ? std::string_view() : namespaces_.find(prefix);
      if (!uri && prefixes_ == UndeclaredPrefixes::refused)
        return stop(XmlFault::Kind::undeclared_prefix, XmlFault::Place::attribute_name,
                    "attribute namespace prefix is not declared");
      const bool has_namespace = uri && !prefix.empty();
      attributes_.push_back(
          {uri.value_or(""), has_namespace ? name.substr(prefix.size() + 1) : name, name, pair[1]});
    }
    if (is_apex) add_inherited_attributes();
    std::ranges::sort(attributes_);
    for (const auto& attribute : attributes_) {
      output_.append(" ").append(attribute.name);
      append_value(attribute.value);
    }
  }

  // The nearest value of every xml: attribute that the element does not have itself.
  void add_inherited_attributes() {
    std::set<std::string_view> names;
    for (const auto& own : attributes_) names.insert(own.name);
    for (auto inherited = inherited_.rbegin(); inherited != inherited_.rend(); ++inherited) {
      const std::string_view name = inherited->name;
      if (names.insert(name).second)
        attributes_.push_back({XML_NAMESPACE, name.substr(4), name, inherited->value});
    }
  }

  void append_value(std::string_view value) {
    output_ += "=\"";
    append_escaped(output_, value, VALUE_ESCAPES);
    output_ += '"';
  }

  std::optional<std::size_t> start_;
  UndeclaredPrefixes prefixes_;
  std::string output_;  // of the current piece
  bool is_writing_;
  std::size_t element_depth_ = 0;  // of the element to write; 0 for the document
  XmlNamespaces namespaces_;
  std::vector<InheritedAttribute> inherited_;  // xml: attributes of the element's ancestors
  std::vector<std::pair<std::string, std::string>> declarations_;  // of the current element, prefix and URI
  std::vector<Attribute> attributes_;
};

}  // namespace

XmlResult<std::string> canonical_xml(std::string_view document, XmlComments comments,
                                     UndeclaredPrefixes prefixes) {
  return CanonicalWriter(document, std::nullopt, comments, prefixes)
      .write_whole(document.size() + document.size() / 8);
}

XmlResult<std::string> canonical_xml_element(std::string_view document, std::size_t offset,
                                             XmlComments comments) {
  return CanonicalWriter(document, offset, comments).write_whole(0);
}

XmlResult<void> write_canonical_xml(std::string_view document, std::optional<std::size_t> element_offset,
                                    const std::function<void(std::string_view)>& sink) {
  return CanonicalWriter(document, element_offset, XmlComments::dropped).write(sink);
}

}  // namespace vezuz_izev
