#include "xml-signing/copier.hpp"

#include <algorithm>
#include <map>
#include <utility>

#include "xml-signing/screening.hpp"
#include "xml-signing/start_tag.hpp"
#include "xml-signing/verifier_checks.hpp"

namespace vezuz_izev {
namespace {

using Kind = XmlEvent::Kind;
using xml_signing::StartTag;

constexpr std::string_view OWN_DECLARATION = R"(<?xml version="1.0" encoding="utf-8"?>)";
constexpr std::string_view BYTE_ORDER_MARK = "\uFEFF";
constexpr std::string_view WHITE_SPACE = " \t\r\n";
constexpr std::size_t ROOM_FOR_SIGNATURE = 16 * 1024;
constexpr std::size_t CDATA_PIECE = 64 * 1024;

// As text, a CDATA section of nothing but quotes is six times as long. One that holds JSON stays below this.
constexpr std::size_t longest_copy(std::size_t original) {
  return 3 * original + (1 << 20);
}

// Where reading begins: at a declaration that will be dropped, past any white space before it.
std::size_t start_of_reading(std::string_view xml, Declaration declaration) {
  const std::size_t first = xml.find_first_not_of(WHITE_SPACE, xml.starts_with(BYTE_ORDER_MARK) ? 3 : 0);
  const bool is_skipped =
      declaration != Declaration::kept && first != xml.npos && xml.substr(first).starts_with("<?xml");
  return is_skipped ? first : 0;
}

bool is_declaration(const XmlAttribute& attribute) {
  return attribute.name == "xmlns" || attribute.name.starts_with("xmlns:");
}

}  // namespace

struct XmlCopier::State {
  // The tag at hand is written only when the caller goes on.
  enum class Hand { nothing, opening, closing };

  struct OpenElement {
    std::size_t begin;  // of its start tag in the copy
    std::size_t end;    // of that tag's last attribute
    XmlEvent tag;       // as read
  };

  State(std::string_view whole, CopyHabits habits)
      : habits(habits),
        skipped(start_of_reading(whole, habits.declaration)),
        xml(whole.substr(skipped)),
        reader(xml) {
    // Pages that are reserved and never written cost nothing; growing would hold the document twice.
    const bool may_grow = habits.cdata == Cdata::as_text && whole.contains("<![CDATA[");
    text.reserve((may_grow ? longest_copy(whole.size()) + 6 * CDATA_PIECE : whole.size() + whole.size() / 4) +
                 ROOM_FOR_SIGNATURE);
    if (habits.declaration == Declaration::replaced) text = OWN_DECLARATION;
    const std::string_view before = whole.substr(0, skipped);
    text += before.substr(before.starts_with(BYTE_ORDER_MARK) ? 3 : 0);
  }

  bool advance() {
    if (hand == Hand::opening) write_start_tag();
    if (hand == Hand::opening && is_empty_tag) {
      hand = Hand::closing;
      return true;
    }
    if (hand == Hand::closing) write_end_tag();
    hand = Hand::nothing;
    while (hand == Hand::nothing && !fault) {
      const auto event = reader.next();
      if (!event) break;
      take(*event);
    }
    return hand != Hand::nothing;
  }

  void take(const XmlEvent& event) {
    const bool is_checked = habits.checks == XmlChecks::for_verifiers;
    switch (event.kind) {
      case Kind::start_tag:
      case Kind::empty_tag:
        if (is_checked) fault = xml_signing::check_prefixes(event, reader.namespaces());
        if (fault) return;
        tag.emplace(event, habits.start_tags == StartTags::tidied);
        is_empty_tag = is_unclosed = event.kind == Kind::empty_tag;
        hand = Hand::opening;
        return;
      case Kind::end_tag:
        is_empty_tag = false;
        hand = Hand::closing;
        return;
      case Kind::text:
        return write_text(event.source);
      case Kind::reference:
        return write_if(true, event);
      case Kind::cdata:
        if (habits.cdata == Cdata::as_text) write_as_text(event);
        return write_if(habits.cdata == Cdata::as_read, event);
      case Kind::comment:
        return write_if(habits.comments == Kept::yes, event);
      case Kind::instruction:
        return write_if(habits.instructions == Kept::yes, event);
      case Kind::declaration:
        if (is_checked && habits.declaration == Declaration::kept)
          fault = xml_signing::check_encoding(event, xml);
        return write_if(habits.declaration == Declaration::kept, event);
    }
  }

  void write_as_text(const XmlEvent& cdata) {
    const std::string_view content = cdata.content();
    for (std::size_t at = 0; at < content.size() && !fault; at += CDATA_PIECE) {
      text += escape_xml(content.substr(at, CDATA_PIECE));
      if (text.size() > longest_copy(xml.size()))
        fault = {XmlFault::Kind::malformed, "CDATA is too long when written as text", cdata.offset,
                 XmlFault::Place::cdata};
    }
  }

  void write_if(bool is_kept, const XmlEvent& event) {
    if (is_kept) text += event.source;
  }

  // Where something was left out, two texts meet, and together they must not spell "]]>".
  void write_text(std::string_view more) {
    if (more.starts_with("]>") && text.ends_with(']')) {
      text += ']';
      more.remove_prefix(1);
    }
    if (more.starts_with('>') && text.ends_with("]]")) {
      text += "&gt;";
      more.remove_prefix(1);
    }
    text += more;
  }

  // An empty tag stays unclosed for now: the signature may yet go into it.
  void write_start_tag() {
    const std::size_t begin = text.size();
    tag->write_unclosed(text);
    open.push_back({begin, text.size(), tag->event()});
    if (!is_empty_tag) text += '>';
  }

  void open_empty_tag() {
    if (std::exchange(is_unclosed, false)) text += '>';
  }

  void write_end_tag() {
    if (habits.empty_tags == EmptyTags::opened) open_empty_tag();
    if (std::exchange(is_unclosed, false))
      text += "/>";
    else
      text.append("</").append(open.back().tag.name).append(">");
    if (open.back().begin == copy.reference_begin_) copy.reference_end_ = text.size();
    open.pop_back();
  }

  // The values are already in their written form, so their & stays.
  void repeat_inherited_namespaces() {
    std::map<std::string_view, std::string_view> inherited;
    for (const auto& ancestor : open)
      for (const auto& attribute : ancestor.tag.attributes())
        if (is_declaration(attribute)) inherited[attribute.name] = attribute.source;
    for (const auto& own : tag->attributes()) inherited.erase(own.name);
    for (const auto& [name, value] : inherited) tag->add(name, escape_xml(value, "<>\"'"));
  }

  const CopyHabits habits;
  const std::size_t skipped;
  const std::string_view xml;  // without what was skipped
  XmlReader reader;
  std::optional<XmlFault> fault;  // beyond the reader's

  XmlCopy copy;
  std::string& text = copy.text_;
  std::vector<OpenElement> open;  // those whose start tag is written
  Hand hand = Hand::nothing;
  std::optional<StartTag> tag;
  bool is_empty_tag = false;
  bool is_unclosed = false;
  std::map<std::string, std::string, std::less<>> free_ids;
};

XmlCopier::XmlCopier(std::string_view xml, CopyHabits habits)
    : state_(std::make_unique<State>(xml, habits)) {}
XmlCopier::~XmlCopier() = default;

bool XmlCopier::next_tag() {
  return state_->advance();
}

XmlResult<XmlCopy> XmlCopier::finish() {
  while (next_tag()) {
  }
  auto fault = state_->fault ? state_->fault : state_->reader.fault();
  if (!fault) return std::move(state_->copy);
  fault->offset += state_->skipped;
  return std::unexpected(std::move(*fault));
}

bool XmlCopier::opens() const {
  return state_->hand == State::Hand::opening;
}

bool XmlCopier::is_empty_tag() const {
  return state_->is_empty_tag;
}

const std::vector<std::string_view>& XmlCopier::path() const {
  return state_->reader.path();
}

const XmlNamespaces& XmlCopier::namespaces() const {
  return state_->reader.namespaces();
}

bool XmlCopier::path_is(std::span<const std::string> names) const {
  return depth() == names.size() && path_begins_with(names);
}

bool XmlCopier::path_begins_with(std::span<const std::string> names) const {
  return depth() >= names.size() && std::equal(names.begin(), names.end(), path().begin());
}

bool XmlCopier::path_ends_with(std::initializer_list<std::string_view> local_names) const {
  return depth() >= local_names.size() &&
         std::ranges::equal(std::span(path()).last(local_names.size()), local_names, {}, xml_local_name);
}

bool XmlCopier::is_inside(std::string_view local_name) const {
  const auto ancestors = std::span(path()).first(depth() - 1);
  return std::ranges::find(ancestors, local_name, xml_local_name) != ancestors.end();
}

const std::vector<XmlAttribute>& XmlCopier::attributes() {
  return state_->tag->attributes();
}

std::optional<std::string_view> XmlCopier::attribute(std::string_view name) {
  const auto found = std::ranges::find(attributes(), name, &XmlAttribute::name);
  return found == attributes().end() ? std::nullopt : std::optional(found->source);
}

std::optional<std::string_view> XmlCopier::first_id() {
  const auto found = std::ranges::find_if(attributes(), is_id_attribute, &XmlAttribute::name);
  return found == attributes().end() ? std::nullopt : std::optional(found->source);
}

void XmlCopier::add_attribute(std::string_view name, std::string_view value) {
  state_->tag->add(name, escape_xml(value));
}

void XmlCopier::leave_out_element() {
  state_->hand = State::Hand::nothing;
  state_->is_unclosed = false;
  if (is_empty_tag()) return;
  const std::size_t own_depth = depth();
  while (const auto event = state_->reader.next())
    if (event->kind == Kind::end_tag && depth() == own_depth) return;
}

void XmlCopier::set_id(std::string_view value) {
  state_->tag->set_id(escape_xml(value));
}

std::string XmlCopier::free_id(std::string_view wanted) {
  const auto [entry, is_new] = state_->free_ids.try_emplace(std::string(wanted));
  if (is_new)
    entry->second =
        free_xml_id(state_->xml, wanted, opens() ? std::optional(state_->tag->event().offset) : std::nullopt);
  return entry->second;
}

void XmlCopier::mark_reference(Inherited namespaces) {
  XmlCopy& copy = state_->copy;
  if (copy.reference_begin_ != XmlCopy::NOWHERE) return;
  copy.reference_begin_ = copy.text_.size();
  if (namespaces == Inherited::repeated) state_->repeat_inherited_namespaces();
}

void XmlCopier::mark_signature() {
  XmlCopy& copy = state_->copy;
  if (copy.signature_offset_ != XmlCopy::NOWHERE) return;
  state_->open_empty_tag();
  copy.signature_offset_ = copy.text_.size();
  copy.namespaces_ = namespaces().all();
  for (const auto& element : state_->open)
    copy.open_at_signature_.append(copy.text_, element.begin, element.end - element.begin).append(">");
}

void XmlCopier::mark_signature_in_new_child(std::string_view name) {
  if (state_->copy.signature_offset_ != XmlCopy::NOWHERE) return;
  state_->open_empty_tag();
  state_->text.append("<").append(name).append(">");
  mark_signature();
  state_->text.append("</").append(name).append(">");
}

}  // namespace vezuz_izev
