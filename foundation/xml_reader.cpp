#include <deque>
#include <utility>

#include "foundation/xml.hpp"
#include "foundation/xml_parser.hpp"
#include "foundation/xml_text.hpp"

namespace vezuz_izev {
namespace {

// Collects events as Expat reports them. With no other handlers set, the default handler gets everything but
// tags, each reference, comment and instruction as one call, text and CDATA in pieces.
class EventCollector : public XmlParser {
 public:
  explicit EventCollector(std::string_view text) : XmlParser(text) {
    XML_SetDefaultHandler(
        expat(), [](void* self, const char*, int) { static_cast<EventCollector*>(self)->on_other(); });
  }

  // The last event may still grow, so it waits until the next one has begun.
  std::optional<XmlEvent> take() {
    while (events_.size() < 2 && advance()) {
    }
    if (events_.empty()) return std::nullopt;
    const XmlEvent event = events_.front();
    events_.pop_front();
    return event;
  }

 private:
  using Kind = XmlEvent::Kind;

  void on_start(std::string_view name, Attributes) override {
    is_empty_ = source().ends_with("/>");
    add(is_empty_ ? Kind::empty_tag : Kind::start_tag, source().substr(1, name.size()));
  }

  void on_end(std::string_view name) override {
    if (!std::exchange(is_empty_, false)) add(Kind::end_tag, source().substr(2, name.size()));
  }

  void on_other() {
    const std::string_view piece = source();
    if (is_in_cdata_) {
      extend_last(piece);
      is_in_cdata_ = piece != "]]>";
    } else if (piece.starts_with("<![CDATA[")) {
      is_in_cdata_ = true;
      add(Kind::cdata);
    } else if (piece.starts_with("<!--")) {
      add(Kind::comment);
    } else if (piece.starts_with("<?")) {
      const bool is_declaration =
          piece.starts_with("<?xml") && std::string_view(" \t\r\n").contains(piece[5]);
      add(is_declaration ? Kind::declaration : Kind::instruction);
    } else if (piece.starts_with('&')) {
      add(Kind::reference);
    } else if (!events_.empty() && events_.back().kind == Kind::text) {
      extend_last(piece);
    } else {
      add(Kind::text);
    }
  }

  void add(Kind kind, std::string_view name = {}) { events_.push_back({kind, source(), name, offset()}); }

  void extend_last(std::string_view piece) {
    std::string_view& last = events_.back().source;
    last = {last.data(), last.size() + piece.size()};
  }

  std::deque<XmlEvent> events_;
  bool is_empty_ = false;
  bool is_in_cdata_ = false;
};

}  // namespace

struct XmlReader::State {
  explicit State(std::string_view text) : collector(text) {}

  void leave(const XmlEvent& event) {
    if (event.kind != XmlEvent::Kind::end_tag && event.kind != XmlEvent::Kind::empty_tag) return;
    path.pop_back();
    namespaces.close();
  }

  void enter(const XmlEvent& event) {
    if (!event.opens_element()) return;
    path.push_back(event.name);
    namespaces.open();
    if (!event.source.contains("xmlns")) return;
    for (const auto& attribute : event.attributes()) {
      if (attribute.name == "xmlns") namespaces.declare("", attribute.value());
      if (attribute.name.starts_with("xmlns:"))
        namespaces.declare(attribute.name.substr(6), attribute.value());
    }
  }

  EventCollector collector;
  std::optional<XmlEvent> last;
  std::vector<std::string_view> path;
  XmlNamespaces namespaces;
};

XmlReader::XmlReader(std::string_view text) : state_(std::make_unique<State>(text)) {}
XmlReader::XmlReader(XmlReader&&) noexcept = default;
XmlReader::~XmlReader() = default;

std::optional<XmlEvent> XmlReader::next() {
  if (state_->last) state_->leave(*state_->last);
  state_->last = state_->collector.take();
  if (state_->last) state_->enter(*state_->last);
  return state_->last;
}

const std::optional<XmlFault>& XmlReader::fault() const {
  return state_->collector.fault;
}
const std::vector<std::string_view>& XmlReader::path() const {
  return state_->path;
}
const XmlNamespaces& XmlReader::namespaces() const {
  return state_->namespaces;
}

void XmlNamespaces::open() {
  opened_.push_back(replaced_.size());
}

void XmlNamespaces::declare(std::string_view prefix, std::string_view uri) {
  const auto known = current_.find(prefix);
  replaced_.push_back(
      {std::string(prefix), known == current_.end() ? std::nullopt : std::optional(known->second)});
  if (prefix == "xml") return;  // has its one meaning everywhere
  if (uri.empty())
    current_.erase(std::string(prefix));
  else
    current_.insert_or_assign(std::string(prefix), std::string(uri));
}

void XmlNamespaces::close() {
  while (replaced_.size() > opened_.back()) {
    auto& [prefix, uri] = replaced_.back();
    if (uri)
      current_.insert_or_assign(std::move(prefix), std::move(*uri));
    else
      current_.erase(prefix);
    replaced_.pop_back();
  }
  opened_.pop_back();
}

std::optional<std::string_view> XmlNamespaces::find(std::string_view prefix) const {
  if (prefix == "xml") return XML_NAMESPACE;
  const auto found = current_.find(prefix);
  return found == current_.end() ? std::nullopt : std::optional<std::string_view>(found->second);
}

}  // namespace vezuz_izev
